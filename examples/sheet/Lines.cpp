// The kinds of line styles, with their joins and caps

#include "Panels.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>

namespace sheet {
namespace {

// The library strings the objects of a chain along a path; what they are is up to the host.
class Beads : public CChain {
    TOVIX_CLASS(Beads) // so that it can be stored
public:
    int GetSize() const override { return int(std::size(colours)); }

    std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Beads>(*this); }

    CRect GetVisibleBox(const T2DLtGeneral& placement, int) const override {
        return placement.ApplyToMaxRect(box);
    }

    void DrawObject(CPtr<IDrawingLineRenderer>& renderer, const T2DLtGeneral& placement,
                    int index) const override {
        T2DArrayPoint bead;
        bead.AppendEllipse(box, index % 2 ? 4 : 32);
        bead.Transform(placement);

        const CGDIBrush brush(colours[index]);
        renderer->PushBrush(&brush);
        renderer->PolyPolygon(bead, {int(bead.size())});
        renderer->PopBrush();
    }

private:
    static constexpr CRect    box{-5000, -5000, 5000, 5000};
    static constexpr COLORREF colours[] = {blue, coral, teal, gold};
};

TOVIX_CLASS_IMPL(Beads, CChain::GetThisClass(), 1)

constexpr int wide = 18 * pixel;

struct Sample {
    CString          name;
    CPtr<CLineStyle> style;
};

CPtr<CLineStyle> MakeDouble(CLineStyle::MultiStyle kind) {
    const auto style = MakePtr<CLineStyleSolid>(12 * pixel);
    style->SetMultiStyle(kind);
    return style;
}

CPtr<CLineStyle> MakeJoined(CLineStyle::JoinStyle join) {
    const auto style = MakePtr<CLineStyleSolid>(wide);
    style->SetJoinStyle(join);
    return style;
}

CPtr<CLineStyle> MakeCapped(CLineStyle::LineCap cap) {
    const auto style = MakePtr<CLineStyleSolid>(wide);
    style->SetLineCap(cap);
    return style;
}

// Lengths are in percent of the width.
CPtr<CLineStyle> MakeDashed(const CWordArray& dashesAndGaps, CLineStyle::LineCap cap) {
    const auto style = MakePtr<CLineStyleDashed>(6 * pixel);
    style->SetSegmentSpacing(dashesAndGaps);
    style->SetLineCap(cap);
    return style;
}

CPtr<CLineStyle> MakeChain() {
    Beads beads;
    beads.SetSpacingFromVisibleBoxes(0.15);
    return MakePtr<CLineStyleChain>(14 * pixel, &beads);
}

// Lengths are in tenths of an inch. A text starts on its baseline, and needs a space after it to stand in.
CPtr<CLineStyle> MakeGasMain() {
    const auto style = MakePtr<CLineStyleCAD>();
    style->AddDash(2.2);
    style->AddSpace(0.4);
    style->AddDot();
    style->AddText(u"GAS", 0, 0, 4 * pixel, 0.6);
    style->AddSpace(1.6);
    style->SetWidth(2 * pixel);
    return style;
}

std::vector<Sample> MakeKinds() {
    return {{u"Solid", MakePtr<CLineStyleSolid>(6 * pixel)},
            {u"Dashed", MakeDashed({300, 120}, CLineStyle::Flat)},
            {u"Dashes and dots", MakeDashed({350, 200, 0, 200}, CLineStyle::Round)},
            {u"Nib", MakePtr<CLineStyleCalligraphic>(wide)},
            {u"Chain", MakeChain()},
            {u"CAD", MakeGasMain()}};
}

std::vector<Sample> MakeCorners() {
    return {{u"Thick inside", MakeDouble(CLineStyle::Multi_ThickInner)},
            {u"Thick outside", MakeDouble(CLineStyle::Multi_ThickOuter)},
            {u"Both thick", MakeDouble(CLineStyle::Multi_ThickInnerOuter)},
            {u"Both thin", MakeDouble(CLineStyle::Multi_ThinInnerOuter)},
            {u"Direct join", MakeJoined(CLineStyle::Join_Direct)},
            {u"Rounded join", MakeJoined(CLineStyle::Join_Rounded)},
            {u"Bevelled join", MakeJoined(CLineStyle::Join_Beveled)},
            {u"Flat cap", MakeCapped(CLineStyle::Flat)},
            {u"Extended cap", MakeCapped(CLineStyle::Extended)},
            {u"Round cap", MakeCapped(CLineStyle::Round)},
            {u"Projecting cap", MakeCapped(CLineStyle::Projecting)}};
}

T2DCurve MakeWave(const CRect& box) {
    T2DCurve wave;
    wave.StartCurve(PointIn(box, 0.08, 0.7));
    wave.AddCubic(PointIn(box, 0.4, -0.55), PointIn(box, 0.6, 1.55), PointIn(box, 0.92, 0.3));
    return wave;
}

T2DCurve MakeCorner(const CRect& box) {
    T2DCurve corner;
    corner.StartCurve(PointIn(box, 0.26, 0.72));
    corner.AddLine(PointIn(box, 0.5, 0.32));
    corner.AddLine(PointIn(box, 0.74, 0.72));
    return corner;
}

void Stroke(CRenderContext& page, const T2DCurve& path, const CLineStyle& style, COLORREF colour) {
    const auto        fill = MakePtr<CFillSolid>(colour);
    const CPenSession pen(&page, fill.get(), &style);
    page.PolyLine(path);
}

} // namespace

void DrawLines(CRenderContext& page, const CRect& area) {
    const CRect body = DrawHeading(
        page, area, u"Lines", u"The kinds above; below, double lines, joins and caps, with the path in gold");
    const auto rows = Split(body, 1, 2, 10 * pixel);

    const auto kinds = MakeKinds();
    const auto upper = Split(rows[0], int(kinds.size()), 1, 8 * pixel);
    for (size_t i = 0; const Sample& sample : kinds) {
        const CRect box = DrawCaption(page, upper[i++], sample.name);
        FillBox(page, box, pale);
        Stroke(page, MakeWave(box), *sample.style, blue);
    }

    const auto corners  = MakeCorners();
    const auto lower    = Split(rows[1], int(corners.size()), 1, 8 * pixel);
    const auto hairline = MakePtr<CLineStyleSolid>(1.5 * pixel);
    for (size_t i = 0; const Sample& sample : corners) {
        const CRect box = DrawCaption(page, lower[i++], sample.name);
        FillBox(page, box, pale);
        Stroke(page, MakeCorner(box), *sample.style, blue);
        if (sample.style->IsMultiStyleNone())
            Stroke(page, MakeCorner(box), *hairline, gold);
    }
}

} // namespace sheet
