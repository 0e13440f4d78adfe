// Pages as plain data, in pixels, and the roads by which they are drawn
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"

#include <string>
#include <vector>

namespace page {

// Logical units of 1/72000 inch at 300 dpi. Points are multiples of this, so every road gets the same shapes.
constexpr int unitsPerPixel = 240;

// A start, then points to draw lines to; or, if it is curved, three points for each cubic
struct Contour {
    std::vector<T2DDblPoint> points;
    bool                     curved = false;
};

using Path = std::vector<Contour>; // filled by winding

struct Paint {
    enum Kind { Solid, Linear, Radial };

    Kind        kind   = Solid;
    COLORREF    colour = 0, endColour = 0;
    T2DDblPoint start, end; // of a radial gradient: its centre, and a point of its circle
    BYTE        opacity = 255;

    std::vector<COLORREF> between; // the colours of more stops, evenly spaced

    int      GetLastStop() const { return int(between.size()) + 1; }
    COLORREF GetStop(int i) const {
        return i == 0 ? colour : i == GetLastStop() ? endColour : between[i - 1];
    }
};

struct Picture {
    int                width = 0, height = 0;
    std::vector<DWORD> pixels; // opaque; blue is the lowest byte
    bool inks = false;         // this library's roads take the four bytes for cyan, magenta, yellow and black
};

struct Item {
    enum Kind {
        Shape,
        Line,
        Word,
        Photo,
        Box
    }; // the paint of a box is made while it is drawn, as in a table

    Kind         kind = Shape;
    Path         path; // of a word: its outline, for roads that would choose other glyphs
    Paint        paint;
    double       size = 0; // a line's width, with round joins and flat ends; a word's height
    CString      word;
    T2DDblPoint  origin;    // of a word
    T2DLtGeneral transform; // for all of it; a photo lies from (0, 0) to its size
    Path         clip;      // not transformed
    T2DDblRect   box;
};

struct Scene {
    std::string       name;
    int               width = 0, height = 0;
    std::vector<Item> items;
    Picture           picture;       // that the photos show
    bool              smooth = true; // else nearest pixels, and a context's default settings
};

inline const CString fontName = u"DejaVu Sans";

// A road turns a scene into its own paths and paints once. Only drawing them is timed.
class Road {
public:
    virtual ~Road() = default;

    virtual void              Clear()           = 0; // to white
    virtual void              Draw()            = 0;
    virtual TovixPixels::View GetPixels() const = 0;
};

inline T2DDblPoint OnGrid(double x, double y) {
    return {std::round(x * unitsPerPixel) / unitsPerPixel, std::round(y * unitsPerPixel) / unitsPerPixel};
}

// Into any library's path
template <class Move, class Line, class Cubic>
void Trace(const Contour& contour, Move move, Line line, Cubic cubic) {
    const auto& points = contour.points;
    move(points[0]);
    for (size_t i = 1; i < points.size(); i += contour.curved ? 3 : 1)
        if (contour.curved)
            cubic(points[i], points[i + 1], points[i + 2]);
        else
            line(points[i]);
}

} // namespace page
