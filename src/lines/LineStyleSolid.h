#pragma once

#include "src/lines/LineStyle.h"

namespace TovixGDI {

// A continuous line, single or double. With a pressure profile it is drawn single, centred and without line
// ends, and measured at its full width.
class CLineStyleSolid : public CLineStyle {
    TOVIX_CLASS(CLineStyleSolid)
public:
    explicit CLineStyleSolid(double width = 0) : CLineStyle(width) {}

    Kernel::CPtr<CLineStyle> Clone() const override;
    Kernel::CPtr<CLineStyle> MakeTween(const CLineStyle& other, const TCInterpolater&) const override;

    bool IsSolid() const override { return true; }

    using CLineStyle::Generate;
    void Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                  double resolution) const override;

    using CLineStyle::SetMasked;
    void SetMasked(const CLineStyle& source, DWORD mask) override;
    bool IsEqualMasked(const CLineStyle&, DWORD mask) const override;

    void Serialize(CArchive&) override;
};

} // namespace TovixGDI
