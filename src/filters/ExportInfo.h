#pragma once

#include "platform/base/Rect.h"
#include "platform/codecs/ImportLib.h"
#include "platform/common/Values.h"
#include "src/pixelops/Dither.h"

namespace Kernel {
class CBaseBitmap;
}

namespace TovixGDI {

using DitherType = DitherMode;

// The numbers are those that settings store.
enum class PaletteType : int { WebSafe, Optimised, Grey, GreyOnly };

// In place of a number on a filter's own scale of compressions
namespace CompressionPreset {
enum Type : int { Most = 10000, Least, Default, Off };
}

// How a picture is to be written. Hosts know it as Filter::tagExportInfo. Its `format` is the file's, and its
// `compression` is on the filter's scale: either a value, or an index into the list of values.
struct tagExportInfo : TovixIMG::ImportLib::ExportOptions {
    using Format = Kernel::SupportedFormat::Type;

    static constexpr DWORD textAsCurves = 0x20;

    tagExportInfo() { compression = 0; }
    tagExportInfo(const tagExportInfo&)            = default;
    tagExportInfo& operator=(const tagExportInfo&) = default;
    virtual ~tagExportInfo()                       = default;

    void Copy(const tagExportInfo& other) { *this = other; }

    void         SetCompression(int, bool isIndex); // a value is held within the scale
    void         SetToMaxCompression() { SetCompression(maxCompression, false); }
    void         SetToMinCompression() { SetCompression(minCompression, false); }
    void         SetToDefaultCompression() { SetCompression(defaultCompression, false); }
    virtual void SetToNoCompression() { SetCompression(noCompression, false); }

    int  GetCompression() const { return compression; }
    bool IsCompressionIndex() const { return isIndex; }
    int  GetCompressionIndex() const; // -1: the value is not in the list
    int  GetCompressionValue() const; // -1: the index is not in the list

    bool IsInterlace() const { return interlace; }
    void SetInterlace(bool value) { interlace = value; }
    bool IsTransparent() const { return transparent; }
    void SetTransparent(bool value) { transparent = value; }
    bool IsPalTransparent() const;
    bool IsAlphaTransparent() const;
    bool IsTextAsCurves() const { return flags & textAsCurves; }
    void SetIsTextAsCurves(bool value) { flags = value ? flags | textAsCurves : flags & ~textAsCurves; }

    Format GetFormat() const { return pixelFormat; }
    void   SetFormat(Format value) { pixelFormat = value; }
    void   Validate(const TovixIMG::ImportLib::ExportCaps&); // the pixel format becomes the nearest of theirs
    bool   Suits(const Kernel::CBaseBitmap&) const; // it is exported as it is: what is clear may stay so

    // For palettes. Ordered only varies each colour by up to 4 levels before it gets the nearest entry, so
    // that a ramp keeps its bands; FloydSteinberg mixes the entries. A picture that has a palette of the
    // right depth keeps it, unless greys are asked for and it shows colours.
    void SetDither(DitherType value) { dither = value; }
    void SetPalette(PaletteType value) { palette = value; }
    void SetRes(int dotsPerInch) { resolution = dotsPerInch; }
    void SetSize(const TCUnit& width, const TCUnit& height);
    void SetSize(CSize pixels);
    int  GetSupportOptions() const { return supportOptions; }

    // The filter's scale. The list is not owned.
    int                  noCompression = 0, minCompression = 0, maxCompression = 1000, defaultCompression = 0;
    std::span<const int> compressionList;
    bool                 isIndex = true;

    // Of the filter's registration. They stay with its own record: copies do not get them.
    struct ExportValues {
        int a = -1, b = 0;

        ExportValues() = default;
        ExportValues(const ExportValues&) {}
        ExportValues& operator=(const ExportValues&) { return *this; }
    } exportValues;
    int supportOptions = 0;

    COLORREF    matte       = RGB(255, 255, 255); // what transparent pixels are laid onto
    DWORD       flags       = 0;
    DitherType  dither      = DitherType();
    PaletteType palette     = PaletteType::WebSafe;
    Format      pixelFormat = Kernel::SupportedFormat::Bgr24;

    // For hosts that draw what they export. A bitmap is saved at its own size and resolution.
    TCUnit width{640, {4}}, height{480, {4}};
    int    resolution = 96, fillBands = 256;

    int targetFileSize = 0; // bytes; 0: any. Only HD Photo keeps to it; other formats are saved as they come.
};

} // namespace TovixGDI
