// A gradient of nested parallelograms around a centre; beyond the one through the axis points the last colour
// stays.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

class CFillSquare : public GradientKind<CFillSquare, Fill::Square, 544, WithAxes<>> {
    TOVIX_CLASS(CFillSquare)
public:
    CFillSquare();

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::GetPolyPolygons;
    void GetPolyPolygons(T2DOutline*, BandColours&, const BandRequest&, const FillDrawing&) const override;

private:
    friend GradientKind;

    void MoveTowards(const CFillSquare&, const TCInterpolater*);
};

class CTransparencySquare : public TransparencyOf<CTransparencySquare, CFillSquare> {
    TOVIX_CLASS(CTransparencySquare)
};

} // namespace TovixGDI
