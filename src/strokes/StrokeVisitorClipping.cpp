// Texture polygons against a rectangle
#include "platform/base/Verify.h"
#include "src/strokes/StrokeVisitor.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using Texture::CPolygon;
using Texture::CVertex;

constexpr int mostVertices = std::extent_v<decltype(CPolygon::v)>;

// Each side has four bits of its own, so the codes of several vertices can be united and still be
// told apart.
enum Outcode : WORD { LeftOf = 0xF000, RightOf = 0x0F00, Over = 0x000F, Under = 0x00F0 };

} // namespace

void CStrokeVisitor::PRC_GetOutcode(WORD& code, const CVertex* vertex, const T2DDblRect& rect) {
    code = 0;
    if (!TC_VERIFY(vertex))
        return;
    code |= vertex->x < rect.left ? LeftOf : vertex->x > rect.right ? RightOf : 0;
    code |= vertex->y < rect.top ? Over : vertex->y > rect.bottom ? Under : 0;
}

// Either an edge meets the rectangle, or the polygon goes all the way round it.
bool CStrokeVisitor::PolyRectClipSC(const CPolygon& polygon, const T2DDblRect& rect) {
    const int count = std::clamp(polygon.n, 0, mostVertices);
    WORD      sides = 0;
    for (int i = 0, before = count - 1; i < count; before = i++) {
        T2DDblPoint from(polygon.v[before].x, polygon.v[before].y), to(polygon.v[i].x, polygon.v[i].y);
        WORD        code;
        PRC_GetOutcode(code, &polygon.v[i], rect);
        if (code == 0 || T2DGeometry::ClipToRect(&from, &to, rect))
            return true;
        sides |= code;
    }
    // Vertices on all four sides suggest a polygon round the rectangle, but do not prove it: for
    // the unit square at the origin, the triangle (-1,-10), (10,10), (10,-10) also gives true,
    // though it lies beside it.
    return sides == (LeftOf | RightOf | Over | Under);
}

bool CStrokeVisitor::PolyRectClipSH(CPolygon& out, const CPolygon& polygon, const T2DDblRect& rect) {
    CPolygon half;
    int      count = polygon.n;
    // Two buffers take turns, and count carries the number of vertices from cut to cut. With 1, 0
    // what is less than the limit stays; with 0, 1 what is equal or greater. Only the first cut
    // reads the polygon, so it may be the same object as out.
    PRC_Clip(half, polygon, count, true, 1, 0, rect.bottom);
    PRC_Clip(out, half, count, false, 1, 0, rect.right);
    PRC_Clip(half, out, count, true, 0, 1, rect.top);
    PRC_Clip(out, half, count, false, 0, 1, rect.left);
    out.n = count;
    return count != 0;
}

bool CStrokeVisitor::PRC_Inside(const CVertex* vertex, bool horizontal, double a, double b, double c) {
    return TC_VERIFY(vertex) && ((horizontal ? vertex->y : vertex->x) < c) == (b < a);
}

void CStrokeVisitor::PRC_Clip(CPolygon& out, const CPolygon& polygon, int& count, bool horizontal, double a,
                              double b, double c) {
    const CPolygon in    = polygon; // it may be `out`
    // count comes in as the number of vertices to read and goes out as the number written; the n
    // of neither polygon is used or set here.
    const int      given = std::clamp(std::exchange(count, 0), 0, mostVertices);
    for (int i = 0, before = given - 1; i < given; before = i++) {
        const CVertex &from = in.v[before], &to = in.v[i];
        if (from.x == to.x && from.y == to.y)
            continue;
        const bool inside = PRC_Inside(&to, horizontal, a, b, c);
        // The crossing goes in before the vertex it leads to, which keeps the order round the
        // outline. Cutting (0,0), (10,0), (10,5), (0,5) at x = 6 for the low side gives (0,0),
        // (6,0), (6,5), (0,5).
        if (inside != PRC_Inside(&from, horizontal, a, b, c) && count < mostVertices)
            PRC_Intersect(out.v[count++], &from, &to, horizontal, c);
        if (inside && count < mostVertices)
            out.v[count++] = to;
    }
}

void CStrokeVisitor::PRC_Intersect(CVertex& out, const CVertex* p, const CVertex* q, bool horizontal,
                                   double c) {
    if (!TC_VERIFY(p && q))
        return;
    const auto   across = horizontal ? &CVertex::y : &CVertex::x;
    const double span   = q->*across - p->*across;
    // From y = 4 to y = 12 with the line at 10 the share is 0.75. An edge that runs along the line
    // would divide by almost nothing, so it takes the values of p.
    const double share  = std::abs(span) <= CLineStyle::epsilon ? 0 : (c - p->*across) / span;

    CVertex mixed = *q;
    for (const auto value :
         {&CVertex::u, &CVertex::v, &CVertex::opacity, &CVertex::one, &CVertex::x, &CVertex::y})
        mixed.*value = float(Between(p->*value, q->*value, share));
    mixed.*across = float(c);
    out           = mixed;
}

} // namespace TovixGDI
