#pragma once

#include "src/render/RenderContext.h"

namespace TovixGDI {

// Remembers where it has drawn within its clips, on all its pages. Rectangles are logical.
class CCoverageRC : public CRenderContext {
public:
    explicit CCoverageRC(RC_ColourOrder order) : CRenderContext(order) {}

    bool AddCoverage(const CRect&);            // false: drawing is aborted
    bool OverlapsCoverage(const CRect&) const; // of all but the last one added

protected:
    CRect                ToDevice(const CRect&) const;
    const CArray<CRect>& GetCoverage() const { return coverage; } // in device space

    void ProcessVectorTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                              const CRect&, bool ansi) override;

private:
    CArray<CRect> coverage;
};

} // namespace TovixGDI
