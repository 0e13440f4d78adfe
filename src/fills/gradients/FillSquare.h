// A gradient of nested parallelograms around a centre; beyond the one through the axis points the last colour
// stays.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

class CFillSquare : public ShapedGradient {
    TOVIX_CLASS(CFillSquare)
public:
    CFillSquare();

    const T2DDblPoint& GetCentre() const { return points[0]; }
    const T2DDblPoint& GetHorizontal() const { return points[1]; }
    const T2DDblPoint& GetVertical() const { return points[2]; }
    void SetControls(const T2DDblPoint& centre, const T2DDblPoint& horizontal, const T2DDblPoint& vertical);

    using ShapedGradient::SetControls;
    void SetControls(const CFill*) override;
    void SetDefaultControls(const CRect&) override;

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> MakeTween(const CFill*, const TCInterpolater*) const override;

    Fill::FillType GetFillType() const override { return Fill::Square; }
    CString        GetTypeAsString() const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::GetPolyPolygons;
    void GetPolyPolygons(T2DOutline*, BandColours&, const BandRequest&, const FillDrawing&) const override;
};

class CTransparencySquare : public TransparencyOf<CTransparencySquare, CFillSquare> {
    TOVIX_CLASS(CTransparencySquare)
};

} // namespace TovixGDI
