#pragma once

#include "platform/gdi/Sink.h"

#include <optional>

// The shapes that drawing calls and metafile records name, and what sinks make of them

namespace TovixDC {

T2DDblCurve     MakeFigure(std::span<const CPoint>, bool closed);
T2DPolyDblCurve MakeShape(T2DDblCurve);
T2DPolyDblCurve MakeBox(const T2DDblRect&);
T2DPolyDblCurve MakeRoundBox(const CRect&, CSize corner); // corners as large as the box: an ellipse

// Figures by PT_ kinds; the first one starts at the position. False: the kinds make no sense.
bool MakeFigures(std::span<const CPoint>, std::span<const BYTE> kinds, CPoint position, T2DPolyDblCurve* out);

enum class ArcKind { Open, Pie, Chord };

// From the ray through `start` to the ray through `end`, the way the state turns
T2DPolyDblCurve MakeArc(const State&, const CRect&, CPoint start, CPoint end, ArcKind);

struct Figure {
    T2DArrayDblPoint points; // a closed one ends where it began
    bool             closed = false;
};

using Figures = std::vector<Figure>;

size_t CountPoints(const T2DPolyDblCurve&);
size_t CountPoints(const Clip&);

// Mapped, flattened within the tolerance, and held within 2^30 of the origin. Many huge curves come out
// coarser, so that the points stay in proportion to the shape's own.
Figures         Flatten(const T2DPolyDblCurve&, const T2DLtGeneral&, double tolerance);
T2DPolyDblCurve ToCurves(const Figures&);

// In whole units, as rings that never cross: either rule fills them alike. Here and for clips, none: the
// edges cross too often to be worked out.
std::optional<T2DPolyDblCurve> Unite(const Region&);
std::optional<T2DPolyDblCurve> GetInnerFrame(const T2DPolyDblCurve& rectangles, CSize thickness);

// Clips

std::optional<Clip> CombineClip(const Clip&, Region, int mode);
Clip                MoveClip(const Clip&, T2DDblSize);
bool                GetBox(const Region&, T2DDblRect&); // around it; true: the region is that box

} // namespace TovixDC
