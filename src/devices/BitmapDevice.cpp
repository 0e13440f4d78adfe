#include "src/devices/BitmapDevice.h"

#include "platform/base/Verify.h"
#include "platform/geometry/Scratch.h"
#include "src/attributes/Pen.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/devices/MapSource.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/pixelops/PictureSampler.h"
#include "src/strokes/BrushEdge.h"

#include <algorithm>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CBitmapDevice, CBaseBitmapDevice::GetThisClass(), 0)

namespace {

// A picture stays the host's, who may change it as soon as the drawing call returns.
bool ReadsPicture(const CFill* fill) { return fill && fill->GetFillType() == Fill::Bitmap; }

// The part of an 8-bit bitmap, with the top left of its clip rectangle at that point, that lies in an area
Plane CopyMask(const CBitmap& mask, CPoint origin, const CRect& area) {
    if (mask.GetBitsPerPixel() != 8)
        return {};
    const CRect  used = Intersection(mask.GetClipRect(), CRect(CPoint(), mask.Size()));
    const auto   view = mask.GetView();
    const Plane  copy(Intersection(CRect(origin, used.Size()), area));
    const CRect& rect = copy.rect;
    for (int y = rect.top; y < rect.bottom; ++y)
        std::copy_n(view.Row(y - origin.y + used.top) + (rect.left - origin.x + used.left), rect.Width(),
                    copy.At(rect.left, y));
    return copy;
}

// A mask of about the size that the shape's box has on the target lies there, pixel for pixel and upright.
// Any other is stretched over the box and turns with it.
Plane PlaceMask(const CBitmap& mask, const T2DLtGeneral& toDevice, const CRect& box, const CRect& area,
                bool smooth) {
    const T2DDblRect onDevice = toDevice.ApplyToDRect(box);
    const CRect      used     = Intersection(mask.GetClipRect(), CRect(CPoint(), mask.Size()));
    if (mask.GetBitsPerPixel() != 8 || used.IsRectEmpty())
        return {};
    const bool fits = std::abs(onDevice.right - onDevice.left - used.Width()) <= 1 &&
                      std::abs(onDevice.bottom - onDevice.top - used.Height()) <= 1;
    const CPoint origin = T2DDblPoint(onDevice.left, onDevice.top).Round();

    const TovixPixels::View given = mask.GetView();
    const TovixPixels::View levels{TovixPixels::Layout::Grey8, used.Width(), used.Height(),
                                   given.Row(used.top) + used.left, given.pitch};
    constexpr FilterType    averaging = FilterType::Box;
    const SamplePlacement   placement =
        fits ? SamplePlacement{.u = 0.5 - origin.x, .v = 0.5 - origin.y}
               : SamplePlacement::Fit(levels.width, levels.height, box, toDevice, averaging);
    const PictureSampler sampler(levels, placement,
                                 {.smooth = smooth, .resized = !fits, .levels = true, .filter = averaging});
    const Plane          placed(area);
    for (int y = area.top; y < area.bottom; ++y)
        sampler.Sample(area.left, y, area.Width(), placed.view, 0, y - area.top);
    return placed;
}

Texture::CPolygon PlacePicture(const CRect& rect, const T2DLtGeneral& toDevice, float opacity) {
    const CPoint corners[] = {
        rect.TopLeft(), {rect.right, rect.top}, rect.BottomRight(), {rect.left, rect.bottom}};

    Texture::CPolygon polygon{.n = 4};
    for (int i = 0; i < polygon.n; ++i) {
        const T2DDblPoint corner = toDevice.ApplyTo(T2DDblPoint(corners[i]));
        polygon.v[i]             = {.u       = i == 1 || i == 2 ? 1.f : 0.f,
                                    .v       = i < 2 ? 1.f : 0.f,
                                    .opacity = opacity,
                                    .x       = Clamp<float>(corner.x),
                                    .y       = Clamp<float>(corner.y)};
    }
    return polygon;
}

} // namespace

// An entity, from its first step until it is blended or queued. One that is given up lets go of what it
// holds.
class CBitmapDevice::Preparation {
public:
    Preparation(CBitmapDevice& device, bool readsPicture)
        : thread(device.blenderThread), kept(device.GetBlendEntity()),
          queues(!kept && thread && thread->IsQueueing() && !readsPicture && !device.TakesFillBitmap() &&
                 !ReadsPicture(device.state.fill) && !ReadsPicture(device.state.transparency) &&
                 !ReadsPicture(device.state.paperTexture)),
          entity(queues ? thread->GetFreeEntity() : device.entity), content(entity.content) {}

    Preparation(const Preparation&) = delete;
    ~Preparation() {
        if (handedOver)
            return;
        static_assert(std::is_nothrow_default_constructible_v<Content>);
        std::destroy_at(&content); // it is large: assigning an empty one would pass over it three times
        ::new (&content) Content;
    }

    void Finish() {
        if (content.area.IsRectEmpty())
            return;
        if (queues) {
            handedOver = true;
            thread->AddEntity();
        } else if (!kept) {
            if (thread)
                thread->WaitUntilFinished();
            entity.Blend();
        } else if (kept->GetArea().IsRectEmpty()) {
            *kept = entity;
        } else {
            kept->later.push_back(Kernel::MakePtr<CBitmapDeviceBlendEntity>(entity));
        }
    }

private:
    CBitmapDeviceBlenderThread* const thread;
    CBitmapDeviceBlendEntity* const   kept;
    const bool                        queues;
    bool                              handedOver = false;

public:
    CBitmapDeviceBlendEntity& entity;
    Content&                  content;
};

bool CBitmapDevice::PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (!state.edge || !state.edge->GetLineStyle()->IsStroke())
        return FillPolygons(points, counts);
    BrushEdge edge(state.edge->GetLineStyle());
    edge.Follow(points, counts);
    return edge.IsInk() ? FillWithInkEdge(points, counts, edge)
                        : FillPolygons(points, counts) && BlendColourEdge(edge);
}

bool CBitmapDevice::FillWithInkEdge(const T2DArrayPoint& points, const CArray<int>& counts,
                                    const BrushEdge& edge) {
    const Kernel::CPtr<CBitmap> mask = TakeTransparencyMask();
    if (!GetBitmap())
        return false;
    TCRect box = points.GetBBox();
    if (!edge.EatsIn())
        box |= edge.GetBounds();
    CRect area = state.currentTransform.ApplyToMaxRect(box);
    if (!ApplyClipping(area))
        return true;

    CIntensityGenerator aliased = GetGenerator();
    aliased.SetGamma(edge.GetThreshold());
    Rasterizer outline;
    aliased.Rasterize(outline, area, points, counts, state.currentTransform, TagDrawQuality::Aliased);
    const Plane covers(area);
    outline.Render(area, covers.view.bits, covers.view.pitch);
    edge.Apply(covers, state.currentTransform, true);
    return BlendCovers(covers, state.currentTransform, box,
                       mask ? PlaceMask(*mask, state.currentTransform, points.GetBBox(), area, SmoothsMasks())
                            : Plane());
}

bool CBitmapDevice::BlendColourEdge(const BrushEdge& edge) {
    CRect area = state.currentTransform.ApplyToMaxRect(edge.GetBounds());
    if (!edge || !ApplyClipping(area))
        return true;
    const LineBitmap colours = edge.Paint(state.currentTransform, area);
    if (!colours)
        return true;
    colours.Fade(state.fill && state.fill->IsSolid() ? state.fill->GetAlpha() : 255);

    // As a picture, so that all that changes colours reaches it, as it does the colours of a line
    CFillBitmap picture;
    picture.SetControlsForNonTiling(colours.rect);
    picture.SetBitmapForFill(colours.bitmap);
    picture.SetShade(state.shade);
    FillDrawing drawing            = DescribeFill({}, {});
    drawing.transparencyAttributes = nullptr;
    drawing.smooth                 = false;
    drawing.filter                 = FilterType::Nearest;
    return BlendPixels(colours.rect, picture.Prepare(drawing, GetSpanFormat(), colours.rect));
}

bool CBitmapDevice::FillPolygons(const T2DArrayPoint& points, const CArray<int>& counts) {
    const Kernel::CPtr<CBitmap> mask = TakeTransparencyMask();

    Preparation shape(*this, false);
    Content&    content = shape.content;
    if (!PrepareTarget(content))
        return false;
    PrepareClipAreas(content);
    GetGenerator().Rasterize(shape.entity.outline, content.area, points, counts, state.currentTransform,
                             state.drawQuality);
    content.area = shape.entity.outline.GetBounds();
    if (content.area.IsRectEmpty())
        return true;

    const bool  plain = IsPlainColour() && GetTransparencyKind() != TransparencyKind::Map;
    const CRect box   = mask || !plain ? points.GetBBox() : CRect();
    if (mask)
        content.mask = PlaceMask(*mask, state.currentTransform, box, content.area, SmoothsMasks());

    BlendRule rule;
    if (!PreparePaper(content) || !PrepareFill(content, state.currentTransform, box, rule) ||
        !PrepareBlender(content, rule, box))
        return false;
    shape.Finish();
    return true;
}

bool CBitmapDevice::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    return PolyPolygon(points, counts);
}

bool CBitmapDevice::Polygon(const T2DArrayPoint& points) { return PolyPolygon(points, *SingleCount(points)); }

bool CBitmapDevice::BlendCovers(Plane covers, const T2DLtGeneral& fillTransform, const CRect& logicalBox,
                                Plane mask) {
    Preparation shape(*this, false);
    Content&    content = shape.content;
    if (!PrepareTarget(content))
        return false;
    PrepareClipAreas(content);
    content.area = Intersection(content.area, covers.rect);
    if (content.area.IsRectEmpty())
        return true;
    content.covers = std::move(covers);
    content.mask   = std::move(mask);

    BlendRule rule;
    if (!PreparePaper(content) || !PrepareFill(content, fillTransform, logicalBox, rule) ||
        !PrepareBlender(content, rule, logicalBox))
        return false;
    shape.Finish();
    return true;
}

bool CBitmapDevice::BlendBitmapAsPoly(const CBitmap* source, const CRect& rect, Texture::SourceSampler) {
    if (!TC_VERIFY(source && GetBitmap() && !rect.IsRectEmpty()))
        return false;
    CRect visible = rect;
    if (!ApplyClipping(visible))
        return true;
    if (source->GetBitsPerPixel() == 8)
        return BlendCovers(CopyMask(*source, rect.TopLeft(), visible), state.currentTransform,
                           state.currentTransform.GetInverse().ApplyToMaxRect(rect));
    if (source->GetBitsPerPixel() != 32 && source->GetIteratorType() != TovixPixels::Layout::Cmyka40)
        return false;

    const CRect used = Intersection(source->GetClipRect(), CRect(CPoint(), source->Size()));
    return BlendPixels(Intersection(rect, CRect(rect.TopLeft(), used.Size())),
                       std::make_unique<MapSource>(*source, rect.TopLeft() - CSize(used.left, used.top),
                                                   GetModel(), GetColourTransform()));
}

// Colours with their alpha, all over a rectangle of the target
bool CBitmapDevice::BlendPixels(const CRect& rect, std::unique_ptr<SpanSource> colours) {
    Preparation picture(*this, true);
    Content&    content = picture.content;
    if (!colours || !PrepareTarget(content))
        return false;
    PrepareClipAreas(content);
    content.area = Intersection(content.area, rect);
    if (content.area.IsRectEmpty())
        return true;

    GetGenerator().Rasterize(picture.entity.outline, content.area, T2DArrayPoint(content.area, false),
                             std::array{4}, {}, TagDrawQuality::Normal);
    content.fill = std::move(colours);
    if (!PreparePaper(content) || !PrepareBlender(content, {.solid = false, .fillAlpha = true}))
        return false;
    picture.Finish();
    return true;
}

void CBitmapDevice::BlendBitmap(const CBitmap* source, const CRect& rect, Texture::SourceSampler sampler) {
    if (!TC_VERIFY(source && GetBitmap()))
        return;
    if (AlphaDestination()) {
        CRect onDevice = state.currentTransform.ApplyTo(rect, false);
        onDevice.NormalizeRect();
        BlendBitmapAsPoly(source, onDevice, sampler);
        return;
    }

    Preparation picture(*this, true);
    Content&    content = picture.content;
    if (!PrepareTarget(content))
        return;
    content.area = Intersection(content.area, state.currentTransform.ApplyToMaxRect(rect));

    const float opacity = float(RoundHalfUp(GetFlatOpacity() * 100 / 255.0)) / 100; // whole per cents
    content.picture = std::make_shared<CBitmapDeviceBlendEntity::Picture>(CBitmapDeviceBlendEntity::Picture{
        source->GetSourceView(),
        PlacePicture(rect, state.currentTransform, opacity),
        {.sampler      = sampler,
         .smoothEdges  = state.currentTransform.IsRotateOrShear(),
         .opaqueTarget = true,
         .averages     = false}}); // that takes a filter, with which pictures come another way
    picture.Finish();
}

} // namespace TovixGDI
