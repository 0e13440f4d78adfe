// Pressure lines, brush strokes, a ragged edge and a tiled border

#include "Brushes.h"
#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>

#include <optional>

namespace sheet {
namespace {

// Through these pressures, at even steps
std::unique_ptr<CPressureProfile> MakeProfile(const std::vector<double>& pressures, double scaleWidth,
                                              double scaleOpacity) {
    const double step  = 1.0 / double(pressures.size() - 1);
    auto         curve = std::make_unique<T2DDblCurve>();
    curve->StartCurve({0, pressures[0]});
    for (size_t i = 1; i < pressures.size(); ++i) {
        const double end = double(i) * step;
        curve->AddCubic({end - step / 2, pressures[i - 1]}, {end - step / 2, pressures[i]},
                        {end, pressures[i]});
    }
    auto profile = std::make_unique<CPressureProfile>(std::move(curve), CString());
    profile->SetScaleWidth(scaleWidth);
    profile->SetScaleOpacity(scaleOpacity);
    return profile;
}

CPtr<CLineStyle> MakePressureLine(const std::vector<double>& pressures, double scaleWidth,
                                  double scaleOpacity) {
    const auto line = MakePtr<CLineStyleSolid>(22 * pixel);
    line->SetLineCap(CLineStyle::Round);
    line->AssignPressureProfile(MakeProfile(pressures, scaleWidth, scaleOpacity));
    return line;
}

CPtr<CLineStyleStroke> MakeStroke(const CPtr<CStroke_Brush>& brush, int pixelsWide) {
    const auto stroke = MakePtr<CLineStyleStroke>(double(pixelsWide * pixel));
    stroke->GetStroke().SetBrush(brush.get());
    stroke->SetSeed(7);
    return stroke;
}

struct Sample {
    CString                 name;
    CPtr<CLineStyle>        style;
    std::optional<COLORREF> colour; // none: the brush's own
};

std::vector<Sample> MakeSamples() {
    const auto fadingSpray = MakeStroke(MakeAirbrush(), 64);
    fadingSpray->AssignPressureProfile(MakeProfile({0.3, 1, 0.3}, 1, 0));
    return {{u"Pressure: width", MakePressureLine({0, 1, 0.15, 0.8, 0}, 1, 0), ink},
            {u"Pressure: width and opacity", MakePressureLine({1, 0.7, 0.05}, 0.7, 1), blue},
            {u"Ink", MakeStroke(MakeInk(), 36), ink},
            {u"Dry bristles", MakeStroke(MakeDryBristles(), 48), coral},
            {u"Charcoal", MakeStroke(MakeCharcoal(), 34), RGB(40, 40, 44)},
            {u"Watercolour", MakeStroke(MakeWatercolour(), 56), teal},
            {u"Rope", MakeStroke(MakeRope(), 24), {}},
            {u"Rope, with a blue pen", MakeStroke(MakeRope(), 16), blue},
            {u"Sprayed leaves", MakeStroke(MakeLeaves(), 44), {}},
            {u"Airbrush under pressure", fadingSpray, RGB(150, 40, 130)},
            {u"A vector brush", MakeStroke(MakeFeather(), 60), RGB(16, 110, 120)},
            {u"The plain vector brush", MakeStroke(MakePtr<CStroke_Brush>(), 20), gold}};
}

void DrawSample(CRenderContext& page, const CRect& box, const Sample& sample) {
    T2DCurve wave;
    wave.StartCurve(PointIn(box, 0.07, 0.66));
    wave.AddCubic(PointIn(box, 0.38, -0.3), PointIn(box, 0.62, 1.3), PointIn(box, 0.93, 0.34));

    const CFillSolid  solid(sample.colour.value_or(0));
    const CPenSession pen(&page, sample.colour ? &solid : CFill::GetNull(), sample.style.get());
    page.PolyLine(wave);
}

void DrawRaggedPicture(CRenderContext& page, const CRect& box) {
    const auto edge = MakeStroke(Once(box, [] { return MakeCharcoalEdge(); }), 64);
    edge->SetAddOuter(false);
    const CEdgeSession  ragged(&page, CFill::GetNull(), edge.get());
    const CBrushSession plain(&page, CBrushNone());
    page.DrawBitmap(MakeLandscape(InPixels(box)).get(), box);
}

void DrawRaggedShapes(CRenderContext& page, const CRect& box) {
    const auto halves = Split(box, 2, 1, 0);
    const auto draw   = [&](CRect cell, COLORREF colour, const CPtr<CLineStyleStroke>& edge) {
        const int radius = std::min(cell.Width(), cell.Height()) / 2 - 24 * pixel;
        cell             = CRect(cell.CenterPoint(), CSize());
        cell.InflateRect(radius, radius);
        const CEdgeSession  ragged(&page, CFill::GetNull(), edge.get());
        const CBrushSession fill(&page, colour);
        const CPenSession   none(&page, CPenNone());
        page.Ellipse(cell);
    };
    const auto outwards = MakeStroke(Once(halves[0], [] { return MakeCharcoalEdge(); }), 44);
    outwards->SetAddInner(false);
    draw(halves[0], coral, outwards);
    draw(halves[1], teal, MakeStroke(Once(halves[1], [] { return MakeRope(); }), 20));
}

void DrawFramedPicture(CRenderContext& page, const CRect& box) {
    constexpr int band = 36 * pixel;

    CRect inside = box;
    inside.DeflateRect(band, band);
    const CBrushSession plain(&page, CBrushNone());
    page.DrawBitmap(MakeLandscape(InPixels(inside)).get(), inside);
    page.DrawTiledBorder(Once(box, [] { return Moulding(); }), box, Moulding::sides, band, nullptr,
                         BorderFlags::AllSides);
}

} // namespace

void DrawStrokes(CRenderContext& page, const CRect& area) {
    CRect body = DrawHeading(page, area, u"Brush strokes",
                             u"Lines under pressure, textures laid along a path, sprays, edges and borders");

    const auto& samples = Once(area, [] { return MakeSamples(); });
    const auto  cells   = Split(CutTop(body, 528 * pixel, 12 * pixel), 4, 3, 12 * pixel);
    for (size_t i = 0; const Sample& sample : samples) {
        const CRect box = DrawCaption(page, cells[i++], sample.name);
        FillBox(page, box, pale);
        DrawSample(page, box, sample);
    }

    const auto lower = Split(body, 3, 1, 24 * pixel);
    DrawRaggedPicture(page, DrawCaption(page, lower[0], u"A picture with a charcoal edge"));
    DrawRaggedShapes(page, DrawCaption(page, lower[1], u"Edges that grow outwards, in ink and in colour"));
    DrawFramedPicture(page, DrawCaption(page, lower[2], u"A border of nine tiles"));
}

} // namespace sheet
