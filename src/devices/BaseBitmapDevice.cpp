#include "src/devices/BaseBitmapDevice.h"

#include "platform/base/Verify.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/Colour.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawMode.h"
#include "src/devices/Blend.h"
#include "src/devices/MapSource.h"
#include "src/fills/FillTween.h"
#include "src/fills/NeutralFill.h"
#include "src/fills/PaperTexture.h"
#include "src/fills/Transparency.h"
#include "src/pixelops/TransparencyAttributes.h"

#include <utility>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CBaseBitmapDevice, CDevice::GetThisClass(), 0)

namespace {

using TovixPixels::Layout;
using TovixPixels::Model;

bool IsUpright(const T2DLtGeneral& transform) {
    return !transform.IsRotateOrShear() && transform.m11 > 0 && transform.m22 > 0;
}

// Paint that lacks its picture or an end draws nothing, which is no failure.
bool IsUnfinished(const CFill& fill) {
    const auto* tween = dynamic_cast<const CFillTween*>(&fill);
    return !fill.IsValid() || (tween && !tween->IsComplete());
}

// False: it failed. Where there is nothing to draw, no area is left.
bool PrepareSource(std::shared_ptr<const SpanSource>& source, const CFill& fill, const FillDrawing& drawing,
                   SpanFormat format, CRect& area) {
    if (area.IsRectEmpty())
        return true;
    source = fill.Prepare(drawing, format, area);
    if (!source || (source->IsBlank() && format != SpanFormat::Opacity))
        area.SetRectEmpty();
    return source || IsUnfinished(fill);
}

// Missing unless the bitmap has that depth
Plane PlaneOf(const Kernel::CPtr<CBitmap>& bitmap, int bitsPerPixel, CPoint origin) {
    return bitmap && bitmap->GetBitsPerPixel() == bitsPerPixel ? Plane(bitmap->GetView(), origin) : Plane();
}

} // namespace

CDevice& CBaseBitmapDevice::operator=(const CDevice& other) {
    if (&other == this)
        return *this;
    CDevice::   operator=(other);
    const auto* bitmapDevice = dynamic_cast<const CBaseBitmapDevice*>(&other);
    if (TC_VERIFY(bitmapDevice))
        own = bitmapDevice->own;
    return *this;
}

void CBaseBitmapDevice::SetBlendBackground(Kernel::CPtr<CBitmap> background, CPoint offset) {
    own.background       = std::move(background);
    own.backgroundOffset = offset;
}

CLtBitmap* CBaseBitmapDevice::GetLtBitmap() const { return dynamic_cast<CLtBitmap*>(GetBitmap()); }

CDC* CBaseBitmapDevice::GetBitmapDC() const {
    CLtBitmap* const bitmap = GetLtBitmap();
    return bitmap ? bitmap->GetBitmapDC() : nullptr;
}

void CBaseBitmapDevice::ShowPlateOf(const CDrawMode* mode) {
    if (!own.bitmap || !PlateSurface::IsNeeded(mode, own.bitmap->IsCMYK()))
        own.plate = nullptr;
    else if (!own.plate || !own.plate->IsFor(*mode))
        own.plate = std::make_shared<PlateSurface>(*mode, own.bitmap->Size());
    if (own.plate && own.plate->IsInInks())
        SetDrawMode(mode->GetBlendingMode());
}

void CBaseBitmapDevice::ClearPlate() {
    if (own.plate)
        own.plate = own.plate->MakeBlank();
}

Model CBaseBitmapDevice::GetModel() const {
    if (own.plate)
        return own.plate->IsInInks() ? Model::Cmyk : Model::Bgr;
    if (!own.bitmap || own.bitmap->IsBGR())
        return Model::Bgr;
    const Layout layout = own.bitmap->GetIteratorType();
    if (layout == Layout::Rgb32)
        return Model::Rgb;
    return TovixPixels::Describe(layout).model == Model::Cmyk ? Model::Cmyk : Model::Bgr;
}

SpanFormat CBaseBitmapDevice::GetSpanFormat() const {
    const Model model = GetModel();
    return model == Model::Cmyk  ? SpanFormat::Cmyk
           : model == Model::Rgb ? SpanFormat::Rgba
                                 : SpanFormat::Bgra;
}

Fill::BlendMode CBaseBitmapDevice::GetBlendMode() const {
    if (!state.fill || (state.flags & RC_Flags::IgnoreBlendModes))
        return Fill::Normal;
    return GetBlendModeThrough(state.drawMode, state.fill->GetBlendMode());
}

Kernel::CPtr<CFill> CBaseBitmapDevice::MakeNeutralFill(const CFill& fill) const {
    const bool blends = GetModel() == Model::Cmyk && !(state.flags & RC_Flags::IgnoreBlendModes);
    return blends ? MakeNeutralInInks(fill, fill.GetBlendMode(), BurntPaper::Stays) : nullptr;
}

const CFill* CBaseBitmapDevice::SetFill(const CFill* fill) {
    const CFill* const previous = CDevice::SetFill(fill);
    own.plainColour             = fill && fill->IsSolid() && !fill->HasAlphaChannel();
    if (!own.plainColour)
        return previous;

    const bool processed = state.drawMode || state.reColour || state.shade != 0 || state.colourTransform ||
                           (state.colourAttributes && state.colourAttributes->IsSet());
    const auto           neutral   = MakeNeutralFill(*fill);
    const CColour* const colour    = (neutral ? neutral.get() : fill)->GetLastColour();
    const auto           forDevice = processed ? ProcessDeviceColour(colour, IsCMYK()) : nullptr;
    own.colour                     = GetPixelWord(forDevice ? *forDevice : *colour, GetModel(), nullptr);
    return previous;
}

void CBaseBitmapDevice::SetTransparency(const CFill* transparency) {
    CDevice::SetTransparency(transparency);
    own.flatOpacity = 255;
    if (!transparency || transparency->IsNone()) {
        own.transparencyKind = TransparencyKind::None;
    } else if (transparency->IsKindOf(CTransparencyFlat::GetThisClass())) {
        own.transparencyKind = TransparencyKind::Constant;
        own.flatOpacity      = static_cast<const CTransparencyFlat*>(transparency)->GetLevel();
    } else {
        own.transparencyKind = TransparencyKind::Map;
    }
}

double CBaseBitmapDevice::SetIntensityGamma(double gamma) {
    const double previous = own.generator.GetGamma();
    if (std::abs(gamma - previous) > 0.000001)
        own.generator.SetGamma(gamma);
    return previous;
}

void CBaseBitmapDevice::SetDeviceClipRect(const CRect& rect) {
    CDevice::SetDeviceClipRect(own.bitmap ? Intersection(rect, CRect(CPoint(), own.bitmap->Size()))
                                          : CRect());
}

bool CBaseBitmapDevice::ApplyClipping(CRect& rect) const {
    return own.bitmap && rect.IntersectRect(rect, CRect(CPoint(), own.bitmap->Size())) &&
           rect.IntersectRect(rect, state.frameClipRect) && DeviceRectClip(rect);
}

bool CBaseBitmapDevice::PrepareTarget(Content& content) const {
    if (!own.bitmap)
        return false;
    BlendTarget& target = content.target;
    target.colour       = Plane(own.bitmap->GetView(), CPoint());
    target.plate        = own.plate;
    if (!target.colour)
        return false;

    content.area = Intersection(target.colour.rect, state.frameClipRect);
    if (!DeviceRectClip(content.area))
        content.area.SetRectEmpty();
    content.clipRects = state.clipRegions;

    target.ownAlpha = own.keepsAlpha && !own.alpha;
    if (own.alpha) {
        target.alpha = PlaneOf(own.alpha, 8, CPoint());
        content.area = Intersection(content.area, target.alpha.rect);
    }
    return true;
}

void CBaseBitmapDevice::PrepareClipAreas(Content& content) {
    if (!state.clipAreas || content.area.IsRectEmpty())
        return;
    const ClipMap::Conditions conditions{state.viewTransform, content.target.colour.rect, state.drawQuality,
                                         own.generator.GetGamma()};
    content.clip = own.lastClip = ClipMap::For(state.clipAreas, conditions, own.lastClip);
    content.area                = Intersection(content.area, content.clip->GetBounds());
}

bool CBaseBitmapDevice::PreparePaper(Content& content) const {
    if (!state.paperTexture || HasEraseBlendMode())
        return true;
    PaperTexture& paper = content.paper;
    paper.opaque        = !IsPaperTextureTransparent();
    paper.opacity       = GetTextureOpacity(*state.paperTexture);
    return PrepareSource(paper.source, *state.paperTexture, {.transform = state.viewTransform},
                         SpanFormat::Opacity, content.area);
}

// The widest filter is for pictures that are merely scaled.
FilterType CBaseBitmapDevice::GetFilterUnder(const T2DLtGeneral& transform) const {
    const bool tooWide = own.filter == FilterType::Lanczos3 && (state.clipAreas || !IsUpright(transform));
    return tooWide ? FilterType::Box : own.filter;
}

FillDrawing CBaseBitmapDevice::DescribeTransparency(const T2DLtGeneral& transform,
                                                    const CRect&        logicalBox) const {
    return {.transform = transform,
            .smooth    = own.smoothLevels,
            .filter    = GetFilterUnder(transform),
            .shape     = logicalBox};
}

FillDrawing CBaseBitmapDevice::DescribeFill(const T2DLtGeneral& transform, const CRect& logicalBox) const {
    const auto* colours = state.colourAttributes;
    const auto* keys    = state.transparencyAttributes;
    return {.transform              = transform,
            .colourTransform        = GetColourTransform(),
            .recolour               = state.reColour,
            .drawMode               = state.drawMode,
            .colourAttributes       = colours && colours->IsSet() ? colours : nullptr,
            .transparencyAttributes = keys && keys->IsTransparent() ? keys : nullptr,
            .smooth                 = state.smoothDraw,
            .filter                 = GetFilterUnder(transform),
            .shape                  = logicalBox};
}

bool CBaseBitmapDevice::PrepareFill(Content& content, const T2DLtGeneral& transform, const CRect& logicalBox,
                                    BlendRule& rule) {
    const CColour* const solid = state.fill && state.fill->IsSolid() ? state.fill->GetLastColour() : nullptr;
    if (solid && state.drawMode) {
        const CColour& drawn = state.reColour ? *state.reColour : *solid;
        const int      shade = GetShadeOfFullInk(state.colourAttributes, state.shade);
        if (!CanDrawShaded(*state.drawMode, drawn, shade, state.flags & RC_Flags::Text))
            content.area.SetRectEmpty();
    }
    rule.solid = own.plainColour;
    if (rule.solid) {
        rule.colour = own.colour;
        return true;
    }
    if (!state.fill)
        return false;
    const FillDrawing drawing = DescribeFill(transform, logicalBox);
    rule.fillAlpha            = state.fill->HasAlphaChannel(drawing);
    if (!std::exchange(maps.skipFill, false) || !maps.fill) {
        const auto neutral = MakeNeutralFill(*state.fill);
        return PrepareSource(content.fill, neutral ? *neutral : *state.fill, drawing, GetSpanFormat(),
                             content.area);
    }

    CRect shown = transform.ApplyToMaxRect(logicalBox);
    ApplyClipping(shown);
    const CPoint origin = maps.fillOrigin.value_or(shown.TopLeft());
    content.fill        = std::make_shared<MapSource>(*maps.fill, origin, GetModel(), GetColourTransform());
    content.area        = Intersection(content.area, CRect(origin, maps.fill->Size()));
    rule.fillAlpha |= maps.fillOrigin.has_value();
    maps.fill = nullptr;
    return true;
}

bool CBaseBitmapDevice::PrepareBlender(Content& content, BlendRule rule, const CRect& logicalBox) const {
    BlendTarget& target   = content.target;
    rule.model            = GetModel();
    rule.mode             = GetBlendMode();
    rule.transparency     = own.transparencyKind;
    rule.opacity          = own.flatOpacity;
    rule.destinationAlpha = target.alpha || target.ownAlpha || target.colour.view.layout == Layout::Cmyka40;
    rule.onPaper          = !target.ownAlpha;
    content.blender       = RowBlender(rule);

    // A page that is flattened starts without paper, but stands for one with it.
    if (rule.mode == Fill::Erase && (state.flags & RC_Flags::Flattening) && !own.background)
        content.area.SetRectEmpty();
    if (rule.destinationAlpha && rule.mode != Fill::Normal) {
        target.background      = PlaneOf(own.background, 32, own.backgroundOffset);
        target.alphaBackground = PlaneOf(own.alphaBackground, 8, own.backgroundOffset);
    } else if (rule.mode == Fill::Erase) {
        target.background = PlaneOf(own.background, 32, own.backgroundOffset);
        content.area      = Intersection(content.area, target.background.rect);
    }

    return rule.transparency != TransparencyKind::Map ||
           PrepareSource(content.transparency, *state.transparency,
                         DescribeTransparency(state.currentTransform, logicalBox), SpanFormat::Opacity,
                         content.area);
}

} // namespace TovixGDI
