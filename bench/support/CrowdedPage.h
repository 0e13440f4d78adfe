// An A4 page of small polygons and words, with larger translucent shapes among them
#pragma once

#include "src/attributes/Brush.h"
#include "src/render/RenderContext.h"
#include "src/rendertarget/IRenderTarget.h"
#include "src/text/Font.h"

#include <cairo-ps.h>

#include <random>

namespace bench {

using namespace TovixGDI;

// In thousandths of a point; cairo's side divides by 1000.
constexpr CRect paper(0, 0, 595'000, 842'000);
// 0.24 of a point, which is one pixel at 300 to the inch.
constexpr int   pixel = 240;

// One list of items, drawn by three roads: a render context, a render target and cairo. The fixed
// seed gives the same page for the same arguments, so the roads can be compared.
struct CrowdedPage : CRenderer {
    struct Item {
        T2DArrayPoint           points; // none: a word
        CPoint                  at;
        COLORREF                colour;
        BYTE                    opacity;
        Kernel::CPtr<CGDIBrush> brush;
    };
    std::vector<Item> items;
    // 9000 units are the 9 points that cairo's side sets.
    const CGDIFont    font{u"DejaVu Sans", -9000};
    const CString     word = u"Quartz";

    CrowdedPage(int objects, bool words, int translucentEvery) { // 0: none
        std::mt19937 random(1);
        // From 0 to most - 1; most must not be 0.
        const auto   upTo = [&](int most) { return int(random() % most); };
        for (int i = 0; i < objects; ++i) {
            // Zero is tested first, as it would divide by zero. With 5, items 4, 9, 14 and so on
            // are translucent.
            const bool translucent = translucentEvery && (i + 1) % translucentEvery == 0;
            Item&      item        = items.emplace_back();
            item.at                = CPoint(upTo(paper.right), upTo(paper.bottom));
            item.colour            = random() & 0xFFFFFF;
            item.opacity           = translucent ? 128 : 255;
            item.brush             = CGDIBrush::CreateSolidBrush(item.colour, item.opacity);
            // The radius is 10 to 49 pixels, or 100 to 299 for a translucent shape. With words on,
            // items of even index keep no points and so become words.
            if (const int radius = (translucent ? 100 + upTo(200) : 10 + upTo(40)) * pixel; !words || i % 2)
                item.points.AppendEllipse(radius, radius, upTo(36000), 36000, 10, item.at.x, item.at.y, true);
        }
    }

    void Render(CRenderContext* context) override {
        context->PushFont(&font);
        // Asked between items, when the brush is popped again, so stopping early leaves only the
        // font, which is popped below.
        for (auto item = items.begin(); item != items.end() && !context->AbortDraw(); ++item) {
            context->PushBrush(item->brush.get());
            item->points.empty() ? context->TextOutW(item->at, word) : context->Polygon(item->points);
            context->PopBrush();
        }
        context->PopFont();
    }

    void Draw(IRenderTarget& target) const {
        for (const Item& item : items)
            if (item.points.empty())
                target.DrawTextPos(item.at, word, {}, item.brush.get(), nullptr, &font, nullptr, 0, false);
            else
                target.DrawPolygon(item.points, item.brush.get(), nullptr);
    }

    void Draw(cairo_t* cairo) const {
        cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
        cairo_set_font_size(cairo, 9);
        for (const Item& item : items) {
            // A COLORREF has red in its lowest byte: 0x336699 gives red 0x99, green 0x66 and blue
            // 0x33.
            cairo_set_source_rgba(cairo, BYTE(item.colour) / 255., BYTE(item.colour >> 8) / 255.,
                                  BYTE(item.colour >> 16) / 255., item.opacity / 255.);
            if (item.points.empty()) {
                cairo_move_to(cairo, item.at.x / 1000., item.at.y / 1000.);
                cairo_show_text(cairo, "Quartz");
                // Showing text leaves a current point behind it; without this the next polygon
                // would begin with a line from the word.
                cairo_new_path(cairo);
                continue;
            }
            for (const CPoint point : item.points)
                cairo_line_to(cairo, point.x / 1000., point.y / 1000.);
            cairo_fill(cairo);
        }
    }
};

// A PostScript file by cairo, in points
template <class Drawing>
void PrintWithCairo(const char* path, int pages, Drawing draw) {
    cairo_surface_t* surface = cairo_ps_surface_create(path, 595, 842);
    cairo_t*         cairo   = cairo_create(surface);
    for (int page = 0; page < pages; ++page) {
        draw(cairo, page);
        cairo_show_page(cairo);
    }
    cairo_destroy(cairo);
    // Cairo finishes the file when the last reference to the surface goes, so the context is
    // released first.
    cairo_surface_destroy(surface);
}

} // namespace bench
