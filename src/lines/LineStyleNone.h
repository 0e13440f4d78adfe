/*
 * Declares a line style that answers true to IsNone, measures as an empty box and inherits the
 * Generate of CLineStyle, which gives its visitor nothing.
 */
#pragma once

#include "src/lines/LineStyle.h"

namespace TovixGDI {

// The style of a pen without an outline
class CLineStyleNone : public CLineStyle {
    TOVIX_CLASS(CLineStyleNone)
public:
    CLineStyleNone() = default;

    Kernel::CPtr<CLineStyle> Clone() const override;
    Kernel::CPtr<CLineStyle> MakeTween(const CLineStyle& other, const TCInterpolater&) const override;

    bool IsNone() const override { return true; }

    using CLineStyle::GetBBox;
    TCRect GetBBox(const CPoint*, int count, bool closed) const override;

    void Serialize(CArchive&) override;
};

} // namespace TovixGDI
