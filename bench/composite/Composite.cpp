// An A4 page of 5,000 objects with 100 translucent ones among them: flattened for a device that only counts,
// beside one direct drawing at the same 300 dpi, and beside cairo's PostScript surface, which flattens too

#include "bench/support/Measure.h"
#include "src/composite/CompositeRC.h"
#include "src/render/Sessions.h"

#include <cairo-ps.h>

#include <random>

using namespace TovixGDI;

namespace {

constexpr CRect paper(0, 0, 595'000, 842'000);
constexpr int   pixel = 240;

struct Page : CRenderer {
    struct Item {
        T2DArrayPoint           points; // none: a word
        CPoint                  at;
        COLORREF                colour;
        BYTE                    opacity;
        Kernel::CPtr<CGDIBrush> brush;
    };
    std::vector<Item> items;
    const CGDIFont    font{u"DejaVu Sans", -9000};
    const CString     word = u"Quartz";

    Page() {
        std::mt19937 random(1);
        const auto   upTo = [&](int most) { return int(random() % most); };
        for (int i = 0; i < 5000; ++i) {
            const bool translucent = i % 50 == 49;
            Item&      item        = items.emplace_back();
            item.at                = CPoint(upTo(paper.right), upTo(paper.bottom));
            item.colour            = random() & 0xFFFFFF;
            item.opacity           = translucent ? 128 : 255;
            item.brush             = CGDIBrush::CreateSolidBrush(item.colour, item.opacity);
            if (const int radius = (translucent ? 100 + upTo(200) : 10 + upTo(40)) * pixel; i % 2)
                item.points.AppendEllipse(radius, radius, upTo(36000), 36000, 10, item.at.x, item.at.y, true);
        }
    }

    void Render(CRenderContext* context) override {
        context->PushFont(&font);
        for (auto item = items.begin(); item != items.end() && !context->AbortDraw(); ++item) {
            context->PushBrush(item->brush.get());
            item->points.empty() ? context->TextOutW(item->at, word) : context->Polygon(item->points);
            context->PopBrush();
        }
        context->PopFont();
    }

    void DrawWithCairo() const {
        const auto       discard = [](void*, const unsigned char*, unsigned) { return CAIRO_STATUS_SUCCESS; };
        cairo_surface_t* surface = cairo_ps_surface_create_for_stream(discard, nullptr, 595, 842);
        cairo_t*         cairo   = cairo_create(surface);
        cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
        cairo_set_font_size(cairo, 9);
        for (const Item& item : items) {
            cairo_set_source_rgba(cairo, BYTE(item.colour) / 255., BYTE(item.colour >> 8) / 255.,
                                  BYTE(item.colour >> 16) / 255., item.opacity / 255.);
            if (item.points.empty()) {
                cairo_move_to(cairo, item.at.x / 1000., item.at.y / 1000.);
                cairo_show_text(cairo, "Quartz");
                cairo_new_path(cairo);
                continue;
            }
            for (const CPoint point : item.points)
                cairo_line_to(cairo, point.x / 1000., point.y / 1000.);
            cairo_fill(cairo);
        }
        cairo_destroy(cairo);
        cairo_surface_destroy(surface);
    }
};

struct OpaqueDevice : CCompositeDevice {
    bool CanSetBrushAndPen(const CGDIBrush* brush, const CGDIPen*, bool, bool) const override {
        return !brush->IsTransparent();
    }
    void SetBrushAndPen(const CGDIBrush*, const CGDIPen*) override {}
    bool IsFontSupported(const CGDIFont*, const CString&, const CWordArray*) const override { return true; }
    bool ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                        bool) override {
        return true;
    }
    bool PolyPolygon(const CPoint*, const int*, int, bool) override { return true; }
    bool PolyCurve(const T2DPolyCurve&) override { return true; }
    void PushClip(const CClip*) override {}
    void PopClip() override {}
    void PushClipArea(const T2DPolyPolygon*, const ClipParameters*) override {}
    void PushClipArea(const CPoint*, const int*, int) override {}
    void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters*) override {}
    void PopClipArea() override {}
    bool CanRecolourBitmap(const CBitmap*, const CColour*) const override { return false; }
    bool DrawBitmap(const CBitmap*, const CRect&, const T2DLtGeneral&, const CColour*,
                    const IPictureResource*) override {
        return true;
    }
    void CheckBitmapWarnings(const CBitmap*, const CString&, const CRect&, const T2DLtGeneral&) override {}
};

struct Context : CCompositeRC {
    Context() : CCompositeRC(RC_ColourOrder::Bgr) { Create(std::make_unique<OpaqueDevice>()); }

    double       GetDeviceDpi() const override { return 72000; }
    T2DLtGeneral GetRasterTransform() const override {
        return GetCurrentTransform() + T2DLtScale(1. / pixel);
    }
};

} // namespace

int main() {
    Page              page;
    CompositeSettings settings;
    settings.transparency = CompositeSettings::Transparency::None;

    CBitmapRC direct;
    direct.Create(CSize(paper.right / pixel, paper.bottom / pixel), CBitmapRC::Depth32, paper);
    const double once      = bench::Time([&] {
        direct.Clear(0xFFFFFF);
        direct.Render(&page);
    });
    const double flattened = bench::Time([&] {
        Context context;
        context.SetPDFSettings(&settings);
        context.Render(&page);
    });
    bench::Report("the page flattened by a render context", flattened, "one direct drawing", once);
    bench::Report("the same", flattened, "cairo's PostScript", bench::Time([&] { page.DrawWithCairo(); }));
}
