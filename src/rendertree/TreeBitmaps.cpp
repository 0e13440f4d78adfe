/*
 * Turns a recorded tree into finished bitmaps: the page with alpha, or one plate of a separation.
 * Both go through Render, which creates a target, sets the view from page units to its pixels,
 * replays the tree and ends the drawing. For a plate, the opaque page is then copied into a bitmap
 * of fixed layout, which the mode separates or processes.
 */
#include "src/rendertree/TreeBitmaps.h"

#include "platform/base/Verify.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/DrawMode.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/AbortFlag.h"
#include "src/rendertree/RenderTree.h"
#include "src/rendertree/TiledReplay.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// The view rectangle is taken before it is rounded, so that the pixels of the recording are met exactly.
T2DLtGeneral GetView(const RenderTree& tree, const CRect& area, const CRect& pixels) {
    if (area.Width() != 0)
        return {pixels, area};
    T2DLtGeneral view;
    view.Set(pixels, tree.GetInverseViewTransform().ApplyToDRect(tree.GetDeviceRect()));
    // Rounding may leave the computed view a hair off the recorded one. Taking the tree's own
    // makes the exact comparisons in the replay succeed, so that areas are neither converted nor
    // widened.
    return view.IsAlmostEqual(tree.GetViewTransform(), 1e-13) ? tree.GetViewTransform() : view;
}

Kernel::CPtr<CBitmap> Render(const RenderTree* tree, CSize size, const CRect& area, bool cmyk,
                             AbortFlag* flag, BitmapRenderBlendFormat::Type blend,
                             const CDrawMode* mode = nullptr) {
    BitmapRenderTarget target;
    // Only the width decides: a size of 0 by 50 also takes that of the device rectangle.
    if (!tree || target.Create(size.cx == 0 ? tree->GetDeviceRect().Size() : size,
                               cmyk ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                               blend) != BitmapRenderTarget::Success)
        return nullptr;

    const CRect pixels = target.GetDeviceClipRect();
    target.SetViewTransform(GetView(*tree, area, pixels));
    target.SetAllowSubsampled(blend == BitmapRenderBlendFormat::Alpha); // what is on paper lasts
    target.SetDrawMode(mode);
    DrawRenderTreeInArea(&target, pixels, tree, flag);

    CStringArray warnings; // of what has happened since the recording, whose own the tree has
    const bool   whole = target.EndDraw(warnings) == BitmapRenderTarget::Success;
    for (const CString& warning : warnings)
        if (!std::ranges::count(tree->GetOutputWarnings(), warning))
            TCTraceError(ToUtf8(warning));
    // Unless the drawing ended in success, the bitmap stays with the target and the caller gets
    // null.
    return whole ? target.Detach(nullptr) : nullptr;
}

} // namespace

Kernel::CPtr<CBitmap> GetRenderTreeBitmap(const RenderTree* tree, CSize size, CRect area, bool cmyk,
                                          AbortFlag* flag) {
    const auto bitmap = Render(tree, size, area, cmyk, flag, BitmapRenderBlendFormat::Alpha);
    // An aborted replay may leave a half-drawn page, which is dropped here, while a separation
    // keeps it.
    return flag && flag->IsAborting() ? nullptr : bitmap;
}

Kernel::CPtr<CBitmap> GetRenderTreeSeparation(const RenderTree* tree, CSize size, const CRect&,
                                              const CDrawMode* mode, AbortFlag* flag) {
    if (!mode)
        return nullptr;
    const bool light = mode->IsSpot(); // the plate of a spot colour is drawn in greys
    // The empty area makes GetView take the whole view rectangle of the tree.
    const auto page =
        Render(tree, size, {}, !light, flag, BitmapRenderBlendFormat::Opaque, mode->GetBlendingMode());
    if (!page)
        return nullptr;
    Kernel::CPtr<CBitmap> drawn = Kernel::MakePtr<CCMYKBitmap>();
    if (light)
        drawn = Kernel::MakePtr<CLtBitmap>();
    if (!drawn->CreateNoFill(page->Width(), page->Height(), light ? 24 : 32,
                             light ? Kernel::ColourOrder::Bgr : Kernel::ColourOrder::Cmyk,
                             Kernel::BitmapOrigin::Top) ||
        page->GetView().IsEmpty())
        return nullptr;
    if (!Kernel::CopyPixels(drawn->GetView(), page->GetView()))
        return nullptr;

    // A separated plate is inverted afterwards. A mode that cannot separate processes the finished
    // picture instead, but only if it has no blending mode, as that one has already been given to
    // the target as its draw mode.
    if (mode->CanSeparate(drawn.get())) {
        drawn = mode->Separate(drawn.get());
        if (!drawn || !Kernel::InvertPixels(drawn->GetView()))
            return nullptr;
    } else if (!mode->GetBlendingMode()) {
        mode->ProcessBlended(drawn.get(), nullptr);
    }
    const auto plate = Kernel::MakePtr<CLtBitmap>(true);
    return plate->CreateFromBaseBitmap(drawn.get()) ? plate : nullptr;
}

} // namespace TovixGDI
