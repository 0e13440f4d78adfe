/*
 * Draws what a test device hands over on a one-page PDF through cairo, and keeps a log of the
 * bitmaps, colours, texts and clips that arrived. Shapes and text meet in Draw, which traces a
 * path, paints it and counts the call, while bitmaps are painted on their own and counted the same
 * way. The page is created at the first use, and the functions that use `cairo` directly rely on
 * Transform or Context having run before. WrongPixels closes the page and compares Ghostscript's
 * picture of it with a given one, so nothing can be drawn afterwards.
 */
#include "tests/composite/CairoSheet.h"

#include "platform/fonts/TextOutline.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/colour/Colour.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleDashed.h"
#include "src/text/TextLayout.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include <cairo-pdf.h>
#include <gtest/gtest.h>

namespace test {

using namespace TovixGDI;
using Transparency = CompositeSettings::Transparency;

// cairo_destroy accepts null, which is what is left when nothing was drawn.
CairoSheet::~CairoSheet() { cairo_destroy(cairo); }

cairo_t* CairoSheet::Context() {
    if (!cairo) {
        cairo_surface_t* surface = cairo_pdf_surface_create(folder.Path("page.pdf").c_str(),
                                                            MixedPage::points.cx, MixedPage::points.cy);
        cairo                    = cairo_create(surface);
        // The context holds its own reference to the surface, so this one is given up at once.
        cairo_surface_destroy(surface);
    }
    return cairo;
}

// Called at the end of a drawing call, so a refused one has already marked the page. `meanwhile`
// runs before the count rises and sees the number of the current call. After a refusal `calls` is
// failAt + 1, and a failAt of -1 matches no call.
bool CairoSheet::GoesOn() {
    if (meanwhile)
        meanwhile();
    return calls++ != failAt;
}

bool CairoSheet::CanFill(const CAttributeBundle& paint) const {
    const CFill &fill = *paint.GetFill(), &opacity = *paint.GetTransparency();
    const bool   translucent = takesEverything && settings.transparency == Transparency::Alpha;
    // No fill at all is accepted whatever its transparency. Otherwise a flat opacity passes only
    // under the Alpha setting, and a linear gradient only on a sheet that takes everything.
    return fill.IsNone() || (fill.GetBlendMode() == Fill::Normal && !fill.HasAlphaChannel() &&
                             (opacity.IsNone() || (translucent && opacity.IsSolid())) &&
                             (fill.IsSolid() || (takesEverything && fill.GetFillType() == Fill::Linear)));
}

bool CairoSheet::CanStroke(const CGDIPen& given) const {
    const CLineStyle& style = *given.GetLineStyle();
    return given.IsNone() ||
           (takesEverything && CanFill(given) && !style.IsStroke() && !style.HasValidPressureProfile());
}

T2DPolyCurve CairoSheet::AsCurve(const CPoint* points, const int* counts, int polygons, bool closed) {
    T2DPolyCurve curve;
    // The step adds the count of the polygon just finished and then raises i. With counts 4 and 3
    // the second polygon starts at points + 4.
    for (int i = 0; i < polygons; points += counts[i++]) {
        curve.curves.emplace_back().AddPolyline(points, counts[i]);
        curve.curves.back().closed = closed;
    }
    return curve;
}

void CairoSheet::Transform(const T2DLtGeneral& toUnits) {
    // Cairo measures a PDF page in points, so 72,000 units become 72.
    const T2DLtGeneral   t = toUnits + T2DLtScale(0.001);
    // Cairo lists its matrix by columns, xx, yx, xy, yy, and then the offset, hence m21 before
    // m12.
    const cairo_matrix_t matrix{t.m11, t.m21, t.m12, t.m22, t.m13, t.m23};
    // This replaces the matrix instead of adding to it, so nothing is left over from the call
    // before.
    cairo_set_matrix(Context(), &matrix);
}

void CairoSheet::Trace(const T2DPolyCurve& curve, const T2DLtGeneral& transform, bool winding) {
    Transform(transform);
    // cairo_clip uses this rule as well as the fills.
    cairo_set_fill_rule(cairo, winding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
    cairo_new_path(cairo);
    for (const T2DCurve& figure : curve.curves) {
        const auto& p = figure.points;
        // Breaks off from the figure before. Without a current point the first cairo_line_to acts
        // as a move, where otherwise it would join the two figures.
        cairo_new_sub_path(cairo);
        for (size_t i = 0; i < p.size(); ++i)
            if (T2DNodeKind::StartsCubic(figure.kinds, i, p.size())) {
                // Two control points and the end. The curve starts from the point reached before,
                // and the loop then skips the two extra points.
                cairo_curve_to(cairo, p[i].x, p[i].y, p[i + 1].x, p[i + 1].y, p[i + 2].x, p[i + 2].y);
                i += 2;
            } else {
                cairo_line_to(cairo, p[i].x, p[i].y);
            }
        if (figure.closed)
            cairo_close_path(cairo);
    }
}

void CairoSheet::SetPaint(const CAttributeBundle& paint) {
    const auto*  flat  = dynamic_cast<const CTransparencyFlat*>(paint.GetTransparency());
    // Only a flat transparency gives an alpha, so level 128 becomes 0.502. Everything else paints
    // opaque.
    const double alpha = flat ? flat->GetLevel() / 255.0 : 1;
    const auto   take  = [&](const CColour* colour, auto use) {
        // The colour goes through the device first and is kept as it came out, so that
        // ExpectColourSpace can inspect it later.
        const DWORD rgb = colours.emplace_back(process(colour))->GetRGB();
        use(RedOf(rgb) / 255.0, GreenOf(rgb) / 255.0, BlueOf(rgb) / 255.0, alpha);
    };
    const auto* linear = dynamic_cast<const CFillLinear*>(paint.GetFill());
    if (!linear) {
        take(paint.GetFill()->GetLastColour(), [&](auto... rgba) { cairo_set_source_rgba(cairo, rgba...); });
        return;
    }
    T2DArrayPoint ends;
    linear->GetControls(&ends);
    cairo_pattern_t* ramp = cairo_pattern_create_linear(ends[0].x, ends[0].y, ends[1].x, ends[1].y);
    take(linear->GetFirstColour(),
         [&](auto... rgba) { cairo_pattern_add_color_stop_rgba(ramp, 0, rgba...); });
    take(linear->GetLastColour(), [&](auto... rgba) { cairo_pattern_add_color_stop_rgba(ramp, 1, rgba...); });
    // Cairo fixes the pattern to the matrix in force at this moment. The gradient's ends are in
    // application units, so Trace must have set the transform.
    cairo_set_source(cairo, ramp);
    cairo_pattern_destroy(ramp);
}

bool CairoSheet::Draw(const T2DPolyCurve& curve, const T2DLtGeneral& transform, bool winding) {
    EXPECT_TRUE(CanFill(*brush) && CanStroke(*pen)) << "it was given what it had refused";
    Trace(curve, transform, winding);
    if (!brush->IsNone()) {
        SetPaint(*brush);
        // Keeps the path, which the stroke below needs again.
        cairo_fill_preserve(cairo);
    }
    if (!pen->IsNone()) {
        std::vector<double> dashes;
        if (const auto* dashed = dynamic_cast<const CLineStyleDashed*>(pen->GetLineStyle()))
            for (size_t i = 0; i < dashed->GetSegmentSpacing().size(); ++i)
                dashes.push_back(dashed->GetSegmentLength(int(i)));
        // Set even when there are no dashes, since the pattern of an earlier line would otherwise
        // stay in force.
        cairo_set_dash(cairo, dashes.data(), int(dashes.size()), 0);
        cairo_set_line_width(cairo, pen->GetLineStyle()->GetWidth());
        SetPaint(*pen);
        cairo_stroke(cairo);
    }
    return GoesOn();
}

bool CairoSheet::DrawText(const CGDIFont& font, CPoint origin, const CString& text,
                          const T2DLtGeneral& transform) {
    ++texts;
    T2DPolyPolyCurve glyphs;
    T2DOutlineTextScaled(font).GetOutlineApp(&glyphs, origin, text, nullptr, nullptr, nullptr, false);
    T2DPolyCurve all;
    for (const auto& glyph : glyphs.curves)
        std::ranges::copy(glyph->curves, std::back_inserter(all.curves));
    // The bars join the glyphs in one path. It is filled by winding, so a bar that crosses a glyph
    // leaves no hole.
    for (const T2DArrayPoint& bar : GetTextBars({origin, text, nullptr, nullptr, {}, false}, font))
        all.AddCurves(bar, nullptr);
    return Draw(all, transform, true);
}

bool CairoSheet::DrawBitmap(const CBitmap& bitmap, const CRect& rect, const T2DLtGeneral& transform) {
    // Logged before painting, so a bitmap that is refused is on record too.
    bitmaps.push_back({ShareOrCopy(bitmap), transform.ApplyTo(rect, true)});

    // It makes of alpha only what the settings say.
    cairo_surface_t* image = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, bitmap.Width(), bitmap.Height());
    const TovixPixels::View view{TovixPixels::Layout::Bgr32, bitmap.Width(), bitmap.Height(),
                                 cairo_image_surface_get_data(image), cairo_image_surface_get_stride(image)};
    Kernel::CopyPixels(view, bitmap.GetSourceView());
    for (int y = 0; y < view.height; ++y)
        for (BYTE *pixel = view.Row(y), *end = pixel + 4 * view.width; pixel != end; pixel += 4) {
            if (settings.transparency != Transparency::Alpha)
                pixel[3] = pixel[3] || settings.transparency == Transparency::None ? 255 : 0;
            for (int i = 0; i < 3; ++i)
                pixel[i] = BYTE((pixel[i] * pixel[3] + 127) / 255);
        }
    // The pixels were written past cairo, which has to be told before it uses them.
    cairo_surface_mark_dirty(image);

    // Maps the bitmap's pixels to the rectangle and then to the page, so the image can be painted
    // at the origin.
    Transform(T2DLtGeneral(rect, CRect(CPoint(), bitmap.Size())) + transform);
    cairo_set_source_surface(cairo, image, 0, 0);
    // The filter belongs to the source just set. Smoothing would mix neighbouring pixels and show
    // up as differences.
    cairo_pattern_set_filter(cairo_get_source(cairo), CAIRO_FILTER_NEAREST);
    cairo_paint(cairo);
    cairo_surface_destroy(image);
    return GoesOn();
}

void CairoSheet::PushClip(const T2DPolyCurve& curve, const T2DLtGeneral& transform, bool winding) {
    ++clips;
    // Balanced by the restore in PopClip, which is how cairo gets back to the wider clip.
    // Context() is called since a clip may be the first thing on the page.
    cairo_save(Context());
    Trace(curve, transform, winding);
    cairo_clip(cairo);
}

void CairoSheet::PopClip() {
    // The assertion leaves the function when it fails, so cairo_restore is not called without a
    // matching save.
    ASSERT_GT(clips--, 0) << "a pop without a push";
    cairo_restore(cairo);
}

double CairoSheet::WrongPixels(const TovixPixels::View& direct, const std::string& name) {
    EXPECT_EQ(clips, 0);
    EXPECT_EQ(cairo_status(Context()), CAIRO_STATUS_SUCCESS);
    // Writes the file out completely, before which Ghostscript could not read it.
    cairo_surface_finish(cairo_get_target(cairo));
    const auto picture = Ghostscript(folder.Path("page.pdf"));
    Show(*picture, name);
    return test::WrongPixels(*picture, direct);
}

void ExpectColourSpace(const CairoSheet& sheet) {
    using enum CompositeSettings::ColourSpace;
    const auto space = sheet.settings.colourSpace;
    // Guards against passing because hardly anything arrived.
    EXPECT_GT(sheet.colours.size(), 8u);
    for (const auto& colour : sheet.colours)
        ASSERT_TRUE(space == Grayscale
                        ? IsGrey(colour->GetRGB())
                        : colour->IsCMYKPreferred() && (space == Cmyk || colour->GetKYMC() < 256));
    ExpectBitmapsInColourSpace(sheet);
}

void ExpectBitmapsInColourSpace(const CairoSheet& sheet) {
    using enum CompositeSettings::ColourSpace;
    const auto space = sheet.settings.colourSpace;
    EXPECT_GT(sheet.bitmaps.size(), 4u);
    for (const auto& [bitmap, box] : sheet.bitmaps) {
        if (space != Grayscale) {
            EXPECT_TRUE(space == Cmyk ? bitmap->IsCMYK() : Kernel::IsKOnly(*bitmap)) << box.left;
            continue;
        }
        CLtBitmap greys(bitmap->Size(), 24);
        // A bitmap that is already grey does not change when it is made grey, so no pixel may
        // differ, with a tolerance of 0.
        Kernel::MakeGreyscale(greys, *bitmap);
        EXPECT_EQ(WrongPixels(*bitmap, greys, 0), 0) << box.left;
    }
}

} // namespace test
