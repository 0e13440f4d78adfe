/*
 * Times the flattening of random cubics beside AGG, and the intersection of two large rippled
 * rings beside the bare Clipper library. Before flattening is timed, our tolerance is lowered
 * until MeanError finds us no worse than AGG on a sample, so that speed is compared at like
 * quality. In clipping both sides get the same integer points.
 */
#include "bench/geometry/Benchmarks.h"

#include "platform/geometry/Clip.h"
#include "platform/geometry/Cubic.h"
#include "platform/geometry/Line.h"

#include <agg_curves.h>
#include <clipper.hpp>

#include <numbers>

namespace {

void FlattenWithAgg(agg::curve4_div& divider, const T2DDblCurve& curve, T2DArrayDblPoint& out) {
    const auto& p = curve.points;
    divider.init(p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y, p[3].x, p[3].y);
    out.clear();
    // The divider yields the curve's start as its first vertex, so the result is a complete
    // polyline.
    for (double x = 0, y = 0; !agg::is_stop(divider.vertex(&x, &y));)
        out.emplace_back(x, y);
}

// The mean over the curves of how far each strays from its chords
template <class Flatten>
double MeanError(std::span<const T2DDblCurve> curves, Flatten flatten) {
    // Walks each curve in steps of 0.002, takes the distance from every place to the nearest of
    // all chords and keeps the largest. The curves must not be empty, as their number divides the
    // sum.
    double           sum = 0;
    T2DArrayDblPoint flat;
    for (const T2DDblCurve& curve : curves) {
        flatten(curve, flat);
        const T2DCubic cubic({curve.points[0], curve.points[1], curve.points[2], curve.points[3]});
        double         worst = 0;
        for (double t = 0; t < 1; t += 0.002) {
            // Stays infinite if there are fewer than two points, so a flattening without chords
            // cannot pass as exact.
            double least = HUGE_VAL;
            for (size_t i = 1; i < flat.size(); ++i)
                least = std::min(least, T2DLine(flat[i - 1], flat[i]).SegmentDistance(cubic.At(t)));
            worst = std::max(worst, least);
        }
        sum += worst;
    }
    return sum / curves.size();
}

void MeasureFlattening() {
    const auto               anywhere = [] { return T2DDblPoint(Between(0, 1000), Between(0, 1000)); };
    std::vector<T2DDblCurve> curves(20000);
    for (T2DDblCurve& curve : curves) {
        curve.StartCurve(anywhere());
        curve.AddCubic(anywhere(), anywhere(), anywhere());
    }
    agg::curve4_div divider;
    // Captured by reference in the next lambda, so that the loop below changes what it does.
    double          tolerance = 1;
    const auto      ours      = [&](const T2DDblCurve& curve, T2DArrayDblPoint& out) {
        curve.ExpandAdaptive(&out, tolerance);
    };
    const auto theirs = [&](const T2DDblCurve& curve, T2DArrayDblPoint& out) {
        FlattenWithAgg(divider, curve, out);
    };
    // Every place on a curve is held against every chord, which is slow. A hundred of the curves
    // are enough to set the tolerance.
    const auto sample = std::span(curves).first(100);
    // AGG's error is taken once. Ours is measured anew at 1, 0.9, 0.81 and so on, until it is no
    // larger.
    for (const double error = MeanError(sample, theirs); MeanError(sample, ours) > error;)
        tolerance *= 0.9;

    T2DArrayDblPoint flat;
    // Makes a task that flattens all curves into one buffer. The copied lambda still refers to the
    // tolerance found above.
    const auto       all = [&](auto flatten) {
        return [&, flatten] {
            for (const T2DDblCurve& curve : curves)
                flatten(curve, flat);
        };
    };
    bench::Compare("flatten 20,000 cubics, equal error", all(ours), "AGG curve4_div", all(theirs));
}

void MeasureClipping() {
    T2DArrayPoint    rings[2];
    ClipperLib::Path paths[2];
    for (int which = 0; which < 2; ++which)
        for (int i = 0; i < 50000; ++i) {
            // The rings have 90 and 97 ripples and centres 3,000,000 apart, so their outlines
            // cross. No coordinate exceeds about 1.08e8, which fits in 32 bits.
            const double    angle = 2 * std::numbers::pi * i / 50000;
            const T2DVector out(angle, 1e8 + 5e6 * std::sin((90 + 7 * which) * angle));
            rings[which].push_back(out.Project({which * 3000000, 0}, 1));
            paths[which].emplace_back(rings[which].back().x, rings[which].back().y);
        }
    const T2DPolyPolygon a(rings[0]), b(rings[1]);
    const auto           ours = [&] {
        T2DPolyPolygon common;
        sink = T2DShapeMan::GpcPolygonClip(a, b, &common);
    };
    const auto bare = [&] {
        // A new clipper for each run, since AddPath adds to the paths it already has.
        ClipperLib::Clipper clipper;
        ClipperLib::Paths   common;
        clipper.AddPath(paths[0], ClipperLib::ptSubject, true);
        clipper.AddPath(paths[1], ClipperLib::ptClip, true);
        sink = clipper.Execute(ClipperLib::ctIntersection, common);
    };
    bench::Compare("intersect 100,000 points, with our conversions", ours, "the clipper alone", bare);
}

} // namespace

void MeasureShapes() {
    MeasureFlattening();
    MeasureClipping();
}
