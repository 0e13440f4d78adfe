// Linear, radial and elliptical gradients. A pixel is judged at its left top corner, and the colours of the
// stops listed first and last go on beyond the ends.
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/gradients/GradientSources.h"
#include "src/rendertarget/ColourRamp.h"
#include "src/rendertarget/FillSpanSources.h"
#include "src/rendertarget/PaintRows.h"

#include <algorithm>
#include <optional>

namespace TovixGDI {
namespace {

// Where the pixels lie in a gradient's own plane
struct GradientShape {
    T2DDblPoint  origin;
    T2DLtGeneral toPlane; // of steps from the origin
    // False: the first plane coordinate is the place along the ramp. True: the distance from the
    // origin is.
    bool         byDistance;
};

// Free of the transform's last digits, so that a page moved by whole pixels keeps every rounding
T2DDblPoint InPixels(T2DDblPoint point, const T2DLtGeneral& transform) {
    // Rounds to steps of 2^-24 of a pixel.
    constexpr double  grid  = 1 << 24;
    const T2DDblPoint exact = transform.ApplyTo(point);
    return {std::floor(exact.x * grid + 0.5) / grid, std::floor(exact.y * grid + 0.5) / grid};
}

// Without a length, the ramp is one pixel long.
GradientShape LinearShape(T2DDblPoint start, T2DDblPoint end) {
    const double length = start.Distance(end);
    const double angle  = std::atan2(end.y - start.y, end.x - start.x);
    // Projects a step onto the line, giving 0 at the start and 1 at the end. From (0, 0) to (4, 3)
    // the length is 5 and the factors are 0.16 and 0.12, so the end gets 0.64 + 0.36 = 1.
    const double scale  = length > 1e-6 ? 1 / length : 1;
    return {start, {std::cos(angle) * scale, std::sin(angle) * scale, 0, 0, 0, 0}, false};
}

std::optional<GradientShape> EllipseShape(T2DDblPoint centre, T2DDblPoint first, T2DDblPoint second) {
    // Takes the unit axes to the two handles. Its inverse therefore puts the ellipse through them
    // at distance 1. Handles in one line with the centre have no inverse and give no shape.
    const T2DLtGeneral axes(first.x - centre.x, second.x - centre.x, 0, first.y - centre.y,
                            second.y - centre.y, 0);
    if (!axes.HasInverse())
        return std::nullopt;
    return GradientShape{centre, axes.GetInverse(), true};
}

// Whether circles stay circles
bool IsEven(const T2DLtGeneral& transform) {
    // The images of the two unit axes must be equally long and at right angles, within a millionth
    // of their squared length. Mirroring passes too.
    const T2DDblPoint x(transform.m11, transform.m21), y(transform.m12, transform.m22);
    const double      size = x.x * x.x + x.y * x.y, uneven = 1e-6 * size;
    return std::abs(size - y.x * y.x - y.y * y.y) <= uneven && std::abs(x.x * y.x + x.y * y.y) <= uneven;
}

T2DDblPoint AcrossTheRadius(const CFillRadial& radial) {
    // The radius turned by a quarter about the centre, in the fill's own coordinates: with centre
    // (0, 0), (3, 0) gives (0, 3). Transforming both ends then gives the two handles of the skewed
    // circle.
    const T2DDblPoint centre = radial.GetCentre(), end = radial.GetRadius1();
    return {centre.x - (end.y - centre.y), centre.y + (end.x - centre.x)};
}

// Paints spans from a table of words and one of alphas. With more than two stops the tables hold a
// ramp; otherwise they hold just the first and last colour, for the row functions to work between.
// The list of stops must not be empty.
class GradientSource : public SpanSource {
public:
    GradientSource(const GradientShape& shape, const std::vector<RampStop>& stops, SpanFormat format)
        : shape{shape.origin, shape.toPlane + T2DLtScale(256), shape.byDistance}, format(format),
          isRamp(stops.size() > 2), before(stops.front().colour),
          firstColumn(std::clamp(RoundHalfUp(shape.origin.x), -farthestColumn, farthestColumn)),
          evenAlpha(
              std::ranges::all_of(stops, [&](RampStop stop) { return stop.colour.alpha == before.alpha; })) {
        // Two stops lie at the ends, whatever their positions.
        const int start = isRamp ? std::tuple_size_v<ColourRamp> : 1,
                  end   = isRamp ? GradientWords::rampSize : 2;
        // Stands for the first of two stops; for a ramp, WriteColourRamp fills this place anew.
        words[0]        = WordOf(before);
        alphas[0]       = before.alpha;
        if (isRamp)
            WriteColourRamp(stops, format, words.data(), evenAlpha ? nullptr : alphas.data());
        // A ramp's places from 256 on, or place 1 of a pair, hold the colour of the stop listed
        // last.
        std::fill(words.data() + start, words.data() + end, WordOf(stops.back().colour));
        std::fill(alphas.data() + start, alphas.data() + end, stops.back().colour.alpha);
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        // The row is described from firstColumn, not from x, and the distance to x goes along as a
        // count. A pixel thus gets the same value however the row is cut into spans. With the
        // origin at 10.5, firstColumn is 11 and a span at 20 starts at step 9.
        const T2DDblPoint start =
            shape.toPlane.ApplyTo(T2DDblPoint(firstColumn - shape.origin.x, y - shape.origin.y));
        const GradientRow row{Clamp<float>(start.x), Clamp<float>(start.y), Clamp<float>(shape.toPlane.m11),
                              Clamp<float>(shape.toPlane.m21), x - firstColumn};
        // The flag picks the row function: index 0 goes along a line, index 1 by distance. Colours
        // and alpha may each be null when not wanted.
        if (colours)
            rows.colours[shape.byDistance]({words.data(), isRamp, WordOf(before)}, row, count, colours);
        // With one alpha throughout, the alpha table is left out of use, which is why the
        // constructor may leave most of it unset.
        if (alpha && evenAlpha)
            std::fill_n(alpha, count, before.alpha);
        else if (alpha)
            (format == SpanFormat::Opacity ? rows.opacities : rows.alphas)[shape.byDistance](
                {alphas.data(), isRamp, before.alpha}, row, count, alpha);
    }

private:
    static constexpr int farthestColumn = 1 << 22; // steps from it stay exact in a float

    DWORD WordOf(SpanColour entry) const {
        return format == SpanFormat::Rgba ? entry.GetRgba() : entry.colour;
    }

    const PaintRows&    rows = GetPaintRows();
    const GradientShape shape;
    const SpanFormat    format;
    const bool          isRamp;
    // Must stay declared ahead of evenAlpha, whose initialiser reads it.
    const SpanColour    before;
    const int           firstColumn; // that all spans count from
    const bool          evenAlpha;

    // For a pair of stops only the first two entries are set.
    std::array<DWORD, GradientWords::rampSize> words, alphas;
};

} // namespace

std::unique_ptr<SpanSource> CreateGradientSpanSource(const CFillGradient&   fill,
                                                     const FillSpanRequest& request) {
    const auto stops =
        GetRampStops(fill.GetColourIntPairs(), request.format, request.colourTransform, request.drawMode);
    // Must come first, as the code below reads the last stop and the source reads both ends.
    if (stops.empty())
        return nullptr;
    const auto at = [&](T2DDblPoint point) { return InPixels(point, request.transform); };

    std::optional<GradientShape> shape;
    if (const auto* linear = dynamic_cast<const CFillLinear*>(&fill)) {
        shape = LinearShape(at(linear->GetStart()), at(linear->GetEnd()));
    } else if (const auto* radial = dynamic_cast<const CFillRadial*>(&fill)) {
        const T2DDblPoint centre = at(radial->GetCentre());
        const double      radius = centre.Distance(at(radial->GetRadius1()));
        // Every pixel then lies beyond the end, so the colour listed last covers all.
        if (radius == 0)
            return CreateSolidSpanSource(stops.back().colour, request.format);
        // Under an even transform a circle stays one and a single scale will do. Otherwise it
        // becomes an ellipse through the radius and its perpendicular.
        shape = IsEven(request.transform)
                    ? GradientShape{centre, T2DLtScale(1 / radius), true}
                    : EllipseShape(centre, at(radial->GetRadius1()), at(AcrossTheRadius(*radial)));
    } else if (const auto* ellipse = dynamic_cast<const CFillEllipse*>(&fill)) {
        const T2DLtGeneral& toPixels = request.transform;
        // Whether the handles span an ellipse is judged on their unrounded places; the shape
        // itself is then made from the rounded ones.
        const GradientFrame exact{toPixels.ApplyTo(ellipse->GetCentre()),
                                  toPixels.ApplyTo(ellipse->GetRadius1()),
                                  toPixels.ApplyTo(ellipse->GetRadius2())};
        if (exact.GetToPlane(1)) // the grid of InPixels can move handles out of one line
            shape =
                EllipseShape(at(ellipse->GetCentre()), at(ellipse->GetRadius1()), at(ellipse->GetRadius2()));
    }
    // Handles in one line leave nothing to draw. That is a valid blank source, whereas null would
    // tell the caller that the fill cannot be drawn.
    if (!shape)
        return MakeBlankSource();
    return std::make_unique<GradientSource>(*shape, stops, request.format);
}

} // namespace TovixGDI
