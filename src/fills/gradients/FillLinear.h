// A gradient along the line from a start point to an end point, constant across it.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

class CFillLinear : public GradientKind<CFillLinear, Fill::Linear, 530> {
    TOVIX_CLASS(CFillLinear)
public:
    CFillLinear();

    const T2DDblPoint& GetStart() const { return points[0]; }
    const T2DDblPoint& GetEnd() const { return points[1]; }

    // Bitmaps of render contexts, and fades on all their outputs, take both to whole pixels, so that a
    // gradient of less than about four can run in another direction: for a hard edge, bring two stops
    // together instead. An uneven transform turns the gradient and does not stretch it: its stripes cross the
    // line between the points at right angles on the page. To let them follow the shape, shift `end` along
    // its stripe until they do so as stretched.
    void SetControls(const T2DDblPoint& start, const T2DDblPoint& end);

    // Back and forth beyond both ends. Property trees keep it; transparencies never repeat.
    bool GetRepeat() const { return repeat; }
    void SetRepeat(bool on) { repeat = on; }

    using GradientKind::SetControls;
    void SetDefaultControls(const CRect&) override;

    Kernel::CPtr<CFill> MakeTween(const CFill*, const TCInterpolater*) const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::GetPolyPolygons;
    void GetPolyPolygons(T2DOutline*, BandColours&, const BandRequest&, const FillDrawing&) const override;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override;
    void  SerializeMetaFile(CGDIArchive*) override;
    bool  GetProperties(IClassProperty*) const override;
    bool  SetProperties(IClassProperty*) override;

private:
    friend GradientKind;

    void MoveTowards(const CFillLinear&, const TCInterpolater*);

    bool repeat = false;
};

class CTransparencyLinear : public TransparencyOf<CTransparencyLinear, CFillLinear> {
    TOVIX_CLASS(CTransparencyLinear)
};

} // namespace TovixGDI
