// The printer's render context: areas of the page as bitmaps

#include "platform/base/Errors.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/print/BitmapOutputHelper.h"
#include "src/print/PrinterRCModeTrans.h"

namespace TovixGDI {
namespace {

constexpr int64_t largestBand = 2 << 20; // bytes, at four a pixel

} // namespace

void CPrinterRC::DrawTransparentArea(int object, const T2DArrayPoint* outline, const CArray<int>* counts) {
    const int index = page->objects.at(object).area;
    if (index >= 0)
        DrawTransparentArea(page->areas[index].rect, index, object, outline, counts);
}

void CPrinterRC::DrawTransparentArea(const CRect& logical, int object) {
    FlattenArea(CPrinterRCMode(*this).ToArea(logical), object, false, nullptr, nullptr);
}

void CPrinterRC::DrawTransparentArea(CRect area, int areaIndex, int object, const T2DArrayPoint* outline,
                                     const CArray<int>* counts) {
    if (areaIndex < 0)
        return;
    if (size_t(areaIndex) >= page->areas.size())
        AfxThrowInvalidArgException();
    const bool outlineApart = size_t(object) < page->objects.size() && page->objects[object].outlineApart;
    FlattenArea(area, object, outlineApart, outline, counts);
    if (!HadError())
        page->areas[areaIndex].rect.SetRectEmpty();
}

// False: an error.
template <class Context>
bool CPrinterRC::RenderArea(Context& target, CSize size, const CRect& onDevice, DWORD moreFlags) {
    if (target.Create(size, CBitmapRC::Depth32)) {
        const TagDrawQuality quality = target.GetDrawQuality();
        target.SetModesFrom(*this);
        target.SetDrawQuality(quality);
        target.SetObjectCounts(GetObjectCounts());
        target.SetInvalidStack(GetInvalidStack());
        target.SetViewTransform(GetViewTransform() + T2DLtGeneral(CRect(CPoint(), size), onDevice));
        pageStart.ApplyTo(target);
        target.SetRCFlags((pageStart.flags & ~RC_Flags::PostScript) | moreFlags);
        target.SetTruncateDrawCount(GetTruncateDrawCount());
        if (renderer)
            renderer->Render(&target);
    }
    if (!renderer || target.HadError())
        OnError(RcError::DrawingFailed);
    return !HadError();
}

void CPrinterRC::FlattenArea(const CRect& area, int object, bool withoutOutline, const T2DArrayPoint* outline,
                             const CArray<int>* counts) {
    CPrinterDevice* const device   = GetPrinterDevice();
    const CRect           onDevice = GetViewTransform().ApplyToMaxRect(area);
    if (area.IsRectEmpty() || onDevice.IsRectEmpty() || modeOption == ModeTrans ||
        !TC_VERIFY(device && GetDeviceDC()))
        return;
    const T2DLtScale scale = GetRasterScale();
    const CSize      size(Clamp<int>(std::ceil(onDevice.Width() * scale.GetX())),
                          Clamp<int>(std::ceil(onDevice.Height() * scale.GetY())));

    // Under a turned view the bitmap covers more than the area.
    const CRect reach = GetViewTransform().GetInverse().ApplyToMaxRect(onDevice);

    CPrinterRCModeTrans<CBitmapRC>      colours(*this, *page, reach, object, withoutOutline);
    CPrinterRCModeTrans<CAlphaBitmapRC> coverage(*this, *page, reach, object, withoutOutline);

    // Inside its outline the owner covers everything, so there is nothing to leave out.
    const bool clipped = polygonClip && outline && counts && TC_VERIFY(CountsFit(*outline, *counts));
    const bool whole   = (imageOption == ImageWhole && earlier.empty()) ||
                       (clipped && size_t(object) < page->objects.size() && page->objects[object].shape);
    {
        const ModeOption previous = std::exchange(modeOption, ModeTrans);
        auto             paused   = std::exchange(mode, std::make_unique<CPrinterRCMode>(*this));
        const AtScopeEnd resume([&] {
            modeOption = previous;
            mode       = std::move(paused);
        });
        if (!RenderArea(colours, size, onDevice, 0) ||
            (!whole && !RenderArea(coverage, size, onDevice, RC_Flags::IgnoreBlendModes)))
            return;
    }

    T2DPolyPolygon shape = clipped ? T2DPolyPolygon(*outline, *counts) : T2DPolyPolygon();
    device->SetClipArea(&shape, GetPolyFillMode() == WINDING ? T2DFill::Winding : T2DFill::EvenOdd);
    const AtScopeEnd unclip([&] { shape.counts.empty() ? void() : device->ReSetClipArea(); });
    const auto       printed = colours.Finish();
    if (printed)
        SendArea(*printed, coverage.GetAlphaBitmap(), onDevice);
    if (!printed || GetDeviceDC()->Failed())
        OnError(RcError::DrawingFailed);
}

void CPrinterRC::SendArea(const CBitmap& colours, CBitmap* coverage, const CRect& onDevice) {
    std::optional<CLtBitmap> in24Bits;
    if (dibs24)
        Kernel::CopyPixels(in24Bits.emplace(colours.Size(), 24), colours);
    const CBitmap& sent = dibs24 ? *in24Bits : colours;

    const int64_t width = sent.Width(), height = sent.Height();
    const int64_t bands =
        singleStrip ? 1 : std::min((width * height * 4 + largestBand - 1) / largestBand, height);
    for (int64_t i = 0; i < bands && !AbortDraw(); ++i) {
        const CRect from(0, int(i * height / bands), int(width), int((i + 1) * height / bands));
        const CRect to(onDevice.left, onDevice.top + int(int64_t(from.top) * onDevice.Height() / height),
                       onDevice.right, onDevice.top + int(int64_t(from.bottom) * onDevice.Height() / height));
        const auto  send = [&]<class Helper>(void (Helper::*output)(const CBitmap*)) {
            coverage->SetClipRect(from);
            Helper helper(&sent, GetDeviceDC(), to.left, to.top, to.Width(), to.Height(), 0, from.left,
                           from.top, from.Width(), from.Height());
            (helper.*output)(coverage);
        };
        if (!coverage)
            sent.StretchToDevice(GetDeviceDC(), to.left, to.top, to.Width(), to.Height(), from.left, from.top,
                                 from.Width(), from.Height(), 0);
        else if (imageOption == ImageMask)
            send(&CBitmapMaskHelper::BuildMaskFromMask);
        else
            send(&CBitmapStripHelper::OutputMaskStrips);
    }
}

} // namespace TovixGDI
