/*
 * Computes stroke brushes and the tiles of a picture frame from formulas, without loading any
 * picture. A formula gets a Place and answers with ink or a Paint; MakeTexture calls it for each
 * pixel, and MakeBrush wraps the resulting long band in a stroke brush. The spray brushes take
 * small square dabs instead, and the feather is put together from vector outlines. Grain and
 * ragged edges come from Noise, which depends on nothing but its arguments, so a texture comes out
 * the same each time.
 */
#include "Brushes.h"

#include <TovixGDI/Fills.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace sheet {
namespace {

using std::numbers::pi;

constexpr CSize band(1024, 128), dab(128, 128);

// From 0 at `from` to 1 at `to`, whichever is larger
double Step(double from, double to, double x) {
    // Works downwards too, as both differences change sign: Step(1, 0.9, 0.95) is -0.05 / -0.1,
    // halfway. The two ends must differ, or this divides by zero.
    const double t = std::clamp((x - from) / (to - from), 0.0, 1.0);
    return t * t * (3 - 2 * t);
}

// A repeatable pseudo-random value from 0 to 1 for a grid point. The arithmetic is unsigned, so
// overflow wraps and negative coordinates are allowed.
double Lattice(int x, int y) {
    uint32_t bits = uint32_t(x) * 374761393u + uint32_t(y) * 668265263u;
    bits          = (bits ^ bits >> 13) * 1274126177u;
    return (bits ^ bits >> 16) / 4294967295.0;
}

// 0 to 1, in three octaves
double Noise(double x, double y) {
    double sum = 0;
    for (const int weight : {4, 2, 1}) {
        // Floor, unlike a cast, keeps x - left between 0 and 1 for negative places as well.
        const int  left = ToInt(std::floor(x)), top = ToInt(std::floor(y));
        const auto row = [&](int at) {
            return Between(Lattice(left, at), Lattice(left + 1, at), Step(0, 1, x - left));
        };
        sum += weight * Between(row(top), row(top + 1), Step(0, 1, y - top));
        // Doubling makes the next octave twice as fine. The offsets keep the octaves from all
        // reading the same grid point at the origin.
        x = 2 * x + 17;
        y = 2 * y + 31;
    }
    // The weights 4, 2 and 1 add up to 7.
    return sum / 7;
}

// A place in a texture: u along the stroke, v across it, d from its middle, all from 0 to 1
struct Place {
    double u, v, d;

    double Tip() const { return Step(0, 0.04, u) * Step(0, 0.04, 1 - u); }
    double Rim() const { return Step(1, 0.9, d); }
    // Full up to radius - softness and nothing from radius on. A radius of zero or less, which a
    // formula may produce near the ends, gives nothing at all.
    double Within(double radius, double softness = 0.05) const { return Step(radius, radius - softness, d); }
};

// The light multiplies the colour and may exceed 1, since ToByte cuts off what is too bright.
struct Paint {
    COLORREF colour;
    double   light, alpha;
};

BYTE ToByte(double level) { return BYTE(std::clamp(level, 0.0, 255.0) + 0.5); }

// The formula gives ink from 0 to 1, or a Paint.
template <class Formula>
CPtr<CBitmap> MakeTexture(CSize size, Formula formula) {
    // The formula's return type picks the format at compile time. Ink must be exactly a double;
    // any other type is taken for a Paint.
    constexpr bool isInk   = std::is_same_v<decltype(formula(Place())), double>;
    const auto     texture = MakePtr<CMemoryBitmap>(size.cx, size.cy, isInk ? 8 : 32,
                                                isInk ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr);
    for (int y = 0; y < size.cy; ++y) {
        BYTE* out = texture->GetBits({0, y});
        for (int x = 0; x < size.cx; ++x) {
            // Sampled at pixel centres, so u and v never reach 0 or 1: with 128 rows, v runs from
            // 1/256 to 255/256.
            const double v     = (y + 0.5) / size.cy;
            const auto   value = formula(Place{(x + 0.5) / size.cx, v, std::abs(2 * v - 1)});
            if constexpr (isInk) {
                *out++ = ToByte(255 * value);
            } else {
                // A COLORREF has red in its lowest byte, so these shifts write blue, green and
                // red, and alpha follows as the fourth byte.
                for (const int shift : {16, 8, 0})
                    *out++ = ToByte(BYTE(value.colour >> shift) * value.light);
                *out++ = ToByte(255 * value.alpha);
            }
        }
    }
    return texture;
}

template <class Formula>
CPtr<CStroke_Brush> MakeBrush(Formula formula) {
    const auto brush = MakePtr<CStroke_Brush>();
    brush->AppendTexture(MakeTexture(band, formula).get());
    return brush;
}

T2DPolyDblCurve MakeBlade(T2DDblPoint root, T2DDblPoint tip, T2DDblSize bulge) {
    const auto control = [&](double share, double side) {
        const T2DDblPoint on = PointBetween(root, tip, share);
        return T2DDblPoint(on.x + side * bulge.cx, on.y + side * bulge.cy);
    };
    T2DDblCurve outline;
    outline.StartCurve(root);
    outline.AddCubic(control(0.2, 1), control(0.6, 1), tip);
    outline.AddCubic(control(0.6, -1), control(0.2, -1), root);
    T2DPolyDblCurve blade;
    blade.Add(outline);
    return blade;
}

} // namespace

// Noise that changes nine times faster across than along makes streaks. The term in u squared
// dries the stroke out: in the middle at u = 0.9 the noise must exceed about 0.18 to leave any
// ink, while near the start all of it does.
CPtr<CStroke_Brush> MakeDryBristles() {
    return MakeBrush([](Place p) {
        return p.Rim() * Step(0, 0.12,
                              Noise(5 * p.u, 45 * p.v) + 0.85 * p.Tip() - 0.75 - 0.35 * p.u * p.u -
                                  0.35 * std::pow(p.d, 3));
    });
}

CPtr<CStroke_Brush> MakeCharcoal() {
    return MakeBrush([](Place p) {
        return p.Rim() *
               Step(0, 0.25, Noise(220 * p.u, 28 * p.v) + 0.5 * p.Tip() - 0.62 - 0.45 * std::pow(p.d, 3));
    });
}

// There is no Rim here, because the edge at v = 1 has to stay full. The second Step guarantees
// that, whatever the noise; towards v = 0 the falling reach lets only the strongest grain through.
CPtr<CStroke_Brush> MakeCharcoalEdge() {
    const auto brush = MakeBrush([](Place p) {
        const double reach = 1.5 * p.v - 0.95 + 0.5 * (Noise(14 * p.u, 2 * p.v) - 0.5);
        return Step(0, 0.1, p.v) *
               std::max(Step(0, 0.25, Noise(110 * p.u, 16 * p.v) + reach), Step(0.85, 1, p.v));
    });
    brush->GetRepeatAreas().Add(0, 0);
    brush->GetRepeatAreas().Add(0, 1);
    return brush;
}

// The radius peaks at 0.85 and wavers by at most 0.1, so the wash stays inside the texture. The
// last term darkens its outer quarter, as pigment gathers at the edge of a wet stroke.
CPtr<CStroke_Brush> MakeWatercolour() {
    return MakeBrush([](Place p) {
        const double radius =
            0.85 * std::pow(std::sin(pi * p.u), 0.25) + 0.2 * (Noise(14 * p.u, 3 * p.v) - 0.5);
        return p.Within(radius) *
               (0.25 + 0.35 * Noise(9 * p.u, 2 * p.v) + 0.35 * Step(radius - 0.25, radius, p.d));
    });
}

// The power of 0.6 moves the thickest place forward, to about u = 0.31, and leaves a long tail.
CPtr<CStroke_Brush> MakeInk() {
    return MakeBrush([](Place p) {
        return p.Within(0.9 * std::pow(std::sin(pi * std::pow(p.u, 0.6)), 0.7) +
                        0.08 * (Noise(60 * p.u, 2 * p.v) - 0.5));
    });
}

// Its twists keep their pitch however long it is.
CPtr<CStroke_Brush> MakeRope() {
    const auto brush = MakeBrush([](Place p) {
        // Strands repeat at each whole twist, 16 to a band, so their relief matches where one band
        // ends and the next begins. The arcsine slants them as if they were wound round a
        // cylinder.
        const double twist  = 16 * p.u + std::asin(2 * p.v - 1) / 2,
                     bulge  = std::sqrt(std::abs(std::sin(pi * twist)));
        const double fibres = 0.8 + 0.35 * Noise(40 * twist, 6 * p.u + 4 * p.v);
        return Paint{RGB(222, 180, 120), (0.35 + 0.65 * bulge) * std::sqrt(1 - 0.7 * p.d * p.d) * fibres,
                     p.Within(0.78 + 0.16 * bulge)};
    });
    brush->GetRepeatAreas().Add(0, 0);
    brush->GetRepeatAreas().Add(0, 1);
    return brush;
}

CPtr<CStroke_Brush> MakeLeaves() {
    const auto brush = MakePtr<CStroke_SprayBrush>();
    for (const COLORREF colour : {RGB(96, 150, 48), RGB(226, 170, 40), RGB(204, 84, 36)}) {
        const auto leaf = [colour](Place p) {
            // The midrib takes the four middle rows of a dab, where d is 1/128 or 3/128. The side
            // veins slant, because d shifts their phase.
            const double veins = p.d < 0.025 ? 0.65 : std::sin(40 * (p.u - p.d / 2)) > 0.8 ? 0.8 : 1;
            return Paint{colour, veins * (0.75 + 0.3 * Noise(6 * p.u, 6 * p.v)),
                         p.Within(0.55 * std::sin(pi * std::pow(p.u, 0.75)), 0.03)};
        };
        brush->AppendTexture(MakeTexture(dab, leaf).get());
    }
    brush->SetOverlap(0.17);
    brush->SetJitterY(0.45);
    brush->SetJitterSize(0.6);
    brush->SetRotateAngleController(Controller_Random);
    return brush;
}

CPtr<CStroke_Brush> MakeAirbrush() {
    const auto specks = [](Place p) {
        // The chance of a speck is 0.09 in the middle and falls to 0 on the circle that touches
        // the sides of the dab. Each speck is about two pixels wide.
        const double density = 0.09 * Step(1, 0, std::hypot(2 * p.u - 1, p.d));
        return Lattice(ToInt(p.u * 64), ToInt(p.v * 64)) < density ? 1.0 : 0.0;
    };
    const auto brush = MakePtr<CStroke_SprayBrush>();
    brush->AppendTexture(MakeTexture(dab, specks).get());
    brush->SetOverlap(0.03);
    brush->SetJitterY(0.08);
    brush->SetRotateAngleController(Controller_Random);
    return brush;
}

// Black takes the pen's colour, and greys its tints.
CPtr<CStroke_Brush> MakeFeather() {
    constexpr int     barbs = 26;
    CStrokeVectorDesc shapes;
    for (int i = 0; i < barbs; ++i) {
        const double     share = double(i) / barbs, root = 0.1 + 0.82 * share;
        // Multiplying RGB(1, 1, 1) by a byte puts that level in all three channels, so the barbs
        // alternate between black and a grey of 70.
        const CFillSolid tint(RGB(1, 1, 1) * ToByte(i % 2 * 70));
        for (const double side : {-0.5, 0.5}) {
            const double length = std::sin(pi * (0.2 + 0.75 * share));
            shapes.Add(
                {MakeBlade({root, 0.5}, {root + 0.09, 0.5 + side * length}, {0.016, 0}), &tint, nullptr});
        }
    }
    shapes.Add({MakeBlade({0, 0.5}, {1, 0.5}, {0, 0.05}), nullptr, nullptr});

    const auto brush = MakePtr<CStroke_Brush>();
    brush->SetVectorDesc(shapes);
    return brush;
}

Moulding::Moulding() {
    // The height of the carving, by the depth into the frame and the way along it, both in tiles
    const auto height = [](double x, double y) {
        // Mirroring makes one profile serve all four sides, and taking the smaller distance as the
        // depth mitres the corners: at (2.8, 1.2) the depth is 0.2 and the way along 1.2.
        const double across = std::min(x, 3 - x), down = std::min(y, 3 - y), depth = std::min(across, down);
        const double along = std::max(across, down),
                     bead  = std::hypot(depth - 0.625, std::fmod(along, 0.25) - 0.125);
        const auto round   = [](double distance, double radius) {
            return std::sqrt(std::max(radius * radius - distance * distance, 0.0));
        };
        // The four profiles lie side by side, the last ending at a depth of 0.99, so the carving
        // stays within the outer tiles.
        return std::max({round(depth - 0.17, 0.17), 0.6 * round(depth - 0.42, 0.07), round(bead, 0.115),
                         0.6 * round(depth - 0.87, 0.12)});
    };
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            tiles.push_back(MakeTexture({tileSize, tileSize}, [&](Place p) {
                // Tiles are pushed row by row, and all of them read the same height function at
                // their own offset, so the carving runs on across their borders.
                const double x = column + p.u, y = row + p.v, lift = height(x, y);
                // The rise towards the lower right: faces turned to the upper left become lighter,
                // as if lit from there.
                const double slope =
                    std::clamp((height(x + 0.01, y + 0.01) - height(x - 0.01, y - 0.01)) / 0.04, -1.0, 1.0);
                return Paint{RGB(226, 176, 72), (lift > 0 ? 0.88 : 0.42) + 0.42 * slope,
                             row == 1 && column == 1 ? 0.0 : 1.0};
            }));
}

} // namespace sheet
