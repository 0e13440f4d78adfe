// Whole calls of a render context, from the path to the page. The peers are given the finished polygons.

#include "bench/support/Measure.h"

#include <TovixGDI/Bitmaps.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/RenderContexts.h>
#include <TovixGDI/Strokes.h>

#include <QImage>
#include <QPainter>
#include <cairo.h>

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;

namespace {

// Logical units to a pixel: the page of 2000 x 1500 pixels measures 1,000,000 x 750,000 units. Our
// side draws in units; the peers get pixels, by way of toPixels.
constexpr int   unit = 500;
constexpr CSize paper(2000, 1500);

const T2DLtScale toPixels(1.0 / unit);

// 40 waves across the page, of 200 segments each
std::vector<T2DArrayPoint> MakeWaves() {
    // In pixels x runs from 100 to 1900. The middle lines lie at 150 to 1320 and swing by 90, so y
    // stays between 60 and 1410, on the page.
    std::vector<T2DArrayPoint> waves(40);
    for (int row = 0; T2DArrayPoint & wave : waves) {
        for (int i = 0; i <= 200; ++i)
            wave.push_back(
                T2DDblPoint((100 + 9 * i) * unit, (150 + 30 * row + 90 * std::sin(i / 14.0 + row)) * unit)
                    .Round());
        // The row also shifts the phase of the sine, so neighbouring waves differ in shape and
        // cross.
        ++row;
    }
    return waves;
}

// It fades towards its border. Both peers want colours premultiplied.
CPtr<CBitmap> MakeTexture(CSize size, bool ink, bool premultiplied = false) {
    const auto texture = MakePtr<CMemoryBitmap>(size.cx, size.cy, ink ? 8 : 32,
                                                ink ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr);
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x) {
            // The rim grows from 0 at the border to 1 at 8 pixels inside; 4 pixels in, it halves
            // the alpha. The ripple lies between 0.6 and 1, so alpha cannot pass 1 and 255 * alpha
            // fits a byte.
            const double rim   = std::min({x, y, size.cx - 1 - x, size.cy - 1 - y}) / 8.0;
            const double alpha = std::min(rim, 1.0) * (0.8 + 0.2 * std::sin(x * 0.7) * std::sin(y * 0.9));
            BYTE*        pixel = texture->GetBits({x, y});
            // For ink the loop is skipped and the single byte takes the alpha. For colour it
            // leaves the pointer on the fourth byte, where the alpha belongs.
            for (int channel = 0; !ink && channel < 3; ++channel)
                *pixel++ = BYTE((x * 5 + y * 3 * channel) % 256 * (premultiplied ? alpha : 1));
            *pixel = BYTE(255 * alpha);
        }
    return texture;
}

// Our side's page, made and cleared to white once. Draw does not clear it, so repeated runs paint
// over the earlier ones, as they do on the peers' pages.
struct Page {
    Page() {
        context.Create(paper, CBitmapRC::Depth32, CRect(0, 0, paper.cx * unit, paper.cy * unit));
        context.Clear(0xFFFFFFFF);
    }

    void Draw(const CLineStyle& style, const CFill* fill, const std::vector<T2DArrayPoint>& paths) {
        const CPenSession pen(&context, fill, &style);
        for (const T2DArrayPoint& path : paths)
            context.PolyLine(path);
    }

    CBitmapRC context;
};

// Owns both handles, so it must not be copied: two destructors would release them twice.
struct CairoPage {
    ~CairoPage() {
        cairo_destroy(cairo);
        cairo_surface_destroy(surface);
    }

    // Members are initialised in the order of declaration, and cairo_create needs the surface, so
    // the surface must stay first.
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, paper.cx, paper.cy);
    cairo_t*         cairo   = cairo_create(surface);
};

// The dabs for cairo are generated once, outside the timing; ours are worked out anew in each run
// from the same path and style.
void CompareSprays(bool ink) {
    constexpr int size = 48;

    const auto brush = MakePtr<CStroke_SprayBrush>();
    brush->AppendTexture(MakeTexture({size, size}, ink).get());
    brush->SetOverlap(0.17);
    brush->SetJitterY(0.3);
    brush->SetRotateAngleController(Controller_Random);
    // The stroke is as wide as the texture, 48 pixels or 24,000 units, so a dab is drawn at about
    // the texture's own size.
    CLineStyleStroke style(double(size * unit));
    style.GetStroke().SetBrush(brush.get());
    // The dabs turn at random. The list for cairo is generated apart from our drawing, with this
    // same seed, so that both sides have the same work.
    style.SetSeed(1);

    // One scribble, to and fro
    T2DArrayPoint path;
    // Even rows are appended forwards and odd ones backwards, so that one wave ends on the side
    // where the next begins. The cast to void gives both branches the same type.
    for (int row = 0; const T2DArrayPoint& wave : MakeWaves())
        row++ % 2 ? path.AppendReverse(wave) : void(path.insert(path.end(), wave.begin(), wave.end()));
    CStrokeVisitor_Sprayed dabs(nullptr, style.GetStroke(), style.GetSeed());
    CStrokeHelperSprayed(style, toPixels, path.data(), int(path.size()), false, 1, nullptr)
        .Generate(dabs, nullptr);

    CairoPage        theirs;
    const auto       texture = MakeTexture({size, size}, ink, true);
    // Cairo reads the texture's own bytes without copying them, so the texture has to outlive this
    // surface, which is destroyed at the end of the function.
    cairo_surface_t* source =
        cairo_image_surface_create_for_data(texture->GetBits(), ink ? CAIRO_FORMAT_A8 : CAIRO_FORMAT_ARGB32,
                                            size, size, texture->GetWidthBytes());
    const auto withCairo = [&] {
        for (const auto& [dab, bitmap] : dabs.GetPolygons()) {
            const auto &         corner = dab.v[3], &right = dab.v[2], &below = dab.v[0];
            // In cairo's order xx, yx, xy, yy, x0, y0. It sends texture pixel (0, 0) to v[3], (48,
            // 0) to v[2] and (0, 48) to v[0].
            const cairo_matrix_t matrix{(right.x - corner.x) / size,
                                        (right.y - corner.y) / size,
                                        (below.x - corner.x) / size,
                                        (below.y - corner.y) / size,
                                        corner.x,
                                        corner.y};
            cairo_set_matrix(theirs.cairo, &matrix);
            if (ink) {
                // The texture has alpha alone and serves as a mask for the current source, which
                // in a new context is opaque black.
                cairo_mask_surface(theirs.cairo, source, 0, 0);
            } else {
                // Cairo ties a source to the matrix in force when it is set, so this has to follow
                // cairo_set_matrix for each dab. Beyond the texture the source is transparent, so
                // painting everything marks only the dab.
                cairo_set_source_surface(theirs.cairo, source, 0, 0);
                cairo_paint(theirs.cairo);
            }
        }
    };

    Page         ours;
    const auto   draw  = [&] { ours.Draw(style, CFill::GetNull(), {path}); };
    const double alone = bench::Time(draw);
    const auto   what  = FormatA("%d turned dabs of %d pixels, %s", int(dabs.GetPolygons().size()), size,
                              ink ? "ink" : "colour");
    bench::Report(what, alone, "cairo", bench::Time(withCairo));
    // Here the peer is our own time on one thread, so the last column shows the gain from threads.
    bench::Report(what + ", 8 threads", bench::Time(draw, 8), "one thread", alone);
    cairo_surface_destroy(source);
}

void CompareTextured(bool ink) {
    constexpr CSize  size(1024, 64);
    CLineStyleStroke style(50.0 * unit);
    style.GetStroke().SetTexture(MakeTexture(size, ink).get());
    const auto waves = MakeWaves();

    // One quadrilateral from edge to edge for each pair of polygons
    std::vector<std::pair<QPolygonF, QRectF>> quads;
    for (const T2DArrayPoint& wave : waves) {
        CStrokeVisitor_Textured visitor(nullptr, style.GetStroke(), 0);
        CStrokeHelper(style, toPixels, wave.data(), int(wave.size()), false, nullptr).Generate(visitor, unit);
        // Polygons come in pairs, upper then lower. Adding to i rather than subtracting from the
        // unsigned size keeps an empty list from wrapping round, and an odd last polygon is left
        // out.
        for (size_t i = 0; i + 1 < visitor.GetPolygons().size(); i += 2) {
            const auto &upper = visitor.GetPolygons()[i].v, &lower = visitor.GetPolygons()[i + 1].v;
            // The corners run top left, top right, bottom right, bottom left, the order in which
            // withQt lists those of the source part. u counts in texture lengths: 0.25 to 0.5
            // becomes x from 256 to 512.
            quads.emplace_back(QPolygonF({{upper[1].x, upper[1].y},
                                          {upper[2].x, upper[2].y},
                                          {lower[3].x, lower[3].y},
                                          {lower[0].x, lower[0].y}}),
                               QRectF(upper[1].u * size.cx, 0, (upper[2].u - upper[1].u) * size.cx, size.cy));
        }
    }
    QImage       theirs(paper.cx, paper.cy, QImage::Format_RGB32);
    // Qt gets the colour texture in both cases; ink changes our side only.
    const auto   texture = MakeTexture(size, false, true);
    // QImage wraps these bytes without a copy, so the texture is declared first and is released
    // last.
    const QImage source(texture->GetBits(), size.cx, size.cy, QImage::Format_ARGB32_Premultiplied);
    const auto   withQt = [&] {
        QPainter painter(&theirs);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        for (const auto& [quad, part] : quads) {
            QTransform transform;
            QTransform::quadToQuad(
                  QPolygonF({part.topLeft(), part.topRight(), part.bottomRight(), part.bottomLeft()}), quad,
                  transform);
            painter.setTransform(transform);
            painter.drawImage(part, source, part);
        }
    };
    Page ours;
    bench::Compare(
        FormatA("40 textured strokes of 200 segments, 50 pixels wide, %s", ink ? "ink" : "colour"),
        [&] { ours.Draw(style, CFill::GetNull(), waves); }, "Qt", withQt);
}

void ComparePressureLines() {
    auto curve = std::make_unique<T2DDblCurve>();
    curve->StartCurve({0, 0.2});
    // Halfway the cubic is at (0.2 + 3 * 1.3 + 3 * 1.2 + 0.3) / 8 = 1, its peak: the profile rises
    // from 0.2 to 1 and falls to 0.3.
    curve->AddCubic({0.3, 1.3}, {0.6, 1.2}, {1, 0.3});
    CLineStyleSolid style(50.0 * unit);
    style.AssignPressureProfile(std::make_unique<CPressureProfile>(std::move(curve), CString()));
    // Cairo fills an outline with one opacity throughout, so ours must not vary along the line
    // either.
    style.GetPressureProfile()->SetScaleOpacity(0);
    const auto waves = MakeWaves();

    std::vector<std::vector<T2DDblPoint>> outlines;
    for (const T2DArrayPoint& wave : waves) {
        CLineStyleSolidPressureHelper helper;
        helper.Generate(style, nullptr, wave.data(), int(wave.size()), false, unit / 4);
        auto& outline = outlines.emplace_back();
        // Out along the outer side and back along the inner one, which gives a single closed
        // outline. With both sides taken forwards it would cross itself.
        for (const Texture::CPolygon& block : helper.GetOuterPolygons())
            outline.push_back(toPixels.ApplyTo(T2DDblPoint(block.v[1].x, block.v[1].y)));
        for (auto block = helper.GetInnerPolygons().rbegin(); block != helper.GetInnerPolygons().rend();
             ++block)
            outline.push_back(toPixels.ApplyTo(T2DDblPoint(block->v[0].x, block->v[0].y)));
    }
    CairoPage  theirs;
    const auto withCairo = [&] {
        for (const auto& outline : outlines) {
            for (const T2DDblPoint& point : outline)
                cairo_line_to(theirs.cairo, point.x, point.y);
            // Filling closes the outline and empties the path, so the first cairo_line_to of the
            // next outline starts afresh, as a move.
            cairo_fill(theirs.cairo);
        }
    };
    Page ours;
    bench::Compare(
        "the same as pressure lines", [&] { ours.Draw(style, CFillSolid::GetStockBlack(), waves); },
        "cairo, their outline", withCairo);
}

} // namespace

int main() {
    // As in any host that has freed a page: from now on the allocator keeps the memory of one stroke for the
    // next.
    Page();
    for (const bool ink : {true, false})
        CompareSprays(ink);
    for (const bool ink : {true, false})
        CompareTextured(ink);
    ComparePressureLines();
}
