// The printer's render context: areas of the page as bitmaps

#include "platform/base/Errors.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/devices/RasterMemory.h"
#include "src/print/BitmapOutputHelper.h"
#include "src/print/PrinterRCModeTrans.h"

namespace TovixGDI {
namespace {

constexpr int64_t largestBand = 2 << 20; // bytes, at four a pixel

// Where something is covered. Exact runs would make a picture of each row of a slanted line. Each block laps
// over the one below it: viewers that smooth edges would let the ground through.
void ForEachBlock(const CBitmap& coverage, const CRect& part, const std::function<void(const CRect&)>& take) {
    constexpr int side = lineBlock;
    struct Blocks : CBitmapOutputHelper {
        using CBitmapOutputHelper::BySetPixels, CBitmapOutputHelper::ForEachStrip;
    };
    CLtBitmap blocks({(part.Width() + side - 1) / side, (part.Height() + side - 1) / side}, 8);
    Kernel::ClearImage(blocks, PALETTEINDEX(0));
    const TovixPixels::View view = blocks.GetView();
    for (int y = 0; y < part.Height(); ++y)
        for (int x = part.left, start, end;
             coverage.GetNextStartEnd(x, part.top + y, start, end) >= 0 && start < part.right; x = end + 1)
            std::fill(view.Row(y / side) + (start - part.left) / side,
                      view.Row(y / side) + (std::min(end, part.right) - part.left + side - 1) / side, 1);
    Blocks::ForEachStrip(Blocks::BySetPixels(&blocks), [&](const CRect& strip) {
        CRect pixels = T2DLtScale(side).ApplyTo(strip, false);
        ++pixels.bottom;
        pixels.OffsetRect(part.left, part.top);
        take(Intersection(pixels, CRect(CPoint(), coverage.Size())));
    });
}

int64_t CountPixels(CSize size) { return int64_t(size.cx) * size.cy; }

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
    PrintedPage::Area& own = page->areas[areaIndex];
    if (area == own.rect && object == own.owner && !own.flat)
        FlattenTogether(areaIndex);
    if (const auto flat = std::exchange(own.flat, std::nullopt); flat && area == own.rect) {
        page->heldPixels -= CountPixels(flat->colours->Size());
        SendFlat(*flat, object, outline, counts);
    } else if (!HadError()) {
        const bool outlineApart = size_t(object) < page->objects.size() && page->objects[object].outlineApart;
        const bool isWhole      = area == own.rect && object == own.owner;
        FlattenArea(area, object, outlineApart, outline, counts, isWhole ? own.firstLine : -1);
    }
    if (!HadError())
        own.rect.SetRectEmpty();
}

// ---- Rendering

CSize CPrinterRC::GetRasterSize(const CRect& onDevice) const {
    const T2DLtScale scale = GetRasterScale();
    return {Clamp<int>(std::ceil(onDevice.Width() * scale.GetX())),
            Clamp<int>(std::ceil(onDevice.Height() * scale.GetY()))};
}

// False: an error.
template <class Context>
bool CPrinterRC::RenderArea(Context& target, const AreaRaster& raster, DWORD moreFlags) {
    if (target.Create(raster.part.Size(), CBitmapRC::Depth32)) {
        const TagDrawQuality quality = target.GetDrawQuality();
        const CRect          whole(CPoint(-raster.part.left, -raster.part.top), raster.size);
        target.SetModesFrom(*this);
        target.SetDrawQuality(quality);
        target.SetResampleFilter(FilterType::Triangle); // pictures are often finer than the area
        target.SetObjectCounts(GetObjectCounts());
        target.SetInvalidStack(GetInvalidStack());
        const T2DLtGeneral toRaster(whole, raster.onDevice);
        target.SetViewTransform(GetViewTransform() + toRaster);
        target.SetPartOf(*this, toRaster);
        pageStart.ApplyTo(target);
        target.SetRCFlags((pageStart.flags & ~RC_Flags::PostScript) | moreFlags);
        target.SetTruncateDrawCount(GetTruncateDrawCount());
        if (renderer)
            renderer->Render(&target);
        GetDevice()->TakeWarnings(*target.GetDevice());
    }
    if (!renderer || target.HadError())
        OnError(RcError::DrawingFailed);
    return !HadError();
}

// The parts of the page that are cut out of the raster; without colours: it cannot be had. None: an error.
std::vector<FlatArea> CPrinterRC::RenderAreas(const AreaRaster& raster, const std::vector<AreaCut>& cuts,
                                              bool withCoverage) {
    const T2DLtGeneral toDevice(raster.onDevice, CRect(CPoint(), raster.size));

    // Under a turned view the bitmap covers more than the area.
    const CRect reach = (toDevice + GetViewTransform().GetInverse()).ApplyToMaxRect(raster.part);

    CPrinterRCModeTrans<CBitmapRC>      colours(*this, *page, reach, cuts);
    CPrinterRCModeTrans<CAlphaBitmapRC> coverage(*this, *page, reach, cuts);
    {
        const ModeOption previous = std::exchange(modeOption, ModeTrans);
        auto             paused   = std::exchange(mode, std::make_unique<CPrinterRCMode>(*this));
        const AtScopeEnd resume([&] {
            modeOption = previous;
            mode       = std::move(paused);
        });
        if (!RenderArea(colours, raster, 0) ||
            (withCoverage && !RenderArea(coverage, raster, RC_Flags::IgnoreBlendModes)))
            return {};
    }

    std::vector<FlatArea> areas;
    for (size_t i = 0; i < cuts.size(); ++i) {
        CRect pixels = cuts[i].pixels;
        pixels.OffsetRect(raster.part.left, raster.part.top);
        areas.push_back({colours.GetPart(i), withCoverage ? coverage.GetPart(i) : nullptr,
                         toDevice.ApplyTo(pixels, false), cuts[i].firstLine >= 0});
        if (withCoverage && !areas.back().coverage)
            areas.back().colours = nullptr;
    }
    return areas;
}

// Has the host draw its page once for this area and others near it that come later. Where many translucent
// objects overlap, drawing it for each would take the square of their number. One that lies so far away that
// the pixels between take longer than another drawing of the page waits for its own turn.
void CPrinterRC::FlattenTogether(int first) {
    constexpr int     mostTried = 4096;
    constexpr int64_t mostDrawn = 8 << 20, mostCut = 4 << 20, mostHeld = 64 << 20; // pixels
    if (!renderer || modeOption != ModeDraw || !GetDeviceDC() || !GetViewTransform().HasInverse())
        return;

    const bool       lines = page->areas[first].firstLine >= 0;
    std::vector<int> together;
    AreaRaster       raster;
    int64_t          cutPixels = 0;
    for (int i = first; i < std::min(int(page->areas.size()), first + mostTried); ++i) {
        const PrintedPage::Area& area     = page->areas[i];
        const CRect              onDevice = GetViewTransform().ApplyToMaxRect(area.rect);
        CRect                    all;
        all.UnionRect(raster.onDevice, onDevice);
        const int64_t own   = CountPixels(GetRasterSize(onDevice));
        const int64_t drawn = CountPixels(GetRasterSize(all));
        const int64_t more  = drawn - CountPixels(GetRasterSize(raster.onDevice));
        if (area.rect.IsRectEmpty() || area.flat || (area.firstLine >= 0) != lines || drawn > mostDrawn ||
            more > own + page->effort || cutPixels + own > mostCut ||
            page->heldPixels + cutPixels + own > mostHeld ||
            !page->MustFlatten(area.owner, imageOption == ImageWhole))
            continue;
        together.push_back(i);
        raster.onDevice = all;
        cutPixels += own;
    }
    if (together.size() < 2 || together[0] != first)
        return;

    // All of them lie on the pixels of one raster, so they meet exactly.
    const T2DLtScale scale = GetRasterScale();
    raster.size            = GetRasterSize(raster.onDevice);
    raster.part            = CRect(CPoint(), raster.size);
    raster.onDevice =
        CRect(raster.onDevice.TopLeft(), CSize(Clamp<int>(std::ceil(raster.size.cx / scale.GetX() - 1e-6)),
                                               Clamp<int>(std::ceil(raster.size.cy / scale.GetY() - 1e-6))));
    const T2DLtGeneral   toPixels(raster.part, raster.onDevice);
    std::vector<AreaCut> cuts;
    for (const int i : together) {
        const PrintedPage::Area& area = page->areas[i];
        const CRect pixels            = toPixels.ApplyToMaxRect(GetViewTransform().ApplyToMaxRect(area.rect));
        cuts.push_back({area.owner, page->objects[area.owner].outlineApart, Intersection(pixels, raster.part),
                        area.firstLine});
    }
    std::vector<FlatArea> made =
        RenderAreas(raster, cuts, lines || imageOption != ImageWhole || !earlier.empty());
    for (size_t i = 0; i < made.size(); ++i) {
        if (!made[i].colours)
            continue;
        page->heldPixels += CountPixels(made[i].colours->Size());
        page->areas[together[i]].flat = std::move(made[i]);
    }
}

void CPrinterRC::FlattenArea(const CRect& area, int object, bool withoutOutline, const T2DArrayPoint* outline,
                             const CArray<int>* counts, int firstLine) {
    const CRect onDevice = GetViewTransform().ApplyToMaxRect(area);
    if (area.IsRectEmpty() || onDevice.IsRectEmpty() || modeOption == ModeTrans ||
        !TC_VERIFY(GetPrinterDevice() && GetDeviceDC()))
        return;
    const bool  covered = IsCoveredByOwner(object, outline);
    const CSize size    = GetRasterSize(onDevice);
    for (int top = 0, rows = GetBandHeight(size); top < size.cy; top += rows) {
        const CRect part(0, top, size.cx, std::min(top + rows, size.cy));
        const auto  made = RenderAreas(
             {onDevice, size, part}, {{object, withoutOutline, {CPoint(), part.Size()}, firstLine}},
             (firstLine >= 0 || imageOption != ImageWhole || !earlier.empty()) && !covered);
        if (made.empty() || !made[0].colours) {
            OnError(RcError::DrawingFailed);
            return;
        }
        SendFlat(made[0], object, outline, counts);
    }
}

// ---- To the device

// Inside its outline the owner covers everything, so there is nothing to leave out.
bool CPrinterRC::IsCoveredByOwner(int object, const T2DArrayPoint* outline) const {
    return polygonClip && outline && size_t(object) < page->objects.size() && page->objects[object].shape;
}

void CPrinterRC::SendFlat(const FlatArea& area, int object, const T2DArrayPoint* outline,
                          const CArray<int>* counts) {
    CPrinterDevice* const device = GetPrinterDevice();
    const bool     clipped = polygonClip && outline && counts && TC_VERIFY(CountsFit(*outline, *counts));
    T2DPolyPolygon shape   = clipped ? T2DPolyPolygon(*outline, *counts) : T2DPolyPolygon();
    device->SetClipArea(&shape, GetPolyFillMode() == WINDING ? T2DFill::Winding : T2DFill::EvenOdd);
    const AtScopeEnd unclip([&] { shape.counts.empty() ? void() : device->ReSetClipArea(); });
    SendArea(*area.colours, IsCoveredByOwner(object, outline) ? nullptr : area.coverage.get(), area.onDevice,
             area.onlyLines && earlier.empty() &&
                 (imageOption == ImageWhole || !(hasMarks || page->hasDirect)));
    if (GetDeviceDC()->Failed())
        OnError(RcError::DrawingFailed);
}

void CPrinterRC::SendArea(const CBitmap& colours, CBitmap* coverage, const CRect& onDevice, bool inBlocks) {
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
        const auto sendPart = [&](const CRect& pixels) {
            const auto across = [&](int x) { return int(int64_t(x) * onDevice.Width() / width); };
            const auto down   = [&](int y) { return int(int64_t(y) * onDevice.Height() / height); };
            sent.StretchToDevice(GetDeviceDC(), onDevice.left + across(pixels.left),
                                 onDevice.top + down(pixels.top), across(pixels.right) - across(pixels.left),
                                 down(pixels.bottom) - down(pixels.top), pixels.left, pixels.top,
                                 pixels.Width(), pixels.Height(), 0);
        };
        if (!coverage)
            sendPart(from);
        else if (inBlocks)
            ForEachBlock(*coverage, from, sendPart);
        else if (imageOption == ImageMask)
            send(&CBitmapMaskHelper::BuildMaskFromMask);
        else
            send(&CBitmapStripHelper::OutputMaskStrips);
    }
}

} // namespace TovixGDI
