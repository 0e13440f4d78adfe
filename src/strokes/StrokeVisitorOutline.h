#pragma once

#include "src/strokes/StrokeVisitor.h"

namespace TovixGDI {

// Gathers a stroke's outline, with every corner mitred, and fills it as the renderer stands.
class CStrokeVisitor_Outline : public CStrokeVisitor {
public:
    CStrokeVisitor_Outline(IDrawingLineRenderer* renderer, const CStroke& stroke)
        : CStrokeVisitor(renderer, stroke) {}

    void AddCap(const CLineStyle::LineCap&, const T2DDblPoint& a, const T2DDblPoint& b,
                const double& length) override;
    void AddJoin(const CLineStyle::JoinStyle&, const T2DDblSize& inNormal, const T2DDblPoint&,
                 const T2DDblSize& outNormal, const T2DDblSize& miter, const double& t, const double& tex,
                 const double& reserved, const double& inLength, const double& outLength,
                 const double& cross) override;
    void AddPoint(const T2DDblPoint& centre, const T2DDblSize& normal, const double& t,
                  const double& texBefore, const double& texAfter) override;
    void Output() const override;

    T2DArrayDblPoint GetOutline() const; // out along the outer side, back along the inner one

protected:
    void AddInnerPoint(const T2DDblPoint&);
    void AddOuterPoint(const T2DDblPoint&);
    void AddRoundCap(const T2DDblPoint& base, const T2DDblSize& normal, bool start, double halfWidth);

private:
    void AddCrossSection(T2DDblPoint centre, T2DDblSize normal);

    T2DArrayDblPoint outer, inner;
};

} // namespace TovixGDI
