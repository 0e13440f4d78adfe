// Gradients from a centre out to an ellipse or a circle, beyond which the last colour stays.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

// The two radii need not be perpendicular: any affine image of a circle can be given.
class CFillEllipse : public GradientKind<CFillEllipse, Fill::Ellipse, 531> {
    TOVIX_CLASS(CFillEllipse)
public:
    CFillEllipse();

    const T2DDblPoint& GetCentre() const { return points[0]; }
    const T2DDblPoint& GetRadius1() const { return points[1]; }
    const T2DDblPoint& GetRadius2() const { return points[2]; }
    void SetControls(const T2DDblPoint& centre, const T2DDblPoint& radius1, const T2DDblPoint& radius2);

    void SetRepeat(bool) {} // these never repeat

    using GradientKind::SetControls;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::GetPolyPolygons;
    void GetPolyPolygons(T2DOutline*, BandColours&, const BandRequest&, const FillDrawing&) const override;

    void SerializeMetaFile(CGDIArchive*) override;
};

// Transform keeps it a circle: the second radius is the first, turned by a quarter. Drawn under an uneven
// scale it is an ellipse, as any circle.
class CFillRadial : public CopiedAs<CFillRadial, CFillEllipse> {
    TOVIX_CLASS(CFillRadial)
public:
    using CFillEllipse::SetControls;
    void SetControls(const T2DDblPoint& centre, const T2DDblPoint& onCircle);
    void SetControls(const T2DArrayPoint&) override; // two points are enough
    void SetControls(const CFill*) override;
    void SetDefaultControls(const CRect&) override;

    using CFill::Transform;
    void Transform(const T2DLtGeneral&) override;

    Fill::FillType GetFillType() const override { return Fill::Radial; }
    CString        GetTypeAsString() const override { return LoadLocalisedString(555); }

    void Serialize(CArchive&) override;
};

class CTransparencyEllipse : public TransparencyOf<CTransparencyEllipse, CFillEllipse> {
    TOVIX_CLASS(CTransparencyEllipse)
};

class CTransparencyRadial : public TransparencyOf<CTransparencyRadial, CFillRadial> {
    TOVIX_CLASS(CTransparencyRadial)
};

} // namespace TovixGDI
