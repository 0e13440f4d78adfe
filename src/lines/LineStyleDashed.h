#pragma once

#include "src/lines/PatternLineStyle.h"

namespace TovixGDI {

// Dash, gap, dash, gap..., each in percent of the width: CLineStyleDashed(4., 300, 150) has dashes of 12 and
// gaps of 6. For dots, take dashes of 0 and call SetLineCap(CLineStyle::Round). Every dash is a short solid
// line with the style's caps and joins, and up to a tenth longer where it then ends on a corner. A pattern
// without any length draws a solid line.
class CLineStyleDashed : public PatternLineStyle<CLineStyleDashed> {
    TOVIX_CLASS(CLineStyleDashed)
public:
    explicit CLineStyleDashed(double width = 0) : PatternLineStyle(width) {}
    CLineStyleDashed(double width, WORD dash, WORD gap) : PatternLineStyle(width), segments{dash, gap} {}
    CLineStyleDashed(const CLineStyleDashed& other) : PatternLineStyle(other), segments(other.segments) {}

    Kernel::CPtr<CLineStyle> MakeTween(const CLineStyle& other, const TCInterpolater&) const override;

    const CWordArray& GetSegmentSpacing() const { return segments; }
    void              SetSegmentSpacing(const CWordArray& values) { segments = values; }
    void              SetSegmentSpacing(const int* first, const int* pastLast);
    int               GetSegmentLength(int index) const; // in the line's units; throws outside the list
    bool              HasDots() const;                   // dashes of no length

    // The list is repeated, up to the length that PDF can hold, if rounding to whole percents then adds up to
    // less: it would move the last dashes of a long line. A segment ends at 65535 percent, which is 655 line
    // widths.
    static CWordArray GetPercents(std::span<const double> dashes, double percentsPerUnit);

    // True: each dash goes to the visitor as its centre line. A copy does not take this over.
    void SetGenerateSegmentsOnly(bool value) { segmentsOnly = value; }

    // Where a program strokes lines itself: each dash, as the points of its middle line
    T2DPolyPolygon GetDashes(const T2DArrayPoint&, const std::vector<int>& counts, bool closed,
                             double resolution) const;

    using CLineStyle::Generate;
    using CLineStyle::GetBBox;
    void   Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                    double resolution) const override;
    TCRect GetBBox(const CPoint*, int count, bool closed) const override;

    void Serialize(CArchive&) override;
    bool SetProperties(IClassProperty*) override;

protected:
    void SetDefaultSegments(); // appends a dash and a gap of one width each
    bool IsDotSegmentsEqual(const CLineStyle& other) const { return IsPatternEqual(other); }

private:
    friend PatternLineStyle;
    static const TovixFields::List<CLineStyleDashed>& Fields();

    void                     RaiseThinWidth();
    Kernel::CPtr<CLineStyle> MakeTweenToSolid(const CLineStyle& solid, const TCInterpolater&) const;

    CWordArray segments;
    bool       segmentsOnly = false;
};

} // namespace TovixGDI
