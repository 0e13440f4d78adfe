// Pages that once differed on a road, shrunk
#include "examples/sheet/Brushes.h"
#include "examples/sheet/Press.h"
#include "tests/colour/Samples.h"
#include "tests/publication/KnownFaults.h"
#include "tests/publication/Materials.h"
#include "tests/publication/Roads.h"
#include "tests/support/LineKinds.h"
#include "tests/support/Pictures.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/Metafiles.h>

#include <gtest/gtest.h>

namespace test {
namespace {

using namespace sheet;

// The page measures 200'000 units each way, a thousand to the point, so this is a square of 120
// points round the page's centre at (100'000, 100'000). It leaves 40 points of paper free on each
// side, so that a line, an edge or a warp that reaches beyond it can still be seen.
constexpr CRect middle(40'000, 40'000, 160'000, 160'000);

// An unqualified MakeWarp in this namespace finds this one and looks no further, so whoever wants
// the other, which takes a rectangle and a style, has to write test::MakeWarp. The argument
// decides about fills only. Callers to whom the bending of lines matters call SetWarpLine
// themselves before they push the mesh.
CPtr<CWarpMesh> MakeWarp(bool ofFills) {
    const auto mesh = MakePtr<CWarpMesh>();
    // Box and style are only a start: DrawUnbentPictureInASlope replaces the style, and
    // DrawBentGradientsWithoutLength the box. Both do so before the mesh is pushed.
    mesh->SetSrcBBox(middle);
    mesh->SetFromT2DEnvelopeStyle(3); // a pinch
    mesh->SetWarpFill(ofFills);
    return mesh;
}

// The dark grey has the value 10, the code of a line feed, in each of its three channels, and
// coral is the only other colour. A palette made of this picture therefore holds that byte at
// least three times in a row, which a road that writes palettes as text or strings must bring
// through unchanged.
void DrawPaletteOfLineFeeds(CRenderContext& page) {
    const auto  picture = MakePtr<CLtBitmap>(CSize(64, 64), 24);
    const CRect half(0, 0, 32, 64);
    picture->Clear(RGB(10, 10, 10));
    // The second Clear covers only the left 32 of 64 columns, so it must follow the one that fills
    // the whole picture. The other way round nothing of the coral would be left.
    picture->Clear(coral, &half);
    page.DrawBitmap(picture.get(), middle);
}

// Its squares stay sharp below the edge of the veil.
void DrawCoarsePictureUnderAVeil(CRenderContext& page) {
    const auto picture = MakePtr<CLtBitmap>(CSize(6, 6), 24);
    for (int i = 0; i < 36; ++i) {
        const CRect pixel(CPoint(i % 6, i / 6), CSize(1, 1));
        // The row is added because the width is even: with i alone, each column would keep one
        // colour from top to bottom. So i = 5, the end of row 0, gives 5 and coral, and i = 6, the
        // start of row 1, gives 6 + 1 = 7 and coral again, as on a chessboard.
        picture->Clear((i + i / 6) % 2 ? coral : blue, &pixel);
    }
    TovixMetaFileRC recorder;
    recorder.DrawBitmap(picture.get(), middle);
    // The picture goes through a metafile of its own and is played into the box it was recorded
    // in. On the page each of its pixels becomes a square of 120'000 / 6 = 20'000 units.
    recorder.DetachMetaFile()->Play(&page, middle);
    const CBrushSession veil(&page, CGDIBrush(gold, 90));
    // The upper edge of the veil at 100'000 is also where the fourth row of squares begins, 40'000
    // + 3 * 20'000. So the veil covers three whole rows and leaves three bare, and a road that
    // blurs or resamples only the veiled part shows a difference between the halves.
    page.Rectangle(CRect(20'000, 100'000, 180'000, 180'000));
}

// Fills the whole paper through a clip the size of middle, so what is seen has its shape from the
// clip alone. A feather of 0 gives the hard edge that is tried on the "emf" road;
// DrawStretchedSoftClip asks for 20'000 under an uneven scale.
void DrawClipped(CRenderContext& page, int feather) {
    const T2DArrayPoint  area(middle, true);
    const ClipParameters how(nullptr, feather, ALTERNATE);
    page.PushClipArea(&area, nullptr, &how);
    FillBox(page, Page::paper, blue);
    // The push above has no session that would undo it, so it needs this pop. Anything that is
    // drawn by the same caller later would otherwise still be clipped.
    page.PopClipArea();
}

void DrawStretchedSoftClip(CRenderContext& page) {
    // The scale works from the corner of the page: the clipped box goes from 48'000 to 192'000
    // across and from 16'000 to 64'000 down. It stays on the paper, but its soft edge has to
    // differ between the upright and the level sides.
    const CTransformSession stretched(&page, T2DLtScale(1.2, 0.4));
    DrawClipped(page, 20'000);
}

// The same box as elsewhere, but drawn in units so fine that 2'000'000 of them make up the 120'000
// of middle, about 17 to one unit of the page. Whoever writes or bends the coordinates meets far
// larger numbers than the page itself has.
void DrawWarpInFineUnits(CRenderContext& page) {
    const auto              mesh = MakeWarp(false);
    constexpr CRect         fine(0, 0, 2'000'000, 2'000'000);
    // The warp is pushed before the transform, so its source box is understood in units of the
    // page. Pushed after it, middle would be a small corner of the fine box, and most of the fill
    // would lie outside the mesh.
    const CMeshSession      warped(&page, mesh.get());
    const CTransformSession placed(&page, middle, fine);
    FillBox(page, fine, blue);
}

// Bends a square gradient between a spot colour and a process colour. Both ends are inks and not
// RGB colours, so the road has to carry inks through the picture or mesh that it makes of a bent
// fill.
void DrawWarpedInks(CRenderContext& page) {
    CFillSquare fill;
    // A new gradient has stops already, so they are cleared before others are added. Without this
    // the two colours would join the stops that are there instead of replacing them.
    fill.Clear();
    fill.Add(MakeSpotColour(), 0);
    fill.Add(CCMYKColour(MakeKymc(255, 0, 255, 0)), GradientEnd);
    fill.SetDefaultControls(middle);
    const auto          mesh = MakeWarp(true);
    const CMeshSession  warped(&page, mesh.get());
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(middle);
}

// The picture is of one colour, so nothing inside it can tell whether it was bent: a difference on
// this page comes from its outline. The mesh does not bend fills, and the box stands upright
// across the middle of the warp, as high as the warp itself.
void DrawUnbentPicture(CRenderContext& page) {
    const auto         mesh = MakeWarp(false);
    const CMeshSession warped(&page, mesh.get());
    const auto         picture = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(coral);
    page.DrawBitmap(picture.get(), CRect(80'000, 40'000, 120'000, 160'000));
}

// Its bent shape reaches beyond its rectangle.
void DrawUnbentPictureInASlope(CRenderContext& page) {
    const auto mesh = MakeWarp(false);
    // This replaces the pinch that MakeWarp has set. The box below lies left of the centre, from
    // 45'000 to 90'000, where the slope is not evened out by symmetry.
    mesh->SetFromT2DEnvelopeStyle(4);
    const CMeshSession warped(&page, mesh.get());
    const auto         picture = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(coral);
    page.DrawBitmap(picture.get(), CRect(45'000, 80'000, 90'000, 120'000));
}

// Two ovals round the centre of middle, put into one path so that they are drawn in a single call.
// Both are appended with the same arguments but for their size and so run the same way round:
// filled by ALTERNATE the path has a hole, filled by WINDING it has none.
T2DPolyCurve MakeRing(double outer = 50'000, double inner = 20'000) {
    T2DPolyCurve ring;
    for (const double radius : {outer, inner}) {
        T2DCurve oval;
        oval.AppendEllipse(T2DDblSize(radius, radius), 0, 36000, middle.CenterPoint(), true);
        ring.Add(oval);
    }
    return ring;
}

void DrawRingWithAnEdge(CRenderContext& page) {
    const auto          ink = MakeInkStroke(8'000);
    const CEdgeSession  rough(&page, nullptr, ink.get());
    const CBrushSession brush(&page, coral);
    // Because both ovals run the same way, this mode counts the inner one as filled. The hole of
    // the ring is then left to the edge, which follows both ovals.
    page.SetPolyFillMode(WINDING);
    page.PolyCurve(MakeRing());
}

// The path runs 170'000 units to the right and then turns back sharply by 50'000 to the left and
// 25'000 down. The last leg is only some 56'000 long, while the line is 24'000 wide and has to
// find room for an arrow inside its end.
void DrawPressureLineWithAnEnd(CRenderContext& page) {
    const auto style = MakeSwellingLine(24'000);
    style->SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    style->SetIsInternalEnds(true);
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), style.get());
    T2DArrayPoint     path;
    for (const CPoint corner : {CPoint(20'000, 100'000), CPoint(190'000, 100'000), CPoint(140'000, 125'000)})
        path.push_back(corner);
    page.PolyLine(path);
}

void DrawPaintedLineUnderAWarp(CRenderContext& page) {
    const auto mesh = MakeWarp(false);
    // MakeWarp(false) leaves fills unbent, and here the line is to be bent, so that the two are
    // treated unlike. The line is one that is painted from pictures, and these have to follow the
    // warp.
    mesh->SetWarpLine(true);
    const CMeshSession warped(&page, mesh.get());
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), MakeInkStroke(30'000).get());
    page.Rectangle(middle);
}

// What is painted is as wide on all sides.
void DrawStretchedPaintedLines(CRenderContext& page) {
    // Doubles what lies across and halves what lies down. The first box thus appears from 30'000
    // to 170'000 across and from 25'000 to 75'000 down. The second has coordinates far below the
    // paper, 250'000 to 340'000, but comes out at 125'000 to 170'000.
    const CTransformSession stretched(&page, T2DLtScale(2, 0.5));
    {
        const CPenSession pen(&page, CFillSolid::GetStockBlack(), MakeInkStroke(20'000).get());
        page.Rectangle(CRect(15'000, 50'000, 85'000, 150'000));
    }
    // The earlier pen ends with its braces, so each of the two boxes is drawn with one kind of
    // painted line: ink above, a swelling line below. Both kinds must keep their width under the
    // uneven scale.
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), MakeSwellingLine(24'000).get());
    page.PolyLine(T2DArrayPoint(CRect(15'000, 250'000, 85'000, 340'000), true));
}

void DrawLettersWithAVeiledLine(CRenderContext& page) {
    const CFontSession  font(&page, MakeFont(u"Liberation Sans", 120'000, true));
    const CBrushSession brush(&page, gold);
    // The veil belongs to the pen alone, and the letters are opaque gold. Where the line runs over
    // a letter gold shows through it, and outside the letter the paper does, so letters and line
    // cannot be flattened as if they were one thing.
    const CPenSession   pen(&page, blue, 8000.0, BYTE(100));
    page.TextOutW(CPoint(20'000, 150'000), u"Oh");
}

void DrawLettersWhoseVeiledLinesMeet(CRenderContext& page) {
    const CFontSession  font(&page, MakeFont(u"Liberation Sans", 36'000, true));
    const CBrushSession brush(&page, gold);
    // The line is 40'000 wide and the letters are only 36'000 high, so the lines of the two
    // letters lie over each other for a good part. They are translucent, which makes it visible
    // whether the overlap was painted once or twice.
    const CPenSession   pen(&page, blue, 40000.0, BYTE(129));
    page.TextOutW(CPoint(69'000, 76'000), u"AB");
}

// Each lies on the line of the one before, not on paper.
void DrawTranslucentLettersWithAWideLine(CRenderContext& page) {
    const CFillSolid green(RGB(20, 120, 60)), pink(RGB(214, 92, 130));
    CLineStyleSolid  line(40'000);
    // The whole 40'000 of the line lies outside the letters, which are 48'000 high. It therefore
    // covers much of the neighbours, and the order in which letters and lines are laid down shows.
    line.SetAlignOuter();
    // Only the brush gets this veil; the pink pen stays opaque. So a letter shows what was drawn
    // before it, the line of the letter to its left included.
    const CTransparencyFlat veil(BYTE(153));
    const CBrushSession     brush(&page, &green, &veil);
    const CPenSession       pen(&page, &pink, &line);
    const CGDIFont          font(u"Liberation Sans", 48'000);
    const CFontSession      letters(&page, font);
    page.TextOutW(CPoint(61'000, 100'000), u"ego");
}

void DrawOpenCurveUnderAWarp(CRenderContext& page) {
    const auto          mesh = MakeWarp(false);
    const CMeshSession  warped(&page, mesh.get());
    const CBrushSession brush(&page, gold);
    T2DCurve            cup;
    cup.StartCurve(middle.TopLeft());
    cup.AddLine(middle.CenterPoint());
    cup.AddLine({middle.right, middle.top});
    // The curve goes from the upper left corner to the centre and on to the upper right one, and
    // is never closed. Only with this flag does the brush have anything to fill here, and the road
    // must then close the shape for the fill without adding a line.
    page.SetFillUnclosedCurves(true);
    page.Curve(cup);
}

void DrawBlendingChain(CRenderContext& page) {
    CFillSolid ink(coral);
    // The mode sits on the fill of the pen, so it concerns the objects along the line and not the
    // gold inside. The star crosses itself, and objects 40'000 wide meet at its crossings and
    // tips.
    ink.SetBlendMode(Fill::Difference);
    const CBrushSession brush(&page, gold);
    const CPenSession   pen(&page, &ink, MakeLine("chain", 40'000).get());
    page.Polygon(Points(
        {{57'000, 77'000}, {78'000, 165'000}, {27'000, 107'800}, {87'000, 107'800}, {36'000, 165'000}}));
}

// The pen is none of its business.
void DrawBlendedPictureBesideAChain(CRenderContext& page) {
    CFillSolid ink(coral);
    ink.SetBlendMode(Fill::Darken);
    const CBrushSession brush(&page, &ink, nullptr);
    // A pen is set that DrawBitmap has no use for, with the same blend mode as the brush. A road
    // that looks at the pen to decide how to blend the picture would take a way here that the
    // picture does not call for.
    const CPenSession   pen(&page, &ink, MakeLine("chain", 5'000).get());
    // SetRCFlag returns the state the flag had before, which is given back once the picture is
    // drawn. With the flag on, the picture takes on the brush, which is how the blend mode reaches
    // it.
    const bool          recolours = page.SetRCFlag(RC_Flags::RecolourBitmaps, true);
    page.DrawBitmap(MakePicture("", 1).get(), middle);
    page.SetRCFlag(RC_Flags::RecolourBitmaps, recolours);
}

// Shared by the pages for spray, shapes and dots. The two ovals differ by only 10'000 in size
// while the line is 30'000 wide, so their strokes run over each other. Difference is a mode in
// which painting twice can undo what was painted once, so an overlap that is blended twice stands
// out.
void DrawBlendingRing(CRenderContext& page, const char* line) {
    CFillSolid ink(coral);
    ink.SetBlendMode(Fill::Difference);
    const CPenSession pen(&page, &ink, MakeLine(line, 30'000).get());
    page.PolyCurve(MakeRing(50'000, 40'000));
}

void DrawBlendingSprayOnARing(CRenderContext& page) { DrawBlendingRing(page, "spray"); }
void DrawBlendingShapesOnARing(CRenderContext& page) { DrawBlendingRing(page, "vector"); }

void DrawBlendingDotsThatOverlap(CRenderContext& page) { DrawBlendingRing(page, "dotted CAD"); }

// Where they meet, they are no darker and blend no second time.
void DrawPaintedPathsThatMeet(CRenderContext& page) {
    CFillSolid ink(coral);
    ink.SetBlendMode(Fill::Difference);
    const CFillSolid        sea(blue);
    const CTransparencyFlat half(128);
    const auto              nest = [](int left, int top) {
        T2DPolyPolygon boxes(T2DArrayPoint(CRect(left, top, left + 50'000, top + 70'000), true));
        boxes += T2DPolyPolygon(
                         T2DArrayPoint(CRect(left + 10'000, top + 10'000, left + 40'000, top + 60'000), true));
        return boxes;
    };
    int left = 10'000;
    // Three kinds of painted line stand side by side, 65'000 apart: the boxes begin at 10'000,
    // 75'000 and 140'000, and the last one ends at 190'000. A fourth kind would not fit on the
    // paper.
    for (const auto& line :
         {MakeLine("spray", 16'000), MakeLine("pressure", 16'000), MakeLine("rope", 16'000)}) {
        const CPenSession blending(&page, &ink, line.get());
        // The upper boxes are closed polygons in a blending line, the lower ones polylines in a
        // line at half strength. Either way the whole nest goes out in one call, and this is what
        // makes its strokes one painting, not two that are laid over each other.
        page.PolyPolygon(nest(left, 20'000));
        // This pen is pushed while the blending one is still in force, and the one pushed last is
        // the one that draws. Both end with the turn of the loop.
        const CPenSession glass(&page, CGDIPen(&sea, &half, line.get()));
        page.PolyPolyline(nest(left, 110'000));
        left += 65'000;
    }
}

void DrawBlendingShapesThatMeet(CRenderContext& page) {
    CFillSolid ink(coral);
    ink.SetBlendMode(Fill::Difference);
    int left = 20'000;
    for (const char* line : {"vector", "feather"}) {
        const CPenSession pen(&page, &ink, MakeLine(line, 16'000).get());
        // Nested 10'000 apart like the boxes of DrawPaintedPathsThatMeet, and with the same line
        // width of 16'000, so that neighbouring strokes overlap. The vector line is made of shapes
        // and the feathered one is soft, and movies have to gather each into one thing before they
        // blend it.
        T2DPolyPolygon    boxes(T2DArrayPoint(CRect(left, 20'000, left + 50'000, 90'000), true));
        boxes += T2DPolyPolygon(T2DArrayPoint(CRect(left + 10'000, 30'000, left + 40'000, 80'000), true));
        page.PolyPolygon(boxes);
        // The same boxes are moved in place, from 20'000 to 90'000 down to 110'000 to 180'000, and
        // drawn once more as polylines. Since the polygon has been drawn already, changing its
        // points does it no harm.
        for (CPoint& point : boxes.points)
            point.y += 90'000;
        page.PolyPolyline(boxes);
        left += 80'000;
    }
}

// The brush gives it nothing but its opacity.
void DrawTranslucentFrame(CRenderContext& page) {
    CFrameParams frame;
    frame.portal       = {30, 30, 60, 60};
    frame.logicalUnits = T2DLtScale(300);
    const CBrushSession brush(&page, CGDIBrush(coral, 150));
    // The flag is raised so that the coral of the brush would have its chance to tint the frame.
    // Only the opacity may come through, and the former state of the flag is put back afterwards.
    const bool          recolours = page.SetRCFlag(RC_Flags::RecolourBitmaps, true);
    page.DrawTiledFrame(MakePicture("", 1).get(), middle, {}, frame);
    page.SetRCFlag(RC_Flags::RecolourBitmaps, recolours);
}

// Its record must not get more pixels than can be read again.
void DrawSqueezedMoulding(CRenderContext& page) {
    // Maps x to x - 0.07y and each y to 80'000, so the whole border falls onto one level line. Its
    // corner (33'000, 38'000) lands at 30'340 and (109'000, 125'000) at 100'250. The width stays
    // about the same and the height is nothing, so a resolution reckoned from the height alone
    // would grow without bound.
    const CTransformSession squeezed(&page, T2DLtGeneral(1, -0.07, 0, 0, 0, 80'000));
    page.DrawTiledBorder(GetMoulding(), CRect(33'000, 38'000, 109'000, 125'000), Moulding::sides, 24'000,
                         nullptr, BorderFlags::AllSides);
}

// The spray has a colour of its own.
void DrawBlendingSprayWithoutAFill(CRenderContext& page) {
    const auto none = MakePtr<CFillNone>();
    // The fill of the pen is none at all and still carries a blend mode. Whoever skips a pen
    // because it has no fill loses the spray, and whoever takes only the colour from it loses the
    // mode.
    none->SetBlendMode(Fill::SoftLight); // which movies lack
    const CBrushSession brush(&page, coral);
    const CPenSession   pen(&page, CGDIPen(none.get(), nullptr, MakeLine("spray", 4'000).get()));
    page.Rectangle(middle);
}

// What is blended is seen over the veil, and through it.
void DrawBlendOverAVeil(CRenderContext& page) {
    FillBox(page, middle, blue);
    // The blue lies on the page before the group begins, while the veil and the light are drawn
    // within it. The light therefore has the half-covering gold directly beneath it and the blue
    // only through that gold.
    page.PushBlendBackground(CRect());
    {
        const CBrushSession veil(&page, CGDIBrush(gold, 128));
        page.Rectangle(middle);
    }
    CFillSolid light(coral);
    light.SetBlendMode(Fill::SoftLight); // which movies lack
    const CBrushSession brush(&page, &light, nullptr);
    page.Rectangle(middle);
    // Closes the group once both rectangles are in it. Popped any earlier, the light would blend
    // with the finished page instead of with the contents of the group.
    page.PopBlendBackground(false);
}

// None has an inner side.
void DrawBentBoxesWithoutHeight(CRenderContext& page) {
    for (const bool inner : {true, false}) {
        // Each box is 45'000 wide and has no height, so it is a line that is drawn there and back.
        // One stands at 77'000 and the other at 139'000, which leaves 17'000 between them for
        // lines that are 7'000 wide.
        const CRect box(CPoint(inner ? 77'000 : 139'000, 105'000), CSize(45'000, 0));
        // The warp gets 3'000 above and below the box. Made from the box itself, its source would
        // have no height either, and no position within it could be told from top to bottom.
        const auto  mesh =
            test::MakeWarp(CRect(box.left, box.top - 3'000, box.right, box.top + 3'000), 4, true, false);
        const CMeshSession bent(&page, mesh.get());
        const auto         line = MakeLine("", 7'000);
        // One box has its line inside and the other outside. A box without height encloses
        // nothing, so an inner line cut to its shape has no room at all, while an outer one has
        // both sides to itself.
        inner ? line->SetAlignInner() : line->SetAlignOuter();
        const CPenSession pen(&page, CFillSolid::GetStockBlack(), line.get());
        page.Rectangle(box);
    }
}

void DrawShapesWithoutHeight(CRenderContext& page) {
    // The left part of the sum is applied first: the scale takes each y to 0, and only then the
    // shift moves it to 100'000. In the other order the shift would be lost and both shapes would
    // lie on the upper edge of the paper.
    const CTransformSession flat(&page, T2DLtScale(1, 0) + T2DLtTranslate(0, 100'000));
    const CBrushSession     brush(&page, coral);
    const CPenSession       pen(&page, blue, 8'000.0);
    page.Rectangle(CRect(10'000, 10'000, 90'000, 90'000));
    // The shapes stand beside each other and not above each other, because without height only x
    // can keep them apart: one covers 10'000 to 90'000, the other 110'000 to 190'000.
    page.Ellipse(CRect(110'000, 10'000, 190'000, 90'000));
}

void DrawBentPictureWithoutHeight(CRenderContext& page) {
    // Flattens the page as DrawShapesWithoutHeight does, but with the warp pushed inside it. The
    // mesh still bends a box with a proper height, and it is its result that has none when it gets
    // to the page.
    const CTransformSession flat(&page, T2DLtScale(1, 0) + T2DLtTranslate(0, 100'100));
    const auto              mesh = MakeWarp(true);
    const CMeshSession      warped(&page, mesh.get());
    page.DrawBitmap(MakePtr<CLtBitmap>(CSize(8, 8), 24).get(), middle);
}

// The key is the one colour that the picture consists of, so the fill leaves out each of its
// pixels. The ellipse only gives the fill a shape of its own, which a road must not fill with the
// key colour.
void DrawKeyedPictureFill(CRenderContext& page) {
    const auto picture = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(coral);
    CFillBitmap fill;
    fill.SetBitmapForFill(picture);
    fill.SetControlsForNonTiling(middle);
    CTransparencyAttributes key;
    key.SetTransparencyColour(coral);
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.PushTransparencyAttributes(&key);
    page.Ellipse(middle);
    // The attributes are pushed by address and belong to this function, so they are popped before
    // it returns. DrawKeyedPictureFillInASpotColour relies on finding the page as it was.
    page.PopTransparencyAttributes();
}

void DrawKeyedPictureFillInASpotColour(CRenderContext& page) {
    const auto spot = sheet::MakeSpotColour();
    // Draws the page above once more, with each colour turned into a spot colour. The key is still
    // given as coral, so it has to be compared with the picture as it was before it was
    // recoloured.
    page.PushReColour(&spot);
    DrawKeyedPictureFill(page);
    page.PopReColour();
}

// Its stops are recoloured, also on the plate, and not the pixels between them.
void DrawBentGradientInASpotColour(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession bent(&page, mesh.get());
    const auto         spot = sheet::MakeSpotColour();
    page.PushReColour(&spot);
    CFillLinear fill;
    fill.Clear();
    // The stops lie far apart, from a dark olive to a light yellow. Recolouring these two and
    // blending between the results is not the same as recolouring the blend pixel by pixel, and
    // the distance makes that visible.
    fill.Add(CRGBColour(RGB(86, 87, 46)), 0);
    fill.Add(CRGBColour(RGB(229, 232, 148)), 10000);
    fill.SetDefaultControls(middle);
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(middle);
    page.PopReColour();
}

void DrawBrightenedGradientInASpotColour(CRenderContext& page) {
    const auto spot = sheet::MakeSpotColour();
    page.PushReColour(&spot);
    CFillLinear fill;
    fill.SetDefaultControls(middle);
    const CColourAttributes brighter(60, 0);
    // The brightness belongs to this fill and is not pushed onto the page, so it meets the spot
    // colour from another side than in DrawBrightGradient. The stops are the ones a new linear
    // fill has.
    fill.SetColourAttributes(&brighter);
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(middle);
    page.PopReColour();
}

void DrawSkewedRadialFill(CRenderContext& page) {
    CFillRadial fill;
    fill.SetDefaultControls(middle);
    // The shear moves each point by 0.7 of its y, and the shift takes back 70'000, so the middle
    // of the page stays where it is. At the upper edge, y = 40'000, the box moves 42'000 to the
    // left and begins at -2'000; at the lower edge it ends at 202'000. Both corners thus stick out
    // of the paper a little.
    const CTransformSession skewed(&page, T2DLtShearX(0.7) + T2DLtTranslate(-70'000, 0));
    const CBrushSession     brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(middle);
}

// With their handles in one place, and one that repeats more finely than bands can show. They stand upright,
// mirrored and turned.
void DrawGradientsWithoutLength(CRenderContext& page) {
    const auto repeating = MakePtr<CFillLinear>(), fine = MakePtr<CFillLinear>();
    repeating->SetRepeat(true);
    fine->SetRepeat(true);
    const CPtr<CFillGradient> fills[] = {MakePtr<CFillLinear>(),
                                         repeating,
                                         fine,
                                         MakePtr<CFillConical>(),
                                         MakePtr<CFillRadial>(),
                                         MakePtr<CFillSquare>(),
                                         MakePtr<CFillThreeColour>(),
                                         MakePtr<CFillFourColour>()};
    const T2DLtGeneral        turns[] = {{}, T2DLtScale(-1, 1), T2DLtRotate(9000), T2DLtRotate(3000)};
    FillBox(page, Page::paper, gold);
    // The kinds of gradient go across and the four turns go down, in cells of 25'000 by 50'000.
    // The box is 16'000 by 20'000, and turned by 30 degrees it takes some 23'900 across, which
    // still fits a cell.
    for (int row = 0; row < int(std::size(turns)); ++row)
        for (int column = 0; column < int(std::size(fills)); ++column) {
            const CTransformSession place(
                &page, turns[row] + T2DLtTranslate(12'500 + 25'000 * column, 25'000 + 50'000 * row));
            CFillGradient& fill = *fills[column];
            // The first stop of each fill becomes a spot colour, so plates and inks have something
            // to separate. This counts on a new gradient having at least one stop.
            fill.GetColourIntPairs().front().SetColour(MakeSpotColour());
            const CPoint handle(3'000, 2'000);
            // All handles coincide, except that one fill gets two that are 4 across and 3 down
            // apart. These are 5 units, or 0.005 of a point, for each repeat, far less than a
            // pixel. Four handles are given throughout, though linear fills are content with two,
            // so that one line serves for the different kinds.
            fill.SetControls(
                Points({handle, &fill == fine.get() ? CPoint(3'004, 2'003) : handle, handle, handle}));
            const CBrushSession brush(&page, &fill, nullptr);
            page.Rectangle(CRect(-8'000, -10'000, 8'000, 10'000));
        }
    // The radial and the square fill got their coinciding handles in the loop above, so this blend
    // has to come after it. It is drawn as a strip along the upper edge, above the first row of
    // boxes, which begins at 15'000.
    const CFillTween    blend(MakePtr<TCInterpolater>(0, 0.5, 1).get(), fills[4].get(), fills[5].get());
    const CBrushSession brush(&page, &blend, nullptr); // between two that leave nothing
    page.Rectangle(CRect(0, 0, 200'000, 10'000));
}

// The warp bends them with the shape: turned, mirrored and skewed is only what it leaves.
void DrawBentGradientsWithoutLength(CRenderContext& page) {
    const CPtr<CFillGradient> fills[] = {MakePtr<CFillLinear>(), MakePtr<CFillConical>()};
    const T2DLtGeneral        turns[] = {{}, T2DLtScale(-1, 1), T2DLtRotate(9000), T2DLtShearX(0.5)};
    for (int row = 0; row < int(std::size(turns)); ++row)
        for (int column = 0; column < int(std::size(fills)); ++column) {
            const CTransformSession place(
                &page, turns[row] + T2DLtTranslate(50'000 + 100'000 * column, 25'000 + 50'000 * row));
            const CRect box(-20'000, -20'000, 20'000, 20'000);
            const auto  mesh = MakeWarp(true);
            // MakeWarp has set middle as the source, but here the shape lies round the origin of
            // its cell. The mesh is pushed inside the transform, so its box is given in the same
            // local units as the shape.
            mesh->SetSrcBBox(box);
            const CMeshSession bent(&page, mesh.get());
            const CPoint       handle(8'000, 6'000);
            fills[column]->SetControls(Points({handle, handle}));
            const CBrushSession brush(&page, fills[column].get(), nullptr);
            page.Rectangle(box);
        }
}

// Which leaves them no shape, as fills and as fades
void DrawGradientsWithHandlesInLine(CRenderContext& page) {
    const CPtr<CFill> fills[] = {MakePtr<CFillEllipse>(), MakePtr<CFillSquare>(), MakePtr<CFillThreeColour>(),
                                 MakePtr<CTransparencyEllipse>(), MakePtr<CTransparencySquare>()};
    const T2DLtGeneral turns[] = {
        {}, T2DLtScale(-1, 1), T2DLtRotate(2500), T2DLtScale(1, 0.6) + T2DLtRotate(2500)};
    const CFillSolid ink(blue);
    FillBox(page, Page::paper, gold);
    for (int row = 0; row < int(std::size(turns)); ++row)
        for (int column = 0; column < int(std::size(fills)); ++column) {
            const CTransformSession place(
                &page, turns[row] + T2DLtTranslate(20'000 + 40'000 * column, 25'000 + 50'000 * row));
            CFill& fill = *fills[column];
            // The third handle lies exactly halfway between the first two, so all three are on one
            // line. The area they span is 6'000 * 1'000 - 2'000 * 3'000 = 0, and the matrix that
            // would map the gradient onto them cannot be inverted.
            fill.SetControls(Points({{0, 0}, {6'000, 2'000}, {3'000, 1'000}}));
            // The table holds colours and fades side by side. A fade is no paint by itself, so it
            // is laid over the blue ink, while a colour gradient is the paint and needs no fade.
            const CBrushSession brush(&page, fill.IsTransparency() ? CGDIBrush(&ink, &fill)
                                                                   : CGDIBrush(&fill, nullptr));
            page.Rectangle(CRect(-12'000, -12'000, 12'000, 12'000));
        }
}

void DrawLineUnderTwoWarps(CRenderContext& page) {
    const auto outer = MakeWarp(false), inner = MakeWarp(false);
    outer->SetWarpLine(true);
    inner->SetWarpLine(false);
    // Two meshes that disagree about lines: the outer one bends them, the inner one only moves the
    // shape. The translucent pen shows where the line folds over itself. The second session ends
    // before the first, as C++ destroys locals in reverse, so the meshes come off in the right
    // order.
    const CMeshSession first(&page, outer.get()), second(&page, inner.get());
    const CPenSession  pen(&page, blue, 20'000.0, BYTE(200));
    page.Rectangle(middle);
}

void DrawTranslucentDots(CRenderContext& page) {
    const auto line = MakePtr<CLineStyleCAD>();
    line->AddDash(2);
    line->AddSpace(1);
    line->AddDot();
    line->AddSpace(1);
    line->SetWidth(40'000);
    const CFillSolid  ink(blue, {}, 120);
    const CPenSession pen(&page, &ink, line.get());
    page.Rectangle(middle);
}

// The inner one moves the shape, and the outer one bends its fill as well.
void DrawGradientUnderUnlikeWarps(CRenderContext& page) {
    const auto outer = MakeWarp(true), inner = MakeWarp(false);
    // Both sources are widened from middle to the whole paper because the box below starts at y =
    // 10'000, above the upper edge of middle at 40'000. The gradient keeps its handles at middle
    // and so does not fit the box.
    inner->SetSrcBBox(Page::paper);
    outer->SetSrcBBox(Page::paper);
    CFillRadial fill;
    fill.SetDefaultControls(middle);
    const CMeshSession  first(&page, outer.get()), second(&page, inner.get());
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(CRect(40'000, 10'000, 160'000, 90'000));
}

// The inner one bends the fill, and the outer one moves the shape out of it.
void DrawBlendThatAWarpLeavesBehind(CRenderContext& page) {
    const auto  outer = MakeWarp(false), inner = MakeWarp(true);
    const CRect box(80'000, 30'000, 180'000, 80'000);
    outer->SetSrcBBox(Page::paper);
    // The inner warp is as large as the shape itself and bends its fill with it. The outer one
    // covers the paper and moves only the outline, so that parts of the shape come to lie where
    // the bent fill has nothing.
    inner->SetSrcBBox(box);
    CFillLinear ends;
    ends.SetDefaultControls(box);
    const CFillSolid    colour(RGB(20, 140, 90));
    const auto          half = MakePtr<TCInterpolater>(0, 0.5, 1);
    // Halfway between a gradient and a plain colour, so the two ends are of different kinds. The
    // result is still a gradient, from mixtures of its stops with the green, and cannot be treated
    // as a solid colour.
    const CFillTween    fill(half.get(), &ends, &colour);
    const CMeshSession  first(&page, outer.get()), second(&page, inner.get());
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(box);
}

void DrawBorderUnderAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(false);
    const CMeshSession warped(&page, mesh.get());
    page.DrawTiledBorder(GetMoulding(), middle, Moulding::sides, 14'400, nullptr, BorderFlags::AllSides);
}

void DrawBorderThatShrinksUnderAWarp(CRenderContext& page) {
    const auto              mesh = MakeWarp(false);
    const CMeshSession      warped(&page, mesh.get());
    // Takes the border from 40'000 to 160'000 down to 46'000 to 94'000. The warp was pushed
    // before, in units of the page, so the flattened border lies well inside its source box.
    const CTransformSession flat(&page, T2DLtScale(1, 0.4) + T2DLtTranslate(0, 30'000));
    TovixMetaFileRC         recorder;
    // The resolution is set before anything is drawn into the recorder. The border is recorded at
    // its full height and shrinks only when it is played, under the transform and the warp.
    recorder.SetDPI(300);
    recorder.DrawTiledBorder(GetMoulding(), middle, Moulding::sides, 14'400, nullptr, BorderFlags::AllSides);
    recorder.DetachMetaFile()->Play(&page, middle);
}

void DrawInksUpsideDownInAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    // The rectangle has its top at 150'000 and its bottom at 50'000, so its height is negative and
    // the picture stands on its head. A box that is put in order on the way would turn it back.
    page.DrawBitmap(MakePicture("inks").get(), CRect(45'000, 150'000, 155'000, 50'000));
}

// What has the colour is left out, the right way round and mirrored.
void DrawKeyedPicturesInAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    FillBox(page, middle, gold);
    // The second box has its left at 155'000 and its right at 105'000, which mirrors the picture.
    // The gold beneath shows wherever a pixel is left out, so a key that is applied to the wrong
    // side, or too late, can be seen.
    for (const CRect box : {CRect(45'000, 50'000, 95'000, 150'000), CRect(155'000, 50'000, 105'000, 150'000)})
        page.DrawBitmap(MakePicture("colour key").get(), box);
}

void DrawRope(CRenderContext& page) {
    const CFillSolid  green(RGB(60, 160, 90));
    const CPenSession pen(&page, &green, MakeLine("rope", 24'000).get());
    page.Rectangle(middle);
}

void DrawRecolouredByASwatch(CRenderContext& page) {
    // The swatch refers to the spot colour by address and not by value. GetSpotColour must
    // therefore give something that outlives this page, and a road has to look through the swatch
    // to find the ink.
    const PaletteColour swatch(&GetSpotColour());
    page.PushReColour(&swatch);
    FillBox(page, middle, coral);
    page.PopReColour();
}

// On the inner side of a shape that is narrower than they are, and on the outer one of its notch
void DrawLinesOnOneSide(CRenderContext& page) {
    // A box with a notch that is 30'000 wide at the top and narrows down to a point. A line of
    // 25'000 on the outer side comes from both flanks of the notch and has no room for both. The
    // last corner repeats the first and so closes the path.
    T2DArrayPoint notched;
    for (const CPoint corner :
         {CPoint(30'000, 60'000), CPoint(85'000, 60'000), CPoint(100'000, 120'000), CPoint(115'000, 60'000),
          CPoint(170'000, 60'000), CPoint(170'000, 140'000), CPoint(30'000, 140'000), CPoint(30'000, 60'000)})
        notched.push_back(corner);
    CLineStyleSolid line(25'000);
    line.SetAlignOuter();
    {
        const CPenSession outside(&page, CFillSolid::GetStockBlack(), &line);
        page.Polygon(notched);
    }
    // The style is one object that both pens refer to, so the first pen ends with its braces
    // before the style is changed. The box below is 15'000 high and the inner line is 25'000 wide,
    // so it would reach out on the other side if it were not cut.
    line.SetAlignInner();
    const CPenSession inside(&page, CFillSolid::GetStockBlack(), &line);
    page.Rectangle(CRect(50'000, 150'000, 150'000, 165'000));
}

// Its dots are cut to the outer side.
void DrawDotsOnOneSideUnderAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(false);
    const CMeshSession warped(&page, mesh.get());
    const auto         dots = MakeLine("dotted CAD", 30'000);
    dots->SetAlignOuter();
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), dots.get());
    page.Rectangle(CRect(70'000, 70'000, 130'000, 130'000));
}

// Its hole is the edge's, whatever the fill mode.
void DrawRingWithAnEdgeUnderAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(false);
    const CMeshSession warped(&page, mesh.get());
    // The ring is filled in WINDING mode with both ovals going the same way, which by itself
    // leaves no hole. What is open in the middle comes from the edge, and the warp must not lose
    // it.
    DrawRingWithAnEdge(page);
}

// With its arrow where the curve ends
void DrawArrowOfAShapeWithAnEdge(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    const auto         line = MakePtr<CLineStyleSolid>(6000);
    line->SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    const auto          ink = MakeInkStroke(8'000);
    const CPenSession   pen(&page, CGDIPen(CFillSolid::GetStockBlack(), nullptr, line.get()));
    const CEdgeSession  rough(&page, nullptr, ink.get());
    const CBrushSession brush(&page, coral);
    T2DCurve            wave;
    wave.StartCurve(CPoint(50'000, 98'000));
    wave.AddCubic({86'000, -13'000}, {104'000, 172'000}, {140'000, 61'000});
    // The brush closes the open curve from its end back to its start, but the line does not. The
    // arrow therefore belongs at (140'000, 61'000), where the curve stops, and not on the closing
    // side. The flag is taken back once the curve is drawn.
    page.SetFillUnclosedCurves(true);
    page.Curve(wave);
    page.SetFillUnclosedCurves(false);
}

// Its stops take the colour, not each pixel, on plates too.
void DrawBentGradientInAnotherColour(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    const CRGBColour   teal(RGB(6, 184, 137));
    page.PushReColour(&teal);
    CFillConical fill;
    fill.Clear();
    fill.Add(CRGBColour(RGB(211, 169, 235)), 0);
    fill.Add(CRGBColour(RGB(129, 69, 31)), GradientEnd);
    fill.SetDefaultControls(middle);
    const CBrushSession brush(&page, &fill, nullptr);
    page.Rectangle(middle);
    page.PopReColour();
}

// Only pictures are as translucent as the colour.
void DrawBentGradientInATranslucentColour(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    CRGBColour         veil(coral);
    // Alpha 128 must make no difference here, as the gradient is no picture. The danger lies in
    // the warp: a road that turns the bent gradient into a picture on the way would make it
    // translucent as in DrawPictureInATranslucentColour.
    veil.SetAlpha(128);
    page.PushReColour(&veil);
    CFillConical fill;
    fill.SetDefaultControls(middle);
    const CBrushSession brush(&page, &fill, nullptr);
    page.Rectangle(middle);
    page.PopReColour();
}

// Its stops pass the profile, and not what lies between them.
void DrawBentGradientInLightColours(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    CFillLinear        fill;
    fill.Clear();
    fill.Add(CRGBColour(RGB(170, 180, 210)), 0);
    // A stop in the middle makes two ramps with different slopes. A road that takes only the ends,
    // or converts a finely divided ramp colour by colour, comes out different between the stops.
    fill.Add(CRGBColour(RGB(40, 160, 230)), GradientEnd / 2);
    fill.Add(CRGBColour(RGB(140, 180, 100)), GradientEnd);
    fill.SetDefaultControls(middle);
    const CBrushSession brush(&page, &fill, nullptr);
    page.Rectangle(middle);
}

void DrawClipArtInAWideBox(CRenderContext& page) {
    page.SetPicMode(RC_PicMode::Whole);
    // The box is 500'000 wide on a paper of 200'000, so 320'000 of it lie off the page on the
    // right. It is also more than seven times as wide as it is high, which the proportions of the
    // file have to survive.
    page.PlayMetaFile(MakeClipArt().get(), CRect(20'000, 60'000, 520'000, 130'000));
}

// Its colours are in the document's working space, too.
void DrawClipArtUnderASoftLight(CRenderContext& page) {
    page.SetPicMode(RC_PicMode::Whole);
    page.PlayMetaFile(MakeClipArt().get(), CRect(75'000, 56'000, 170'000, 138'000));
    CFillSolid light(CRGBColour(RGB(219, 150, 37)));
    light.SetBlendMode(Fill::SoftLight);
    const CBrushSession brush(&page, &light, nullptr);
    // The light is drawn after the clip art and covers it from 75'000 to 143'000 across and from
    // 58'000 to 138'000 down. The rest of the light lies on bare paper, so one box blends with
    // both.
    page.Rectangle(CRect(44'000, 58'000, 143'000, 155'000));
}

// The outer warp moves the shape out of the gradient, which the inner one has bent.
void DrawMeshGradientInTwoWarps(CRenderContext& page) {
    const auto         outer = test::MakeWarp(CRect(-15'000, -15'000, 215'000, 215'000), 4, false, false);
    const CMeshSession moved(&page, outer.get());
    // The source of the inner warp is the box that is drawn with 15'000 added on each side, just
    // as the outer one takes in the paper and 15'000 round it. The inner warp is pushed last and
    // so is the first to act on the shape.
    const auto         inner = test::MakeWarp(CRect(21'000, 56'000, 118'000, 172'000), 6, true, false);
    const CMeshSession bent(&page, inner.get());
    const CRect        box(36'000, 71'000, 103'000, 157'000);
    const auto         fill = MakeMeshFill(
                box, {0xc9ae24, 0x519899, 0xdcf8a4, 0xa38641, 0xfa9618, 0x898db0, 0x6f7866, 0x4e250c, 0xc42265});
    const CBrushSession brush(&page, fill.get(), nullptr);
    page.Rectangle(box);
}

// The fill is flattened with what lies beneath, and with its line.
void DrawFeatherRoundASoftLight(CRenderContext& page) {
    CFillSolid light(CRGBColour(RGB(204, 54, 32)));
    light.SetBlendMode(Fill::SoftLight);
    const CBrushSession brush(&page, &light, nullptr);
    const CFillSolid    ink(CRGBColour(RGB(43, 195, 233)));
    const auto          line = MakeLine("feather", 3000);
    const CPenSession   pen(&page, &ink, line.get());
    page.Rectangle(CRect(83'000, 46'000, 177'000, 125'000));
    const CFontSession font(&page, sheet::MakeFont(u"Liberation Sans", 47'400, true));
    // The brush and the feathered pen are still in force, so the word is drawn with the same soft
    // light and the same line as the box. Letters and box may be flattened in different ways but
    // must look alike.
    page.TextOutW(CPoint(20'000, 171'300), u"Agora");
}

// A font cannot be slanted.
void DrawTurnedTextThatIsStretched(CRenderContext& page) {
    // Stretches by 1.3 across and by 0.6 down round the point (76'000, 116'000), which stays in
    // place because 22'800 / 0.3 and 46'400 / 0.4 give just that.
    const CTransformSession stretched(&page, T2DLtGeneral(1.3, 0, -22'800, 0, 0.6, 46'400));
    const CBrushSession     brush(&page, RGB(71, 126, 240));
    const auto              turned = MakePtr<CGDIFont>(sheet::MakeFont(u"Liberation Sans", 56'400, true));
    // These fields count in tenths of a degree, so the text rises by 25 degrees. An uneven stretch
    // of turned letters slants them, which no font record can say. They need a matrix or outlines.
    // The font is copied first, so that only the copy is turned.
    turned->lfEscapement = turned->lfOrientation = 250;
    const CFontSession font(&page, turned.get());
    page.TextOutW(CPoint(29'000, 134'800), u"Ago");
}

// A corner of the letter is about as sharp as corners may be that are pointed.
void DrawLetterInAWideBrush(CRenderContext& page) {
    const CBrushSession brush(&page, RGB(55, 8, 125));
    const auto          line = MakeLine("vector", 40'000);
    const CFillSolid    ink(CRGBColour(RGB(121, 94, 71)));
    const CPenSession   pen(&page, &ink, line.get());
    const CFontSession  font(&page, sheet::MakeFont(u"Liberation Sans", 52'200, true));
    page.TextOutW(CPoint(57'000, 79'900), u"g");
}

// The path has as many points as each output asks for.
void DrawDashedRing(CRenderContext& page) {
    const auto        dashes = MakeLine("dashed", 30'000);
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), dashes.get());
    page.Ellipse(CRect(30'000, 40'000, 170'000, 150'000));
}

// Round caps alone are no line; but one of a single unit is a dot.
void DrawLinesWithoutLength(CRenderContext& page) {
    const auto line = MakeLine("", 20'000);
    line->SetLineCap(CLineStyle::Round);
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), line.get());
    T2DPolyCurve      both;
    for (const CPoint start : {CPoint(40'000, 40'000), {100'000, 40'000}}) {
        T2DCurve curve;
        curve.StartCurve(start);
        // The comparison gives 1 for the left start and 0 for the right one, so the left line is a
        // single unit long and the right one has no length. With round caps the left one must be
        // seen as a dot and the right one not at all.
        curve.AddLine(start + CSize(start.x == 40'000, 0));
        page.Curve(curve);
        // The same curve is moved down for each way of drawing: at 40'000 it goes out as a curve,
        // at 100'000 as a polyline, and at 160'000 both are gathered into one poly-curve. So a dot
        // that is missing in one row tells which call lost it.
        curve.points[0].y = curve.points[1].y = 100'000;
        page.PolyLine(curve);
        curve.points[0].y = curve.points[1].y = 160'000;
        both.Add(curve);
    }
    page.PolyCurve(both);
}

void DrawChainUnderAWarp(CRenderContext& page) {
    const auto         mesh = test::MakeWarp(CRect(-15'000, -15'000, 215'000, 215'000), 3, true, false);
    // The source takes in the paper and 15'000 round it, so the whole star lies inside the mesh,
    // even with objects 30'000 wide on its line. The sides of the star cross, and each crossing is
    // bent at a different place of the warp.
    const CMeshSession warped(&page, mesh.get());
    const auto         chain = MakeLine("chain", 30'000);
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), chain.get());
    page.Polygon(Points(
        {{104'000, 22'000}, {142'000, 142'000}, {24'000, 66'500}, {174'000, 66'500}, {56'000, 142'000}}));
}

// So wide that a printer takes it for none
void DrawInAClipBesideThePage(CRenderContext& page) {
    // The clip starts at 700'000, more than three times the width of the paper, so nothing may
    // appear. It is given in the units behind the view, hence the transform. The fill below runs
    // across the page as well, from 50'000 on, and would show at once if the clip were dropped for
    // being too wide.
    const CClip beside(page.GetViewTransform().ApplyToMaxRect(CRect(700'000, 0, 3'000'000, 200'000)));
    page.PushClip(&beside);
    FillBox(page, CRect(50'000, 50'000, 3'000'000, 150'000), coral);
    page.PopClip();
}

void DrawPictureInATranslucentColour(CRenderContext& page) {
    // The blue is laid down before the recolouring is pushed and keeps its own colour. It is there
    // so that the picture, in coral at about half strength, has something to let through.
    FillBox(page, Page::paper, blue);
    CRGBColour veil(coral);
    veil.SetAlpha(128);
    page.PushReColour(&veil);
    page.DrawBitmap(MakePicture("grey").get(), middle);
    page.PopReColour();
}

// All but three show that bare paper is white.
void DrawEveryBlendModeOnPaper(CRenderContext& page) {
    // Five modes to a row in cells of 40'000. Mode 7, for instance, stands in column 2 of row 1,
    // at (85'000, 45'000). There is room for 25; a mode numbered 25 would start at 205'000, below
    // the paper, and would be compared with nothing.
    for (int mode = 0; mode < Fill::BlendModeCount; ++mode) {
        CFillSolid fill(RGB(60, 120, 200));
        fill.SetBlendMode(Fill::BlendMode(mode));
        const CBrushSession brush(&page, &fill, nullptr);
        page.Rectangle(
            CRect(CPoint(5000 + 40'000 * (mode % 5), 5000 + 40'000 * (mode / 5)), CSize(30'000, 30'000)));
    }
}

// Only what lies in a blend background gets a hole.
void DrawErased(CRenderContext& page) {
    CFillSolid eraser;
    eraser.SetBlendMode(Fill::Erase);
    // Draws a box and then rubs an ellipse and a rectangle out of it. It is called once on the
    // page itself and once inside a blend background, so the two halves differ in nothing but
    // colour, place and group.
    const auto draw = [&](int top, COLORREF colour) {
        FillBox(page, CRect(20'000, top, 180'000, top + 70'000), colour);
        const CBrushSession erasing(&page, &eraser, nullptr);
        page.Ellipse(CRect(30'000, top + 10'000, 80'000, top + 60'000));
        page.Rectangle(CRect(120'000, top + 10'000, 170'000, top + 60'000));
    };
    // A yellow band runs beneath both halves. The ellipse goes from 30'000 to 80'000 and so lies
    // across the band's left edge at 60'000, and the rectangle lies across the right one. A hole
    // thus shows yellow on one side and paper on the other.
    FillBox(page, CRect(60'000, 0, 140'000, 200'000), RGB(250, 220, 60));
    draw(20'000, blue);
    page.PushBlendBackground({});
    draw(110'000, coral);
    page.PopBlendBackground(false);
}

void DrawErasedInsideATranslucentLine(CRenderContext& page) {
    // The yellow box overlaps the erased one from 60'000 to 110'000 each way. So the translucent
    // line runs partly over yellow and partly over paper, and it shows whether the eraser inside
    // it took something away.
    FillBox(page, CRect(20'000, 20'000, 110'000, 110'000), RGB(250, 220, 60));
    CFillSolid eraser;
    eraser.SetBlendMode(Fill::Erase);
    const CFillSolid        ink(coral);
    const CTransparencyFlat half(128);
    const auto              line = MakeLine("", 20'000);
    const CGDIPen           pen(&ink, &half, line.get());
    const auto              mesh = MakeWarp(true);
    const CMeshSession      warped(&page, mesh.get());
    const CBrushSession     erasing(&page, &eraser, nullptr);
    const CPenSession       around(&page, pen);
    page.Rectangle(CRect(60'000, 60'000, 150'000, 150'000));
}

void DrawLineUnderATranslucentFill(CRenderContext& page) {
    CFillSolid ink(gold);
    ink.SetBlendMode(Fill::ColorDodge);
    const auto line = MakeLine("", 10'000);
    // The line goes down first and the fill over it. The fill is translucent, so the inner half of
    // the line, 5'000 wide, shines through it and has to be blended with the paper before the fill
    // arrives.
    line->SetDrawnBeforeFill(true);
    const CPenSession   pen(&page, &ink, line.get());
    const CBrushSession brush(&page, CGDIBrush(blue, 90));
    page.Rectangle(middle);
}

void DrawLineUnderAFillWithAnEdge(CRenderContext& page) {
    CFillSolid ink(gold);
    ink.SetBlendMode(Fill::ColorDodge);
    const auto line = MakeLine("", 10'000);
    line->SetDrawnBeforeFill(true);
    const auto          rim = MakeInkStroke(16'000);
    const CPenSession   pen(&page, &ink, line.get());
    const CBrushSession brush(&page, blue);
    // The edge concerns the fill, which comes second, and not the line, which comes first. A road
    // that makes one picture of a shape with an edge has to keep the blending line out of it and
    // beneath it.
    const CEdgeSession  rough(&page, nullptr, rim.get());
    page.Rectangle(middle);
}

void DrawErasingLineUnderABentWave(CRenderContext& page) {
    CFillSolid ink(gold);
    ink.SetBlendMode(Fill::Erase);
    const auto line = MakeLine("", 6'000);
    // Drawn after the fill, an erasing line could take away from the wave. Drawn before it, it has
    // nothing of the fill beneath it, and the translucent blue has to remain whole up to its
    // outline.
    line->SetDrawnBeforeFill(true);
    const auto          mesh = MakeWarp(true);
    const CMeshSession  warped(&page, mesh.get());
    const CPenSession   pen(&page, &ink, line.get());
    const CBrushSession brush(&page, CGDIBrush(blue, 90));
    T2DCurve            wave;
    wave.StartCurve({40'000, 120'000});
    wave.AddCubic({90'000, -20'000}, {110'000, 220'000}, {160'000, 80'000});
    // The flag is needed because the wave is open and would otherwise not be filled. Its former
    // state is kept and put back, so the page is left as it was found.
    const bool before = page.SetFillUnclosedCurves(true);
    page.Curve(wave);
    page.SetFillUnclosedCurves(before);
}

void DrawBlendedMoulding(CRenderContext& page) {
    // A brush without any paint, which lends the border nothing but its blend mode. A road that
    // sees no fill and therefore drops the brush would draw the moulding plainly.
    CFillNone none;
    none.SetBlendMode(Fill::HardLight);
    const CBrushSession brush(&page, &none, nullptr);
    page.DrawTiledBorder(GetMoulding(), middle, Moulding::sides, 24'000, nullptr, 15);
}

void DrawPicturesInTheColoursOfBrushes(CRenderContext& page) {
    const auto picture = MakePicture("grey");
    const auto linear  = CGDIBrush::CreateLinearFillBrush(middle, coral, blue);
    // The flag stays up for three pictures: one in a plain colour, one in a gradient, and one in
    // the same gradient under a warp. It is taken down only after the last, as the picture would
    // otherwise keep its own greys.
    page.SetRCFlag(RC_Flags::RecolourBitmaps, true);
    {
        const CBrushSession plain(&page, coral);
        page.DrawBitmap(picture.get(), CRect(10'000, 10'000, 90'000, 90'000));
    }
    const CBrushSession brush(&page, *linear);
    // The gradient has its handles at middle, while this picture goes on to 190'000 across and
    // starts above it. The colour of a pixel thus depends on its place on the page and not on its
    // place in the picture.
    page.DrawBitmap(picture.get(), CRect(100'000, 10'000, 190'000, 90'000));
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    page.DrawBitmap(picture.get(), CRect(50'000, 100'000, 150'000, 160'000));
    page.SetRCFlag(RC_Flags::RecolourBitmaps, false);
}

// Its pixels are coarser than the texture.
void DrawCoarsePictureOnTexturedPaper(CRenderContext& page) {
    const auto paper = MakePtr<CFillBitmap>();
    paper->SetBitmapForFill(MakePicture(""));
    paper->SetControlsForNonTiling({20'000, 180'000, 20'000, 180'000});
    page.PushPaperTexture(paper.get(), 255);
    // The picture is 2'000'000 units wide and centred across, so the page sees a tenth of its
    // width and only about a fiftieth of its height. Its pixels cover large areas, and the paper
    // must still show its finer grain within each of them.
    page.DrawBitmap(MakePicture("").get(), CRect(-900'000, 30'000, 1'100'000, 8'000'000));
    page.PopPaperTexture();
}

// Its colours reach full light between two stops.
void DrawBrightGradient(CRenderContext& page) {
    const CColourAttributes brighter(90, 0);
    page.PushColourAttributes(&brighter);
    CFillConical fill;
    fill.Clear();
    fill.Add(CRGBColour(RGB(20, 190, 90)), 0);
    // Red rises from 20 to 240 while green falls from 190 to 20. When each is brightened, a
    // channel can hit its ceiling somewhere between the stops, and from there on it stays level.
    // Brightening only the two stops and blending between them would miss this bend.
    fill.Add(CRGBColour(RGB(240, 20, 200)), GradientEnd);
    fill.SetDefaultControls(middle);
    const CBrushSession brush(&page, &fill, nullptr);
    page.Rectangle(middle);
    page.PopColourAttributes();
}

void DrawGradientWithABrightnessOfItsOwn(CRenderContext& page) {
    const auto              brush = CGDIBrush::CreateLinearFillBrush(middle, coral, blue);
    // The brush hands out its fill, and the attributes are set on a clone of it. The fill in the
    // brush stays as it was made.
    const auto              fill  = brush->GetFill()->Clone();
    const CColourAttributes brighter(30, 20);
    fill->SetColourAttributes(&brighter);
    const CBrushSession session(&page, fill.get(), nullptr);
    page.Rectangle(middle);
}

// Neither of the two ends with it.
void DrawBlendWithASpotColour(CRenderContext& page) {
    CFillSquare first;
    first.SetDefaultControls(middle);
    CFillRadial second;
    second.Clear();
    second.Add(MakeSpotColour(), 0);
    second.Add(CRGBColour(gold), GradientEnd);
    second.SetDefaultControls(middle);
    // The spot colour is only the first stop of the second gradient, and the blend stands halfway
    // between the two. So its stops are mixtures of an ink with other colours, and the ink must be
    // found although neither end shows it alone.
    const auto          halfWay = MakePtr<TCInterpolater>(0, 0.5, 1);
    const auto          blend   = MakePtr<CFillTween>(halfWay.get(), &first, &second);
    const CBrushSession brush(&page, blend.get(), nullptr);
    page.Rectangle(middle);
}

void DrawMeshWithASpotColour(CRenderContext& page) {
    CFillBitmapMesh net;
    net.Create(2, 2);
    net.SetRect(middle);
    // The net has to be created and placed before this loop, as only then are there junctions to
    // colour. They all get the same spot colour, so the mesh should come out as one even area of
    // that ink.
    for (T2DMesh_Node* const junction : net.GetJunctions())
        net.SetNodeColour(junction, MakeSpotColour());
    const auto fill = MakePtr<CFillDiscreteMesh>();
    fill->SetMesh(&net);
    const CBrushSession brush(&page, fill.get(), nullptr);
    page.Rectangle(middle);
}

// The side back to the first point swings out beyond all others.
void DrawGradientInATriangleUnderAWarp(CRenderContext& page) {
    CFillLinear fill;
    fill.Clear();
    fill.Add(CRGBColour(RGB(125, 62, 128)), 0);
    fill.Add(CRGBColour(RGB(103, 60, 175)), GradientEnd);
    fill.SetControls(Points({{44'000, 78'000}, {116'000, 109'000}}));
    const CBrushSession brush(&page, &fill, nullptr);
    const auto          warp = test::MakeWarp(CRect(-15'000, -15'000, 215'000, 215'000), 5, true, false);
    page.PushMesh(warp.get());
    // Only three corners are given, and the polygon closes itself from (125'000, 115'000) back to
    // (35'000, 72'000). Bounds that are reckoned from the listed sides alone miss this one, and
    // the gradient would then end short of it.
    page.Polygon(Points({{35'000, 72'000}, {116'000, 66'000}, {125'000, 115'000}}));
    page.PopMesh();
}

void DrawPictureOfOnePixel(CRenderContext& page) {
    // A single pixel spread over 120 points has no neighbour to blend with. The result must be an
    // even coral up to the edge, without fading or a missing last row.
    const auto picture = MakePtr<CLtBitmap>(CSize(1, 1), 24);
    picture->Clear(coral);
    page.DrawBitmap(picture.get(), middle);
}

void DrawChainOfAnUpsideDownBoxUnderAWarp(CRenderContext& page) {
    const auto       warp = test::MakeWarp(CRect(16000, 6000, 139000, 107000), 2, 1, 0);
    const CFillSolid fill{CRGBColour(coral)};
    const CGDIPen    pen(&fill, nullptr, test::MakeLine("chain", 40000).get());
    page.PushMesh(warp.get());
    page.PushPen(&pen);
    // The top is at 92'000 and the bottom at 21'000, so the box is drawn the other way round and
    // the chain runs the other way with it. The warp has 15'000 round this box on each side.
    page.Rectangle(CRect(31000, 92000, 124000, 21000));
    // Mesh and pen are pushed by hand here, so they are popped by hand as well, the last one
    // first.
    page.PopPen();
    page.PopMesh();
}

// Through the translucent one the paper shows.
void DrawDarkeningBoxOverATranslucentOne(CRenderContext& page) {
    const CFillSolid        ground{CRGBColour(RGB(0, 0, 0))};
    const CTransparencyFlat half(128);
    CFillSolid              darkening{CRGBColour(RGB(144, 166, 63))};
    darkening.SetBlendMode(Fill::Darken);
    {
        const CBrushSession brush(&page, &ground, &half);
        page.Rectangle(CRect(60'000, 40'000, 160'000, 140'000));
    }
    const CBrushSession brush(&page, &darkening, nullptr);
    // Where both boxes lie, from (60'000, 70'000) to (130'000, 140'000), the black at half
    // strength leaves about 127 of the white paper in each channel. Darken keeps the lower of two
    // values, so 144, 166 and 63 become about 127, 127 and 63. Blended with plain black instead,
    // nothing would be left but black.
    page.Rectangle(CRect(30'000, 70'000, 130'000, 170'000));
}

void PlacePictureInTheColoursOfAConicalBrush(CRenderContext& page) {
    CFillConical cone;
    cone.SetControls(Points({{60'000, 110'000}, {114'000, 69'000}}));
    const CBrushSession brush(&page, &cone, nullptr);
    page.SetRCFlag(RC_Flags::RecolourBitmaps, true);
    // The picture runs on to 514'000, far beyond the paper, while the handles of the cone lie on
    // it. If the picture is cut to the page, the colours still have to be taken from the handles
    // and not from the part that remains.
    page.DrawBitmap(test::MakePicture("", 1).get(), CRect(17'000, 69'000, 514'000, 146'000));
    page.SetRCFlag(RC_Flags::RecolourBitmaps, false);
}

void DrawInnerLineOfPointedLetters(CRenderContext& page) {
    CLineStyleSolid inner(14'000);
    inner.SetAlignInner();
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), &inner);
    // A negative height is, as in Windows font records, that of the characters without the space
    // above them. The line is 14'000 wide on the inner side, more than the strokes of an A or a 4
    // can hold in their points, so it has to be cut to the letter.
    const CFontSession font(&page, CGDIFont(u"Liberation Sans", -72'000));
    page.TextOutW(CPoint(24'000, 90'000), u"A4");
}

void DrawHeadlineWhoseLineReachesItsNeighbours(CRenderContext& page) {
    CLineStyleSolid outside(16'000);
    // All 16'000 of the line lie outside the letters and reach over the neighbouring ones. Whether
    // a line covers the fill of the next letter depends on the order in which the word is drawn.
    outside.SetAlignOuter();
    const CBrushSession brush(&page, RGB(255, 205, 90));
    const CPenSession   pen(&page, CFillSolid::GetStockBlack(), &outside);
    const CFontSession  font(&page, CGDIFont(u"Liberation Serif", -80'000));
    page.TextOutW(CPoint(20'000, 100'000), u"Rag8");
}

void DrawSkewedLetterWithAVeryWideLine(CRenderContext& page) {
    // Moves x by half of y and back by 35'250, so points at y = 70'500 stay in place, and those on
    // the base line at 89'500 go 9'500 to the right. The line is 40'000 wide on a letter of 57'000
    // and is skewed with it.
    page.PushWorldTransform(T2DLtGeneral(1, 0.5, -35'250, 0, 1, 0));
    const CLineStyleSolid wide(40'000);
    const CPenSession     pen(&page, CFillSolid::GetStockBlack(), &wide);
    const CFontSession    font(&page, CGDIFont(u"Liberation Sans", -57'000));
    page.TextOutW(CPoint(50'000, 89'500), u"g");
    page.PopWorldTransform();
}

void DrawFrameThatLiesMostlyOutside(CRenderContext& page) {
    CLineStyleSolid uneven(40'000);
    // The line reaches four times as far outwards as inwards. A road that knows only lines centred
    // on their path has to shift or rebuild it.
    uneven.SetInnerWidthScalar(0.2);
    uneven.SetOuterWidthScalar(0.8);
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), &uneven);
    page.Rectangle(middle);
}

// Its objects go the way that the ellipse is drawn.
void DrawChainRoundAMirroredEllipseWithAnEdge(CRenderContext& page) {
    const auto          chain = MakeLine("chain", 40'000);
    const auto          ink   = MakeInkStroke(2'000);
    const CBrushSession brush(&page, coral);
    const CPenSession   pen(&page, CFillSolid::GetStockBlack(), chain.get());
    const CEdgeSession  rough(&page, nullptr, ink.get());
    // The left side is at 94'000 and the right one at 18'000, so the ellipse is mirrored and goes
    // round the other way. The objects of the chain follow that way, and the edge is no reason to
    // put the rectangle in order first.
    page.Ellipse(CRect(94'000, 73'000, 18'000, 140'000), 3'000);
}

void DrawSpotColourAfterManyTranslucentShapes(CRenderContext& page) {
    const CFillSolid        glass{CRGBColour(coral)}, spot{sheet::MakeSpotColour()};
    const CTransparencyFlat half(128);
    for (int i = 0; i < 12; ++i) {
        // Eleven shapes in coral come first, and only the twelfth uses the spot colour, so a road
        // that looks at just the first few shapes to see which plates it needs would miss it. All
        // are translucent and each overlaps the next, being 60'000 by 50'000 and only 10'000 apart
        // each way.
        const CBrushSession brush(&page, i < 11 ? &glass : &spot, &half);
        page.Rectangle(CRect(CPoint(10'000 * i, 10'000 * i), CSize(60'000, 50'000)));
    }
}

void PlacePictureInATranslucentRecolouring(CRenderContext& page) {
    CRGBColour glass(coral);
    glass.SetAlpha(140);
    const CFillSolid solid{CRGBColour(RGB(0, 120, 200))};
    {
        const CBrushSession brush(&page, &solid, nullptr);
        page.Rectangle(CRect(20'000, 60'000, 180'000, 140'000));
    }
    // The recolouring starts only after the ground is drawn, so the ground keeps its blue. The
    // picture then lies over it in coral at alpha 140, and the ground has to show through.
    page.PushReColour(&glass);
    {
        const CBrushSession brush(&page, &solid, nullptr);
        page.DrawBitmap(test::MakePicture("", 1).get(), middle);
    }
    page.PopReColour();
}

void DrawPictureInATranslucentRecolouring(CRenderContext& page) {
    const CRGBColour ground(coral);
    CRGBColour       glass(RGB(38, 1, 51));
    glass.SetAlpha(140);
    CFillBitmap picture;
    // Here the picture is the fill of a rectangle, where PlacePictureInATranslucentRecolouring
    // hands one to DrawBitmap. Both ways must let the ground through when the colour that is
    // pushed is translucent.
    picture.SetBitmapForFill(test::MakePicture("grey", 1));
    picture.SetControls(Points({middle.TopLeft(), middle.BottomRight()}));
    const CFillSolid solid(ground);
    {
        const CBrushSession brush(&page, &solid, nullptr);
        page.Rectangle(CRect(20'000, 60'000, 180'000, 140'000));
    }
    page.PushReColour(&glass);
    {
        const CBrushSession brush(&page, &picture, nullptr);
        page.Rectangle(middle);
    }
    page.PopReColour();
}

void DrawPictureInAFadingRamp(CRenderContext& page) {
    CRGBColour glass(RGB(38, 1, 51));
    glass.SetAlpha(60);
    CFillBitmap picture;
    picture.SetBitmapForFill(test::MakePicture("grey", 1));
    picture.SetControls(Points({middle.TopLeft(), middle.BottomRight()}));
    picture.Clear();
    picture.Add(glass, 0);
    picture.Add(CRGBColour(coral), GradientEnd);
    // The picture's tones are looked up in the ramp between its two stops. One stop is dark with
    // alpha 60 and the other opaque coral, so the opacity changes from tone to tone and cannot be
    // given once for the whole picture.
    picture.SetGradientRecolour(true);
    const CFillSolid ground{CRGBColour(RGB(0, 120, 200))};
    // The ground comes first in this list and the picture second, as the picture is to lie over
    // it. The pair holds the fill by its base type, which lets one loop draw both.
    for (const auto& [fill, box] :
         {std::pair<const CFill*, CRect>{&ground, {20'000, 60'000, 180'000, 140'000}}, {&picture, middle}}) {
        const CBrushSession brush(&page, fill, nullptr);
        page.Rectangle(box);
    }
}

void DrawFadingSpotColourUnderAWarp(CRenderContext& page) {
    const auto fading = MakePtr<CTransparencyLinear>();
    fading->SetControls(Points({middle.TopLeft(), middle.BottomRight()}));
    const CFillSolid      spot(MakeSpotColour());
    // The ink is one even spot colour, and only the fade varies, from one corner of middle to the
    // other. The warp bends the fade with the shape, while the colour has to stay on its plate.
    const CBrushSession   brush(&page, &spot, fading.get());
    const CPtr<CWarpMesh> warp = MakeWarp(true);
    page.PushMesh(warp.get());
    page.Rectangle(middle);
    page.PopMesh();
}

// Its picture is cut a few stages beside the page.
void DrawSkewedGradientOfManyPages(CRenderContext& page) {
    const auto fill = MakePtr<CFillSquare>();
    fill->Clear();
    fill->Add(CRGBColour(RGB(20, 30, 90)), 0);
    fill->Add(CRGBColour(coral), 10000);
    fill->SetControls(Points({{1'878'000, 2'305'000}, {4'114'000, 2'305'000}, {1'878'000, 61'000}}));
    const CGDIBrush brush(fill.get(), nullptr);
    // Moves x by half of y and then back by 1'050'000. Halfway down the paper, at y = 100'000, the
    // page thus sees the box from 1'000'000 to 1'200'000, about a twentieth of its width. A
    // picture of the whole gradient would be far too coarse or too large, so it has to be cut.
    page.PushWorldTransform(T2DLtGeneral(1, 0.5, -1'050'000, 0, 1, 0));
    page.PushBrush(&brush);
    page.Rectangle(CRect(49'000, 61'000, 4'114'000, 4'142'000));
    page.PopBrush();
    page.PopWorldTransform();
}

void DrawWordWithItsLineBehind(CRenderContext& page) {
    const auto line = MakeLine("", 24'000);
    // The gold letters cover the inner half of the line, 12'000 wide, which would otherwise close
    // up strokes and holes of letters that are 64'000 high.
    line->SetDrawnBeforeFill(true);
    const CGDIFont      font(u"Liberation Sans", -64'000);
    const CFontSession  lettering(&page, font);
    const CPenSession   pen(&page, CFillSolid::GetStockBlack(), line.get());
    const CBrushSession brush(&page, gold);
    page.TextOutW(CPoint(40'000, 120'000), u"S80");
}

void DrawUnderlinedWordWithItsLineBehind(CRenderContext& page) {
    const auto line = MakeLine("", 10'000);
    line->SetDrawnBeforeFill(true);
    CGDIFont font    = sheet::MakeFont(u"Liberation Sans", 64'000, true);
    // The underline is set on a local copy of the font and before it is pushed. It is one more
    // shape that has to go over the line and not beneath it, as the letters do.
    font.lfUnderline = true;
    const CFontSession  lettering(&page, font);
    const CPenSession   pen(&page, CFillSolid::GetStockBlack(), line.get());
    const CBrushSession brush(&page, gold);
    page.TextOutW(CPoint(40'000, 120'000), u"Ago");
}

void DrawUnderlinedWordWithItsLineBehindUnderAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    // The same word is drawn through a warp that also bends fills. Line, letters and underline
    // then reach the road as bent shapes and not as text, and their order must still hold.
    DrawUnderlinedWordWithItsLineBehind(page);
}

void DrawTranslucentLinesThatCross(CRenderContext& page) {
    // The counts divide the ten points below into paths and must add up to them: a bent line of
    // three, a straight one of two, and a box of five that repeats its first corner.
    const CArray<int>   each{3, 2, 5};
    const T2DArrayPoint lines = Points({{20'000, 20'000},
                                        {180'000, 60'000},
                                        {20'000, 100'000},
                                        {60'000, 10'000},
                                        {160'000, 190'000},
                                        {40'000, 120'000},
                                        {180'000, 120'000},
                                        {180'000, 180'000},
                                        {40'000, 180'000},
                                        {40'000, 120'000}});
    const auto          ink   = MakeInkStroke(8'000);
    const CEdgeSession  rough(&page, nullptr, ink.get());
    const CBrushSession brush(&page, coral);
    const CPenSession   pen(&page, blue, 16'000.0, BYTE(120));
    // The paths go out in one call. Where the translucent lines cross, within a path or between
    // two, they must be no darker than elsewhere, which they would be if each were drawn by
    // itself.
    page.PolyPolyline(lines, each);
}

// With the length of this curve its pattern nearly begins anew.
void DrawLetteredPie(CRenderContext& page) {
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), MakeLine("lettered CAD", 9'000).get());
    page.Ellipse(CRect(31'000, 78'000, 104'000, 173'000), 3'000, 27'000);
}

// So has that of this letter, which is made of curves between corners.
void DrawLetterWithALetteredLine(CRenderContext& page) {
    const CFontSession font(&page, MakeFont(u"Liberation Sans", 43'800, true));
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), MakeLine("lettered CAD", 5'000).get());
    page.TextOutW(CPoint(65'000, 112'100), u"Ago");
}

void DrawChainOfCountlessObjects(CRenderContext& page) {
    const auto mesh = MakeWarp(false);
    mesh->SetWarpLine(true);
    const CMeshSession warped(&page, mesh.get());
    // Objects 5 units large, 0.005 of a point, go round a box with a circumference of 480'000. Set
    // side by side there would be 96'000 of them, none of which can be seen by itself, so a road
    // must limit or replace them.
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), MakeLine("chain", 5).get());
    page.Rectangle(middle);
}

// The edge is as wide as the letters, and fades them.
void DrawSoftLettersOverABlendedLine(CRenderContext& page) {
    CFillSolid gleam{CRGBColour(RGB(10, 117, 218))};
    gleam.SetBlendMode(Fill::BlendMode(13));
    const auto line = MakeLine("", 6'000);
    line->SetDrawnBeforeFill(true);
    const auto          ink = MakeInkStroke(10'000);
    const CFontSession  font(&page, MakeFont(u"Liberation Sans", 51'000, true));
    const CBrushSession brush(&page, RGB(44, 26, 24));
    const CPenSession   pen(&page, &gleam, line.get());
    // The soft edge is wanted on the letters, while the blending line is to lie beneath them.
    // Fade, blend and order thus fall to different parts of one word.
    const CEdgeSession  edge(&page, nullptr, ink.get());
    page.TextOutW(CPoint(42'000, 113'500), u"Ago");
}

// Players can blend the line, but not the fill.
void DrawBlendedRingWithASoftLine(CRenderContext& page) {
    CFillSolid cloud{CRGBColour(RGB(239, 123, 151))}, veil{CRGBColour(RGB(160, 116, 12))};
    cloud.SetBlendMode(Fill::BlendMode(8));
    veil.SetBlendMode(Fill::BlendMode(2));
    const CBrushSession brush(&page, &cloud, nullptr);
    const CPenSession   pen(&page, &veil, MakeLine("feather", 12'000).get());
    // Fill and line go out in one call but blend in different modes, so they cannot be put into
    // one picture and blended together.
    page.PolyCurve(MakeRing());
}

void DrawBlendedRingWithAChainAndAnEdge(CRenderContext& page) {
    CFillSolid cloud{CRGBColour(coral)};
    cloud.SetBlendMode(Fill::Lighten);
    const CBrushSession brush(&page, &cloud, nullptr);
    const CPenSession   pen(&page, CFillSolid::GetStockBlack(), MakeLine("chain", 40'000).get());
    // The edge is given as a whole pen without a fill, where other pages hand over a null and a
    // style. The chain and the edge both follow the two ovals, but only the brush blends.
    const CEdgeSession  edge(&page, CGDIPen(CFill::GetNull(), MakeInkStroke(10'000).get()));
    page.PolyCurve(MakeRing());
}

void DrawGradientWithoutAShapeOverABox(CRenderContext& page) {
    FillBox(page, middle, blue);
    CFillThreeColour fill;
    // With its three handles in one point the gradient has no direction and no size. The box
    // covers the blue only from 40'000 on and bare paper before that, so it shows on both grounds
    // what remains of such a fill.
    fill.SetControls(Points({{40'000, 40'000}, {40'000, 40'000}, {40'000, 40'000}}));
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(CRect(20'000, 20'000, 100'000, 100'000));
}

// A mesh gradient keeps its colours, whatever recolours the page.
void DrawMeshGradientUnderAWarpAndASpotColour(CRenderContext& page) {
    const auto          mesh = MakeWarp(true);
    const CMeshSession  warped(&page, mesh.get());
    const auto          fill = MakeMeshFill(middle, {coral, blue, gold, 0x9F3C26});
    const CBrushSession brush(&page, fill.get(), CTransparency::GetNull());
    const CPenSession   pen(&page, CGDIPen(blue, 8'000));
    const CCMYKColour   spot = sheet::MakeSpotColour();
    // The recolouring is pushed after brush and pen are set and lasts for the rectangle alone.
    // What the mesh gradient does with it is decided while drawing and not when the brush is made.
    page.PushReColour(&spot);
    page.Rectangle(middle);
    page.PopReColour();
}

void DrawBorderWithAnEdgeUnderTwoWarps(CRenderContext& page) {
    const auto outer = MakePtr<CWarpMesh>(), inner = MakePtr<CWarpMesh>();
    outer->SetSrcBBox(CRect(-15'000, -15'000, 215'000, 215'000));
    outer->SetFromT2DEnvelopeStyle(1);
    outer->SetWarpFill(false);
    // This is the box of the border with 15'000 added on each side: 84'000 becomes 69'000 and
    // 165'000 becomes 180'000. The outer mesh does the same for the paper, but it leaves fills
    // unbent, where the inner one bends them.
    inner->SetSrcBBox(CRect(69'000, 52'000, 183'000, 180'000));
    inner->SetFromT2DEnvelopeStyle(4);
    inner->SetWarpFill(true);
    const CMeshSession one(&page, outer.get()), two(&page, inner.get());
    const auto         ink = MakeInkStroke(10'000);
    const CEdgeSession rough(&page, nullptr, ink.get());
    page.DrawTiledBorder(GetMoulding(), CRect(84'000, 67'000, 168'000, 165'000), sheet::Moulding::sides,
                         24'000, nullptr, 15);
}

// The last one lies beside it.
void DrawLettersThatLeaveAWarp(CRenderContext& page) {
    const auto mesh = MakePtr<CWarpMesh>();
    // The mesh ends at 98'000 and the word starts at 22'000, so 76'000 are left for three letters
    // of 59'400. What goes on beyond it has no place in the source and must still be drawn.
    mesh->SetSrcBBox(CRect(7'000, 24'000, 98'000, 153'000));
    mesh->SetFromT2DEnvelopeStyle(6);
    mesh->SetWarpFill(true);
    const CMeshSession warped(&page, mesh.get());
    const CFontSession font(&page, MakeFont(u"Liberation Sans", 59'400, true));
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), MakeInkStroke(8'000).get());
    page.TextOutW(CPoint(22'000, 108'300), u"Ago");
}

void DrawLetterWithAVeryWideLineUnderAWarp(CRenderContext& page) {
    const auto mesh = MakePtr<CWarpMesh>();
    mesh->SetSrcBBox(CRect(41'000, 3'000, 153'000, 97'000));
    mesh->SetFromT2DEnvelopeStyle(7);
    mesh->SetWarpFill(true);
    // Fill and line are both to be bent. The line is 40'000 wide on a letter of 38'400 and reaches
    // some 20'000 beyond it, so the mesh leaves room round the letter.
    mesh->SetWarpLine(true);
    const CMeshSession warped(&page, mesh.get());
    const CFontSession font(&page, MakeFont(u"Liberation Sans", 38'400, true));
    const CPenSession  pen(&page, blue, 40'000.0);
    page.TextOutW(CPoint(56'000, 62'800), u"g");
}

// The line of a movie's gradient is a clip.
void DrawLetterWithAVeryWideGradientLineUnderAWarp(CRenderContext& page) {
    const auto         mesh = test::MakeWarp(CRect(-15'000, -15'000, 215'000, 215'000), 7, true, true);
    const CMeshSession warped(&page, mesh.get());
    CFillLinear        ramp;
    ramp.SetControls(Points({{32'500, 45'400}, {100'500, 78'900}}));
    const auto line = MakeLine("", 40'000);
    line->SetJoinStyle(CLineStyle::Join_Rounded);
    const CPenSession  pen(&page, &ramp, line.get());
    const CFontSession font(&page, MakeFont(u"Liberation Sans", 40'200, true));
    page.TextOutW(CPoint(24'000, 78'900), u"g");
}

void DrawStretchedPaintedLineUnderAWarp(CRenderContext& page) {
    // The stretch keeps the point (81'500, 116'500) in place, as 24'450 / 0.3 and 46'600 / 0.4
    // show, and this is the centre of the box below. The painted line then has to get on with a
    // warp and an uneven scale at once.
    const CTransformSession stretched(&page, T2DLtGeneral(1.3, 0, -24'450, 0, 0.6, 46'600));
    const auto              mesh = test::MakeWarp(CRect(17'000, 66'000, 146'000, 167'000), 7, true, false);
    const CMeshSession      warped(&page, mesh.get());
    const CPenSession       pen(&page, CFillSolid::GetStockBlack(), MakeLine("ink", 40'000).get());
    page.Rectangle(CRect(32'000, 81'000, 131'000, 152'000));
}

// The warp moves it by more than its height.
void DrawRecolouredPictureThatAWarpMoves(CRenderContext& page) {
    const auto         mesh = test::MakeWarp(CRect(-15'000, -15'000, 215'000, 215'000), 0, true, false);
    const CMeshSession warped(&page, mesh.get());
    FillBox(page, CRect(76'000, 18'000, 168'000, 109'000), gold);
    // Shrinks the picture to 0.6 round its own centre at (109'500, 52'500), so that it lies from
    // 84'000 to 135'000 across and from 30'000 to 75'000 down. That is inside the gold box, which
    // shows round it where the warp moves both.
    const CTransformSession small(&page, T2DLtGeneral(0.6, 0, 43'800, 0, 0.6, 21'000));
    const CBrushSession     brush(&page, blue);
    const bool              recolours = page.SetRCFlag(RC_Flags::RecolourBitmaps, true);
    page.DrawBitmap(MakePicture("", 1).get(), CRect(67'000, 15'000, 152'000, 90'000));
    page.SetRCFlag(RC_Flags::RecolourBitmaps, recolours);
}

void DrawInAClipAfterAPictureUnderAWarp(CRenderContext& page) {
    // The clip is pushed before the warp, so the ring itself stays unbent, and it is popped only
    // after the warp has ended. The picture must not leave behind a clip or a state that the
    // rectangle after it would inherit.
    page.PushClipCurveArea(MakeRing());
    const auto mesh = test::MakeWarp(CRect(-15'000, -15'000, 215'000, 215'000), 6, false, false);
    {
        const CMeshSession warped(&page, mesh.get());
        page.DrawBitmap(MakePicture("", 1).get(), CRect(85'000, 23'000, 153'000, 83'000));
        const CPenSession pen(&page, blue, 8'000.0);
        page.Rectangle(CRect(71'000, 54'000, 153'000, 116'000));
    }
    page.PopClipArea();
}

void DrawRoundedLineOnAStretchedPage(CRenderContext& page) {
    // The box appears from 38'000 to 157'000 across and from 76'000 to 124'000 down. A round
    // corner is stretched by 1.7 one way and squeezed to 0.4 the other, so it is no longer part of
    // a circle.
    const CTransformSession stretched(&page, T2DLtGeneral(1.7, 0, -30'000, 0, 0.4, 60'000));
    const auto              line = MakeLine("", 10'000);
    line->SetJoinStyle(CLineStyle::Join_Rounded);
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), line.get());
    page.Rectangle(CRect(40'000, 40'000, 110'000, 160'000));
}

void DrawUnderlinedTranslucentWordWithADoubleLine(CRenderContext& page) {
    const auto line = MakeLine("", 6'000);
    line->SetMultiStyle(CLineStyle::Multi_ThickInnerOuter);
    CGDIFont underlined    = MakeFont(u"Liberation Sans", 52'800, true);
    underlined.lfUnderline = true;
    const CFontSession font(&page, underlined);
    CRGBColour         glass(blue);
    // The translucency sits in the colour of the fill and not in a separate veil, and the pen is
    // opaque. Letters and underline must be seen through alike, without a darker place where one
    // meets the other.
    glass.SetAlpha(140);
    const CFillSolid    fill(glass);
    const CFillSolid    light{CRGBColour(gold)};
    const CBrushSession brush(&page, &fill, nullptr);
    const CPenSession   pen(&page, &light, line.get());
    page.TextOutW(CPoint(40'000, 140'000), u"Ago");
}

// It goes on into the ink.
void DrawPictureWithAnEdgeThatGrows(CRenderContext& page) {
    const auto ink = MakeInkStroke(30'000);
    // The edge adds nothing inside the picture and only grows outwards. The picture is coral on
    // its left half and blue on its right, so one can tell whether the ink carries on the pixels
    // it borders on.
    ink->SetAddInner(false);
    const CEdgeSession rough(&page, nullptr, ink.get());
    const auto         picture = MakePtr<CLtBitmap>(CSize(64, 64), 24);
    const CRect        half(0, 0, 32, 64);
    picture->Clear(blue);
    picture->Clear(coral, &half);
    page.DrawBitmap(picture.get(), middle);
}

void DrawPictureWithAnEdgeThatGrowsUnderAWarp(CRenderContext& page) {
    const auto         mesh = MakeWarp(true);
    const CMeshSession warped(&page, mesh.get());
    DrawPictureWithAnEdgeThatGrows(page);
}

// Some in a brush and nothing else, some with an outline as well
class Berries : public CChain {
    TOVIX_CLASS(Berries)
public:
    Berries() : CChain(14'000) {}

    // Two kinds of berry. DrawObject tells them apart by the index, 0 or 1.
    int                     GetSize() const override { return 2; }
    // The copy belongs to whoever asks for it. It has to be made as Berries: a copy of the base
    // alone would no longer know how to draw these objects.
    std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Berries>(*this); }
    CRect                   GetVisibleBox(const T2DLtGeneral& placement, int) const override {
        return placement.ApplyToMaxRect(box);
    }
    // Each object brings its own paint: it is pushed on the renderer over whatever the line has
    // set and popped again, so the pen of the page has no say in it. The square is placed first,
    // and the pen width stays as given.
    void DrawObject(CPtr<IDrawingLineRenderer>& renderer, const T2DLtGeneral& placement,
                    int index) const override {
        T2DArrayPoint berry(box, true);
        berry.Transform(placement);
        const CGDIBrush brush(index == 0 ? coral : gold);
        const CGDIPen   rind(blue, 3'000);
        renderer->PushBrush(&brush);
        // Only the second kind has a rind. The condition is the same here and at the pop, and the
        // two must stay alike, or the renderer would be left with a pen too many or too few. The
        // pen goes before the brush, as it was pushed last.
        if (index == 1)
            renderer->PushPen(&rind);
        renderer->PolyPolygon(berry, {int(berry.size())});
        if (index == 1)
            renderer->PopPen();
        renderer->PopBrush();
    }

private:
    // It lies evenly round the origin, so a placement that turns an object turns it on the spot.
    static constexpr CRect box{-5000, -5000, 5000, 5000};
};
TOVIX_CLASS_IMPL(Berries, CChain::GetThisClass(), 1)

TEST(SmallPages, ObjectsOfAChainAreDrawnWithTheirOwnBrushAndPen) {
    struct Wreath : Page {
        void RenderOn(CRenderContext& context) override {
            RenderPart(context, [](CRenderContext& page) {
                const Berries         berries;
                const CLineStyleChain chain(20'000, &berries);
                // The pen is black, a colour that the berries do not use. If black shows up on a
                // road, the objects were drawn with the pen of the line.
                const CPenSession     pen(&page, CFillSolid::GetStockBlack(), &chain);
                page.Rectangle(middle);
            });
        }
    } page;
    // The pattern names several roads, and MakeWays returns those that fit. Each gets a Trial of
    // its own, and the name of the road tells which one failed.
    for (const Way& way : MakeWays("target|own|pdf|tree-pdf|ps|emf|movie"))
        Trial(way, page).Expect("berries", way.name);
}

// The mode of a pen is nothing to objects that have paint of their own, and that of a brush nothing to
// frames. The colours of an edge blend with the fill below them, too.
void DrawBlendedChainFrameAndEdge(CRenderContext& page) {
    // The blue covers only the upper half of the page, and the chain, the frame and the ellipse
    // below all reach from it onto bare paper. So each shows on two grounds whether its colours
    // were blended with what lies beneath.
    FillBox(page, CRect(0, 0, 200'000, 100'000), blue);
    CFillSolid ink(gold);
    ink.SetBlendMode(Fill::Difference);
    {
        const Berries         berries;
        const CLineStyleChain chain(20'000, &berries);
        const CPenSession     pen(&page, &ink, &chain);
        page.PolyLine(Points({{20'000, 20'000}, {20'000, 180'000}}));
    }
    const CBrushSession brush(&page, &ink, nullptr);
    CFrameParams        frame;
    frame.logicalUnits = T2DLtScale(300);
    // The brush in Difference is still in force here, and the frame must ignore its mode. The
    // ellipse after it is filled with the same brush and does blend.
    page.DrawTiledFrame(MakePicture("", 1).get(), CRect(50'000, 40'000, 100'000, 160'000), {}, frame);
    const CEdgeSession edge(&page, nullptr, MakeLine("rope", 12'000).get());
    page.Ellipse(CRect(120'000, 40'000, 180'000, 160'000));
}

void DrawLinesBesideATightLoop(CRenderContext& page) {
    const auto line   = MakeLine("", 17'000);
    // Draws one loop at a distance from its path. The style is shared by both calls and changed in
    // each, which works because the pen of a call ends with it.
    const auto offset = [&](double distance, int top) {
        T2DCurve loop;
        loop.StartCurve({50'000, top + 50'000});
        // The two control points are crossed, the first at 170'000 and the second at 30'000, so
        // the curve runs back in its middle and makes a small loop. A line that is offset by more
        // than the loop's radius folds over there.
        loop.AddCubic({170'000, top - 30'000}, {30'000, top - 30'000}, {150'000, top + 50'000});
        line->SetOffset(distance);
        const CPenSession pen(&page, CFillSolid::GetStockBlack(), line.get());
        page.PolyLine(loop);
    };
    line->SetMultiStyle(CLineStyle::Multi_ThickOuter);
    offset(7'000, 20'000);
    offset(11'500, 110'000);
}

// Its corner is made of small curves.
void DrawTipWithAWideLine(CRenderContext& page) {
    T2DCurve tip;
    tip.StartCurve({100'881, 99'976});
    // The two curves of the tip span only some 430 units across, less than half a point, under a
    // line of 40'000. Joins between such small pieces must not throw out spikes as long as the
    // line is wide.
    tip.AddCubic({100'756, 99'543}, {100'682, 99'303}, {100'659, 99'258});
    tip.AddCubic({100'636, 99'326}, {100'568, 99'577}, {100'454, 100'010});
    tip.AddLine({90'000, 140'000});
    tip.AddLine({111'000, 140'000});
    tip.AddClose();
    const CPenSession pen(&page, blue, 40'000.0);
    page.Curve(tip);
}

// Each entry of the table names a road and a page that is drawn on it. The page is rendered on
// that road and in the way that is wanted, and Trial compares the two: up to half a per cent may
// differ. Pages meet only the roads they are listed with, so one that matters on several stands
// there several times.
TEST(SmallPages, LookTheSameOnTheWayWhereTheyDidNot) {
    struct SmallPage : Page {
        // The page is drawn by a plain function pointer, so a lambda in the table may capture
        // nothing. Without a third argument the page has no known fault and is tried on each run.
        SmallPage(const char* way, void (*draw)(CRenderContext&), const char* fault = nullptr)
            : way(way), fault(fault), draw(draw) {}
        void RenderOn(CRenderContext& context) override { RenderPart(context, draw); }

        std::string way;
        const char* fault; // that is known today
        void (*draw)(CRenderContext&);
    };
    // The place in this table becomes the name of the pictures, so an entry that is put in between
    // renames those after it. New ones at the end leave the names as they are.
    SmallPage pages[] = {{"pdf", DrawPaletteOfLineFeeds},
                         {"pdf", DrawStretchedSoftClip},
                         {"emf", [](CRenderContext& page) { DrawClipped(page, 0); }},
                         {"ps", DrawWarpInFineUnits},
                         {"pdf", DrawWarpedInks},
                         {"own", DrawLinesBesideATightLoop},
                         {"pdf", DrawLinesBesideATightLoop},
                         {"tree-ps", DrawUnbentPicture},
                         {"screen", DrawUnbentPictureInASlope},
                         {"target", DrawRingWithAnEdge},
                         {"tree-pdf", DrawPressureLineWithAnEnd},
                         {"tree-ps", DrawPaintedLineUnderAWarp},
                         {"pdf", DrawStretchedPaintedLines},
                         {"ps", DrawStretchedPaintedLines},
                         {"ps-uneven", DrawStretchedPaintedLines},
                         {"wmf", DrawStretchedPaintedLines},
                         {"pdf", DrawLettersWithAVeiledLine},
                         {"tree-pdf", DrawOpenCurveUnderAWarp},
                         {"pdf", DrawBentBoxesWithoutHeight},
                         {"movie", DrawBlendingChain},
                         {"movie", DrawBlendedPictureBesideAChain},
                         {"movie", DrawBlendingSprayOnARing},
                         {"movie", DrawBlendingShapesOnARing},
                         {"own", DrawTranslucentFrame},
                         {"own-target", DrawTranslucentFrame},
                         {"own-target", DrawSqueezedMoulding},
                         {"movie", DrawBlendingShapesThatMeet},
                         {"tree-pdf", DrawBlendingDotsThatOverlap},
                         {"movie", DrawPaintedPathsThatMeet},
                         {"pdf", DrawPaintedPathsThatMeet},
                         {"movie", DrawBlendingSprayWithoutAFill},
                         {"movie", DrawBlendOverAVeil},
                         {"movie", DrawShapesWithoutHeight},
                         {"screen", DrawBentPictureWithoutHeight},
                         {"pdf", DrawKeyedPictureFill},
                         {"pdf-press", DrawKeyedPictureFillInASpotColour},
                         {"pdf-press", DrawBentGradientInASpotColour},
                         {"pdf-plates", DrawBrightenedGradientInASpotColour},
                         {"ps", DrawSkewedRadialFill},
                         {"pdf-strips", DrawGradientsWithoutLength},
                         {"pdf-plates", DrawGradientsWithoutLength},
                         {"ps", DrawGradientsWithoutLength},
                         {"tree-ps", DrawGradientsWithoutLength},
                         {"movie", DrawBentGradientsWithoutLength},
                         {"target", DrawGradientsWithHandlesInLine},
                         {"own", DrawGradientsWithHandlesInLine},
                         {"pdf", DrawGradientsWithHandlesInLine},
                         {"pdf-plates", DrawGradientsWithHandlesInLine},
                         {"tree-pdf", DrawGradientsWithHandlesInLine},
                         {"ps", DrawGradientsWithHandlesInLine},
                         {"tree-ps", DrawGradientsWithHandlesInLine},
                         {"wmf", DrawGradientsWithHandlesInLine},
                         {"pdf-mask", DrawCoarsePictureUnderAVeil},
                         {"ps", DrawCoarsePictureUnderAVeil},
                         {"tree-ps", DrawLineUnderTwoWarps},
                         {"pdf", DrawGradientUnderUnlikeWarps},
                         {"pdf", DrawBlendThatAWarpLeavesBehind},
                         {"target", DrawBorderUnderAWarp},
                         {"target", DrawBorderThatShrinksUnderAWarp},
                         {"target", DrawInksUpsideDownInAWarp},
                         {"target", DrawKeyedPicturesInAWarp},
                         {"wide-target", DrawRope},
                         {"wide-target", DrawClipArtUnderASoftLight},
                         {"own", DrawRecolouredByASwatch},
                         {"tree-ps-plain", DrawTurnedTextThatIsStretched},
                         {"pdf-mask", DrawFeatherRoundASoftLight},
                         {"target", DrawMeshGradientInTwoWarps},
                         {"pdf-mask", DrawMeshGradientInTwoWarps},
                         {"pdf", DrawLinesOnOneSide},
                         {"pdf", DrawLetterInAWideBrush},
                         {"tree-pdf", DrawLinesOnOneSide},
                         {"tree-pdf", DrawDotsOnOneSideUnderAWarp},
                         {"pdf", DrawRingWithAnEdgeUnderAWarp},
                         {"tree-pdf", DrawArrowOfAShapeWithAnEdge},
                         {"pdf", DrawBentGradientInATranslucentColour},
                         {"pdf-plates", DrawBentGradientInAnotherColour},
                         {"wide-pdf", DrawBentGradientInLightColours},
                         {"emf", DrawClipArtInAWideBox},
                         {"ps", DrawDashedRing},
                         {"target", DrawLinesWithoutLength},
                         {"own", DrawLinesWithoutLength},
                         {"pdf", DrawLinesWithoutLength},
                         {"tree-pdf", DrawLinesWithoutLength},
                         {"ps", DrawLinesWithoutLength},
                         {"tree-ps", DrawLinesWithoutLength},
                         {"wmf", DrawLinesWithoutLength},
                         {"emf", DrawLinesWithoutLength},
                         {"movie", DrawLinesWithoutLength},
                         {"emf", DrawTranslucentLettersWithAWideLine},
                         {"pdf", DrawChainUnderAWarp},
                         {"emf", DrawChainUnderAWarp},
                         {"ps", DrawInAClipBesideThePage},
                         {"emf", DrawPictureInATranslucentColour},
                         {"pdf", DrawEveryBlendModeOnPaper},
                         {"tree-pdf", DrawEveryBlendModeOnPaper},
                         {"tree-ps", DrawEveryBlendModeOnPaper},
                         {"tree-pdf", DrawTranslucentDots},
                         {"screen", DrawErased},
                         {"pdf", DrawErased},
                         {"pdf-mask", DrawErased},
                         {"tree-pdf", DrawErased},
                         {"tree-ps", DrawErased},
                         {"pdf", DrawErasedInsideATranslucentLine},
                         {"movie", DrawErasedInsideATranslucentLine},
                         {"movie", DrawLineUnderATranslucentFill},
                         {"movie", DrawLineUnderAFillWithAnEdge},
                         {"movie", DrawErasingLineUnderABentWave},
                         {"pdf", DrawErasingLineUnderABentWave},
                         {"movie", DrawBlendedMoulding},
                         {"movie", DrawGradientWithABrightnessOfItsOwn},
                         {"pdf", DrawPicturesInTheColoursOfBrushes},
                         {"pdf-press", DrawPicturesInTheColoursOfBrushes},
                         {"pdf", DrawCoarsePictureOnTexturedPaper},
                         {"pdf-mask", DrawBrightGradient},
                         {"pdf-inks", DrawBlendWithASpotColour},
                         {"tree-pdf-plates", DrawBlendWithASpotColour},
                         {"pdf-inks", DrawMeshWithASpotColour},
                         {"movie", DrawSkewedGradientOfManyPages},
                         {"pdf-press", DrawFadingSpotColourUnderAWarp},
                         {"pdf-press", DrawPictureInATranslucentRecolouring},
                         {"pdf", DrawDarkeningBoxOverATranslucentOne},
                         {"tree-pdf", DrawDarkeningBoxOverATranslucentOne},
                         {"movie", PlacePictureInTheColoursOfAConicalBrush},
                         {"ps", DrawChainRoundAMirroredEllipseWithAnEdge},
                         {"ps", DrawFrameThatLiesMostlyOutside},
                         {"tree-ps", DrawFrameThatLiesMostlyOutside},
                         {"movie", DrawSkewedLetterWithAVeryWideLine},
                         {"pdf", DrawHeadlineWhoseLineReachesItsNeighbours},
                         {"pdf", DrawInnerLineOfPointedLetters},
                         {"ps", DrawInnerLineOfPointedLetters},
                         {"pdf-plates", DrawSpotColourAfterManyTranslucentShapes},
                         {"pdf", PlacePictureInATranslucentRecolouring},
                         {"target", DrawChainOfAnUpsideDownBoxUnderAWarp},
                         {"pdf-press", DrawPictureInAFadingRamp},
                         {"pdf", DrawPictureInAFadingRamp},
                         {"target-inks", DrawPictureInAFadingRamp},
                         {"target", DrawPictureInAFadingRamp},
                         {"own", DrawPictureInAFadingRamp},
                         {"tree-pdf", DrawPictureInAFadingRamp},
                         {"tree-inks", DrawPictureInAFadingRamp},
                         {"movie", DrawPictureOfOnePixel},
                         {"pdf", DrawGradientInATriangleUnderAWarp},
                         {"pdf", DrawWordWithItsLineBehind},
                         {"tree-pdf", DrawWordWithItsLineBehind},
                         {"pdf", DrawUnderlinedWordWithItsLineBehind},
                         {"tree-pdf", DrawUnderlinedWordWithItsLineBehind},
                         {"tree-pdf", DrawUnderlinedWordWithItsLineBehindUnderAWarp},
                         {"own", DrawTranslucentLinesThatCross},
                         {"tree-pdf", DrawTranslucentLinesThatCross},
                         {"emf", DrawLetteredPie},
                         {"pdf", DrawLetterWithALetteredLine},
                         {"movie", DrawChainOfCountlessObjects},
                         {"movie", DrawSoftLettersOverABlendedLine},
                         {"movie", DrawBlendedRingWithASoftLine},
                         {"movie", DrawBlendedRingWithAChainAndAnEdge},
                         {"pdf-press", DrawMeshGradientUnderAWarpAndASpotColour},
                         {"tree-pdf-mask", DrawGradientWithoutAShapeOverABox},
                         {"target", DrawBorderWithAnEdgeUnderTwoWarps},
                         {"target", DrawLettersThatLeaveAWarp},
                         {"movie", DrawLetterWithAVeryWideLineUnderAWarp},
                         {"movie", DrawLetterWithAVeryWideGradientLineUnderAWarp},
                         {"ps", DrawStretchedPaintedLineUnderAWarp},
                         {"tree-ps-plain", DrawRoundedLineOnAStretchedPage},
                         {"pdf", DrawRecolouredPictureThatAWarpMoves},
                         {"own-target", DrawInAClipAfterAPictureUnderAWarp},
                         {"pdf", DrawUnderlinedTranslucentWordWithADoubleLine},
                         {"target", DrawPictureWithAnEdgeThatGrows},
                         {"screen", DrawPictureWithAnEdgeThatGrows},
                         {"tree-pdf", DrawPictureWithAnEdgeThatGrows},
                         {"target", DrawPictureWithAnEdgeThatGrowsUnderAWarp},
                         {"pdf", DrawTipWithAWideLine},
                         {"pdf", DrawLettersWhoseVeiledLinesMeet},
                         {"pdf", DrawBlendedChainFrameAndEdge},
                         {"tree-pdf", DrawBlendedChainFrameAndEdge},
                         {"emf", DrawTipWithAWideLine}};
    for (SmallPage& page : pages) {
        // An entry with a known fault is passed over unless that fault is to be tried. One without
        // a fault has a null here and is never skipped.
        if (page.fault && !IsTried(page.fault))
            continue;
        const auto ways = MakeWays(page.way);
        // The pattern has to fit exactly one road. A misspelt name would otherwise fit none and
        // leave the page untried without a word. The assertion leaves the whole test, so entries
        // after a wrong one are not run either.
        ASSERT_EQ(ways.size(), 1u) << page.way;
        // The distance from the start of the table is the number of the entry, from small-0 on. It
        // names the pictures of a failure, and the road is given beside it.
        Trial(ways[0], page).Expect(FormatA("small-%d", int(&page - pages)), page.way);
    }
}

// So many painted lines that their pictures are made ahead, all at once
TEST(SmallPages, ManyVeilsStayInPlaceUnderAClipThatWasPushedBefore) {
    struct Veils : Page {
        void RenderOn(CRenderContext& context) override {
            // The clip is put on the context before the part is rendered, so the part starts with
            // a clip that it has not set itself. It is given in the units behind the current
            // transform, hence the conversion of middle.
            const CClipSession clip(&context, CClip(context.GetCurrentTransform().ApplyToMaxRect(middle)));
            RenderPart(context, [](CRenderContext& page) {
                const CBrushSession veil(&page, CGDIBrush(coral, 110));
                const CPenSession   pen(&page, CFillSolid::GetStockBlack(), MakeLine("rope", 6'000).get());
                // The ellipses are 30'000 wide and go down the diagonal in steps of 5'000, so each
                // overlaps the next by 25'000. The first begins at 45'000 and the last ends at
                // 140'000, all inside the clip, so one that is made ahead and put in the wrong
                // place is cut or shifted visibly.
                for (int i = 0; i < 14; ++i)
                    page.Ellipse(
                        CRect(CPoint(45'000 + 5'000 * i, 45'000 + 5'000 * i), CSize(30'000, 30'000)));
            });
        }
    } page;
    // Only the first road that fits is tried. With at() a name that fits none throws and fails the
    // test, where an index would read beyond the end.
    Trial(MakeWays("pdf-mask").at(0), page).Expect("veils", "pdf-mask");
}

// Of a file played on paper, also where that is flattened under a veil: in thin lines they would run
// together.
TEST(PlayedFiles, FineDotsAreAsFarApartOnPaperAsOnAScreen) {
    struct Dots : Page {
        void RenderOn(CRenderContext& context) override {
            RenderPart(context, [](CRenderContext& page) {
                CMetafile file;
                // The file is 2000 units wide and is played onto 200 points, so ten units make a
                // point. The lines go from 100 to 1900, which is 180 points, at 50 and 150 points
                // from the top.
                auto      dc = file.CreateDCW({0, 0, 2000, 2000}, 1440, {}, {}, true);
                // A pen of width 0 is one pixel wide whatever the scale, and so the size of its
                // dots is not given by the file. The road has to choose one, which is what is
                // measured below.
                CPen      dotted(PS_DOT, 0, COLORREF(0));
                dc->SelectObject(&dotted);
                for (const int y : {500, 1500}) {
                    dc->MoveTo({100, y});
                    dc->LineTo({1900, y});
                }
                // The recording has to be closed before it can be played, and the context is given
                // up for that. As this is in a lambda, a failed assertion leaves only the lambda,
                // and the counting below still runs.
                ASSERT_TRUE(file.CloseDC(std::move(dc)));
                page.PlayMetaFile(&file, paper);
                const CBrushSession veil(&page, CGDIBrush(gold, 200));
                // The veil goes from 120 to 180 points down and so covers the lower line alone.
                // The upper one stays on bare paper for comparison.
                page.Rectangle(CRect(0, 120'000, 200'000, 180'000));
            });
        }
    } page;
    // A dot and its gap take six pixels on a screen of 96 to the inch, which makes 6 * 72 / 96 =
    // 4.5 points.
    constexpr double pitch = 6 * 72 / 96.; // points
    for (const Way& way : MakeWays("pdf|pdf-mask|ps")) {
        const Picture got      = way.got(page);
        // The picture shows the 200 points of the page, and its width tells how many pixels each
        // of them got. The roads need not have the same resolution, so it is worked out for each.
        const int     perPoint = got->Width() / Page::points;
        for (const int line : {50, 150}) {
            // Looks for the darkest pixel of a column within two points above and below the line,
            // so it need not know the exact row. It is compared with the ground five points
            // further down in the same column, which makes it work on paper and under the veil
            // alike.
            const auto isDark = [&](int x) {
                int darkest = 255;
                for (int y = (line - 2) * perPoint; y < (line + 2) * perPoint; ++y)
                    darkest = std::min<int>(darkest, GreenOf(got->GetColAtPixel(x, y)));
                return darkest < GreenOf(got->GetColAtPixel(x, (line + 5) * perPoint)) - 10;
            };
            int dots = 0;
            // Counts the places where light turns to dark, so a dot counts once however many
            // pixels wide it is. The loop starts at 1 because it looks at the column before.
            // Nothing is missed by that, as the lines begin ten points in.
            for (int x = 1; x < got->Width(); ++x)
                dots += isDark(x) && !isDark(x - 1);
            // A line of 180 points holds 180 / 4.5 = 40 dots, and one more or less is allowed for
            // the ends. Dots that run together give far fewer, and a solid line gives only one.
            EXPECT_NEAR(dots, 180 / pitch, 1) << way.name << " " << line;
        }
        Show(*got, "dots-" + way.name);
    }
}

} // namespace
} // namespace test
