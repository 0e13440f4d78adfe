/*
 * Converts colours and pictures from RGB or CMYK to one destination, with one transform for each
 * kind of source. Changing a working space, the destination or accurateBlack drops the
 * counterpart, a second transform to the other kind of destination, which For builds when it is
 * first needed and then keeps. Single colours run through a ColourChain; pictures go through
 * GetTransform, which puts their own colour space in the place of the working one.
 */
#include "src/colour/GDIColourTransform.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourChain.h"

#include <mutex>

namespace TovixGDI {

static constexpr std::u16string_view noProfile = u"NOTAPROFILE"; // as a document without working inks has it

static bool IsCmyk(BMFORMAT format) { return TovixICM::TypeOf(format) == COLOR_CMYK; }

// The CMYK side starts with the marker name, by which For knows that there is no press to build a
// counterpart from.
CGDIColourTransform::CGDIColourTransform() : rgb(Kernel::MakePtr<CColourSpaceTransform>()) {
    LOGCOLORSPACEW none;
    CColourSpaceTransform::InitLogColourSpace(&none, CString(noProfile), LCS_GM_IMAGES);
    cmyk = Kernel::MakePtr<CColourSpaceTransform>(&none);
}

CGDIColourTransform& CGDIColourTransform::GetInstance() {
    static const auto instance = Kernel::MakePtr<CGDIColourTransform>(); // counted, for callers hold it too
    return *instance;
}

void CGDIColourTransform::SetLogColSpaceRgb(const LOGCOLORSPACEW* space) {
    rgb->SetLogColSpace(space);
    // It was built from the old space; the next call of For that needs it builds another.
    counterpart = {};
}

void CGDIColourTransform::SetLogColSpaceRgb(const CString& profile) {
    rgb->SetLogColSpace(profile, LCS_GM_IMAGES);
    counterpart = {};
}

void CGDIColourTransform::SetLogColSpaceCmyk(const LOGCOLORSPACEW* space) {
    cmyk->SetLogColSpace(space);
    counterpart = {};
}

void CGDIColourTransform::SetLogColSpaceCmyk(const CString& profile) {
    cmyk->SetLogColSpace(profile, LCS_GM_IMAGES);
    counterpart = {};
}

void CGDIColourTransform::GetRGBLogColSpace(LOGCOLORSPACEW* copy) const { rgb->GetLogColSpace(copy); }
void CGDIColourTransform::GetCMYKLogColSpace(LOGCOLORSPACEW* copy) const { cmyk->GetLogColSpace(copy); }

void CGDIColourTransform::SetDestinationProfile(const CString& profile, bool isCMYK) {
    // A mismatch is only reported, and the profile is set all the same. The caller's flag, not the
    // profile, decides the kind of destination: an RGB profile given as CMYK is traced and still
    // makes destinationIsCmyk true. A profile that cannot be opened is not reported here.
    if (const HPROFILE device = TovixICM::Open(profile);
        device && (TovixICM::Space(device) == TovixICM::Signature("CMYK")) != isCMYK)
        TCTraceError(
            ToUtf8(u"\"" + profile + (isCMYK ? u"\" is no profile of a press" : u"\" is no RGB profile")));
    destinationIsCmyk = isCMYK;
    rgb->SetDestinationProfile(profile);
    cmyk->SetDestinationProfile(profile);
    counterpart = {};
}

// The counterpart holds its own copy of this setting, so it has to be built again.
void CGDIColourTransform::SetAccurateBlack(bool accurate) {
    accurateBlack = accurate;
    counterpart   = {};
}

void CGDIColourTransform::SetTargetProfile(const CString& profile) {
    rgb->SetTargetProfile(profile);
    cmyk->SetTargetProfile(profile);
}

void CGDIColourTransform::SetCT_Quality(CST_QUALITY quality) {
    rgb->SetCT_Quality(quality);
    cmyk->SetCT_Quality(quality);
}

bool CGDIColourTransform::HasTransform(bool fromCmyk) const {
    return TovixICM::Joins((fromCmyk ? cmyk : rgb)->GetHTransform(), fromCmyk ? COLOR_CMYK : COLOR_RGB,
                           destinationIsCmyk ? COLOR_CMYK : COLOR_RGB);
}

// Of the formats only CMYK or not matters. An output of the other kind than the destination is
// refused before the transform is looked at.
bool CGDIColourTransform::HasTransform(BMFORMAT in, BMFORMAT out) const {
    return IsCmyk(out) == destinationIsCmyk && HasTransform(IsCmyk(in));
}

Kernel::CPtr<const CColourSpaceTransform>
CGDIColourTransform::GetTransform(bool fromCmyk, const LOGCOLORSPACEW* space) const {
    const auto& working = fromCmyk ? cmyk : rgb;
    // Pictures without a colour space, or with the working one, share the working transform. For
    // others a new one is made, held only by the returned pointer; callers may call straight
    // through it, since a temporary lives until the end of the full expression.
    if (!space || working->IsLogColSpace(space))
        return working;
    return Kernel::MakePtr<CColourSpaceTransform>(*working, space); // icm keeps what is costly in it
}

// Answers a transform whose destination is inks or light as asked, or this one when no press
// profile is named. The reference belongs to this object and must not be used after a setter has
// dropped the counterpart.
const CGDIColourTransform& CGDIColourTransform::For(bool inks) const {
    if (inks == destinationIsCmyk)
        return *this;
    static std::mutex making; // not held while profiles are read, for the host is told of a missing one
    {
        const std::lock_guard lock(making);
        if (counterpart.transform)
            return *counterpart.transform;
    }
    const LOGCOLORSPACEW& press = cmyk->GetLogColSpace();
    if (press.lcsCSType != LCS_CALIBRATED_RGB || press.lcsFilename == noProfile)
        return *this;
    // Two threads may both get here and build one. The first to take the lock again stores its own
    // and the other's is discarded, so a reference already handed out stays valid.
    auto                  made = MakeCounterpart();
    const std::lock_guard lock(making);
    if (!counterpart.transform)
        counterpart.transform = std::move(made);
    return *counterpart.transform;
}

Kernel::CPtr<const CGDIColourTransform> CGDIColourTransform::Join(const CGDIColourTransform& first,
                                                                  const CGDIColourTransform& other) {
    const auto joined = Kernel::MakePtr<CGDIColourTransform>(first);
    // Only a transform to the other kind of destination can serve as counterpart. With two of the
    // same kind, other is left out and the result is a copy of first.
    if (other.destinationIsCmyk != first.destinationIsCmyk)
        joined->counterpart.transform = HoldColourTransform(&other);
    return joined;
}

// Its own counterpart leads to the device again.
Kernel::CPtr<const CGDIColourTransform> CGDIColourTransform::MakeCounterpart() const {
    const auto            made  = Kernel::MakePtr<CGDIColourTransform>();
    const LOGCOLORSPACEW &light = rgb->GetLogColSpace(), &press = cmyk->GetLogColSpace();
    const bool            named = light.lcsCSType == LCS_CALIBRATED_RGB; // else it is sRGB
    const LOGCOLORSPACEW  srgb{.lcsIntent = light.lcsIntent};
    made->rgb->SetLogColSpace(named ? &light : &srgb);
    made->cmyk->SetLogColSpace(&press);
    if (named || !destinationIsCmyk) {
        // The destination changes sides. For an RGB device the counterpart leads to the press
        // profile and is marked CMYK; for a press it leads to the profile of the working RGB
        // space.
        made->SetDestinationProfile(TovixICM::FileNameOf(destinationIsCmyk ? light : press),
                                    !destinationIsCmyk);
    } else {
        made->rgb->SetDestinationProfile(TovixICM::Srgb());
        made->cmyk->SetDestinationProfile(TovixICM::Srgb());
    }
    // The counterpart began as a default object, so this setting has to be carried over by hand.
    made->accurateBlack         = accurateBlack;
    // A copy, because two counted objects that held each other would never be released. With it,
    // asking the counterpart for the first kind of destination needs no further building.
    made->counterpart.transform = Kernel::MakePtr<CGDIColourTransform>(*this);
    return made;
}

bool CGDIColourTransform::TransformWord(DWORD word, DWORD* result, COLORTYPE in, COLORTYPE out) const {
    const ColourChain chain(this, in, out);
    // False leaves the result untouched, and the caller keeps its word. This happens for an output
    // that is neither RGB nor CMYK, and for equal kinds without a managed chain: RGB to RGB
    // without profiles answers false, while RGB to CMYK is still converted and answers true.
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
    // Takes the same transform as the pixels of a picture with that space, so a single colour of
    // it can be converted alike.
    return GetTransform(in == COLOR_CMYK, space)->TransformColour(colour, result, in, out);
}

bool CGDIColourTransform::TransformBitmap(const CBitmap* source, CBitmap* destination,
                                          const CRect* sourceRect, const CRect* destinationRect) const {
    // A null source answers false. Otherwise the picture itself tells which side converts it and
    // whether its own space replaces the working one.
    return source && GetTransform(source->IsCMYK(), source->GetLogicalColourSpace())
                         ->TransformBitmap(source, destination, sourceRect, destinationRect);
}

bool CGDIColourTransform::TransformBitmap2BGR(const void* source, const LOGCOLORSPACEW* space, DWORD width,
                                              DWORD height, void* destination, BMFORMAT in,
                                              BMFORMAT out) const {
    // The input format alone chooses the side; the output format is handed on as given.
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
    // A count of zero means that no counted pointer owns the object, as with one on the stack.
    // Holding it directly would delete it at the last release, so a counted copy is held instead.
    // An object already counted is shared, and null stays null.
    if (transform && transform->GetRefCount() == 0)
        return Kernel::MakePtr<CGDIColourTransform>(*transform);
    return transform;
}

} // namespace TovixGDI
