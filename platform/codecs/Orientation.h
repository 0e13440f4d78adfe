#pragma once

namespace TovixIMG {

// What must be done to a stored picture so that it stands upright. The numbers are those of EXIF.
// ImportLib::Info names this type Rotation.
enum class Orientation : int {
    Unknown,
    Upright,
    MirrorHorizontally,
    TurnHalf,
    MirrorVertically,
    Transpose,
    TurnRight,
    Transverse,
    TurnLeft
};

} // namespace TovixIMG
