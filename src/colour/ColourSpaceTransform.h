#pragma once

#include "platform/base/Rect.h"
#include "platform/icm/Transform.h"
#include "platform/objects/RefCount.h"
#include "platform/pixels/View.h"

#include <memory>

namespace TovixGDI {

class CBitmap;
class CColour;

enum CST_LCS_INTENT : int {
    CST_INTENT_BUSINESS,
    CST_INTENT_GRAPHICS,
    CST_INTENT_IMAGES,
    CST_INTENT_ABSOLUTE
};
enum CST_LCS_TYPE : int { CST_TYPE_CALIBRATED, CST_TYPE_SRGB, CST_TYPE_SYSTEM };
enum CST_QUALITY : int { CST_QUALITY_PROOF, CST_QUALITY_NORMAL, CST_QUALITY_BEST };
enum CST_GAMUT : int { CST_GAMUT_CHECK, CST_GAMUT_RELATIVE, CST_GAMUT_FAST };

// From one source colour space to a destination profile, perhaps showing how a third (the target) would
// print. There is no transform while a profile is missing, nor from a space into itself; conversions then
// answer false and change nothing. Set it up on one thread; then any number may convert.
class CColourSpaceTransform : public Kernel::CRefCount {
public:
    explicit CColourSpaceTransform(const LOGCOLORSPACEW* source = nullptr);            // null: sRGB
    CColourSpaceTransform(const CColourSpaceTransform&, const LOGCOLORSPACEW* source); // null: the same

    // The source. Null or an empty name: sRGB.
    void        SetLogColSpace(const LOGCOLORSPACEW*);
    void        SetLogColSpace(const CString& profile, LONG intent);
    void        GetLogColSpace(LOGCOLORSPACEW*) const;
    bool        IsLogColSpace(const LOGCOLORSPACEW*) const;
    static void InitLogColourSpace(LOGCOLORSPACEW*, const CString& profile, LONG intent);

    const LOGCOLORSPACEW& GetLogColSpace() const { return space; }

    // These two take effect when the transform is next made.
    void SetLCS_Intent(CST_LCS_INTENT);
    void SetLCS_Type(CST_LCS_TYPE);

    void SetCT_Quality(CST_QUALITY);
    void SetCT_GamutMethod(CST_GAMUT); // forgets the quality

    // A name is looked for only in the profile folders (TovixICM::Folders); a missing one is logged.
    void     SetDestinationProfile(const CString& profile);
    void     SetDestinationProfile(HPROFILE);
    HPROFILE GetDestinationProfile() const; // of the name
    void     SetTargetProfile(const CString& profile);

    const CString&    GetDestinationFilename() const { return destinationName; }
    const CString&    GetTargetFilename() const { return targetName; }
    bool              HasTarget() const { return !targetName.empty(); }
    bool              HasTransform() const { return bool(transform); }
    const HTRANSFORM& GetHTransform() const { return transform; }

    bool       CreateColourTransform(); // the setters call it
    HTRANSFORM CreateColourTransform(const HPROFILE& destination, const HPROFILE& target) const;

    // RGB words (COLOR_RGB) and KYMC words (COLOR_CMYK); a colour gets exactly what a pixel of its value
    // gets.
    static bool TransformColours(const HTRANSFORM&, const DWORD* colours, DWORD* results, int count,
                                 COLORTYPE in, COLORTYPE out);
    static bool TransformColour(const HTRANSFORM&, DWORD colour, DWORD* result, COLORTYPE in, COLORTYPE out);
    bool        TransformColour(DWORD colour, DWORD* result, COLORTYPE in, COLORTYPE out) const;

    // Within the colour's own model: a plain colour with the tint worked in, or a copy when that is
    // impossible
    static std::unique_ptr<CColour> TransformColour(const HTRANSFORM&, const CColour&);
    std::unique_ptr<CColour>        TransformColour(const CColour&) const;

    // In all that follows, the destination may be the source, and its alpha stays as it is.

    // No source rectangle: the clip rectangle. Of the other only the top left corner counts; none: (0, 0).
    bool TransformBitmap(const CBitmap* source, CBitmap* destination, const CRect* sourceRect = nullptr,
                         const CRect* destinationRect = nullptr) const;
    static bool TransformPixels(const HTRANSFORM&, const TovixPixels::View& to, const TovixPixels::View& from,
                                const CRect* fromRect = nullptr, const CRect* toRect = nullptr);

    static BMFORMAT FormatOf(TovixPixels::Layout); // BM_NONE: greys, palettes and 16 bits a pixel

    // Rows padded to 4 bytes
    bool TransformBitmap2BGR(const void* source, DWORD width, DWORD height, void* destination, BMFORMAT in,
                             BMFORMAT out) const;
    bool TransformBitmap2CMYK(const void* source, DWORD width, DWORD height, void* destination, BMFORMAT in,
                              BMFORMAT out) const;

    // Into BM_xRGBQUADS and BM_KYMCQUADS. No destination: in place. dstRows, unless 0, is the height of the
    // buffer.
    bool TransformBitmapRect2BGR(const BYTE* source, BMFORMAT in, DWORD srcX, DWORD srcY, DWORD width,
                                 DWORD height, DWORD srcStride, BYTE* destination, DWORD dstX, DWORD dstY,
                                 DWORD dstStride, DWORD dstRows) const;
    bool TransformBitmapRect2CMYK(const BYTE* source, BMFORMAT in, DWORD srcX, DWORD srcY, DWORD width,
                                  DWORD height, DWORD srcStride, BYTE* destination, DWORD dstX, DWORD dstY,
                                  DWORD dstStride, DWORD dstRows) const;

private:
    void SetFlags(DWORD);
    bool IsIntoItself() const;

    HTRANSFORM     transform;
    LOGCOLORSPACEW space;
    DWORD          flags = NORMAL_MODE | USE_RELATIVE_COLORIMETRIC;
    CString        destinationName;
    HPROFILE       destinationProfile; // when it was not given by name
    CString        targetName;
};

} // namespace TovixGDI
