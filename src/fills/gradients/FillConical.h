// A gradient by angle: from the direction of the radius point round both sides to the opposite direction.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

class CFillConical : public GradientKind<CFillConical, Fill::Conical, 532> {
    TOVIX_CLASS(CFillConical)
public:
    CFillConical();

    // The references lead into points: copy the value to keep it across a change of the handles.
    const T2DDblPoint& GetCentre() const { return points[0]; }
    const T2DDblPoint& GetRadius() const { return points[1]; }
    // Hides the inherited overloads of SetControls, which the using declaration below brings back.
    void               SetControls(const T2DDblPoint& centre, const T2DDblPoint& radius);

    using GradientKind::SetControls;
    void SetDefaultControls(const CRect&) override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::GetPolyPolygons;
    void GetPolyPolygons(T2DOutline*, BandColours&, const BandRequest&, const FillDrawing&) const override;

    DWORD GetHash() const override;
    void  SerializeMetaFile(CGDIArchive*) override;

private:
    friend GradientKind;

    // Changes this fill itself: its own handles and stops are the start of the tween, and place
    // says how far to go. GradientKind reaches it through the friend declaration.
    void MoveTowards(const CFillConical&, const TCInterpolater*);
};

class CTransparencyConical : public TransparencyOf<CTransparencyConical, CFillConical> {
    TOVIX_CLASS(CTransparencyConical)
};

} // namespace TovixGDI
