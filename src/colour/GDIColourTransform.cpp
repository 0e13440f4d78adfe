#include "src/colour/GDIColourTransform.h"

#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourChain.h"

namespace TovixGDI {

static bool IsCmyk(BMFORMAT format) { return icm::TypeOf(format) == COLOR_CMYK; }

CGDIColourTransform::CGDIColourTransform() : rgb(Kernel::MakePtr<CColourSpaceTransform>()) {
    LOGCOLORSPACEW none;
    CColourSpaceTransform::InitLogColourSpace(&none, u"NOTAPROFILE", LCS_GM_IMAGES);
    cmyk = Kernel::MakePtr<CColourSpaceTransform>(&none);
}

CGDIColourTransform& CGDIColourTransform::GetInstance() {
    static const auto instance = Kernel::MakePtr<CGDIColourTransform>(); // counted, for callers hold it too
    return *instance;
}

void CGDIColourTransform::SetLogColSpaceRgb(const LOGCOLORSPACEW* space) { rgb->SetLogColSpace(space); }
void CGDIColourTransform::SetLogColSpaceRgb(const CString& profile) {
    rgb->SetLogColSpace(profile, LCS_GM_IMAGES);
}
void CGDIColourTransform::SetLogColSpaceCmyk(const LOGCOLORSPACEW* space) { cmyk->SetLogColSpace(space); }
void CGDIColourTransform::SetLogColSpaceCmyk(const CString& profile) {
    cmyk->SetLogColSpace(profile, LCS_GM_IMAGES);
}
void CGDIColourTransform::GetRGBLogColSpace(LOGCOLORSPACEW* copy) const { rgb->GetLogColSpace(copy); }
void CGDIColourTransform::GetCMYKLogColSpace(LOGCOLORSPACEW* copy) const { cmyk->GetLogColSpace(copy); }

void CGDIColourTransform::SetDestinationProfile(const CString& profile, bool isCMYK) {
    destinationIsCmyk = isCMYK;
    rgb->SetDestinationProfile(profile);
    cmyk->SetDestinationProfile(profile);
}

void CGDIColourTransform::SetTargetProfile(const CString& profile) {
    rgb->SetTargetProfile(profile);
    cmyk->SetTargetProfile(profile);
}

void CGDIColourTransform::SetCT_Quality(CST_QUALITY quality) {
    rgb->SetCT_Quality(quality);
    cmyk->SetCT_Quality(quality);
}

bool CGDIColourTransform::HasTransform(BMFORMAT in, BMFORMAT out) const {
    return IsCmyk(out) == destinationIsCmyk && HasTransform(IsCmyk(in));
}

Kernel::CPtr<const CColourSpaceTransform>
CGDIColourTransform::GetTransform(bool fromCmyk, const LOGCOLORSPACEW* space) const {
    const auto& working = fromCmyk ? cmyk : rgb;
    if (!space || working->IsLogColSpace(space))
        return working;
    return Kernel::MakePtr<CColourSpaceTransform>(*working, space); // icm keeps what is costly in it
}

bool CGDIColourTransform::TransformWord(DWORD word, DWORD* result, COLORTYPE in, COLORTYPE out) const {
    const ColourChain chain(this, in, out);
    if ((out != COLOR_RGB && out != COLOR_CMYK) || (in == out && !chain.IsManaged()))
        return false;
    *result = chain(word);
    return true;
}

bool CGDIColourTransform::TransformRGBColour(DWORD rgbWord, DWORD* result, COLORTYPE out) const {
    return TransformWord(rgbWord, result, COLOR_RGB, out);
}

bool CGDIColourTransform::TransformCMYKColour(DWORD kymc, DWORD* result, COLORTYPE out) const {
    return TransformWord(kymc, result, COLOR_CMYK, out);
}

bool CGDIColourTransform::TransformBitmapColour(DWORD colour, const LOGCOLORSPACEW* space, DWORD* result,
                                                COLORTYPE in, COLORTYPE out) const {
    return GetTransform(in == COLOR_CMYK, space)->TransformColour(colour, result, in, out);
}

bool CGDIColourTransform::TransformBitmap(const CBitmap* source, CBitmap* destination,
                                          const CRect* sourceRect, const CRect* destinationRect) const {
    return source && GetTransform(source->IsCMYK(), source->GetLogicalColourSpace())
                         ->TransformBitmap(source, destination, sourceRect, destinationRect);
}

bool CGDIColourTransform::TransformBitmap2BGR(const void* source, const LOGCOLORSPACEW* space, DWORD width,
                                              DWORD height, void* destination, BMFORMAT in,
                                              BMFORMAT out) const {
    return GetTransform(IsCmyk(in), space)->TransformBitmap2BGR(source, width, height, destination, in, out);
}

bool CGDIColourTransform::TransformBitmap2CMYK(const void* source, const LOGCOLORSPACEW* space, DWORD width,
                                               DWORD height, void* destination, BMFORMAT in,
                                               BMFORMAT out) const {
    return GetTransform(IsCmyk(in), space)->TransformBitmap2CMYK(source, width, height, destination, in, out);
}

bool CGDIColourTransform::TransformBitmapRect2BGR(const BYTE* source, const LOGCOLORSPACEW* space,
                                                  BMFORMAT in, DWORD srcX, DWORD srcY, DWORD width,
                                                  DWORD height, DWORD srcStride, BYTE* destination,
                                                  DWORD dstX, DWORD dstY, DWORD dstStride,
                                                  DWORD dstRows) const {
    return GetTransform(IsCmyk(in), space)
        ->TransformBitmapRect2BGR(source, in, srcX, srcY, width, height, srcStride, destination, dstX, dstY,
                                  dstStride, dstRows);
}

bool CGDIColourTransform::TransformBitmapRect2CMYK(const BYTE* source, const LOGCOLORSPACEW* space,
                                                   BMFORMAT in, DWORD srcX, DWORD srcY, DWORD width,
                                                   DWORD height, DWORD srcStride, BYTE* destination,
                                                   DWORD dstX, DWORD dstY, DWORD dstStride,
                                                   DWORD dstRows) const {
    return GetTransform(IsCmyk(in), space)
        ->TransformBitmapRect2CMYK(source, in, srcX, srcY, width, height, srcStride, destination, dstX, dstY,
                                   dstStride, dstRows);
}

Kernel::CPtr<const CGDIColourTransform> HoldColourTransform(const CGDIColourTransform* transform) {
    if (transform && transform->GetRefCount() == 0)
        return Kernel::MakePtr<CGDIColourTransform>(*transform);
    return transform;
}

} // namespace TovixGDI
