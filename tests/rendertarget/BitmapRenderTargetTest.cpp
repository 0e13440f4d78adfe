// The bitmap behind a render target, its attributes and its transforms
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/GDIColourTransform.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/pictures/FillBitmap.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/Pixels.h"
#include "tests/support/Profiles.h"

using namespace test;
namespace Order = Kernel::ColourOrder;
using BitmapRenderBlendFormat::Alpha, BitmapRenderBlendFormat::Opaque;

namespace {

Kernel::CPtr<CGDIColourTransform> ToProfile(const std::string& profile, bool inks) {
    const auto transform = Kernel::MakePtr<CGDIColourTransform>();
    transform->SetDestinationProfile(CString(profile.begin(), profile.end()), inks);
    return transform;
}

// A refusal has to be complete: 3 comes back, and a later paint reaches neither the refused bitmap
// nor the one the target held before. GetPixelFormat still tells what was offered where it has a
// name for it. Inks pass at 40 bits and not at 32, because a target needs the fifth byte of a
// pixel for its alpha.
TEST(RenderTarget, TakesRgbaAndCmykaBitmapsOnly) {
    const struct {
        Kernel::CPtr<CBitmap>         bitmap;
        BitmapRenderPixelFormat::Type format;
        int                           result;
    } cases[] = {
        {Kernel::MakePtr<CLtBitmap>(8, 8, 32, Order::Bgr), Rgba, 0},
        {Kernel::MakePtr<CCMYKBitmap>(8, 8, 40), Cmyka, 0},
        {Kernel::MakePtr<CCMYKBitmap>(8, 8, 32), BitmapRenderPixelFormat::Unknown, 3},
        {Kernel::MakePtr<CLtBitmap>(8, 8, 24, Order::Bgr), BitmapRenderPixelFormat::Unknown, 3},
        {Kernel::MakePtr<CLtBitmap>(8, 8, 8, Order::Bgr), BitmapRenderPixelFormat::Indexed, 3},
        {Kernel::MakePtr<CMemoryBitmap>(8, 8, 8, Order::Grey), BitmapRenderPixelFormat::Grey, 3},
    };
    for (const auto& [bitmap, format, result] : cases) {
        Target                  target;
        const TovixPixels::View former = target.View();
        bitmap->Clear(0x808080);
        const auto before = bitmap->Clone();
        EXPECT_EQ(target.Attach(bitmap, Alpha), result);
        EXPECT_EQ(target.GetPixelFormat(), format);
        target.Paint({0, 0, 8, 8});
        EXPECT_EQ(Distance(*bitmap, *before) > 0, result == 0);
        EXPECT_EQ(PixelOf(former, 1, 1), white);
    }

    Target target({4, 4}, Cmyka);
    EXPECT_EQ(target.Attach(nullptr, Alpha), 1);
    EXPECT_EQ(target.Create({0, 4}, Rgba, Opaque), 1);
    EXPECT_EQ(target.Create({4, 4}, BitmapRenderPixelFormat::Indexed, Opaque), 1);
    EXPECT_EQ(target.Create({100000, 100000}, Rgba, Opaque), 1);
    EXPECT_EQ(target.Resize({9, 7}), 0);
    EXPECT_EQ(target.GetDeviceClipRect(), CRect(0, 0, 9, 7));
    EXPECT_EQ(target.GetAlphaFormat(), Alpha);
    // Parentheses make this five bytes of zero, not the two bytes 5 and 0. So the corner added by
    // Resize is transparent, and the failed calls above have not changed the format of five bytes
    // a pixel.
    EXPECT_EQ(target.At(8, 6), Pixel(5, 0));
}

TEST(RenderTarget, DrawsIntoABitmapThatIsStoredFromTheBottom) {
    const auto bitmap = Kernel::MakePtr<CLtBitmap>();
    ASSERT_TRUE(bitmap->Create(40, 40, 32, Order::Bgr, Kernel::BitmapOrigin::Bottom));
    Target upright, flipped;
    flipped.Attach(bitmap, Alpha);
    for (Target* target : {&upright, &flipped}) {
        target->Clear(CRGBColour(0xC0C0C0));
        target->PushTransparencyGroup({}, {.opacity = 100});
        // The rectangle lies off centre: it covers rows 3 to 8, and a target that ignored the
        // order of the rows would put it in rows 31 to 36 of 40. Multiply makes the blend read
        // what lies below, so reading has to follow the same order as writing.
        target->Paint({5, 3, 20, 9}, Blending(0x0000FF, Fill::Multiply));
        target->PopTransparencyGroup();
        target->Paint({15, 6, 30, 12});
    }
    EXPECT_EQ(Distance(upright.View(), flipped.View()), 0);
}

TEST(RenderTarget, AClearedPixelEqualsAFilledOne) {
    const CCMYKColour inks(MakeKymc(10, 20, 30, 40));
    for (const auto format : bothFormats) {
        Target target({4, 4}, format);
        // This reaches out of the bitmap and is cut to the first two rows and columns. So (1, 1)
        // is cleared, (3, 3) is painted next and (2, 2) keeps the paper, from which the others
        // must differ.
        target.Clear(inks, {-5, -5, 2, 2});
        target.Paint({3, 3, 4, 4}, CGDIBrush(&inks));
        EXPECT_EQ(target.At(1, 1), target.At(3, 3));
        EXPECT_NE(target.At(1, 1), target.At(2, 2));
        if (format == Cmyka) {
            EXPECT_EQ(target.At(1, 1), (Pixel{10, 20, 30, 40, 255}));
        }
    }
}

TEST(RenderTarget, ABitmapThatWasOpaqueShowsWhatIsErasedLater) {
    Target target;
    EXPECT_FALSE(target.GetBitmap()->IsTransparent());
    target.Paint({0, 0, 9, 9}, Blending(0, Fill::Erase));
    EXPECT_TRUE(target.GetBitmap()->IsTransparent());
}

// Files and other pages take the alpha of inks as it is.
TEST(RenderTarget, WhatIsFadedShowsOnANewOpaquePage) {
    const auto press = ToProfile(pressProfile, true);
    for (const auto format : bothFormats)
        for (const CGDIColourTransform* transform :
             std::array<const CGDIColourTransform*, 2>{nullptr, press.get()}) {
            BitmapRenderTarget target;
            ASSERT_EQ(target.Create({4, 4}, format, Opaque), BitmapRenderTarget::Success);
            // Black at 128 of 255 over white leaves 255 * 127 / 255 = 127. The tolerance of 40
            // allows for the way through inks and the press profile, yet still tells faded black
            // from full black and from white.
            const CGDIBrush faded = Blending(RGB(0, 0, 0), Fill::Normal, 128);
            target.DrawRectangle(CRect(0, 0, 2, 4), &faded, nullptr);
            const auto page    = target.Detach(transform);
            const auto colours = ColoursOf(page->GetSourceView());
            EXPECT_NEAR(int(TovixPixels::Channel(colours[0], 1)), 127, 40);
            // The page was created as Opaque, so its alpha must be full even where something
            // translucent was drawn. Otherwise the fading would apply a second time when the page
            // is shown.
            EXPECT_EQ(TovixPixels::Channel(colours[0], 3), 255u) << format;
            EXPECT_EQ(colours[3], 0xFFFFFFFF) << format;
        }
}

TEST(RenderTarget, DetachConvertsAndLetsGo) {
    Target     target({2, 2});
    const auto own = target.GetBitmap();
    // Without a transform the very same bitmap is handed over, not a copy. The target lets go of
    // it, so the paint that follows does not reach it and it stays white.
    EXPECT_EQ(target.Detach(nullptr), own);
    target.Paint({0, 0, 2, 2});
    EXPECT_EQ(PixelOf(*own, 0, 0), white);

    target.Attach(own, Alpha);
    target.Clear(Translucent(RGB(200, 100, 50), 77));
    const auto  press = ToProfile(pressProfile, true);
    const DWORD inks  = CColour::BGRtoCMYK(0xC86432, press.get());
    // Guards the next check: if the profile gave the same inks as the plain conversion, a Detach
    // that ignored its transform would pass unnoticed.
    EXPECT_NE(inks, CColour::BGRtoCMYK(0xC86432));
    EXPECT_EQ(PixelOf(*target.Detach(press.get()), 1, 1),
              (Pixel{BYTE(inks), BYTE(inks >> 8), BYTE(inks >> 16), BYTE(inks >> 24), 77}));
    EXPECT_FALSE(target.GetBitmap());

    Target plates({2, 2}, Cmyka);
    plates.Clear(Translucent(0, 77));
    const auto light = plates.Detach(&CGDIColourTransform::GetInstance());
    EXPECT_EQ(PixelOf(*light, 1, 1), (Pixel{0, 0, 0, 77}));
    EXPECT_TRUE(light->IsTransparent());
}

TEST(RenderTarget, TheBackdropModeHoldsFromTheNextAttach) {
    Target target;
    target.SetBackdropMode(EBackdropMode::Knockout);
    // The mode set above is not yet in force, so this still blends: black at 51 over white gives
    // 255 - 51 = 204 with full alpha.
    target.PaintAll(Blending(0, Fill::Normal, 51));
    EXPECT_EQ(target.At(5, 5), (Pixel{204, 204, 204, 255}));
    // Attaching even the same bitmap puts the stored mode into force. Knockout replaces what lies
    // there instead of blending with it, so the pixel becomes black with alpha 51.
    target.Attach(target.GetBitmap(), BitmapRenderBlendFormat::Alpha);
    target.PaintAll(Blending(0, Fill::Normal, 51));
    EXPECT_EQ(target.At(5, 5), (Pixel{0, 0, 0, 51}));
}

TEST(RenderTarget, BlendTexturesNest) {
    Target                    target;
    const Kernel::CPtr<CFill> paper = Kernel::MakePtr<CFillLinear>();
    target.PopBlendTexture();
    target.PushBlendTexture({paper, 1});
    target.PushBlendTexture(target.GetCurrentBlendTexture());
    // An empty texture counts as a level too. Three pushes and two pops therefore leave the first
    // one, with paper as its fill.
    target.PushBlendTexture({});
    target.PopBlendTexture();
    target.PopBlendTexture();
    EXPECT_TRUE(target.InBlendTexture());
    EXPECT_EQ(target.GetCurrentBlendTexture().fill.get(), paper.get());

    target.PopBlendTexture();
    EXPECT_FALSE(target.InBlendTexture() || target.GetCurrentBlendTexture().fill);
    EXPECT_EQ(paper->GetRefCount(), 1);
}

TEST(RenderTarget, ABlendTextureHoldsErasingBackToo) {
    const auto grey = Kernel::MakePtr<CMonoBitmap>();
    grey->CreateNoFill(8, 8, 8, Kernel::ColourOrder::Grey, Kernel::BitmapOrigin::Top);
    grey->Clear(64);
    const auto paper = Kernel::MakePtr<CFillBitmap>();
    paper->SetBitmapForFill(grey);
    paper->SetControlsForNonTiling(CRect(0, 0, 40, 40));
    // The second number is the alpha left after erasing at full strength. The texture lets 64 *
    // shade / 255 of the erasing through: 64 at shade 255, which leaves 191, and 32 at shade 128,
    // which leaves 223. Shade 0 does not continue that scale: the texture then holds nothing back
    // and the alpha falls to 0.
    for (const auto& [shade, left] : {std::pair(0, 0), {255, 191}, {128, 223}}) {
        paper->SetShade(shade);
        Target target;
        target.Attach(target.GetBitmap(), BitmapRenderBlendFormat::Alpha);
        target.PushBlendTexture({paper});
        target.PaintAll(Blending(0, Fill::Erase, 255));
        EXPECT_NEAR(target.At(5, 5).back(), left, 1) << shade;
    }
}

TEST(RenderTarget, AColourIsManagedAlikeWhateverItsTransparency) {
    const auto          transform = ToProfile(wideProfile, false);
    const CFillSolid    fill(RGB(200, 100, 50));
    CTransparencyLinear opaque;
    opaque.Clear();
    opaque.Add(CRGBColour(0xFFFFFF), 0);

    Target target;
    target.SetColourTransform(transform.get());
    target.Paint({0, 0, 5, 5}, CGDIBrush(&fill, nullptr));
    target.Paint({5, 0, 9, 5}, CGDIBrush(&fill, &opaque));
    // These are the bytes of the unmanaged colour, blue first. Without this check the test would
    // also pass if both rectangles ignored the transform.
    EXPECT_NE(target.At(2, 2), (Pixel{50, 100, 200, 255}));
    EXPECT_EQ(target.At(2, 2), target.At(7, 2));
}

TEST(RenderTarget, APictureOfWhichNothingShowsCoversNothing) {
    Target layer({3, 2}, Rgba), page({3, 2}, Rgba);
    page.Clear(CRGBColour(RGB(200, 0, 0)));
    const Pixel expected = page.At(1, 1);
    EXPECT_EQ(layer.Resize({3, 2}), 0);
    const auto picture = layer.GetBitmap(); // held while the layer changes
    const auto shows   = [&](const Kernel::CPtr<const CBitmap>& drawn) {
        page.Clear(CRGBColour(RGB(200, 0, 0)));
        page.DrawBitmap(drawn.get(), CRect(0, 0, 3, 2), nullptr, nullptr, RenderTargetBitmapQuality::Nearest);
        return page.At(1, 1) != expected;
    };
    EXPECT_FALSE(shows(picture)) << "new";
    layer.Paint({0, 0, 3, 2});
    EXPECT_TRUE(shows(picture));
    // The colour bytes are not zero, but alpha 0 must be enough for the picture to count as empty.
    // The paint before it did show, so whatever the bitmap noted about that has to be taken back
    // here.
    layer.Clear(Translucent(0x336699, 0));
    EXPECT_FALSE(shows(picture)) << "cleared";
    EXPECT_FALSE(shows(picture->Clone())) << "copied";
    EXPECT_FALSE(shows(layer.Detach(nullptr)));
}

TEST(RenderTarget, TheAlphaChannelGoesOutAndIn) {
    for (const auto format : bothFormats) {
        Target target({3, 2}, format);
        target.Clear(Translucent(0x336699, 127), {1, 1, 2, 2});
        Pixel expected = target.At(1, 1);

        Kernel::CPtr<CBitmap> alpha;
        ASSERT_TRUE(target.GetCopyOfAlphaChannel(alpha));
        EXPECT_EQ(PixelOf(*alpha, 1, 1), Pixel{127});
        EXPECT_EQ(PixelOf(*alpha, 2, 1), Pixel{255});
        *alpha->GetBits({1, 1}) = 9;
        EXPECT_EQ(target.At(1, 1), expected);
        EXPECT_TRUE(target.SetAlphaChannel(alpha));
        expected.back() = 9;
        EXPECT_EQ(target.At(1, 1), expected);

        EXPECT_FALSE(target.SetAlphaChannel(nullptr));
        EXPECT_FALSE(target.SetAlphaChannel(Kernel::MakePtr<CMemoryBitmap>(3, 1, 8, Order::Grey)));
        EXPECT_FALSE(target.SetAlphaChannel(Kernel::MakePtr<CLtBitmap>(3, 2, 8, Order::Bgr)));

        const auto deep = Kernel::MakePtr<CMemoryBitmap>(3, 2, 16, Order::Grey);
        // A 16-bit level loses half its bits, and the format of the target decides which half:
        // Rgba keeps the low byte 0x11, Cmyka the high byte 0x80.
        std::fill_n(reinterpret_cast<WORD*>(deep->GetBits()), 6, 0x8011);
        EXPECT_TRUE(target.SetAlphaChannel(deep));
        EXPECT_EQ(target.At(2, 1).back(), format == Rgba ? 0x11 : 0x80);

        // The highest bit is the leftmost pixel, so the second bit of row 1 belongs to (1, 1).
        // Rgba takes the bit as a plain number: alpha becomes 1, not 255.
        const auto shallow        = Kernel::MakePtr<CLtBitmap>(3, 2, 1, Order::Grey);
        *shallow->GetBits({0, 1}) = 0b0100'0000;
        EXPECT_TRUE(target.SetAlphaChannel(shallow));
        if (format == Rgba) {
            EXPECT_EQ(target.At(1, 1).back(), 1);
            EXPECT_EQ(target.At(2, 1).back(), 0);
        }
    }
}

TEST(RenderTarget, BlendsChosenChannelsOntoAnotherBitmap) {
    // This is 255 of the first ink and 128 of the second, magenta. The words expected below have
    // the first ink in the lowest byte, so 0x80FF holds both and 0x8000 magenta alone.
    CCMYKColour colour(MakeKymc(255, 128, 0, 0));
    colour.SetAlpha(128);
    Target inks({2, 2}, Cmyka);
    inks.Clear(colour);
    const auto shown = [&](BYTE channels) {
        Target page({2, 2});
        EXPECT_TRUE(inks.BlendOnto(page.GetBitmap(), channels, nullptr));
        return page.At(1, 1);
    };
    const auto asLight = [](DWORD cmyk) {
        const DWORD bgr = CColour::CMYKtoBGR(cmyk);
        return Pixel{BYTE(bgr), BYTE(bgr >> 8), BYTE(bgr >> 16), 255};
    };
    EXPECT_EQ(shown(0), white);
    EXPECT_EQ(shown(Target::Alpha), (Pixel{191, 191, 191, 255}));
    // With alpha left out of the choice, the inks are laid on at full strength. With it, as in the
    // check of all channels below, the result lies about halfway to the white page, since alpha is
    // 128.
    EXPECT_EQ(shown(Target::Inks), asLight(0x80FF));
    EXPECT_EQ(shown(Target::Magenta), asLight(0x8000));
    EXPECT_NEAR(shown(Target::All)[2], (asLight(0x80FF)[2] + 255) / 2, 1);

    Target light({2, 2}), page({2, 2});
    light.Clear(Translucent(0, 51));
    // The choice of channels has no effect on a source of light: with 0 it still blends black at
    // 51 over white, which gives 204.
    EXPECT_TRUE(light.BlendOnto(page.GetBitmap(), 0, nullptr));
    EXPECT_EQ(page.At(0, 0), (Pixel{204, 204, 204, 255}));
    EXPECT_FALSE(light.BlendOnto(inks.GetBitmap(), Target::All, nullptr));
    EXPECT_FALSE(light.BlendOnto(nullptr, Target::All, nullptr));
}

TEST(RenderTarget, TransformsNestAndArePutAside) {
    Target     target;
    const auto mapped = [&] { return target.GetWorldToDeviceTransform().ApplyTo(CPoint(1, 1)); };
    target.SetViewTransform(T2DLtTranslate(100, 0));
    target.SetWorldTransform(T2DLtScale(7));
    EXPECT_EQ(mapped(), CPoint(107, 7));
    target.PushWorldTransform(T2DLtScale(2)); // replaces
    // A later push acts on the point before the earlier one: (1, 1) moves to (4, 5), doubles to
    // (8, 10) and is shifted by the view to (108, 10). The other order would give (105, 6).
    target.PushWorldTransform(T2DLtTranslate(3, 4));
    EXPECT_EQ(mapped(), CPoint(108, 10));
    EXPECT_EQ(target.GetDeviceToWorldTransform().ApplyTo(mapped()), CPoint(1, 1));

    target.PushTransformStack();
    EXPECT_EQ(mapped(), CPoint(1, 1));
    target.PopTransformStack();
    // A scale of 0 has no inverse, so the pop cannot work its way back from it: the transform
    // before it has to have been stored.
    target.PushWorldTransform(T2DLtScale(0));
    target.PopWorldTransform();
    EXPECT_EQ(mapped(), CPoint(108, 10));
    // Afterwards no world transform is left, not even the scale of 7 set at the start, and the
    // view alone takes (1, 1) to (101, 1).
    for (int i = 0; i < 3; ++i)
        target.PopWorldTransform();
    EXPECT_EQ(mapped(), CPoint(101, 1));
}

TEST(RenderTarget, AttributesComeFromAnotherAndItIsHeldByAnyInterface) {
    Target model;
    model.SetPolygonFillMode(RenderTargetFillMode::Winding);
    model.SetSupressPen(true);
    model.SetColourTransform(&CGDIColourTransform::GetInstance());
    model.PushPixelAligned();
    EXPECT_EQ(model.SetIntensityGamma(0.5), 1);

    const Kernel::CPtr<IRenderTarget>       target = Kernel::MakePtr<BitmapDeviceRenderTarget>();
    // Two interfaces of one object have to share one count, or a release through one pointer would
    // destroy what the other still holds. Hence 2 after this line.
    const Kernel::CPtr<IBitmapRenderTarget> same   = dynamic_cast<IBitmapRenderTarget*>(target.get());
    EXPECT_EQ(target->GetRefCount(), 2);
    target->SetAttributesFrom(&model);
    EXPECT_EQ(target->GetPolygonFillMode(), RenderTargetFillMode::Winding);
    EXPECT_EQ(target->GetIntensityGamma(), 0.5);
    EXPECT_EQ(target->GetColourTransform(), model.GetColourTransform());
    EXPECT_TRUE(target->HasSupressedPen());
    EXPECT_FALSE(target->HasSupressedBrush() || target->IsPixelAligned());
}

// Runs on targets with and without a bitmap, and must leave no trace, because what is drawn
// afterwards is compared with a fresh target. So the pushes in the loop are matched by pops, and
// its shapes are drawn inside a group of opacity 0.
void Misbehave(BitmapRenderTarget& target) {
    const CGDIBrush brush;
    const CGDIPen   pen(COLORREF(0), 3);
    const CGDIFont  font(u"DejaVu Sans", -20);
    // The width is 2^32 - 1, more than an int can hold, so subtracting the edges as int overflows.
    const CRect     everywhere(INT_MIN, INT_MIN, INT_MAX, INT_MAX);

    target.PopClipArea();
    target.PopClipRect();
    target.PopTransparencyGroup();
    target.PopDistortion();
    target.PopWorldTransform();
    target.PopTransformStack();
    target.SetClipRectsFrom(nullptr);
    target.DrawPolyCurve(nullptr, &brush, &pen);
    target.DrawPolyPolyCurve(nullptr, &brush, &pen);
    target.DrawRectangle(everywhere, nullptr, nullptr);
    target.DrawTextPos({5, 20}, u"text", {}, &brush, &pen, nullptr, nullptr, 0, false);
    // One count exceeds the three points given, one list has a negative count although its sum is
    // 2, and one is empty.
    for (const CArray<int>& counts : {CArray<int>{4}, {-1, 3}, {}})
        target.DrawPolyPolygon(Path({{0, 0}, {30, 0}, {0, 30}}), counts, true, &brush, &pen);

    // Zero has no inverse, the huge and the tiny scale overflow or vanish once multiplied, and NaN
    // compares as neither too large nor too small, so it slips past checks that reject by range.
    for (const double scale : {0.0, 1e300, 1e-300, std::nan("")}) {
        target.PushTransparencyGroup(everywhere, {.opacity = 0});
        target.PushWorldTransform(T2DLtScale(scale));
        target.PushClipArea(CRect(-9, -9, 30, 30), {.featherWidth = 5});
        target.DrawEllipse(everywhere, &brush, &pen, 0, 36000);
        target.DrawTextPos({5, 20}, u"text", {}, &brush, nullptr, &font, nullptr, 0, false);
        target.DiscreteEllipse({-5, -5, 9, 9}, {}, {});
        target.PopClipArea();
        target.PopWorldTransform();
        target.PushClipArea(everywhere, {.featherWidth = INT_MAX});
        target.DrawRectangle(everywhere, &brush, &pen);
        target.PopClipArea();
        target.PopTransparencyGroup();
    }

    // Crossed: the area takes the group along.
    target.PushClipArea(CRect(0, 0, 30, 30), {.featherWidth = 5});
    target.PushBlendBackground({});
    target.PopClipArea();
    target.PopBlendBackground(false);
}

TEST(BitmapRenderTarget, SaysThatItCannotDrawOnABitmapThatItHasRefused) {
    BitmapRenderTarget target;
    const CGDIBrush    brush;
    const auto         draw = [&] {
        target.BeginDraw();
        target.DrawRectangle({0, 0, 9, 9}, &brush, nullptr);
        return target.EndDraw();
    };
    // The order matters: 8 comes after an accepted 32, so the refusal must also let go of the
    // bitmap held until then, or drawing would go on there and report success. The last 32 shows
    // that a refusal does not stick.
    for (const int depth : {24, 32, 8, 32}) {
        const bool isTaken = depth == 32;
        EXPECT_EQ(target.Attach(Kernel::MakePtr<CLtBitmap>(CSize(20, 20), depth), Opaque),
                  isTaken ? BitmapRenderTarget::Success : BitmapRenderTarget::UnsupportedBitmap);
        EXPECT_EQ(draw(), isTaken ? BitmapRenderTarget::Success : BitmapRenderTarget::NoBitmap) << depth;
    }
}

TEST(RenderTargetHostile, BadCallsDrawNothingAndLaterDrawingIsRight) {
    BitmapRenderTarget target;
    const CGDIBrush    brush;
    target.SetDeviceClipRect({0, 0, 40, 40});
    Misbehave(target);
    target.BeginDraw();
    target.DrawRectangle({0, 0, 9, 9}, &brush, nullptr);
    EXPECT_EQ(target.EndDraw(), BitmapRenderTarget::NoBitmap);
    target.Clear(CRGBColour());
    EXPECT_FALSE(target.DiscreteSetPixel(1, 1, 0));
    EXPECT_FALSE(target.Detach(nullptr));
    Kernel::CPtr<CBitmap> alpha;
    EXPECT_FALSE(target.GetCopyOfAlphaChannel(alpha));

    for (const auto format : bothFormats) {
        target.PushBlendBackground({}); // never popped
        target.Create({40, 40}, format, Alpha);
        target.Clear(CRGBColour(0xFFFFFF));
        Misbehave(target);
        target.DrawRectangle({2, 2, 9, 9}, &brush, nullptr);

        // The reference has seen no bad calls. Distance 0 means that neither those calls nor the
        // background left open before Create has moved, clipped or recoloured the rectangle.
        Target expected({40, 40}, format);
        expected.Paint({2, 2, 9, 9});
        EXPECT_EQ(Distance(*target.GetBitmap(), expected.View()), 0);
    }
}

} // namespace
