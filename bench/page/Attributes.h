// A scene's items as this library's curves, brushes and pens, for both of its roads
#pragma once

#include "bench/page/Scene.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/RGBColour.h"
#include "src/fills/Transparency.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleSolid.h"
#include "src/text/Font.h"

#include <cstring>

namespace page {

// Inverse scales: the scene is in pixels, the library's drawing in whole logical units.
inline const T2DLtScale toUnits(unitsPerPixel), toPixels(1. / unitsPerPixel);

// Rounds after scaling, so the error is at most half a unit and not half a pixel.
inline CPoint InUnits(T2DDblPoint point) { return toUnits.ApplyTo(point).Round(); }

inline CRect InUnits(const T2DDblRect& box) {
    return {InUnits(T2DDblPoint(box.left, box.top)), InUnits(T2DDblPoint(box.right, box.bottom))};
}

// Makes one curve for each contour. With closed set, the curve is also joined back to its start,
// as filling and clipping need; a line stays open.
inline T2DPolyCurve MakeCurves(const Path& path, bool closed) {
    T2DPolyCurve curves;
    for (const Contour& contour : path) {
        T2DCurve curve;
        Trace(
            contour, [&](auto to) { curve.StartCurve(InUnits(to)); },
            [&](auto to) { curve.AddLine(InUnits(to)); },
            [&](auto a, auto b, auto to) { curve.AddCubic(InUnits(a), InUnits(b), InUnits(to)); });
        if (closed)
            curve.AddClose();
        curves.Add(std::move(curve));
    }
    return curves;
}

// The control points are turned into units but not rounded.
template <class Gradient>
Kernel::CPtr<TovixGDI::CFill> MakeGradient(const Paint& paint) {
    const auto gradient = Kernel::MakePtr<Gradient>();
    gradient->SetControls(toUnits.ApplyTo(paint.start), toUnits.ApplyTo(paint.end));
    // Takes out stops the new gradient may already hold, so that the paint's own are the whole
    // list.
    gradient->Clear();
    // Spreads the stops evenly: with last at 2 they lie at 0, half of GradientEnd and GradientEnd.
    // As last is the divisor, the paint needs at least two stops.
    for (int i = 0, last = paint.GetLastStop(); i <= last; ++i)
        gradient->Add(TovixGDI::CRGBColour(paint.GetStop(i)), TovixGDI::GradientEnd * i / last);
    return gradient;
}

// A kind that is neither Solid nor Linear is taken as radial.
inline Kernel::CPtr<TovixGDI::CFill> MakeFill(const Paint& paint) {
    if (paint.kind == Paint::Solid)
        return Kernel::MakePtr<TovixGDI::CFillSolid>(paint.colour);
    return paint.kind == Paint::Linear ? MakeGradient<TovixGDI::CFillLinear>(paint)
                                       : MakeGradient<TovixGDI::CFillRadial>(paint);
}

inline Kernel::CPtr<TovixGDI::CGDIBrush> MakeBrush(const Paint& paint) {
    using namespace TovixGDI;
    if (paint.kind == Paint::Solid)
        return CGDIBrush::CreateSolidBrush(paint.colour, paint.opacity);
    return Kernel::MakePtr<CGDIBrush>(MakeFill(paint).get(),
                                      Kernel::MakePtr<CTransparencyFlat>(paint.opacity).get());
}

// The result is not null even for a picture without pixels: it is then a bitmap on which Create
// was not called.
inline Kernel::CPtr<TovixGDI::CBitmap> MakeBitmap(const Picture& picture) {
    if (picture.inks && !picture.pixels.empty()) {
        const auto inks = Kernel::MakePtr<TovixGDI::CCMYKBitmap>(picture.width, picture.height, 32);
        const TovixPixels::View view = inks->GetView();
        // Copies row by row, because the rows of the view need not follow each other without gaps
        // as those of the picture do.
        for (int y = 0; y < view.height; ++y)
            std::memcpy(view.Row(y), &picture.pixels[y * view.width], 4 * view.width);
        return inks;
    }
    const auto bitmap = Kernel::MakePtr<TovixGDI::CLtBitmap>();
    if (!picture.pixels.empty())
        bitmap->Create(picture.width, picture.height, 32,
                       reinterpret_cast<const BYTE*>(picture.pixels.data()), nullptr, 0,
                       Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top);
    return bitmap;
}

// In logical units. Of pen and brush, the one that the item does not use is null.
struct Attributes {
    // The item's transform works in pixels and the curves are in units, so it is wrapped: to
    // pixels, through the transform, and back to units. A shift of 10 pixels becomes one of 10 *
    // unitsPerPixel units, while a pure scale stays as it is.
    explicit Attributes(const Item& item)
        : transform(toPixels + item.transform + toUnits), origin(InUnits(item.origin)) {
        using namespace TovixGDI;
        // A box keeps just its transform and origin. Its brush comes from MakeBrush while drawing,
        // so making it belongs to the drawing time.
        if (item.kind == Item::Box)
            return;
        if (item.kind != Item::Word)
            curves = MakeCurves(item.path, item.kind != Item::Line);
        // Stays null without a clip, which is how the drawing code knows there is none to push.
        if (!item.clip.empty())
            clip = Kernel::MakePtr<T2DPolyCurve>(MakeCurves(item.clip, true));

        const auto fill = MakeFill(item.paint);
        // An opaque paint gets no transparency object at all.
        const auto transparency =
            item.paint.opacity == 255 ? nullptr : Kernel::MakePtr<CTransparencyFlat>(item.paint.opacity);
        if (item.kind == Item::Line) {
            CLineStyleSolid style(item.size * unitsPerPixel);
            style.SetJoinStyle(CLineStyle::Join_Rounded);
            pen = Kernel::MakePtr<CGDIPen>(fill.get(), transparency.get(), &style);
        } else if (item.kind != Item::Photo) {
            // A photo gets neither pen nor brush, since its colours come from the bitmap.
            brush = Kernel::MakePtr<CGDIBrush>(fill.get(), transparency.get());
        }
        // The height is negative, which in GDI's convention asks for the size of the characters
        // and not of the line. The cast drops a fraction: 12.5 counts as 12.
        if (item.kind == Item::Word)
            font = Kernel::MakePtr<CGDIFont>(fontName, -int(item.size) * unitsPerPixel);
    }

    T2DPolyCurve                      curves;
    Kernel::CPtr<T2DPolyCurve>        clip;
    T2DLtGeneral                      transform;
    CPoint                            origin;
    Kernel::CPtr<TovixGDI::CGDIPen>   pen;
    Kernel::CPtr<TovixGDI::CGDIBrush> brush;
    Kernel::CPtr<TovixGDI::CGDIFont>  font;
};

} // namespace page
