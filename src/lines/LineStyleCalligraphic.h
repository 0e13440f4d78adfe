#pragma once

#include "src/lines/PatternLineStyle.h"

namespace TovixGDI {

// A flat nib, as long as the line is wide, held at a fixed angle: thick across it, thin along it. No caps.
class CLineStyleCalligraphic : public PatternLineStyle<CLineStyleCalligraphic> {
    TOVIX_CLASS(CLineStyleCalligraphic)
public:
    static constexpr int defaultNibAngle = 4500;

    explicit CLineStyleCalligraphic(double width = 0) : PatternLineStyle(width) {}

    Kernel::CPtr<CLineStyle> MakeTween(const CLineStyle& other, const TCInterpolater&) const override;

    TCAngle    GetNibAngle() const { return nibAngle; }
    void       SetNibAngle(TCAngle);
    T2DDblSize GetNibOffset() const; // from its middle to one tip

    void Transform(const T2DLtGeneral&) override; // the nib turns with the drawing, scalable or not

    using CLineStyle::Generate;
    void Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                  double resolution) const override;

    void Serialize(CArchive&) override;

protected:
    bool IsNibAngleEqual(const CLineStyle& other) const { return IsPatternEqual(other); }

private:
    friend PatternLineStyle;
    static const TovixFields::List<CLineStyleCalligraphic>& Fields();

    TCAngle nibAngle = defaultNibAngle;
};

} // namespace TovixGDI
