// The span sources of the gradient shapes. All points are in pixels. An empty list of stops, and points that
// are not finite or span no area, give a blank source.
#pragma once

#include "src/fills/SpanRows.h"
#include "src/fills/SpanSource.h"
#include "src/fills/gradients/ColourIntPairs.h"

#include <memory>

namespace TovixGDI {

struct GradientPaint {
    ColourIntPairs stops; // processed
    SpanFormat     format;
    bool           smooth; // finer than 256 steps
};

// The origin of a shape's own plane and the ends of its two axes
struct GradientFrame {
    T2DDblPoint origin, first, second;

    // From pixels into the plane in which the axes are that long. Empty: the frame spans no area.
    std::optional<T2DLtGeneral> GetToPlane(double axisLength) const;
};

std::unique_ptr<SpanSource> MakeLinearSource(const GradientPaint&, T2DDblPoint start, T2DDblPoint end,
                                             bool repeat, const CRect& area);
std::unique_ptr<SpanSource> MakeConicalSource(const GradientPaint&, T2DDblPoint centre, T2DDblPoint radius);

// Of a shape around the frame's origin, which the loop gives for the frame's plane: see SpanRows
std::unique_ptr<SpanSource> MakeCentredSource(const GradientPaint&, const GradientFrame&, SpanRows::Plane);

// Corner 0 is the origin; the others follow round by the first axis. With too few stops all is zero.
std::unique_ptr<SpanSource> MakeCornerSource(const GradientPaint&, const GradientFrame&, int corners,
                                             bool tiled);

} // namespace TovixGDI
