/*
 * Draws lines into a small grey mask and builds the sample styles for the line tests. Canvas::Draw
 * sends a style through a drawing visitor, whose polygons come back to LineStylePolyPolygon and
 * are laid into the ink as pixel cover. Beads supplies a chain whose objects go to the same
 * renderer call.
 */
#include "tests/lines/LineTools.h"

#include "tests/support/Pictures.h"

#include <numeric>

namespace test {

void Canvas::Draw(const CLineStyle& style, const Points& path, bool closed) {
    AddRef(); // a local: the visitor's release must not be the last
    CDrawingLineVisitor visitor(this);
    // The resolution is a quarter of a pixel, 250 units, so curves are flattened more finely than
    // the mask can show.
    Generate(style, path, visitor, closed, unit / 4);
    visitor.Flush();
}

void Canvas::LineStylePolyPolygon(const T2DArrayPoint& points, const std::vector<int>& counts) {
    polygons += counts.size();
    Rasterizer rasterizer(area);
    rasterizer.SetFill(T2DFill(fillMode));
    rasterizer.Add(T2DPolyPolygon(points, counts), T2DLtScale(1.0 / unit));
    rasterizer.Sweep([&](int y, std::span<const CoverSpan> spans) {
        // A span has either a cover for each pixel or one for its whole length. Ink is laid over
        // what is there: 128 on 128 gives 191, so overlaps darken but cannot pass 255.
        for (const CoverSpan& span : spans)
            for (int i = 0; i < span.length; ++i) {
                BYTE& pixel = ink[size_t(y) * area.Width() + span.x + i];
                pixel += (255 - pixel) * (span.covers ? span.covers[i] : span.cover) / 255;
            }
    });
}

std::optional<CRect> Canvas::GetVisibleArea() const {
    return tellsWhatShows ? std::optional(CRect(0, 0, area.right * unit, area.bottom * unit)) : std::nullopt;
}

double Canvas::GetInkedArea() const { return std::accumulate(ink.begin(), ink.end(), 0.0) / 255; }

void Canvas::Show(const std::string& name) const {
    std::vector<BYTE> paper(ink.size());
    std::ranges::transform(ink, paper.begin(), [](BYTE value) { return 255 - value; });
    test::Show({.layout = TovixPixels::Layout::Grey8,
                .width  = area.Width(),
                .height = area.Height(),
                .bits   = paper.data(),
                .pitch  = area.Width()},
               name);
}

namespace {

// The measured box and the drawing both come from here, so they cannot drift apart. Even indices
// give the square, odd ones the triangle.
T2DArrayPoint PlaceBead(const T2DLtGeneral& placement, int index) {
    const CPoint  triangle[] = {{-5000, -5000}, {5000, 0}, {-5000, 5000}};
    T2DArrayPoint bead =
        index % 2 ? T2DArrayPoint(triangle, 3) : T2DArrayPoint(CRect(-5000, -5000, 5000, 5000), true);
    bead.Transform(placement);
    return bead;
}

} // namespace

TOVIX_CLASS_IMPL(Beads, CChain::GetThisClass(), 1)

CRect Beads::GetVisibleBox(const T2DLtGeneral& placement, int index) const {
    return PlaceBead(placement, index).GetBBox();
}

void Beads::DrawObject(Kernel::CPtr<IDrawingLineRenderer>& renderer, const T2DLtGeneral& placement,
                       int index) const {
    const T2DArrayPoint bead = PlaceBead(placement, index);
    renderer->LineStylePolyPolygon(bead, {int(bead.size())});
}

// The order is part of the contract: tests pick the solid style at the front, the double line at
// 1, the patterned kinds from 2 and the CAD style at 5 or the back.
std::vector<Kernel::CPtr<CLineStyle>> MakeEveryKind() {
    constexpr double width = 7200;

    auto twin = Kernel::MakePtr<CLineStyleSolid>(width);
    twin->SetMultiStyle(CLineStyle::Multi_ThickOuter);

    auto dashed = Kernel::MakePtr<CLineStyleDashed>(width);
    // The pattern includes a dash of zero length as an edge case.
    dashed->SetSegmentSpacing({300, 150, 0, 150});

    auto nib = Kernel::MakePtr<CLineStyleCalligraphic>(width);
    nib->SetNibAngle(3000);

    Beads beads;
    beads.SetRotation(500);
    beads.SetOffset(700);

    auto cad = Kernel::MakePtr<CLineStyleCAD>();
    cad->AddDash(3);
    cad->AddSpace(1.5);
    cad->AddDot();
    cad->AddSpace(2);
    cad->AddText(u"Gas", 0, -9000, 3000, 1.2);
    cad->AddShape(Kernel::MakePtr<CLineStyleCADShape>().get(), 1, 2, 3, 4);
    cad->AddSpace(1);
    cad->SetScale(1.25);
    cad->SetWidth(width);

    return {Kernel::MakePtr<CLineStyleSolid>(width),         twin, dashed, nib,
            Kernel::MakePtr<CLineStyleChain>(width, &beads), cad};
}

} // namespace test
