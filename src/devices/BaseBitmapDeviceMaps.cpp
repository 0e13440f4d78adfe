// The paint of a bitmap device as bitmaps
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/devices/BaseBitmapDevice.h"
#include "src/fills/Fill.h"
#include "src/fills/SpanMaps.h"

#include <new>
#include <utility>

namespace TovixGDI {

void CBaseBitmapDevice::SetBlendingRect(const CRect& rect) {
    own.blendingRect = rect;
    own.blendingRect.NormalizeRect();
}

void CBaseBitmapDevice::SetClippingRect(const CRect& rect) {
    own.clippingRect = rect;
    own.clippingRect.NormalizeRect();
}

Kernel::CPtr<CMemoryBitmap> CBaseBitmapDevice::GetFillBitmap() const {
    return dynamic_cast<CMemoryBitmap*>(maps.fill.get());
}

void CBaseBitmapDevice::SetFillBitmap(Kernel::CPtr<CBitmap> map, std::optional<CPoint> origin) {
    maps.fill       = std::move(map);
    maps.fillOrigin = origin;
}

Kernel::CPtr<CBitmap> CBaseBitmapDevice::CreateMap(SpanFormat format, bool withPlane) const {
    const CRect all(CPoint(), own.blendingRect.Size());
    const auto  map = all.IsRectEmpty() ? nullptr : CreateSpanMap(format, all.Size(), withPlane);
    if (map && !own.clippingRect.IsRectEmpty())
        map->SetClipRect(Intersection(all, own.clippingRect));
    return map;
}

bool CBaseBitmapDevice::PaintMap(Kernel::CPtr<CBitmap>& map, const CFill* paint, const FillDrawing& drawing,
                                 SpanFormat format) {
    map = paint ? CreateMap(format, paint->HasAlphaChannel(drawing)) : nullptr;
    if (map && !paint->Draw_LPF(map.get(), drawing))
        map = nullptr;
    return map != nullptr;
}

bool CBaseBitmapDevice::CreateBlendingBitmaps(const T2DLtGeneral& toMap) {
    return (own.plainColour || CreateFillMap(toMap)) &&
           (own.transparencyKind == TransparencyKind::None || CreateTransparencyMap(toMap));
}

bool CBaseBitmapDevice::CreateFillMap(const T2DLtGeneral& toMap) {
    if (std::exchange(maps.skipFill, false))
        return true;
    const CRect logicalBox = toMap.GetInverse().ApplyToMaxRect(CRect(CPoint(), own.blendingRect.Size()));
    maps.fillOrigin.reset();
    const auto neutral = state.fill ? MakeNeutralFill(*state.fill) : nullptr;
    return PaintMap(maps.fill, neutral ? neutral.get() : state.fill, DescribeFill(toMap, logicalBox),
                    GetSpanFormat());
}

bool CBaseBitmapDevice::CreateTransparencyMap(const T2DLtGeneral& toMap) {
    return PaintMap(maps.transparency, state.transparency, DescribeTransparency(toMap, {}),
                    SpanFormat::Opacity);
}

bool CBaseBitmapDevice::CreatePaperTextureMap(const T2DLtGeneral& toMap) {
    return PaintMap(maps.paper, state.paperTexture, {.transform = toMap}, SpanFormat::Opacity);
}

bool CBaseBitmapDevice::CreateClipBitmap(const T2DLtGeneral& toMap) {
    maps.clip = nullptr;
    if (!state.clipAreas || own.blendingRect.IsRectEmpty())
        return true;
    const auto map = CreateMap(SpanFormat::Opacity, false);
    if (!map)
        return false;
    try {
        const Plane through(map->GetView(), CPoint());
        ClipMap::For(state.clipAreas, {toMap, through.rect, state.drawQuality, own.generator.GetGamma()},
                     nullptr)
            ->Render(through);
    } catch (const std::bad_alloc&) {
        return false;
    }
    maps.clip = map;
    return true;
}

Kernel::CPtr<CBitmap> CBaseBitmapDevice::CreateFillMap(const CFill& fill, const CRect& area,
                                                       const CRect& logicalBox, bool inInks) const {
    FillDrawing drawing =
        DescribeFill(state.currentTransform + T2DLtTranslate(-area.left, -area.top), logicalBox);
    if (IsCMYK() && !inInks)
        drawing.colourTransform = nullptr; // it applies when the map becomes inks

    Kernel::CPtr<CBitmap> map = Kernel::MakePtr<CMemoryBitmap>();
    if (inInks)
        map = Kernel::MakePtr<CCMYKBitmap>(area.Width(), area.Height(), 40);
    else if (!map->Create(area.Width(), area.Height(), 32, Kernel::ColourOrder::Bgr,
                          Kernel::BitmapOrigin::Top))
        throw std::bad_alloc();
    return fill.Draw_LPF(map.get(), drawing) ? map : nullptr;
}

} // namespace TovixGDI
