/*
 * Reads pixels from a picture of whatever layout and delivers them as a span wants them: colour
 * words, inks with separate alpha, or single opacity bytes. The constructor decides whether the
 * stored pixels already suit the span, and may convert a small picture in advance. After that the
 * three readers branch on the same flag: ready pixels are copied or looked up, others are
 * converted as they are read. In the opacity format the levels go out through the alpha pointer,
 * and the colour pointer may be null.
 */
#include "src/fills/pictures/TilePicture.h"

#include "platform/pixels/ColourRows.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColOrder.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/SpanRows.h"
#include "src/fills/gradients/GradientTables.h"

#include <cstring>

namespace TovixGDI {

namespace {

using TovixPixels::Layout;

constexpr int inksWithAlpha = 5; // bytes a pixel

const DWORD* WordsOf(const TovixPixels::View& view, int y) {
    return reinterpret_cast<const DWORD*>(view.Row(y));
}

// The alpha that goes with inks
BYTE AlphaAt(const TovixPixels::View& view, int x, int y) {
    if (!view.HasTransparency())
        return 255;
    // Alpha lies either in a plane of its own or in the fifth byte, behind the four inks.
    return view.alpha ? view.AlphaRow(y)[x] : view.Row(y)[size_t(x) * inksWithAlpha + 4];
}

} // namespace

// The flag is worked out from the two members before it, so their order of declaration matters.
TilePicture::TilePicture(TovixPixels::View picture, SpanFormat spanFormat, int64_t pixelsWanted)
    : view(std::move(picture)), format(spanFormat), ready(IsReady()) {
    // A picture of 100 x 100 pixels is converted once at least 20000 pixels are wanted. If there
    // is no memory for the copy, the flag stays false and the readers go on converting.
    if (!ready && int64_t(view.width) * view.height <= pixelsWanted / 2)
        ConvertWhole();
}

bool TilePicture::IsReady() const {
    const int bits = TovixPixels::Describe(view.layout).bitsPerPixel;
    if (format == SpanFormat::Opacity)
        return bits == 8;
    if (format == SpanFormat::Cmyk)
        return bits == 32;
    // Colour words must hold their alpha themselves: a separate plane, or alpha that does not
    // count, means conversion.
    return view.layout == (format == SpanFormat::Bgra ? Layout::Bgr32 : Layout::Rgb32) && view.alphaCounts &&
           !view.alpha;
}

void TilePicture::ConvertWhole() {
    const auto copy = CreateSpanMap(format, {view.width, view.height}, view.HasTransparency());
    if (!copy)
        return;
    TovixPixels::View converted = copy->GetView();
    // ReadRun still takes its converting path here, because the flag is false and the view is the
    // old one. Both change after the last row.
    for (int y = 0; y < view.height; ++y) {
        if (format == SpanFormat::Opacity)
            ReadRun(0, y, view.width, nullptr, converted.Row(y));
        else
            ReadRun(0, y, view.width, reinterpret_cast<DWORD*>(converted.Row(y)),
                    converted.alpha ? converted.AlphaRow(y) : nullptr);
    }
    view             = std::move(converted);
    view.alphaCounts = true;
    ready            = true;
}

// From working colours to the span's: in place, or into levels
void TilePicture::Finish(DWORD* rgba, int count, BYTE* levels) const {
    if (format == SpanFormat::Opacity) {
        // Adding 50 before dividing by 100 rounds to the nearest level: a weighted sum of 12750
        // gives 128, not 127.
        std::transform(rgba, rgba + count, levels,
                       [](DWORD colour) { return BYTE((WeighRgb(colour) + 50) / 100); });
        return;
    }
    if (format == SpanFormat::Bgra)
        std::transform(rgba, rgba + count, rgba, [](DWORD colour) { return SwapKeepingAlpha(colour); });
}

void TilePicture::ReadRun(int x, int y, int count, DWORD* colours, BYTE* alpha) const {
    if (ready) {
        CopySpan(view, x, y, count, colours, alpha);
    } else if (format == SpanFormat::Cmyk) {
        for (int i = 0; i < count; ++i) {
            // Copies the four inks and steps over the fifth byte, which goes to the alpha buffer
            // if there is one.
            std::memcpy(colours + i, view.Row(y) + size_t(x + i) * inksWithAlpha, sizeof(DWORD));
            if (alpha)
                alpha[i] = AlphaAt(view, x + i, y);
        }
    } else {
        ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* levels, int left, int n) {
            DWORD        own[spanPiece];
            // Without a colour buffer the working colours need a place before they become levels.
            // The run comes in pieces, so the fixed buffer is enough.
            DWORD* const rgba = pieceColours ? pieceColours : own;
            TovixPixels::ReadAsSeen(view, left, y, n, rgba);
            Finish(rgba, n, levels);
        });
    }
}

void TilePicture::ReadInRow(const int32_t* xs, int y, int count, DWORD* colours, BYTE* alpha) const {
    // The quick lookup yields words alone, so a caller that wants alpha or opacity levels goes
    // through Gather.
    if (ready && !alpha)
        return GetSpanRows().lookUp(WordsOf(view, y), view.width, xs, count, colours);
    // Holds spanPiece entries, which is why a larger count must be split by the caller.
    int32_t ys[spanPiece];
    std::fill_n(ys, count, y);
    Gather(xs, ys, count, colours, alpha);
}

void TilePicture::Gather(const int32_t* xs, const int32_t* ys, int count, DWORD* colours, BYTE* alpha) const {
    // Inks are left out of this branch: even unconverted they can be fetched as words, five bytes
    // apart instead of four.
    if (!ready && format != SpanFormat::Cmyk) {
        DWORD        own[spanPiece];
        DWORD* const rgba = colours ? colours : own;
        TovixPixels::GatherAsSeen(view, xs, ys, count, rgba);
        return Finish(rgba, count, alpha);
    }
    const BYTE* const bits  = view.bits;
    const ptrdiff_t   pitch = view.pitch;
    if (format == SpanFormat::Opacity) {
        for (int i = 0; i < count; ++i)
            alpha[i] = bits[ys[i] * pitch + xs[i]];
        return;
    }
    const auto gatherWords = [&](ptrdiff_t bytesPerPixel) {
#pragma GCC unroll 4
        // Copying bytes allows for words at addresses that are no multiple of four, as happens
        // with five bytes a pixel.
        for (int i = 0; i < count; ++i)
            std::memcpy(colours + i, bits + ys[i] * pitch + xs[i] * bytesPerPixel, sizeof(DWORD));
    };
    if (ready)
        gatherWords(sizeof(DWORD));
    else
        gatherWords(inksWithAlpha);
    for (int i = 0; alpha && i < count; ++i)
        alpha[i] = AlphaAt(view, xs[i], ys[i]);
}

} // namespace TovixGDI
