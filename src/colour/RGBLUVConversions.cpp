/*
 * Converts colours by a chain of small steps: sRGB levels are decoded to linear light, a matrix
 * turns that into XYZ, and XYZ gives lightness or LUV; LUVtoRGB walks the same chain backwards.
 * The bitmap versions run the single-colour steps over every pixel through ForEachColour or
 * ChangeColours. Because ForEachColour works on several threads, its callbacks write only to the
 * entries of their own pixel. Normalising is a second pass, made by Component after all pixels are
 * done.
 */
#include "src/colour/RGBLUVConversions.h"

#include "platform/base/Numbers.h"
#include "platform/base/Verify.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ChangeColours.h"
#include "src/colour/ColOrder.h"

#include <array>
#include <cfloat>
#include <cmath>
#include <tuple>

namespace TovixGDI {

namespace {

using Triple = std::array<float, 3>;

// CIE lightness is a cube root, but a straight line near black.
constexpr float darkLimit = 0.008856f;
constexpr float darkSlope = 7.787f;
constexpr float darkBase  = 16.0f / 116;

// The chromaticity of D65
constexpr float whiteU = 0.1978398f;
constexpr float whiteV = 0.4683363f;

// The sRGB curve, from 0 to 255 into linear light and back
float Decode(float level) {
    // Whole levels 0 to 10 take the straight line: 10 / 255 is 0.0392, while 11 / 255 is 0.0431
    // and goes through the power.
    const float share = level * (1.0f / 255);
    return share > 0.04045f ? float(std::pow(double((share + 0.055f) * (1 / 1.055f)), double(2.4f)))
                            : share * 0.07739938f;
}

float Encode(float light) {
    // Negative light, which XYZ values outside the sRGB range can give, takes the straight line,
    // so the power never sees a negative base. The clamp below then turns it into 0.
    const float share = light > 0.0031308f
                            ? 1.055f * float(std::pow(double(light), double(1 / 2.4f))) - 0.055f
                            : 12.92f * light;
    return std::clamp(share * 255, 0.0f, 255.0f);
}

Triple Decode(float r, float g, float b) { return {Decode(r), Decode(g), Decode(b)}; }

Triple DecodeColour(COLORREF colour) {
    // A channel has just 256 levels, so the costly power is worked out once for each. The first
    // call fills the table; C++ makes that initialisation safe when several threads arrive
    // together.
    static const auto table = [] {
        std::array<float, 256> light;
        for (int level = 0; level < 256; ++level)
            light[level] = Decode(float(level));
        return light;
    }();
    return {table[RedOf(colour)], table[GreenOf(colour)], table[BlueOf(colour)]};
}

Triple ToXyz(const Triple& light) {
    const auto [r, g, b] = light;
    return {0.4124f * r + 0.3576f * g + 0.1805f * b, 0.2126f * r + 0.7152f * g + 0.0722f * b,
            0.0193f * r + 0.1192f * g + 0.9505f * b};
}

float ToLightness(const Triple& xyz) {
    const float y = xyz[1];
    // White has y = 1 and gets 116 - 16 = 100. For y = 0 the straight line leaves darkBase, and
    // 116 times that cancels the 16, which makes black 0.
    return 116 * (y > darkLimit ? std::cbrt(y) : darkSlope * y + darkBase) - 16;
}

Triple ToLuv(const Triple& xyz) {
    const auto [x, y, z]  = xyz;
    const float sum       = x + 15 * y + 3 * z;
    // For black the sum is 0 and the division would give NaN. Which fixed values are used hardly
    // matters, since u and v are multiplied by a lightness of about 0 below.
    const float u         = sum == 0 ? 4.0f : 4 * x / sum;
    const float v         = sum == 0 ? 0.6f : 9 * y / sum;
    const float lightness = ToLightness(xyz);
    return {lightness, 13 * lightness * (u - whiteU), 13 * lightness * (v - whiteV)};
}

// function(colour, index) for every pixel, from several threads. Answers how many there are.
template <class Function>
size_t ForEachColour(const CBitmap* bitmap, Function function) {
    using namespace TovixPixels;
    // Without a bitmap the view is empty, so there is nothing to visit and the count is 0.
    const View view = bitmap ? bitmap->GetView() : View();
    const bool any  = ForRuns(view, CommonArea(view, view), [&](const View&, const Area& run) {
        // The buffer holds one run, so this relies on runs being no longer than runLength.
        Colour32 colours[runLength];
        GetColourRows<Colour32>(view.layout).read(view, run.fromX, run.fromY, run.width, colours);
        // The index counts pixels from the top left without padding: in a bitmap 100 wide, the
        // sixth pixel of a run starting at x = 32, y = 2 has index 2 * 100 + 32 + 5 = 237. The
        // cast comes before the product so that large bitmaps don't overflow an int.
        for (int i = 0; i < run.width; ++i)
            function(colours[i], size_t(run.fromY) * view.width + run.fromX + i);
    });
    return any ? size_t(view.width) * view.height : 0;
}

// Every step-th value of an array
struct Component {
    // The scan happens here, so the values must be final before a Component is made, and least and
    // most keep the range from before Normalise.
    Component(float* start, size_t valueCount, size_t distance)
        : first(start), count(valueCount), step(distance) {
        for (size_t i = 0; i < count; ++i) {
            least = std::min(least, first[i * step]);
            most  = std::max(most, first[i * step]);
        }
    }

    void Normalise() const {
        // Values 20, 50 and 70 become 0, 0.6 and 1. If all are equal, or there are none, the scale
        // is 0, which avoids dividing by zero.
        const double scale = most > least ? 1 / (double(most) - least) : 0;
        for (size_t i = 0; i < count; ++i)
            first[i * step] = float((double(first[i * step]) - least) * scale);
    }

    float* first;
    size_t count, step;
    // Start values that the first real value replaces on both sides.
    float  least = FLT_MAX, most = -FLT_MAX;
};

} // namespace

void RGBLUVConversions::RGBtoXYZ(float& r, float& g, float& b) {
    // Worked out in full before the assignment, as the results overwrite the inputs.
    const Triple xyz  = ToXyz(Decode(r, g, b));
    std::tie(r, g, b) = std::tuple_cat(xyz);
}

void RGBLUVConversions::XYZtoRGB(float& x, float& y, float& z) {
    // The tuple on the right is complete before x, y and z are assigned; each row needs all three
    // old values.
    std::tie(x, y, z) = std::tuple(Encode(3.24071f * x - 1.53726f * y - 0.498571f * z),
                                   Encode(-0.969258f * x + 1.87599f * y + 0.0415557f * z),
                                   Encode(0.0556352f * x - 0.203996f * y + 1.05707f * z));
}

void RGBLUVConversions::RGBtoL(float r, float g, float b, float& lightness) {
    lightness = ToLightness(ToXyz(Decode(r, g, b)));
}

void RGBLUVConversions::RGBtoLUV(float r, float g, float b, float& lightness, float& u, float& v) {
    const Triple luv          = ToLuv(ToXyz(Decode(r, g, b)));
    std::tie(lightness, u, v) = std::tuple_cat(luv);
}

void RGBLUVConversions::RGBtoLUV(COLORREF colour, float* luv) {
    std::ranges::copy(ToLuv(ToXyz(DecodeColour(colour))), luv);
}

COLORREF RGBLUVConversions::LUVtoRGB(const float* luv) {
    const float lightness = luv[0];
    // Black has no chromaticity to recover, and the divisions by 13 * lightness below would fail.
    if (lightness == 0)
        return 0;
    const float root = (lightness + 16) * (1.0f / 116);
    const float cube = root * root * root;
    const float u    = luv[1] / (13 * lightness) + whiteU;
    const float v    = luv[2] / (13 * lightness) + whiteV;

    // Undoes whichever branch ToLightness took. L* 50 gives root 0.569 and cube 0.184, which is y.
    // L* 5 gives root 0.181 and cube 0.0059, below the limit, so y is (0.181 - 0.1379) / 7.787,
    // about 0.0055.
    float y = cube > darkLimit ? cube : (root - darkBase) * (1 / darkSlope);
    // Solves u = 4x / sum and v = 9y / sum from ToLuv, where the sum is 9y / v. The next line
    // takes x and 15y from that sum to find z, so x has to come first.
    float x = 9 * y * u / (4 * v);
    float z = (9 * y - 15 * v * y - v * x) / (3 * v);
    // Works in place: from here on x, y and z hold red, green and blue.
    XYZtoRGB(x, y, z);
    const auto level = [](float value) { return std::min(RoundHalfEven(value), 254); };
    return RGB(level(x), level(y), level(z));
}

void RGBLUVConversions::ConvertRGBtoLUV(const CBitmap* bitmap, float* luv, bool normalise, float* ranges) {
    const size_t count =
        ForEachColour(bitmap, [luv](COLORREF colour, size_t i) { RGBtoLUV(colour, luv + 3 * i); });
    // With no pixels the ranges are left untouched.
    if (count == 0 || (!normalise && !ranges))
        return;
    for (int i = 0; i < 3; ++i) {
        // The three components are interleaved, so u* for instance sits at 1, 4, 7 and so on.
        const Component component(luv + i, count, 3);
        if (ranges) {
            ranges[2 * i]     = component.least;
            ranges[2 * i + 1] = component.most;
        }
        if (normalise)
            component.Normalise();
    }
}

void RGBLUVConversions::ConvertRGBToL(const CBitmap* bitmap, float* lightness, bool normalise) {
    const size_t count = ForEachColour(bitmap, [lightness](COLORREF colour, size_t i) {
        lightness[i] = ToLightness(ToXyz(DecodeColour(colour)));
    });
    // Harmless for an empty bitmap: with a count of 0 no entry is read or written.
    if (normalise)
        Component(lightness, count, 1).Normalise();
}

void RGBLUVConversions::ConvertRGBToL(const CBitmap* bitmap, BYTE* lightness) {
    ForEachColour(bitmap, [lightness](COLORREF colour, size_t i) {
        // Scales 0 to 100 onto a byte: L* 40 becomes 102 and L* 100 becomes 255.
        lightness[i] = BYTE(RoundHalfEven(ToLightness(ToXyz(DecodeColour(colour))) * 2.55));
    });
}

void RGBLUVConversions::ConvertLUVtoRGB(CBitmap* bitmap, const float* luv) {
    // A missing bitmap is passed over quietly, a missing array fails a check.
    if (!bitmap || !TC_VERIFY(luv))
        return;
    const TovixPixels::View view = bitmap->GetView();
    // Finds a pixel's three floats by the same unpadded index that ForEachColour uses, so the
    // array must match this bitmap's width and height.
    ChangeColours(view,
                  [&](COLORREF, int x, int y) { return LUVtoRGB(luv + 3 * (size_t(y) * view.width + x)); });
}

} // namespace TovixGDI
