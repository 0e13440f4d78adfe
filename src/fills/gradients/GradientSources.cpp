/*
 * Turns the points and stops of a gradient into objects that paint one span of pixels at a time.
 * For lines, cones, ellipses and squares a Ramp lays the stops out as tables in the span's format;
 * Generate then finds a table index for each pixel and the Ramp looks up colour and alpha. Corner
 * gradients have no Ramp but mix three or four corner colours on a fixed square. The Make
 * functions at the end must turn away empty stops first, because the classes read their stops
 * without checking. Generate changes no member, so spans may be asked for in any order.
 */
#include "src/fills/gradients/GradientSources.h"

#include "platform/base/Numbers.h"
#include "platform/common/Gradient.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/GradientTables.h"
#include "src/fills/gradients/InkStops.h"

#include <array>
#include <bit>
#include <cmath>
#include <numbers>

namespace TovixGDI {

namespace {

// Asked before points are rounded to whole pixels, since NaN and infinity have no pixel.
bool IsFinite(T2DDblPoint point) { return std::isfinite(point.x) && std::isfinite(point.y); }

// What one place of a gradient puts into a span
struct Paint {
    DWORD colour;
    BYTE  alpha; // or the level
};

// Has to follow the same format rules as the tables of Ramp, or a seam would show where an end
// colour meets the table. For Opacity the level is the lowest byte of the stop's RGB value.
Paint GetStopPaint(const GradientPaint& paint, int stop) {
    switch (paint.format) {
    case SpanFormat::Cmyk:
        return {paint.stops.GetCMYK(stop), paint.stops.GetAlpha(stop)};
    case SpanFormat::Opacity:
        return {0, BYTE(paint.stops.GetRGB(stop))};
    case SpanFormat::Bgra:
        return {SwapKeepingAlpha(paint.stops.GetRGBA(stop)), 0};
    default:
        return {paint.stops.GetRGBA(stop), 0};
    }
}

// Has to run before any table or end colour is read from the stops. The callers have already
// refused an empty list.
GradientPaint WithInkStops(const GradientPaint& paint) {
    if (paint.format != SpanFormat::Cmyk)
        return paint;
    return {MakeInkStops(paint.stops, LastStop::AtTheEnd), paint.format, paint.smooth};
}

// A gradient as tables in the span's format. The entry after the last is for the outside.
class Ramp {
public:
    // Samples: how often the stops are asked on the smooth road
    Ramp(const GradientPaint& paint, int samples)
        : front(GetStopPaint(paint, 0)), back(GetStopPaint(paint, int(paint.stops.size()) - 1)) {
        if (paint.smooth)
            MakeSmoothTables(paint, samples);
        else
            MakeStandardTables(paint);
        // Comes after the tables, because making them assigns the vectors whole. A channel that
        // the format does not use ends up with this one entry alone.
        colours.push_back(back.colour);
        alphas.push_back(back.alpha);
    }

    // Either output may be null and is then left out.
    void LookUp(const int32_t* indices, int count, DWORD* outColours, BYTE* outAlpha) const {
        if (outColours)
            rows.lookUp(colours.data(), int(colours.size()), indices, count, outColours);
        if (outAlpha)
            rows.lookUpBytes(alphas.data(), int(alphas.size()), indices, count, outAlpha);
    }

    const SpanRows& rows = GetSpanRows();
    const Paint     front, back;

private:
    void MakeStandardTables(const GradientPaint& paint) {
        std::vector<BYTE> bytes;
        if (paint.format == SpanFormat::Opacity) {
            bytes = CreateGradientByteTable(paint.stops, standardEntries);
        } else if (paint.format == SpanFormat::Cmyk) {
            colours = CreateGradientKYMCTable(paint.stops, standardEntries, true);
            bytes   = CreateGradientAlphaTable(paint.stops, standardEntries);
        } else {
            colours =
                CreateGradientColourTable(paint.stops, standardEntries, paint.format == SpanFormat::Bgra);
        }
        // Widened to whole words, so that both roads share one look-up. Formats without alpha
        // leave bytes empty.
        alphas.assign(bytes.begin(), bytes.end());
    }

    void MakeSmoothTables(const GradientPaint& paint, int samples) {
        // Fills a fine table and keeps every eighth place of it: entry 3 comes from place 24.
        const auto make = [&](auto fill, auto entryOf) {
            Kernel::CGradientTable table;
            fill(table, paint.stops, samples);
            std::vector<DWORD> entries(smoothEntries);
            for (int i = 0; i < smoothEntries; ++i)
                entries[i] = entryOf(table.GetDwordValue(i * 8));
            return entries;
        };
        // FillGradientTableRGB yields words that Bgra spans take unchanged; the other formats swap
        // them. For Opacity the swap also decides which byte ends up lowest, the only one that
        // counts there.
        const auto asItIs  = [](DWORD entry) { return entry; };
        const auto swapped = [](DWORD entry) { return SwapKeepingAlpha(entry); };
        if (paint.format == SpanFormat::Cmyk) {
            colours = make(FillGradientTableKYMC, asItIs);
            alphas  = make(FillGradientTableAlpha, asItIs);
        } else if (paint.format == SpanFormat::Bgra) {
            colours = make(FillGradientTableRGB, asItIs);
        } else {
            (paint.format == SpanFormat::Opacity ? alphas : colours) = make(FillGradientTableRGB, swapped);
        }
    }

    std::vector<DWORD> colours, alphas; // of an alpha only the lowest byte counts
};

// More for more stops and for a larger shape
int CountSamples(const GradientPaint& paint, double pixels) {
    // Two stops on 100 pixels give the smallest of 64, 25 and 512, so 25 samples. The outer max
    // keeps one sample for each stop: 600 stops get 600 in spite of the 512.
    const int64_t stops = paint.stops.size();
    return Clamp<int>(std::max(stops, std::min<int64_t>({32 * stops, ToInt(pixels / 4), 512})));
}

// findIndices(x, count, indices) for each piece of the span, and the look-up
template <class FindIndices>
void PaintByIndex(const Ramp& ramp, DWORD* colours, BYTE* alpha, int x, int count, FindIndices findIndices) {
    ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
        // One piece fits this buffer, however long the span is. findIndices has to fill all n
        // places, as the look-up reads each of them.
        alignas(32) int32_t indices[spanPiece];
        findIndices(left, n, indices);
        ramp.LookUp(indices, n, pieceColours, pieceAlpha);
    });
}

// Positions are in fixed point, 0 at the start; whole pixels step them by constants. On a long line those
// have more bits, so many that no pixel is off by a step of the table.
class LinearSource : public SpanSource {
public:
    // Members are initialised in the order of their declaration, so moreBits must stay above unit,
    // and unit above end. Unsmoothed, unit is 255 * 1024 = 261120, the place of the end point,
    // whereas end counts every entry of the table at 1024 each.
    LinearSource(const GradientPaint& paint, CPoint from, CPoint to, bool mirrored)
        : ramp(paint, CountSamples(paint, Length(from, to))), start(from), smooth(paint.smooth),
          repeat(mirrored), moreBits(CountMoreBits(Length(from, to))),
          unit(int64_t(smooth ? 1 << 20 : 255 << 10) << moreBits),
          end(smooth ? unit : int64_t(standardEntries << 10) << moreBits) {
        // Rows count downwards, so the y difference is turned round here and the minus of perRow
        // turns it back. From (0, 0) to (100, 0), unsmoothed, perColumn is 2611.2 cut to 2611;
        // column 100 stands at 261100, 20 short of the end point.
        const double angle = std::atan2(double(from.y) - to.y, double(to.x) - from.x);
        perColumn          = int64_t(unit * std::cos(angle) * (1 / Length(from, to)));
        perRow             = -int64_t(unit * std::sin(angle) * (1 / Length(from, to)));
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        const int64_t position = (int64_t(x) - start.x) * perColumn + (int64_t(y) - start.y) * perRow;
        // When columns do not change the position, one pixel is worked out and spread. This also
        // keeps CountUntil from dividing by zero: with a step of 0 it sees a count of 1 at most
        // and returns before the division.
        if (perColumn == 0 && count > 1) {
            Paint one{};
            PaintRow(colours ? &one.colour : nullptr, alpha ? &one.alpha : nullptr, position, 1);
            FillSpan(colours, alpha, count, one.colour, one.alpha);
        } else {
            PaintRow(colours, alpha, position, count);
        }
    }

private:
    void PaintRow(DWORD* colours, BYTE* alpha, int64_t position, int count) const {
        if (repeat)
            PaintMirrored(colours, alpha, position, count);
        else
            PaintClamped(colours, alpha, position, count);
    }

    // Equal points count as one pixel apart, so dividing by the length stays possible. The angle
    // is then 0 and the whole gradient passes within one column.
    static double Length(CPoint from, CPoint to) { return from == to ? 1 : T2DDblPoint(from).Distance(to); }

    // Documents know the steps of the shorter lines. The farthest pixel of the longest one still fits 64
    // bits.
    static int CountMoreBits(double length) {
        constexpr double longestPlain = 4096;
        // A length of 5000 has a bit width of 13 and gets 19 more bits.
        return length < longestPlain ? 0 : std::bit_width(uint64_t(length)) + 6;
    }

    // How many pixels of the span come before the position, going in its direction, passes the border
    int CountUntil(int64_t position, int64_t border, int count) const {
        // Forwards a pixel counts while it is below the border, backwards while it is at or above
        // it, hence the + 1. From -5000 to border 0 in steps of 2611 the result is (5000 + 2610) /
        // 2611 = 2: the pixels at -5000 and -2389, the next being at 222.
        const int64_t way  = perColumn < 0 ? position - border + 1 : border - position;
        const int64_t step = std::abs(perColumn);
        // The comparison with the whole span comes before the division, so the quotient is below
        // count and fits an int.
        return way <= 0 ? 0 : way > step * (count - 1) ? count : int((way + step - 1) / step);
    }

    // Three runs: one end colour, the table, the other end colour
    void PaintClamped(DWORD* colours, BYTE* alpha, int64_t position, int count) const {
        // A span that runs backwards comes in past the end point and leaves before the start, so
        // borders and end colours change places. Either way the middle run holds positions from 0
        // up to, but not including, end.
        const bool backwards = perColumn < 0;
        const int  first     = CountUntil(position, backwards ? end : 0, count);
        const int  last      = CountUntil(position, backwards ? 0 : end, count);

        const auto fill = [&](int from, int to, const Paint& paint) {
            if (from < to)
                FillSpan(Advanced(colours, from), Advanced(alpha, from), to - from, paint.colour,
                         paint.alpha);
        };
        fill(0, first, backwards ? ramp.back : ramp.front);
        PaintByIndex(ramp, Advanced(colours, first), Advanced(alpha, first), first, last - first,
                     [&](int offset, int n, int32_t* indices) {
            // The offset counts from the start of the span, not of the run, as first is handed
            // over as x. Without more bits the casts below lose nothing, because positions here
            // are less than end.
            const int64_t here = position + offset * perColumn;
            if (moreBits > 0)
                ramp.rows.longLine[smooth](here, perColumn, moreBits, n, indices);
            else
                ramp.rows.line[smooth](int32_t(here), int32_t(perColumn), n, indices);
        });
        fill(last, count, backwards ? ramp.front : ramp.back);
    }

    void PaintMirrored(DWORD* colours, BYTE* alpha, int64_t position, int count) const {
        PaintByIndex(ramp, colours, alpha, 0, count, [&](int offset, int n, int32_t* indices) {
            // Far out, whole periods are dropped: so many that 32 bits do, so few that no piece changes
            // sides.
            const int64_t here = position + offset * perColumn;
            // The remainder of a negative position is negative but above -2 * unit. Two whole
            // periods lift it above 2 * unit and keep its phase: -3 * unit becomes 3 * unit.
            if (moreBits > 0) // a piece is shorter than two periods
                return ramp.rows.longMirroredLine[smooth](here % (2 * unit) + 4 * unit, perColumn, moreBits,
                                                          n, indices);
            // A whole number of periods, so the phase is kept. No step is longer than unit, so a
            // piece moves by at most half of far, and a shortened position keeps its sign
            // throughout the piece.
            const int64_t far  = 2 * spanPiece * unit;
            const int64_t near = std::abs(here) < far ? here : here % (2 * unit) + (here < 0 ? -far : far);
            ramp.rows.mirroredLine[smooth](int32_t(near), int32_t(perColumn), n, indices);
        });
    }

    Ramp    ramp;
    CPoint  start;
    bool    smooth, repeat;
    int     moreBits;
    int64_t unit, end; // the position of the end point, and the first one beyond the table
    // What one pixel to the right and one pixel down add to a position. Both are cut to whole
    // numbers, so a small error grows with the distance from the start.
    int64_t perColumn, perRow;
};

// Rows through a shape's plane, counted from the column of its origin, where floats are most exact
class Plane {
public:
    Plane(const T2DLtGeneral& fromPixels, double originX)
        : toPlane(fromPixels), column(std::clamp(RoundHalfUp(originX), -far, far)) {}

    template <class Real>
    PlaneRow<Real> GetRow(int x, int y) const {
        const T2DLtGeneral& m = toPlane;
        // The large terms are added up as doubles and only the sum becomes Real. With the origin
        // in column 100000, pixel 100005 has the offset 5. The clamps keep that offset within 2^30
        // + 2^29, which fits an int.
        return {Real(m.m11 * column + m.m12 * y + m.m13), Real(m.m21 * column + m.m22 * y + m.m23),
                Real(m.m11), Real(m.m21), std::clamp(x, -2 * far, 2 * far) - column};
    }

private:
    static constexpr int far = 1 << 29;

    T2DLtGeneral toPlane;
    int          column;
};

// Ellipses and squares
class CentredSource : public SpanSource {
public:
    // The plane must be scaled to the axis length that goes with the ramp: 32768 when smooth, 255
    // otherwise.
    CentredSource(const GradientPaint& paint, int samples, const Plane& shapePlane, SpanRows::Plane shape)
        : ramp(paint, samples), plane(shapePlane), findIndices(shape) {}

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        PaintByIndex(ramp, colours, alpha, x, count, [&](int left, int n, int32_t* indices) {
            findIndices(plane.GetRow<float>(left, y), n, indices);
        });
    }

private:
    Ramp            ramp;
    Plane           plane;
    SpanRows::Plane findIndices;
};

// 1024 times the tangents of angles from below one degree up to a right angle. Documents know these steps.
constexpr int tangents[128] = {
    12,    24,    36,    49,    61,    73,    86,    98,       110,  123,  135,  148,  160,  173,  186,
    198,   211,   224,   237,   250,   263,   276,   289,      303,  316,  330,  344,  357,  371,  385,
    399,   414,   428,   443,   458,   472,   488,   503,      518,  534,  550,  566,  582,  599,  616,
    633,   650,   668,   686,   704,   722,   741,   760,      780,  800,  820,  841,  862,  884,  906,
    928,   952,   975,   999,   1024,  1050,  1076,  1103,     1130, 1159, 1188, 1218, 1249, 1281, 1314,
    1348,  1383,  1419,  1457,  1496,  1537,  1579,  1622,     1668, 1715, 1765, 1816, 1870, 1927, 1986,
    2048,  2114,  2183,  2255,  2332,  2414,  2500,  2592,     2690, 2794, 2906, 3027, 3156, 3296, 3448,
    3613,  3794,  3992,  4210,  4453,  4723,  5027,  5370,     5763, 6214, 6741, 7362, 8107, 9017, 10153,
    11612, 13556, 16276, 20354, 27149, 40733, 81474, 753695996};

// Steeper tangents all share the last step, which limits the table below to 81476 entries.
constexpr int steepestTangent = tangents[126] + 1;

// The step of the quarter turn for each tangent. The search passes over the odd steps but the last.
const std::vector<BYTE>& GetQuarterSteps() {
    // Built on the first call only; later calls return the same vector.
    static const std::vector<BYTE> steps = [] {
        std::vector<BYTE> table(steepestTangent + 1);
        for (int tangent = 0; tangent <= steepestTangent; ++tangent) {
            int low = 0;
            for (int high = 127; low < high;) {
                const int middle = (low + high) / 2;
                // An equal tangent goes to the lower half, and high then drops below middle. So 24
                // ends at step 0, 25 to 49 end at step 2, and only 81475 reaches 127. Keeping
                // middle in the search would bring in odd steps and move the colours.
                if (tangent > tangents[middle])
                    low = middle + 1;
                else
                    high = middle - 1;
            }
            table[tangent] = BYTE(low);
        }
        return table;
    }();
    return steps;
}

// The index depends only on the angle between a pixel and the radius: 0 along the radius, the last
// entry opposite, and the same on both sides.
class ConicalSource : public SpanSource {
public:
    // The direction comes from the exact points, while the centre is rounded to a pixel. Two stops
    // ask for 32 samples, twelve already reach the limit of 180.
    ConicalSource(const GradientPaint& paint, T2DDblPoint apex, T2DDblPoint radius)
        : ramp(paint, int(std::min<size_t>(16 * paint.stops.size(), 180))), centre(apex.Round()),
          smooth(paint.smooth) {
        const double angle = std::atan2(apex.y - radius.y, radius.x - apex.x);
        sine               = std::sin(angle);
        cosine             = std::cos(angle);
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        PaintByIndex(ramp, colours, alpha, x, count, [&](int left, int n, int32_t* indices) {
            const int64_t dx = int64_t(left) - centre.x;
            const int64_t dy = int64_t(y) - centre.y;
            if (smooth)
                FindSmoothIndices(dx, dy, n, indices);
            else
                FindIndices(dx, dy, n, indices);
        });
    }

private:
    // In whole pixels along and across the radius
    void FindIndices(int64_t dx, int64_t dy, int count, int32_t* indices) const {
        const BYTE* const steps = GetQuarterSteps().data();
        const int64_t     s     = int64_t(sine * 1024);
        const int64_t     c     = int64_t(cosine * 1024);
        for (int i = 0; i < count; ++i, ++dx) {
            // For a radius to the right s is 0 and c is 1024. Pixel (10, 10) has 10 along and 10
            // across, so the tangent is 1024 and the step 64; at (-10, 10) along is negative and
            // the index is 255 - 64 = 191.
            const int64_t along   = (dx * c - dy * s) >> 10;
            const int64_t across  = (dx * s + dy * c) >> 10;
            const double  tangent = along == 0 ? 0 : std::abs(double(across * 1024) / double(along));
            // Capped before the cast, as a steep tangent lies beyond the table.
            const int     step    = steps[int(std::min<double>(tangent, steepestTangent))];
            indices[i]            = along == 0 ? 128 : along > 0 ? step : 255 - step;
        }
    }

    void FindSmoothIndices(int64_t dx, int64_t dy, int count, int32_t* indices) const {
        for (int i = 0; i < count; ++i, ++dx) {
            const double along  = double(dx) * cosine - double(dy) * sine;
            const double across = double(dx) * sine + double(dy) * cosine;
            // For the centre pixel atan2 would give 0 and so the first colour; it gets the middle
            // of the table instead. The turn is at most 1, so rounding ends at the last table
            // entry and never at the one for the outside.
            const double turn   = along == 0 ? 0.5 : std::abs(std::atan2(across, along)) / std::numbers::pi;
            indices[i]          = int(turn * (smoothEntries - 1) + 0.5);
        }
    }

    Ramp   ramp;
    CPoint centre;
    bool   smooth;
    double sine, cosine;
};

// The colours lie on a square of 256 by 256 places, of which only each row's start and step are kept.
class CornerSource : public SpanSource {
public:
    // The member rows must stay declared above findPlaces, whose initialiser reads it. There have
    // to be at least as many stops as corners.
    CornerSource(const GradientPaint& paint, const Plane& shapePlane, int corners, bool tiled)
        : plane(shapePlane), findPlaces((corners == 3 ? rows.triangle : rows.parallelogram)[tiled]) {
        std::array<DWORD, 4> colours{}, alphas{};
        for (int corner = 0; corner < corners; ++corner) {
            const Paint stop = GetStopPaint(paint, corner);
            colours[corner]  = stop.colour;
            alphas[corner]   = stop.alpha;
        }
        // Only the rows of the format are made and the others stay empty, so Generate may be asked
        // for that format's outputs only.
        if (paint.format != SpanFormat::Opacity)
            colourRows = MakeRows(colours, corners);
        if (paint.format == SpanFormat::Opacity || paint.format == SpanFormat::Cmyk)
            alphaRows = MakeRows(alphas, corners);
    }

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
            int32_t places[spanPiece];
            findPlaces(plane.GetRow<double>(left, y), n, places);
            if (pieceColours)
                rows.mixCorners(colourRows.data(), places, n, pieceColours);
            if (pieceAlpha) {
                // Alpha sits in the lowest byte of each mixed word, so the copy into bytes drops
                // only zeros.
                DWORD levels[spanPiece];
                rows.mixCorners(alphaRows.data(), places, n, levels);
                std::copy_n(levels, n, pieceAlpha);
            }
        });
    }

private:
    static std::vector<CornerRow> MakeRows(const std::array<DWORD, 4>& words, int corners) {
        std::vector<CornerRow> table(256);
        for (int channel = 0; channel < 4; ++channel) {
            // One channel on an edge at row v, in 65536ths. From 0 to 255, row 128 gives 128 * 255
            // * 256 = 8355840, half of 255 * 65536.
            const auto down = [&](int from, int to, int v) {
                const int a = BYTE(words[from] >> 8 * channel);
                const int b = BYTE(words[to] >> 8 * channel);
                return a * 65536 + v * (b - a) * 256;
            };
            for (int v = 0; v < 256; ++v) {
                // The left edge runs from corner 0 to the last corner, the right one from corner 1
                // to 2. With three corners both end in corner 2.
                const int start         = down(0, corners - 1, v);
                const int way           = down(1, 2, v) - start;
                table[v].start[channel] = start;
                // Row v of a triangle is 256 - v places wide, never 0, and dividing by that gives
                // each row the same step. With corners 0, 255 and 0, row 0 has 16711680 / 256 =
                // 65280 and row 128 has 8355840 / 128 = 65280.
                table[v].step[channel]  = corners == 3 ? way / (256 - v) : way >> 8;
            }
        }
        return table;
    }

    const SpanRows&        rows = GetSpanRows();
    Plane                  plane;
    SpanRows::Corners      findPlaces;
    std::vector<CornerRow> colourRows, alphaRows;
};

} // namespace

std::optional<T2DLtGeneral> GradientFrame::GetToPlane(double axisLength) const {
    // Inverts the frame: origin goes to (0, 0), first to (axisLength, 0), second to (0,
    // axisLength). With (10, 20), (30, 20), (10, 60) and length 255 the area is 800, m11 is 12.75
    // and m13 is -127.5, so x = 30 becomes 382.5 - 127.5 = 255.
    const double ax = first.x - origin.x, ay = first.y - origin.y;
    const double bx = second.x - origin.x, by = second.y - origin.y;

    // Points of one line seldom come out of a transform exactly on one line.
    const double area = ax * by - ay * bx;
    // The negated comparison also catches NaN, and points that coincide, where it reads 0 > 0.
    if (!(std::abs(area) > 1e-12 * (std::abs(ax * by) + std::abs(ay * bx))))
        return std::nullopt;

    T2DLtGeneral m;
    m.m11 = axisLength * by / area;
    m.m12 = -axisLength * bx / area;
    m.m21 = -axisLength * ay / area;
    m.m22 = axisLength * ax / area;
    m.m13 = -(m.m11 * origin.x + m.m12 * origin.y);
    m.m23 = -(m.m21 * origin.x + m.m22 * origin.y);

    constexpr double largest = 1e20; // times any pixel, this still fits a float
    for (double coefficient : {m.m11, m.m12, m.m13, m.m21, m.m22, m.m23})
        if (!(std::abs(coefficient) < largest))
            return std::nullopt;
    return m;
}

std::unique_ptr<SpanSource> MakeLinearSource(const GradientPaint& paint, T2DDblPoint start, T2DDblPoint end,
                                             bool repeat, const CRect& area) {
    if (paint.stops.empty() || !IsFinite(start) || !IsFinite(end))
        return MakeBlankSource();
    auto source = std::make_unique<LinearSource>(WithInkStops(paint), start.Round(), end.Round(), repeat);
    // With both ends on one pixel row perRow is 0, so all rows are alike and one serves the whole
    // area.
    if (start.Round().y == end.Round().y)
        return RepeatOneRow(std::move(source), paint.format, area);
    return source;
}

std::unique_ptr<SpanSource> MakeConicalSource(const GradientPaint& paint, T2DDblPoint centre,
                                              T2DDblPoint radius) {
    if (paint.stops.empty() || !IsFinite(centre) || !IsFinite(radius))
        return MakeBlankSource();
    return std::make_unique<ConicalSource>(WithInkStops(paint), centre, radius);
}

std::unique_ptr<SpanSource> MakeCentredSource(const GradientPaint& given, const GradientFrame& frame,
                                              SpanRows::Plane shape) {
    // No test for finite points is needed here, since GetToPlane gives nothing for others. Plane
    // and table must go by the same smooth flag.
    const auto toPlane = frame.GetToPlane(given.smooth ? 32768 : 255);
    if (!toPlane || given.stops.empty())
        return MakeBlankSource();
    const GradientPaint paint = WithInkStops(given);
    const double radius = std::max(frame.origin.Distance(frame.first), frame.origin.Distance(frame.second));
    return std::make_unique<CentredSource>(paint, CountSamples(paint, RoundHalfUp(radius)),
                                           Plane(*toPlane, frame.origin.x), shape);
}

std::unique_ptr<SpanSource> MakeCornerSource(const GradientPaint& paint, const GradientFrame& frame,
                                             int corners, bool tiled) {
    const auto toPlane = frame.GetToPlane(255);
    if (!toPlane || paint.stops.empty())
        return MakeBlankSource();
    // Comes after the blank cases: an empty list is blank, while one that is merely too short
    // paints zeros.
    if (paint.stops.size() < size_t(corners))
        return MakeFlatSource(0, 0);
    return std::make_unique<CornerSource>(paint, Plane(*toPlane, frame.origin.x), corners, tiled);
}

} // namespace TovixGDI
