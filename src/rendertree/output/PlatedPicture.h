// Pictures for devices that keep spot colours on plates of their own. Whatever is drawn for such a device as
// a picture in inks is drawn in several passes: for the process inks, without the spot colours, and for each
// of these.
#pragma once

#include "platform/geometry/Transform.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/DrawModes.h"

#include <functional>
#include <optional>
#include <span>

namespace TovixGDI {

struct SpotPlate {
    std::shared_ptr<const CColour> spot; // without a tint; the registration colour: all other plates
    Kernel::CPtr<CBitmap>          ink;  // a byte a pixel; 255 is all of it
};

// Beside plates the bitmap holds what the process inks print.
struct PlatedPicture {
    Kernel::CPtr<CBitmap>  bitmap;
    std::vector<SpotPlate> plates;
    std::vector<SpotPlate> over; // what overprints the ground: each a picture of one ink, in greys with alpha

    // The plate of a spot colour. Of a process colour, its inks take the place of those in the bitmap.
    void Add(const std::shared_ptr<const CColour>&, const CBitmap& drawnForIt);

    // Takes what overprints out of a picture with alpha, whose ground it would knock out. The drawings are
    // those that Add takes, process colours first; the last of these is without all that overprints.
    void PartOverprint(std::span<const SpotPlate> drawings);

    const SpotPlate* FindOnlyInk() const; // the plate that tells all that can be seen; null: there is none
    bool             CanBeStored() const; // false: it is of light, and holds more than one spot colour
};

// A picture that is too large to hold, as a device takes it: in bands of its width, from the top
class BandedPicture {
public:
    virtual ~BandedPicture() = default;

    virtual bool Add(const PlatedPicture& band) = 0; // all with the same plates; not all need overprint
    virtual bool Place()                        = 0; // under the clips of now
};

// What a device that keeps spot colours does for its pictures
class IPlateDevice {
public:
    virtual size_t                     GetMostPlates() const                    = 0; // in one picture
    virtual std::unique_ptr<CDrawMode> MakePlateMode(const CColour& spot) const = 0;
    virtual void                       WarnOfSpot(const CColour*) const         = 0; // that is lost
    virtual void                       WarnOfManySpots(const CColour*) const    = 0; // among which it is lost

    // The transform leads from the rectangle to device space.
    virtual bool DrawPicture(const PlatedPicture&, const CRect&, const T2DLtGeneral&) = 0;

protected:
    ~IPlateDevice() = default;
};

// What a device prints over its ground, also where that is flattened
class IOverprint {
public:
    enum Inks : int { None, Cyan = 1, Magenta = 2, Yellow = 4, Black = 8, Process = 15, Spots = 16 };

    // Those that stay as they are beneath the colour. None: it knocks them out.
    virtual int GetInksBeneath(const CColour&, bool text) const = 0;

    // Places PlatedPicture::over, above the rest of that picture. False: an error
    virtual bool DrawOver(const PlatedPicture&, const CRect&, const T2DLtGeneral&) = 0;

protected:
    ~IOverprint() = default;
};

class CAttributeBundle;

class PlatePasses {
public:
    using Spot    = std::shared_ptr<const CColour>; // null: the process inks; a process colour: those in it
    using Pass    = std::function<bool(const CDrawMode*, const Spot&)>;
    using Drawing = std::function<Kernel::CPtr<CBitmap>(const CDrawMode*)>;

    // Without a device there is one pass, through no mode of ours. The draw mode is what all colours pass
    // anyway; null: none. All are borrowed.
    PlatePasses(const IPlateDevice*, bool inInks, const CDrawMode*, const IOverprint* = nullptr);

    bool MayMakePlates() const { return most > 0; }

    // Each pass draws the same through its mode; false: an error. The one for the process inks may come
    // twice, and then the last holds. Pictures of light have no room for plates, unless the caller wants one
    // for the sake of pictures that lie on paper. The last pass for a process colour is without all that
    // overprints; where that is none of the others, it comes only if asked for.
    bool Draw(const Pass&, bool oneInLight = false, bool andKnockout = false) const;

    // The same for a single picture. Without a bitmap: it cannot be had. What overprints comes apart from a
    // picture with alpha, if the device can place it so.
    PlatedPicture Make(const Drawing&, bool partsOverprint = true) const;

    // From here on there are the plates that this picture has, and no others. None is for all.
    void KeepPlates(const PlatedPicture&);

private:
    const IPlateDevice*              device;
    const CDrawMode*                 mode;
    const IOverprint*                overprint;
    bool                             inInks;
    size_t                           most;
    std::optional<std::vector<Spot>> kept;
};

bool HoldsSpot(const CColour*); // the registration colour is none

// Does one of them print on other plates than those of the process inks?
bool NeedsPlates(const CColour*);
bool NeedsPlates(const CAttributeBundle&);

} // namespace TovixGDI
