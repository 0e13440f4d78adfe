#include "src/devices/ColourDevice.h"

#include "src/colour/ColourProcessing.h"
#include "src/devices/Blend.h"
#include "src/devices/BlendRows.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/text/Font.h"
#include "src/text/GlyphPolygons.h"
#include "src/text/TextLayout.h"

namespace TovixGDI {
namespace {

// A fill is picked in the space of its own colours, whatever that of the device.
bool IsPickedInInks(const CFill& fill, const FillDrawing& drawing) {
    const auto* const picture = dynamic_cast<const CFillBitmap*>(&fill);
    if (picture && picture->ShowsInks() && !drawing.recolour)
        return true;
    const CColour* decisive = drawing.recolour ? drawing.recolour : fill.GetReColour();
    if (const auto* const gradient = dynamic_cast<const CFillGradient*>(&fill); gradient && !decisive)
        decisive = gradient->GetFirstColour();
    return decisive ? decisive->IsCMYKPreferred() : fill.IsCMYKPreferred();
}

// The colour itself, so that its name and plate can be told, unless the page shows another one
std::unique_ptr<CColour> PickSolid(const CColour& colour, const DeviceState& state, bool inks) {
    const bool changed =
        state.drawMode || state.reColour || (state.colourAttributes && state.colourAttributes->IsSet());
    if (!changed && (state.shade == 0 || (state.shade > 0 && colour.IsSpotColour()))) {
        auto same = colour.Clone();
        same->SetTint(CColour::CombineTints(colour.GetTint(), short(state.shade)));
        return same;
    }
    const auto process = [&](auto create) -> std::unique_ptr<CColour> {
        return create(state.colourAttributes, colour, state.reColour, state.drawMode, state.shade, nullptr);
    };
    return inks ? process(CreateProcessedCMYKColour) : process(CreateProcessedRGBColour);
}

} // namespace

bool CColourDevice::PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    TakeTransparencyMask();
    if (!GetBitmap())
        return false;
    CRect pixel = GetPixel();
    if (!ApplyClipping(pixel))
        return true;

    Rasterizer outline;
    BYTE       cover = 0;
    GetGenerator().Rasterize(outline, pixel, points, counts, state.currentTransform, state.drawQuality);
    outline.Render(pixel, &cover, 1);
    return PickColour(cover, points.GetBBox());
}

bool CColourDevice::FillCovers(const Plane& covers, const CRect& logicalBox) {
    return !covers.rect.PtInRect(pickPoint) || PickColour(*covers.At(pickPoint.x, pickPoint.y), logicalBox);
}

bool CColourDevice::PickColour(BYTE cover, const CRect& logicalBox) {
    if (cover == 0)
        return true;
    Content content;
    if (!PrepareTarget(content))
        return false;
    PrepareClipAreas(content);
    if (!content.area.PtInRect(pickPoint))
        return true;
    if (content.clip) {
        const Plane through(GetPixel());
        content.clip->Render(through);
        blendrows::Multiply(&cover, through.view.bits, 1);
    }
    if (!state.fill)
        return false;
    const CFill& fill = *state.fill;
    if (fill.IsNone() || !fill.IsValid())
        return true;

    const FillDrawing        drawing = DescribeFill(state.currentTransform, logicalBox);
    std::unique_ptr<CColour> colour;
    BYTE                     alpha = fill.GetAlpha();
    const bool               inks  = IsPickedInInks(fill, drawing);
    if (fill.IsSolid()) {
        colour = PickSolid(*fill.GetLastColour(), state, inks);
    } else {
        const auto source = fill.Prepare(drawing, inks ? SpanFormat::Cmyk : SpanFormat::Rgba, GetPixel());
        if (!source || source->IsBlank())
            return source != nullptr;
        DWORD word;
        source->Generate(&word, inks ? &alpha : nullptr, pickPoint.x, pickPoint.y, 1);
        if (inks) {
            colour = std::make_unique<CCMYKColour>(__builtin_bswap32(word));
        } else {
            colour = std::make_unique<CRGBColour>(word & 0xFFFFFF);
            alpha  = BYTE(word >> 24);
        }
    }
    if (fill.HasAlphaChannel(drawing))
        cover = BYTE((cover * alpha * 257 + 256) >> 16);
    if (cover == 0)
        return true;

    BYTE opacity = GetFlatOpacity();
    if (GetTransparencyKind() == TransparencyKind::Map) {
        const auto levels = state.transparency->Prepare(
            {.transform = state.currentTransform, .shape = logicalBox}, SpanFormat::Opacity, GetPixel());
        if (!levels)
            return !state.transparency->IsValid();
        levels->Generate(nullptr, &opacity, pickPoint.x, pickPoint.y, 1);
    }
    picked.Add(new CPickedColour(colour.release(), opacity, cover));
    return true;
}

bool CColourDevice::ProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                   const CDWordArray* advances, const CRect& rect, bool ansi) {
    CRect pixels = state.currentTransform.ApplyToMaxRect(rect);
    pixels.InflateRect(0, 0, 1, 1);
    if (!state.font || !pixels.PtInRect(pickPoint))
        return true;

    const TagPolyFillMode mode     = SetPolygonFillMode(TagPolyFillMode::Winding);
    const double          flatness = std::max(state.currentTransform.GetInverse().ApplyTo(0.25), 1.0);
    T2DPolyPolygon        shape;
    RecentGlyphPolygons::OfThread().Append({origin, text, glyphs, advances, rect, ansi}, *state.font,
                                           flatness, shape);
    const bool done = PolyPolygon(shape.points, shape.counts);
    SetPolygonFillMode(mode);
    return done;
}

} // namespace TovixGDI
