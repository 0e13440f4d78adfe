/*
 * Draws bitmaps on device contexts. The PaintToDevice forms lead to StretchToDevice, the blending
 * forms to CDC::Stretch, and PrintStretchToDevice draws a DIB handed in by the caller instead of
 * the bitmap's own pixels.
 */
#include "platform/gdi/DeviceContext.h"
#include "src/bitmaps/Dib.h"

// CBitmap on device contexts

namespace TovixGDI {

void CBitmap::PaintToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY) const {
    StretchToDevice(dc, x, y, width, height, fromX, fromY, width, height, 0);
}

void CBitmap::PaintToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY, int fromWidth,
                            int fromHeight) const {
    StretchToDevice(dc, x, y, width, height, fromX, fromY, fromWidth, fromHeight, 0);
}

// Draws nothing, so a plain CBitmap painted through PaintToDevice leaves the device as it was.
void CBitmap::StretchToDevice(CDC*, int, int, int, int, int, int, int, int, DWORD) const {}

void CBitmap::StretchBlendToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY,
                                   int fromWidth, int fromHeight, BYTE opacity, bool ignoreAlpha) const {
    // Alpha is used only if the caller wants it, the bitmap counts as transparent and its layout
    // has an alpha channel. The opacity applies either way.
    if (dc && store)
        dc->Stretch(CRect(CPoint(x, y), CSize(width, height)), GetHBITMAP(),
                    CRect(CPoint(fromX, fromY), CSize(fromWidth, fromHeight)), SRCCOPY,
                    !ignoreAlpha && IsTransparent() && Describe(store->layout).alpha, opacity);
}

void CBitmap::BlendToDevice(CDC* dc, int x, int y, int width, int height, int fromX, int fromY, BYTE opacity,
                            bool ignoreAlpha) const {
    // The qualified name always calls the version above, even if a derived class has its own.
    // Equal sizes mean no scaling.
    CBitmap::StretchBlendToDevice(dc, x, y, width, height, fromX, fromY, width, height, opacity, ignoreAlpha);
}

void CBitmap::PrintStretchToDevice(CDC* dc, const BITMAPINFO* info, const BYTE* bits, int x, int y, int width,
                                   int height, int fromX, int fromY, int fromWidth, int fromHeight) const {
    // The temporary CDib lives only for this call, so the bits must stay valid just that long.
    if (CDib dib; info && dib.Attach(*info, const_cast<BYTE*>(bits))) // only read
        dib.StretchToDevice(dc, x, y, width, height, fromX, fromY, fromWidth, fromHeight, SRCCOPY);
}

} // namespace TovixGDI
