/*
 * Fills, clears, scrolls and copies rectangles of a bitmap's stored pixels, and reads or writes
 * single channels and the luminance. ClearBitmapBits clips the rectangle and picks the RGB or CMYK
 * form; these lay out one stored pixel for FillBytes to repeat, while colours whose channels are
 * not bytes go through ClearImage. Both forms of CopyBitsFrom check that the bitmaps fit together
 * and then let CopyStored move bytes without converting colours. The luminance is weighed in
 * hundredths by WeighPixel and rounded once, at the end.
 */
#include "platform/base/Verify.h"
#include "platform/common/Bands.h"
#include "platform/pixels/Area.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/MemoryBitmap.h"

#include <cstring>

// CBitmap: filling, moving and copying areas; channels

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

// Stored bytes, whatever colours they mean on either side
void CopyStored(const HBITMAP& to, const HBITMAP& from, const CRect& toRect, const CRect& fromRect) {
    // The views are local, so giving the source the target's layout and palette changes neither
    // bitmap. It only makes both sides look alike, which leaves CopyPixels no colours to convert.
    TovixPixels::View target = *to, source = *from;
    source.layout  = target.layout;
    source.palette = target.palette;
    Kernel::CopyPixels(target, source, &fromRect, &toRect);
}

// In hundredths of a level. Inks are added to the black and taken from white.
int WeighInks(int cyan, int magenta, int yellow, int black) {
    // The cap keeps the light from going negative: ink 200 with black 100 counts as 255 and leaves
    // 0.
    const auto light = [black](int ink) { return 255 - std::min(ink + black, 255); };
    // The weights add up to 100, so unprinted paper gives 25500, which is level 255.
    return 30 * light(cyan) + 59 * light(magenta) + 11 * light(yellow);
}

// Of a pixel whose channels have their high bytes that far apart
int WeighPixel(const BYTE* pixel, int step, CBitmap::Order order) {
    // The pointer must stand on the high byte of the first channel; step is the number of bytes in
    // a channel.
    const int first = pixel[0], second = pixel[step], third = pixel[2 * step];
    switch (order) {
    case Cmyk:
        return WeighInks(first, second, third, pixel[3]);
    case Kymc:
        return WeighInks(pixel[3], third, second, first);
    case Rgb:
        return 30 * first + 59 * second + 11 * third;
    default:
        return 11 * first + 59 * second + 30 * third;
    }
}

// To the nearest, halves to the even level
constexpr BYTE FromHundredths(int value) { return BYTE((value + 49 + (value / 100 & 1)) / 100); }

} // namespace

// The caller passes at least GetBytesPerPixel() bytes in stored order. Without a store the view
// stays empty and nothing is written.
void CBitmap::FillBytes(const CRect& rect, const BYTE* pixel) {
    const TovixPixels::View view = store ? *GetHBITMAP() : TovixPixels::View();
    const TovixPixels::Area area = CommonArea(view, view, &rect, &rect);
    if (area.IsEmpty())
        return;

    const size_t size = GetBytesPerPixel(), bytes = size * area.width;
    BYTE* const  first = view.Row(area.toY) + area.toX * size;
    // A pixel of equal bytes, such as white or any 8-bit value, needs no pattern, so each row is a
    // plain memset.
    if (std::count(pixel, pixel + size, *pixel) == ptrdiff_t(size)) {
        for (int y = 0; y < area.height; ++y)
            std::memset(first + y * view.pitch, *pixel, bytes);
        return;
    }
    std::memcpy(first, pixel, size);
    // The filled part doubles with each copy. Five pixels of 3 bytes make 15: the copies take 3, 6
    // and then only the 3 bytes left. No copy overlaps its own source, so memcpy is allowed.
    for (size_t done = size; done < bytes; done *= 2)
        std::memcpy(first + done, first, std::min(done, bytes - done));
    for (int y = 1; y < area.height; ++y)
        std::memcpy(first + y * view.pitch, first, bytes);
}

// A null rectangle means the whole clip rectangle. False when nothing of the rectangle lies inside
// it.
bool CBitmap::ClearBitmapBits(const CRect* rect, DWORD colour, bool transparent) {
    CRect area = GetClipRect();
    if (!area.IntersectRect(area, rect ? *rect : area))
        return false;
    return IsCMYK() ? ClearBitmapBitsCMYK(area, colour, transparent)
                    : ClearBitmapBitsRGB(area, colour, transparent);
}

bool CBitmap::ClearBitmapBitsRGB(const CRect& rect, DWORD colour, bool transparent) {
    // The lowest byte of the colour is the first byte stored. The fourth byte is alpha here, not
    // part of the colour.
    const BYTE pixel[] = {BYTE(colour), BYTE(colour >> 8), BYTE(colour >> 16), BYTE(transparent ? 0 : 255)};
    const int  depth   = GetBitsPerPixel();
    // Pixels of 40 bits need five bytes, one more than the array above holds, and take their
    // fourth from the colour's top byte.
    if (depth == 40)
        return ClearBitmapBitsCMYK(rect, colour, transparent);
    if (depth == 8 || depth == 24 || (depth == 32 && GetBitsPerChannel() == 8)) {
        FillBytes(rect, pixel);
        return true;
    }

    // Channels that are not bytes take the colour which those bytes would mean.
    const COLORREF meant = IsRGB() ? RGB(pixel[0], pixel[1], pixel[2]) : RGB(pixel[2], pixel[1], pixel[0]);
    if (!TC_VERIFY(store))
        return false;
    Kernel::ClearImage(*GetHBITMAP(), depth < 8 ? meant : meant | DWORD(pixel[3]) << 24, &rect);
    return true;
}

// At 32 bits FillBytes reads just the four inks, so transparent matters only at 40 bits, where the
// fifth byte is alpha.
bool CBitmap::ClearBitmapBitsCMYK(const CRect& rect, DWORD colour, bool transparent) {
    if (!TC_VERIFY(GetBitsPerPixel() == 32 || GetBitsPerPixel() == 40))
        return false;
    const BYTE pixel[] = {BYTE(colour), BYTE(colour >> 8), BYTE(colour >> 16), BYTE(colour >> 24),
                          BYTE(transparent ? 0 : 255)};
    FillBytes(rect, pixel);
    return true;
}

// Moves the picture within its own store. The strip it uncovers keeps its old pixels, so the
// caller has to repaint it. False if there is no shift, or if the shift leaves nothing of the
// picture inside.
bool CBitmap::ScrollBitmapBits(int dx, int dy) {
    if (!TC_VERIFY(store && (dx || dy)))
        return false;
    if (dx <= -Width() || dx >= Width() || dy <= -Height() || dy >= Height() ||
        !TC_VERIFY(GetBytesPerPixel()))
        return false;

    const TovixPixels::View view = *GetHBITMAP();
    const size_t            size = GetBytesPerPixel();
    const int               rows = view.height - std::abs(dy);
    for (int i = 0; i < rows; ++i) {
        // With height 10 and dy 2, the rows written are 9 down to 2, read from 7 down to 0. With
        // dy -2 they run from 0 up to 7, read from 2 to 9.
        const int y = dy >= 0 ? view.height - 1 - i : i; // so that no row is written before it was read
        // A purely sideways shift reads and writes the same row, hence memmove. With width 10 and
        // dx 3, seven pixels go from column 0 to column 3; with dx -3 they go from column 3 to
        // column 0.
        std::memmove(view.Row(y) + std::max(dx, 0) * size, view.Row(y - dy) + std::max(-dx, 0) * size,
                     (view.width - std::abs(dx)) * size);
    }
    return true;
}

// Depth and colour order must match, since the bytes are not converted. True also when the target
// rectangle misses the bitmap and nothing is copied.
bool CBitmap::CopyBitsFrom(const CBitmap* source, const CRect& to, const CRect& from) {
    if (!source || source == this || !store || source->GetBitsPerPixel() != GetBitsPerPixel() ||
        source->GetColourOrder() != GetColourOrder())
        return false;
    CRect inside;
    if (inside.IntersectRect(to, CRect(0, 0, Width(), Height())))
        CopyStored(GetHBITMAP(), source->GetHBITMAP(), inside, from);
    return true;
}

// Fills the whole bitmap, so the source rectangle must have exactly its size. Colour orders are
// not compared: the bytes arrive unchanged even if they mean other colours here.
bool CBitmap::CopyBitsFrom(const CBitmap* source, const CRect& from) {
    if (!source || source == this || !store || source->GetBitsPerPixel() != GetBitsPerPixel() ||
        from.Size() != Size() || from.Width() > source->Width() || from.Height() > source->Height())
        return false;
    CopyStored(GetHBITMAP(), source->GetHBITMAP(), CRect(0, 0, Width(), Height()), from);
    return true;
}

CPtr<CBitmap> CBitmap::CreateChannelInstance() const { return Kernel::MakePtr<CMemoryBitmap>(); }

// Channels count from 0 in stored order: 32 bits with byte channels give 4 / 1 = 4, so 0 to 3 are
// valid. The result is a grey bitmap of the same channel depth, or null for a wrong number or a
// failed copy.
CPtr<CBitmap> CBitmap::GetChannel(int channel) const {
    const int channels = GetBytesPerPixel() / GetBytesPerChannel();
    if (channel < 0 || channel >= channels)
        return nullptr;
    if (channels == 1)
        return Clone();
    const CPtr<CBitmap> result = CreateChannelInstance();
    const bool          made =
        result->CreateNoFill(Width(), Height(), GetBitsPerChannel(), Grey, Kernel::BitmapOrigin::Top);
    return made && Kernel::StripChannel(*result, *this, channel) ? result : nullptr;
}

// A null source or a channel out of range is ignored without notice.
void CBitmap::SetChannel(int channel, const Kernel::CBaseBitmap* source) {
    const int channels = GetBytesPerPixel() / GetBytesPerChannel();
    if (!source || channel < 0 || channel >= channels)
        return;
    if (channels == 1)
        BitBlt(0, 0, Width(), Height(), source, 0, 0);
    else
        Kernel::ReplaceChannel(*this, *source, channel);
}

CPtr<CMemoryBitmap> CBitmap::CreateLuminanceBitmap(bool invert) const {
    const bool grey   = GetColourOrder() == Grey || GetIteratorType() == TovixPixels::Layout::GreyA32;
    const auto result = Kernel::MakePtr<CMemoryBitmap>();
    if (!TC_VERIFY(grey || GetBytesPerPixel() >= 3) || !result->CreateNoFill(Width(), Height(), 8, Grey))
        return nullptr;
    // Grey pixels have no three colours to weigh, so they take the route of ConvertToGrayScale.
    if (grey) {
        result->ConvertToGrayScale(this, 0, 255, invert);
        return result;
    }

    const TovixPixels::View to = *result, from = *GetHBITMAP();
    const int               size = GetBytesPerPixel(), step = GetBytesPerChannel();
    const Order             order = GetColourOrder();
    // Exclusive-or with 255 is the same as 255 minus the level: 54 becomes 201.
    const BYTE              flip  = invert ? 255 : 0;
    // Each band writes only its own rows of the result and reads the source, so the bands need no
    // lock.
    ParallelRows(to.height, to.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            // Skips to the high byte of the first channel: with 16-bit channels step is 2 and the
            // bytes read are 1, 3 and 5.
            const BYTE* pixel = from.Row(y) + step - 1;
            for (BYTE& level : std::span(to.Row(y), to.width)) {
                // A weight of 150 hundredths gives level 2 and so does 250, as both halves go to
                // the even neighbour.
                level = FromHundredths(WeighPixel(pixel, step, order)) ^ flip;
                pixel += size;
            }
        }
    });
    return result;
}

} // namespace TovixGDI
