#include "src/screen/ScreenDrawing.h"

#include "platform/base/Host.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Plane.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/IDeviceRenderTarget.h"
#include "src/rendertree/TiledReplay.h"
#include "src/rendertree/TreeRenderTarget.h"
#include "src/screen/InvalidBatches.h"

#include <climits>

namespace TovixGDI {
namespace {

IRenderTarget* TargetOf(const ScreenDrawing::Context& context) {
    return context ? context->GetRenderTarget() : nullptr;
}

Kernel::CPtr<CBitmap> BitmapOf(const Kernel::CPtr<IBitmapRenderTarget>& target) {
    return target ? target->GetBitmap() : nullptr;
}

double AreaOf(const CRect& rect) {
    return (double(rect.right) - rect.left) * (double(rect.bottom) - rect.top);
}

// A target, which may be null, keeps to a batch for the length of a scope. What the host leaves pushed on a
// bitmap target ends with it, or it would spoil every later redraw.
class ClippedToBatch {
public:
    ClippedToBatch(IRenderTarget* target, const InvalidBatch& batch)
        : target(target), bitmapTarget(dynamic_cast<BitmapRenderTarget*>(target)),
          rects(batch.pixels.size()) {
        if (!target)
            return;
        if (bitmapTarget)
            nesting = bitmapTarget->GetNesting();
        CRect around;
        for (const CRect& rect : batch.pixels) {
            target->PushClipRect(rect);
            around.UnionRect(around, rect);
        }
        target->SetDeviceClipRect(around);
    }

    ~ClippedToBatch() {
        if (bitmapTarget)
            bitmapTarget->UnwindTo(nesting);
        else if (target)
            for (size_t i = 0; i < rects; ++i)
                target->PopClipRect();
    }

    ClippedToBatch(const ClippedToBatch&) = delete;

private:
    IRenderTarget*              target;
    BitmapRenderTarget*         bitmapTarget;
    size_t                      rects;
    BitmapRenderTarget::Nesting nesting{};
};

} // namespace

Kernel::CPtr<IBitmapRenderTarget> ScreenDrawing::GetBitmapTarget() const {
    return dynamic_cast<IBitmapRenderTarget*>(TargetOf(context));
}

Kernel::CPtr<IBitmapRenderTarget> ScreenDrawing::GetBackBufferBitmapTarget() const {
    return dynamic_cast<IBitmapRenderTarget*>(TargetOf(backContext));
}

bool ScreenDrawing::Create(const CRect& rect) {
    SetRect(rect);
    return true;
}

void ScreenDrawing::SetRect(const CRect& rect) {
    frame = rect;
    if (IRenderTarget* const target = TargetOf(context))
        target->SetDeviceClipRect(rect);
}

void ScreenDrawing::SetEraseColour(DWORD rgb, DWORD cmyk) {
    eraseColour = rgb;
    eraseInks   = cmyk;
}

void ScreenDrawing::SetAbort(bool abort) {
    for (RenderTargetContext* const each : {context.get(), backContext.get()})
        if (each)
            each->SetAbort(abort);
}

bool ScreenDrawing::IsAborting() const {
    return (context && context->IsAborting()) || (backContext && backContext->IsAborting());
}

void ScreenDrawing::AddInvalidAreaSmartMerge(const CRect& area) {
    for (CInvalidArea& stored : areas) {
        CRect both;
        both.UnionRect(area, stored.area);
        if (1.2 * (AreaOf(area) + AreaOf(stored.area)) >= AreaOf(both)) {
            stored.area = both;
            return;
        }
    }
    AddInvalidArea(area, false);
}

void ScreenDrawing::Erase(const CRect& pixels) {
    for (const auto& target : {GetBitmapTarget(), GetBackBufferBitmapTarget()}) {
        const auto bitmap = BitmapOf(target);
        if (!active || !bitmap)
            continue;
        bitmap->ClearBitmapBits(&pixels, bitmap->IsCMYK() ? eraseInks : eraseColour, true);
        if (bitmap->IsCMYK() && target->GetAlphaFormat() == BitmapRenderBlendFormat::Opaque)
            Kernel::SetAlpha(*bitmap, 255, &pixels); // as in a new one: files and other pages look at it
    }
}

void ScreenDrawing::Scroll(int dx, int dy) {
    if (!active || !GetBitmapTarget() || (dx == 0 && dy == 0))
        return;
    for (const auto& bitmap : {BitmapOf(GetBitmapTarget()), BitmapOf(GetBackBufferBitmapTarget())})
        if (bitmap)
            bitmap->ScrollBitmapBits(dx, dy);
}

void ScreenDrawing::Draw(RenderTargetDraw* host, bool eraseAreas, bool unlimited, bool useTree) {
    const Kernel::CPtr<IRenderTarget> target = TargetOf(context), back = TargetOf(backContext);
    if (!active || !host || !target)
        return;

    const T2DLtGeneral view     = target->GetViewTransform();
    const auto         toPixels = [&](const CRect& area, const CRect&) {
        const CRect pixels = view.ApplyToMaxRect(area);
        return frame.IsRectEmpty() ? pixels : Intersection(pixels, frame);
    };
    const bool  records    = useTree && (!unlimited || (Host().keyToggled && Host().keyToggled(VK_NUMLOCK)));
    auto* const backDevice = dynamic_cast<IDeviceRenderTarget*>(back.get());

    for (const InvalidBatch& batch : MakeBatches(areas, toPixels)) {
        if (CDC* const dc = backDevice ? backDevice->GetDevice() : nullptr) {
            const TovixDC::Region region = batch.GetRegion();
            dc->SelectClipRgn(&region);
        }
        // A recording that is given up has drawn into the back buffer, so each try starts afresh.
        const auto attempt = [&](auto draw) {
            target->SetWorldTransform({});
            const ClippedToBatch main(target.get(), batch), behind(back.get(), batch);
            if (eraseAreas)
                for (const CRect& rect : batch.pixels)
                    Erase(rect);
            return draw();
        };
        if (!records || !treesEnabled ||
            !attempt([&] { return DrawThroughTree(*host, batch, unlimited ? INT_MAX : recordingTimeLimit); }))
            attempt([&] { CallHost(*host, *context); });
    }
    if (autoClear)
        ClearInvalidAreas();
}

void ScreenDrawing::CallHost(RenderTargetDraw& host, RenderTargetContext& drawn) {
    if (TargetOf(backContext))
        host.DrawWithBackBuffer(&drawn, backContext.get());
    else
        host.Draw(&drawn);
}

// False: the batch must be drawn directly.
bool ScreenDrawing::DrawThroughTree(RenderTargetDraw& host, const InvalidBatch& batch, unsigned timeLimit) {
    IRenderTarget&                target = *TargetOf(context);
    const Kernel::CPtr<AbortFlag> flag   = context->GetAbortFlag();
    const T2DLtGeneral            view   = target.GetViewTransform();

    const auto recorder = Kernel::MakePtr<TreeRenderTarget>();
    recorder->SetMaximumAllowedDrawTime(timeLimit);
    recorder->SetAbortFlag(flag.get());
    recorder->BeginDraw();
    recorder->SetViewTransform(view);
    recorder->SetAttributesFrom(&target);
    {
        const Context recording = context->Clone();
        recording->SetRenderTarget(recorder);
        const ClippedToBatch clipped(recorder.get(), batch); // the host's clip rectangles add to these
        CallHost(host, *recording);
    }
    recorder->EndDraw();
    flag->ClearOverrun();

    if (recorder->DrawExceededMaximumAllowedTime()) {
        treesEnabled = false;
        TCTraceError(FormatA(
            "Drawing a page took longer than %u ms: its window records no more, and is slower", timeLimit));
    }
    if (!treesEnabled || recorder->HasLostGroups())
        return false;
    if (!IsAborting())
        DrawRenderTreeInArea(&target, Intersection(recorder->GetTotalBBox(), target.GetDeviceClipRect()),
                             recorder->GetTree(), flag.get());
    return true;
}

} // namespace TovixGDI
