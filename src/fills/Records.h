// The ids under which fills stand in a CGDIArchive.
#pragma once

namespace TovixGDI::Fill {

enum RecordId : int {
    StopRecord = 304,

    SolidRecord   = 400,
    LinearRecord  = 401,
    EllipseRecord = 402,
    ConicalRecord = 403,
    NoneRecord    = 406,
    ShadeRecord   = 407,

    FlatTransparencyRecord    = 500,
    LinearTransparencyRecord  = 501,
    EllipseTransparencyRecord = 502,
    ConicalTransparencyRecord = 503,
    BitmapTransparencyRecord  = 505,
    NoTransparencyRecord      = 506
};

} // namespace TovixGDI::Fill
