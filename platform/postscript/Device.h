// What the PostScript interpreter hands to a device driver. Coordinates are 1000 to the point, with y
// upwards. Spans last as long as the call. A driver answers 0 when it has handled a command.
#pragma once

#include "platform/base/Rect.h"
#include "platform/icm/Profile.h"

#include <array>
#include <span>
#include <string>

namespace TovixPostScript {

// clang-format off
enum Command : int {
    Open = 0,        // a pointer to a pointer to a stPSDEVCAP; a second one starts the page anew
    Page = 1, Close = 2, Clip = 4, Line = 5, Poly = 6, Font = 7, Text = 8, Char = 9,
    ImageStart = 12, ImageEnd = 13, ImageRow = 14, Glyph = 16, Shade = 22
};
// clang-format on

// One for each point. A curve takes three points; a close draws a line to its point first.
enum PathOperator : BYTE { MoveTo, LineTo, CurveTo, ClosePath };

constexpr int unitsPerPoint = 1000;

} // namespace TovixPostScript

using PSDVMATRIX = std::array<float, 6>; // x' = m[0] x + m[2] y + m[4], y' = m[1] x + m[3] y + m[5]
using PSDVPARTS  = std::array<WORD, 4>;  // 0 to 255: red, green, blue; or cyan, magenta, yellow, black

// A spot colour
struct PSDVINK {
    std::string name; // as the program has it
    PSDVPARTS   full{};
    bool        everyPlate = false; // of registration marks
};

struct PSDVCOLOUR : PSDVPARTS {       // as it looks
    const PSDVINK* ink     = nullptr; // what it is a tint of; for one page
    int            percent = 100;     // of that ink

    bool overprints = false; // the other inks stay as they are beneath it

    bool operator==(const PSDVCOLOUR&) const = default;
};

// What a program's numbers mean that name no space of their own. Null: sRGB, and the system's inks.
struct PSDVSPACES {
    HPROFILE rgb, inks;
};

struct stPS_CONFIG {
    int (*callback)(int command, void* parameter, stPS_CONFIG*) = nullptr;
    void* driver                                                = nullptr;

    bool       isCut = false; // the file is too short for the length that it gives its program
    PSDVSPACES spaces{};
};

struct stPSDEVCAP {                       // filled by the driver
    int xResolution = 0, yResolution = 0; // dots per inch
    int components = 3;                   // 4: inks
};

struct PSDVPAGE {
    int page = 0;
};

struct PSDVPATH {
    std::span<const CPoint> points;
    std::span<const BYTE>   operators;
};

// What lies in all of the sub-paths; without any, everything
struct stPSDVCLIP : PSDVPATH {
    struct SubPath {
        enum Kind : int { Rectangle, Path } kind = Path;
        CRect rect;
        int   firstPoint = 0, pointCount = 0;
    };

    std::span<const SubPath> subPaths;
    std::span<const int>     fillRules; // of each: 0 by winding, else even-odd
};

struct stPSDVLINE : PSDVPATH {
    int                    width = 0;
    std::span<const float> dashes;
    float                  dashPhase  = 0;
    int                    cap        = 0; // butt, round, projecting square
    int                    join       = 0; // miter, round, bevel
    float                  miterLimit = 10;
    PSDVCOLOUR             colour{};
};

struct stPSDVPOLY : PSDVPATH {
    int        evenOdd = 0;
    PSDVCOLOUR colour{};
};

struct PSDVFONT {
    enum Request : int { Query, Define, Select } request = Query;

    int         number = 0; // from 1; written by Define
    const char* name   = "";
    PSDVMATRIX  matrix{};
};

struct PSDVTEXT {
    std::u16string_view characters;
    PSDVCOLOUR          colour{};
    int                 x = 0, y = 0; // the start of the baseline
};

struct PSDVCHAR {
    char16_t character    = 0;
    int      wantsOutline = 0;

    // Written by the driver; the outline into the caller's buffers
    float             advanceX = 0, advanceY = 0;
    int               pointCount = 0;
    std::span<CPoint> points;
    std::span<BYTE>   operators;
};

struct PSDVIMGS {
    int    width = 0, height = 0;
    CPoint corners[3]; // of the first row's start and end, and of the far side of the last row's start
    int    bitsPerComponent = 8, components = 3;

    const PSDVINK* ink        = nullptr; // of which its greys are the tints
    bool           overprints = false;   // the other inks stay as they are beneath it
};

struct PSDVIMGR {
    std::span<const BYTE> row; // of one bit a pixel, 0 is white
};

// One colour through a stencil
struct PSDVGLYPH {
    int                   width = 0, height = 0;
    std::span<const BYTE> inked;        // a byte for each pixel; the row of the least y first
    int                   x = 0, y = 0; // its least x and its greatest y
    int                   deviceWidth = 0, deviceHeight = 0;
    WORD                  red = 0, green = 0, blue = 0;
};

// Without points, the clip is filled.
struct PSDVSHADE : PSDVPATH {
    struct Shading {
        enum Type : int { Axial = 2, Radial = 3 };

        int                   type = Axial;
        std::array<double, 6> coords{};     // x0 y0 x1 y1, or x0 y0 r0 x1 y1 r1
        std::array<double, 3> from{}, to{}; // red, green and blue from 0 to 1
    };

    int        evenOdd = 0;
    Shading    shading;
    PSDVMATRIX matrix{1, 0, 0, 1, 0, 0};
};

// No command carries these.
struct PSDVCHAREM {};
struct PSDVIMGRAB {};
