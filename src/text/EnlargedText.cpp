#include "src/text/EnlargedText.h"

#include "platform/fonts/ShapeText.h"

#include <cmath>

namespace TovixGDI {

namespace {

int Enlarged(int length, int factor) { return Clamp<int>(int64_t(length) * factor); }

int GetFactor(const CGDIFont& font) { return EnlargedText::IsNeededFor(font) ? 64 : 1; }

} // namespace

bool EnlargedText::IsNeededFor(const CGDIFont& font) {
    constexpr double fewUnits = 2048;
    return font.lfHeight != 0 && std::abs(double(font.lfHeight)) < fewUnits;
}

EnlargedText::EnlargedText(const TextRun& run, const CGDIFont& original)
    : given(run), toPlace(T2DLtScale(1.0 / GetFactor(original)) + T2DLtRotate(TovixFonts::TurnOf(original)) +
                          T2DLtTranslate(run.origin.x, run.origin.y)),
      font(original) {
    const int factor  = GetFactor(original);
    font.lfHeight     = Enlarged(font.lfHeight, factor);
    font.lfWidth      = Enlarged(font.lfWidth, factor);
    font.lfEscapement = font.lfOrientation = 0;
    for (const DWORD advance : TovixFonts::AllOf(run.advances))
        advances.push_back(DWORD(Enlarged(int32_t(advance), factor)));
}

} // namespace TovixGDI
