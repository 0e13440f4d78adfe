#pragma once

#include "src/lines/LineStyle.h"

namespace TovixGDI {

// A flat nib, as long as the line is wide, held at a fixed angle: thick across it, thin along it. No caps.
class CLineStyleCalligraphic : public CLineStyle {
    TOVIX_CLASS(CLineStyleCalligraphic)
public:
    static constexpr int defaultNibAngle = 4500;

    explicit CLineStyleCalligraphic(double width = 0) : CLineStyle(width) {}

    Kernel::CPtr<CLineStyle> Clone() const override;
    Kernel::CPtr<CLineStyle> MakeTween(const CLineStyle& other, const TCInterpolater&) const override;

    TCAngle    GetNibAngle() const { return nibAngle; }
    void       SetNibAngle(TCAngle);
    T2DDblSize GetNibOffset() const; // from its middle to one tip

    void Transform(const T2DLtGeneral&) override; // the nib turns with the drawing, scalable or not

    using CLineStyle::Generate;
    void Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                  double resolution) const override;

    using CLineStyle::SetMasked;
    void SetMasked(const CLineStyle& source, DWORD mask) override;
    bool IsStyleEqual(const CLineStyle&) const override;
    bool IsEqualMasked(const CLineStyle&, DWORD mask) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool IsNibAngleEqual(const CLineStyle&) const;

private:
    static const fields::List<CLineStyleCalligraphic>& Fields();

    TCAngle nibAngle = defaultNibAngle;
};

} // namespace TovixGDI
