#include "platform/pixels/BaseBitmap.h"

#include "platform/pixels/PixelServices.h"

#include <algorithm>
#include <climits>

namespace Kernel {

namespace {

int Saturate(int64_t value) { return int(std::clamp<int64_t>(value, INT_MIN, INT_MAX)); }

CRect RectAt(int x, int y, int width, int height) {
    return CRect(x, y, Saturate(int64_t(x) + width), Saturate(int64_t(y) + height));
}

BYTE* FirstStoredRow(const View& view) {
    return view.pitch < 0 && view.bits && view.height > 0 ? view.Row(view.height - 1) : view.bits;
}

BYTE* AddressOf(const View& view, CPoint point, int bitsPerPixel) {
    return view.bits ? view.Row(point.y) + int64_t(point.x) * bitsPerPixel / 8 : nullptr;
}

} // namespace

bool CBaseBitmap::CreateWithPalette(int, int, int, const RGBQUAD*, int, ColourOrder::Type,
                                    BitmapOrigin::Type) {
    return false;
}

TovixPixels::Layout CBaseBitmap::GetIteratorType() const {
    return TovixPixels::GetLayout(GetBitsPerPixel(), GetColourOrder());
}

RGBQUAD* CBaseBitmap::GetPalette() const { return nullptr; }
int      CBaseBitmap::GetPaletteSize() const { return 0; }
bool     CBaseBitmap::IsTransparent() const { return false; }
bool     CBaseBitmap::GetTransparencyColour(COLORREF&) const { return false; }
bool     CBaseBitmap::GetTransparencyIndex(int&) const { return false; }

CRect CBaseBitmap::GetClipRect() const { return clipRect.value_or(CRect(0, 0, Width(), Height())); }
void  CBaseBitmap::SetClipRect(const CRect& rect) { clipRect = rect; }

void CBaseBitmap::Clear(COLORREF colour, const CRect* rect) { ClearImage(*this, colour, rect); }

bool CBaseBitmap::BitBlt(int x, int y, int width, int height, const CBaseBitmap* from, int fromX, int fromY) {
    const CRect fromRect = RectAt(fromX, fromY, width, height);
    const CRect toRect   = RectAt(x, y, width, height);
    return from && CopyPixels(*this, *from, &fromRect, &toRect);
}

CSize CBaseBitmap::Size() const { return CSize(Width(), Height()); }

int CBaseBitmap::GetNumChannels() const {
    const TovixPixels::Layout layout = GetIteratorType();
    if (layout == TovixPixels::Layout::Rgb16 || layout == TovixPixels::Layout::Bgr16)
        return 3;
    return std::max(1, GetBitsPerPixel() / GetBitsPerChannel());
}

int CBaseBitmap::GetBitsPerChannel() const { return Describe(GetIteratorType()).bitsPerChannel; }
int CBaseBitmap::GetBytesPerChannel() const { return GetBitsPerChannel() / 8; }
int CBaseBitmap::GetBytesPerPixel() const { return GetBitsPerPixel() / 8; }

int CBaseBitmap::GetBytesPerScanline() const {
    return Saturate((int64_t(Width()) * GetBitsPerPixel() + 7) / 8 + GetScanlinePadding());
}

int CBaseBitmap::GetTotalBytes() const { return Saturate(int64_t(GetBytesPerScanline()) * Height()); }
int CBaseBitmap::GetRowByteInc() const { return int(GetView().pitch); }

BYTE*       CBaseBitmap::GetBits() { return FirstStoredRow(GetView()); }
const BYTE* CBaseBitmap::GetBits() const { return FirstStoredRow(GetView()); }
BYTE*       CBaseBitmap::GetBits(CPoint point) { return AddressOf(GetView(), point, GetBitsPerPixel()); }
const BYTE* CBaseBitmap::GetBits(CPoint point) const {
    return AddressOf(GetView(), point, GetBitsPerPixel());
}

CRect CBaseBitmap::GetThumbnailRect(CSize box) const {
    const int64_t width = Width(), height = Height();
    if (width <= 0 || height <= 0 || box.cx <= 0 || box.cy <= 0)
        return {};
    CSize fitted = box;
    if (width * box.cy > height * box.cx)
        fitted.cy = int(std::max<int64_t>(1, (height * box.cx + width / 2) / width));
    else
        fitted.cx = int(std::max<int64_t>(1, (width * box.cy + height / 2) / height));
    return RectAt((box.cx - fitted.cx) / 2, (box.cy - fitted.cy) / 2, fitted.cx, fitted.cy);
}

int64_t CBaseBitmap::GetBytesNeeded(int width, int height, int bitsPerPixel, int rowAlignment) {
    if (width < 0 || height < 0 || bitsPerPixel < 0)
        return INT64_MAX;
    const int64_t unit = std::max(rowAlignment, 1);
    const int64_t row  = ((int64_t(width) * bitsPerPixel + 7) / 8 + unit - 1) / unit * unit;
    int64_t       bytes;
    return __builtin_mul_overflow(row, height, &bytes) ? INT64_MAX : bytes;
}

SupportedFormat::Type GetImageType(const CBaseBitmap& bitmap) { return GetFormat(bitmap.GetIteratorType()); }

} // namespace Kernel
