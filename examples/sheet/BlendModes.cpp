// The blend modes of the render target, over colours and over inks

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/RenderTargets.h>

namespace sheet {
namespace {

const CString modeNames[Fill::BlendModeCount] = {
    u"Normal",       u"Darken",     u"Multiply",   u"Colour burn", u"Lighten",    u"Screen",
    u"Colour dodge", u"Overlay",    u"Soft light", u"Hard light",  u"Difference", u"Exclusion",
    u"Hue",          u"Saturation", u"Colour",     u"Luminosity",  u"Erase"};

// A target with alpha, whose pixels cover the box
void Create(BitmapRenderTarget& target, const CRect& box, BitmapRenderPixelFormat::Type format) {
    Require(target.Create(InPixels(box), format, BitmapRenderBlendFormat::Alpha) ==
                BitmapRenderTarget::Success,
            "there is no memory for a render target");
    target.SetViewTransform(T2DLtGeneral(CRect(CPoint(), InPixels(box)), box));
    target.Clear(CRGBColour(white, {}, 0, 0));
}

// Six hues around a middle of white and black, on nothing
CPtr<CBitmap> MakeColourWheel(const CRect& box) {
    BitmapRenderTarget target;
    Create(target, box, BitmapRenderPixelFormat::Rgba);

    const auto drawSlices = [&](int radius, const std::vector<COLORREF>& colours) {
        CRect circle(box.CenterPoint(), CSize());
        circle.InflateRect(radius, radius);
        // Each lies on the one before, so that no seams show between them.
        for (int left = int(colours.size()); const COLORREF colour : colours) {
            const CGDIBrush brush(colour);
            target.DrawEllipse(circle, &brush, nullptr, 0, 36000 * left-- / int(colours.size()));
        }
    };
    drawSlices(34 * pixel, {coral, gold, RGB(110, 200, 70), teal, blue, RGB(190, 70, 190)});
    drawSlices(13 * pixel, {RGB(30, 30, 30), RGB(230, 230, 230)});
    return target.Detach(nullptr);
}

CPtr<CBitmap> Blend(const CBitmap& lower, const CBitmap& upper, Fill::BlendMode mode, const CRect& box,
                    BitmapRenderPixelFormat::Type format) {
    BitmapRenderTarget target;
    Create(target, box, format);
    target.DrawBitmap(&lower, box, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);

    // The blend mode belongs to a brush's fill, even to one that paints nothing.
    const auto fill = MakePtr<CFillNone>();
    fill->SetBlendMode(mode);
    const CGDIBrush brush(fill.get(), CTransparency::GetNull());
    target.DrawBitmap(&upper, box, &brush, nullptr, RenderTargetBitmapQuality::Nearest);
    return target.Detach(nullptr);
}

} // namespace

void DrawBlendModes(CRenderContext& page, const CRect& area) {
    const CRect body = DrawHeading(page, area, u"Blend modes",
                                   u"A colour wheel over the landscape: in RGB above, in CMYK below");

    CPtr<CBitmap> landscape, wheel;
    for (int mode = 0; const CRect& column : Split(body, Fill::BlendModeCount, 1, 6 * pixel)) {
        const auto cells = Split(DrawCaption(page, column, modeNames[mode]), 1, 2, 6 * pixel);
        if (!landscape) {
            landscape = MakeLandscape(InPixels(cells[0]));
            wheel     = MakeColourWheel(cells[0]);
        }
        for (size_t     row = 0;
             const auto format : {BitmapRenderPixelFormat::Rgba, BitmapRenderPixelFormat::Cmyka}) {
            const CRect& cell = cells[row++];
            DrawChequers(page, cell);
            page.DrawBitmap(Blend(*landscape, *wheel, Fill::BlendMode(mode), cell, format).get(), cell);
        }
        ++mode;
    }
}

} // namespace sheet
