// Warps and blend textures on render contexts and render targets
#include "src/fills/Transparency.h"
#include "tests/meshes/Nets.h"

#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/RenderContexts.h>
#include <TovixGDI/RenderTargets.h>

namespace test {
namespace {

// Drawings are made in units of 1/480 pixel on a square of 200 pixels; the usual view transform
// scales them back by 1 / pixel.
constexpr int pixel = 480, side = 200;

CRect InUnits(int left, int top, int right, int bottom) {
    return {left * pixel, top * pixel, right * pixel, bottom * pixel};
}

const CRect meshBox = InUnits(10, 10, 190, 190), shapeBox = InUnits(45, 55, 155, 145);

// Either road, on white
struct Road {
    bool               onTarget;
    CBitmapRC          context;
    BitmapRenderTarget target;

    // Both surfaces are members, but only the chosen one is created and set up; the calls below
    // have to go to that one.
    Road(bool second, bool inks, const T2DLtGeneral& view = T2DLtScale(1.0 / pixel))
        : onTarget(second), context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr) {
        if (onTarget) {
            target.Create({side, side}, inks ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                          BitmapRenderBlendFormat::Opaque);
            target.Clear(CRGBColour(0xFFFFFF));
            target.SetViewTransform(view);
        } else {
            context.Create(CSize(side, side), CBitmapRC::Depth32);
            // White is no ink at all in CMYK, hence 0, but full light in RGB.
            context.Clear(inks ? 0 : 0xFFFFFF);
            context.SetViewTransform(view);
            context.SetDeviceSmoothDraw(true);
        }
    }

    // What is pushed last is applied first: a point passes through the stack from its end to its
    // beginning.
    void Push(const T2DLtGeneral& transform) {
        onTarget ? target.PushWorldTransform(transform) : context.PushWorldTransform(transform);
    }

    // The target gets a distortion made around the mesh, the context a bare pointer; the callers
    // here hold their mesh until the drawing is done.
    void Push(const CPtr<CWarpMesh>& mesh) {
        onTarget ? target.PushDistortion(MakePtr<WarpMeshDistortion>(mesh)) : context.PushMesh(mesh.get());
        Push(T2DLtGeneral());
    }

    void Draw(const T2DArrayPoint& polygon, const CGDIBrush& brush, const CGDIPen& pen = CPenNone()) {
        // The comma with void() drops the result of the call, so that it can be returned from a
        // void function.
        if (onTarget)
            return target.DrawPolygon(polygon, &brush, &pen), void();
        // The sessions need names: as temporaries they would end with their own statement, before
        // the polygon is drawn.
        const CBrushSession brushSession(&context, brush);
        const CPenSession   penSession(&context, pen);
        context.Polygon(polygon);
    }

    void Draw(const CBitmap& picture, const CRect& rect) {
        if (!onTarget)
            return context.DrawBitmap(&picture, rect);
        EXPECT_EQ(target.DrawBitmap(&picture, rect, nullptr, nullptr, RenderTargetBitmapQuality::Bilinear),
                  0);
    }

    View Pixels() {
        // Reading the pixels also checks that nothing drawn so far has put the context into an
        // error.
        EXPECT_FALSE(context.HadError());
        View view        = onTarget ? target.GetBitmap()->GetView() : context.GetBitmap()->GetView();
        view.alphaCounts = false;
        return view;
    }
};

const T2DArrayPoint unclosed(shapeBox, false);

bool IsInked(const View& view, int x, int y) {
    // Looks at three bytes, or four with inks, as the flag adds one. A pixel is inked as soon as
    // one level differs from paper, so faint edge pixels count as well.
    return std::any_of(BytesAt(view, x, y), BytesAt(view, x, y) + 3 + IsInk(view.layout),
                       [&](BYTE level) { return level != (IsInk(view.layout) ? 0 : 255); });
}

// The margin keeps smoothed edges out: with 3, the 7 by 7 pixels around a compared one must be
// inked in `b`.
Difference CompareInside(const View& a, const View& b, int margin = 3) {
    return Compare(a, b, 3 + IsInk(a.layout), margin, [&](int x, int y) { return IsInked(b, x, y); });
}

// Pixels that one has inked, and the other not even within a pixel
int CountStrays(const View& a, const View& b) {
    int strays = 0;
    // Goes both ways, so that missing and surplus ink are both found.
    for (const auto& [one, other] : {std::pair(a, b), {b, a}})
        for (int y = 1; y < side - 1; ++y)
            for (int x = 1; x < side - 1; ++x) {
                // An uninked pixel starts as near and is no stray. Otherwise i walks the 3 by 3
                // pixels around it: i = 5 is one to the right in the same row. The outermost
                // pixels are left out so that this stays in the picture.
                bool near = !IsInked(one, x, y);
                for (int i = 0; !near && i < 9; ++i)
                    near = IsInked(other, x - 1 + i % 3, y - 1 + i / 3);
                strays += !near;
            }
    return strays;
}

TEST(WarpedRoads, AnUnbentMeshChangesNothing) {
    const auto picture = SmoothPicture(100, 80), large = SmoothPicture(400, 400),
               inks = SmoothPicture(100, 80, Layout::Cmyk32);
    CFillBitmap tiled;
    tiled.SetBitmapForFill(large);
    tiled.SetDefaultControls(InUnits(0, 0, 200, 200));
    const auto gradient = CGDIBrush::CreateLinearFillBrush(shapeBox, RGB(200, 60, 0), RGB(160, 90, 60), 200);
    // The fill reaches 50 pixels beyond the surface, and Shake moves a node by at most a tenth of
    // 300, which is 30. Its bent border therefore stays clear of the shape.
    const auto meshFill = FillOf(*MakeGradient(1, 1, InUnits(-50, -50, 250, 250)));
    const CTransparencyFlat half(128);

    const std::function<void(Road&)> scenes[] = {
        [&](Road& road) { road.Draw(unclosed, *gradient); },
        [&](Road& road) { road.Draw(IsInk(road.Pixels().layout) ? *inks : *picture, shapeBox); },
        [&](Road& road) { road.Draw(unclosed, CGDIBrush(&tiled, &half)); },
        [&](Road& road) { road.Draw(unclosed, CGDIBrush(meshFill.get(), nullptr)); },
        [&](Road& road) { road.Draw(unclosed, CBrushNone(), CGDIPen(RGB(9, 90, 9), 14 * pixel)); },
        [&](Road& road) {
        T2DPolyCurve clip;
        clip.AddRect(InUnits(70, 40, 130, 120));
        road.onTarget ? void(road.target.PushClipArea(&clip, {})) : road.context.PushClipCurveArea(clip);
        // On the target road the context draws nothing, so it gets a shade of 0 there.
        road.context.PushShade(road.onTarget ? 0 : 40);
        road.Draw(*picture, shapeBox);
        }};
    const auto aboutMiddle = [](const T2DLtGeneral& change) {
        // Sums of transforms work from left to right: the middle of the surface goes to the
        // origin, is changed there and goes back.
        return T2DLtTranslate(-100 * pixel, -100 * pixel) + change + T2DLtTranslate(100 * pixel, 100 * pixel);
    };
    const T2DLtGeneral plain, turned = aboutMiddle(T2DLtRotate(3000)),
                              mirrored                     = aboutMiddle(T2DLtScale(-1, 1));
    // The first of a pair is pushed before the mesh and acts on what is already bent; the second
    // is pushed after it and acts before the bending.
    const std::pair<T2DLtGeneral, T2DLtGeneral> placings[] = {
        {plain, plain}, {turned, plain}, {plain, turned}, {mirrored, plain}, {turned, mirrored}};

    const auto mesh = MakeWarp(meshBox);
    for (int kind = 0; kind < 4; ++kind)
        for (const auto& scene : scenes)
            for (const auto& placing : placings) {
                SCOPED_TRACE(testing::Message() << "kind " << kind << ", scene " << &scene - scenes
                                                << ", placing " << &placing - placings);
                // Bit 0 of the kind picks the render target and bit 1 the inks, so the four kinds
                // are each road in each colour space.
                Road with(kind & 1, kind & 2), without(kind & 1, kind & 2);
                // The two roads get the same pushes and the same scene, and differ in nothing but
                // the mesh.
                for (Road* road : {&with, &without}) {
                    road->Push(placing.first);
                    if (road == &with)
                        road->Push(mesh);
                    road->Push(placing.second);
                    scene(*road);
                }
                const Difference off = CompareInside(with.Pixels(), without.Pixels());
                EXPECT_LE(off.most, 3); // a bent picture lies on whole pixels
                // Makes sure that enough was compared. Even the 14 pixel line keeps 8 pixels of
                // its width after a margin of 3 on both sides.
                EXPECT_GT(off.pixels, 1200);
                EXPECT_EQ(CountStrays(with.Pixels(), without.Pixels()), 0);
            }
}

TEST(WarpedRoads, AgreeUnderOneArchAndUnderTwo) {
    const auto   outer = MakeWarp(meshBox, 1), inner = MakeWarp(InUnits(40, 40, 160, 160), 4);
    const auto   picture = SmoothPicture(110, 90);
    const CPoint mark(30, 60); // in the picture, which has a pixel for a pixel
    // A black square of 4 by 4 pixels, from 28, 58 to 32, 62, with the mark in its middle.
    const CRect  spot(mark - CSize(2, 2), CSize(4, 4));
    const auto   marked = picture->Clone();
    marked->Clear(0, &spot);

    for (const bool nested : {false, true}) {
        const T2DLtGeneral between = T2DLtScale(0.9) + T2DLtTranslate(9 * pixel, 4 * pixel),
                           last    = T2DLtTranslate(-3 * pixel, 0);
        const auto draw            = [&](bool onTarget, const CBitmap* what) {
            Road road(onTarget, false);
            road.Push(outer);
            road.Push(between);
            if (nested)
                road.Push(inner);
            road.Push(last);
            what ? road.Draw(*what, shapeBox) : road.Draw(unclosed, CGDIBrush(RGB(0, 0, 0)));
            return road.Pixels();
        };
        // Follows the mark by hand through the stack, last push first. It starts at pixel 45 + 30,
        // 55 + 60 = 75, 115, and `last` takes it to 72, 115. Without the inner mesh, `between`
        // makes that 73.8, 107.5, and the outer mesh bends it.
        CPoint landing = last.ApplyTo(shapeBox.TopLeft() + CSize(mark.x * pixel, mark.y * pixel));
        if (nested)
            inner->ApplyTo(&landing, 1);
        landing = between.ApplyTo(landing);
        outer->ApplyTo(&landing, 1);

        // The black shape serves as the outline that the bent pictures must fill, neither less nor
        // more than a pixel off.
        const View solid = draw(false, nullptr);
        EXPECT_LE(Compare(solid, draw(true, nullptr), 3, 0, [](int, int) { return true; }).most, 3);
        EXPECT_LE(CompareInside(draw(false, picture.get()), draw(true, picture.get())).most, 2);
        for (const bool onTarget : {false, true}) {
            const View drawn = draw(onTarget, marked.get());
            Show(drawn, "warp-" + std::to_string(nested) + std::to_string(onTarget));
            EXPECT_EQ(CountStrays(drawn, solid), 0);
            // Byte 1 is the middle channel, which is at least 140 all over the picture. A value
            // under 40 can only come from the black mark.
            EXPECT_LT(BytesAt(drawn, landing.x / pixel, landing.y / pixel)[1], 40);
        }
    }
}

TEST(WarpedRoads, HostileZoomPaintsOnlyWhatShows) {
    const auto outer = MakeWarp(meshBox, 1), inner = MakeWarp(meshBox, 2);
    const auto picture = BitmapOf(Layout::Bgr24, {0x203040});
    const auto even    = CGDIBrush::CreateLinearFillBrush(shapeBox, 0x403020, 0x403020);
    for (const int kind : {0, 1, 2}) {
        // One pixel of the drawing becomes 5000, so the shape would be 550000 pixels wide. Whoever
        // prepares the whole of it, and not the part that shows, runs out of memory or time.
        Road road(kind == 2, false, T2DLtTranslate(-100 * pixel, -75 * pixel) + T2DLtScale(5000.0 / pixel));
        road.Push(outer);
        road.Push(inner);
        // Kind 0 is the gradient on the context, kind 1 the picture on the context and kind 2 the
        // picture on the target.
        kind ? road.Draw(*picture, shapeBox) : road.Draw(unclosed, *even);
        const View drawn = road.Pixels();
        // Comparing a view with itself without a margin just counts its inked pixels, and here the
        // surface must be full.
        EXPECT_EQ(CompareInside(drawn, drawn, 0).pixels, side * side) << kind;
        // The picture's colour and the gradient's have the same middle byte, so one check does for
        // both.
        EXPECT_EQ(BytesAt(drawn, 100, 100)[1], 0x30);
    }
}

// A mesh that moves a shape out of the picture that another has bent
CPtr<CWarpMesh> MakeMovingWarp() {
    const auto moving = MakeWarp(InUnits(-20, -20, 220, 220), 0);
    // MakeWarp turns the bending of fills on; here only outlines are to move.
    moving->SetWarpFill(false);
    return moving;
}

TEST(WarpedRoads, TilesOfTheDeviceAreTheWhole) {
    const auto picture  = BitmapOf(Photograph(90, 70));
    const auto gradient = CGDIBrush::CreateLinearFillBrush(meshBox, RGB(255, 0, 0), RGB(0, 0, 255));
    const auto moving = MakeMovingWarp(), bending = MakeWarp(meshBox, 5);
    for (const bool moved : {false, true})
        for (const bool onTarget : {false, true}) {
            const auto draw = [&](Road& road) {
                road.Draw(T2DArrayPoint(meshBox, true), *gradient);
                road.Draw(*picture, shapeBox);
            };
            Road whole(onTarget, false), tiled(onTarget, false);
            for (Road* const road : {&whole, &tiled}) {
                if (moved)
                    road->Push(moving);
                road->Push(bending);
            }
            draw(whole);
            for (int i = 0; i < 16; ++i) {
                // The 16 tiles cover the 200 pixels in four rows of four without overlap: i = 6 is
                // column 2 of row 1, from 100, 50.
                const CRect tile(CPoint(i % 4 * 50, i / 4 * 50), CSize(50, 50));
                onTarget ? void(tiled.target.SetDeviceClipRect(tile))
                         : void(tiled.context.SetDeviceClipRect(tile));
                // The complete scene is drawn again for each tile, and the device clip alone keeps
                // it to its 50 pixels.
                draw(tiled);
            }
            EXPECT_LE(Compare(whole.Pixels(), tiled.Pixels()).most, onTarget ? 0 : 2) << moved << onTarget;
        }
}

TEST(WarpedRoads, ABrushRecoloursTheBentPicture) {
    const auto mesh = MakeWarp(meshBox, 1);
    Road       road(false, false), outline(false, false);
    road.Push(mesh);
    outline.Push(mesh);
    road.context.SetRCFlag(RC_Flags::RecolourBitmaps, true);
    const CBrushSession red(&road.context, RGB(255, 0, 0));
    road.Draw(*BitmapOf(Layout::Bgr24, {0x606060}), shapeBox);
    outline.Draw(unclosed, CGDIBrush());
    EXPECT_EQ(CountStrays(road.Pixels(), outline.Pixels()), 0);
    // The shape begins at row 55, so row 47 has ink only because the arch has lifted it. Bytes 2
    // and 0 are red and blue, equal in the grey picture and apart once the brush has coloured it.
    EXPECT_GT(BytesAt(road.Pixels(), 100, 47)[2], BytesAt(road.Pixels(), 100, 47)[0] + 50);
}

TEST(WarpedRoads, ADistortionThatLeavesFillsAloneCutsPicturesToTheBentShape) {
    const auto mesh = MakeWarp(meshBox, 1);
    mesh->SetWarpFill(false);
    Road target(true, false), context(false, false), unbent(true, false);
    target.Push(mesh);
    context.Push(mesh);
    for (Road* const road : {&target, &context, &unbent})
        road->Draw(*SmoothPicture(90, 90), shapeBox);
    const View cut = target.Pixels(), whole = unbent.Pixels();
    EXPECT_LE(CountStrays(cut, context.Pixels()), 2);
    // The bent outline must differ clearly from the plain one, or the comparison below would prove
    // nothing.
    EXPECT_GT(CountStrays(cut, whole), 50);
    const auto inBoth = [&](int x, int y) { return IsInked(cut, x, y) && IsInked(whole, x, y); };
    // Where both have ink the pixels are identical: the picture stays in its place, and just its
    // outline follows the mesh.
    EXPECT_EQ(Compare(cut, whole, 3, 2, inBoth).most, 0);
}

// In it the shape has the colours of the picture's border, and in its parts as in the whole.
TEST(WarpedRoads, AShapeIsFilledWhereItHasLeftABentPicture) {
    const auto picture = SmoothPicture(90, 70);
    const auto moving = MakeMovingWarp(), bending = MakeWarp(shapeBox, 3);
    for (const T2DLtGeneral& between : {T2DLtGeneral(), T2DLtGeneral(T2DLtShearX(0.3))}) {
        Road solid(false, false), context(false, false), target(true, false);
        for (Road* const road : {&solid, &context, &target}) {
            // The bending mesh, pushed last, acts first and takes the picture along. The moving
            // mesh then shifts the outline alone, so parts of the shape come to lie where the bent
            // picture has no pixels.
            road->Push(moving);
            road->Push(between);
            road->Push(bending);
            road == &solid ? road->Draw(unclosed, CGDIBrush(RGB(0, 0, 0))) : road->Draw(*picture, shapeBox);
        }
        Show(target.Pixels(), "moved-shape");
        // No strays means that the picture covers the moved shape completely, also beyond its own
        // border.
        EXPECT_EQ(CountStrays(context.Pixels(), solid.Pixels()), 0);
        EXPECT_EQ(CountStrays(target.Pixels(), solid.Pixels()), 0);
        EXPECT_LE(CompareInside(context.Pixels(), target.Pixels()).mean, 2);
    }
}

// ---- Blend textures

// Hides the left one of two pixels, and leaves the right one half
RenderTargetBlendTextureOptions MakeTexture(int strength, int matte) {
    const auto fill = MakePtr<CFillBitmap>();
    fill->SetBitmapForFill(BitmapOf(Layout::Grey8, {0, 128}));
    fill->SetControlsForNonTiling(CRect(0, 0, 2, 1));
    fill->SetShade(strength);
    return {fill, matte};
}

TEST(BlendTexture, FadesShapesAndPicturesAndMayLayThemOnPaper) {
    // A strength of 0 leaves the paint whole. At 255 the texture's 128 becomes the alpha 0x80, and
    // at 128 it is 128 * 128 / 255 = 64, or 0x40. With a matte of 1 the paint is mixed with paper
    // and stays opaque: half red on white is FF7F7F, and half the inks are 80.
    struct Case {
        bool  inks;
        int   strength, matte;
        Words wanted;
    } const cases[] = {{false, 0, 1, {0xFFFF0000, 0xFFFF0000}}, {false, 255, 0, {0, 0x80FF0000}},
                       {false, 128, 0, {0, 0x40FF0000}},        {false, 255, 1, {0xFFFFFFFF, 0xFFFF7F7F}},
                       {true, 255, 0, {0, 0x8000FFFF00}},       {true, 255, 1, {0xFF00000000, 0xFF00808000}}};
    for (const auto& [inks, strength, matte, wanted] : cases)
        for (int way = 0; way < 3; ++way) {
            const CCMYKColour redInk(0x00FFFF00);
            const CGDIBrush   brush   = inks ? CGDIBrush(&redInk) : CGDIBrush(RGB(255, 0, 0));
            const auto        picture = inks ? BitmapOf(Layout::Cmyka40, Words(2, 0xFF00FFFF00))
                                             : BitmapOf(Layout::Bgr32, Words(2, 0xFFFF0000));
            Sheet             sheet(2, 1, inks);
            const CRect       all(0, 0, 2, 1);
            sheet.PushBlendTexture(MakeTexture(strength, matte));
            if (way == 0)
                sheet.DrawRectangle(all, &brush, nullptr);
            else if (way == 1)
                sheet.DrawBitmap(picture.get(), all, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);
            else
                sheet.DrawDeviceBitmap(picture.get(), all, nullptr);
            EXPECT_EQ(sheet.GetWords(), wanted) << inks << " " << strength << " " << matte << " " << way;
        }
}

TEST(BlendTexture, WhitensOnlyUnderAMask) {
    Sheet           sheet(2, 1);
    const CGDIBrush red(RGB(255, 0, 0));
    sheet.PushBlendTexture(MakeTexture(255, 1));
    sheet.DrawDeviceBitmap(BitmapOf(Layout::Grey8, {0, 255}).get(), {0, 0, 2, 1}, &red);
    // The mask is 0 on the left, so nothing is laid there, not even the white that the matte gives
    // a hidden pixel elsewhere. On the right the mask is full, and red is half mixed with white.
    EXPECT_EQ(sheet.GetWords(), (Words{0, 0xFFFF7F7F}));
}

} // namespace
} // namespace test
