// The fills with a colour at each corner of a triangle or a parallelogram. Only the order of their stops
// counts.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

class CornerGradient : public ShapedGradient {
public:
    // Tiled: mirrored across the edges without end. Otherwise the colours of the border continue.
    bool IsTiled() const { return tiled; }
    void SetTiled(bool on) { tiled = on; }

    Fill::Type GetType() const override { return Fill::Other; }
    bool       IsEqual(const CFill&, TCIsEqualFlag::Type) const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    void ReSetColourIntPairs(const ColourIntPairs&) override; // one for each corner, evenly spaced

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CornerGradient(Keys pointKeys, const char* keyOfTiled)
        : ShapedGradient(pointKeys), tiledKey(keyOfTiled) {}

    virtual void AddMissingStops() = 0; // to two or more

private:
    const char* tiledKey;
    bool        tiled = false;
};

// Stops 0, 1 and 2 stand at the centre, the horizontal and the vertical point.
class CFillThreeColour
    : public GradientKind<CFillThreeColour, Fill::ThreeColour, 546, WithAxes<CornerGradient>> {
    TOVIX_CLASS(CFillThreeColour)
public:
    CFillThreeColour();

    void SetDefaultControls(const CRect&) override;

protected:
    void InitGradient() override;
    void AddMissingStops() override;

private:
    friend GradientKind;

    void MoveTowards(const CFillThreeColour&, const TCInterpolater*);
};

// Stops 0 to 3 run anticlockwise from the bottom left. The top right point is kept but not drawn by: that
// corner follows from the other three.
class CFillFourColour : public GradientKind<CFillFourColour, Fill::FourColour, 547, CornerGradient> {
    TOVIX_CLASS(CFillFourColour)
public:
    CFillFourColour();

    const T2DDblPoint& GetBottomLeft() const { return points[0]; }
    const T2DDblPoint& GetBottomRight() const { return points[1]; }
    const T2DDblPoint& GetTopLeft() const { return points[2]; }
    const T2DDblPoint& GetTopRight() const { return points[3]; }
    void               SetControls(const T2DDblPoint& bottomLeft, const T2DDblPoint& bottomRight,
                                   const T2DDblPoint& topLeft, const T2DDblPoint& topRight);

    using GradientKind::SetControls;
    void SetDefaultControls(const CRect&) override;

    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    DWORD GetHash() const override;

protected:
    void InitGradient() override;
    void AddMissingStops() override;

private:
    friend GradientKind;

    void MoveTowards(const CFillFourColour&, const TCInterpolater*);
};

class CTransparencyThreePoint : public TransparencyOf<CTransparencyThreePoint, CFillThreeColour> {
    TOVIX_CLASS(CTransparencyThreePoint)
public:
    CTransparencyThreePoint() { ReInitGradient(); }

protected:
    void InitGradient() override;
};

class CTransparencyFourPoint : public TransparencyOf<CTransparencyFourPoint, CFillFourColour> {
    TOVIX_CLASS(CTransparencyFourPoint)
public:
    CTransparencyFourPoint() { ReInitGradient(); }

protected:
    void InitGradient() override;
};

} // namespace TovixGDI
