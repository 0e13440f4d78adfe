#pragma once

#include "src/colour/ColourSpaceTransform.h"

namespace TovixGDI {

// A document's colour management: its RGB and its CMYK working space, and the device that both go to.
// Wherever one of these is asked for, null means no colour management. Copies share the two inner transforms.
// Set it up on one thread; then any number may convert.
//
// One with both working spaces serves every surface: those of the device's colour model go to the device, and
// the others, such as a flattened area in inks, a plate or an RGB preview, to the document's own space.
class CGDIColourTransform : public Kernel::CRefCount {
public:
    // sRGB, no CMYK space, no destination. While there is no CMYK space, the log misses a profile
    // "NOTAPROFILE".
    CGDIColourTransform();

    static CGDIColourTransform& GetInstance(); // for callers that were given none

    // Profiles are named, and looked for only in the profile folders (TovixICM::Folders; TovixICM::Install
    // copies one there). A missing one is logged, and leaves colours unmanaged: ask HasRgbTransform or
    // HasCmykTransform.

    // The working spaces. Null or an empty name: sRGB.
    void SetLogColSpaceRgb(const LOGCOLORSPACEW*);
    void SetLogColSpaceRgb(const CString& profile);
    void SetLogColSpaceCmyk(const LOGCOLORSPACEW*);
    void SetLogColSpaceCmyk(const CString& profile);
    void GetRGBLogColSpace(LOGCOLORSPACEW*) const;
    void GetCMYKLogColSpace(LOGCOLORSPACEW*) const;

    void SetDestinationProfile(const CString& profile, bool isCMYK);
    void SetTargetProfile(const CString& profile); // to be proofed; empty: none
    void SetCT_Quality(CST_QUALITY);

    const CString& GetDestinationFilename() const { return rgb->GetDestinationFilename(); }
    const CString& GetTargetFilename() const { return rgb->GetTargetFilename(); }
    HPROFILE       GetRGBProfile() const { return rgb->GetDestinationProfile(); }
    HPROFILE       GetCMYKProfile() const { return cmyk->GetDestinationProfile(); }

    bool DestIsCMYK() const { return destinationIsCmyk; }
    bool DestIsBGR() const { return !destinationIsCmyk; }

    // Off: nearly full black ink is shown darker than it prints.
    bool IsAccurateBlack() const { return accurateBlack; }
    void SetAccurateBlack(bool accurate);

    bool HasRgbTransform() const { return HasTransform(false); }
    bool HasCmykTransform() const { return HasTransform(true); }
    bool HasTransform(bool fromCmyk) const;
    bool HasTransform(BMFORMAT in, BMFORMAT out) const;
    bool HasRgbTarget() const { return rgb->HasTarget(); }
    bool HasCmykTarget() const { return cmyk->HasTarget(); }

    // For a surface in inks or in RGB: this one if its device is of that model, else one from the same
    // document into its own inks or its own RGB. A document without working inks has only this one, and the
    // CMYK mapper stands in. The answer lives as long as this does and is not set up anew.
    const CGDIColourTransform& For(bool inks) const;

    // The first, with the other for the surfaces that it does not lead to itself
    static Kernel::CPtr<const CGDIColourTransform> Join(const CGDIColourTransform& first,
                                                        const CGDIColourTransform& other);

    // For a picture with a colour space of its own; null: the working space
    Kernel::CPtr<const CColourSpaceTransform> GetTransform(bool fromCmyk, const LOGCOLORSPACEW* space) const;

    // Between RGB and inks the CMYK mapper stands in for a missing transform; within one model they answer
    // false.
    bool TransformRGBColour(DWORD rgbWord, DWORD* result, COLORTYPE out) const;
    bool TransformCMYKColour(DWORD kymc, DWORD* result, COLORTYPE out) const;

    // As in CColourSpaceTransform, by the transform that fits the source
    bool TransformBitmapColour(DWORD colour, const LOGCOLORSPACEW* space, DWORD* result, COLORTYPE in,
                               COLORTYPE out) const;
    bool TransformBitmap(const CBitmap* source, CBitmap* destination, const CRect* sourceRect = nullptr,
                         const CRect* destinationRect = nullptr) const;
    bool TransformBitmap2BGR(const void* source, const LOGCOLORSPACEW* space, DWORD width, DWORD height,
                             void* destination, BMFORMAT in, BMFORMAT out) const;
    bool TransformBitmap2CMYK(const void* source, const LOGCOLORSPACEW* space, DWORD width, DWORD height,
                              void* destination, BMFORMAT in, BMFORMAT out) const;
    bool TransformBitmapRect2BGR(const BYTE* source, const LOGCOLORSPACEW* space, BMFORMAT in, DWORD srcX,
                                 DWORD srcY, DWORD width, DWORD height, DWORD srcStride, BYTE* destination,
                                 DWORD dstX, DWORD dstY, DWORD dstStride, DWORD dstRows) const;
    bool TransformBitmapRect2CMYK(const BYTE* source, const LOGCOLORSPACEW* space, BMFORMAT in, DWORD srcX,
                                  DWORD srcY, DWORD width, DWORD height, DWORD srcStride, BYTE* destination,
                                  DWORD dstX, DWORD dstY, DWORD dstStride, DWORD dstRows) const;

private:
    // For surfaces of the other model; made when it is first asked for, and not copied
    struct Counterpart {
        Counterpart() = default;
        Counterpart(const Counterpart&) {}
        Counterpart& operator=(const Counterpart&) {
            transform = nullptr;
            return *this;
        }

        Kernel::CPtr<const CGDIColourTransform> transform;
    };

    Kernel::CPtr<const CGDIColourTransform> MakeCounterpart() const;

    bool TransformWord(DWORD word, DWORD* result, COLORTYPE in, COLORTYPE out) const;

    Kernel::CPtr<CColourSpaceTransform> rgb;
    Kernel::CPtr<CColourSpaceTransform> cmyk;
    bool                                destinationIsCmyk = false;
    bool                                accurateBlack     = true;
    mutable Counterpart                 counterpart;
};

// The transform itself when it is counted; of a member or local, a copy
Kernel::CPtr<const CGDIColourTransform> HoldColourTransform(const CGDIColourTransform*);

// CGDIColourTransform::For, where null stays null
inline const CGDIColourTransform* ForSurface(const CGDIColourTransform* transform, bool inks) {
    return transform ? &transform->For(inks) : nullptr;
}

} // namespace TovixGDI
