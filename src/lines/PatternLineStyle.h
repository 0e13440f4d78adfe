#pragma once

#include "src/lines/LineStyle.h"

namespace TovixGDI {

// A kind of line whose own attributes are the list Kind::Fields(), all under Mask_Pattern: this copies,
// compares and stores them. The bodies stand in LineFields.h, and the kind's source file instantiates them.
template <class Kind>
class PatternLineStyle : public CLineStyle {
public:
    using CLineStyle::CLineStyle;

    Kernel::CPtr<CLineStyle> Clone() const override;

    using CLineStyle::SetMasked;
    void SetMasked(const CLineStyle& source, DWORD mask) override;
    bool IsStyleEqual(const CLineStyle&) const override;
    bool IsEqualMasked(const CLineStyle&, DWORD mask) const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool IsPatternEqual(const CLineStyle&) const; // false for another kind
};

} // namespace TovixGDI
