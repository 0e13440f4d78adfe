#pragma once

#include "platform/common/Values.h"

namespace TovixGDI {

// How the older filters export
class CExportOptions {
public:
    struct Area {
        enum Value : int { Usual = 2 }; // the host's numbers
    };

    static constexpr int forEver = -1;

    CExportOptions()                                 = default;
    CExportOptions(const CExportOptions&)            = default;
    CExportOptions& operator=(const CExportOptions&) = default;
    virtual ~CExportOptions()                        = default;

    void SetToDynamicExportDefaults(); // a JPEG of medium quality; size, HD Photo settings and area stay
    Area::Value GetArea() const { return area; }

    // What is seen through a picture whose transparency is lost
    COLORREF GetMatte() const { return useMatteColour ? matteColour : RGB(255, 255, 255); }

    int bitDepth = 8, resolution = 96;
    int width = 0, height = 0; // pixels; the export of an animated GIF sets them

    int optimisedPalette   = 0;   // 0: a fixed one
    int dither             = 0;   // none, ordered, error diffusion
    int transparencyDither = 0;   // the same; only for single pictures, never for an animation
    int numColours         = 256; // of a GIF

    int compression = 0; // TIFF: none, LZW, PackBits
    int quality = 100, lossless = 0;
    int interlaced = 0; // of a GIF
    int cmyk       = 0; // TIFF

    // Where pixels are either clear or opaque, soft edges and shadows lie on the matte colour, if it is used.
    // Else they end half way, or are dithered.
    int      transparent = 0, useMatteColour = 0;
    COLORREF matteColour = RGB(255, 255, 255);

    int loopCount = 0; // how often an animation is shown, or forEver
    int mapPixels = 1; // its frames are transparent, whether that is asked for or not

    int filterId = 6, filterIndex = 0; // the export filter's, and its place in the list

    // Kept for the host and its own exports
    int         antialiased = 1, superSample = 1, smoothness = 0, tolerance = 50, overlapPolygons = 1;
    int         hdPhoto[4] = {1, 1, 0, 0};
    bool        compress = false, inlineBitmaps = false, textAsVectors = false, specificsAsBitmaps = false;
    int         specificsAsBitmapsDpi = 96, compatibilityMode = -1;
    int         stripSize = int(int64_t(TCUnit::GetAppUpi()) * 5 / 72); // five points
    Area::Value area      = Area::Usual;
};

} // namespace TovixGDI
