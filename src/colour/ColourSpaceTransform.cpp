/*
 * Converts colours and pictures from a source colour space to a destination profile through an ICM
 * transform, which may also simulate a target profile. Setters that change the source, the flags
 * or a profile rebuild it by CreateColourTransform, apart from the two for the source's intent and
 * type. Single colours are translated as a picture one row high and pictures as Rows, so both end
 * in TovixICM::Bitmap. The conversions read the shared transform and do not replace it, so setting
 * up must be finished before several threads convert.
 */
#include "src/colour/ColourSpaceTransform.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/pixels/Area.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"

namespace TovixGDI {

namespace {

// What the number of an enumeration stands for; out of range, the fallback
DWORD Choose(int choice, std::initializer_list<DWORD> values, DWORD fallback) {
    // The lists passed in must follow the order of their enumeration: CST_QUALITY_BEST is 2 and
    // picks the third value, BEST_MODE.
    return TC_VERIFY(choice >= 0 && choice < std::ssize(values)) ? values.begin()[choice] : fallback;
}

BMFORMAT FormatOfWords(COLORTYPE type) { return type == COLOR_CMYK ? BM_CMYKQUADS : BM_xBGRQUADS; }

struct Rows {
    const void* first;
    BMFORMAT    format;
    ptrdiff_t   stride = 0;
};

bool Translate(const HTRANSFORM& transform, const Rows& from, const Rows& to, DWORD width, DWORD height) {
    if (!transform)
        return false;
    if (width == 0 || height == 0 ||
        TovixICM::Bitmap(transform, from.first, from.format, int(width), int(height), from.stride,
                         const_cast<void*>(to.first), to.format, to.stride))
        return true;
    TCTraceError("TranslateBitmapBits failed in ColourSpaceTransform", false);
    return false;
}

// With a stride of -400, row 2 starts 800 bytes before top; x = 3 adds 12 bytes in a format of 4
// bytes a pixel. Null stays null, so that an offset does not turn it into an address.
Rows RowsAt(const BYTE* top, BMFORMAT format, DWORD x, DWORD y, ptrdiff_t stride) {
    return {top ? top + y * stride + ptrdiff_t(x) * TovixICM::BytesPerPixel(format) : nullptr, format,
            stride};
}

bool TranslateRect(const HTRANSFORM& transform, const BYTE* source, BMFORMAT in, DWORD srcX, DWORD srcY,
                   DWORD width, DWORD height, DWORD srcStride, BYTE* destination, BMFORMAT out, DWORD dstX,
                   DWORD dstY, DWORD dstStride, DWORD dstRows) {
    // Callers with the bottom row first hand in a stride below 0.
    const Rows from = RowsAt(source, in, srcX, srcY, int32_t(srcStride));
    // In place, dstX, dstY and dstStride are ignored. Both positions then start from srcX, each
    // scaled by the pixel size of its own format, so the two formats must have pixels of the same
    // size.
    const Rows to   = destination ? RowsAt(destination, out, dstX, dstY, int32_t(dstStride))
                                  : RowsAt(source, out, srcX, srcY, int32_t(srcStride));
    // The sum is made in 64 bits, as a DWORD could wrap round and pass. Row 90 with a height of 20
    // gives 110 and is refused for a buffer of 100 rows, before anything is written.
    const bool fits = dstRows == 0 || uint64_t(destination ? dstY : srcY) + height <= dstRows;
    return fits && Translate(transform, from, to, width, height);
}

} // namespace

CColourSpaceTransform::CColourSpaceTransform(const LOGCOLORSPACEW* source) {
    if (source)
        space = *source;
}

CColourSpaceTransform::CColourSpaceTransform(const CColourSpaceTransform& other, const LOGCOLORSPACEW* source)
    : CColourSpaceTransform(other) {
    if (source)
        space = *source;
    // The copied transform still belongs to the other's source, so it is made again for this one.
    CreateColourTransform();
}

// The source

void CColourSpaceTransform::InitLogColourSpace(LOGCOLORSPACEW* record, const CString& profile, LONG intent) {
    *record = {.lcsCSType = LCS_CALIBRATED_RGB, .lcsIntent = DWORD(intent)};
    // One place is left free at the end because copy writes no terminator; a longer name is cut.
    profile.copy(record->lcsFilename, std::size(record->lcsFilename) - 1);
}

void CColourSpaceTransform::SetLogColSpace(const LOGCOLORSPACEW* source) {
    if (IsLogColSpace(source))
        return;
    if (source) {
        space = *source;
    } else {
        // The profile's name stays in the record, which is why IsIntoItself looks at the type as
        // well.
        space.lcsCSType = LCS_sRGB;
        space.lcsIntent = LCS_GM_IMAGES;
    }
    CreateColourTransform();
}

void CColourSpaceTransform::SetLogColSpace(const CString& profile, LONG intent) {
    LOGCOLORSPACEW source;
    InitLogColourSpace(&source, profile, intent);
    // Null makes the other overload fall back to sRGB with LCS_GM_IMAGES, so intent has no effect
    // when the name is empty.
    SetLogColSpace(profile.empty() ? nullptr : &source);
}

void CColourSpaceTransform::GetLogColSpace(LOGCOLORSPACEW* copy) const {
    if (copy)
        *copy = space;
}

bool CColourSpaceTransform::IsLogColSpace(const LOGCOLORSPACEW* other) const {
    return other && *other == space;
}

void CColourSpaceTransform::SetLCS_Intent(CST_LCS_INTENT intent) {
    // The transform keeps the old intent until it is rebuilt. A setter handed the value it already
    // holds may return early, so a direct call of CreateColourTransform is the sure way.
    space.lcsIntent = Choose(
        intent, {LCS_GM_BUSINESS, LCS_GM_GRAPHICS, LCS_GM_IMAGES, LCS_GM_ABS_COLORIMETRIC}, LCS_GM_IMAGES);
}

void CColourSpaceTransform::SetLCS_Type(CST_LCS_TYPE type) {
    space.lcsCSType = Choose(type, {LCS_CALIBRATED_RGB, LCS_sRGB, LCS_WINDOWS_COLOR_SPACE}, LCS_sRGB);
}

// Flags and destination

void CColourSpaceTransform::SetCT_Quality(CST_QUALITY quality) {
    // The mask keeps the gamut method in the upper half: NORMAL_MODE | USE_RELATIVE_COLORIMETRIC
    // is 0x00020002 and becomes 0x00020003 with BEST_MODE.
    SetFlags((flags & 0xFFFF0000) | Choose(quality, {PROOF_MODE, NORMAL_MODE, BEST_MODE}, NORMAL_MODE));
}

// This replaces the whole word, so to have both, set the gamut method first and the quality after
// it.
void CColourSpaceTransform::SetCT_GamutMethod(CST_GAMUT method) {
    SetFlags(Choose(method, {ENABLE_GAMUT_CHECKING, USE_RELATIVE_COLORIMETRIC, FAST_TRANSLATE},
                    USE_RELATIVE_COLORIMETRIC));
}

void CColourSpaceTransform::SetFlags(DWORD newFlags) {
    if (std::exchange(flags, newFlags) != newFlags)
        CreateColourTransform();
}

void CColourSpaceTransform::SetDestinationProfile(const CString& profile) {
    // The name counts only while no open profile overrides it. Giving the same name again does not
    // look for the file once more; after a missing profile has been installed, call
    // CreateColourTransform.
    if (!destinationProfile && CompareNoCase(profile, destinationName) == 0)
        return;
    destinationProfile = nullptr;
    destinationName    = profile;
    CreateColourTransform();
}

void CColourSpaceTransform::SetDestinationProfile(HPROFILE profile) {
    destinationProfile = std::move(profile);
    destinationName.clear();
    CreateColourTransform();
}

HPROFILE CColourSpaceTransform::GetDestinationProfile() const { return TovixICM::Open(destinationName); }

void CColourSpaceTransform::SetTargetProfile(const CString& profile) {
    if (CompareNoCase(profile, targetName) == 0)
        return;
    targetName = profile;
    CreateColourTransform();
}

// By names alone. A source without a name is left as it is by a destination without one; the name that
// remains in the record after a return to sRGB means nothing.
bool CColourSpaceTransform::IsIntoItself() const {
    const CString source = TovixICM::FileNameOf(space);
    // With a calibrated source and a destination both named "a.icc" and no target this is true; a
    // target "b.icc" makes it false, since the proof still changes colours.
    return source == destinationName && (source.empty() || space.lcsCSType == LCS_CALIBRATED_RGB) &&
           (!HasTarget() || targetName == destinationName);
}

bool CColourSpaceTransform::CreateColourTransform() {
    // Dropped first, so that a failure leaves no transform rather than one for the earlier
    // settings.
    transform = nullptr;
    if ((destinationName.empty() && !destinationProfile) || IsIntoItself())
        return false;
    const HPROFILE target = TovixICM::Open(targetName);
    transform =
        CreateColourTransform(destinationProfile ? destinationProfile : GetDestinationProfile(), target);
    if (transform && (target || !HasTarget()))
        return true;

    // Without its target there is still a transform, but it shows no proof.
    if (!transform)
        TCTraceError("CreateColorTransform failed in ColourSpaceTransform", false);
    for (const CString& name : {TovixICM::FileNameOf(space), destinationName, targetName})
        if (!name.empty() && !TovixICM::Open(name))
            TCTraceError(ToUtf8(u"No profile \"" + name + u"\" in the profile folders (color/icc)"), false);
    return HasTransform();
}

HTRANSFORM CColourSpaceTransform::CreateColourTransform(const HPROFILE& destination,
                                                        const HPROFILE& target) const {
    // KEEP_BLACK_INK is added here and not stored in flags, so SetCT_Quality and SetCT_GamutMethod
    // cannot drop it.
    return TovixICM::Make(space, destination, target, flags | KEEP_BLACK_INK);
}

// Colours

bool CColourSpaceTransform::TransformColours(const HTRANSFORM& handle, const DWORD* colours, DWORD* results,
                                             int count, COLORTYPE in, COLORTYPE out) {
    if (!TovixICM::Bitmap(handle, colours, FormatOfWords(in), count, 1, 0, results, FormatOfWords(out), 0))
        return false;
    // In an RGB word the top byte is no part of the colour; in a CMYK word it holds ink, so that
    // one is left alone.
    if (out != COLOR_CMYK)
        for (int i = 0; i < count; ++i)
            results[i] &= 0xFFFFFF;
    return true;
}

bool CColourSpaceTransform::TransformColour(const HTRANSFORM& handle, DWORD colour, DWORD* result,
                                            COLORTYPE in, COLORTYPE out) {
    // Other result types pass through unchanged and count as a success, provided there is a
    // transform.
    if (handle && out != COLOR_RGB && out != COLOR_CMYK) {
        *result = colour;
        return true;
    }
    // A local takes the translation, so that *result keeps its old value on failure.
    DWORD translated = 0;
    if (!TransformColours(handle, &colour, &translated, 1, in, out))
        return false;
    *result = translated;
    return true;
}

bool CColourSpaceTransform::TransformColour(DWORD colour, DWORD* result, COLORTYPE in, COLORTYPE out) const {
    return TransformColour(transform, colour, result, in, out);
}

std::unique_ptr<CColour> CColourSpaceTransform::TransformColour(const HTRANSFORM& handle,
                                                                const CColour&    colour) {
    DWORD word;
    // A colour that prefers CMYK stays CMYK and the rest goes through RGB, whatever its own class.
    // A failure, such as a null transform, ends at the clone and is not reported.
    if (colour.IsCMYKPreferred()) {
        if (TransformColour(handle, colour.GetKYMC(), &word, COLOR_CMYK, COLOR_CMYK))
            return std::make_unique<CCMYKColour>(word);
    } else if (TransformColour(handle, colour.GetRGB(), &word, COLOR_RGB, COLOR_RGB)) {
        return std::make_unique<CRGBColour>(word);
    }
    return colour.Clone();
}

std::unique_ptr<CColour> CColourSpaceTransform::TransformColour(const CColour& colour) const {
    return TransformColour(transform, colour);
}

// Pictures

BMFORMAT CColourSpaceTransform::FormatOf(TovixPixels::Layout layout) {
    if (layout == TovixPixels::Layout::Cmyk32A8)
        return BM_KYMCQUADS;
    return Kernel::GetBitmapFormat(TovixPixels::GetFormat(layout));
}

bool CColourSpaceTransform::TransformPixels(const HTRANSFORM& handle, const TovixPixels::View& to,
                                            const TovixPixels::View& from, const CRect* fromRect,
                                            const CRect* toRect) {
    const TovixPixels::Area area = CommonArea(to, from, fromRect, toRect);
    if (area.IsEmpty())
        return bool(handle);
    return Translate(handle, RowsAt(from.bits, FormatOf(from.layout), area.fromX, area.fromY, from.pitch),
                     RowsAt(to.bits, FormatOf(to.layout), area.toX, area.toY, to.pitch), area.width,
                     area.height);
}

bool CColourSpaceTransform::TransformBitmap(const CBitmap* source, CBitmap* destination,
                                            const CRect* sourceRect, const CRect* destinationRect) const {
    if (!source || !destination)
        return false;
    const CRect from = sourceRect ? *sourceRect : source->GetClipRect();
    // Right and bottom are the bitmap's own edges: in 100 by 80 pixels, a corner at (10, 20)
    // leaves 90 by 60.
    const CRect to(destinationRect ? destinationRect->left : 0, destinationRect ? destinationRect->top : 0,
                   destination->Width(), destination->Height());
    return TransformPixels(transform, *destination, *source, &from, &to);
}

bool CColourSpaceTransform::TransformBitmap2BGR(const void* source, DWORD width, DWORD height,
                                                void* destination, BMFORMAT in, BMFORMAT out) const {
    return Translate(transform, {source, in}, {destination, out}, width, height);
}

bool CColourSpaceTransform::TransformBitmap2CMYK(const void* source, DWORD width, DWORD height,
                                                 void* destination, BMFORMAT in, BMFORMAT out) const {
    return TransformBitmap2BGR(source, width, height, destination, in, out);
}

bool CColourSpaceTransform::TransformBitmapRect2BGR(const BYTE* source, BMFORMAT in, DWORD srcX, DWORD srcY,
                                                    DWORD width, DWORD height, DWORD srcStride,
                                                    BYTE* destination, DWORD dstX, DWORD dstY,
                                                    DWORD dstStride, DWORD dstRows) const {
    // Pictures get BM_xRGBQUADS here, whereas colour words go by BM_xBGRQUADS in FormatOfWords;
    // exchanging the two would swap red and blue.
    return TranslateRect(transform, source, in, srcX, srcY, width, height, srcStride, destination,
                         BM_xRGBQUADS, dstX, dstY, dstStride, dstRows);
}

bool CColourSpaceTransform::TransformBitmapRect2CMYK(const BYTE* source, BMFORMAT in, DWORD srcX, DWORD srcY,
                                                     DWORD width, DWORD height, DWORD srcStride,
                                                     BYTE* destination, DWORD dstX, DWORD dstY,
                                                     DWORD dstStride, DWORD dstRows) const {
    return TranslateRect(transform, source, in, srcX, srcY, width, height, srcStride, destination,
                         BM_KYMCQUADS, dstX, dstY, dstStride, dstRows);
}

} // namespace TovixGDI
