// The page that the example window shows
#pragma once

#include <TovixGDI/Screens.h>

#include <cmath>

// In the library's units, 72000 to the inch
struct WindowPage : TovixGDI::RenderTargetDraw {
    // 72000 / 96 = 750 units.
    static constexpr int pixel      = 750; // at 96 to the inch
    static constexpr int scrollStep = 40;  // pixels

    CPoint scroll;                         // the pixel at the window's left top
    CPoint lens{300 * pixel, 330 * pixel}; // the centre of the shape that moves

    // From the page to the window: divided by 750, then moved by the scroll. With a scroll of 40,
    // the page's 75000 becomes 100 - 40 = 60, and ToPage leads from 60 back to 75000.
    T2DLtGeneral GetView() const { return T2DLtScale(1. / pixel) + T2DLtTranslate(-scroll.x, -scroll.y); }
    CPoint       ToPage(CPoint inWindow) const { return GetView().GetInverse().ApplyTo(inWindow); }
    CRect ToPage(const CRect& inWindow) const { return GetView().GetInverse().ApplyTo(inWindow, false); }

    // With its outline
    CRect GetLensBox() const { return Around(lens, 126 * pixel); }

    void Draw(TovixGDI::RenderTargetContext* context) override {
        using namespace TovixGDI;
        IRenderTarget& target = *context->GetRenderTarget();
        // Asked before each of the 2400 dots, so that an abort takes effect quickly.
        for (int i = 0; i < 60 * 40 && !context->IsAborting(); ++i) {
            // Row by row: dot 125 is in column 5 of row 2.
            const int    column = i % 60, row = i / 60;
            // Between -1 and 1, so the radius is 5 to 17 pixels and neighbours 36 apart do not
            // touch.
            const double wave = std::sin(column * 0.31) * std::cos(row * 0.27);
            const CRect  box  = Around(CPoint((60 + 36 * column) * pixel, (170 + 36 * row) * pixel),
                                       int((11 + 6 * wave) * pixel));
            // Saves making a brush for dots that would not show.
            if (!target.IsRectInClip(box))
                continue;
            // The last column gives 30 + 177 = 207 and the last row 170 - 117 = 53, both within a
            // byte.
            const CGDIBrush brush(RGB(30 + 3 * column, 170 - 3 * row, 170));
            target.DrawEllipse(box, &brush, nullptr, 0, 36000);
        }

        const CGDIBrush ink(RGB(24, 32, 56)), glass(RGB(255, 200, 80), 150);
        const CGDIFont  title(u"Liberation Serif", -56 * pixel), hint(u"Liberation Sans", -20 * pixel);
        target.DrawTextPos({44 * pixel, 80 * pixel}, u"A page in a window", {}, &ink, nullptr, &title,
                           nullptr, 0, false);
        target.DrawTextPos({46 * pixel, 118 * pixel},
                           u"The arrow keys scroll, a click moves the lens, S saves, Escape ends.", {}, &ink,
                           nullptr, &hint, nullptr, 0, false);

        const CGDIPen rim(RGB(232, 78, 84), 8 * pixel);
        // Drawn last, over dots and text. A rim half outside the ellipse reaches 120 + 4 pixels,
        // within the 126 of GetLensBox, which must grow along with it.
        target.DrawEllipse(Around(lens, 120 * pixel), &glass, &rim, 0, 36000);
    }

    void DrawWithBackBuffer(TovixGDI::RenderTargetContext* context, TovixGDI::RenderTargetContext*) override {
        Draw(context);
    }

private:
    static CRect Around(CPoint centre, int radius) {
        return {centre - CSize(radius, radius), centre + CSize(radius, radius)};
    }
};
