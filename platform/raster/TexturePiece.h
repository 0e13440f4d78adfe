#pragma once

#include "platform/raster/Texture.h"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <optional>

// The inside of the texturer: convex pieces, and the pixels that each owns

namespace Texture {

// What runs over a polygon
struct Values {
    double u = 0, v = 0, opacity = 0;

    Values() = default;
    Values(double u, double v, double opacity) : u(u), v(v), opacity(opacity) {}
    Values(const CVertex& vertex) : Values(vertex.u, vertex.v, vertex.opacity) {}

    Values operator+(const Values& other) const {
        return {u + other.u, v + other.v, opacity + other.opacity};
    }
    Values operator-(const Values& other) const { return *this + other * -1; }
    Values operator*(double factor) const { return {u * factor, v * factor, opacity * factor}; }
};

// Pixels of a row, with the values at the centre of the first
struct Stretch {
    int    from = 0, to = 0;
    Values start, step;
};

struct PieceRow {
    int     from = 0, to = 0;           // the pixels it owns
    int     wholeFrom = 0, wholeTo = 0; // those of them that no soft edge touches
    Stretch linear; // those whose values run in a line; for the others ask GetNearestValues
};

// A convex polygon with some area. A seam gives each pixel centre to one of its two neighbours; a soft edge
// fades over one pixel.
class Piece {
public:
    // Appends the polygon, cut into triangles with seams between them if it is not convex.
    static void Cut(const CPolygon&, bool smoothEdges, std::vector<Piece>& out);

    CRect GetBounds() const { return bounds; }

    // Nothing but its place has a say in a pixel's values.
    PieceRow GetRow(int y) const;
    double   GetCoverage(int x, int y) const;
    Values   GetNearestValues(int x, int y) const;

    // What a step of one pixel changes; about that, where the values do not lie in a plane
    Values GetStepAcross() const { return across; }
    Values GetStepDown() const { return down; }

    T2DDblRect GetTextureBox(const CRect& pixels) const; // of the u and v that those pixels may have

private:
    struct Side {
        double      a, b, c; // a x + b y + c: the distance from it, positive inside
        T2DDblPoint from, to;
        Values      fromValues, toValues;
        bool        soft;
        double      xPerRow = 0; // these two: unless it is level
        Values      valuesPerRow;

        // Exact at the vertices
        double XAt(double y) const { return y == to.y ? to.x : from.x + (y - from.y) * xPerRow; }
    };

    // Clockwise on the page; a vertex's edge byte here tells whether the edge to the next one is soft.
    explicit Piece(std::span<const CVertex>);
    static void Add(std::span<const CVertex>, std::vector<Piece>& out);

    void   FitPlane(std::span<const CVertex>);
    Values OnPlane(double x, double y) const {
        return base + across * (x - anchor.x) + down * (y - anchor.y);
    }
    PieceRow       GetHardRow(double y) const;
    Stretch        BetweenSides(double y, int from, int to) const;
    static Stretch BetweenSides(const Side& left, const Side& right, double y, int from, int to);

    boost::container::small_vector<Side, 4> sides;
    T2DDblRect                              box;
    CRect                                   bounds;
    T2DDblPoint                             anchor;
    Values                                  base, across, down;
    bool                                    plane = false; // all vertices agree with it
    bool                                    hard  = true;  // no side is soft
};

} // namespace Texture
