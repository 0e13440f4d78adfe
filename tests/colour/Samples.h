/*
 * Supplies the colours, tween positions and device transforms that colour tests build on. The
 * reference colour points at an entry owned by the test, and the inline helpers fill in fixed
 * sample values. The three named transforms all go through ToDevice, which sets the same two
 * source profiles and leaves the destination to its caller.
 */
#pragma once

#include "TovixGDI/Colours.h"

namespace test {

// A host's reference into its palette
class PaletteColour : public TovixGDI::CRefColour {
public:
    // The entry is borrowed, so it must outlive this colour and its clones, which copy the
    // pointer. Null stands for a reference without a target.
    explicit PaletteColour(const CColour* entry, short ownTint = 0)
        : CRefColour({}, ownTint), target(entry) {}

    const CColour*           GetRefColour() const override { return target; }
    std::unique_ptr<CColour> Clone() const override { return std::make_unique<PaletteColour>(*this); }

    bool EqualColourValue(const CColour* other, TCIsEqualFlag::Type) const override {
        // The cast gives null for another class, and two entries of equal colour at different
        // addresses still count as different.
        const auto* same = dynamic_cast<const PaletteColour*>(other);
        return same && same->target == target;
    }

private:
    const CColour* target;
};

inline TCPantoneColour Swatch(const CString& name, bool process) {
    TCPantoneColour swatch;
    swatch.pantoneName = name;
    swatch.hasRGB      = true;
    swatch.process     = process;
    swatch.R           = 200.7;
    swatch.G           = 30;
    swatch.B           = 60;
    swatch.C           = 25.9;
    swatch.Y           = 100.2;
    return swatch;
}

inline TCInterpolater At(double position, bool byHue = false) {
    TCInterpolater place(0, position, 1);
    place.hsl = byHue;
    return place;
}

// From sRGB and the press's inks to the press, or to a screen with a wide gamut
inline TovixGDI::CGDIColourTransform ToDevice(const CString& device, bool isCmyk) {
    TovixGDI::CGDIColourTransform transform;
    transform.SetLogColSpaceRgb(u"/usr/share/color/icc/sRGB.icc");
    transform.SetLogColSpaceCmyk(u"default_cmyk.icc");
    transform.SetDestinationProfile(device, isCmyk);
    return transform;
}

// The destination is the profile the inks are already given in, whereas ToOtherPress names a
// different one.
inline TovixGDI::CGDIColourTransform ToPress() { return ToDevice(u"default_cmyk.icc", true); }
inline TovixGDI::CGDIColourTransform ToOtherPress() { return ToDevice(u"ps_cmyk.icc", true); }
inline TovixGDI::CGDIColourTransform ToWideScreen() { return ToDevice(u"WideGamutRGB.icc", false); }

} // namespace test
