// Programs without gradients draw them as strips that touch, each in one colour. Blended one by one, strips
// narrower than a pixel let through what lies beneath; put together they are one shape with a gradient.
#pragma once

#include "platform/geometry/Curve.h"
#include "src/colour/Colour.h"
#include "src/fills/gradients/FillGradient.h"

#include <algorithm>
#include <array>
#include <functional>
#include <optional>

namespace TovixGDI {

class GradientStrips {
public:
    using Corners = std::array<T2DDblPoint, 4>;
    using Draw    = std::function<void()>;

    // Draws the corners of a whole gradient, filled with it.
    using DrawGradient = std::function<void(const T2DPolyCurve&, const CFill&)>;

    explicit GradientStrips(DrawGradient draw) : drawGradient(std::move(draw)) {}

    // A filled shape without an outline, in a plain colour; the corners in the units of the drawing. It waits
    // here until it is known whether others follow that make it part of a gradient; else it draws itself.
    void Add(const Corners&, const CColour&, Draw alone);

    // Before anything else is drawn or changed
    void Flush();

    template <class PolyCurve>
    static std::optional<Corners> FindCorners(const PolyCurve& shape);

private:
    struct Strip {
        size_t                   number;  // in the order of arrival
        Corners                  corners; // the first two touch the strip before, the others the next
        std::unique_ptr<CColour> colour;
        Draw                     alone;
    };
    using Run = std::vector<Strip>;

    static std::optional<Corners> Continue(Run&, const Corners&, const CColour&);
    static bool                   IsGradient(const Run&);
    static void                   JoinRuns(std::vector<Run>&);
    void                          DrawTogether(const Run&) const;

    DrawGradient     drawGradient;
    std::vector<Run> runs; // two at most: gradients with an axis come from both sides in turn
    size_t           count = 0;
};

template <class PolyCurve>
std::optional<GradientStrips::Corners> GradientStrips::FindCorners(const PolyCurve& shape) {
    if (shape.curves.size() != 1)
        return {};
    const auto& figure = shape.curves[0];
    size_t      points = figure.points.size();
    while (points > 4 && figure.points[points - 1] == figure.points[0])
        --points;
    if (points != 4 || std::ranges::any_of(figure.kinds, [](BYTE kind) {
            return (kind & T2DNodeKind::mask) == T2DNodeKind::control;
        }))
        return {};
    Corners corners;
    std::copy_n(figure.points.begin(), 4, corners.begin());
    return corners;
}

} // namespace TovixGDI
