/*
 * Fills rows of a target bitmap from a source picture that is scaled, turned or mirrored. The
 * constructor settles which key holds, what alpha palette entries get, and whether pixels are
 * taken singly, blended from four, averaged over a box or found in a resampled copy. Fill cuts a
 * rectangle into runs, Sample turns these into source positions with 32 fraction bits, and
 * SampleRun picks a path by the two layouts: bytes straight into the target, stored words, or
 * working colours. Sampling itself leaves the settled state unchanged.
 */
#include "src/pixelops/PictureSampler.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelStore.h"
#include "platform/raster/ResamplePart.h"
#include "platform/raster/Sampler.h"
#include "src/pixelops/ReducedCopies.h"

#include <cmath>
#include <cstring>

namespace TovixGDI {

using namespace TovixPixels;

namespace {

constexpr int64_t halfPixel   = int64_t(1) << 31;
constexpr double  longestStep = 1 << 20; // a run of them still fits 64 bits
constexpr int     largestBox  = 8;

// A copy at the placed size is made up to so many pixels, or as many as the source has.
constexpr double mostResampledPixels = 1 << 24;

// How sources of a layout are sampled
struct Habits {
    bool smooths; // where the picture is resized and has no key, which would colour the rim
    bool takesKeys;
    bool keyClears; // keyed pixels lose their colour too
};

Habits HabitsOf(Layout layout) {
    switch (layout) {
    case Layout::Pal1:
    case Layout::Pal4:
        return {false, true, true};
    case Layout::Pal8:
    case Layout::Rgb16:
    case Layout::Bgr16:
        return {false, true, false};
    case Layout::Grey8:
    case Layout::GreyA16:
        return {false, false, false};
    case Layout::Rgb24:
    case Layout::Bgr24:
        return {true, true, true};
    case Layout::Rgb32:
    case Layout::Bgr32:
        return {true, true, true};
    case Layout::Cmyk32:
    case Layout::Cmyk32A8:
        return {true, true, false};
    case Layout::Cmyka40:
        return {true, false, false};
    default:
        return {true, true, false};
    }
}

// Are its pixels all that there is to it, and nothing but channels?
bool IsPlain(const View& view) {
    const bool packed = view.layout == Layout::Rgb16 || view.layout == Layout::Bgr16;
    return !IsPalette(view.layout) && !packed && !view.alpha && view.transparentIndex < 0;
}

// With alpha beside them, in the same model
Layout GetPlainLayout(Layout layout) {
    const LayoutInfo& info = Describe(layout);
    const bool        deep = info.bitsPerChannel == 16;
    if (info.model == Model::Cmyk)
        return Layout::Cmyka40;
    if (info.model == Model::Grey)
        return deep ? Layout::GreyA32 : Layout::GreyA16;
    return deep ? Layout::Rgb64 : Layout::Rgb32;
}

// Can the row sampler read all there is to read?
bool SuitsRowSampler(const View& view) {
    // The row sampler is handed only the bytes of pixels, so alpha from a transparent index or a
    // separate plane would be lost; such views go through Gather.
    const bool hiddenAlpha = view.alphaCounts && (view.transparentIndex >= 0 || view.alpha);
    return GetSampleSize(view.layout) && !IsPalette(view.layout) && !hiddenAlpha;
}

// The row sampler, and white where smoothing meets nothing but transparent pixels
void SampleBytes(const View& source, int64_t u, int64_t v, int64_t du, int64_t dv, int count, bool smooth,
                 BYTE* out) {
    SampleRow(source, u, v, du, dv, count, smooth, out);
    if (!smooth || !source.HasTransparency() || Describe(source.layout).bitsPerPixel != 32)
        return;
    for (BYTE* pixel = out; pixel < out + 4 * count; pixel += 4) {
        Colour32 colour;
        std::memcpy(&colour, pixel, 4);
        colour = colour & alphaBits<Colour32> ? colour : ~alphaBits<Colour32>;
        std::memcpy(pixel, &colour, 4);
    }
}

void MakeOpaque(BYTE* pixels, int count) {
    for (BYTE* pixel = pixels; pixel < pixels + 4 * count; pixel += 4) {
        Colour32 colour;
        std::memcpy(&colour, pixel, 4);
        colour |= alphaBits<Colour32>;
        std::memcpy(pixel, &colour, 4);
    }
}

// The mean of four neighbours, colours weighted by alpha. Where all are transparent it is white.
template <class Colour>
Colour BlendFour(const std::array<Colour, 4>& near, uint32_t xFraction, uint32_t yFraction) {
    // The fractions run from 0 to just under 1. With 0.25 across and 0.5 down the shares are
    // 0.375, 0.125, 0.375 and 0.125, in the order left top, right top, left bottom, right bottom.
    const double fx = xFraction * 0x1p-32, fy = yFraction * 0x1p-32;
    const double shares[] = {(1 - fx) * (1 - fy), fx * (1 - fy), (1 - fx) * fy, fx * fy};

    double sums[4] = {};
    for (int i = 0; i < 4; ++i) {
        // Weighing by alpha keeps the colour of clear neighbours out: opaque red and clear blue in
        // equal shares give pure red with half alpha.
        const double weight = shares[i] * Channel(near[i], 3);
        for (int channel = 0; channel < 3; ++channel)
            sums[channel] += weight * Channel(near[i], channel);
        sums[3] += weight;
    }
    constexpr unsigned white = 255 << (sizeof(Colour) * 2 - 8);
    if (sums[3] == 0)
        return Pack<Colour>(white, white, white, 0);
    const auto mean = [&](int channel) { return unsigned(sums[channel] / sums[3] + 0.5); };
    return Pack<Colour>(mean(0), mean(1), mean(2), unsigned(sums[3] + 0.5));
}

// Grey pictures print on the black plate alone, whatever inks the mapper's table would mix for them.
void WriteAsBlackInk(const View& to, int x, int y, int count, const Colour32* greys) {
    uint64_t words[runLength];
    // Ink is the reverse of light: grey 255 gives no black, grey 0 gives 255 in the fourth byte.
    // Alpha goes into the fifth.
    for (int i = 0; i < count; ++i)
        words[i] = uint64_t(255 - Channel(greys[i], 0)) << 24 | uint64_t(Channel(greys[i], 3)) << 32;
    GetStoredRows(to.layout).write(to, x, y, count, words);
}

// Where inks have no alpha to say what is clear, it leaves the pixels as they were.
void KeepUnderHoles(const View& to, int x, int y, int count, uint64_t* words) {
    uint64_t old[runLength];
    GetStoredRows(to.layout).read(to, x, y, count, old);
    // The fifth byte of a word is its alpha. Where it is 0, the word just read from the target is
    // written back.
    for (int i = 0; i < count; ++i)
        words[i] = words[i] >> 32 ? words[i] : old[i];
}

} // namespace

// At most runLength target pixels of one row, as positions in the source with 32 fraction bits
struct PictureSampler::Run {
    int64_t u, v, du, dv;
    int     count;

    // The pixels in which the positions lie when moved by an offset, held inside the bitmap
    void Locate(const View& view, int64_t offset, int* xs, int* ys) const {
        // The shift rounds down, below 0 as well. With u at 2.75 and du at 0.5 the columns are 2,
        // 3 and 3; positions off the picture repeat its border pixels.
        for (int i = 0; i < count; ++i) {
            xs[i] = int(std::clamp<int64_t>((u + offset + i * du) >> 32, 0, view.width - 1));
            ys[i] = int(std::clamp<int64_t>((v + offset + i * dv) >> 32, 0, view.height - 1));
        }
    }
};

// Keys are settled first, since smoothing, the palette table and the choice of a filter depend on
// them. An empty source ends the work early, and Sample then draws nothing.
PictureSampler::PictureSampler(const View& picture, const SamplePlacement& where, const SampleOptions& wishes)
    : source(picture), placement(where), options(wishes) {
    const Habits habits = HabitsOf(source.layout);
    // A key index has a meaning only for a palette. Where both keys are given the index wins, so
    // at most one is left.
    if (!IsPalette(source.layout))
        options.keyIndex.reset();
    if (!habits.takesKeys || options.keyIndex)
        options.keyColour.reset();
    const bool keyed = options.keyColour || options.keyIndex;

    options.smooth = options.smooth && options.resized && (habits.smooths || options.levels) && !keyed;

    if (source.IsEmpty()) {
        source = {};
        return;
    }
    const bool plain = Describe(source.layout).bitsPerPixel == 24 && !source.HasTransparency();
    const bool apart = IsPalette(source.layout) || source.layout == Layout::Cmyk32A8 || source.alpha;
    if (IsPalette(source.layout))
        MakePaletteColours();
    const double step = placement.GetLongestStep();
    // The mean of a box lies on whole pixels of the source, which would give a turned picture stairs.
    const bool turned = placement.uPerRow != 0 || placement.vPerColumn != 0;
    const bool both   = options.smooth && turned && RoundHalfUp(step) > 1;
    const bool wide   = options.filter == FilterType::Lanczos3 || both;
    if (options.filter == FilterType::Nearest)
        return;
    // Filtering by wish excludes keys, palettes and separate alpha, but a step above 8 tries for a
    // copy with these too, as turned boxes end at 8 pixels. If no copy is made, smoothing or boxes
    // stand in for it.
    const bool filtered = wide && !keyed && !apart && (plain || options.resized);
    if ((filtered || step > largestBox) && ResampleToPlacedSize())
        return;
    options.smooth = options.smooth || filtered;
    AverageBoxes(step);
}

// The mean of the pixels that a step passes
void PictureSampler::AverageBoxes(double step) {
    // Where smoothing does not see to it, thin lines would get lost between the pixels that are taken.
    const double least = options.smooth ? 0 : std::ceil(step - 0.001);
    // Smoothed, a step of 1.3 rounds to 1 and four neighbours are blended; unsmoothed, it goes up
    // to 2. The 0.001 keeps a step of 2.0005 from asking for 3. From 2 on, the box replaces
    // smoothing.
    boxSize            = std::clamp(std::max(RoundHalfUp(step), ToInt(least)), 1, largestBox);
    if (boxSize > 1)
        options.smooth = false;
}

// The table gets an entry for each index that the depth can store, 16 for four bits, so Gather can
// look up without a check. Indices past the palette count as black. Entries are appended, so the
// table must start empty.
void PictureSampler::MakePaletteColours() {
    const auto palette   = source.UsablePalette();
    const bool keyClears = HabitsOf(source.layout).keyClears;
    const bool oneBit    = source.layout == Layout::Pal1;
    // In a one-bit picture a key from the options takes the place of the picture's own transparent
    // index; deeper ones use both.
    const bool ownCounts = source.alphaCounts && !(oneBit && (options.keyIndex || options.keyColour));
    for (int index = 0; index < 1 << Describe(source.layout).bitsPerPixel; ++index) {
        const Colour32 colour = index < int(palette.size()) ? ToColour(palette[index]) : 0;
        if (index == options.keyIndex || (options.keyColour && colour == (*options.keyColour & 0xFFFFFF)))
            paletteColours.push_back(keyClears ? 0 : colour);
        else if (ownCounts && index == source.transparentIndex)
            paletteColours.push_back(oneBit ? 0 : colour);
        else
            paletteColours.push_back(colour | alphaBits<Colour32>);
    }
}

// Keys, holes and planes become alpha, by which the filter weighs colours.
View PictureSampler::CopyAsPlain(const CRect& part) const {
    const HBITMAP copy = PixelStore::Make(part.Width(), part.Height(), GetPlainLayout(source.layout));
    if (!copy)
        return {};
    PictureSampler(source, {part.left + 0.5, part.top + 0.5},
                   {.keyColour = options.keyColour, .keyIndex = options.keyIndex})
        .Fill(*copy, {CPoint(), part.Size()});
    return *copy;
}

// The filter works once, on the whole picture; sampling then finds a pixel of the copy for each of the
// target. False: nothing has changed.
bool PictureSampler::ResampleToPlacedSize() {
    SamplePlacement& at          = placement;
    // A placement that crushes the picture to a line has determinant 0. The sizes are then
    // infinite or not a number, and the negated comparison below turns both away.
    const double     determinant = std::abs(at.uPerColumn * at.vPerRow - at.uPerRow * at.vPerColumn);
    // The sizes come from the inverse of the placement: for an upright one with steps of 2 the
    // determinant is 4, and 100 columns become 100 * 2 / 4 = 50.
    const double     width =
        std::max(std::round(source.width * std::hypot(at.vPerRow, at.vPerColumn) / determinant), 1.);
    const double height =
        std::max(std::round(source.height * std::hypot(at.uPerRow, at.uPerColumn) / determinant), 1.);
    if (!(width * height <= std::max(mostResampledPixels, double(source.width) * source.height)))
        return false;

    const bool  plain = IsPlain(source) && !options.keyColour;
    const CSize size{int(width), int(height)};
    const auto  make = [&] {
        const HBITMAP copy =
            PixelStore::Make(size.cx, size.cy, plain ? source.layout : GetPlainLayout(source.layout));
        const auto read = [&](const CRect& part) {
            return plain ? GetPart(source, part) : CopyAsPlain(part);
        };
        if (!copy || !ResamplePart(*copy, {}, size, {source.width, source.height}, read))
            return View();
        // This must be asked while source and keys are still the old ones: what they made clear is
        // now alpha in the copy, and has to count there.
        copy->alphaCounts = HasTransparency();
        return View(*copy);
    };
    // GetReducedCopy is told the source and the sizes but no key, so a copy that may depend on a
    // key is made directly.
    const View copy = plain ? GetReducedCopy(source, {size, {{}, size}}, make) : make();
    if (copy.IsEmpty())
        return false;

    const double xScale = width / source.width, yScale = height / source.height;
    // Positions are carried over to the copy: if 100 columns became 50, xScale is 0.5 and a step
    // of 2 becomes 1. All six values are computed from the old ones before any is replaced.
    at             = {at.u * xScale,          at.v * yScale,       at.uPerColumn * xScale,
                      at.vPerColumn * yScale, at.uPerRow * xScale, at.vPerRow * yScale};
    source         = copy;
    // Upright, a target pixel now meets about one pixel of the copy, and smoothing would only blur
    // it; turned, positions still fall between pixels.
    options.smooth = at.uPerRow != 0 || at.vPerColumn != 0;
    // The keys are alpha in the copy by now. The table must go as well, for while it is filled
    // Gather takes stored words for indices.
    options.keyColour.reset();
    options.keyIndex.reset();
    paletteColours.clear();
    return true;
}

bool PictureSampler::HasTransparency() const {
    return source.HasTransparency() || options.keyColour || options.keyIndex;
}

// ---- Stored words: indices into the same palette, and inks ----

void PictureSampler::SampleWords(const Run& run, uint64_t* words) const {
    if (boxSize > 1)
        return SampleInkBox(run, words);
    if (options.smooth) {
        View unweighted        = source; // each ink and alpha by itself
        unweighted.alphaCounts = false;
        BYTE bytes[runLength * 5];
        SampleRow(unweighted, run.u, run.v, run.du, run.dv, run.count, true, bytes);
        const View row{GetSampleSize(source.layout) == 5 ? Layout::Cmyka40 : Layout::Cmyk32, run.count, 1,
                       bytes};
        GetStoredRows(row.layout).read(row, 0, 0, run.count, words);
    } else {
        int xs[runLength], ys[runLength];
        run.Locate(source, 0, xs, ys);
        GetStoredRows(source.layout).gather(source, xs, ys, run.count, words);
    }
    if (!IsInk(source.layout))
        return;

    const bool opaque = !source.alphaCounts || !Describe(source.layout).alpha;
    // A word equal to the key loses all above its four inks, and so its alpha. Without a key the
    // comparison is false. Inks whose alpha does not count get 255, since KeepUnderHoles and the
    // conversion to colours read that byte.
    for (int i = 0; i < run.count; ++i)
        if (DWORD(words[i]) == options.keyColour)
            words[i] = DWORD(words[i]);
        else if (opaque)
            words[i] |= uint64_t(255) << 32;
}

// ---- Colours ----

template <class Colour>
void PictureSampler::Gather(const int* xs, const int* ys, int count, Colour* colours) const {
    if (paletteColours.empty())
        return GatherAsSeen(source, xs, ys, count, colours);
    uint64_t indices[runLength];
    GetStoredRows(source.layout).gather(source, xs, ys, count, indices);
    for (int i = 0; i < count; ++i)
        colours[i] = paletteColours[indices[i]];
}

// Palettes have the key in their alpha already.
template <class Colour>
bool PictureSampler::IsKey(Colour colour) const {
    if (!options.keyColour || IsPalette(source.layout))
        return false;
    // Packed layouts keep 5, 6 and 5 bits, so only those are compared: a key with 0x0F in red
    // matches 0x08 to 0x0F. Wide colours are narrowed to 8 bits first.
    const bool packed = source.layout == Layout::Rgb16 || source.layout == Layout::Bgr16;
    return (((sizeof(Colour) == 8 ? Narrow(colour) : Colour32(colour)) ^ *options.keyColour) &
            (packed ? 0xF8FCF8 : 0xFFFFFF)) == 0;
}

// The pixels over which one of the target lies, along one side of the picture
struct PictureSampler::Stretch {
    int first = 0, count = 0;

    // Reaches half a step to each side, cut at the borders. With the middle at 3 and a step of 2.5
    // it runs from 1.75 to 4.25, so first is 1, count is 4, and the shares are 64, 256, 256 and
    // 64.
    Stretch(int64_t middle, int64_t step, int length) {
        const int64_t end  = int64_t(length) << 32;
        const int     near = int(std::clamp<int64_t>(middle >> 32, 0, length - 1));
        from               = std::clamp<int64_t>(middle - step / 2, 0, end);
        to                 = std::clamp<int64_t>(middle + step / 2, 0, end);
        // Steps of up to one pixel, and stretches wholly outside, take the nearest pixel in full,
        // so count is at least 1.
        if (step <= int64_t(1) << 32 || to <= from) {
            from = int64_t(near) << 32;
            to   = from + (int64_t(1) << 32);
        }
        first = int(from >> 32);
        count = int((to - 1) >> 32) - first + 1;
    }

    // Past count it is 0, which lets ForBoxes visit a narrow stretch as often as the widest.
    unsigned GetShare(int i) const { // of 256
        const int64_t start = int64_t(first + i) << 32;
        return i >= count
                   ? 0
                   : unsigned((std::min(to, start + (int64_t(1) << 32)) - std::max(from, start)) >> 24);
    }

private:
    int64_t from, to;
};

// visit(xs, ys, shares) for each of the pixels that are averaged
template <class Visit>
void PictureSampler::ForBoxes(const Run& run, Visit visit) const {
    // A visit hands over one source pixel for every target pixel of the run, so that a whole run
    // can be gathered at once. Upright boxes are weighed by exact cover, up to 256 * 256 for a
    // pixel, and follow the steps of the placement, not boxSize. Turned ones are squares of
    // boxSize whole pixels.
    int      x[runLength], y[runLength];
    unsigned shares[runLength];
    if (placement.uPerRow == 0 && placement.vPerColumn == 0) {
        const auto           toStep = [](double perPixel) { return int64_t(std::abs(perPixel) * 0x1p32); };
        // Upright, v is the same all along a target row, so one stretch of rows serves the run.
        const Stretch        rows(run.v, toStep(placement.vPerRow), source.height);
        std::vector<Stretch> columns;
        int                  most = 0;
        columns.reserve(run.count);
        for (int i = 0; i < run.count; ++i) {
            columns.emplace_back(run.u + i * run.du, toStep(placement.uPerColumn), source.width);
            most = std::max(most, columns.back().count);
        }
        for (int down = 0; down < rows.count; ++down) {
            std::fill_n(y, run.count, rows.first + down);
            for (int across = 0; across < most; ++across) {
                for (int i = 0; i < run.count; ++i) {
                    // A column with fewer pixels than the widest repeats its last one with share
                    // 0, so the place read is valid and adds nothing.
                    x[i]      = columns[i].first + std::min(across, columns[i].count - 1);
                    shares[i] = columns[i].GetShare(across) * rows.GetShare(down);
                }
                visit(x, y, shares);
            }
        }
        return;
    }

    // A square around the nearest pixel, cut at the border
    int xs[runLength], ys[runLength];
    run.Locate(source, 0, xs, ys);
    for (int down = 0; down < boxSize; ++down)
        for (int across = 0; across < boxSize; ++across) {
            for (int i = 0; i < run.count; ++i) {
                // A box of 3 reaches from -1 to 1, one of 4 from -2 to 1. Places outside fall back
                // to the nearest pixel with share 0, so they can be read. The nearest itself is
                // inside, so the shares never add up to 0.
                x[i]              = xs[i] + across - boxSize / 2;
                y[i]              = ys[i] + down - boxSize / 2;
                const bool inside = x[i] >= 0 && x[i] < source.width && y[i] >= 0 && y[i] < source.height;
                x[i]              = inside ? x[i] : xs[i];
                y[i]              = inside ? y[i] : ys[i];
                shares[i]         = inside;
            }
            visit(x, y, shares);
        }
}

// Transparent pixels are left out, and their share is taken from alpha.
template <class Colour>
void PictureSampler::SampleBox(const Run& run, Colour* colours) const {
    uint64_t sums[4][runLength] = {}, area[runLength] = {};
    ForBoxes(run, [&](const int* xs, const int* ys, const unsigned* shares) {
        Colour near[runLength];
        Gather(xs, ys, run.count, near);
        for (int i = 0; i < run.count; ++i) {
            // A keyed pixel weighs nothing, but its share still goes into area and so lowers
            // alpha.
            const uint64_t weight = IsKey(near[i]) ? 0 : uint64_t(shares[i]) * Channel(near[i], 3);
            for (int channel = 0; channel < 3; ++channel)
                sums[channel][i] += weight * Channel(near[i], channel);
            sums[3][i] += weight;
            area[i] += shares[i];
        }
    });
    // Rounds half up in whole numbers: 510 over 4 gives 1024 / 8 = 128. The count must not be 0.
    const auto mean = [](uint64_t sum, uint64_t count) { return unsigned((2 * sum + count) / (2 * count)); };
    for (int i = 0; i < run.count; ++i) {
        const uint64_t     covered = sums[3][i];
        constexpr uint64_t full    = fullChannel<Colour>;
        // Colour is the mean over the alpha gathered, alpha the mean over the whole area. With
        // shares of 1, two opaque and two clear pixels cover 510 of 1020; the missing 127.5 rounds
        // up to 128, so alpha is 127. Where nothing is covered there is no mean to take, and the
        // key colour, or black, stands with alpha 0.
        colours[i]                 = covered == 0 ? Colour(options.keyColour.value_or(0) & 0xFFFFFF)
                                                  : Pack<Colour>(mean(sums[0][i], covered), mean(sums[1][i], covered),
                                                 mean(sums[2][i], covered),
                                                 unsigned(full) - mean(full * area[i] - covered, area[i]));
    }
}

void PictureSampler::SampleInkBox(const Run& run, uint64_t* inks) const {
    constexpr int channels                  = 5;
    uint64_t      sums[channels][runLength] = {}, counted[runLength] = {}, area[runLength] = {};
    const bool    opaque = !source.alphaCounts || !Describe(source.layout).alpha;
    ForBoxes(run, [&](const int* xs, const int* ys, const unsigned* shares) {
        uint64_t near[runLength];
        GetStoredRows(source.layout).gather(source, xs, ys, run.count, near);
        for (int i = 0; i < run.count; ++i) {
            // The key is compared with all four inks at once. Unlike in SampleBox, alpha does not
            // weigh the inks, so a half-clear pixel counts with its full share.
            const uint64_t weight = DWORD(near[i]) != options.keyColour ? shares[i] : 0;
            for (int channel = 0; channel < channels; ++channel)
                sums[channel][i] += weight * (channel == 4 && opaque ? 255 : BYTE(near[i] >> 8 * channel));
            counted[i] += weight;
            area[i] += shares[i];
        }
    });
    for (int i = 0; i < run.count; ++i) {
        inks[i] = 0;
        // Inks are divided by the shares that counted, alpha by the whole area. If two of four
        // opaque pixels are keyed, the inks are those of the other two and alpha is (2 * 510 + 4)
        // / 8 = 128. If all are keyed the word stays 0.
        for (int channel = 0; channel < channels; ++channel)
            if (const uint64_t count = channel == 4 ? area[i] : counted[i])
                inks[i] |= uint64_t((2 * sums[channel][i] + count) / (2 * count)) << 8 * channel;
    }
}

template <class Colour>
void PictureSampler::SampleColours(const Run& run, Colour* colours) const {
    if (boxSize > 1)
        return SampleBox(run, colours);
    if (SuitsRowSampler(source)) {
        BYTE bytes[runLength * 4];
        SampleBytes(source, run.u, run.v, run.du, run.dv, run.count, options.smooth, bytes);
        return ReadAsSeen(View{.layout      = source.layout,
                               .width       = run.count,
                               .height      = 1,
                               .bits        = bytes,
                               .alphaCounts = source.alphaCounts},
                          0, 0, run.count, colours);
    }

    int xs[2][runLength], ys[2][runLength];
    if (!options.smooth) {
        run.Locate(source, 0, xs[0], ys[0]);
        return Gather(xs[0], ys[0], run.count, colours);
    }
    // Half a pixel to each side finds the two pixels whose centres enclose the position: 5.75
    // gives 5 and 6 with a fraction of 0.25, so pixel 6 counts for a quarter. At the border both
    // are the same pixel.
    run.Locate(source, -halfPixel, xs[0], ys[0]);
    run.Locate(source, halfPixel, xs[1], ys[1]);
    Colour near[4][runLength];
    for (int corner = 0; corner < 4; ++corner)
        Gather(xs[corner % 2], ys[corner / 2], run.count, near[corner]);
    for (int i = 0; i < run.count; ++i)
        colours[i] = BlendFour<Colour>({near[0][i], near[1][i], near[2][i], near[3][i]},
                                       uint32_t(run.u - halfPixel + i * run.du),
                                       uint32_t(run.v - halfPixel + i * run.dv));
}

template <class Colour>
void PictureSampler::ApplyKey(Colour* colours, int count, bool targetHasAlpha) const {
    // Without alpha in the target a hole cannot be marked, so keyed pixels keep their colour here.
    // SampleBox has left the key out already.
    if (!options.keyColour || !targetHasAlpha || boxSize > 1)
        return;
    const Colour kept = HabitsOf(source.layout).keyClears ? 0 : ~alphaBits<Colour>;
    for (int i = 0; i < count; ++i)
        if (IsKey(colours[i]))
            colours[i] &= kept;
}

// The first branch that fits is taken. An ink source that cannot go straight into the target takes
// the word path, so SampleColours is called only for sources without inks.
void PictureSampler::SampleRun(const Run& run, const View& to, int toX, int toY) const {
    const bool sameForm = HaveSameStoredForm(to, source);
    // Bytes can go straight only where no pixel needs a look of its own: no box, no key, and
    // pixels that the row sampler can read in full.
    const bool direct   = to.layout == source.layout && SuitsRowSampler(source) && boxSize == 1 &&
                        !options.keyColour && (!IsInk(to.layout) || to.layout == Layout::Cmyk32);
    // The fourth byte of such a source does not count as alpha, or is not there, so the target's
    // is set to full afterwards.
    const bool opaque32 =
        (to.layout == Layout::Rgb32 || to.layout == Layout::Bgr32) && !source.HasTransparency();
    if (direct && (opaque32 || Describe(to.layout).alpha == source.HasTransparency())) {
        BYTE* const out = to.Row(toY) + RowBytes(to.layout, toX);
        SampleBytes(source, run.u, run.v, run.du, run.dv, run.count, options.smooth, out);
        if (opaque32)
            MakeOpaque(out, run.count);
    } else if (IsInk(source.layout) ||
               (IsPalette(source.layout) && sameForm && !options.smooth && boxSize == 1)) {
        uint64_t words[runLength];
        SampleWords(run, words);
        if (options.keyColour && IsInk(to.layout) && !Describe(to.layout).alpha)
            KeepUnderHoles(to, toX, toY, run.count, words);
        if (sameForm)
            return GetStoredRows(to.layout).write(to, toX, toY, run.count, words);
        BYTE       bytes[runLength * 5];
        Colour32   colours[runLength];
        // For a target of another form the words are wrapped as one Cmyka40 row, which also holds
        // their alpha, and turned into colours from there.
        const View inks{Layout::Cmyka40, run.count, 1, bytes};
        GetStoredRows(inks.layout).write(inks, 0, 0, run.count, words);
        ReadAsSeen(inks, 0, 0, run.count, colours);
        GetColourRows<Colour32>(to.layout).write(to, toX, toY, run.count, colours);
    } else if (IsInk(to.layout) && (source.layout == Layout::Grey8 || source.layout == Layout::GreyA16)) {
        Colour32 colours[runLength];
        SampleColours(run, colours);
        WriteAsBlackInk(to, toX, toY, run.count, colours);
    } else {
        WithWorkingColour(to, source, [&]<class Colour>(Colour) {
            Colour colours[runLength];
            SampleColours(run, colours);
            ApplyKey(colours, run.count, Describe(to.layout).alpha);
            // A clear entry of the table may have lost its colour. Where the target cannot show
            // holes, the colour that the source itself has at the nearest pixel takes its place.
            if (IsPalette(source.layout) && !Describe(to.layout).alpha && !options.levels) {
                int    xs[runLength], ys[runLength]; // what is clear shows its colour
                Colour entries[runLength];
                run.Locate(source, 0, xs, ys);
                GatherAsSeen(source, xs, ys, run.count, entries);
                for (int i = 0; i < run.count; ++i)
                    colours[i] = colours[i] & alphaBits<Colour> ? colours[i] : entries[i];
            }
            GetColourRows<Colour>(to.layout).write(to, toX, toY, run.count, colours);
        });
    }
}

// The caller must keep the run inside the target, since only empty views are caught here. The
// placement is applied to x and y, which may differ from toX and toY.
void PictureSampler::Sample(int x, int y, int count, const View& to, int toX, int toY) const {
    if (source.IsEmpty() || to.IsEmpty())
        return;
    const int64_t du = ToSamplePosition(std::clamp(placement.uPerColumn, -longestStep, longestStep));
    const int64_t dv = ToSamplePosition(std::clamp(placement.vPerColumn, -longestStep, longestStep));

    // Positions are stepped from fixed columns, so that it does not matter where a caller begins.
    for (int done = 0, length; done < count; done += length) {
        const int64_t column = int64_t(x) + done;
        // Rounds the column down to a multiple of runLength, which must be a power of two for
        // this. Were it 256, column 300 would get anchor 256 and offset 44, and column -1 anchor
        // -256 and offset 255. Products in doubles are taken at anchors alone, so calls that split
        // a row differently reach the same positions.
        const int64_t anchor = column & -int64_t(runLength), offset = column - anchor;
        length         = int(std::min<int64_t>(runLength - offset, count - done));
        const double u = placement.u + (placement.uPerColumn * double(anchor) + placement.uPerRow * y);
        const double v = placement.v + (placement.vPerColumn * double(anchor) + placement.vPerRow * y);
        SampleRun({ToSamplePosition(u) + offset * du, ToSamplePosition(v) + offset * dv, du, dv, length}, to,
                  toX + done, toY);
    }
}

// The rectangle is cut to the target. Positions count from the target's origin and not from the
// corner of rect, so a picture filled in several rectangles fits together.
void PictureSampler::Fill(const View& to, const CRect& rect) const {
    ForRuns(to, CommonArea(to, to, &rect, &rect), [&](const View& band, const Area& run) {
        Sample(run.toX, run.toY, run.width, band, run.toX, run.toY);
    });
}

} // namespace TovixGDI
