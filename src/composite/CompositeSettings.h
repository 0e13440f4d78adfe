#pragma once

#include "src/rendertree/output/RenderTreeDeviceSettings.h"

#include <array>

namespace TovixGDI {

// How one kind of picture is written
struct PDFImageSettings {
    enum Compression : int { Zip, Jpeg, Ccitt } compression = Zip;

    int  quality    = 9; // of a JPEG: 1 is the best picture, 100 the smallest file
    bool downsample = false;
    int  resolution = 300; // to which it is downsampled: in black and white only if that takes fewer bytes

    bool operator==(const PDFImageSettings&) const = default;
};

// What composite render contexts and their devices read; the base of PDFSettings
struct CompositeSettings : RenderTreeDeviceSettings {
    std::array<PDFImageSettings, 3> images; // colour, grey, mono

    bool retainSpotColour = false; // in PDF they have plates of their own, and else become process inks
    int  pdfVersion       = 2;

    bool operator==(const CompositeSettings&) const = default;

    bool IsPDFX() const { return pdfVersion >= 4 && pdfVersion <= 6; }
    bool IsAlphaTransparencyAllowed() const { return pdfVersion != 0 && !IsPDFX(); }

    Transparency GetTransparency() const override {
        return transparency == Transparency::Alpha && !IsAlphaTransparencyAllowed() ? Transparency::Mask
                                                                                    : transparency;
    }

    static const CompositeSettings& OrDefaults(const CompositeSettings* given) {
        static const CompositeSettings defaults;
        return given ? *given : defaults;
    }
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::PDFImageSettings::Compression> {
    static constexpr const char* c_names[] = {"Zip", "Jpeg", "Ccitt", ""};
};
