/*
 * Builds the bitmaps, lines, fills, warps, clip art and outlines that test pages are made of,
 * chosen by short names and plain numbers. Pictures, lines, mesh fills and warps pass through one
 * shared map, which keeps for each address the text of the call that made the object, so that a
 * page in memory can be written out again as code. Pictures are also kept by layout and scale, so
 * equal calls share one bitmap, while lines, fills and warps are made anew each time. Shared
 * values are made on first use and left alive until the process ends.
 */
#include "tests/publication/Materials.h"

#include "examples/sheet/Brushes.h"
#include "examples/sheet/Press.h"
#include "tests/support/LineKinds.h"

#include "platform/pixels/PixelServices.h"

#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Screens.h>
#include <TovixGDI/Strokes.h>

#include <algorithm>
#include <map>

namespace test {
namespace {

// The key is a bare address, which does not keep its object alive. If an address is used again for
// a new object, the newer recipe replaces the older one.
auto& GetRecipes() {
    static auto& recipes = *new std::map<const void*, std::string>;
    return recipes;
}

// Hands back the same pointer, so a maker can end with this call. The recipe must be a call that
// would build an equal object, since that is what FindRecipe gives out.
template <class Made>
CPtr<Made> Remember(CPtr<Made> made, const std::string& recipe) {
    GetRecipes()[made.get()] = recipe;
    return made;
}

std::string Write(const CRect& box) {
    return FormatA("CRect(%d, %d, %d, %d)", box.left, box.top, box.right, box.bottom);
}

// Dividing by the scale brings each pixel back to the 96 x 80 grid, so every scale shows the same
// design. At scale 2, pixel (100, 40) has the colour of (50, 20).
CPtr<CLtBitmap> MakeColours(int width, int height, double scale) {
    const auto              colours = MakePtr<CLtBitmap>(CSize(width, height), 32);
    const TovixPixels::View view    = colours->GetView();
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) {
            const int  x = int(column / scale), y = int(row / scale);
            const bool inCorner = x < 40 && y < 30;
            // Outside the corner nothing overflows a byte: x + y ends at 174, 3 * y at 237, and
            // 240 - 2 * x falls to 50. The fourth level is 255 up to x = 21, then drops by four
            // for each column and is 0 from x = 85.
            const BYTE levels[] = {BYTE(inCorner ? 255 : x + y), BYTE(inCorner ? 0 : 3 * y),
                                   BYTE(inCorner ? 255 : 240 - 2 * x), BYTE(std::clamp(340 - 4 * x, 0, 255))};
            std::copy_n(levels, 4, view.Row(row) + 4 * column);
        }
    return colours;
}

// One bit for each pixel, written as whole bytes, so the edge moves in steps of eight pixels. In a
// 96 x 80 picture row 40 gets 40 * 96 / 8 / 80 = 6 bytes of white, which is its left half.
CPtr<CBitmap> MakeStripes(int width, int height) {
    const auto    stripes   = MakePtr<CLtBitmap>(width, height, 1, Kernel::ColourOrder::Bgr);
    const RGBQUAD palette[] = {TovixPixels::ToQuad(0), TovixPixels::ToQuad(white)};
    stripes->SetPalette(palette, 2, 0);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width / 8; ++x)
            stripes->GetView().Row(y)[x] = x < y * width / 8 / height ? 255 : 0;
    return stripes;
}

// The first three bytes of a colour are taken as inks just as they are, without conversion, and
// the fourth ink is 20 everywhere. The source must have four bytes for each pixel, the last being
// its alpha.
CPtr<CBitmap> MakeInkPicture(const TovixPixels::View& colours, bool alpha) {
    const auto              picture = MakePtr<CCMYKBitmap>(colours.width, colours.height, alpha ? 40 : 32);
    const TovixPixels::View view    = picture->GetView();
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; ++x) {
            BYTE* const       pixel = view.Row(y) + x * (alpha ? 5 : 4);
            const BYTE* const from  = colours.Row(y) + 4 * x;
            std::copy_n(from, 3, pixel);
            pixel[3] = 20;
            if (alpha)
                pixel[4] = from[3];
        }
    return picture;
}

CPtr<CBitmap> MakeOpaquePicture(const std::string& layout, const TovixPixels::View& colours) {
    static const std::map<std::string, int> depths = {
        {"grey", 8}, {"palette", 8}, {"palette key", 8}, {"16 bits", 16}, {"48 bits", 48}};
    // A layout that is not in the table gets 24 bits.
    const auto depth = depths.find(layout);
    const int  bits  = depth == depths.end() ? 24 : depth->second;
    const auto picture =
        MakePtr<CLtBitmap>(colours.width, colours.height, bits,
                           layout == "grey" ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr);
    if (bits != 8) {
        Kernel::CopyPixels(*picture, colours);
        return picture;
    }
    // Entry 255 is the key colour. The indices come from the first byte of each colour, which is
    // 255 in the corner and at most 174 elsewhere, so the key shows in the corner alone.
    if (layout != "grey") {
        RGBQUAD palette[256];
        for (int i = 0; i < 256; ++i)
            palette[i] = TovixPixels::ToQuad(i == 255 ? keyColour : RGB(i, 255 - i, 160));
        picture->SetPalette(palette, 256, 0);
    }
    for (int y = 0; y < colours.height; ++y)
        for (int x = 0; x < colours.width; ++x)
            picture->GetView().Row(y)[x] = colours.Row(y)[4 * x];
    return picture;
}

// Bars and wedges in turn, as a host strings its own objects along a line
class Garland : public CChain {
    TOVIX_CLASS(Garland)
public:
    Garland() : CChain(14'000) {}

    int                     GetSize() const override { return 2; }
    std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Garland>(*this); }
    CRect                   GetVisibleBox(const T2DLtGeneral& placement, int index) const override {
        return Place(placement, index).GetBBox();
    }
    void DrawObject(CPtr<IDrawingLineRenderer>& renderer, const T2DLtGeneral& placement,
                    int index) const override {
        const T2DArrayPoint object = Place(placement, index);
        renderer->LineStylePolyPolygon(object, {int(object.size())});
    }

private:
    // Index 0 is a bar of 10000 x 4000 about the origin; any other index gives the wedge, whose
    // first point is repeated to close it. The box and the drawing both come from here, so they
    // cannot disagree.
    static T2DArrayPoint Place(const T2DLtGeneral& placement, int index) {
        T2DArrayPoint object = index == 0
                                   ? T2DArrayPoint(CRect(-5000, -2000, 5000, 2000), true)
                                   : Points({{-5000, -5000}, {5000, 0}, {-5000, 5000}, {-5000, -5000}});
        object.Transform(placement);
        return object;
    }
};
TOVIX_CLASS_IMPL(Garland, CChain::GetThisClass(), 1)

CPtr<CLineStyle> MakeStroke(const CPtr<CStroke_Brush>& kind, double width) {
    const auto stroke = MakePtr<CLineStyleStroke>(width);
    stroke->GetStroke().SetBrush(kind.get());
    // A fixed seed, so that whatever the stroke varies by chance comes out alike in every run.
    stroke->SetSeed(7);
    return stroke;
}

// An unknown kind gives a solid line, unless it ends with "CAD", which gives dashes. A misspelt
// name therefore fails nowhere, but draws something else.
CPtr<CLineStyle> MakePlainLine(const std::string& kind, double width) {
    // These three brushes are made once, at the first call for any kind, and shared by all lines
    // that use them.
    static const auto &rope = *new auto(MakeRope()), &leaves = *new auto(MakeLeaves()),
                      &feather = *new auto(MakeFeather());
    if (kind == "dashed")
        return MakePtr<CLineStyleDashed>(width, 300, 200);
    if (kind == "nib")
        return MakePtr<CLineStyleCalligraphic>(width);
    if (kind == "pressure")
        return MakeSwellingLine(width);
    if (kind == "ink")
        return MakeInkStroke(width);
    if (kind == "striped") { // along the path
        const auto stripes = MakePtr<CLtBitmap>(16, 32, 8, Kernel::ColourOrder::Grey);
        // Four rows of 0, then four of 255, which makes eight bands over the 32 rows.
        for (int y = 0; y < 32; ++y)
            std::fill_n(stripes->GetView().Row(y), 16, y / 4 % 2 ? 255 : 0);
        const auto brush = MakePtr<CStroke_Brush>();
        const auto line  = MakeStroke(brush, width);
        static_cast<CLineStyleStroke&>(*line).GetStroke().SetTexture(stripes.get());
        return line;
    }
    if (kind == "spray")
        return MakeInkStroke<CStroke_SprayBrush>(width);
    if (kind == "rope")
        return MakeStroke(rope, width);
    if (kind == "leaves")
        return MakeStroke(leaves, width);
    if (kind == "feather")
        return MakeStroke(feather, width);
    if (kind == "vector")
        return MakeStroke(MakePtr<CStroke_Brush>(), width);
    if (kind == "chain") {
        const Garland objects;
        return MakePtr<CLineStyleChain>(width, &objects);
    }
    if (!kind.ends_with("CAD"))
        return MakePtr<CLineStyleSolid>(width);
    // Every kind of CAD line begins with a dash of 2 and a space of 1. The dotted and lettered
    // ones add their own parts after these, so the order of the calls is the order along the line.
    const auto pattern = MakePtr<CLineStyleCAD>();
    pattern->AddDash(2);
    pattern->AddSpace(1);
    if (kind == "dotted CAD") {
        pattern->AddDot();
        pattern->AddSpace(1);
    }
    if (kind == "lettered CAD") {
        pattern->AddText(u"Gas", 0, 0, 0, 1);
        pattern->AddSpace(3);
    }
    pattern->SetWidth(width);
    return pattern;
}

} // namespace

// Looks the address up without adding an entry for one that is unknown.
std::string FindRecipe(const void* made) {
    const auto found = GetRecipes().find(made);
    return found == GetRecipes().end() ? std::string() : found->second;
}

// The bitmap is shared by all callers with the same layout and scale, so a change made to it shows
// on every page that uses it.
CPtr<CBitmap> MakePicture(const std::string& layout, double scale) {
    static auto& made    = *new std::map<std::pair<std::string, double>, CPtr<CBitmap>>;
    auto&        picture = made[{layout, scale}];
    if (picture)
        return picture;
    const int  width = int(96 * scale), height = int(80 * scale);
    const bool alpha   = layout.ends_with("alpha");
    const auto colours = MakeColours(width, height, scale);
    // Inks are tested before alpha, because a name such as "inks alpha" matches both and needs the
    // ink picture with its fifth channel.
    picture            = layout == "two colours"      ? MakeStripes(width, height)
                         : layout.starts_with("inks") ? MakeInkPicture(*colours, alpha)
                         : alpha                      ? CPtr<CBitmap>(colours)
                                                      : MakeOpaquePicture(layout, *colours);
    picture->SetTransparent(alpha);
    // A palette picture names its key by index 255, the others by the colour itself.
    if (layout.ends_with("key"))
        picture->SetTransparentColour(layout == "palette key" ? PALETTEINDEX(255) : keyColour);
    return Remember(picture, FormatA("MakePicture(\"%s\", %g)", layout, scale));
}

CPtr<CLineStyle> MakeLine(const std::string& kind, double width) {
    return Remember(MakePlainLine(kind, width), FormatA("MakeLine(\"%s\", %g)", kind, width));
}

// The colours go round in turn: with two of them, the nine junctions get the first five times and
// the second four times. The list must not be empty, as its size is a divisor. The recipe holds
// the nine colours as they were set.
CPtr<CFill> MakeMeshFill(const CRect& box, const std::vector<COLORREF>& colours) {
    CFillBitmapMesh net;
    net.Create(2, 2);
    net.SetRect(box);
    std::string recipe = "MakeMeshFill(" + Write(box) + ", {";
    size_t      next   = 0;
    for (T2DMesh_Node* junction : net.GetJunctions()) {
        const COLORREF colour = colours[next++ % colours.size()];
        net.SetNodeColour(junction, CRGBColour(colour));
        recipe += FormatA("0x%06x, ", int(colour));
    }
    const auto fill = MakePtr<CFillDiscreteMesh>();
    fill->SetMesh(&net);
    return Remember(CPtr<CFill>(fill), recipe + "})");
}

CPtr<CWarpMesh> MakeWarp(const CRect& source, int envelope, bool ofFills, bool ofLines) {
    const auto mesh = MakePtr<CWarpMesh>();
    mesh->SetSrcBBox(source);
    mesh->SetFromT2DEnvelopeStyle(envelope);
    mesh->SetWarpFill(ofFills);
    mesh->SetWarpLine(ofLines);
    return Remember(mesh,
                    FormatA("MakeWarp(%s, %d, %d, %d)", Write(source), envelope, int(ofFills), int(ofLines)));
}

std::shared_ptr<CMetafile> MakeClipArt() {
    const auto art = std::make_shared<CMetafile>();
    auto       dc  = art->CreateDCW({0, 0, 4000, 4000}, 1440, {}, {}, true);
    CPen       outline(PS_SOLID, 150, ink);
    CBrush     first(gold), second(teal);
    dc->SelectObject(&outline);
    dc->SelectObject(&first);
    dc->Draw(TovixDC::MakeRoundBox(CRect(200, 200, 3000, 2600), {1200, 1200}), true, true);
    dc->SelectObject(&second);
    dc->Draw(TovixDC::MakeBox(CRect(1500, 1800, 3800, 3800)), true, true);
    // Closing takes the context over and ends the recording while the pen and brushes that were
    // selected into it still exist.
    Require(art->CloseDC(std::move(dc)), "the clip art could not be recorded");
    return art;
}

// Their outlines, as a host gets them
T2DPolyCurve MakeLetters(const CRect& box) {
    // The outlines are recorded once, at a large size, with the curves of both letters gathered
    // into one. Each call moves a copy into its box, so the kept outlines stay as they are.
    static const auto& letters = *new const T2DPolyCurve([] {
        CVectorRC outlines;
        outlines.Create(std::make_unique<CVectorDevice>(&outlines));
        const CFontSession  font(&outlines, MakeFont(u"Liberation Sans", 100'000, true));
        const CBrushSession black(&outlines, 0);
        outlines.TextOutW(CPoint(0, 0), u"B8");
        T2DPolyCurve all;
        for (const auto& letter : outlines.GetPolyPolyCurve().curves)
            for (const T2DCurve& curve : letter->curves)
                all.Add(curve);
        return all;
    }());
    T2DPolyCurve       placed  = letters;
    placed.Transform(T2DLtGeneral(box, letters.GetBBox()));
    return placed;
}

const IPictureTube& GetMoulding() {
    static const Moulding& moulding = *new Moulding;
    return moulding;
}

const CColour& GetSpotColour() {
    static const auto& spot = *new const CCMYKColour(MakeSpotColour());
    return spot;
}

} // namespace test
