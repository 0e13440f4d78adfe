// What office pages are made of: lines of text as text, and translucent groups round small objects
#pragma once

#include "bench/page/CairoRoad.h"
#include "bench/page/ContextRoad.h"
#include "bench/page/QtRoad.h"
#include "bench/page/Scenes.h"
#include "bench/page/TargetRoad.h"
#include "bench/support/Measure.h"
#include "platform/base/Text.h"

namespace page {

// Both sides are timed on the same clock, so the two figures can be compared. The timings are
// function arguments, which C++ may evaluate in either order, so neither callable may rely on the
// other having run before it.
inline void ReportProcessorTime(const std::string& what, auto ours, const std::string& peer, auto theirs) {
    using bench::ProcessorClock;
    bench::Report(what, bench::Time<ProcessorClock>(ours), peer, bench::Time<ProcessorClock>(theirs));
}

// 58 lines of 10 points on A4
inline void MeasureLetters(int dpi) {
    using namespace TovixGDI;
    // Apart from the two counts, these are in units of 1/72000 inch: a margin of half an inch, and
    // 10000 units for 10 points. The last baseline lies at 36000 + 57 * 12960 = 774720, still
    // above the foot of a page 841680 units high.
    constexpr int lines = 58, lettersInLine = 85, margin = 36000, lineHeight = 12960, height = 10000;
    // Whole-number division cuts the page to full pixels: 793 x 1122 at 96 dpi, 2481 x 3507 at
    // 300.
    Scene         page{"", dpi * 827 / 100, dpi * 1169 / 100};
    SceneMaker    random("", 0, 0);

    std::vector<CString> texts(lines);
    // About one character in six is a space, since a value below 1 is drawn from 0 to 6. The cast
    // cuts off the fraction, so 'z' + 1 as the upper bound lets 'z' occur but not the character
    // after it.
    for (CString& text : texts)
        while (text.size() < lettersInLine)
            text += random.Between(0, 6) < 1 ? u' ' : char16_t(random.Between('a', 'z' + 1));
    const auto forEachLine = [&](auto draw) {
        for (int i = 0; i < lines; ++i)
            draw(CPoint(margin, margin + lineHeight * i), texts[i]);
    };
    std::printf("%d letters of 10 points as text, at %d dpi\n", lines * lettersInLine, dpi);

    CairoRoad      surface(page);
    cairo_t* const cairo = surface.GetContext();
    surface.Clear();
    cairo_set_source_rgb(cairo, 0, 0, 0);
    cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(cairo, height * dpi / 72000.);
    const auto theirs = [&] {
        forEachLine([&](CPoint at, const CString& text) {
            cairo_move_to(cairo, at.x * dpi / 72000., at.y * dpi / 72000.);
            // Copying each UTF-16 unit into a char gives valid UTF-8 only because the texts hold
            // nothing but spaces and the letters a to z.
            cairo_show_text(cairo, std::string(text.begin(), text.end()).c_str());
        });
    };

    const CGDIFont      font(fontName, -height);
    const CGDIBrush     brush(RGB(0, 0, 0));
    // Cairo's coordinates are scaled one by one above, while here a view transform does it. At 300
    // dpi a unit is 1/240 pixel, so the letters are about 41.7 pixels high.
    const T2DLtScale    toDevice(dpi / 72000.);
    ContextRoad         contextRoad(page);
    CBitmapRC&          context = contextRoad.GetContext();
    TargetRoad          targetRoad(page);
    BitmapRenderTarget& target = targetRoad.GetTarget();
    contextRoad.Clear();
    context.SetViewTransform(toDevice);
    // The brush and the font are passed by address; they are declared before both roads and so
    // outlive them.
    context.PushBrush(&brush);
    context.PushPen(nullptr);
    context.PushFont(&font);
    targetRoad.Clear();
    target.SetViewTransform(toDevice);
    ReportProcessorTime(
        "    context",
        [&] {
        forEachLine([&](CPoint at, const CString& text) {
            context.TextOutW(at, text, TextAlign::Baseline | TextAlign::Left);
        });
        },
        "cairo", theirs);
    ReportProcessorTime(
        "    target",
        [&] {
        forEachLine([&](CPoint at, const CString& text) {
            target.DrawTextPos(at, text, {}, &brush, nullptr, &font, nullptr, 0, false);
        });
        },
        "cairo", theirs);
}

// Each group has the size of the view, as a host pushes it that knows no better.
inline void MeasureGroups(int objects) {
    using namespace TovixGDI;
    Scene      view{"", 1600, 1000};
    // With 20 objects the last one spans 1240 to 1540 across and 670 to 870 down, so it still lies
    // within the view.
    const auto place = [](int i) { return CRect(CPoint(100 + 60 * i, 100 + 30 * i), CSize(300, 200)); };
    std::printf("a translucent group of %d rectangles in a view of 1600 x 1000\n", objects);

    QtRoad     qt(view);
    const auto theirs = [&] {
        QImage layer(view.width, view.height, QImage::Format_ARGB32_Premultiplied);
        layer.fill(0);
        QPainter painter(&layer);
        for (int i = 0; i < objects; ++i)
            painter.fillRect(place(i).left, place(i).top, 300, 200, QColor(200, 10 * i, 0));
        // Painting on the layer has to end before the layer is read as the source of another
        // painter.
        painter.end();
        QPainter onto(&qt.GetImage());
        onto.setOpacity(0.5);
        onto.drawImage(0, 0, layer);
    };
    for (const bool isolated : {false, true}) {
        TargetRoad road(view);
        road.Clear();
        BitmapRenderTarget& target = road.GetTarget();
        // Replaces the scale that the road set for logical units, so that place() means pixels
        // here as it does for Qt.
        target.SetViewTransform({});
        ReportProcessorTime(
            isolated ? "    target, isolated" : "    target",
            [&] {
            target.PushTransparencyGroup({}, {.opacity = 128, .isolated = isolated});
            for (int i = 0; i < objects; ++i) {
                const CGDIBrush brush(RGB(200, 10 * i, 0));
                target.DrawRectangle(place(i), &brush, nullptr);
            }
            target.PopTransparencyGroup();
            },
            "Qt", theirs);
    }
}

} // namespace page
