/*
 * Draws pictures onto targets in memory and compares the pixels with words written out by hand,
 * with pixman, or with a second way of drawing the same thing. Small helpers build a bitmap or a
 * brush, and a `Sheet` starts empty, so a word of 0 in a result means that nothing was drawn
 * there. The tests go from world space to device space and on to pictures as fills. After that one
 * scene with many kinds of drawing is made whole and in tiles, and the last tests give input that
 * cannot be drawn, is extreme, or is the target itself.
 */
#include "src/attributes/Pictures.h"
#include "src/attributes/Brush.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/GDIColourTransform.h"
#include "src/colour/RGBColour.h"
#include "src/fills/Transparency.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/rendertarget/BitmapDeviceRenderTarget.h"
#include "src/strokes/LineStyleStroke.h"
#include "tests/rendertarget/PictureTools.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>
#include <pixman.h>

#include <functional>
#include <thread>

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;
using test::BitmapOf;
using test::Sheet;
using test::Words;
using TovixPixels::Layout;
using TovixPixels::View;
namespace Quality = RenderTargetBitmapQuality;

namespace {

// The constants have 64 bits because `Words` also holds pixels of five bytes, four inks and alpha.
constexpr uint64_t red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, black = 0xFF000000,
                   white = 0xFFFFFFFF;

// Alpha is forced to 255 after the noise is made. Otherwise its random alpha would blend with the
// sheet, and the bytes drawn could not be expected to equal those of the picture.
CPtr<CBitmap> OpaqueNoise(Layout layout, int width, int height) {
    const View noise = test::Noise(layout, width, height);
    Kernel::SetAlpha(noise, 255);
    return BitmapOf(noise);
}

// The layout has alpha, and the profile test below relies on that to tell this bitmap from one of
// 24 bits.
CPtr<CBitmap> Photograph(int width, int height) {
    const View view = test::Blank(Layout::Bgr32, width, height);
    Kernel::CopyPixels(view, test::Photograph(width, height));
    return BitmapOf(view);
}

// The fill handed in is changed and returned, so a caller can pass a `CTransparencyBitmap` and
// ignore the result. Without one, each call makes a new fill.
CPtr<CFillBitmap> Stretched(CPtr<CBitmap> picture, const CRect& rect,
                            CPtr<CFillBitmap> fill = MakePtr<CFillBitmap>()) {
    fill->SetBitmapForFill(picture);
    fill->SetControlsForNonTiling(rect);
    return fill;
}

// Paints one row of `width` pixels, with the picture or colour of the fill at a scale of one unit
// to a pixel.
Words Filled(const CFill& fill, int width, bool inks = false,
             const CFill* transparency = CTransparency::GetNull()) {
    Sheet           sheet(width, 1, inks);
    const CGDIBrush brush(&fill, transparency);
    sheet.DrawRectangle({0, 0, width, 1}, &brush, nullptr);
    return sheet.GetWords();
}

// There is no fill to recolour with, only a flat transparency. A level of 64 gives an opaque
// picture an alpha of 0x40.
CGDIBrush Fading(BYTE level) { return {CFill::GetNull(), MakePtr<CTransparencyFlat>(level).get()}; }

int Count(const View& view, uint64_t word) { return int(std::ranges::count(test::WordsOf(view), word)); }

struct Resource : IPictureResource {
    CPtr<const CBitmap> picture;

    // The picture is handed out only to a caller that asks for the full one, so the tests that use
    // it fail if the target settles for less. Without a picture both answers are null.
    CPtr<const CBitmap> GetBitmap(bool full) const override { return full ? picture : nullptr; }
    const TCFileName&   GetFileName() const override {
        // A reference is returned, so the name has to outlive the call.
        static const TCFileName name(u"holiday.png");
        return name;
    }
    CSize GetOriginalSize() const override { return {}; }
};

// Of three by three tiles of 8 pixels: red corners, sides of green and black, a blue centre
CPtr<CBitmap> FramePicture() {
    Words words;
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 24; ++x) {
            // Counts in how many directions the pixel lies in the middle tile: none is a corner,
            // two the centre, one a side. Sides change colour halfway along their length, so (10,
            // 3) on the top side is green and (3, 14) on the left one is black.
            const int middles = (x / 8 == 1) + (y / 8 == 1);
            words.push_back(middles == 0                ? red
                            : middles == 2              ? blue
                            : (x / 8 == 1 ? x : y) < 12 ? green
                                                        : black);
        }
    return BitmapOf(Layout::Bgr32, words, 24);
}

CFrameParams HollowFrame() {
    CFrameParams frame;
    frame.portal       = {8, 8, 16, 16};
    frame.cutoutCentre = true;
    return frame;
}

// Every way that a picture gets onto a page of 800 by 600
void DrawScene(BitmapRenderTarget& target) {
    // Bitmaps and fills are made anew in each call, so the four threads of the tiling test share
    // none of these.
    const auto photo = Photograph(120, 90), small = Photograph(12, 9);
    // Nine to a row, 87 pixels apart: quality 10 is drawn at (97, 77). Twelve pixels become 80, an
    // enlargement where the filters can differ visibly.
    for (int quality = 0; quality < sampleFilterCount; ++quality)
        target.DrawBitmap(small.get(),
                          CRect(CPoint(10 + quality % 9 * 87, 10 + quality / 9 * 67), CSize(80, 60)), nullptr,
                          nullptr, Quality::Type(quality));

    const auto tiles = MakePtr<CFillBitmap>();
    tiles->SetBitmapForFill(photo);
    tiles->SetControlsForTiling({100, 250}, {140, 235}, {89, 220});
    const CGDIBrush tiled(tiles.get(), CTransparency::GetNull());
    target.DrawEllipse({10, 150, 260, 370}, &tiled, nullptr, 0, 36000);
    tiles->SetWantInvertedTiling(true);
    tiles->SetGradientRecolour(true);
    // The old stops have to go first, so that the ramp has these two alone, from dark red at 0 to
    // light blue at 10000.
    tiles->Clear();
    tiles->Add(CRGBColour(0x600000), 0);
    tiles->Add(CRGBColour(0x00E0FF), 10000);
    target.DrawRectangle({275, 150, 520, 370}, &tiled, nullptr);

    const auto fade = MakePtr<CTransparencyBitmap>();
    Stretched(photo, {535, 150, 790, 370}, fade);
    const CGDIBrush faded(MakePtr<CFillSolid>(RGB(160, 0, 60)).get(), fade.get());
    target.DrawRectangle({535, 150, 790, 370}, &faded, nullptr);

    const auto gradient =
        CGDIBrush::CreateLinearFillBrush({0, 0, 240, 180}, RGB(200, 0, 0), RGB(0, 0, 200), 200);
    target.PushWorldTransform(T2DLtRotate(1200) + T2DLtTranslate(10, 400));
    target.DrawBitmap(photo.get(), {0, 0, 240, 180}, gradient.get(), nullptr, Quality::CatmullRom);
    target.PopWorldTransform();

    target.DrawTiledFrame(FramePicture().get(), {300, 390, 540, 590}, {}, HollowFrame(), nullptr,
                          Quality::Bilinear);
    target.DrawDeviceBitmap(photo.get(), {360, 445, 480, 535}, nullptr);
    const CGDIBrush teal(RGB(0, 120, 120));
    // A bitmap of greys is drawn with a brush here, which makes it a mask for the teal and not a
    // picture of its own.
    target.DrawDeviceBitmap(BitmapOf(*fade->GetGreyScaleCache()).get(), {560, 390, 680, 480}, &teal);
    target.DrawBitmapResource(nullptr, {690, 390, 790, 590}, nullptr, Quality::Nearest);
}

} // namespace

TEST(TargetPictures, ATransparencyWithoutItsPictureShowsNothing) {
    const CTransparencyBitmap lost;
    const CFillSolid          black;
    // Had the lost picture counted as no transparency at all, the strip would be solid black. It
    // has to look as if there were no fill.
    EXPECT_EQ(Filled(black, 2, false, &lost), Filled(*CFill::GetNull(), 2));
}

// ---- In world space

TEST(TargetPictures, UnscaledTheyAreTheirOwnBytesAtEveryQuality) {
    for (const bool inks : {false, true}) {
        const auto picture = OpaqueNoise(inks ? Layout::Cmyka40 : Layout::Bgr32, 37, 11);
        for (int quality = 0; quality < sampleFilterCount; ++quality) {
            Sheet sheet(37, 11, inks);
            // At 72000 units to an inch and 96 pixels to an inch, a pixel is 750 units. The
            // rectangle therefore covers pixels 3 to 40 and 100 to 111, and the shift moves it to
            // the corner of the sheet. Rounding in these products must not make a filter mix
            // neighbours.
            sheet.SetViewTransform(T2DLtScale(96. / 72000) + T2DLtTranslate(-3, -100));
            EXPECT_EQ(sheet.DrawBitmap(picture.get(), {3 * 750, 100 * 750, 40 * 750, 111 * 750}, nullptr,
                                       nullptr, Quality::Type(quality)),
                      0);
            EXPECT_EQ(sheet.GetWords(), test::WordsOf(*picture)) << quality;
        }
    }
}

TEST(TargetPictures, MirroredAndTurnedByQuartersTheyAreTheirOwnPixelsToo) {
    constexpr int side    = 11;
    const auto    picture = OpaqueNoise(Layout::Bgr32, side, side);
    const Words   own     = test::WordsOf(*picture);
    for (const int mirror : {1, -1})
        for (int quarters = 0; quarters < 4; ++quarters) {
            // Turns and mirrors about the middle of the picture, so that it covers the same square
            // afterwards.
            const T2DLtGeneral placed = T2DLtTranslate(-0.5 * side, -0.5 * side) + T2DLtScale(mirror, 1) +
                                        T2DLtRotate(9000 * quarters) + T2DLtTranslate(0.5 * side, 0.5 * side);
            Words turned(own.size());
            for (int i = 0; i < side * side; ++i) {
                // Expected places come from the middles of pixels. A slight rounding error in the
                // rotation then cannot push a point into the next pixel when it is truncated.
                // Unmirrored, half a turn takes (0.5, 0.5) to (10.5, 10.5), which is pixel (10,
                // 10).
                const T2DDblPoint centre = placed.ApplyTo(T2DDblPoint(i % side + 0.5, i / side + 0.5));
                turned[int(centre.y) * side + int(centre.x)] = own[i];
            }
            for (int quality = 0; quality < sampleFilterCount; ++quality) {
                Sheet sheet(side, side);
                sheet.PushWorldTransform(placed);
                sheet.DrawBitmap(picture.get(), {0, 0, side, side}, nullptr, nullptr, Quality::Type(quality));
                EXPECT_EQ(sheet.GetWords(), turned) << mirror << " " << quarters << " " << quality;
            }
        }
}

TEST(TargetPictures, TheyFillTheirRectangleWhicheverWayItRuns) {
    const auto picture = BitmapOf(Layout::Bgr32, {red, green});
    const auto drawn   = [&](const CRect& rect) {
        Sheet sheet(6, 1);
        sheet.DrawBitmap(picture.get(), rect, nullptr, nullptr, Quality::Nearest);
        return sheet.GetWords();
    };
    EXPECT_EQ(drawn({1, 0, 5, 2}), (Words{0, red, red, green, green, 0}));
    // With left and right exchanged the picture is mirrored, not dropped as empty.
    EXPECT_EQ(drawn({5, 0, 1, 2}), (Words{0, green, green, red, red, 0}));
}

TEST(TargetPictures, TurnedAndScaledTheyMatchPixman) {
    const auto         picture = Photograph(64, 48);
    // The picture grows to about 173 by 149 pixels around the middle of the sheet. The corners of
    // the sheet are 57 pixels from there, less than half of 149, so the border of the picture
    // stays out of view and only the filter is compared.
    const T2DLtGeneral place =
        T2DLtTranslate(-32, -24) + T2DLtScale(2.7, 3.1) + T2DLtRotate(2500) + T2DLtTranslate(40, 40);
    Sheet sheet(80, 80);
    sheet.SetWorldTransform(place);
    sheet.DrawBitmap(picture.get(), {0, 0, 64, 48}, nullptr, nullptr, Quality::Bilinear);

    const auto wrap = [](const View& view) {
        // The pixman image uses the memory of the view without a copy, so what is composited into
        // `to` can be read from `theirs`. The deleter releases the image but not the pixels.
        return std::shared_ptr<pixman_image_t>(
            pixman_image_create_bits(PIXMAN_a8r8g8b8, view.width, view.height,
                                     reinterpret_cast<uint32_t*>(view.bits), int(view.pitch)),
            pixman_image_unref);
    };
    const View               theirs = test::Blank(Layout::Bgr32, 80, 80);
    const auto               from = wrap(*picture), to = wrap(theirs);
    // Pixman's transform leads from the destination back to the source, hence the inverse. It is
    // then converted to the fixed point numbers that pixman works with.
    const T2DLtGeneral       back = place.GetInverse();
    const pixman_f_transform exact{
        {{back.m11, back.m12, back.m13}, {back.m21, back.m22, back.m23}, {0, 0, 1}}};
    pixman_transform_t fixed;
    pixman_transform_from_pixman_f_transform(&fixed, &exact);
    pixman_image_set_transform(from.get(), &fixed);
    pixman_image_set_filter(from.get(), PIXMAN_FILTER_BILINEAR, nullptr, 0);
    pixman_image_composite32(PIXMAN_OP_SRC, from.get(), nullptr, to.get(), 0, 0, 0, 0, 0, 0, 80, 80);

    const View ours = sheet.GetView();
    for (int y = 0; y < 80; ++y)
        for (int i = 0; i < 4 * 80; ++i)
            ASSERT_NEAR(ours.Row(y)[i], theirs.Row(y)[i], 3); // its weights have 7 bits, and it truncates
}

TEST(TargetPictures, TheBrushRecoloursFadesAndBlendsThem) {
    const auto greys = BitmapOf(Layout::Grey8, {0, 128, 255});
    const auto drawn = [&](const CGDIBrush& brush, bool inks = false, int times = 1) {
        Sheet sheet(3, 1, inks);
        while (times--)
            sheet.DrawBitmap(greys.get(), {0, 0, 3, 1}, &brush, nullptr, Quality::Bilinear);
        return sheet.GetWords();
    };
    const CCMYKColour cyan(0xC8000000);
    // Black takes the colour of the brush, white stays white, and 128 comes out halfway between
    // them.
    EXPECT_EQ(drawn(CGDIBrush(RGB(255, 0, 0))), (Words{red, 0xFFFF8080, white}));
    // Ink is scaled by the darkness of the grey: 200 * 127 / 255 is 99.6, which comes out as 0x63.
    // White gets no ink.
    EXPECT_EQ(drawn(CGDIBrush(&cyan), true), (Words{0xFF000000C8, 0xFF00000063, 0xFF00000000}));
    // Only alpha changes. The colours in a sheet are not multiplied by it, so 0x80 stays 0x80.
    EXPECT_EQ(drawn(Fading(64)), (Words{0x40000000, 0x40808080, 0x40FFFFFF}));

    const auto multiplying = MakePtr<CFillNone>();
    multiplying->SetBlendMode(Fill::Multiply);
    // The first drawing meets an empty sheet and leaves the picture as it is. The second
    // multiplies it with itself: 128 * 128 / 255 is 64, or 0x40.
    EXPECT_EQ(drawn({multiplying.get(), CTransparency::GetNull()}, false, 2),
              (Words{black, 0xFF404040, white}));
}

// An edge whose ink reaches from the outline inwards
CGDIBrush Torn(double width) {
    CLineStyleStroke torn(width);
    const auto       ink = MakePtr<CMemoryBitmap>(64, 32, 8, Kernel::ColourOrder::Grey);
    for (int y = 0; y < 32; ++y)
        std::fill_n(ink->GetView().Row(y), 64, y > 12 ? 255 : 0);
    torn.GetStroke().SetTexture(ink.get());
    torn.SetAddOuter(false);
    return {CFill::GetNull(), CTransparency::GetNull(), &torn};
}

TEST(TargetPictures, ATornOneLeavesNoLineBesideIt) {
    const CGDIBrush brush = Torn(20000);
    // A thousand units are one pixel, so the right and bottom edges end 0, 0.3, 0.5 or 0.7 of a
    // pixel past a whole one. Such partly covered edges are where a stray line could show.
    for (const int beyond : {0, 300, 500, 700})
        for (const bool turned : {false, true}) {
            Sheet page(220, 130);
            page.SetViewTransform(T2DLtScale(0.001));
            if (turned)
                page.PushWorldTransform(T2DLtTranslate(-100000, -55000) + T2DLtRotate(18000) +
                                        T2DLtTranslate(110000, 65000));
            page.DrawBitmap(Photograph(300, 150).get(), {10000, 10000, 190000 + beyond, 100000 + beyond},
                            &brush, nullptr, Quality::Bilinear);
            const View drawn = page.GetView();
            // Rim columns and rows of which most is empty
            for (int x = 5; x < 215; ++x) {
                // The picture is 90 pixels high. A column through it has more than 70 pixels with
                // alpha and a column beside it has none, so a count in between is a remnant of the
                // edge.
                int marked = 0;
                for (int y = 0; y < 130; ++y)
                    marked += drawn.Row(y)[4 * x + 3] != 0;
                EXPECT_TRUE(marked == 0 || marked > 70) << x << ' ' << beyond << turned << ' ' << marked;
            }
        }
}

TEST(TargetPictures, AMaskFadesOnlyWhatItLiesOn) {
    Sheet sheet(4, 1, true);
    // The mask has two pixels and lies on columns 1 and 2, which take its values as alpha. Columns
    // 0 and 3 are outside it and stay opaque. Black becomes black ink alone.
    sheet.RasterizeBitmap(BitmapOf(Layout::Grey8, {0}).get(), BitmapOf(Layout::Grey8, {0x40, 0x80}).get(),
                          {0, 0, 4, 1}, {1, 0, 4, 1}, nullptr, Quality::Nearest);
    EXPECT_EQ(sheet.GetWords(), (Words{0xFFFF000000, 0x40FF000000, 0x80FF000000, 0xFFFF000000}));
}

TEST(TargetPictures, AtAPixelTheyIgnoreTheTransform) {
    Sheet sheet(4, 1);
    sheet.SetViewTransform(T2DLtScale(3));
    // Given a point, the picture is placed in device pixels at its own size. With the view applied
    // it would start at column 3.
    EXPECT_TRUE(sheet.RasterizeBitmap(BitmapOf(Layout::Bgr32, {red, green}).get(), CPoint(1, 0), nullptr));
    EXPECT_EQ(sheet.GetWords(), (Words{0, red, green, 0}));
}

TEST(TargetPictures, ATornOneAtAPixelKeepsItsPlaceWhereTheViewIsTurned) {
    const CGDIBrush brush = Torn(10000);
    const auto      draw  = [&](TCAngle turn) {
        Sheet page(160, 160);
        // The view turns by 30 degrees while the picture is placed by pixels and stays upright.
        // The edge, 10 pixels wide at this scale, has to stay with it.
        page.SetViewTransform(T2DLtScale(0.001) + T2DLtRotate(turn));
        EXPECT_TRUE(page.RasterizeBitmap(Photograph(80, 50).get(), CPoint(40, 50), &brush));
        return page.GetWords();
    };
    const Words upright = draw(0), turned = draw(3000);
    int         drawn = 0, differ = 0;
    for (size_t i = 0; i < upright.size(); ++i) {
        drawn += upright[i] != 0;
        differ += (upright[i] != 0) != (turned[i] != 0);
    }
    // Enough of the 80 by 50 pixels must be drawn for the comparison to mean something. Then fewer
    // than 20 pixels may be covered in one drawing and empty in the other.
    EXPECT_GT(drawn, 70 * 40);
    EXPECT_LT(differ, 20);
}

TEST(TargetPictures, UnderADistortionItsPictureIsDrawnWhereItSays) {
    struct Shift : RenderTargetDistortion {
        bool IsDistortFills() const override { return true; }
        bool IsDistortLineStyles() const override { return true; }
        void DistortPolyPolygon(T2DPolyPolygon&, double) const override {}

        CPtr<CBitmap> DistortBitmap(CPtr<const CBitmap> picture, const CRect& world,
                                    const T2DLtGeneral& toOwnSpace, const T2DLtGeneral&, CRect& device,
                                    const CRect*) const override {
            // The distortion itself decides where the picture goes by filling in `device`.
            // Returning null for a rectangle that starts left of 0 stands for failure, which
            // `DrawBitmap` reports as 1.
            device = toOwnSpace.ApplyTo(world, false);
            return world.left < 0 ? nullptr : picture->Clone();
        }
    };
    const auto picture = BitmapOf(Layout::Bgr32, {red, green});
    Sheet      sheet(5, 1);
    sheet.PushWorldTransform(T2DLtTranslate(1, 0));
    sheet.PushDistortion(MakePtr<Shift>());
    sheet.PushWorldTransform(T2DLtTranslate(7, 0)); // leads into its own space
    sheet.PushWorldTransform(T2DLtTranslate(2, 0));
    EXPECT_EQ(sheet.DrawBitmap(picture.get(), {0, 0, 2, 1}, nullptr, nullptr, Quality::Nearest), 0);
    EXPECT_EQ(sheet.DrawBitmap(picture.get(), {-1, 0, 2, 1}, nullptr, nullptr, Quality::Nearest), 1);
    // Only the shift by 2 is in `toOwnSpace`, so the picture covers pixels 2 and 3. The shift by 1
    // from before the distortion and the 7 that leads into its space must not be added.
    EXPECT_EQ(sheet.GetWords(), (Words{0, 0, red, green, 0}));
}

TEST(TargetPictures, AFrameShowsItsTilesAndIsRecolouredAsPicturesAre) {
    Resource resource;
    resource.picture = FramePicture();
    Sheet sheet(48, 32);
    sheet.DrawTiledFrameResource(&resource, {0, 0, 48, 32}, HollowFrame(), nullptr, Quality::Bilinear);
    // The four corners keep their 64 pixels each. The horizontal sides grow to 32 by 8 and the
    // vertical ones to 8 by 16, and half of each is green: 2 * 128 + 2 * 64 = 384. The hole of 32
    // by 16 stays untouched.
    EXPECT_EQ(Count(sheet.GetView(), red), 4 * 64);
    EXPECT_EQ(Count(sheet.GetView(), green), (2 * 4 + 2 * 2) * 32);
    EXPECT_EQ(Count(sheet.GetView(), 0), 32 * 16);

    resource.picture = BitmapOf(Layout::Bgr32, Words(24 * 24, black), 24);
    const CGDIBrush brush(RGB(255, 0, 0));
    Sheet           recoloured(48, 32);
    recoloured.DrawTiledFrameResource(&resource, {0, 0, 48, 32}, HollowFrame(), &brush, Quality::Bilinear);
    // Black takes the colour of the brush, so whatever the frame covers is red: 1536 pixels less
    // the 512 of the hole.
    EXPECT_EQ(Count(recoloured.GetView(), red), 48 * 32 - 32 * 16);
}

TEST(TargetPictures, AMissingOneIsACrossedBox) {
    const auto drawn =
        [](BitmapRenderTarget&& target, const Resource& resource, const CRect& rect, CRect crop = {}) {
        target.Create({120, 60}, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        // An empty `crop` means no clip at all. Pushing it would leave nothing to draw on.
        if (!crop.IsRectEmpty())
            target.PushClipArea(T2DPolyPolygon(crop), {});
        target.DrawBitmapResource(&resource, rect, nullptr, Quality::Nearest);
        auto colours = test::ColoursOf(*target.GetBitmap());
        // Alpha is dropped so that colours can be compared as plain RGB.
        for (auto& colour : colours)
            colour &= 0xFFFFFF;
        return colours;
    };
    Resource   resource;
    const auto box = drawn(BitmapRenderTarget(), resource, {10, 10, 110, 50});
    // Points on the left and top edges, the crossing in the middle, and one on each diagonal. The
    // diagonals fall or rise by 40 over 100 pixels: 75 columns from the left one of them is at 10
    // + 30 = 40. A line may lie between two rows, so the darker of the pixel and the one above
    // counts.
    for (const CPoint inked :
         {CPoint(10, 30), CPoint(60, 10), CPoint(60, 30), CPoint(85, 40), CPoint(35, 40)})
        EXPECT_LT(std::min(box[inked.y * 120 + inked.x] & 255, box[(inked.y - 1) * 120 + inked.x] & 255),
                  130u)
            << inked.x << ", " << inked.y;
    EXPECT_EQ(box[40 * 120 + 60], 0xFFFFFFu);
    // The rectangle is far larger than the clip, yet the box must be drawn around the part that
    // can be seen, so it equals the first one.
    EXPECT_EQ(drawn(BitmapRenderTarget(), resource, {0, 0, 500, 500}, {10, 10, 110, 50}), box);

    resource.picture = BitmapOf(Layout::Bgr32, {green});
    EXPECT_EQ(std::ranges::count(drawn(BitmapRenderTarget(), resource, {10, 10, 110, 50}), 0x00FF00),
              100 * 40);
}

TEST(TargetPictures, AMissingOneIsNamedWhateverTheUnitOfThePage) {
    for (const int units : {1, 750}) {
        const auto inked = [&](const CString& name) {
            BitmapRenderTarget target;
            target.Create({300, 100}, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
            target.SetViewTransform(T2DLtScale(1. / units));
            // The box measures 280 by 90 pixels in both units, so the size of the letters must
            // follow the view and not the raw numbers.
            target.DrawPictureBox(CRect(10 * units, 5 * units, 290 * units, 95 * units), name, false);
            test::Show(*target.GetBitmap(), "named-box");
            return std::ranges::count_if(test::ColoursOf(*target.GetBitmap()),
                                         [](auto colour) { return (colour & 255) < 128; });
        };
        EXPECT_GT(inked(u"missing.png"), 100) << units;
        // Without a name no pixel is darker than 128, so the dark pixels counted above belong to
        // the lettering.
        EXPECT_EQ(inked({}), 0);
    }
}

// ---- In device space

TEST(TargetPictures, InDeviceSpaceEveryRoadGivesTheSamePixels) {
    const CGDIBrush half  = Fading(128);
    const auto      drawn = [](Layout layout, const CGDIBrush* brush, bool clipped) {
        Sheet sheet(4, 1);
        if (clipped) {
            T2DArrayPoint triangle;
            // The triangle covers the whole sheet, so it hides nothing, but as it is no rectangle
            // the picture has to be drawn through a general clip.
            triangle.assign({{-9, -9}, {99, -9}, {-9, 99}});
            sheet.PushClipArea(T2DPolyPolygon(triangle), {});
        }
        sheet.SetWorldTransform(T2DLtScale(5));
        const View view = test::Blank(layout, 2, 1);
        Kernel::CopyPixels(view, test::Picture(Layout::Bgr32, {red, blue}));
        // Neither the scale by 5 nor the width of 8 in the rectangle stretches the picture. Its
        // two pixels land on columns 1 and 2.
        sheet.DrawDeviceBitmap(BitmapOf(view).get(), {1, 0, 9, 1}, brush);
        return sheet.GetWords();
    };
    for (const Layout layout : {Layout::Bgr32, Layout::Bgr24})
        for (const bool clipped : {false, true}) {
            EXPECT_EQ(drawn(layout, nullptr, clipped), (Words{0, red, blue, 0}));
            EXPECT_EQ(drawn(layout, &half, clipped), (Words{0, 0x80FF0000, 0x800000FF, 0}));
        }
}

TEST(TargetPictures, InksWithoutAlphaAreNotTakenForFiveBytes) {
    Sheet sheet(2, 1, true);
    // A pixel here has four bytes. Read as five, the first would take its alpha from the second,
    // and the second would start a byte late. Both must come out opaque with their own inks.
    sheet.DrawOutlineBitmap(BitmapOf(Layout::Cmyk32, {0x04030201, 0x08070605}).get(), nullptr, {0, 0, 2, 1},
                            nullptr);
    EXPECT_EQ(sheet.GetWords(), (Words{0xFF04030201, 0xFF08070605}));
}

TEST(TargetPictures, ABrushPaintsThroughAMaskAndFadesOnce) {
    const auto mask  = BitmapOf(Layout::Grey8, {255, 128, 0});
    const auto drawn = [&](const CGDIBrush& brush) {
        Sheet sheet(3, 1);
        sheet.DrawDeviceBitmap(mask.get(), {0, 0, 3, 1}, &brush);
        return sheet.GetWords();
    };
    // A mask of 255 under a brush of 128 gives 0x80, and 128 * 128 / 255 gives 0x40. Were the
    // brush to fade twice, the first pixel would already be 0x40. The brush that paints with a
    // picture has to agree.
    const Words halved{0x80FF0000, 0x40FF0000, 0};
    EXPECT_EQ(drawn(CGDIBrush(RGB(255, 0, 0))), (Words{red, 0x80FF0000, 0}));
    EXPECT_EQ(drawn(CGDIBrush(RGB(255, 0, 0), 128)), halved);
    EXPECT_EQ(drawn({Stretched(BitmapOf(Layout::Bgr32, {red}), {0, 0, 3, 1}).get(),
                     MakePtr<CTransparencyFlat>(128).get()}),
              halved);
}

// ---- As fills

TEST(TargetPictureFills, TilesRepeatOrMirror) {
    const auto fill = MakePtr<CFillBitmap>();
    fill->SetBitmapForFill(BitmapOf(Layout::Bgr32, {red, green, blue}));
    // The first point is the middle of a tile and the second the middle of its right side, so a
    // tile is 3 wide and covers columns 1 to 4. Column 0 is then the blue end of the tile before
    // it.
    fill->SetControlsForTiling({2.5, 0.5}, {4, 0.5}, {2.5, 0});
    EXPECT_EQ(Filled(*fill, 6), (Words{blue, red, green, blue, red, green}));
    fill->SetWantInvertedTiling(true);
    // Every other tile is reversed, so equal colours meet at the borders: red at column 1, blue at
    // column 4.
    EXPECT_EQ(Filled(*fill, 6), (Words{red, red, green, blue, blue, green}));
}

TEST(TargetPictureFills, AStretchedOneFollowsTheTransform) {
    Sheet           sheet(6, 1);
    const CGDIBrush brush(Stretched(BitmapOf(Layout::Bgr32, {red, green}), {1, 0, 3, 1}).get(),
                          CTransparency::GetNull());
    sheet.SetWorldTransform(T2DLtScale(2));
    // The rectangle and the fill are given in the same units, and both are doubled to columns 2 to
    // 6. Each pixel of the picture becomes two wide.
    sheet.DrawRectangle({1, 0, 3, 1}, &brush, nullptr);
    EXPECT_EQ(sheet.GetWords(), (Words{0, 0, red, red, green, green}));
}

TEST(TargetPictureFills, APartLiesWhereItWouldInTheWholePicture) {
    const auto fill = Stretched(BitmapOf(Layout::Bgr32, {red, green}), {0, 0, 6, 1});
    // The bitmap stands for columns 1 to 3 of a picture 6 wide, so red belongs in column 1 and
    // green in column 2. Outside the part, the colour of its nearest edge goes on.
    fill->SetPartOfPicture({1, 0, 3, 1}, {6, 1});
    EXPECT_EQ(Filled(*fill, 6), (Words{red, red, green, green, green, green}));
}

TEST(TargetPictureFills, AreRecolouredShadedAndFaded) {
    const CCMYKColour cyan(0xFF000000), yellow(0x0000FF00);
    const CRGBColour  scarlet(RGB(255, 0, 0)), navy(RGB(0, 0, 255));
    struct Case {
        const char*                             name;
        std::function<void(CFillBitmap&, bool)> change;
        Words                                   rgba, cmyka; // of black and white
    };
    const auto recolour = [&](CFillBitmap& fill, bool inks) {
        // The cast gives both branches a common type, as pointers to the two colour classes do not
        // convert to each other.
        fill.SetReColour(inks ? static_cast<const CColour*>(&cyan) : &scarlet);
    };
    const auto ramp = [&](int stops) {
        // `stops` is captured by value because the parameter of `ramp` is gone when the inner
        // function runs. The colours live as long as the test.
        return [&, stops](CFillBitmap& fill, bool inks) {
            fill.SetGradientRecolour(true);
            fill.Clear();
            if (stops > 0)
                fill.Add(inks ? static_cast<const CColour&>(cyan) : scarlet, 0);
            if (stops > 1)
                fill.Add(inks ? static_cast<const CColour&>(yellow) : navy, 10000);
        };
    };
    const auto shade   = [](int percent) { return [=](CFillBitmap& fill, bool) { fill.SetShade(percent); }; };
    // In the expected words, recolouring ignores alpha and a single stop paints everything in its
    // colour, while no stop leaves the picture alone. Shading towards dark raises all four inks of
    // white to 0x80, and a shade beyond 100 stops at white.
    const Case cases[] = {
        {"alpha",
         [](CFillBitmap& fill, bool) { fill.SetAlpha(128); },
         {0x80000000, 0x80FFFFFF},
         {0x80FF000000, 0x8000000000}},
        {"recolour", recolour, {red, white}, {0xFF000000FF, 0xFF00000000}},
        {"recolour over alpha",
         [&](CFillBitmap& fill, bool inks) { recolour(fill, inks), fill.SetAlpha(128); },
         {red, white},
         {0xFF000000FF, 0xFF00000000}},
        {"ramp, which ends a step short", ramp(2), {red, 0xFF0100FD}, {0xFF000000FF, 0xFF00FD0001}},
        {"one stop", ramp(1), {red, red}, {0xFF000000FF, 0xFF000000FF}},
        {"no stop", ramp(0), {black, white}, {0xFFFF000000, 0xFF00000000}},
        {"lighter", shade(50), {0xFF808080, white}, {0xFF7F000000, 0xFF00000000}},
        {"darker", shade(-50), {black, 0xFF7F7F7F}, {0xFFFF808080, 0xFF80808080}},
        {"beyond white", shade(250), {white, white}, {0xFF00000000, 0xFF00000000}}};
    for (const Case& given : cases)
        for (const bool inks : {false, true}) {
            // A new fill for each case and colour space, so no setting is left over from the one
            // before.
            const auto fill = Stretched(BitmapOf(Layout::Grey8, {0, 255}), {0, 0, 2, 1});
            given.change(*fill, inks);
            EXPECT_EQ(Filled(*fill, 2, inks), inks ? given.cmyka : given.rgba) << given.name;
        }
}

TEST(TargetPictureFills, ATransparencyGivesTheGreysOfItsPicture) {
    const auto greys = Stretched(BitmapOf(Layout::Bgr32, {white, 0xFF404040, black}), {0, 0, 3, 1},
                                 MakePtr<CTransparencyBitmap>());
    // White lets the fill show in full, black hides it, and a grey of 0x40 becomes an alpha of
    // 0x40. The same holds for inks below.
    EXPECT_EQ(Filled(*MakePtr<CFillSolid>(RGB(255, 0, 0)), 3, false, greys.get()),
              (Words{red, 0x40FF0000, 0}));
    EXPECT_EQ(Filled(*MakePtr<CFillSolid>(CCMYKColour(0xFF000000)), 3, true, greys.get()),
              (Words{0xFF000000FF, 0x40000000FF, 0}));
}

// ---- All together

TEST(TargetPicturesThreads, WholeAndInTilesTheyAreTheSame) {
    for (const auto format : {BitmapRenderPixelFormat::Rgba, BitmapRenderPixelFormat::Cmyka}) {
        BitmapRenderTarget whole, shared;
        whole.Create({800, 600}, format, BitmapRenderBlendFormat::Opaque);
        shared.Create({800, 600}, format, BitmapRenderBlendFormat::Opaque);
        DrawScene(whole);
        View seen        = *whole.GetBitmap();
        // Only this copy of the view is changed, for showing the page as opaque. The bitmap itself
        // is compared as it was drawn.
        seen.alphaCounts = false;
        test::Show(seen, format ? "target-pictures-inks" : "target-pictures");

        std::array<BitmapRenderTarget, 4> targets;
        // The four tiles cover the page without overlap and at uneven cuts, so each thread writes
        // its own pixels of the shared bitmap.
        const CRect                       tiles[] = {
                                  {0, 0, 333, 211}, {333, 0, 800, 211}, {0, 211, 401, 600}, {401, 211, 800, 600}};
        for (int i = 0; i < 4; ++i) {
            targets[i].Attach(shared.GetBitmap(), BitmapRenderBlendFormat::Opaque);
            targets[i].SetDeviceClipRect(tiles[i]);
            targets[i].SetMultithreadedDrawHint(false);
        }
        std::vector<std::jthread> workers;
        for (BitmapRenderTarget& target : targets)
            workers.emplace_back([&target] { DrawScene(target); });
        // Destroying a `jthread` joins it, so all tiles are finished before the pixels are
        // compared. The targets were declared first and outlive the threads.
        workers.clear();
        EXPECT_TRUE(test::WordsOf(*whole.GetBitmap()) == test::WordsOf(*shared.GetBitmap()));
    }
}

// Enlarged without a filter, a picture is converted before it is sampled; one that has alpha is not.
TEST(TargetPictures, ThroughAProfileTheirOwnPixelsGiveTheInksOfThePaintedOnes) {
    const auto press = MakePtr<CGDIColourTransform>();
    press->SetLogColSpaceCmyk(u"default_cmyk.icc");
    press->SetDestinationProfile(u"default_cmyk.icc", true);
    const CPtr<CBitmap> withAlpha = Photograph(150, 100),
                        opaque    = BitmapOf(test::Blank(Layout::Bgr24, 150, 100));
    Kernel::CopyPixels(*opaque, *withAlpha);
    // Without this the two bitmaps could take the same road, and comparing them would show
    // nothing.
    ASSERT_TRUE(withAlpha->GetSourceView().HasTransparency());

    const auto draw = [&](const CBitmap& picture, Quality::Type quality, int tile) {
        BitmapRenderTarget target;
        target.Create({300, 240}, BitmapRenderPixelFormat::Cmyka, BitmapRenderBlendFormat::Opaque);
        target.Clear(CRGBColour(0xFFFFFF));
        target.SetColourTransform(press.get());
        target.SetViewTransform(T2DLtScale(1.9, 1.4) + T2DLtRotate(2000) + T2DLtTranslate(-10, 100));
        // A tile of 300 covers the target in one drawing, while 23 leads to 11 rows of 14 tiles.
        // The whole picture is drawn each time, and only the clip differs.
        for (int y = 0; y < 240; y += tile)
            for (int x = 0; x < 300; x += tile) {
                target.SetDeviceClipRect({x, y, x + tile, y + tile});
                target.DrawBitmap(&picture, {0, 0, 150, 100}, nullptr, nullptr, quality);
            }
        return target.GetBitmap()->GetView();
    };
    for (const auto quality : {Quality::Nearest, Quality::Bilinear}) {
        const View whole = draw(*opaque, quality, 300), general = draw(*withAlpha, quality, 300);
        EXPECT_TRUE(test::WordsOf(whole) == test::WordsOf(draw(*opaque, quality, 23)));
        EXPECT_TRUE(test::WordsOf(whole) == test::WordsOf(general));
    }

    // As render contexts draw them: inside the picture, across its border and beyond it
    const T2DLtGeneral turned = T2DLtRotate(2000) + T2DLtTranslate(-10, 100);
    for (const CRect area : {CRect(90, 90, 130, 110), CRect(-60, -60, 400, 300), CRect(350, -90, 390, -50)}) {
        const auto inksOf = [&](CPtr<CBitmap> picture) {
            // The rectangle of 285 by 140 is the picture of 150 by 100 scaled by 1.9 and 1.4 as
            // above, and the transform adds the same turn and shift.
            const auto source =
                Stretched(picture, {0, 0, 285, 140})
                    ->Prepare({.transform = turned, .colourTransform = press.get(), .smooth = false},
                              SpanFormat::Cmyk, area);
            std::vector<DWORD> inks(area.Width() * area.Height());
            for (int y = 0; y < area.Height(); ++y)
                source->Generate(&inks[y * area.Width()], nullptr, area.left, area.top + y, area.Width());
            return inks;
        };
        EXPECT_TRUE(inksOf(opaque) == inksOf(withAlpha));
    }
}

TEST(TargetPictures, AGreyOneIsBlackInkAloneHoweverMuchItIsReduced) {
    const auto press = MakePtr<CGDIColourTransform>();
    press->SetLogColSpaceCmyk(u"default_cmyk.icc");
    press->SetDestinationProfile(u"default_cmyk.icc", true);
    // The top byte is black ink, and 255 - 128 is 0x7F. Sent through the profile like a colour,
    // the grey could become a mixture of inks.
    constexpr DWORD blackAlone = 0x7F000000;
    // The scan of 30 keeps its width and the one of 300 is reduced to a tenth, so averaging pixels
    // must not bring in other inks either.
    for (const int side : {30, 300}) {
        const auto scan = MakePtr<CLtBitmap>(CSize(side, side), 8);
        scan->Clear(0x808080);
        const auto fill = MakePtr<CFillBitmap>();
        fill->SetBitmapForFill(scan);
        fill->SetControlsForNonTiling(CRect(0, 10, 30, 20));
        const CGDIBrush brush(fill.get(), CTransparency::GetNull());

        BitmapRenderTarget target;
        target.Create({30, 30}, BitmapRenderPixelFormat::Cmyka, BitmapRenderBlendFormat::Opaque);
        target.SetColourTransform(press.get());
        // The upper rows get the scan as a picture and the rows from 10 to 20 as a fill, and y of
        // 5 and 15 looks into each.
        target.DrawBitmap(scan.get(), {0, 0, 30, 10}, nullptr, nullptr, Quality::Bilinear);
        target.DrawRectangle(CRect(0, 10, 30, 20), &brush, nullptr);
        for (const int y : {5, 15})
            EXPECT_EQ(target.GetBitmap()->GetColAtPixel(15, y), blackAlone) << side << " at " << y;
    }
}

TEST(TargetPicturesHostile, WhatCannotBeDrawnLeavesNoTrace) {
    const auto  picture = BitmapOf(Layout::Bgr32, {red, green});
    const auto  empty   = MakePtr<CMemoryBitmap>();
    const CRect rect(0, 0, 2, 1);

    BitmapRenderTarget unattached;
    // With no bitmap attached, the calls of the whole scene must simply return.
    DrawScene(unattached);

    Sheet sheet(2, 1);
    for (const CBitmap* nothing : {static_cast<CMemoryBitmap*>(nullptr), empty.get()})
        sheet.DrawDeviceBitmap(nothing, rect, nullptr);
    EXPECT_EQ(sheet.DrawBitmap(picture.get(), rect, nullptr, nullptr, Quality::Type(17)), 1);
    sheet.DrawBitmap(picture.get(), {1, 0, 1, 1}, nullptr, nullptr, Quality::Bicubic);
    sheet.DrawTiledFrameResource(nullptr, rect, {}, nullptr, Quality::Nearest);
    // The largest value is one below `INT_MAX` because 1 is added for the far corner.
    for (const int far : {INT_MIN, INT_MAX - 1})
        sheet.DrawDeviceBitmap(picture.get(), {far, far, far + 1, far + 1}, nullptr);
    // A scale of 0 has no inverse, and with NaN comparisons come out false, so neither can lead
    // from a pixel back to the picture.
    for (const double scale : {0., double(NAN)}) {
        sheet.PushWorldTransform(T2DLtScale(scale));
        sheet.DrawBitmap(picture.get(), rect, nullptr, nullptr, Quality::Bicubic);
        sheet.PopWorldTransform();
    }
    EXPECT_EQ(sheet.GetWords(), Words(2));

    const auto onALine = Stretched(picture, rect), framed = Stretched(picture, rect);
    // The three points lie on one line, so the tile has no area and no position in it can be
    // worked out.
    onALine->SetControlsForTiling({0, 0}, {1, 1}, {2, 2});
    framed->SetParamsForTiledFrame({});
    for (const auto& fill :
         {MakePtr<CFillBitmap>(), Stretched(empty, rect), Stretched(picture, {1, 0, 1, 1}), onALine, framed})
        EXPECT_EQ(Filled(*fill, 2), Words(2));

    sheet.DrawBitmap(picture.get(), {INT_MIN, INT_MIN, INT_MAX, INT_MAX}, nullptr, nullptr,
                     Quality::Bilinear);
    // The rectangle is wider than an int can hold, and its middle is next to pixel 0. Both pixels
    // therefore show the middle of the picture, an even mixture of red and green.
    EXPECT_EQ(sheet.GetWords(), Words(2, 0xFF808000));
}

TEST(TargetPicturesHostile, ATargetMayDrawItself) {
    Sheet sheet(1, 4);
    test::SetWords(sheet.GetView(), {red, green, blue, black});
    // The picture is drawn one row below itself. Copying from the top down without care would read
    // rows already overwritten and end in four reds. The last row falls off the sheet.
    sheet.DrawDeviceBitmap(sheet.GetBitmap().get(), {0, 1, 1, 5}, nullptr);
    EXPECT_EQ(sheet.GetWords(), (Words{red, red, green, blue}));
}
