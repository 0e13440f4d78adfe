#pragma once

#include "platform/codecs/Orientation.h"
#include "platform/objects/RawData.h"
#include "platform/pixels/Formats.h"

// The records that travel with every load and save

namespace TovixIMG::ImportLib {

// What a file says of itself before its pixels
struct Info {
    using Rotation = Orientation;
    enum ColourSpace : int { Srgb, AdobeRgb, FromProfile };

    bool GetRotSwap() const { return rotation >= Rotation::Transpose; } // width and height change places

    static ColourSpace GetColourSpace(const CString& profileDescription);
    static CString     GetColourSpaceName(ColourSpace); // empty for FromProfile

    Rotation    rotation    = Rotation::Upright; // never Unknown. Loading does not turn the pixels.
    ColourSpace colourSpace = Srgb;

    int width = 0, height = 0;
    int xResolution = 0, yResolution = 0; // dots per inch; 0: the file has none

    // Of what a load with the default options gives. Filter managers allow 8 bits a channel (SetAllow16bps).
    int                       bitsPerPixel = 0, bitsPerChannel = 8;
    Kernel::ColourOrder::Type colourOrder = Kernel::ColourOrder::Bgr;

    Kernel::CPtr<Kernel::RefRawData> profile{}; // ICC; null: none
};

struct ImportOptions {
    int GetHalvings() const; // the sub-sampling, held within 0 and 5

    bool keepPalette = true; // unless it is reduced; false: 24 bits a pixel, or 32 with a transparent entry
    bool allow16Bits = true; // a channel
    int  subsampling = 0;    // each side is halved so many times, rounding down, but not below one pixel

    bool invertCmykJpegs = true;  // those with an Adobe marker, which store no ink as 255
    bool forceAlpha      = false; // for RGB and palettes
    bool makeOpaque      = false; // the colours stay, whatever their alpha was

    // A codec never changes the colour model: the profile must be applied first. These are for those who
    // choose the bitmap's class and finish the import.
    bool allowCmyk = true, allowGreyscale = true, allowHBitmap = true;
};

struct ExportOptions {
    static constexpr int usualCompression = -1;

    // PNG: zlib's level, 0 to 9. JPEG: quality, 1 to 100. TIFF: a LibTiff::Compression. HD Photo: 0 loses
    // nothing, 30 little, 100 much.
    int compression = usualCompression;

    bool interlace = false;
    GUID format{}; // for those who choose the codec

    // False, or a format without transparency: alpha is blended onto white, and a transparent colour shows.
    bool transparent      = true;
    bool sourceHadNoAlpha = false; // the alpha bytes mean nothing, and are not written

    // Left out where the format has no place for them, and a profile also when it is for another model
    Orientation                      rotation = Orientation::Upright;
    Kernel::CPtr<Kernel::RefRawData> profile{}; // of the pixels as they are: no RGB is converted into it
};

// The pixel formats that an export should offer. A codec takes every other too, and converts it.
struct ExportCaps {
    using Formats = Kernel::SupportedFormat::Type;

    constexpr Formats AllSupportedFormats() const { return transparentFormats | opaqueFormats; }

    Formats transparentFormats = Formats::None, opaqueFormats = Formats::None;
    bool    interlace = false, profile = false;
};

} // namespace TovixIMG::ImportLib
