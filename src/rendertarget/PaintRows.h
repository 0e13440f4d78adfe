// The inner loops of the render target's own paints. Each exists for any processor and for AVX2, with the
// same results.
#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

// A row through a gradient's own plane: pixel i lies at (u + (first + i) du, v + (first + i) dv). Its place
// in the gradient, from 0 to 256, is u alone or the distance from the origin.
struct GradientRow {
    float u, v, du, dv;
    int   first;
};

// What a gradient runs through: two words, or a ramp of 256 and then its last word as often as a vector needs
struct GradientWords {
    static constexpr int rampSize = 256 + 9;

    const DWORD* words;
    bool         isRamp;
    DWORD        before; // where a line has not reached its ramp
};

struct PaintRows {
    template <class Out>
    using Gradient = void (*)(const GradientWords&, const GradientRow&, int count, Out*);

    // Each pair is for lines and for distances.
    Gradient<DWORD> colours[2];   // four channels, mixed in 256 steps
    Gradient<BYTE>  alphas[2];    // the lowest of them
    Gradient<BYTE>  opacities[2]; // the same without steps

    // Multiply alpha by levels or, where these are null, by one level.
    void (*fadeColours)(DWORD* colours, const BYTE* levels, BYTE level, int count);
    void (*fadeAlphas)(BYTE* alphas, const BYTE* levels, BYTE level, int count);

    // To pixels of five bytes
    void (*joinInks)(const DWORD* inks, const BYTE* alphas, int count, BYTE* pixels);
};

const PaintRows& GetPaintRows();

extern const PaintRows paintRowsAvx2;

} // namespace TovixGDI
