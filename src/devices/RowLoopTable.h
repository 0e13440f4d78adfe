// The inner loops of RowBlender, built for one kind of processor
#pragma once

#include "src/devices/RowBlender.h"
#include "src/pixelops/NegativeModes.h"

namespace TovixGDI::blendrows {

// How a pixel d goes towards the paint s, with the cover c and the opacity o. D truncates a division by 255.
enum Formula {
    Step,         // d + (s - d) c / 256
    StepOpacity,  // d + (s - d) c o / 65536
    Sum,          // D(d (255 - c)) + D(s c)
    SumOpacity,   // (s c o + d (65535 - c o)) / 65536
    SumMap,       // as Sum where c is 255, else d + (s - d) c o / 65025
    SumMapOrStep, // as Sum where c is 255, else as StepOpacity
    FormulaCount
};

struct LoopTable {
    Loop     withoutAlpha[FormulaCount];
    Loop     overAlpha[2];                         // RGB, inks
    Kernel   kernels[2][Fill::BlendFunctionCount]; // likewise
    SpanLoop solid, solidWithOpacity;
    Weigher  weighByFillAlpha;
};

extern const LoopTable portableLoops;
extern const LoopTable avx2Loops;

} // namespace TovixGDI::blendrows
