// Colour management: charts on their way between the colours of a screen and the inks of a press

#include "Panels.h"
#include "Press.h"

#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>

#include <algorithm>
#include <cmath>

namespace sheet {
namespace {

constexpr int columns = 13, rows = 5; // twelve hues and grey, from light to dark

// How much of a primary, which stands at its own place on the wheel of twelve, goes into a hue
double ShareOf(int primary, int hue) {
    // The remainder takes the shorter way round the wheel: hue 11 is 1 away from primary 0, not
    // 11. The share is full up to a distance of 2, half at 3 and zero from 4 on.
    const double distance = std::abs(std::remainder(hue - primary, 12));
    return std::clamp(2 - distance / 2, 0.0, 1.0);
}

// Red, green and blue stand at 0, 4 and 8, so column 2 has full red and green and no blue, which
// is yellow. The row sets the range a share is spread over; the grey column takes the middle of
// it, such as 127 in row 2.
CRGBColour RgbPatch(int column, int row) {
    constexpr int least[rows] = {190, 110, 0, 0, 0};
    constexpr int most[rows]  = {255, 255, 255, 180, 110};
    const auto    level       = [&](int primary) {
        const double share = column < 12 ? ShareOf(primary, column) : 0.5;
        return BYTE(std::lerp(least[row], most[row], share));
    };
    return CRGBColour(RGB(level(0), level(4), level(8)));
}

// An ink absorbs its primary, so it gets what the primary's share leaves: column 0, red, has no
// cyan but full magenta and yellow.
CCMYKColour CmykPatch(int column, int row) {
    constexpr int colour[rows] = {64, 150, 255, 255, 255};
    constexpr int black[rows]  = {0, 0, 0, 90, 170};
    // Has to come before the wheel is used, where 12 would count as hue 0. The greys are black ink
    // alone, in steps of 51 up to 255.
    if (column == 12)
        return CCMYKColour(MakeKymc(0, 0, 0, 255 * (row + 1) / rows));
    const auto level = [&](int absorbed) { return BYTE(colour[row] * (1 - ShareOf(absorbed, column))); };
    return CCMYKColour(MakeKymc(level(0), level(4), level(8), black[row]));
}

template <class Patch>
CPtr<CBitmap> MakeChart(RC_ColourOrder order, const CRect& box, Patch patch) {
    CBitmapRC chart(order);
    Require(chart.Create(InPixels(box), CBitmapRC::Depth32, box), "there is no memory for a chart");
    // Zero means no ink in CMYK, which is bare paper; in RGB it would be black.
    chart.Clear(chart.IsCMYK() ? 0 : white);

    // A pixel of paper stays between the patches.
    const CSize size   = InPixels(box);
    // Each corner is computed from the whole width, so the remainder is spread over the patches
    // instead of piling up at the end. For 400 pixels the corners fall at 0, 30, 61, 92 and at
    // last 401, and taking off the gap ends the last patch exactly at 400.
    const auto  corner = [&](int column, int row) {
        return box.TopLeft() +
               CSize(column * (size.cx + 1) / columns * pixel, row * (size.cy + 1) / rows * pixel);
    };
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            // The session is given the address of this colour, so the colour is declared first and
            // outlives it.
            const auto          colour = patch(column, row);
            const CBrushSession brush(&chart, &colour);
            chart.Rectangle(CRect(corner(column, row), corner(column + 1, row + 1) - CSize(pixel, pixel)));
        }
    return chart.DetachBitmap();
}

// Screen colours become inks, and inks screen colours.
CPtr<CBitmap> Convert(const CBitmap& source) {
    CPtr<CBitmap> result;
    // The result is made in the other kind of colour than the source, with three channels for the
    // screen or four for the inks.
    if (source.IsCMYK())
        result = MakePtr<CLtBitmap>(source.Size(), 24);
    else
        result = MakePtr<CCMYKBitmap>(source.Width(), source.Height(), 32);
    result->Convert(MakeColourTransform(source.IsCMYK() ? Destination::Screen : Destination::Press).get(),
                    &source);
    return result;
}

// Each channel, as a grey picture, is the opacity with which its ink is painted.
void DrawPlates(CRenderContext& page, const CBitmap& chart, const CRect& box) {
    constexpr DWORD inks[] = {MakeKymc(255, 0, 0, 0), MakeKymc(0, 255, 0, 0), MakeKymc(0, 0, 255, 0),
                              MakeKymc(0, 0, 0, 255)};
    const auto      cells  = Split(box, 2, 2, 3 * pixel);
    const CSize     size   = InPixels(cells[0]);
    // One reduced copy, in the size of the first cell, serves all four plates.
    const auto      reduced =
        Once(box, [&] { return chart.CreateResizedClone(size.cx, size.cy, ResampleOption::Smooth); });
    Require(reduced != nullptr, "there is no memory for a chart");

    for (int channel = 0; channel < 4; ++channel) {
        const auto fill  = MakePtr<CFillSolid>(CCMYKColour(inks[channel]));
        const auto plate = MakePtr<CTransparencyBitmap>();
        // The loop pairs a channel with the ink at the same index, so the inks have to stand in
        // the order of the chart's channels.
        plate->SetBitmapForFill(reduced->GetChannel(channel));
        plate->SetControlsForNonTiling(cells[channel]);

        FillBox(page, cells[channel], pale);
        const CBrushSession brush(&page, fill.get(), plate.get());
        page.Rectangle(cells[channel]);
    }
}

template <class Patch>
void DrawRoundTrip(CRenderContext& page, const CRect& row, RC_ColourOrder order, Patch patch,
                   const CStringArray& captions) {
    CPtr<CBitmap> chart;
    for (size_t step = 0; const CRect& cell : Split(row, 3, 1, 16 * pixel)) {
        const CRect box = DrawCaption(page, cell, captions[step++]);
        // The first step finds no chart and makes one; each later step converts the chart before
        // it. The assignment replaces the old chart only after the conversion has read it, so the
        // third picture shows the losses of both conversions.
        chart           = Once(box, [&] { return chart ? Convert(*chart) : MakeChart(order, box, patch); });
        if (chart->IsCMYK())
            DrawPlates(page, *chart, box);
        else
            page.DrawBitmap(chart.get(), box);
    }
}

} // namespace

void DrawColourCharts(CRenderContext& page, const CRect& area) {
    const CRect body =
        DrawHeading(page, area, u"Colour", u"There and back through ICC profiles, inks as plates");
    const auto halves = Split(body, 1, 2, 10 * pixel);
    DrawRoundTrip(page, halves[0], RC_ColourOrder::Bgr, RgbPatch,
                  {u"An RGB chart", u"→ in the inks of a press", u"→ in RGB again, as it prints"});
    DrawRoundTrip(page, halves[1], RC_ColourOrder::Cmyk, CmykPatch,
                  {u"A CMYK chart", u"→ in RGB", u"→ in inks again, separated anew"});
}

} // namespace sheet
