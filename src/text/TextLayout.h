// Where text and its bars go, on either road. Alignments are flags of TextAlign.
#pragma once

#include "platform/geometry/Curve.h"
#include "src/text/EnlargedText.h"

#include <optional>

namespace TovixGDI {

// The cells of a run around the start of its baseline, by its advances. What has none takes its own width.
CRect GetNominalBox(const TextRun&, const CGDIFont&);
bool  HasAllAdvances(const TextRun&);

// Letters reach beyond that box where their advances are tight.
CRect WidenToLetters(CRect nominalBox, const TextRun&, const CGDIFont&);

// The start of the baseline, for text that is aligned to a point. A turned text is turned about that point.
CPoint GetTextOrigin(CPoint, const CRect& nominalBox, unsigned align, const CGDIFont&);

// The same between whole units: where a page has few, columns of numbers would be ragged. The box is that of
// the enlarged text.
T2DDblPoint GetTextOrigin(const EnlargedText&, const CRect& nominalBox, unsigned align);

// The point that text is aligned to in a box: a corner, the middle of a side, or the centre
CPoint GetAlignmentPoint(const CRect& box, unsigned align);

// The nominal box on the page; of turned text, the one around it
CRect GetTextBox(CPoint origin, const CRect& nominalBox, const CGDIFont&);
CRect GetAlignedTextBox(CPoint, const CRect& nominalBox, unsigned align, const CGDIFont&);

// Holds the ink, which may reach beyond the cells and beyond the rectangle that the run came with
CRect GetInkBox(const TextRun&, const CGDIFont&);

struct TextLine {
    CPoint  at;
    CString text;
};

// From the left top of the box. Cut: with dots at the end where it is too wide; nothing, if only they would
// fit.
std::optional<TextLine> CutText(const CString&, const CGDIFont&, const CRect& box, unsigned align);
std::vector<TextLine>   WrapText(const CString&, const CGDIFont&, const CRect& box);

// What render targets draw for a text in a box: cut, wrapped, or aligned within it
std::vector<TextLine> LayOutInBox(const CString&, const CGDIFont&, const CRect& box, unsigned align);

// What the host is told where no font is installed, or where the font lacks letters of the text; else empty
CString DescribeMissingText(const TextRun&, const CGDIFont&);

// Underline and strike-out, as far as the font has them
std::vector<T2DArrayPoint> GetTextBars(const TextRun&, const CGDIFont&);

// Glyphs and bars, to be filled by winding: one curve for each, or one for all, which is no darker where
// translucent ones meet. The transform acts before anything is rounded.
Kernel::CPtr<T2DPolyPolyCurve> GetTextCurves(const TextRun&, const CGDIFont&, const T2DLtGeneral* = nullptr);
T2DPolyCurve                   GetTextCurve(const TextRun&, const CGDIFont&);

} // namespace TovixGDI
