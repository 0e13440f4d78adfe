#pragma once

#include "platform/base/Rect.h"
#include "platform/codecs/Codec.h"

namespace TovixIMG {

// What a reader finds before the pixels
struct Header {
    int                     width = 0, height = 0;
    TovixPixels::Layout     layout = TovixPixels::Layout::None; // in which they will be read
    std::vector<RGBQUAD>    palette;
    int                     transparentIndex = -1;
    std::optional<COLORREF> keyColour;

    double xResolution = 0, yResolution = 0; // dots per inch

    Orientation orientation = Orientation::Upright;
    bool        isAdobeRgb  = false;

    std::vector<BYTE> profile;
};

// One pass through one file: ReadHeader, perhaps Reduce, ReadPixels, GetLoss. The first failure ends it.
class Reader {
public:
    Reader()                         = default;
    Reader(const Reader&)            = delete;
    Reader& operator=(const Reader&) = delete;
    virtual ~Reader()                = default;

    virtual bool ReadHeader(Header&) = 0; // takes no memory by the picture's size

    // How many of so many halvings the format does by itself. Their sizes are rounded up.
    virtual int Reduce(int /*halvings*/) { return 0; }

    virtual bool
    ReadPixels(const TovixPixels::View&) = 0; // of the header's layout, and of its size as reduced

    virtual std::string GetLoss() const { return {}; } // of a Picture
    virtual bool        LacksPixels() const { return false; }

protected:
    // What is cut off or damaged becomes grey, or clear where the picture can be.
    static void FillLost(const TovixPixels::View&, const CRect&);

    static constexpr const char* damagedPart = "part of it is damaged";
};

constexpr double centimetresPerInch = 2.54, metresPerInch = 0.0254;

} // namespace TovixIMG
