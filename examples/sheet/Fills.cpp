// Every kind of fill, and the transparency of the same shape

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Fills.h>

namespace sheet {
namespace {

// Swatches are drawn in coordinates of their own; a transform takes them to their cells.
constexpr CRect swatch(0, 0, 126 * pixel, 82 * pixel);

// Both parts are given the same control points, so the transparency follows the shape of the fill.
struct Sample {
    CString     name;
    CPtr<CFill> fill, transparency;
};

// Fractions may lie outside 0 to 1; some control points stand beyond the edge of the swatch.
CPoint At(double x, double y) { return PointIn(swatch, x, y); }

// Needs at least two colours, as a single one would divide by zero. Three colours are placed at 0,
// half of GradientEnd and GradientEnd. The transparency gets only control points here and keeps
// the levels it was made with.
template <class Fill, class Transparency>
Sample MakeGradient(const CString& name, const std::vector<COLORREF>& colours,
                    const std::vector<CPoint>& controls) {
    const auto fill = MakePtr<Fill>();
    fill->Clear();
    for (size_t i = 0; i < colours.size(); ++i)
        fill->Add(CRGBColour(colours[i]), int(GradientEnd * i / (colours.size() - 1)));

    const Sample sample{name, fill, MakePtr<Transparency>()};
    for (const auto& placed : {sample.fill, sample.transparency})
        placed->SetControls(T2DArrayPoint(controls.data(), int(controls.size())));
    return sample;
}

// Two control points are the corners of one picture, three give a tile.
Sample MakePicture(const CString& name, CSize pixels, const std::vector<CPoint>& controls) {
    const auto              picture = MakeLandscape(pixels);
    // A CTransparencyBitmap can be held as a CFillBitmap, so one loop sets up both, with the same
    // picture.
    const CPtr<CFillBitmap> both[]  = {MakePtr<CFillBitmap>(), MakePtr<CTransparencyBitmap>()};
    for (const auto& fill : both) {
        fill->SetBitmapForFill(picture);
        fill->SetControls(T2DArrayPoint(controls.data(), int(controls.size())));
    }
    return {name, both[0], both[1]};
}

Sample MakeTween(const CString& name, const Sample& from, const Sample& to) {
    const TCInterpolater halfWay(0, 1, 2);
    return {name, from.fill->MakeTween(to.fill.get(), &halfWay),
            from.transparency->MakeTween(to.transparency.get(), &halfWay)};
}

std::vector<Sample> MakeSamples() {
    const std::vector<COLORREF> sunset = {gold, coral, blue};
    const CPoint                centre = At(0.5, 0.5);

    // The linear and the square sample are made ahead of the list because they appear twice, on
    // their own and as the ends of the tween.
    const Sample linear =
        MakeGradient<CFillLinear, CTransparencyLinear>(u"Linear", sunset, {At(0, 0.3), At(1, 0.7)});
    const Sample square =
        MakeGradient<CFillSquare, CTransparencySquare>(u"Square", sunset, {centre, At(1, 0.5), At(0.5, 0)});
    // The control points allow for a swatch of 126 by 82 pixels. For a round radial fill, 0.6 of
    // the height and 0.39 of the width are both about 49 pixels. The tile's points lie 21 and 20.5
    // pixels from its centre, half of its 42 by 41, so its picture keeps its size. Changing the
    // swatch means working these out again.
    return {
        {u"Solid", MakePtr<CFillSolid>(coral), MakePtr<CTransparencyFlat>(128)},
        linear,
        MakeGradient<CFillRadial, CTransparencyRadial>(u"Radial", sunset,
                                                       {centre, At(0.5, -0.1), At(0.89, 0.5)}),
        MakeGradient<CFillEllipse, CTransparencyEllipse>(u"Ellipse", sunset,
                                                         {centre, At(0.4, 0.1), At(1.05, 0.15)}),
        MakeGradient<CFillConical, CTransparencyConical>(u"Conical", sunset, {centre, At(1, 0)}),
        square,
        MakeGradient<CFillThreeColour, CTransparencyThreePoint>(u"Three colours", {gold, coral, teal},
                                                                {At(0, 1), At(1, 1), At(0.5, 0)}),
        MakeGradient<CFillFourColour, CTransparencyFourPoint>(u"Four colours", {gold, coral, blue, teal},
                                                              {At(0, 1), At(1, 1), At(0, 0), At(1, 0)}),
        MakeGradient<CFillFractal, CTransparencyFractal>(u"Plasma", sunset,
                                                         {centre, At(1, 0.5), At(0.5, -0.27)}),
        MakePicture(u"Picture", InPixels(swatch), {At(0, 0), At(1, 1)}),
        MakePicture(u"Tiled picture", {42, 41}, {At(0.5, 0.25), At(2 / 3.0, 0.25), At(0.5, 0)}),
        MakeTween(u"Tween of two", linear, square),
    };
}

void DrawSwatch(CRenderContext& page, const CRect& cell, const CFill* fill, const CFill* transparency) {
    // Control points are read through this transform, so one sample can fill cells of different
    // places and sizes without being changed.
    const CTransformSession place(&page, cell, swatch);
    const CBrushSession     brush(&page, fill, transparency);
    page.Rectangle(swatch);
}

} // namespace

void DrawFills(CRenderContext& page, const CRect& area) {
    const CRect body    = DrawHeading(page, area, u"Fills",
                                      u"Opaque above, and below through the transparency of the same kind");
    const auto& samples = Once(area, [] { return MakeSamples(); });
    // The number of columns follows the list, so a sample added to MakeSamples gets a column, and
    // the others become narrower.
    const auto  columns = Split(body, int(samples.size()), 1, 8 * pixel);

    for (size_t i = 0; const Sample& sample : samples) {
        const auto cells = Split(DrawCaption(page, columns[i++], sample.name), 1, 2, 8 * pixel);
        DrawSwatch(page, cells[0], sample.fill.get(), CTransparency::GetNull());
        // The chequers have to be drawn before the swatch, since they are what shows through it.
        DrawChequers(page, cells[1]);
        DrawSwatch(page, cells[1], sample.fill.get(), sample.transparency.get());
    }
}

} // namespace sheet
