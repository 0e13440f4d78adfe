// One scene on a device context: drawn straight into pixels, and by way of an enhanced metafile

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/DeviceContexts.h>

namespace sheet {
namespace {

// The font lives only in this function, so the previous font goes back into the device context
// before the local one is destroyed.
void DrawLabel(CDC& dc, CPoint at, const CString& text, const LOGFONTW& description) {
    CFont font;
    font.CreateFontIndirectW(&description);
    CFont* const previous = dc.SelectObject(&font);
    dc.ExtTextOut(at.x, at.y, 0, nullptr, text);
    dc.SelectObject(previous);
}

// Takes origin as the lower left corner of the chart. Heights are subtracted from it because y
// grows downwards, so the four grid lines lie 40, 80, 120 and 160 above it.
void DrawBars(CDC& dc, CPoint origin) {
    CPen grid(PS_DOT, 1, muted);
    dc.SelectObject(&grid);
    for (int height = 40; height <= 160; height += 40) {
        dc.MoveTo(origin - CSize(0, height));
        dc.LineTo(origin + CSize(200, -height));
    }

    CPen   outline(PS_SOLID, 1, ink);
    CBrush plain(teal), hatched;
    hatched.CreateHatchBrush(HS_BDIAGONAL, teal);
    dc.SelectObject(&outline);

    std::vector<CPoint> trend;
    // Bars are 28 wide and start 39 apart, which leaves gaps of 11. The fifth starts at 8 + 4 * 39
    // = 164 and ends at 192, within the 200 of the grid lines.
    for (int left = origin.x + 8; const int height : {46, 78, 62, 104, 132}) {
        // The number of trend points equals the bars already drawn, so the first four bars are
        // plain and the fifth is hatched.
        dc.SelectObject(trend.size() < 4 ? &plain : &hatched);
        dc.Draw(TovixDC::MakeBox(CRect(left, origin.y - height, left + 28, origin.y)), true, true);
        // A point above the middle of the bar, 20 over its top: for origin (40, 234) and height 46
        // the bar starts at 48 and the point is (62, 168).
        trend.emplace_back(left + 14, origin.y - height - 20);
        left += 39;
    }

    CPen wide(PS_SOLID, 4, coral);
    dc.SelectObject(&wide);
    // Drawn after the loop, so that the line lies over the bars.
    dc.Polyline(trend.data(), int(trend.size()));
}

void DrawPie(CDC& dc, const CRect& box) {
    // Neighbouring slices share a ray, and the index modulo 3 makes the last slice end where the
    // first began.
    const CPoint rays[] = {PointIn(box, 0.5, 0), PointIn(box, 0.3, 1), PointIn(box, 1, 0.6)};
    // The same colour MakeCanvas clears with, so the outlines look like gaps between the slices.
    CPen         gap(PS_SOLID, 2, pale);
    dc.SelectObject(&gap);
    for (int i = 0; const COLORREF colour : {blue, gold, coral}) {
        CBrush brush(colour);
        dc.SelectObject(&brush);
        dc.Draw(TovixDC::MakeArc(dc.State(), box, rays[i], rays[(i + 1) % 3], TovixDC::ArcKind::Pie), true,
                true);
        ++i;
    }
}

void DrawRoundedPicture(CDC& dc, const CRect& box) {
    const TovixDC::Region rounded{TovixDC::MakeRoundBox(box, {28, 28})};
    // Saving and restoring keeps the rounded clip region away from the pie, which is drawn next on
    // the same context.
    dc.SaveDC();
    dc.SelectClipRgn(&rounded, RGN_AND);
    // The temporary landscape lives until the end of this statement, so its handle stays valid for
    // the whole call.
    dc.Stretch(box, MakeLandscape(box.Size())->GetHBITMAP(), CRect(CPoint(), box.Size()));
    dc.RestoreDC(-1);
}

// In pixels
void DrawScene(CDC& dc) {
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(ink);
    DrawLabel(dc, {20, 18}, u"Visitors to the lake",
              {.lfHeight = -21, .lfWeight = FW_BOLD, .lfFaceName = u"Liberation Serif"});
    // Escapement counts tenths of a degree: 900 turns the text by 90 degrees, to read upwards from
    // its starting point.
    DrawLabel(dc, {18, 186}, u"in thousands",
              {.lfHeight = -14, .lfEscapement = 900, .lfItalic = true, .lfFaceName = u"Liberation Sans"});
    DrawBars(dc, {40, 234});
    DrawRoundedPicture(dc, {256, 22, 364, 112});
    DrawPie(dc, {256, 128, 364, 236});
}

std::vector<BYTE> RecordScene(CSize pixels) {
    constexpr int frameUnitsPerInch = 2540;
    const int     dpi               = CDC().GetDeviceCaps(LOGPIXELSX);
    // An enhanced metafile states its frame in hundredths of a millimetre, 2540 to the inch. At 96
    // dpi, 364 pixels become 9631.
    const CRect   frame(0, 0, MulDiv(pixels.cx, frameUnitsPerInch, dpi),
                        MulDiv(pixels.cy, frameUnitsPerInch, dpi));

    const auto recorder = TovixDC::RecordEmf(frame);
    DrawScene(*recorder);
    return TovixDC::Bits(TovixDC::FinishEmf(*recorder));
}

CPtr<CLtBitmap> MakeCanvas(CSize pixels) {
    const auto canvas = MakePtr<CLtBitmap>(pixels, 24);
    canvas->Clear(pale);
    return canvas;
}

CPtr<CLtBitmap> DrawDirectly(CSize size) {
    const auto canvas = MakeCanvas(size);
    DrawScene(*canvas->GetBitmapDC());
    // DrawScene ignores the results of its calls, so the context is asked for a failure once,
    // after everything is drawn.
    Require(!canvas->GetBitmapDC()->Failed(), "a device context failed");
    return canvas;
}

CPtr<CLtBitmap> Play(const HENHMETAFILE& metafile, CSize size) {
    const auto canvas = MakeCanvas(size);
    // The null test comes first and keeps an unopened metafile from reaching the player.
    Require(metafile && TovixDC::Play(metafile, CRect(CPoint(), size), *canvas->GetBitmapDC()->Sink()),
            "the metafile could not be played");
    return canvas;
}

} // namespace

void DrawMetafile(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Metafiles", u"Device contexts draw with hard edges");
    const auto  cells = Split(body, 2, 1, 12 * pixel);

    const CRect left = DrawCaption(page, cells[0], u"Drawn directly");
    const CSize size = InPixels(left);
    page.DrawBitmap(Once(left, [&] { return DrawDirectly(size); }).get(), left);

    // The recording is turned into bytes and opened from them, so playback depends on nothing but
    // the metafile's own data.
    const HENHMETAFILE metafile = Once(area, [&] { return TovixDC::OpenEmf(RecordScene(size)); });
    const auto         played   = Once(area, [&] { return Play(metafile, size); });
    // Play has already required a metafile by now, so the caption can count its records.
    page.DrawBitmap(
        played.get(),
        DrawCaption(page, cells[1], Format(u"Played from an EMF of %d records", metafile->records.size())));
}

} // namespace sheet
