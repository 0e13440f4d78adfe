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
#include <variant>

namespace TovixGDI {

class GradientStrips {
public:
    using Corners = std::array<T2DDblPoint, 4>;
    struct Ring { // between circles, or their images
        T2DDblPoint centre, radius1, radius2;
        double      hole = 0; // its part of the radius
    };
    using Strip = std::variant<Corners, Ring>;
    using Draw  = std::function<void()>;

    // Draws the outline of a whole gradient, filled with it.
    using DrawGradient = std::function<void(const T2DPolyCurve&, const CFill&)>;

    explicit GradientStrips(DrawGradient draw) : drawGradient(std::move(draw)) {}

    // A filled shape without an outline, in a plain colour and in the units of the drawing. It waits here
    // until it is known whether others follow that make it part of a gradient; else it draws itself.
    void Add(const Strip&, const CColour&, Draw alone);

    // Before anything else is drawn or changed
    void Flush();

    // Nothing: the shape is no strip.
    template <class PolyCurve>
    static std::optional<Strip> Find(const PolyCurve& shape, const T2DLtGeneral& toDrawing = {});

private:
    using Polygons = std::vector<std::vector<T2DDblPoint>>;

    struct Piece {
        size_t                   number; // in the order of arrival
        Strip                    strip;  // its first two corners touch the piece before, the others the next
        std::unique_ptr<CColour> colour;
        Draw                     alone;
    };
    using Run = std::vector<Piece>;

    static std::optional<Strip> FindIn(Polygons, const T2DLtGeneral& toDrawing);
    static std::optional<Strip> Continue(Run&, const Strip&, const CColour&);
    static bool                 IsGradient(const Run&);
    static void                 JoinRuns(std::vector<Run>&);
    void                        DrawTogether(const Run&) const;

    DrawGradient     drawGradient;
    std::vector<Run> runs; // two at most: gradients with an axis come from both sides in turn
    size_t           count = 0;
};

template <class PolyCurve>
std::optional<GradientStrips::Strip> GradientStrips::Find(const PolyCurve&    shape,
                                                          const T2DLtGeneral& toDrawing) {
    Polygons polygons;
    for (const auto& figure : shape.curves) {
        if (polygons.size() == 2 || std::ranges::any_of(figure.kinds, [](BYTE kind) {
                return (kind & T2DNodeKind::mask) == T2DNodeKind::control;
            }))
            return {};
        polygons.emplace_back(figure.points.begin(), figure.points.end());
    }
    return FindIn(std::move(polygons), toDrawing);
}

} // namespace TovixGDI
