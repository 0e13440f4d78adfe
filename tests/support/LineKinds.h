// One line style of each kind that is built in its own way
#pragma once

#include "src/bitmaps/LtBitmap.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/StrokeSprayBrush.h"

namespace test {

// From thin to its full width
inline Kernel::CPtr<TovixGDI::CLineStyle> MakeSwellingLine(double width) {
    auto rising = std::make_unique<T2DDblCurve>();
    rising->StartCurve({0, 0.2});
    rising->AddLine({1, 1});
    const auto line = Kernel::MakePtr<TovixGDI::CLineStyleSolid>(width);
    line->AssignPressureProfile(std::make_unique<TovixGDI::CPressureProfile>(std::move(rising), CString()));
    return line;
}

// Of even ink
template <class Brush = TovixGDI::CStroke_Brush>
Kernel::CPtr<TovixGDI::CLineStyleStroke> MakeInkStroke(double width) {
    const auto ink = Kernel::MakePtr<TovixGDI::CLtBitmap>(16, 16, 8, Kernel::ColourOrder::Grey);
    for (int y = 0; y < 16; ++y)
        std::fill_n(ink->GetView().Row(y), 16, 140);
    const auto stroke = Kernel::MakePtr<TovixGDI::CLineStyleStroke>(width);
    stroke->GetStroke().SetBrush(Kernel::MakePtr<Brush>().get());
    stroke->GetStroke().SetTexture(ink.get());
    stroke->SetSeed(7);
    return stroke;
}

} // namespace test
