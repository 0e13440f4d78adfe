// Text at the scale of the device, which a device context draws

#include "platform/gdi/DeviceContext.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColOrder.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/render/DeviceSessions.h"
#include "src/text/GlyphPolygons.h"
#include "src/text/Text.h"
#include "src/text/TextLayout.h"

namespace TovixGDI {

namespace {

// block(left, right) for each word; glyphs are one word
template <class Block>
void ForEachWord(const TextRun& run, Block block) {
    const size_t count = run.glyphs ? run.advances->size() : std::min(run.advances->size(), run.text.size());
    int64_t      start = run.origin.x, x = run.origin.x;
    // One step beyond the last character ends the last word as a space would. From x = 10, "ab c"
    // with advances 5, 5, 3, 6 gives block(10, 20) and block(23, 29): the 3 of the space fall
    // between them, and a second space in a row gives no block.
    for (size_t i = 0; i <= count; ++i) {
        const bool gap = i == count || (!run.glyphs && run.text[i] == u' ');
        if (gap && x != start)
            block(Clamp<int>(start), Clamp<int>(x));
        // Through int32_t a negative advance stays negative, and the sum has 64 bits, so it is cut
        // to an int only by Clamp.
        x += i < count ? int32_t((*run.advances)[i]) : 0;
        if (gap)
            start = x;
    }
}

constexpr double tallestTinyText = 3; // pixels

// Three quarters of the way to white: 0 becomes 191, 100 becomes 216 and 255 stays.
BYTE Lighten(BYTE channel) { return BYTE(channel + (255 - channel) * 75 / 100); }

} // namespace

// A device context writes text in one opaque colour, so a pattern, transparency, alpha to keep or
// a blend mode is each enough to rule it out.
bool CBitmapDevice::CanProcessTextOutDirect(const CRect&) const {
    return IsPlainColour() && GetTransparencyKind() == TransparencyKind::None && !AlphaDestination() &&
           !IsCMYK() && state.deviceDC && !state.clipAreas && GetBlendMode() == Fill::Normal;
}

bool CBitmapDevice::ProcessTextOut(CPoint position, const CString& text, const CWordArray* glyphs,
                                   const CDWordArray* advances, const CRect& rect, bool ansi) {
    if (!GetBitmap() || !GetBitmap()->GetView().bits)
        return false;
    if (!state.font)
        return true;
    const TextRun run{position, text, glyphs, advances, rect, ansi};
    CRect         whole = state.currentTransform.ApplyToMaxRect(GetInkBox(run, *state.font));
    whole.InflateRect(1, 1);
    // `area` bounds the drawing on both paths and is the size of the surface in DrawTextToBitmap;
    // `whole` stays as it was, to tell whether clipping took anything off.
    CRect area = whole;
    if (!ApplyClipping(area))
        return true;

    if (GetBlendEntity() || !CanProcessTextOutDirect(rect))
        return DrawTextToBitmap(run, area);
    DrawTextDirect(run, area, area != whole);
    return true;
}

// lfHeight may be negative, hence the absolute value: -300 at 0.01 pixels a unit is 3 pixels, and
// tiny. Advances are required here because ForEachWord reads them without a test.
bool CBitmapDevice::IsTinyText(const TextRun& run) const {
    return run.ansi && run.advances && HasAllAdvances(run) && !IsCMYK() &&
           std::abs(state.currentTransform.ApplyTo(double(state.font->lfHeight))) <= tallestTinyText;
}

void CBitmapDevice::DrawText(CDC& dc, const T2DLtGeneral& toDC, const TextRun& run, const CRect* clip) {
    if (IsTinyText(run)) {
        const COLORREF ink = dc.GetTextColor();
        // Made before the session that selects it, and so destroyed after it.
        CBrush         light(RGB(Lighten(RedOf(ink)), Lighten(GreenOf(ink)), Lighten(BlueOf(ink))));

        const CDeviceBrushSession brush(&dc, &light);
        const CDevicePenSession   noPen(&dc, NULL_PEN);
        ForEachWord(run, [&](int left, int right) {
            T2DArrayPoint corners;
            toDC.ApplyTo(&corners, CRect(left, run.rect.top, right, run.rect.bottom));
            dc.Polygon(corners.data(), int(corners.size()));
        });
        return;
    }

    const CRect all = GetBitmap()->GetClipRect(); // text that misses it has not come this far
    CText       text(&dc, toDC);
    text.SetDrawAsAnsi(run.ansi);
    text.SetPosAttribute(toDC.ApplyTo(run.origin));
    text.SetTextClippingAttributes(all, all, run.origin);
    text.SetFontAttributes(textFont, state.font, state.textQuality);
    text.SetTextAttributes(run.text, run.glyphs, run.advances);
    text.DrawWithOptionalClipping(clip ? ETO_CLIPPED : 0, clip);
}

bool CBitmapDevice::FillSmallText(const TextRun& run, const CGDIFont& font, double flatness) {
    if (!GetBitmap() || HasTransparencyMask() || state.drawQuality == TagDrawQuality::Aliased ||
        GetGenerator().GetGamma() != 1)
        return false;
    CRect clip(CPoint(), GetBitmap()->Size());
    if (!ApplyClipping(clip))
        return true;
    const std::optional<TextCovers> text =
        RecentGlyphPolygons::OfThread().Render(run, font, flatness, state.currentTransform, clip);
    return text && FillCovers(text->covers, text->box);
}

bool CBitmapDevice::FillCovers(const Plane& covers, const CRect& logicalBox) {
    return BlendCovers(covers, state.currentTransform, logicalBox);
}

void CBitmapDevice::DrawTextDirect(const TextRun& run, const CRect& area, bool clipped) {
    // What goes straight onto the device context overtakes the queue: shapes queued earlier would
    // be blended over this text if they were not drawn first.
    if (blenderThread)
        blenderThread->WaitUntilFinished();

    CDC&        dc     = *state.deviceDC;
    const int   saved  = dc.SaveDC();
    // The top byte of a COLORREF has to be 0 for a plain colour value. In a model other than Rgb
    // the outer channels change places: 0x0000FF becomes 0xFF0000.
    const DWORD colour = GetPlainColour() & 0xFFFFFF;
    dc.SetTextColor(GetModel() == TovixPixels::Model::Rgb ? colour : SwapRedAndBlue(colour));
    dc.SetBkColor(0xFFFFFF);
    if (clipped)
        dc.IntersectClipRect(area);
    DrawText(dc, state.currentTransform, run, &area);
    dc.RestoreDC(saved);
}

// Black on a white surface, which then gives the covers
bool CBitmapDevice::DrawTextToBitmap(const TextRun& run, const CRect& area) {
    CLtBitmap surface;
    if (!surface.Create(area.Width(), area.Height(), 32, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top))
        throw std::bad_alloc();
    // Shifted so that the top left corner of the area is pixel (0, 0) of the surface.
    DrawText(*surface.GetBitmapDC(), state.currentTransform + T2DLtTranslate(-area.left, -area.top), run,
             nullptr);

    const TovixPixels::View drawn = surface.GetView();
    Plane                   covers(area);
    // The first of a pixel's four bytes is blue: white gives a cover of 0, black 255, and the
    // light blocks of tiny text 255 - 191 = 64.
    for (int y = 0; y < drawn.height; ++y)
        for (int x = 0; x < drawn.width; ++x)
            covers.view.Row(y)[x] = BYTE(255 - drawn.Row(y)[4 * x]);
    return BlendCovers(std::move(covers), state.currentTransform, run.rect);
}

} // namespace TovixGDI
