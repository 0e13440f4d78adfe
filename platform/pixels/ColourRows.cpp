#include "platform/pixels/ColourRows.h"

#include "platform/pixels/CMYKMapper.h"
#include "platform/pixels/PaletteFinder.h"
#include "platform/pixels/Shuffle.h"

#include <bit>
#include <cstring>
#include <optional>
#include <utility>

static_assert(std::endian::native == std::endian::little, "pixels are read as little-endian words");

namespace TovixPixels {

namespace {

constexpr size_t layoutCount = std::size(layoutInfos);

bool IsInside(const View& view, int x, int y) {
    return unsigned(x) < unsigned(view.width) && unsigned(y) < unsigned(view.height);
}

// ---- Stored words ----

template <Layout layout>
struct Words {
    static constexpr int  bits  = Describe(layout).bitsPerPixel;
    static constexpr int  size  = bits / 8;
    static constexpr bool plane = layout == Layout::Cmyk32A8;

    // Below 8 bits the first pixel of a byte lies in its highest bits.
    static constexpr unsigned perByte   = bits < 8 ? 8 / bits : 1;
    static constexpr unsigned indexMask = 0xFF >> (8 - 8 / perByte);

    static int ShiftOf(unsigned x) { return 8 - int(x % perByte + 1) * bits; }

    static uint64_t Get(const BYTE* row, unsigned x) {
        if constexpr (bits < 8) {
            return row[x / perByte] >> ShiftOf(x) & indexMask;
        } else {
            constexpr int head = std::bit_floor(unsigned(size)); // in two loads, which stay in registers
            uint64_t      low = 0, high = 0;
            std::memcpy(&low, row + size_t(x) * size, head);
            std::memcpy(&high, row + size_t(x) * size + head, size - head);
            return low | high << head * 8 % 64;
        }
    }

    static void Put(BYTE* row, unsigned x, uint64_t word) {
        if constexpr (bits < 8) {
            BYTE& byte = row[x / perByte];
            byte       = BYTE((byte & ~(indexMask << ShiftOf(x))) | (word & indexMask) << ShiftOf(x));
        } else {
            std::memcpy(row + size_t(x) * size, &word, size);
        }
    }

    static void Read(const View& view, int x, int y, int count, uint64_t* words) {
        const BYTE* row = view.Row(y);
        for (int i = 0; i < count; ++i)
            words[i] = Get(row, x + i);
        if (plane && view.alpha)
            for (int i = 0; i < count; ++i)
                words[i] |= uint64_t(view.AlphaRow(y)[x + i]) << 32;
    }

    static void Write(const View& view, int x, int y, int count, const uint64_t* words) {
        BYTE* row = view.Row(y);
        for (int i = 0; i < count; ++i)
            Put(row, x + i, words[i]);
        if (plane && view.alpha)
            for (int i = 0; i < count; ++i)
                view.AlphaRow(y)[x + i] = BYTE(words[i] >> 32);
    }

    static void Gather(const View& view, const int* xs, const int* ys, int count, uint64_t* words) {
        for (int i = 0; i < count; ++i) {
            words[i] = 0;
            if (!IsInside(view, xs[i], ys[i]))
                continue;
            words[i] = Get(view.Row(ys[i]), xs[i]);
            if (plane && view.alpha)
                words[i] |= uint64_t(view.AlphaRow(ys[i])[xs[i]]) << 32;
        }
    }

    static constexpr uint64_t AlphaBits() {
        constexpr int channel = Describe(layout).bitsPerChannel;
        if constexpr (Describe(layout).alpha)
            return ((uint64_t(1) << channel) - 1) << (plane ? 32 : bits - channel);
        return 0;
    }
};

// ---- Grey, RGB and BGR with whole bytes for each channel ----

template <Layout layout, class Colour>
struct DirectPixel {
    static constexpr ChannelPlaces places = GetChannelPlaces(layout);
    static constexpr int           bits   = places.bytes * 8;
    static constexpr int           shift = bits - int(sizeof(Colour)) * 2; // 8: only high bytes are worked on

    template <int channel>
    static unsigned Take(uint64_t word) {
        if constexpr (places.place[channel] < 0)
            return 0;
        else
            return unsigned(word >> (places.place[channel] * bits + shift)) & fullChannel<Colour>;
    }

    template <int channel>
    static uint64_t Place(Colour colour) {
        if constexpr (places.place[channel] < 0)
            return 0;
        else
            return uint64_t(Channel(colour, channel)) << (places.place[channel] * bits + shift);
    }

    static Colour Decode(uint64_t word) {
        return Pack<Colour>(Take<0>(word), Take<1>(word), Take<2>(word), Take<3>(word));
    }

    static uint64_t Encode(Colour colour) {
        if constexpr (Describe(layout).model == Model::Grey)
            return ((Channel(colour, 0) + Channel(colour, 1) + Channel(colour, 2)) << shift) / 3 |
                   Place<3>(colour);
        else
            return Place<0>(colour) | Place<1>(colour) | Place<2>(colour) | Place<3>(colour);
    }
};

// ---- 5-6-5: the top bits of each channel; back with low bits of 0 ----

template <Layout layout>
struct PackedPixel {
    static constexpr int redShift  = layout == Layout::Rgb16 ? 11 : 0;
    static constexpr int blueShift = 11 - redShift;

    static Colour32 Decode(uint64_t stored) {
        const auto word = unsigned(stored);
        return Pack<Colour32>((word >> redShift & 31) << 3, (word >> 5 & 63) << 2,
                              (word >> blueShift & 31) << 3, 0);
    }

    static uint64_t Encode(Colour32 colour) {
        return Channel(colour, 0) >> 3 << redShift | Channel(colour, 1) >> 2 << 5 |
               Channel(colour, 2) >> 3 << blueShift;
    }
};

// The rows of both those families, whose pixels need nothing but their own bits
template <Layout layout, class Colour, class Pixel>
struct PlainRows {
    static constexpr Layout  working = sizeof(Colour) == 4 ? Layout::Rgb32 : Layout::Rgb64;
    static constexpr Shuffle reading = PlanShuffle(working, layout, false);
    static constexpr Shuffle writing = PlanShuffle(layout, working, false);

    static void Read(const View& view, int x, int y, int count, Colour* colours) {
        const BYTE* first = view.Row(y) + RowBytes(layout, x);
        for (int i = ShuffleSome(reading, colours, first, count); i < count; ++i)
            colours[i] = Pixel::Decode(Words<layout>::Get(first, i));
    }

    static void Write(const View& view, int x, int y, int count, const Colour* colours) {
        BYTE* first = view.Row(y) + RowBytes(layout, x);
        for (int i = ShuffleSome(writing, first, colours, count); i < count; ++i)
            Words<layout>::Put(first, i, Pixel::Encode(colours[i]));
    }

    static void Gather(const View& view, const int* xs, const int* ys, int count, Colour* colours) {
        for (int i = 0; i < count; ++i)
            colours[i] =
                IsInside(view, xs[i], ys[i]) ? Pixel::Decode(Words<layout>::Get(view.Row(ys[i]), xs[i])) : 0;
    }
};

// ---- Palettes ----

// Alpha is full but at the transparent index, and 0 where there is none. An index beyond the table is black.
class PaletteColours {
public:
    explicit PaletteColours(const View& view)
        : palette(view.UsablePalette()), transparent(uint64_t(view.transparentIndex)),
          alpha(view.transparentIndex >= 0 ? alphaBits<Colour32> : 0) {}

    Colour32 operator()(uint64_t index) const {
        const uint32_t entry = index < palette.size() ? std::bit_cast<uint32_t>(palette[index]) : 0;
        return __builtin_bswap32(entry) >> 8 | (index == transparent ? 0 : alpha);
    }

private:
    std::span<const RGBQUAD> palette;
    uint64_t                 transparent;
    Colour32                 alpha;
};

template <Layout layout>
struct PaletteRows {
    static void Read(const View& view, int x, int y, int count, Colour32* colours) {
        const PaletteColours colourOf(view);
        const BYTE*          row = view.Row(y);
        for (int i = 0; i < count; ++i)
            colours[i] = colourOf(Words<layout>::Get(row, x + i));
    }

    static void Write(const View& view, int x, int y, int count, const Colour32* colours) {
        std::optional<PaletteFinder> own;
        PaletteFinder&               find = view.finder ? *view.finder : own.emplace(view.UsablePalette());
        BYTE*                        row  = view.Row(y);
        for (int i = 0; i < count; ++i)
            Words<layout>::Put(row, x + i, find(colours[i]));
    }

    static void Gather(const View& view, const int* xs, const int* ys, int count, Colour32* colours) {
        const PaletteColours colourOf(view);
        for (int i = 0; i < count; ++i)
            colours[i] =
                IsInside(view, xs[i], ys[i]) ? colourOf(Words<layout>::Get(view.Row(ys[i]), xs[i])) : 0;
    }
};

// ---- Inks: through the mapper, whose words have cyan highest ----

template <Layout layout>
struct InkRows {
    using Stored = Words<layout>;

    static DWORD InksAt(const View& view, int x, int y) {
        return __builtin_bswap32(DWORD(Stored::Get(view.Row(y), x)));
    }

    static Colour32 WithAlpha(Colour32 colour, const View& view, int x, int y) {
        const uint64_t alpha =
            Stored::plane && view.alpha ? view.AlphaRow(y)[x] : Stored::Get(view.Row(y), x) >> 32;
        return (colour & ~alphaBits<Colour32>) | Colour32(alpha) << 24;
    }

    static void Read(const View& view, int x, int y, int count, Colour32* colours) {
        for (int i = 0; i < count; ++i)
            colours[i] = InksAt(view, x + i, y);
        Kernel::CMYKMapper::Current().KymcToRgb(colours, colours, count);
        for (int i = 0; i < count; ++i)
            colours[i] = WithAlpha(colours[i], view, x + i, y);
    }

    static void Write(const View& view, int x, int y, int count, const Colour32* colours) {
        DWORD    inks[runLength];
        uint64_t words[runLength];
        for (int done = 0, run; done < count; done += run) {
            run = std::min(runLength, count - done);
            Kernel::CMYKMapper::Current().RgbToKymc(colours + done, inks, run);
            for (int i = 0; i < run; ++i)
                words[i] = __builtin_bswap32(inks[i]) | uint64_t(Channel(colours[done + i], 3)) << 32;
            Stored::Write(view, x + done, y, run, words);
        }
    }

    static void Gather(const View& view, const int* xs, const int* ys, int count, Colour32* colours) {
        for (int i = 0; i < count; ++i)
            colours[i] = IsInside(view, xs[i], ys[i]) ? InksAt(view, xs[i], ys[i]) : 0;
        Kernel::CMYKMapper::Current().KymcToRgb(colours, colours, count);
        for (int i = 0; i < count; ++i)
            colours[i] = IsInside(view, xs[i], ys[i]) ? WithAlpha(colours[i], view, xs[i], ys[i]) : 0;
    }
};

// ---- The tables ----

template <class Colour, class Rows>
constexpr ColourRows<Colour> rowsOf{Rows::Read, Rows::Write, Rows::Gather};

template <class Colour, Layout layout>
constexpr ColourRows<Colour> MakeColourRows() {
    if constexpr (layout == Layout::None || (sizeof(Colour) == 8 && !IsWide(layout)))
        return {};
    else if constexpr (IsPalette(layout))
        return rowsOf<Colour, PaletteRows<layout>>;
    else if constexpr (IsInk(layout))
        return rowsOf<Colour, InkRows<layout>>;
    else if constexpr (GetChannelPlaces(layout).count == 0)
        return rowsOf<Colour, PlainRows<layout, Colour, PackedPixel<layout>>>;
    else
        return rowsOf<Colour, PlainRows<layout, Colour, DirectPixel<layout, Colour>>>;
}

template <Layout layout>
constexpr StoredRows MakeStoredRows() {
    if constexpr (layout == Layout::None)
        return {};
    else
        return {Words<layout>::Read, Words<layout>::Write, Words<layout>::Gather, Words<layout>::AlphaBits()};
}

template <class Colour>
constexpr auto colourTable = []<size_t... number>(std::index_sequence<number...>) {
    return std::array{MakeColourRows<Colour, Layout(number)>()...};
}
(std::make_index_sequence<layoutCount>());

constexpr auto storedTable = []<size_t... number>(std::index_sequence<number...>) {
    return std::array{MakeStoredRows<Layout(number)>()...};
}
(std::make_index_sequence<layoutCount>());

// Gives colours as they are stored the alpha that counts; planeAt(i) is the plane's byte of each.
template <class Colour, class PlaneAt>
void MakeAlphaCount(const View& view, Colour* colours, int count, PlaneAt planeAt) {
    constexpr unsigned fromByte = fullChannel<Colour> / 255;
    if (!view.HasTransparency()) {
        for (int i = 0; i < count; ++i)
            colours[i] |= alphaBits<Colour>;
    } else if (view.alpha) {
        for (int i = 0; i < count; ++i)
            colours[i] = (colours[i] & ~alphaBits<Colour>) | Pack<Colour>(0, 0, 0, planeAt(i) * fromByte);
    } else if (!Describe(view.layout).alpha && !IsPalette(view.layout)) {
        const bool grey = Describe(view.layout).model == Model::Grey;
        for (int i = 0; i < count; ++i)
            if (!grey || int(Channel(colours[i], 0) >> (sizeof(Colour) * 2 - 8)) != view.transparentIndex)
                colours[i] |= alphaBits<Colour>;
    }
}

} // namespace

template <class Colour>
const ColourRows<Colour>& GetColourRows(Layout layout) {
    return colourTable<Colour>[size_t(layout) < layoutCount ? size_t(layout) : 0];
}

const StoredRows& GetStoredRows(Layout layout) {
    return storedTable[size_t(layout) < layoutCount ? size_t(layout) : 0];
}

template <class Colour>
uint64_t Encode(const View& view, Colour colour) {
    BYTE bytes[8] = {}, plane = 0;
    View pixel  = view;
    pixel.bits  = bytes;
    pixel.alpha = &plane;

    uint64_t word = 0;
    if (const auto write = GetColourRows<Colour>(view.layout).write) {
        write(pixel, 0, 0, 1, &colour);
        GetStoredRows(view.layout).read(pixel, 0, 0, 1, &word);
    }
    return word;
}

uint64_t GetStoredForm(const View& view, Colour32 colour) {
    if (IsInk(view.layout))
        return colour;
    if (IsPalette(view.layout) && colour >> 24 == PALETTEINDEX(0) >> 24)
        return colour & 255;
    return Encode(view, colour);
}

template <class Colour>
void ReadAsSeen(const View& view, int x, int y, int count, Colour* colours) {
    GetColourRows<Colour>(view.layout).read(view, x, y, count, colours);
    MakeAlphaCount(view, colours, count, [&](int i) { return view.AlphaRow(y)[x + i]; });
}

template <class Colour>
void GatherAsSeen(const View& view, const int* xs, const int* ys, int count, Colour* colours) {
    GetColourRows<Colour>(view.layout).gather(view, xs, ys, count, colours);
    MakeAlphaCount(view, colours, count, [&](int i) { return view.AlphaRow(ys[i])[xs[i]]; });
}

bool HaveSameStoredForm(const View& a, const View& b) {
    if (IsPalette(a.layout) && IsPalette(b.layout))
        return std::ranges::equal(a.UsablePalette(), b.UsablePalette(), {}, ToColour, ToColour);
    return a.layout == b.layout || (IsInk(a.layout) && IsInk(b.layout));
}

template uint64_t                    Encode(const View&, Colour32);
template uint64_t                    Encode(const View&, Colour64);
template const ColourRows<Colour32>& GetColourRows(Layout);
template const ColourRows<Colour64>& GetColourRows(Layout);
template void                        ReadAsSeen(const View&, int, int, int, Colour32*);
template void                        ReadAsSeen(const View&, int, int, int, Colour64*);
template void                        GatherAsSeen(const View&, const int*, const int*, int, Colour32*);
template void                        GatherAsSeen(const View&, const int*, const int*, int, Colour64*);

} // namespace TovixPixels
