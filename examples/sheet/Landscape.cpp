// Lengths are in heights of the picture: x runs from its middle, y down from its top.

#include "Landscape.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <system_error>
#include <thread>

namespace sheet {
namespace {

constexpr double shore = 0.64;
constexpr double sunX = 0.16, sunY = 0.39;

struct Light {
    double red, green, blue; // 0 to 255

    Light operator+(Light other) const { return {red + other.red, green + other.green, blue + other.blue}; }
    Light operator*(double factor) const { return {red * factor, green * factor, blue * factor}; }
};

Light Mix(Light from, Light to, double part) { return from * (1 - part) + to * part; }

// From 0 to 1, without a kink, as the value goes from one bound to the other
double Ease(double from, double to, double value) {
    const double t = std::clamp((value - from) / (to - from), 0.0, 1.0);
    return t * t * (3 - 2 * t);
}

// A number from 0 to 1 for each point of the lattice, the same on every run
double Chance(int x, int y) {
    uint32_t bits = uint32_t(x) * 0x9E3779B1u + uint32_t(y) * 0x85EBCA77u;
    bits          = (bits ^ bits >> 15) * 0x2C1B3C6Du;
    bits          = (bits ^ bits >> 13) * 0x297A2D39u;
    return (bits ^ bits >> 16) / 4294967296.0;
}

double Noise(double x, double y) {
    const int    left = int(x) - (x < int(x)), top = int(y) - (y < int(y));
    const double across = Ease(0, 1, x - left);
    const auto   along  = [&](int row) { return Between(Chance(left, row), Chance(left + 1, row), across); };
    return Between(along(top), along(top + 1), Ease(0, 1, y - top));
}

// Octaves of noise, each twice as fine and half as strong
double Roughness(double x, double y) {
    double sum = 0;
    for (int fineness = 1; fineness <= 16; fineness *= 2)
        sum += Noise(x * fineness + 7.3 * fineness, y * fineness) / (2 * fineness);
    return sum;
}

double FromSun(double x, double y) { return std::hypot(x - sunX, y - sunY); }

Light Sky(double x, double y) {
    const double nearSun = std::exp(-2.6 * FromSun(x * 0.7, y));
    Light        light   = Mix({18, 52, 120}, {96, 130, 190}, Ease(-0.05, 0.28, y));
    light                = Mix(light, {250, 140, 104}, Ease(0.12, 0.46, y));
    light                = Mix(light, {255, 208, 120}, nearSun * Ease(0.05, 0.42, y));

    const double distance = 1 / (shore - y + 0.05); // clouds crowd towards the horizon
    const double density  = Roughness(x * distance * 1.1 + 3, distance * 2.6);
    const Light  lit      = Mix({244, 140, 140}, {255, 226, 160}, nearSun);
    const Light  cloud    = Mix(lit, {92, 70, 120}, Ease(0.56, 0.78, density));
    light                 = Mix(light, cloud, 0.9 * Ease(0.46, 0.64, density) * Ease(0.44, 0.28, y));

    light = Mix(light, {255, 246, 190}, std::exp(-12 * FromSun(x, y)));
    return Mix(light, {255, 253, 235}, Ease(0.04, 0.032, FromSun(x, y)));
}

// Sharp crests, which fall towards the valley of the sun
double RidgeHeight(double x, int range) {
    double height = 0;
    for (int fineness = 1; fineness <= 32; fineness *= 2)
        height += (1 - std::abs(2 * Noise(x * 2.1 * fineness + 11.7, range * 5 + fineness) - 1)) / fineness;
    return height * (0.62 + 0.38 * Ease(0, 0.6, std::abs(x - sunX)));
}

// The firs of both banks, taller towards the edges
bool IsForest(double x, double y) {
    constexpr double spacing = 0.018;
    for (int neighbour = -2; neighbour <= 2; ++neighbour) {
        const double tree     = std::round(x / spacing) + neighbour;
        const double trunk    = (tree + Chance(tree, 1) - 0.5) * spacing;
        const double height   = (0.07 + 0.1 * Chance(tree, 2)) * Ease(0.15, 0.95, std::abs(trunk - sunX));
        const double belowTip = y - (shore - height);
        if (std::abs(x - trunk) < belowTip * (0.12 + 0.14 * Noise(tree, y * 260)))
            return true;
    }
    return false;
}

Light AboveWater(double x, double y) {
    struct Range {
        double height;
        Light  rock;
    };
    constexpr Range nearestFirst[] = {{0.05, {28, 44, 70}}, {0.115, {66, 62, 112}}, {0.205, {134, 96, 146}}};

    if (IsForest(x, y))
        return {10, 26, 30};
    for (int i = 0; const Range& range : nearestFirst) {
        const double crest = shore - range.height * RidgeHeight(x, ++i);
        if (y < crest)
            continue;
        const Light rock  = range.rock * (0.75 + 0.5 * Roughness(x * 16 + y * 9, y * 14 + i));
        const Light misty = Mix(rock, {226, 156, 150}, 0.16 * i * Ease(crest, shore, y));
        return misty + Light{170, 90, 10} * std::exp(-7 * FromSun(x, y));
    }
    return Sky(x, y);
}

Light Lake(double x, double y) {
    const double nearness = y - shore;
    const double distance = 1 / (nearness + 0.06);
    const double ripple   = Roughness(x * distance * 1.6, distance * 14) - 0.48;
    const Light  mirrored = AboveWater(x + ripple * nearness * 0.2, shore - nearness * (1.1 + 0.55 * ripple));
    const double glitter  = std::exp(-90 * (x - sunX) * (x - sunX));
    return Mix(mirrored, {10, 56, 100}, (0.16 + 1.25 * nearness) * (1 - 0.75 * glitter));
}

Light Look(double x, double y) { return y < shore ? AboveWater(x, y) : Lake(x, y); }

BYTE ToLevel(double value) { return BYTE(std::clamp(value, 0.0, 255.0) + 0.5); }

CPtr<CLtBitmap> Paint(CSize size) {
    // Twice as fine as it is wanted: reducing it smooths the edges.
    CLtBitmap               fine(2 * size.cx, 2 * size.cy, 24, Kernel::ColourOrder::Bgr);
    const TovixPixels::View view     = fine.GetView();
    const auto              paintRow = [&](int y) {
        BYTE* next = view.Row(y);
        for (int x = 0; x < view.width; ++x) {
            const Light light = Look((x - view.width / 2.0) / view.height, double(y) / view.height);
            *next++           = ToLevel(light.blue);
            *next++           = ToLevel(light.green);
            *next++           = ToLevel(light.red);
        }
    };
    {
        std::atomic<int> nextRow = 0;
        const auto       paint   = [&] {
            for (int y; (y = nextRow++) < view.height;)
                paintRow(y);
        };
        std::vector<std::jthread> painters;
        try {
            while (painters.size() + 1 < std::thread::hardware_concurrency())
                painters.emplace_back(paint);
        } catch (const std::system_error&) { // those that there are do the work
        }
        paint();
    }
    const auto picture = fine.CreateResizedClone(size.cx, size.cy, ResampleOption::Smooth);
    Require(picture != nullptr, "there is no memory for a picture");
    return picture;
}

} // namespace

CPtr<CLtBitmap> MakeLandscape(CSize size) {
    return Once(CRect(CPoint(), size), [&] { return Paint(size); });
}

} // namespace sheet
