/*
 * Brings frames to a common depth, palette and key colour. Reduce chooses one palette from all
 * frames, then treats the frames in parallel: each is copied to 32 bits with alpha, turned into
 * indices or 24 bits, and last painted with the key where its alpha calls for it. The palette
 * travels without the key's entry; ToIndices adds that entry and ReduceFrame computes its index,
 * so the two must agree on its place. Failed allocations travel as std::bad_alloc up to Reduce,
 * which returns false.
 */
#include "src/oldfilters/Reduction.h"

#include "platform/codecs/Conversion.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Palettes.h"
#include "src/filters/Matte.h"
#include "src/pixelops/PaletteBuild.h"

#include <bit>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

View NewLike(const View& model, Layout layout, std::span<const RGBQUAD> palette = {}) {
    View shape{layout, model.width, model.height};
    shape.palette = palette;
    View view     = TovixIMG::NewPixels(shape);
    // Throwing here spares the callers a test of every new view.
    if (view.IsEmpty())
        throw std::bad_alloc();
    // Cuts the palette to the entries that were asked for, since its size is later read as the
    // number of colours.
    view.palette = view.palette.first(palette.size());
    return view;
}

// Its colours on the matte, with its transparency as alpha
View Prepare(const LeadBitmap& frame, const Reduction& plan) {
    const View colours = NewLike(frame.view, Layout::Bgr32);
    TovixIMG::CopyAsSeen(colours, frame);
    // The alpha has to survive the blending, because ReduceFrame takes the key's mask from it.
    if (plan.matte && frame.HasTransparency())
        BlendOntoMatte(colours, *plan.matte);
    return colours;
}

// Returns the palette without the key's entry: for a count of 16 with a key it holds at most 15
// colours, and ToIndices adds the sixteenth.
std::vector<RGBQUAD> ChoosePalette(std::span<const LeadBitmap> frames, const Reduction& plan, int count) {
    const bool           keyed   = plan.key != Reduction::NoKey;
    std::vector<RGBQUAD> palette = plan.palette;
    if (!palette.empty()) {
        // A given palette of one entry is padded to two with black, and one that is too long loses
        // its tail.
        palette.resize(std::clamp<size_t>(palette.size(), 2, count));
        if (keyed) {
            SpareEntry spare(palette);
            for (const LeadBitmap& frame : frames)
                spare.Add(Prepare(frame, plan));
            // Gives up one entry to make room for the key, so that the total stays within count.
            palette.erase(palette.begin() +
                          spare.Find(plan.key == Reduction::FirstEntry ? 0 : palette.size() - 1));
        }
        return palette;
    }
    palette.resize(count - keyed);
    // A single quantizer sees all frames, so that the one palette suits them together.
    Kernel::CQuantizer quantizer(unsigned(palette.size()), 8);
    for (const LeadBitmap& frame : frames)
        ScanStored(Prepare(frame, plan), [&](auto words) {
            for (const uint64_t word : words)
                if (!keyed || word >> 24)
                    quantizer.AddColour(RGB(BYTE(word >> 16), BYTE(word >> 8), BYTE(word)), 1);
            return true;
        });
    quantizer.SetColourTable(palette.data());
    return palette;
}

// No opaque pixel may get the key's entry, so that joins the palette afterwards.
View ToIndices(const View& colours, std::vector<RGBQUAD> palette, const Reduction& plan) {
    const bool   keyFirst = plan.key == Reduction::FirstEntry;
    // Taken before the key joins, so it counts only the colours that pixels may get.
    const size_t shown    = palette.size();
    if (plan.key != Reduction::NoKey)
        palette.insert(keyFirst ? palette.begin() : palette.end(), ToQuad(leadKeyColour));

    // The fewest bits that hold the highest index: 16 entries give bit_width(15) = 4 and Pal4, 17
    // give bit_width(16) = 5 and Pal8, if the plan allows that many.
    const int  bits    = std::min<int>(plan.bitsPerPixel, std::bit_width(palette.size() - 1));
    const View indices = NewLike(colours,
                                 bits <= 1   ? Layout::Pal1
                                 : bits <= 4 ? Layout::Pal4
                                             : Layout::Pal8,
                                 palette);
    // Shares the pixels of indices but sees the palette without the key, so dithering cannot
    // choose the key's entry.
    View       visible = indices;
    visible.palette    = indices.palette.subspan(keyFirst, shown);
    if (!DitherPixels(visible, colours, plan.dither, plan.key != Reduction::NoKey))
        DitherPixels(visible, colours, DitherMode::None);
    // With the key in front, index 0 of visible is entry 1 of the full palette, so every index
    // moves up by one. The highest becomes shown, which is the last entry.
    if (keyFirst)
        ChangeStored(indices, nullptr, [](uint64_t index) { return index + 1; });
    return indices;
}

// Greys to black and white through a Bayer matrix of 8 x 8. The library's ordered dither only moves the two
// lowest bits.
void Screen(Colour32* greys, int count, int left, int y) {
    for (int i = 0; i < count; ++i) {
        // Interleaves the low three bits of both coordinates into a rank from 0 to 63, the lowest
        // bits weighing most. At column 1 of row 0 the rank is 32 and the threshold 129.
        // Thresholds run from 1 to 253, so that 0 stays black and 255 white everywhere.
        unsigned rank = 0;
        for (int bit = 0; bit < 3; ++bit)
            rank = rank << 2 | (((left + i) ^ y) >> bit & 1) << 1 | (y >> bit & 1);
        greys[i] = Channel(greys[i], 0) > 4 * rank + 1 ? RGB(255, 255, 255) : 0;
    }
}

LeadBitmap ReduceFrame(const LeadBitmap& frame, const std::vector<RGBQUAD>& palette, const Reduction& plan) {
    const View colours = Prepare(frame, plan);
    LeadBitmap result  = frame;
    // The old key belongs to the old pixels; PaintKey sets a new one if the plan wants it.
    result.keyColour.reset();
    result.view = colours;
    // At this depth the alpha itself carries the transparency, so neither palette nor key is
    // needed.
    if (plan.bitsPerPixel >= 32)
        return result;

    // Reduce fills the palette only up to 8 bits, so an empty one stands for 24-bit output.
    if (palette.empty())
        Kernel::CopyPixels(result.view = NewLike(colours, Layout::Bgr24), colours);
    else
        result.view = ToIndices(colours, palette, plan);

    if (plan.key != Reduction::NoKey) {
        // Taken from colours, since the reduced view may no longer hold alpha.
        const View alpha = NewLike(colours, Layout::Grey8);
        Kernel::StripAlpha(alpha, colours);
        if (plan.matte &&
            plan.transparencyDither == DitherMode::None) // soft edges and shadows show whole on it
            ChangeStored(alpha, nullptr, [](uint64_t level) { return level ? 255 : 0; });
        // This palette still lacks the key, as ToIndices worked on a copy, so its size is the
        // index of an entry added at the end.
        const int index = plan.key == Reduction::FirstEntry ? 0 : int(palette.size());
        // Mask and picture have the same size here, so false means that no mask could be made.
        if (!PaintKey(result, MaskFromAlpha(alpha, plan.transparencyDither),
                      palette.empty() ? leadKeyColour : PALETTEINDEX(index)))
            throw std::bad_alloc();
    }
    return result;
}

} // namespace

std::vector<RGBQUAD> GetFixedPalette(int bitsPerPixel) {
    if (bitsPerPixel > 4)
        return {GetStandardPalette().begin(), GetStandardPalette().end()};
    // Depths of 2 and 3 bits also get black and white only.
    if (bitsPerPixel < 4)
        return {{0, 0, 0}, {255, 255, 255}};
    // RGBQUAD names blue first, so the first entry is a dark red.
    return {{0, 0, 128},     {0, 128, 0},     {0, 128, 128}, {128, 0, 0},    {128, 0, 128}, {128, 128, 0},
            {192, 192, 192}, {128, 128, 128}, {0, 0, 255},   {0, 255, 0},    {0, 255, 255}, {255, 0, 0},
            {255, 0, 255},   {255, 255, 0},   {0, 0, 0},     {255, 255, 255}};
}

bool Reduce(std::span<LeadBitmap> frames, const Reduction& plan) try {
    if (plan.bitsPerPixel < 1 ||
        std::ranges::any_of(frames, [](const LeadBitmap& frame) { return frame.view.IsEmpty(); }))
        return false;
    std::vector<RGBQUAD> palette;
    // The limit follows the depth: 256 colours at 4 bits become 16, and 1 bit gives exactly 2.
    if (plan.bitsPerPixel <= 8)
        palette = ChoosePalette(frames, plan, std::clamp(plan.colours, 2, 1 << plan.bitsPerPixel));

    // Results are gathered apart from the frames and moved over at the end, so a failure leaves
    // the frames as they were. Each parallel step writes only its own element.
    LeadBitmapList reduced(frames.size());
    ParallelFor(int(frames.size()), [&](int i) { reduced[i] = ReduceFrame(frames[i], palette, plan); });
    std::ranges::move(reduced, frames.begin());
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

void BlendOntoMatte(const View& view, COLORREF matte) {
    if ((view.layout != Layout::Bgr32 && view.layout != Layout::Rgb32) || !view.alphaCounts)
        return;
    ColourPass<Colour32>(view, view, [&](Colour32* colours, int count, int, int) {
        // Only the colour channels come from the mixture; the alpha bits are put back from the old
        // pixel.
        for (Colour32& colour : std::span(colours, count))
            colour = (MixWithMatte(colour, matte) & ~alphaBits<Colour32>) | (colour & alphaBits<Colour32>);
    });
}

View MaskFromAlpha(const View& alpha, DitherMode dither) {
    // White is entry 0, so opaque pixels, whose alpha is light, give 0 and transparent ones give
    // 1.
    static constexpr RGBQUAD whiteFirst[] = {{255, 255, 255}, {0, 0, 0}};
    View                     shape{Layout::Pal1, alpha.width, alpha.height};
    shape.palette   = whiteFirst;
    const View mask = TovixIMG::NewPixels(shape);
    const bool made =
        dither == DitherMode::Ordered
            ? ColourPass<Colour32>(mask, alpha, Screen)
            : DitherPixels(mask, alpha, dither == DitherMode::FloydSteinberg ? dither : DitherMode::None);
    return made ? mask : View();
}

bool PaintKey(LeadBitmap& bitmap, const View& mask, COLORREF key) {
    View& view = bitmap.view;
    if (view.IsEmpty() || mask.IsEmpty() || mask.width != view.width || mask.height != view.height)
        return false;
    // Converts the key once into the form in which this layout stores pixels; for a palette that
    // is an index.
    const uint64_t stored = GetStoredForm(view, key);
    StoredPass(view, mask,
               [&](uint64_t pixel, uint64_t transparent) { return transparent ? stored : pixel; });
    view.alphaCounts = true;
    // The transparency is recorded as the layout allows: by index for palettes and greys, by
    // colour where there is no alpha channel.
    if (IsPalette(view.layout) || view.layout == Layout::Grey8)
        view.transparentIndex = int(stored);
    else if (!Describe(view.layout).alpha)
        bitmap.keyColour = key;
    return true;
}

} // namespace TovixGDI
