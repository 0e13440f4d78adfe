// Every drawing call and attribute in its barest form, as somebody writes it who has read only the header,
// beside the same picture by cairo. The page has 120 x 90 pixels, of 1000 units each.
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"
#include "tests/publication/KnownFaults.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include <TovixGDI/Bitmaps.h>
#include <TovixGDI/Colours.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/RenderTargets.h>
#include <TovixGDI/RenderTrees.h>
#include <TovixGDI/Strokes.h>
#include <TovixGDI/WinMetafiles.h>

#include <cairo.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace test {
namespace {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;

using Context = CRenderContext;
using Target  = IRenderTarget;
using Plain   = std::initializer_list<CPoint>;

constexpr int      width = 120, height = 90;
constexpr COLORREF red = RGB(200, 30, 40), green = RGB(20, 160, 60), blue = RGB(30, 60, 200), black = 0,
                   white = RGB(255, 255, 255);
constexpr CRect box(20000, 20000, 100000, 70000), all(0, 0, 1000 * width, 1000 * height);

T2DArrayPoint Points(Plain pixels) {
    T2DArrayPoint points;
    for (const CPoint& pixel : pixels)
        points.push_back(CPoint(1000 * pixel.x, 1000 * pixel.y));
    return points;
}

const Plain house = {{20, 40}, {60, 10}, {100, 40}, {100, 80}, {20, 80}};

// Two by two pixels: red, green; blue, white
CPtr<CLtBitmap> MakeFourPixels() {
    const auto     picture   = MakePtr<CLtBitmap>(CSize(2, 2), 24);
    const COLORREF colours[] = {red, green, blue, white};
    for (int i = 0; i < 4; ++i) {
        const CRect pixel(i % 2, i / 2, i % 2 + 1, i / 2 + 1);
        picture->Clear(colours[i], &pixel);
    }
    return picture;
}

// Columns of black and white in turn: 80 x 50 pixels, times the number
CPtr<CLtBitmap> MakeStripes(int finer, int bits) {
    const auto picture = MakePtr<CLtBitmap>(CSize(80 * finer, 50 * finer), bits);
    picture->Clear(white);
    for (int x = 0; x < 80 * finer; x += 2) {
        const CRect stripe(x, 0, x + 1, 50 * finer);
        picture->Clear(black, &stripe);
    }
    return picture;
}

// Three by three tiles of 10 pixels: red corners, green above and below, blue at the sides, a white centre
constexpr COLORREF frameColours[] = {red, green, red, blue, white, blue, red, green, red};

CPtr<CLtBitmap> MakeFramePicture() {
    const auto picture = MakePtr<CLtBitmap>(CSize(30, 30), 24);
    for (int i = 0; i < 9; ++i) {
        const CRect tile(CPoint(i % 3 * 10, i / 3 * 10), CSize(10, 10));
        picture->Clear(frameColours[i], &tile);
    }
    return picture;
}

struct FrameTube : IPictureTube {
    FrameTube() {
        for (const COLORREF colour : frameColours) {
            tiles.push_back(MakePtr<CLtBitmap>(CSize(10, 10), 24));
            tiles.back()->Clear(colour);
        }
    }
    unsigned       GetNumberOfTiles() const override { return 9; }
    const CBitmap* GetBitmapTileAtIndex(unsigned index) const override { return tiles.at(index).get(); }
    CSize          GetOriginalSize() const override { return {30, 30}; }

    std::vector<CPtr<CLtBitmap>> tiles;
};

// An adjustment as a host writes it
struct Negative : CFilterParams {
    struct Filter : CImageFilter {
        bool CanRunInBands() const override { return true; }
        void SetClipRect(const CRect&) override {}
        void Apply(CBitmap* picture) override { Kernel::InvertPixels(*picture); }
    };
    std::unique_ptr<CImageFilter> CreateFilter() const override { return std::make_unique<Filter>(); }
};

// A brush with an even, opaque texture
CPtr<CLineStyleStroke> MakeFullStroke(double width) {
    const auto ink = MakePtr<CLtBitmap>(64, 32, 8, Kernel::ColourOrder::Grey);
    for (int y = 0; y < 32; ++y)
        std::fill_n(ink->GetBits({0, y}), 64, 255);
    const auto stroke = MakePtr<CLineStyleStroke>(width);
    stroke->GetStroke().SetTexture(ink.get());
    return stroke;
}

// ---- cairo

double Share(COLORREF colour, int channel) { return BYTE(colour >> 8 * channel) / 255.; }

void Colour(cairo_t* c, COLORREF colour, double opacity = 1) {
    cairo_set_source_rgba(c, Share(colour, 0), Share(colour, 1), Share(colour, 2), opacity);
}

void Path(cairo_t* c, Plain pixels, bool closed = true) {
    cairo_new_sub_path(c);
    for (const CPoint& pixel : pixels)
        cairo_line_to(c, pixel.x, pixel.y);
    if (closed)
        cairo_close_path(c);
}

void FillBox(cairo_t* c, COLORREF colour, double left = 20, double top = 20, double right = 100,
             double bottom = 70, double opacity = 1) {
    Colour(c, colour, opacity);
    cairo_rectangle(c, left, top, right - left, bottom - top);
    cairo_fill(c);
}

void Oval(cairo_t* c, double x, double y, double across, double down) {
    cairo_save(c);
    cairo_translate(c, x, y);
    cairo_scale(c, across, down);
    cairo_new_sub_path(c);
    cairo_arc(c, 0, 0, 1, 0, 2 * M_PI);
    cairo_restore(c);
}

void Stroke(cairo_t* c, COLORREF colour, double line, double opacity = 1) {
    Colour(c, colour, opacity);
    cairo_set_line_width(c, line);
    cairo_stroke(c);
}

void Gradient(cairo_t* c, cairo_pattern_t* pattern, COLORREF first, COLORREF last) {
    for (const auto& [place, colour] : {std::pair(0., first), std::pair(1., last)})
        cairo_pattern_add_color_stop_rgb(pattern, place, Share(colour, 0), Share(colour, 1),
                                         Share(colour, 2));
    cairo_set_source(c, pattern);
    cairo_pattern_destroy(pattern);
    cairo_identity_matrix(c); // which the gradient has followed
    cairo_rectangle(c, 20, 20, 80, 50);
    cairo_fill(c);
}

void Word(cairo_t* c, double x, double y, const char* text, const char* face = "Liberation Sans",
          double size = 40, cairo_font_slant_t slant = CAIRO_FONT_SLANT_NORMAL) {
    cairo_font_options_t* const exact = cairo_font_options_create();
    cairo_font_options_set_hint_style(exact, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(exact, CAIRO_HINT_METRICS_OFF);
    cairo_set_font_options(c, exact);
    cairo_font_options_destroy(exact);
    cairo_select_font_face(c, face, slant, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(c, size);
    cairo_move_to(c, x, y);
    cairo_text_path(c, text); // to the fraction of a pixel
}

void FourBoxes(cairo_t* c, double left = 20, double top = 20, double right = 100, double bottom = 70) {
    const double x = (left + right) / 2, y = (top + bottom) / 2;
    FillBox(c, red, left, top, x, y);
    FillBox(c, green, x, top, right, y);
    FillBox(c, blue, left, y, x, bottom);
    FillBox(c, white, x, y, right, bottom);
}

// Each with its counterpart
void FourNegativeBoxes(cairo_t* c) {
    FourBoxes(c);
    cairo_set_operator(c, CAIRO_OPERATOR_DIFFERENCE);
    FillBox(c, white);
}

void Frame(cairo_t* c, COLORREF centre) {
    FillBox(c, red);
    FillBox(c, green, 30, 20, 90, 70);
    FillBox(c, blue, 20, 30, 100, 60);
    FillBox(c, centre, 30, 30, 90, 60);
}

// With the darkness of a picture for opacity
void FillThrough(cairo_t* c, const TovixPixels::View& picture, COLORREF colour, double opacity) {
    for (int y = 0; y < height; ++y) {
        TovixPixels::Colour32 row[width];
        TovixPixels::ReadAsSeen(picture, 0, y, width, row);
        for (int x = 0; x < width; ++x)
            FillBox(c, colour, x, y, x + 1, y + 1,
                    opacity * (255 - int(TovixPixels::Channel(row[x], 0))) / 255.);
    }
}

CPtr<CBitmap> OnContext(void (*draw)(Context&)) {
    CBitmapRC page;
    page.Create(CSize(width, height), CBitmapRC::Depth32, all);
    page.Clear(0xFFFFFFFF);
    draw(page);
    EXPECT_FALSE(page.HadError());
    return page.GetBitmap();
}

// ---- The table

struct PlainCall {
    const char* name;
    void (*context)(Context&); // null: only one of the two has it
    void (*target)(Target&);
    void (*expected)(cairo_t*);  // null: the two are only alike
    const char* fault = nullptr; // that is known today
};

// It would lay rows of lambdas out as one staircase.
// clang-format off

const PlainCall shapes[] = {
    {"rectangle",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         page.Rectangle(box);
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { FillBox(c, red); }},
    {"framed rectangle",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         const CPenSession   pen(&page, black, 4000.);
         page.Rectangle(box);
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         const CGDIPen   pen(black, 4000.);
         page.DrawRectangle(box, &brush, &pen);
     },
     [](cairo_t* c) {
         FillBox(c, red);
         cairo_rectangle(c, 20, 20, 80, 50);
         Stroke(c, black, 4);
     }},
    {"ellipse",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         const CPenSession   pen(&page, black, 3000.);
         page.Ellipse(box);
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         const CGDIPen   pen(black, 3000.);
         page.DrawEllipse(box, &brush, &pen, 0, 36000);
     },
     [](cairo_t* c) {
         Oval(c, 60, 45, 40, 25);
         Colour(c, red);
         cairo_fill_preserve(c);
         Stroke(c, black, 3);
     }},
    {"pie", // from the top, clockwise
     [](Context& page) {
         const CBrushSession brush(&page, red);
         page.Ellipse(box, 0, 9000);
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.DrawEllipse(box, &brush, nullptr, 0, 9000);
     },
     [](cairo_t* c) {
         cairo_rectangle(c, 60, 20, 40, 25);
         cairo_clip(c);
         Oval(c, 60, 45, 40, 25);
         Colour(c, red);
         cairo_fill(c);
     }},
    {"outlined polygon",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         const CPenSession   pen(&page, black, 4000.);
         page.Polygon(Points(house));
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         const CGDIPen   pen(black, 4000.);
         page.DrawPolygon(Points(house), &brush, &pen);
     },
     [](cairo_t* c) {
         Path(c, house);
         Colour(c, red);
         cairo_fill_preserve(c);
         Stroke(c, black, 4);
     }},
    {"polygon",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         page.Polygon(Points(house));
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.DrawPolygon(Points(house), &brush, nullptr);
     },
     [](cairo_t* c) {
         Path(c, house);
         Colour(c, red);
         cairo_fill(c);
     }},
    {"outlined polygons",
     [](Context& page) {
         const CPenSession pen(&page, black, 4000.);
         page.PolyPolygon(Points({{10, 10}, {50, 10}, {50, 60}, {70, 10}, {110, 10}, {110, 60}, {70, 60}}),
                          {3, 4});
     },
     [](Target& page) {
         const CGDIPen pen(black, 4000.);
         page.DrawPolyPolygon(
             Points({{10, 10}, {50, 10}, {50, 60}, {70, 10}, {110, 10}, {110, 60}, {70, 60}}), {3, 4}, true,
             nullptr, &pen);
     },
     [](cairo_t* c) {
         Path(c, {{10, 10}, {50, 10}, {50, 60}});
         Path(c, {{70, 10}, {110, 10}, {110, 60}, {70, 60}});
         Stroke(c, black, 4);
     }},
    {"polygon with a hole",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         page.PolyPolygon(Points({{10, 10}, {110, 10}, {110, 80}, {10, 80}, {40, 30}, {80, 30}, {60, 60}}),
                          {4, 3});
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.DrawPolyPolygon(
             Points({{10, 10}, {110, 10}, {110, 80}, {10, 80}, {40, 30}, {80, 30}, {60, 60}}), {4, 3}, true,
             &brush, nullptr);
     },
     [](cairo_t* c) {
         Path(c, {{10, 10}, {110, 10}, {110, 80}, {10, 80}});
         Path(c, {{40, 30}, {80, 30}, {60, 60}});
         cairo_set_fill_rule(c, CAIRO_FILL_RULE_EVEN_ODD);
         Colour(c, red);
         cairo_fill(c);
     }},
    {"open curve",
     [](Context& page) {
         T2DCurve wave;
         wave.StartCurve({10000, 50000});
         wave.AddCubic({40000, -30000}, {80000, 120000}, {110000, 40000});
         const CPenSession pen(&page, blue, 5000.);
         page.Curve(wave);
     },
     [](Target& page) {
         T2DCurve wave;
         wave.StartCurve({10000, 50000});
         wave.AddCubic({40000, -30000}, {80000, 120000}, {110000, 40000});
         const CGDIPen pen(blue, 5000.);
         page.DrawCurve(wave, nullptr, &pen);
     },
     [](cairo_t* c) {
         cairo_move_to(c, 10, 50);
         cairo_curve_to(c, 40, -30, 80, 120, 110, 40);
         Stroke(c, blue, 5);
     }},
    {"curves",
     [](Context& page) {
         T2DPolyCurve ring;
         for (const int radius : {30000, 15000}) {
             T2DCurve circle;
             circle.AppendEllipse(T2DDblSize(radius, radius), 0, 36000, CPoint(60000, 45000), true);
             ring.Add(circle);
         }
         const CBrushSession brush(&page, green);
         page.PolyCurve(ring);
     },
     [](Target& page) {
         T2DPolyCurve ring;
         for (const int radius : {30000, 15000}) {
             T2DCurve circle;
             circle.AppendEllipse(T2DDblSize(radius, radius), 0, 36000, CPoint(60000, 45000), true);
             ring.Add(circle);
         }
         const CGDIBrush brush(green);
         page.DrawPolyCurve(&ring, &brush, nullptr);
     },
     [](cairo_t* c) {
         Oval(c, 60, 45, 30, 30);
         Oval(c, 60, 45, 15, 15);
         cairo_set_fill_rule(c, CAIRO_FILL_RULE_EVEN_ODD);
         Colour(c, green);
         cairo_fill(c);
     }},
    {"broken line",
     [](Context& page) {
         const CPenSession pen(&page, blue, 5000.);
         page.PolyLine(Points(house));
     },
     [](Target& page) {
         const CGDIPen pen(blue, 5000.);
         page.DrawPolyPolyline(Points(house), {5}, &pen);
     },
     [](cairo_t* c) {
         Path(c, house, false);
         Stroke(c, blue, 5);
     }},
    {"line",
     [](Context& page) {
         const CPenSession pen(&page, blue, 2000.);
         page.MoveTo(10000, 20000);
         page.LineTo(100000, 70000);
         page.LineTo(10000, 70000, 110000, 70000);
     },
     [](Target& page) {
         const CGDIPen pen(blue, 2000.);
         page.DrawLine({10000, 20000}, {100000, 70000}, &pen);
         page.DrawLine({10000, 70000}, {110000, 70000}, &pen);
     },
     [](cairo_t* c) {
         Path(c, {{10, 20}, {100, 70}}, false);
         Path(c, {{10, 70}, {110, 70}}, false);
         Stroke(c, blue, 2);
     }},
    {"text",
     [](Context& page) {
         const CGDIFont      font(u"Liberation Sans", -40000);
         const CFontSession  lettering(&page, font);
         const CBrushSession brush(&page, black);
         page.TextOutW(CPoint(10000, 60000), u"Agog");
     },
     [](Target& page) {
         const CGDIFont  font(u"Liberation Sans", -40000);
         const CGDIBrush brush(black);
         page.DrawTextPos({10000, 60000}, u"Agog", {}, &brush, nullptr, &font, nullptr, 0, false);
     },
     [](cairo_t* c) {
         Colour(c, black);
         Word(c, 10, 60, "Agog");
         cairo_fill(c);
     }},
    {"text to the right",
     [](Context& page) {
         const CGDIFont      font(u"Liberation Sans", -40000);
         const CFontSession  lettering(&page, font);
         const CBrushSession brush(&page, black);
         page.TextOutW(CPoint(110000, 60000), u"AA", TextAlign::Baseline | TextAlign::Right);
     },
     [](Target& page) {
         const CGDIFont  font(u"Liberation Sans", -40000);
         const CGDIBrush brush(black);
         page.DrawTextPos({110000, 60000}, u"AA", {}, &brush, nullptr, &font, nullptr,
                          TextAlign::Baseline | TextAlign::Right, false);
     },
     [](cairo_t* c) {
         Colour(c, black);
         Word(c, 110 - 2 * 26.68, 60, "AA");
         cairo_fill(c);
     }},
    {"turned text to the right",
     [](Context& page) {
         CGDIFont font(u"Liberation Sans", -40000);
         font.lfEscapement = font.lfOrientation = 300;
         const CFontSession  lettering(&page, font);
         const CBrushSession brush(&page, black);
         page.TextOutW(CPoint(100000, 40000), u"AA", TextAlign::Baseline | TextAlign::Right);
     },
     nullptr,
     [](cairo_t* c) {
         cairo_translate(c, 100, 40);
         cairo_rotate(c, -M_PI / 6);
         Colour(c, black);
         Word(c, -2 * 26.68, 0, "AA");
         cairo_fill(c);
     }},
    {"italic letters in pixels",
     [](Context& page) {
         CGDIFont font(u"Liberation Serif", -48);
         font.lfItalic = true;
         const CFontSession  lettering(&page, font);
         const CBrushSession brush(&page, black);
         page.SetViewTransform(T2DLtGeneral());
         page.TextOutW(CPoint(30, 60), u"jf");
     },
     nullptr,
     [](cairo_t* c) {
         Colour(c, black);
         Word(c, 30, 60, "jf", "Liberation Serif", 48, CAIRO_FONT_SLANT_ITALIC);
         cairo_fill(c);
     }},
    {"translucent letters that overlap",
     [](Context& page) {
         const CGDIFont      font(u"Liberation Sans", -60000);
         const CFontSession  lettering(&page, font);
         const CBrushSession brush(&page, red, BYTE(128));
         page.TextOutW(CPoint(15000, 65000), u"OO", CDWordArray{30000, 30000}, nullptr, 0, false);
     },
     [](Target& page) {
         const CGDIFont    font(u"Liberation Sans", -60000);
         const CGDIBrush   brush(red, 128);
         const CDWordArray widths = {30000, 30000};
         page.DrawTextPos({15000, 65000}, u"OO", {}, &brush, nullptr, &font, &widths, 0, false);
     },
     [](cairo_t* c) {
         Word(c, 15, 65, "O", "Liberation Sans", 60);
         Word(c, 45, 65, "O", "Liberation Sans", 60);
         Colour(c, red, 128 / 255.);
         cairo_fill(c);
     }},
};

const PlainCall pictures[] = {
    {"picture", [](Context& page) { page.DrawBitmap(MakeFourPixels().get(), box); },
     [](Target& page) {
         page.DrawBitmap(MakeFourPixels().get(), box, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);
     },
     [](cairo_t* c) { FourBoxes(c); }},
    {"picture under a brush of any colour",
     [](Context& page) {
         const CBrushSession brush(&page, black);
         page.DrawBitmap(MakeFourPixels().get(), box);
     },
     nullptr, [](cairo_t* c) { FourBoxes(c); }},
    {"recorded picture under a brush of any colour",
     [](Context& page) {
         TovixMetaFileRC recorder;
         {
             const CBrushSession brush(&recorder, white);
             recorder.DrawBitmap(MakeFourPixels().get(), box);
         }
         recorder.DetachMetaFile()->Play(&page, box);
     },
     nullptr, [](cairo_t* c) { FourBoxes(c); }},
    {"picture in a path",
     [](Context& page) {
         page.DrawBitmap(*MakeFourPixels(), box, Points({{20, 20}, {100, 20}, {60, 70}}), nullptr);
     },
     nullptr,
     [](cairo_t* c) {
         Path(c, {{20, 20}, {100, 20}, {60, 70}});
         cairo_clip(c);
         FourBoxes(c);
     }},
    {"picture with a mask of its own size",
     [](Context& page) {
         const auto mask = MakePtr<CMemoryBitmap>(2, 2, 8, Kernel::ColourOrder::Grey);
         for (int i = 0; i < 4; ++i)
             mask->GetView().Row(i / 2)[i % 2] = i == 1 ? 0 : 255;
         page.DrawBitmapWithMask(MakeFourPixels().get(), box, mask);
     },
     nullptr,
     [](cairo_t* c) {
         FourBoxes(c);
         FillBox(c, white, 60, 20, 100, 45);
     }},
    {"mirrored picture",
     [](Context& page) { page.DrawBitmap(MakeFourPixels().get(), CRect(100000, 20000, 20000, 70000)); },
     [](Target& page) {
         page.DrawBitmap(MakeFourPixels().get(), CRect(100000, 20000, 20000, 70000), nullptr, nullptr,
                         RenderTargetBitmapQuality::Nearest);
     },
     [](cairo_t* c) { FourBoxes(c, 100, 20, 20, 70); }},
    {"Windows metafile",
     [](Context& page) {
         CMetafile picture;
         auto      dc = picture.CreateDCW({0, 0, 800, 500}, 1440, {}, {}, true);
         CBrush    brush(red);
         CPen      none(PS_NULL, 0, black);
         dc->SelectObject(&brush);
         dc->SelectObject(&none);
         dc->Draw(TovixDC::MakeBox(CRect(0, 0, 400, 500)), true, true);
         picture.CloseDC(std::move(dc));
         page.PlayMetaFile(&picture, box);
     },
     nullptr, [](cairo_t* c) { FillBox(c, red, 20, 20, 60, 70); }},
    {"own metafile",
     [](Context& page) {
         TovixMetaFileRC recorder;
         {
             const CBrushSession brush(&recorder, red);
             recorder.Rectangle(CRect(0, 0, 400, 500));
         }
         recorder.DetachMetaFile()->Play(&page, box);
     },
     [](Target& page) {
         TovixMetaFileRC recorder;
         {
             const CBrushSession brush(&recorder, red);
             recorder.Rectangle(CRect(0, 0, 400, 500));
         }
         recorder.DetachMetaFile()->Play(&page, box);
     },
     [](cairo_t* c) { FillBox(c, red); }},
    {"reduced picture",
     [](Context& page) {
         static_cast<CBitmapRC&>(page).SetResampleFilter(FilterType::Box);
         page.DrawBitmap(MakeStripes(4, 32).get(), box);
     },
     [](Target& page) {
         page.DrawBitmap(MakeStripes(4, 32).get(), box, nullptr, nullptr,
                         RenderTargetBitmapQuality::Bilinear);
     },
     [](cairo_t* c) { FillBox(c, RGB(128, 128, 128)); }},
    {"smoothed picture at its own size",
     [](Context& page) {
         page.SetBitmapSmoothing(RC_BitmapSmoothing::Smooth);
         page.DrawBitmap(MakeStripes(1, 24).get(), box);
     },
     nullptr,
     [](cairo_t* c) {
         for (int x = 20; x < 100; x += 2)
             FillBox(c, black, x, 20, x + 1, 70);
     }},
    {"multiplied picture",
     [](Context& page) {
         const CBrushSession yellow(&page, RGB(255, 255, 0));
         page.Rectangle(all);
         CFillNone fill;
         fill.SetBlendMode(Fill::Multiply);
         const CBrushSession brush(&page, &fill, nullptr);
         page.DrawBitmap(MakeFourPixels().get(), box);
     },
     nullptr,
     [](cairo_t* c) {
         FillBox(c, RGB(255, 255, 0), 0, 0, width, height);
         cairo_set_operator(c, CAIRO_OPERATOR_MULTIPLY);
         FourBoxes(c);
     }},
    {"thin lines of a Windows metafile",
     [](Context& page) {
         CMetafile picture;
         auto      dc = picture.CreateDCW({0, 0, 8000, 5000}, 1440, {}, {}, true);
         CPen      thin(PS_SOLID, 0, black);
         dc->SelectObject(&thin);
         for (int x = 1050; x < 8000; x += 1000) {
             dc->MoveTo({x, 0});
             dc->LineTo({x, 5000});
         }
         picture.CloseDC(std::move(dc));
         page.PlayMetaFile(&picture, box);
     },
     nullptr,
     [](cairo_t* c) {
         for (int x = 30; x < 100; x += 10)
             FillBox(c, black, x, 20, x + 1, 70);
     }},
    {"tiled frame",
     [](Context& page) {
         CFrameParams frame;
         frame.portal       = CRect(10, 10, 20, 20);
         frame.logicalUnits = T2DLtScale(1000); // a pixel of the picture
         page.DrawTiledFrame(MakeFramePicture().get(), box, {}, frame);
     },
     [](Target& page) {
         CFrameParams frame;
         frame.portal       = CRect(10, 10, 20, 20);
         frame.logicalUnits = T2DLtScale(1000);
         page.DrawTiledFrame(MakeFramePicture().get(), box, {}, frame, nullptr,
                             RenderTargetBitmapQuality::Nearest);
     },
     [](cairo_t* c) { Frame(c, white); }},
    {"mirrored frame of one piece",
     [](Context& page) {
         page.DrawTiledFrame(MakeFourPixels().get(), CRect(100000, 20000, 20000, 70000), {}, {});
     },
     [](Target& page) {
         page.DrawTiledFrame(MakeFourPixels().get(), CRect(100000, 20000, 20000, 70000), {}, {}, nullptr,
                             RenderTargetBitmapQuality::Nearest);
     },
     [](cairo_t* c) { FourBoxes(c, 100, 20, 20, 70); }},
    {"tiled frame with a hole",
     [](Context& page) {
         const CBrushSession brush(&page, black);
         page.Rectangle(all);
         CFrameParams frame;
         frame.portal       = CRect(10, 10, 20, 20);
         frame.logicalUnits = T2DLtScale(1000);
         frame.cutoutCentre = true;
         page.DrawTiledFrame(MakeFramePicture().get(), box, {}, frame);
     },
     [](Target& page) {
         const CGDIBrush brush(black);
         page.DrawRectangle(all, &brush, nullptr);
         CFrameParams frame;
         frame.portal       = CRect(10, 10, 20, 20);
         frame.logicalUnits = T2DLtScale(1000);
         frame.cutoutCentre = true;
         page.DrawTiledFrame(MakeFramePicture().get(), box, {}, frame, nullptr,
                             RenderTargetBitmapQuality::Nearest);
     },
     [](cairo_t* c) {
         FillBox(c, black, 0, 0, width, height);
         Frame(c, black);
     }},
    {"tiled border",
     [](Context& page) {
         const float sides[] = {1 / 3.f, 1 / 3.f, 1 / 3.f, 1 / 3.f};
         page.DrawTiledBorder(FrameTube(), box, sides, 10000, nullptr, BorderFlags::AllSides);
     },
     nullptr, [](cairo_t* c) { Frame(c, white); }},
    {"two sides of a border with its centre",
     [](Context& page) {
         const CBrushSession brush(&page, black);
         page.Rectangle(all);
         const float sides[] = {1 / 3.f, 1 / 3.f, 1 / 3.f, 1 / 3.f};
         page.DrawTiledBorder(FrameTube(), box, sides, 10000, nullptr,
                              BorderFlags::Left | BorderFlags::Right | BorderFlags::Centre);
     },
     nullptr,
     [](cairo_t* c) {
         FillBox(c, black, 0, 0, width, height);
         FillBox(c, blue);
         FillBox(c, white, 30, 20, 90, 70);
     }},
    {"adjusted picture",
     [](Context& page) {
         const Negative negative;
         page.PushImageAdjustments(&negative);
         page.DrawBitmap(MakeFourPixels().get(), box);
         page.PopImageAdjustments();
     },
     nullptr, FourNegativeBoxes},
    {"metafile in other colours",
     [](Context& page) {
         CMetafile picture;
         auto      dc = picture.CreateDCW({0, 0, 800, 500}, 1440, {}, {}, true);
         CPen      none(PS_NULL, 0, black);
         CBrush    first(red), second(green);
         dc->SelectObject(&none);
         dc->SelectObject(&first);
         dc->Draw(TovixDC::MakeBox(CRect(0, 0, 400, 500)), true, true);
         dc->SelectObject(&second);
         dc->Draw(TovixDC::MakeBox(CRect(400, 0, 800, 500)), true, true);
         picture.CloseDC(std::move(dc));

         CColourMapper    colours;
         const CRGBColour gold(RGB(255, 200, 0));
         colours.PushBack(red, &gold);
         page.PushColourMapper(&colours);
         page.PlayMetaFile(&picture, box);
         page.PopColourMapper();
     },
     nullptr,
     [](cairo_t* c) {
         FillBox(c, RGB(255, 200, 0), 20, 20, 60, 70);
         FillBox(c, green, 60, 20, 100, 70);
     }},
    {"picture box", [](Context& page) { page.DrawPictureBox(box, u"photo", true); },
     [](Target& page) { page.DrawPictureBox(box, u"photo", true); }, nullptr,
     "picture boxes are marks of whole pixels on contexts, and soft lines on targets"},
    {"missing picture", [](Context& page) { page.DrawBitmap(nullptr, box, {}); },
     [](Target& page) {
         page.DrawBitmap(nullptr, box, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);
     },
     nullptr, "picture boxes are marks of whole pixels on contexts, and soft lines on targets"},
};

const PlainCall brushes[] = {
    {"translucent brush",
     [](Context& page) {
         const CBrushSession brush(&page, red, BYTE(128));
         page.Rectangle(box);
     },
     [](Target& page) {
         const CGDIBrush brush(red, 128);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { FillBox(c, red, 20, 20, 100, 70, 128 / 255.); }},
    {"linear gradient",
     [](Context& page) {
         CFillLinear fill;
         fill.SetDefaultControls(box);
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillLinear fill;
         fill.SetDefaultControls(box);
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { Gradient(c, cairo_pattern_create_linear(20, 0, 100, 0), black, white); }},
    {"recoloured gradient",
     [](Context& page) {
         CFillLinear fill;
         fill.SetDefaultControls(box);
         const CRGBColour to(RGB(255, 0, 0));
         fill.SetReColour(&to);
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillLinear fill;
         fill.SetDefaultControls(box);
         const CRGBColour to(RGB(255, 0, 0));
         fill.SetReColour(&to);
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { Gradient(c, cairo_pattern_create_linear(20, 0, 100, 0), RGB(255, 0, 0), white); }},
    {"lighter gradient",
     [](Context& page) {
         CFillLinear fill;
         fill.SetDefaultControls(box);
         fill.SetShade(50);
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillLinear fill;
         fill.SetDefaultControls(box);
         fill.SetShade(50);
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { Gradient(c, cairo_pattern_create_linear(20, 0, 100, 0), RGB(128, 128, 128), white); }},
    {"radial gradient",
     [](Context& page) {
         CFillRadial fill;
         fill.SetControls(Points({{60, 45}, {60, 15}, {90, 45}}));
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillRadial fill;
         fill.SetControls(Points({{60, 45}, {60, 15}, {90, 45}}));
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { Gradient(c, cairo_pattern_create_radial(60, 45, 0, 60, 45, 30), black, white); }},
    {"picture fill",
     [](Context& page) {
         CFillBitmap fill;
         fill.SetBitmapForFill(MakeFourPixels());
         fill.SetDefaultControls(box);
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillBitmap fill;
         fill.SetBitmapForFill(MakeFourPixels());
         fill.SetControlsForNonTiling(box); // tiles are smoothed
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) { FourBoxes(c); }},
    {"adjusted picture fill",
     [](Context& page) {
         const Negative negative;
         CFillBitmap    fill;
         fill.SetBitmapForFill(MakeFourPixels());
         fill.SetDefaultControls(box);
         fill.SetImageAdjustments(&negative);
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         static const Negative negative;
         CFillBitmap           fill;
         fill.SetBitmapForFill(MakeFourPixels());
         fill.SetDefaultControls(box);
         fill.SetImageAdjustments(&negative);
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     FourNegativeBoxes},
    {"multiplied",
     [](Context& page) {
         const CBrushSession first(&page, RGB(255, 200, 0));
         page.Rectangle(box);
         CFillSolid fill(RGB(0, 255, 255));
         fill.SetBlendMode(Fill::Multiply);
         const CBrushSession second(&page, &fill, nullptr);
         page.Rectangle(CRect(40000, 30000, 110000, 80000));
     },
     [](Target& page) {
         const CGDIBrush first(RGB(255, 200, 0));
         page.DrawRectangle(box, &first, nullptr);
         CFillSolid fill(RGB(0, 255, 255));
         fill.SetBlendMode(Fill::Multiply);
         const CGDIBrush second(&fill, nullptr);
         page.DrawRectangle(CRect(40000, 30000, 110000, 80000), &second, nullptr);
     },
     [](cairo_t* c) {
         FillBox(c, RGB(255, 200, 0));
         cairo_set_operator(c, CAIRO_OPERATOR_MULTIPLY);
         FillBox(c, RGB(0, 255, 255), 40, 30, 110, 80);
     }},
    {"gradient that repeats",
     [](Context& page) {
         CFillLinear fill;
         fill.SetControls(Points({{20, 45}, {40, 45}}));
         fill.SetRepeat(true);
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillLinear fill;
         fill.SetControls(Points({{20, 45}, {40, 45}}));
         fill.SetRepeat(true);
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     [](cairo_t* c) {
         cairo_pattern_t* const run = cairo_pattern_create_linear(20, 0, 40, 0);
         cairo_pattern_set_extend(run, CAIRO_EXTEND_REFLECT);
         Gradient(c, run, black, white);
     }},
    {"radial gradient in a stretched group",
     [](Context& page) {
         CFillRadial fill;
         fill.SetControls(Points({{30, 45}, {30, 20}, {55, 45}}));
         const CTransformSession stretched(&page, T2DLtScale(2, 1));
         const CBrushSession     brush(&page, &fill, nullptr);
         page.Rectangle(CRect(10000, 20000, 50000, 70000));
     },
     [](Target& page) {
         CFillRadial fill;
         fill.SetControls(Points({{30, 45}, {30, 20}, {55, 45}}));
         const CGDIBrush brush(&fill, nullptr);
         page.PushWorldTransform(T2DLtScale(2, 1));
         page.DrawRectangle(CRect(10000, 20000, 50000, 70000), &brush, nullptr);
         page.PopWorldTransform();
     },
     [](cairo_t* c) {
         cairo_scale(c, 2, 1);
         Gradient(c, cairo_pattern_create_radial(30, 45, 0, 30, 45, 25), black, white);
     }},
    {"picture fill smaller than its shape",
     [](Context& page) {
         CFillBitmap fill;
         fill.SetBitmapForFill(MakeFourPixels());
         fill.SetControlsForNonTiling(CRect(40000, 30000, 80000, 60000));
         const CBrushSession brush(&page, &fill, nullptr);
         page.Rectangle(box);
     },
     [](Target& page) {
         CFillBitmap fill;
         fill.SetBitmapForFill(MakeFourPixels());
         fill.SetControlsForNonTiling(CRect(40000, 30000, 80000, 60000));
         const CGDIBrush brush(&fill, nullptr);
         page.DrawRectangle(box, &brush, nullptr);
     },
     nullptr},
};

const PlainCall pens[] = {
    {"dashes",
     [](Context& page) {
         CLineStyleDashed  dashes(6000, 200, 100);
         const CFillSolid  fill(blue);
         const CPenSession pen(&page, &fill, &dashes);
         page.LineTo(15000, 45000, 105000, 45000);
     },
     [](Target& page) {
         CLineStyleDashed dashes(6000, 200, 100);
         const CFillSolid fill(blue);
         const CGDIPen    pen(&fill, &dashes);
         page.DrawLine({15000, 45000}, {105000, 45000}, &pen);
     },
     [](cairo_t* c) {
         const double dashes[] = {12, 6};
         cairo_set_dash(c, dashes, 2, 0);
         Path(c, {{15, 45}, {105, 45}}, false);
         Stroke(c, blue, 6);
     }},
    {"round ends and corners",
     [](Context& page) {
         CLineStyleSolid line(12000);
         line.SetLineCap(CLineStyle::Round);
         line.SetJoinStyle(CLineStyle::Join_Rounded);
         const CFillSolid  fill(blue);
         const CPenSession pen(&page, &fill, &line);
         page.PolyLine(Points({{20, 70}, {60, 20}, {100, 70}}));
     },
     [](Target& page) {
         CLineStyleSolid line(12000);
         line.SetLineCap(CLineStyle::Round);
         line.SetJoinStyle(CLineStyle::Join_Rounded);
         const CFillSolid fill(blue);
         const CGDIPen    pen(&fill, &line);
         page.DrawPolyPolyline(Points({{20, 70}, {60, 20}, {100, 70}}), {3}, &pen);
     },
     [](cairo_t* c) {
         cairo_set_line_cap(c, CAIRO_LINE_CAP_ROUND);
         cairo_set_line_join(c, CAIRO_LINE_JOIN_ROUND);
         Path(c, {{20, 70}, {60, 20}, {100, 70}}, false);
         Stroke(c, blue, 12);
     }},
    {"translucent arrow",
     [](Context& page) {
         CLineStyleSolid line(8000);
         line.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
         CFillSolid fill(red);
         fill.SetAlpha(128);
         const CPenSession pen(&page, &fill, &line);
         page.LineTo(20000, 45000, 80000, 45000);
     },
     [](Target& page) {
         CLineStyleSolid line(8000);
         line.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
         CFillSolid fill(red);
         fill.SetAlpha(128);
         const CGDIPen pen(&fill, &line);
         page.DrawLine({20000, 45000}, {80000, 45000}, &pen);
     },
     [](cairo_t* c) {
         const auto arrow = OnContext([](Context& page) { // opaque, in black
             CLineStyleSolid line(8000);
             line.SetFinishLineEnd(LineEnd::TriangularArrowFilled);
             const CFillSolid  fill(black);
             const CPenSession pen(&page, &fill, &line);
             page.LineTo(20000, 45000, 80000, 45000);
         });
         FillThrough(c, *arrow, red, 128 / 255.);
     }},
    {"translucent CAD line",
     [](Context& page) {
         CLineStyleCAD line;
         line.AddDash(1);
         line.AddSpace(0.5);
         line.SetWidth(8000);
         const CFillSolid        fill(red);
         const CTransparencyFlat half(128);
         const CPenSession       pen(&page, &fill, &half, &line);
         page.Ellipse(box);
     },
     [](Target& page) {
         CLineStyleCAD line;
         line.AddDash(1);
         line.AddSpace(0.5);
         line.SetWidth(8000);
         const CFillSolid        fill(red);
         const CTransparencyFlat half(128);
         const CGDIPen           pen(&fill, &half, &line);
         page.DrawEllipse(box, nullptr, &pen, 0, 36000);
     },
     [](cairo_t* c) { // its gaps are narrower than the line
         Oval(c, 60, 45, 40, 25);
         Stroke(c, red, 8, 128 / 255.);
     }},
    {"brush stroke round a rectangle",
     [](Context& page) {
         const CFillSolid  fill(black);
         const CPenSession pen(&page, &fill, MakeFullStroke(10000).get());
         page.Rectangle(box);
     },
     [](Target& page) {
         const CFillSolid fill(black);
         const CGDIPen    pen(&fill, MakeFullStroke(10000).get());
         page.DrawRectangle(box, nullptr, &pen);
     },
     [](cairo_t* c) {
         cairo_rectangle(c, 20, 20, 80, 50);
         Stroke(c, black, 10);
     }},
    {"translucent vector brush",
     [](Context& page) {
         CLineStyleStroke stroke(10000);
         CFillSolid       fill(red);
         fill.SetAlpha(128);
         const CPenSession pen(&page, &fill, &stroke);
         page.LineTo(20000, 45000, 100000, 45000);
     },
     [](Target& page) {
         CLineStyleStroke stroke(10000);
         CFillSolid       fill(red);
         fill.SetAlpha(128);
         const CGDIPen pen(&fill, &stroke);
         page.DrawLine({20000, 45000}, {100000, 45000}, &pen);
     },
     [](cairo_t* c) {
         cairo_move_to(c, 20, 45); // a bar with curved ends
         cairo_curve_to(c, 20, 48.75, 30, 50, 40, 50);
         cairo_line_to(c, 80, 50);
         cairo_curve_to(c, 90, 50, 100, 48.75, 100, 45);
         cairo_curve_to(c, 100, 41.25, 90, 40, 80, 40);
         cairo_line_to(c, 40, 40);
         cairo_curve_to(c, 30, 40, 20, 41.25, 20, 45);
         Colour(c, red, 128 / 255.);
         cairo_fill(c);
     }},
    {"thin brush strokes",
     [](Context& page) {
         const CFillSolid  fill(black);
         const auto        stroke = MakeFullStroke(670);
         const CPenSession pen(&page, &fill, stroke.get());
         for (int y = 20000; y < 60000; y += 4100)
             page.LineTo(20000, y, 100000, y);
     },
     [](Target& page) {
         const CFillSolid fill(black);
         const auto       stroke = MakeFullStroke(670);
         const CGDIPen    pen(&fill, stroke.get());
         for (int y = 20000; y < 60000; y += 4100)
             page.DrawLine({20000, y}, {100000, y}, &pen);
     },
     [](cairo_t* c) {
         for (double y = 20; y < 60; y += 4.1) {
             cairo_move_to(c, 20, y);
             cairo_line_to(c, 100, y);
         }
         Stroke(c, black, 0.67);
     }},
    {"brush stroke round a small circle",
     [](Context& page) {
         const CFillSolid  fill(black);
         const auto        stroke = MakeFullStroke(24000);
         const CPenSession pen(&page, &fill, stroke.get());
         page.Ellipse(CRect(42000, 27000, 78000, 63000));
     },
     [](Target& page) {
         const CFillSolid fill(black);
         const auto       stroke = MakeFullStroke(24000);
         const CGDIPen    pen(&fill, stroke.get());
         page.DrawEllipse(CRect(42000, 27000, 78000, 63000), nullptr, &pen, 0, 36000);
     },
     [](cairo_t* c) {
         Oval(c, 60, 45, 18, 18);
         Stroke(c, black, 24);
     }},
};

const PlainCall places[] = {
    {"world transform",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         page.PushWorldTransform(T2DLtTranslate(50000, 40000));
         page.PushWorldTransform(T2DLtScale(2));
         page.Rectangle(CRect(0, 0, 10000, 10000));
         page.PopWorldTransform();
         page.Rectangle(CRect(-40000, 0, -10000, 10000));
         page.PopWorldTransform();
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.PushWorldTransform(T2DLtTranslate(50000, 40000));
         page.PushWorldTransform(T2DLtScale(2));
         page.DrawRectangle(CRect(0, 0, 10000, 10000), &brush, nullptr);
         page.PopWorldTransform();
         page.DrawRectangle(CRect(-40000, 0, -10000, 10000), &brush, nullptr);
         page.PopWorldTransform();
     },
     [](cairo_t* c) {
         FillBox(c, red, 50, 40, 70, 60);
         FillBox(c, red, 10, 40, 40, 50);
     }},
    {"world transforms that are set",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         for (int i = 0; i < 3; ++i) {
             page.SetWorldTransform(T2DLtTranslate(20000 * i, 0));
             page.Rectangle(CRect(10000, 10000, 20000, 20000));
         }
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         for (int i = 0; i < 3; ++i) {
             page.SetWorldTransform(T2DLtTranslate(20000 * i, 0));
             page.DrawRectangle(CRect(10000, 10000, 20000, 20000), &brush, nullptr);
         }
     },
     [](cairo_t* c) {
         for (const int left : {10, 30, 50})
             FillBox(c, red, left, 10, left + 10, 20);
     }},
    {"recorded world transforms that are set",
     [](Context& page) {
         TovixMetaFileRC recorder;
         {
             const CBrushSession brush(&recorder, red);
             for (int i = 0; i < 3; ++i) {
                 recorder.SetWorldTransform(T2DLtTranslate(20000 * i, 0));
                 recorder.Rectangle(CRect(10000, 10000, 20000, 20000));
             }
         }
         const auto file = recorder.DetachMetaFile();
         file->Play(&page, file->GetBBox());
     },
     nullptr,
     [](cairo_t* c) {
         for (const int left : {10, 30, 50})
             FillBox(c, red, left, 10, left + 10, 20);
     }},
    {"round clip",
     [](Context& page) {
         T2DCurve circle;
         circle.AppendEllipse(T2DDblSize(30000, 30000), 0, 36000, CPoint(60000, 45000), true);
         T2DPolyCurve disc;
         disc.Add(circle);
         const CBrushSession brush(&page, red);
         page.PushClipCurveArea(disc);
         page.Rectangle(all);
         page.PopClipArea();
     },
     [](Target& page) {
         T2DCurve circle;
         circle.AppendEllipse(T2DDblSize(30000, 30000), 0, 36000, CPoint(60000, 45000), true);
         T2DPolyCurve disc;
         disc.Add(circle);
         const CGDIBrush brush(red);
         page.PushClipArea(&disc, {});
         page.DrawRectangle(all, &brush, nullptr);
         page.PopClipArea();
     },
     [](cairo_t* c) {
         Oval(c, 60, 45, 30, 30);
         Colour(c, red);
         cairo_fill(c);
     }},
    {"soft clip",
     [](Context& page) {
         const CBrushSession  brush(&page, red);
         const T2DArrayPoint  frame(box, true);
         const ClipParameters how(nullptr, 10000, ALTERNATE);
         page.PushClipArea(&frame, nullptr, &how);
         page.Rectangle(all);
         page.PopClipArea();
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.PushClipArea(T2DPolyPolygon(box), {.featherWidth = 10000});
         page.DrawRectangle(all, &brush, nullptr);
         page.PopClipArea();
     },
     nullptr},
    {"clip by nothing",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         const T2DArrayPoint frame(box, true), nothing;
         page.PushClipArea(&frame);
         page.Rectangle(CRect(0, 0, 60000, 90000));
         page.PushClipArea(&nothing);
         page.Rectangle(all);
         page.PopClipArea();
         page.PopClipArea();
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.PushClipArea(T2DPolyPolygon(box), {});
         page.DrawRectangle(CRect(0, 0, 60000, 90000), &brush, nullptr);
         page.PushClipArea(T2DPolyPolygon(), {});
         page.DrawRectangle(all, &brush, nullptr);
         page.PopClipArea();
         page.PopClipArea();
     },
     [](cairo_t* c) { FillBox(c, red, 20, 20, 60, 70); }},
    {"pixel clip",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         const CClipSession  clip(&page, CRect(20, 20, 100, 70));
         page.Rectangle(all);
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.PushClipRect(CRect(20, 20, 100, 70));
         page.DrawRectangle(all, &brush, nullptr);
         page.PopClipRect();
     },
     [](cairo_t* c) { FillBox(c, red); }},
};

const PlainCall modes[] = {
    {"marks",
     [](Context& page) {
         const CRGBColour           gold(RGB(255, 200, 0));
         const CSurfacePenSession   pen(&page, CSurfacePen::Solid, 1, blue);
         const CSurfaceBrushSession brush(&page, &gold);
         page.SurfaceRectangle(box);
         page.SurfaceLine(10000, 80000, 110000, 80000);
         page.SurfaceLine(10000, 10000, 10000, 80000);
         for (int y = 10; y < 80; ++y)
             page.SurfaceSetPixel(5000, 1000 * y, blue);
     },
     nullptr,
     [](cairo_t* c) {
         FillBox(c, blue, 20, 20, 101, 71);
         FillBox(c, RGB(255, 200, 0), 21, 21, 100, 70);
         FillBox(c, blue, 10, 80, 110, 81);
         FillBox(c, blue, 10, 10, 11, 80);
         FillBox(c, blue, 5, 10, 6, 80);
     }},
    {"marks on the device context",
     [](Context& page) {
         const CRGBColour           gold(RGB(255, 200, 0));
         const CSurfacePenSession   pen(&page, CSurfacePen::Solid, 1, blue);
         const CSurfaceBrushSession brush(&page, &gold);
         page.AttachDeviceDC(page.GetBitmapDC());
         page.SurfaceRectangle(box);
         page.SurfaceLine(10000, 80000, 110000, 80000);
         page.SurfaceLine(10000, 10000, 10000, 80000);
         page.SurfaceSetPixel(5000, 5000, black);
         page.DetachDeviceDC(nullptr);
     },
     nullptr,
     [](cairo_t* c) {
         FillBox(c, blue, 20, 20, 101, 71);
         FillBox(c, RGB(255, 200, 0), 21, 21, 100, 70);
         FillBox(c, blue, 10, 80, 110, 81);
         FillBox(c, blue, 10, 10, 11, 80);
         FillBox(c, black, 5, 5, 6, 6);
     }},
    {"unbent warp",
     [](Context& page) {
         CWarpMesh mesh;
         mesh.Create(1, 1, box, true);
         const CMeshSession  bent(&page, &mesh);
         const CBrushSession brush(&page, red);
         const CPenSession   pen(&page, black, 4000.);
         page.Rectangle(CRect(30000, 30000, 90000, 60000));
     },
     nullptr,
     [](cairo_t* c) {
         FillBox(c, red, 30, 30, 90, 60);
         cairo_rectangle(c, 30, 30, 60, 30);
         Stroke(c, black, 4);
     }},
    {"winding",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         page.SetPolyFillMode(WINDING);
         page.PolyPolygon(Points({{10, 10}, {110, 10}, {110, 80}, {10, 80}, {40, 30}, {80, 30}, {60, 60}}),
                          {4, 3});
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         page.SetPolygonFillMode(RenderTargetFillMode::Winding);
         page.DrawPolyPolygon(
             Points({{10, 10}, {110, 10}, {110, 80}, {10, 80}, {40, 30}, {80, 30}, {60, 60}}), {4, 3}, true,
             &brush, nullptr);
     },
     [](cairo_t* c) { FillBox(c, red, 10, 10, 110, 80); }},
    {"open curve that is filled",
     [](Context& page) {
         T2DCurve cup;
         cup.StartCurve({20000, 20000});
         cup.AddLine({60000, 80000});
         cup.AddLine({100000, 20000});
         const CBrushSession brush(&page, red);
         page.SetFillUnclosedCurves(true);
         page.Curve(cup);
     },
     [](Target& page) {
         T2DCurve cup;
         cup.StartCurve({20000, 20000});
         cup.AddLine({60000, 80000});
         cup.AddLine({100000, 20000});
         const CGDIBrush brush(red);
         page.SetFillUnclosedCurves(true);
         page.DrawCurve(cup, &brush, nullptr);
     },
     [](cairo_t* c) {
         Path(c, {{20, 20}, {60, 80}, {100, 20}});
         Colour(c, red);
         cairo_fill(c);
     }},
    {"thin line without anti-aliasing",
     [](Context& page) {
         page.SetDrawQuality(TagDrawQuality::Aliased);
         const CPenSession pen(&page, black, 1000.);
         page.LineTo(10000, 40300, 110000, 40300);
     },
     [](Target& page) {
         page.SetIntensityGamma(0);
         const CGDIPen pen(black, 1000.);
         page.DrawLine({10000, 40300}, {110000, 40300}, &pen);
     },
     [](cairo_t* c) { FillBox(c, black, 10, 40, 110, 41); }},
    {"recoloured by what is pushed",
     [](Context& page) {
         const CBrushSession brush(&page, black);
         const CRGBColour    to(blue);
         page.PushReColour(&to);
         page.Rectangle(box);
         page.PopReColour();
     },
     nullptr, [](cairo_t* c) { FillBox(c, blue); }},
    {"shade",
     [](Context& page) {
         const CBrushSession brush(&page, black);
         page.PushShade(50);
         page.Rectangle(box);
         page.PopShade();
     },
     nullptr, [](cairo_t* c) { FillBox(c, RGB(128, 128, 128)); }},
    {"negative",
     [](Context& page) {
         const CDrawModeInvert negative;
         const CBrushSession   brush(&page, RGB(255, 200, 0));
         page.PushDrawMode(&negative);
         page.Rectangle(box);
         page.PopDrawMode();
     },
     nullptr, [](cairo_t* c) { FillBox(c, RGB(0, 55, 255)); }},
    {"transparent colour",
     [](Context& page) {
         CTransparencyAttributes key;
         key.SetTransparencyColour(green);
         page.PushTransparencyAttributes(&key);
         page.DrawBitmap(MakeFourPixels().get(), box);
         page.PopTransparencyAttributes();
     },
     nullptr,
     [](cairo_t* c) {
         FourBoxes(c);
         FillBox(c, white, 60, 20, 100, 45);
     }},
    {"paper texture",
     [](Context& page) {
         CFillLinear paper;
         paper.SetDefaultControls(box);
         const CBrushSession brush(&page, black);
         page.PushPaperTexture(&paper, 0);
         page.Rectangle(box);
         page.PopPaperTexture();
     },
     [](Target& page) {
         const auto paper = MakePtr<CFillLinear>();
         paper->SetDefaultControls(box);
         const CGDIBrush brush(black);
         page.PushBlendTexture({paper});
         page.DrawRectangle(box, &brush, nullptr);
         page.PopBlendTexture();
     },
     [](cairo_t* c) { Gradient(c, cairo_pattern_create_linear(20, 0, 100, 0), white, black); }},
    {"without pens",
     [](Context& page) {
         const CBrushSession brush(&page, red);
         const CPenSession   pen(&page, black, 4000.);
         page.SetRCFlag(RC_Flags::NullPen, true);
         page.Rectangle(box);
     },
     [](Target& page) {
         const CGDIBrush brush(red);
         const CGDIPen   pen(black, 4000.);
         page.SetSupressPen(true);
         page.DrawRectangle(box, &brush, &pen);
     },
     [](cairo_t* c) { FillBox(c, red); }},
    {"group", nullptr,
     [](Target& page) {
         const CGDIBrush first(red), second(blue);
         page.PushTransparencyGroup(CRect(), {.opacity = 128});
         page.DrawRectangle(box, &first, nullptr);
         page.DrawRectangle(CRect(40000, 30000, 110000, 80000), &second, nullptr);
         page.PopTransparencyGroup();
     },
     [](cairo_t* c) {
         cairo_push_group(c);
         FillBox(c, red);
         FillBox(c, blue, 40, 30, 110, 80);
         cairo_pop_group_to_source(c);
         cairo_paint_with_alpha(c, 128 / 255.);
     }},
    {"group that is knocked out by another", nullptr,
     [](Target& page) {
         const CGDIBrush first(blue), second(red);
         page.PushTransparencyGroup(CRect(), {.knockout = true});
         page.DrawRectangle(box, &first, nullptr);
         page.PushTransparencyGroup(CRect(), {.opacity = 128});
         page.DrawRectangle(box, &second, nullptr);
         page.PopTransparencyGroup();
         page.PopTransparencyGroup();
     },
     [](cairo_t* c) { FillBox(c, red, 20, 20, 100, 70, 128 / 255.); }},
    {"page after one with an error",
     [](Context& page) {
         struct Broken : CRenderer {
             void Render(CRenderContext* on) override { on->OnError(RcError::DrawingFailed); }
         } broken;
         struct Sound : CRenderer {
             void Render(CRenderContext* on) override {
                 const CBrushSession brush(on, red);
                 on->Rectangle(box);
             }
         } sound;
         page.Render(&broken);
         page.Render(&sound);
     },
     nullptr, [](cairo_t* c) { FillBox(c, red); }},
};

// clang-format on

// ---- The trial

CPtr<CLtBitmap> ByCairo(void (*draw)(cairo_t*)) {
    const auto              page = MakePtr<CLtBitmap>(CSize(width, height), 32);
    const TovixPixels::View view = page->GetView();
    cairo_surface_t* const  surface =
        cairo_image_surface_create_for_data(view.bits, CAIRO_FORMAT_RGB24, width, height, int(view.pitch));
    cairo_t* const c = cairo_create(surface);
    Colour(c, white);
    cairo_paint(c);
    draw(c);
    cairo_destroy(c);
    cairo_surface_destroy(surface);
    return page;
}

CPtr<CBitmap> OnTarget(void (*draw)(Target&)) {
    BitmapRenderTarget page;
    page.Create(CSize(width, height), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    page.Clear(CRGBColour(white));
    page.SetViewTransform(T2DLtScale(0.001));
    page.BeginDraw();
    draw(page);
    EXPECT_EQ(page.EndDraw(), 0);
    return page.Detach(nullptr);
}

CPtr<CBitmap> ThroughTree(void (*draw)(Target&)) {
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    recorder.SetViewTransform(T2DLtScale(0.001));
    recorder.SetDeviceClipRect(CRect(0, 0, width, height));
    draw(recorder);
    EXPECT_EQ(recorder.EndDraw(), 0);
    BitmapRenderTarget page;
    page.Create(CSize(width, height), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    page.Clear(CRGBColour(white));
    page.BeginDraw();
    page.SetViewTransform(T2DLtScale(0.001));
    RenderTargetRenderTreeVisitor replay(page, CRect(0, 0, width, height), nullptr);
    recorder.GetTree()->Accept(replay);
    EXPECT_EQ(page.EndDraw(), 0);
    return page.Detach(nullptr);
}

// Pixels that are off by more than 64 levels; edges of other shape have many.
int CountFarOff(const TovixPixels::View& got, const TovixPixels::View& wanted) {
    int count = 0;
    for (int y = 0; y < height; ++y) {
        TovixPixels::Colour32 ours[width], theirs[width];
        TovixPixels::ReadAsSeen(got, 0, y, width, ours);
        TovixPixels::ReadAsSeen(wanted, 0, y, width, theirs);
        for (int x = 0; x < width; ++x) {
            bool far = false;
            for (int channel = 0; channel < 3; ++channel)
                far |= std::abs(int(TovixPixels::Channel(ours[x], channel)) -
                                int(TovixPixels::Channel(theirs[x], channel))) > 64;
            count += far;
        }
    }
    return count;
}

void ExpectSame(const CBitmap& got, const CBitmap& wanted, std::string name) {
    const double wrong = std::max(WrongPixels(got, wanted), WrongPixels(wanted, got, 96));
    const int    far   = CountFarOff(got, wanted);
    EXPECT_TRUE(wrong <= 0.05 && far <= 4) << name << ", " << far;
    if (wrong > 0.05 || far > 4) {
        std::ranges::replace(name, ' ', '-');
        Show(got, "plain-" + name);
        Show(wanted, "plain-" + name + "-wanted");
    }
}

TEST(PlainCalls, DrawWhatTheirHeadersSay) {
    for (const std::span<const PlainCall> table :
         {std::span<const PlainCall>(shapes), std::span<const PlainCall>(pictures),
          std::span<const PlainCall>(brushes), std::span<const PlainCall>(pens),
          std::span<const PlainCall>(places), std::span<const PlainCall>(modes)})
        for (const PlainCall& call : table) {
            const std::string name = call.name;
            if (call.fault && !IsTried(name + ": " + call.fault))
                continue;
            const CPtr<CBitmap> wanted = call.expected ? ByCairo(call.expected) : OnContext(call.context);
            if (call.context)
                ExpectSame(*OnContext(call.context), *wanted, name + ", context");
            if (call.target) {
                ExpectSame(*OnTarget(call.target), *wanted, name + ", target");
                ExpectSame(*ThroughTree(call.target), *wanted, name + ", tree");
            }
        }
}

} // namespace
} // namespace test
