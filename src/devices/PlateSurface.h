#pragma once

#include "platform/raster/Plane.h"

#include <memory>
#include <mutex>

namespace TovixGDI {

class CDrawMode;

// What a plate is drawn on, beside the bitmap that shows it: all inks for the plate of one of them, since
// blend modes and recolouring look at the others as well, and light for a spot colour's. The bitmap is always
// up to date, and whatever else has been drawn there since is taken over before the next paint.
class PlateSurface {
public:
    PlateSurface(const CDrawMode&, CSize);

    // Plates of inks, and those of spot colours that a bitmap in inks shows, are not drawn on the bitmap
    // itself.
    static bool IsNeeded(const CDrawMode*, bool onInks);

    bool         IsFor(const CDrawMode& other) const { return &mode == &other; }
    bool         IsInInks() const { return inInks; }
    const Plane& GetPixels() const; // of 32 bits; made when they are first asked for

    std::shared_ptr<const PlateSurface> MakeBlank() const {
        return std::make_shared<PlateSurface>(mode, size);
    }

    // A run of the surface, and the same one of the bitmap, which has 32 bits a pixel
    void TakeOver(BYTE* pixels, const BYTE* shown, bool shownInInks, int length) const;
    void Show(const BYTE* pixels, BYTE* __restrict shown, bool shownInInks, int length) const;

private:
    template <class Use>
    void WithShown(bool shownInInks, Use) const;

    const CDrawMode&       mode;
    const CSize            size;
    const bool             inInks;
    int                    shift = 0; // of the plate's own ink in a pixel
    mutable std::once_flag made;
    mutable Plane          plane;
};

} // namespace TovixGDI
