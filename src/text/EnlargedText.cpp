#include "src/text/EnlargedText.h"

#include "platform/fonts/ShapeText.h"

#include <cmath>

namespace TovixGDI {

namespace {

constexpr int factor = 64;

int Enlarged(int length) { return Clamp<int>(int64_t(length) * factor); }

} // namespace

bool EnlargedText::IsNeededFor(const CGDIFont& font) {
    constexpr double fewUnits = 2048;
    return font.lfHeight != 0 && std::abs(double(font.lfHeight)) < fewUnits;
}

EnlargedText::EnlargedText(const TextRun& run, const CGDIFont& original)
    : given(run), toPlace(T2DLtScale(1.0 / factor) + T2DLtTranslate(run.origin.x, run.origin.y)),
      font(original) {
    font.lfHeight = Enlarged(font.lfHeight);
    font.lfWidth  = Enlarged(font.lfWidth);
    for (const DWORD advance : fonts::AllOf(run.advances))
        advances.push_back(DWORD(Enlarged(int32_t(advance))));
}

} // namespace TovixGDI
