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

namespace TovixGDI {
namespace {

// The view rectangle is taken before it is rounded, so that the pixels of the recording are met exactly.
T2DLtGeneral GetView(const RenderTree& tree, const CRect& area, const CRect& pixels) {
    if (area.Width() != 0)
        return {pixels, area};
    T2DLtGeneral view;
    view.Set(pixels, tree.GetInverseViewTransform().ApplyToDRect(tree.GetDeviceRect()));
    return view.IsAlmostEqual(tree.GetViewTransform(), 1e-13) ? tree.GetViewTransform() : view;
}

Kernel::CPtr<CBitmap> Render(const RenderTree* tree, CSize size, const CRect& area, bool cmyk,
                             AbortFlag* flag, bool lasts) {
    BitmapRenderTarget target;
    if (!tree || target.Create(size.cx == 0 ? tree->GetDeviceRect().Size() : size,
                               cmyk ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                               BitmapRenderBlendFormat::Alpha) != BitmapRenderTarget::Success)
        return nullptr;

    const CRect pixels = target.GetDeviceClipRect();
    target.SetViewTransform(GetView(*tree, area, pixels));
    target.SetAllowSubsampled(!lasts);
    DrawRenderTreeInArea(&target, pixels, tree, flag);

    CStringArray warnings; // of what has happened since the recording, whose own the tree has
    const bool   whole = target.EndDraw(warnings) == BitmapRenderTarget::Success;
    for (const CString& warning : warnings)
        TCTraceError(ToUtf8(warning));
    return whole ? target.Detach(nullptr) : nullptr;
}

} // namespace

Kernel::CPtr<CBitmap> GetRenderTreeBitmap(const RenderTree* tree, CSize size, CRect area, bool cmyk,
                                          AbortFlag* flag) {
    const auto bitmap = Render(tree, size, area, cmyk, flag, false);
    return flag && flag->IsAborting() ? nullptr : bitmap;
}

Kernel::CPtr<CBitmap> GetRenderTreeSeparation(const RenderTree* tree, CSize size, const CRect&,
                                              const CDrawMode* mode, AbortFlag* flag) {
    const auto page = mode ? Render(tree, size, {}, true, flag, true) : nullptr;
    if (!page)
        return nullptr;
    Kernel::CPtr<CBitmap> inks = Kernel::MakePtr<CCMYKBitmap>();
    if (!inks->CreateNoFill(page->Width(), page->Height(), 32, Kernel::ColourOrder::Cmyk,
                            Kernel::BitmapOrigin::Top) ||
        !Kernel::BlendMatteWithAlpha(page->GetView(), 0) ||
        !Kernel::CopyPixels(inks->GetView(), page->GetView()))
        return nullptr;

    if (mode->CanSeparate(inks.get())) {
        inks = mode->Separate(inks.get());
        if (!inks || !Kernel::InvertPixels(inks->GetView()))
            return nullptr;
    } else {
        mode->ProcessBlended(inks.get(), nullptr);
    }
    const auto plate = Kernel::MakePtr<CLtBitmap>(true);
    return plate->CreateFromBaseBitmap(inks.get()) ? plate : nullptr;
}

} // namespace TovixGDI
