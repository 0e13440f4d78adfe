#include "src/screen/ScreenRC.h"

#include "platform/gdi/DeviceContext.h"
#include "platform/raster/Plane.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/screen/InvalidBatches.h"

namespace TovixGDI {

CScreenRC::CScreenRC(RC_ColourOrder order, int threads) : CBitmapRC(order, threads) {
    CBitmapRC::SetRasterDpi(dotsPerInch);
}

void CScreenRC::SetRect(const CRect& rect) {
    offset = rect.TopLeft();
    Create(rect.Size(), Depth32);
    active = true;
}

CSize CScreenRC::GetSize() const {
    const auto buffer = GetBitmap();
    return buffer ? buffer->Size() : CSize();
}

void CScreenRC::SetActive(bool wanted) {
    active = wanted;
    if (active)
        return;
    Create(CSize(1, 1), Depth32);
    SetDeviceClipRect({});
}

void CScreenRC::Erase(const CRect& pixels) {
    if (const auto buffer = GetActiveBuffer())
        buffer->ClearBitmapBits(&pixels, eraseColour, true);
}

void CScreenRC::Scroll(int dx, int dy) {
    if (const auto buffer = GetActiveBuffer(); buffer && (dx != 0 || dy != 0))
        buffer->ScrollBitmapBits(dx, dy);
}

void CScreenRC::Update(CRenderer* renderer, bool erase, bool exact) {
    const CBitmapDeviceBlenderThreadSession threads(this);
    const auto                              buffer = GetActiveBuffer();
    if (!buffer || !InvalidRegionsExist())
        return;

    const T2DLtGeneral view     = GetViewTransform();
    const auto         toPixels = [&](const CRect& area, const CRect& around) {
        return exact ? Intersection(ToNearestPixels(area, view), buffer->GetClipRect())
                             : view.ApplyToMaxRect(around);
    };
    RcError::Type firstError = RcError::None;
    for (const InvalidBatch& batch : MakeBatches(GetInvalidStack(), toPixels)) {
        // Erasing, the device and its device context all keep to the same pixels.
        Kernel::CRectList region;
        for (const CRect& rect : batch.pixels)
            region.AddUnion(rect);
        if (CDC* const dc = GetBitmapDC()) {
            const TovixDC::Region clip = batch.GetRegion();
            dc->SelectClipRgn(&clip);
        }
        SetDeviceClipRect(view.ApplyToMaxRect(batch.area));
        GetDevice()->SetClipRegion(region);
        if (erase)
            for (const CRect& rect : region)
                Erase(rect);

        ClearObjectCounts();
        Render(renderer);
        FinishQueuedDrawing();
        if (firstError == RcError::None)
            firstError = GetError();
    }
    KeepError(firstError);
    RemoveInvalidRegions(true);
}

void CScreenRC::Paint(CDC* dc, CPoint to, const CRect& from, const CGDIColourTransform* transform) const {
    Kernel::CPtr<CBitmap> source = GetActiveBuffer();
    CRect                 part   = source ? Intersection(from, CRect(CPoint(), source->Size())) : CRect();
    if (!dc || part.IsRectEmpty())
        return;
    to = to + (part.TopLeft() - from.TopLeft());
    if (transform && transform->HasTransform(source->IsCMYK())) {
        source = GetBitmap(transform, &part);
        part   = CRect(CPoint(), part.Size());
    }
    if (source)
        source->PaintToDevice(dc, to.x, to.y, part.Width(), part.Height(), part.left, part.top);
}

void CScreenRC::UpdateDC(CDC* dc, const CGDIColourTransform* transform) const {
    CRect box;
    if (dc)
        dc->GetClipBox(box);
    Paint(dc, box.TopLeft(), CRect(CPoint() + (box.TopLeft() - offset), box.Size()), transform);
}

void CScreenRC::PaintToDevice(CDC* dc, const CRect& to, const CGDIColourTransform* transform) const {
    Paint(dc, to.TopLeft(), CRect(CPoint(), to.Size()), transform);
}

} // namespace TovixGDI
