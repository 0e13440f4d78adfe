// The blend modes of the render target, over colours and over inks

#include "Landscape.h"
#include "Panels.h"
#include "Press.h"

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

// Where the blending is done, with the colour management of the way there and back
struct Space {
    BitmapRenderPixelFormat::Type format;
    CPtr<CGDIColourTransform>     in, out;
};

CPtr<CBitmap> Blend(const CBitmap& lower, const CBitmap& upper, Fill::BlendMode mode, const Space& space,
                    const CRect& box) {
    BitmapRenderTarget target;
    Create(target, box, space.format);
    target.SetColourTransform(space.in.get());
    target.DrawBitmap(&lower, box, nullptr, nullptr, RenderTargetBitmapQuality::Nearest);

    // The blend mode belongs to a brush's fill, even to one that paints nothing.
    const auto fill = MakePtr<CFillNone>();
    fill->SetBlendMode(mode);
    const CGDIBrush brush(fill.get(), CTransparency::GetNull());
    target.DrawBitmap(&upper, box, &brush, nullptr, RenderTargetBitmapQuality::Nearest);

    const auto result = target.Detach(space.out.get());
    Require(result != nullptr, "there is no memory for a blended picture");
    return result;
}

} // namespace

void DrawBlendModes(CRenderContext& page, const CRect& area) {
    const CRect body =
        DrawHeading(page, area, u"Blend modes",
                    u"A colour wheel over the landscape: in RGB above, below in the CMYK of a press");
    const Space spaces[] = {{BitmapRenderPixelFormat::Rgba},
                            {BitmapRenderPixelFormat::Cmyka, MakeColourTransform(Destination::Press),
                             MakeColourTransform(Destination::Screen)}};

    const auto  columns   = Split(body, Fill::BlendModeCount, 1, 6 * pixel);
    const auto  cellsOf   = [](const CRect& column) { return Split(AboveCaption(column), 1, 2, 6 * pixel); };
    const CRect box       = cellsOf(columns[0])[0];
    const auto  landscape = MakeLandscape(InPixels(box));
    const auto  wheel     = Once(box, [&] { return MakeColourWheel(box); });

    for (int mode = 0; mode < Fill::BlendModeCount; ++mode) {
        for (size_t row = 0; const CRect& cell : cellsOf(columns[mode])) {
            DrawChequers(page, cell);
            const auto blend = [&] {
                return Blend(*landscape, *wheel, Fill::BlendMode(mode), spaces[row], box);
            };
            page.DrawBitmap(Once(cell, blend).get(), cell);
            ++row;
        }
        DrawCaption(page, columns[mode], modeNames[mode]);
    }
}

} // namespace sheet
