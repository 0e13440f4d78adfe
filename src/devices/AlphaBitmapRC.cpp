/*
 * Keeps an 8-bit opacity plane in step with the colour bitmap: both are created, cleared and
 * scrolled together, and the device is given the plane's address so that drawing can reach it. For
 * a blend background the plane's contents are moved to a second bitmap and the area starts again
 * at zero; a pop blends the saved colours and opacities back in behind the new drawing. The base
 * class handles the colours in each of these steps, and the order of the calls around it matters.
 */
#include "src/devices/AlphaBitmapRC.h"

#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/Blend.h"

#include <cstring>

namespace TovixGDI {
namespace {

constexpr COLORREF white = 0xFFFFFF;

// Sets one byte per pixel to zero, so the plane must have 8 bits. The part is cut to the plane
// first: in a plane 100 wide, a part from 90 to 120 clears 10 bytes a row. Null means the whole
// plane.
void MakeTransparent(CBitmap& plane, const CRect* part) {
    const TovixPixels::View view = plane.GetView();
    const CRect             all(0, 0, view.width, view.height);
    const CRect             rect = part ? Intersection(*part, all) : all;
    for (int y = rect.top; y < rect.bottom; ++y)
        std::memset(view.Row(y) + rect.left, 0, rect.Width());
}

} // namespace

CAlphaBitmapRC::CAlphaBitmapRC(RC_ColourOrder order) : CBitmapRC(order) {}

CAlphaBitmapRC::CAlphaBitmapRC(CSize size, const CRect& logical, RC_ColourOrder order) : CBitmapRC(order) {
    Create(size, Depth32, logical);
}

CAlphaBitmapRC::CAlphaBitmapRC(CSize size, const CRect& logical, const CRenderContext* modes, int border)
    : CBitmapRC(modes ? modes->GetColourOrder() : RC_ColourOrder::Bgr) {
    Create(size, Depth32, logical, modes, border);
}

CAlphaBitmapRC::~CAlphaBitmapRC() { CAlphaBitmapRC::Destroy(); }

bool CAlphaBitmapRC::Create(CSize size, BIT_DEPTH depth) {
    // The bitmap has to exist first, because the plane takes its size and clip rectangle from it.
    return CBitmapRC::Create(size, depth) && CreateAlphaPlane();
}

void CAlphaBitmapRC::AttachBitmap(CBitmap* attached) {
    CBitmapRC::AttachBitmap(attached);
    if (attached)
        CreateAlphaPlane();
}

void CAlphaBitmapRC::Destroy() {
    // The device was given bare pointers to both planes, so they are released only after the base
    // has finished.
    CBitmapRC::Destroy();
    alpha           = nullptr;
    alphaBackground = nullptr;
}

bool CAlphaBitmapRC::CreateAlphaPlane() {
    const CSize size  = GetBitmap()->Size();
    const auto  plane = Kernel::MakePtr<CLtBitmap>();
    if (!plane->CreateNoFill(size.cx, size.cy, 8, Kernel::ColourOrder::Bgr, Kernel::BitmapOrigin::Top)) {
        OnError(RcError::NoBitmap);
        return false;
    }
    // CreateNoFill leaves the bytes undefined, and the picture has to start transparent.
    MakeTransparent(*plane, nullptr);
    plane->SetClipRect(GetBitmap()->GetClipRect());
    alpha = plane;
    GetBitmapDevice()->SetAlphaBitmap(alpha.get());
    GetBitmapDevice()->SetKeepsAlpha(false); // the plane does
    return true;
}

CDC* CAlphaBitmapRC::GetAlphaBitmapDC() { return alpha ? alpha->GetBitmapDC() : nullptr; }

bool CAlphaBitmapRC::SetBitmapAlpha() { return alpha && SetBitmapAlpha(alpha.get()); }

bool CAlphaBitmapRC::SetBitmapAlpha(CBitmap* opacities) {
    CBitmap* const colours = IsCMYK() ? static_cast<CBitmap*>(GetCMYKBitmap()) : GetLtBitmap();
    return colours && colours->SetAlpha(opacities);
}

void CAlphaBitmapRC::BlendToCol(const CColour& colour, const CGDIColourTransform* transform) {
    const auto colours = GetBitmap();
    if (!colours || !alpha)
        return;
    BlendToColour(*colours, *alpha, colour, transform);
    // The colour now shows through wherever the plane was not opaque, so the bitmap itself no
    // longer counts as transparent.
    colours->SetTransparent(false);
}

void CAlphaBitmapRC::BlendToWhite() {
    if (IsCMYK())
        BlendToCol(CCMYKColour(0));
    else
        BlendToCol(CRGBColour(white));
}

void CAlphaBitmapRC::Clear(const CRect* rect) {
    if (alpha)
        MakeTransparent(*alpha, rect);
    // The paper is 0 in CMYK, which is no ink, but white in RGB, where 0 would be black.
    if (const auto colours = GetBitmap())
        colours->Clear(IsCMYK() ? 0 : white, rect);
}

void CAlphaBitmapRC::Scroll(int dx, int dy) {
    if (dx == 0 && dy == 0)
        return;
    if (const auto colours = GetBitmap())
        colours->ScrollBitmapBits(dx, dy);
    // The same offset as for the colours, or opacities would belong to the wrong pixels.
    if (alpha)
        alpha->ScrollBitmapBits(dx, dy);
}

// ---- The blend background

void CAlphaBitmapRC::PushBlendBackground(const CRect& rect) {
    // The base goes first, since the background and its rectangle are read back from it in the
    // next step.
    CBitmapRC::PushBlendBackground(rect);
    TakeAlphaBackground();
}

void CAlphaBitmapRC::SetBlendBackground(const CRect& rect) {
    CBitmapRC::SetBlendBackground(rect);
    TakeAlphaBackground();
}

void CAlphaBitmapRC::UpdateBlendBackground() {
    CBitmapRC::UpdateBlendBackground();
    TakeAlphaBackground();
}

void CAlphaBitmapRC::TakeAlphaBackground() {
    if (!alpha || !GetBlendBackground()) {
        // Without a background the device must let go of the old one, but the bitmap is kept for
        // reuse.
        DropAlphaBackground(true);
        return;
    }
    const CRect& rect = GetBlendBackgroundRect();
    // A bitmap of the same size is used again, as the copy overwrites it whole.
    if (!alphaBackground || alphaBackground->Size() != rect.Size())
        alphaBackground = Kernel::MakePtr<CLtBitmap>(rect.Size(), 8);
    alphaBackground->CopyBitsFrom(alpha.get(), rect);
    // Only after the copy, which would otherwise save zeros.
    MakeTransparent(*alpha, &rect);
    GetBitmapDevice()->SetAlphaBitmapBackground(alphaBackground.get());
}

void CAlphaBitmapRC::DropAlphaBackground(bool keep) {
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->SetAlphaBitmapBackground(nullptr);
    if (!keep)
        alphaBackground = nullptr;
}

void CAlphaBitmapRC::BlendInverse(const CBitmap& colours, const CBitmap& opacities, CRect rect) {
    const auto front = GetBitmap();
    // The background is read from its own origin: a rectangle from (40, 30) to (140, 80) takes (0,
    // 0) to (100, 50) of it.
    if (front && alpha)
        Blend_FillAlpha_DstTransInv(*front, *alpha, rect, colours, opacities, CRect(CPoint(), rect.Size()));
}

void CAlphaBitmapRC::BlendBlendBackground() {
    if (GetBlendBackground() && alphaBackground)
        BlendInverse(*GetBlendBackground(), *alphaBackground, GetBlendBackgroundRect());
}

void CAlphaBitmapRC::PopBlendBackground(bool keep) {
    // Must come before the base pops, while the saved colours and their rectangle can still be
    // read.
    BlendBlendBackground();
    CBitmapRC::PopBlendBackground(keep);
    DropAlphaBackground(keep);
}

void CAlphaBitmapRC::ResetBlendBackground() {
    // Nothing is blended back here, so the saved opacities are dropped for good.
    CBitmapRC::ResetBlendBackground();
    DropAlphaBackground(false);
}

} // namespace TovixGDI
