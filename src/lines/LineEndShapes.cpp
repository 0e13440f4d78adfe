/*
 * Draws the built-in line ends as polygons. GetRings picks the rings for a type, put together by
 * small builders that return open lists of points; DrawLineEnd then pulls them onto the line,
 * scales them to shape units and closes them. Most shapes are given as the half with positive y,
 * which Both completes. Where a type has several rings, the first is the outer one and the others
 * are holes.
 */
#include "src/lines/LineEndShapes.h"

#include "src/lines/Step.h"

#include <algorithm>
#include <numbers>

// The drawings are in line widths. The line comes from the left and ends at x = 0, so each shape covers that
// cut and keeps its holes to the right of the overlap. The rings of a shape never cross.
namespace TovixGDI {
namespace {

using Ring = std::vector<Step>;

// Where line and end only touched, their rounded corners could leave a hairline, so each shape reaches this
// far onto the line.
constexpr double overlap = 0.3;

// These move there as they are. All others grow longer, and their tips stay.
constexpr LineEnd::Type regular[] = {
    LineEnd::RoundFilled, LineEnd::RoundSeeThrough, LineEnd::DiamondFilled,    LineEnd::Diamond,
    LineEnd::BigDiamond,  LineEnd::Crescent,        LineEnd::SemiCircle,       LineEnd::PacMan,
    LineEnd::StarFilled,  LineEnd::Splat,           LineEnd::SemiCircleFilled,
};

// A corner, or the control point of a quadratic curve between its neighbours
struct Node {
    double x, y;
    // A bend stands between two corners and never comes first: Path takes the last point of the
    // ring as the start of the curve and the next node as its end.
    bool   bend = false;
};

constexpr Node Bend(double x, double y) { return {x, y, true}; }

Ring Path(const std::vector<Node>& nodes) {
    constexpr int stepsPerBend = 12;

    Ring ring;
    for (size_t i = 0; i < nodes.size(); ++i) {
        const Step here{nodes[i].x, nodes[i].y};
        if (!nodes[i].bend) {
            ring.push_back(here);
            continue;
        }
        const Node& next = nodes[(i + 1) % nodes.size()];
        const Step  from = ring.back(), to{next.x, next.y};
        // Only the eleven points between the corners are added here, as the corners add
        // themselves. Halfway from (-0.02, 0) by way of (-0.02, 1.3) to (-1.1, 2.5), weights of a
        // quarter, a half and a quarter give (-0.29, 1.275).
        for (int step = 1; step < stepsPerBend; ++step) {
            const double t = double(step) / stepsPerBend;
            ring.push_back(from * ((1 - t) * (1 - t)) + here * (2 * t * (1 - t)) + to * (t * t));
        }
    }
    return ring;
}

// One half, from the back to the front, and its mirror image
Ring Both(Ring half) {
    // The index starts from the length before the loop and only falls, so added points are not
    // mirrored again. Points on the axis are skipped, as they would come twice: (0, 2.5), (5, 0)
    // becomes (0, 2.5), (5, 0), (0, -2.5).
    for (size_t i = half.size(); i-- > 0;)
        if (half[i].y != 0)
            half.push_back({half[i].x, -half[i].y});
    return half;
}

Ring Mirrored(const std::vector<Node>& half) { return Both(Path(half)); }

Ring operator+(Ring first, const Ring& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

Step OnCircle(Step centre, double radius, double degrees) {
    const double angle = degrees * std::numbers::pi / 180;
    return centre + Step{std::cos(angle), std::sin(angle)} * radius;
}

Ring Arc(Step centre, double radius, double fromDegrees, double toDegrees) {
    // Steps of at most 5 degrees, with both ends included; a smaller end angle makes the arc run
    // backwards. The angles must differ, since steps is a divisor. From 180 to -135 takes 63 steps
    // and gives 64 points.
    const int steps = int(std::ceil(std::abs(toDegrees - fromDegrees) / 5));
    Ring      ring;
    for (int i = 0; i <= steps; ++i)
        ring.push_back(OnCircle(centre, radius, fromDegrees + (toDegrees - fromDegrees) * i / steps));
    return ring;
}

// Stops at 355, as 360 would repeat the first point.
Ring Circle(Step centre, double radius) { return Arc(centre, radius, 0, 355); }

// Corners at equal angles, the first straight ahead, their distances taken from the list in turn
Ring Star(Step centre, int corners, const std::vector<double>& radii) {
    Ring ring;
    for (int i = 0; i < corners; ++i)
        ring.push_back(OnCircle(centre, radii[i % radii.size()], 360.0 * i / corners));
    return ring;
}

// Chaikin's corner cutting
Ring Smoothed(Ring ring) {
    for (int round = 0; round < 3; ++round) {
        Ring cut;
        for (size_t i = 0; i < ring.size(); ++i) {
            // Each side gives way to the points at its quarter and three quarters, so a round
            // doubles the corners: the 18 of Splat become 144 after three.
            const Step side = ring[(i + 1) % ring.size()] - ring[i];
            cut.push_back(ring[i] + side * 0.25);
            cut.push_back(ring[i] + side * 0.75);
        }
        ring = std::move(cut);
    }
    return ring;
}

// A half shape several times in a row
Ring Repeated(const std::vector<Node>& nodes, int times, double pitch) {
    Ring ring;
    for (int i = 0; i < times; ++i)
        for (const Step point : Path(nodes))
            ring.push_back({point.x + i * pitch, point.y});
    return ring;
}

// clang-format off
std::vector<Ring> GetRings(LineEnd::Type type) {
    using namespace LineEnd;
    // Not mirrored: one side lies at y = 0.5, the edge of the line, and the head spreads only
    // across the other.
    if (type == halfArrow)
        return {Path({{0, 0.5}, {0, -3.5}, {6.5, 0.5}})};

    switch (type) {
    case TriangularArrowFilled:
        return {Mirrored({{0, 2.5}, {5, 0}})};
    case SharpTriangularSeeThroughArrow:
        return {Mirrored({{0, 2.2}, {8, 0}}), Mirrored({{0.7, 1.28}, {5.36, 0}})};
    case SharpTriangularArrowFilled:
        return {Mirrored({{0, 2.2}, {8, 0}})};
    case TriangularArrow:
        return {Mirrored({{0, 2.5}, {5, 0}}), Mirrored({{0.7, 1.37}, {3.43, 0}})};
    case CurvedFilledArrow:
        return {Mirrored({{-0.02, 0}, Bend(-0.02, 1.3), {-1.1, 2.5}, {5, 0}})};
    case CurvedSeeThroughArrowWithPoint:
        return {Mirrored({{-0.02, 0}, Bend(-0.02, 1.4), {-1.2, 2.8}, Bend(2, 0.9), {7, 0}}),
                Mirrored({{0.55, 0}, Bend(0.55, 0.75), {0.33, 1.37}, Bend(1.9, 0.6), {4.1, 0}})};
    case DoubleArrowFilled:
        return {Mirrored({{0, 2.5}, {3.3, 0.5}, {3.3, 2.5}, {7.4, 0}})};
    case BarbFilledArrow:
        return {Mirrored({{0, 0}, {-1.5, 2.5}, {4.5, 0}})};
    case DoubleBarb:
        return {Mirrored({{0, 0}, {-1.5, 2.5}, {2.9, 0.5}, {1.7, 2.5}, {7.2, 0}})};
    case Shield:
        return {Mirrored({{0, 2.2}, {1.5, 2.2}, Bend(3.9, 2.2), {5.2, 0}})};
    case ShieldArrow:
        return {Mirrored({{0, 0}, Bend(0, 1.5), {-1, 2.4}, Bend(3.2, 2.8), {5.5, 0}})};
    case SharpShield:
        return {Mirrored({{0, 0}, {-0.9, 2.2}, {2.4, 2.2}, {6, 0}})};
    case AsteroidShip:
        return {Mirrored({{0, 1.35}, {-1.3, 1.85}, {-1.3, 2.55}, {6.2, 0}}),
                Mirrored({{0.6, 1.27}, {4.33, 0}})};
    case RoundFilled:
        // The circle reaches back to x = -0.1, and at x = 0 it extends 0.7 to either side of the
        // axis, so it covers the line's corners at 0.5.
        return {Circle({2.4, 0}, 2.5)};
    case RoundSeeThrough:
        return {Circle({2.4, 0}, 2.5), Circle({2.4, 0}, 1.75)};
    case DiamondFilled:
        // The back edges leave the axis at -0.5 and rise at 45 degrees, so at x = 0 they meet the
        // line's corners at 0.5.
        return {Mirrored({{-0.5, 0}, {2, 2.5}, {4.5, 0}})};
    case Diamond:
        // The hole starts at 0.3, which the later move by overlap takes to 0, just where the line
        // ends.
        return {Mirrored({{-0.65, 0}, {1.4, 2.05}, {3.45, 0}}), Mirrored({{0.3, 0}, {1.4, 1.1}, {2.5, 0}})};
    case BigDiamond:
        return {Mirrored({{-0.8, 0}, {3.4, 2.8}, {7.6, 0}}), Mirrored({{0.46, 0}, {3.4, 1.96}, {6.34, 0}})};
    case VerticalLine:
        return {Mirrored({{0, 2.5}, {1, 2.5}})};
    case FinFilledArrow:
        return {Mirrored({{-0.5, 0}, {2, 2.5}, {5.5, 2.5}, {3, 0}})};
    case FinArrow:
        return {Mirrored({{-0.5, 0}, {2, 2.5}, {6, 2.5}, {3.5, 0}}),
                Mirrored({{0.35, 0}, {2.25, 1.9}, {4.55, 1.9}, {2.65, 0}})};
    case LongFinArrow:
        return {Mirrored({{-0.6, 0}, {1.9, 2}, {8.5, 2}, {6, 0}})};
    case Boomerang:
        return {Mirrored({{0, 0}, Bend(0, 0.9), {-1.7, 2.2}, Bend(-2.3, 2.9), {-1.2, 2.7}, Bend(2, 1.3), {2, 0}})};
    case Crescent:
        // The outer arc goes round the back and the inner one returns the opposite way, so that
        // together they bound one ring that does not cross itself.
        return {Arc({2.4, 0}, 2.5, 60, 300) + Arc({3.2, 0}, 2.21, 275, 85)};
    case SemiCircle:
        return {Arc({2.4, 0}, 2.5, 90, 270) + Arc({2.4, 0}, 1.6, 270, 90)};
    case PacMan:
        return {Arc({2.4, 0}, 2.5, 35, 325) + Path({{2.2, 0}}), Circle({2.3, -1.3}, 0.35)};
    case SemiCircleFilled:
        return {Arc({0, 0}, 2.5, -90, 90)};
    case CurvedFilledArrowWithPoint:
        return {Mirrored({{-0.02, 0}, Bend(-0.02, 1.4), {-1.2, 2.8}, Bend(2, 0.9), {7, 0}})};
    case SimpleFletch:
        return {Mirrored({{-0.5, 0}, {2, 2.5}, {3.3, 2.5}, {0.8, 0}})};
    case MultiFinArrow:
        return {Both(Repeated({{0, 0.5}, {2, 2.5}, {3, 2.5}, {1, 0.5}}, 3, 1.9) + Path({{4.3, 0}}))};
    case MultiFilledArrow:
        return {Both(Repeated({{0, 0.5}, {0, 2.2}}, 3, 2.4) + Path({{7.9, 0}}))};
    case MultiFilledArrowWithDiamond:
        return {Both(Repeated({{0, 0.5}, {0, 2.2}}, 2, 2.3) + Path({{4.6, 0.5}, {6.3, 2.2}, {8.5, 0}}))};
    case FirTree:
        return {Mirrored({{0, 0}, {-0.4, 2.7}, Bend(1, 2), {2.1, 1}, {1.9, 2.1}, Bend(3.2, 1.5), {4.2, 0.65},
                          {4, 1.5}, Bend(5.6, 0.9), {7, 0}})};
    case StraightBat:
        return {Mirrored({{0, 0.5}, Bend(1.2, 0.5), {1.8, 1.2}, {7.2, 1.2}, Bend(8, 1.2), {8, 0}})};
    case Chair:
        return {Mirrored({{0, 2.5}, {3.8, 2.5}, {3.8, 1.6}, {1, 1.6}})};
    case CurlyArrow:
        return {Mirrored({{0, 0.5}, Bend(0.9, 0.5), {0.9, 1.2}, Bend(0.9, 1.8), {0.2, 1.85}, Bend(-0.2, 1.85),
                          {-0.35, 1.45}, Bend(-1, 1.5), {-0.9, 2.1}, Bend(-0.7, 2.8), {0.4, 2.7},
                          Bend(1.5, 2.6), {2.4, 1.7}, Bend(3.6, 0.5), {6, 0}})};
    case Scissors:
        // Both doubles the outer arc of the handle but not its hole, so the hole is given once for
        // each side. With radius 0.75 inside 1.25 the handle is 0.5 thick.
        return {Both(Path({{0, 0.5}, {1.3, 0.5}, {-1.4, 2.1}, Bend(1.4, 1.9), {3.3, 0.6}, {4.7, 1.3}}) +
                     Arc({6, 1.5}, 1.25, 180, -135) + Path({{3.9, 0}})),
                Circle({6, 1.5}, 0.75), Circle({6, -1.5}, 0.75)};
    case StarFilled:
        return {Star({1.2, 0}, 10, {3, 1.25})};
    case Splat:
        // There is one distance for each corner. The tenth corner, at 180 degrees, lies at x = 2 -
        // 2.2 = -0.2, on the line's side of the cut.
        return {Smoothed(Star({2, 0}, 18, {3.6, 1.1, 3, 1.3, 3.8, 1, 2.9, 1.2, 3.4, 2.2, 3.5, 1.1, 3.7, 1.3,
                                           2.8, 1, 3.5, 1.2}))};
    case BeeHive:
        return {Mirrored({{0, 2}, Bend(0.6, 3), {1.3, 2}, Bend(2.1, 2.8), {2.6, 1.7}, Bend(3.5, 2.3), {3.8, 1.2},
                          Bend(4.8, 1.5), {4.8, 0.55}, Bend(5.5, 0.6), {5.5, 0}})};
    case RocketHead:
        return {Mirrored({{0, 1}, {-1.2, 2.5}, Bend(1, 2.5), {1.9, 1.4}, Bend(5.2, 1.8), {7.8, 0}}),
                Circle({4.4, 0}, 0.6)};
    default:
        return {};
    }
}
// clang-format on

} // namespace

T2DPolyPolygon DrawLineEnd(LineEnd::Type type) {
    const std::vector<Ring> rings = GetRings(type);
    double                  tip   = 0;
    // The tip is sought over all rings, so that the outer ring and its holes are stretched by the
    // same rule. A ring must not be empty, but a shape may have none, and then nothing is divided
    // by tip.
    for (const Ring& ring : rings)
        tip = std::max(tip, std::ranges::max(ring, {}, &Step::x).x);
    const bool moves = std::ranges::find(regular, type) != std::end(regular);

    T2DPolyPolygon shape;
    for (const Ring& ring : rings) {
        T2DArrayPoint points;
        for (const Step point : ring) {
            // A regular shape moves by 0.3 as a whole and keeps its form. In the others the shift
            // shrinks to nothing at the tip: with tip 5, x = 0 goes to -0.3, 2.5 goes to 2.35 and
            // 5 stays. Points behind x = 0 move a little further than 0.3.
            const double back = moves ? overlap : overlap * (tip - point.x) / tip;
            points.push_back((Step{point.x - back, point.y} * lineEndUnitsPerWidth).From({0, 0}));
        }
        points.AddClose();
        shape += T2DPolyPolygon(points);
    }
    return shape;
}

} // namespace TovixGDI
