#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "platform/pixels/Shuffle.h"

#include <cstring>

// Alpha and single channels. Both travel as levels of 16 bits: a byte times 257, and back to the high byte.

namespace Kernel {

using namespace TovixPixels;

namespace {

// One channel of every pixel, or a plane
struct Lane {
    BYTE*     first = nullptr; // null: there is no such channel
    ptrdiff_t pitch = 0, step = 1;
    int       bytes = 1;

    void Read(int x, int y, int count, WORD* levels) const {
        const BYTE* at = first + y * pitch + x * step;
        for (int i = 0; i < count; ++i, at += step)
            levels[i] = WORD(at[0] | at[bytes - 1] << 8);
    }

    void Write(int x, int y, int count, const WORD* levels) const {
        const Lane lane = *this; // a copy, which the stores below cannot touch
        BYTE*      at   = first + y * pitch + x * step;
        for (int i = 0; i < count; ++i, at += lane.step) {
            at[0]              = BYTE(levels[i]);
            at[lane.bytes - 1] = BYTE(levels[i] >> 8);
        }
    }
};

Lane ChannelLane(const View& view, int channel) {
    const int bytes = Describe(view.layout).bitsPerChannel / 8;
    const int size  = Describe(view.layout).bitsPerPixel / 8;
    if (view.IsEmpty() || channel < 0 || channel >= size / bytes)
        return {};
    return {view.bits + channel * bytes, view.pitch, size, bytes};
}

Lane PlaneLane(const View& view) { return {view.alpha, view.alphaPitch}; }

Lane OwnAlphaLane(const View& view) {
    const ChannelPlaces places = GetChannelPlaces(view.layout);
    return ChannelLane(view, places.count ? places.place[3] : -1);
}

Lane AlphaLane(const View& view) { return view.alpha ? PlaneLane(view) : OwnAlphaLane(view); }

// The bytes of an 8-bit bitmap are its levels, whatever its palette shows.
Lane MaskLane(const View& view) {
    const bool single = Describe(view.layout).model == Model::Grey || view.layout == Layout::Pal8;
    return single ? ChannelLane(view, 0) : Lane{};
}

void ReadAlpha(const View& view, int x, int y, int count, WORD* levels) {
    if (const Lane lane = AlphaLane(view); lane.first)
        return lane.Read(x, y, count, levels);
    if (!view.HasTransparency()) {
        std::fill_n(levels, count, 0xFFFF);
        return;
    }
    Colour32 colours[runLength];
    ReadAsSeen(view, x, y, count, colours);
    for (int i = 0; i < count; ++i)
        levels[i] = WORD(Channel(colours[i], 3) * 257);
}

void WriteAlpha(const View& view, int x, int y, int count, const WORD* levels) {
    for (const Lane& lane : {PlaneLane(view), OwnAlphaLane(view)})
        if (lane.first)
            lane.Write(x, y, count, levels);
}

void ReadMask(const View& view, int x, int y, int count, WORD* levels) {
    if (const Lane lane = MaskLane(view); lane.first)
        return lane.Read(x, y, count, levels);
    Colour32 colours[runLength];
    GetColourRows<Colour32>(view.layout).read(view, x, y, count, colours);
    for (int i = 0; i < count; ++i)
        levels[i] =
            WORD(GreyLevel(Channel(colours[i], 0), Channel(colours[i], 1), Channel(colours[i], 2)) * 257);
}

void WriteMask(const View& view, int x, int y, int count, const WORD* levels) {
    if (const Lane lane = MaskLane(view); lane.first)
        return lane.Write(x, y, count, levels);
    Colour32 colours[runLength];
    for (int i = 0; i < count; ++i)
        colours[i] = (levels[i] >> 8) * 0x010101u | alphaBits<Colour32>;
    GetColourRows<Colour32>(view.layout).write(view, x, y, count, colours);
}

auto Constant(WORD level) {
    return [level](const View&, int, int, int count, WORD* levels) { std::fill_n(levels, count, level); };
}

template <class Write, class Read>
bool MoveLevels(const View& to, Write write, const View& from, Read read, const Area& area) {
    return ForRuns(to, area, [&](const View& band, const Area& run) {
        WORD levels[runLength];
        read(from, run.fromX, run.fromY, run.width, levels);
        write(band, run.toX, run.toY, run.width, levels);
    });
}

// The matte's level for each channel before alpha, in memory order
std::array<unsigned, 4> MatteLevels(const View& view, COLORREF matte) {
    const unsigned red = Channel(matte, 0), green = Channel(matte, 1), blue = Channel(matte, 2);
    switch (Describe(view.layout).model) {
    case Model::Grey:
        return {GreyLevel(red, green, blue)};
    case Model::Bgr:
        return {blue, green, red};
    default:
        return {red, green, blue, Channel(matte, 3)};
    }
}

template <class Sample>
void BlendRun(BYTE* pixel, ptrdiff_t step, int channels, const WORD* alphas, int count,
              const std::array<unsigned, 4>& matte) {
    constexpr uint32_t full = Sample(~0u);
    for (int i = 0; i < count; ++i, pixel += step) {
        const uint32_t alpha = alphas[i] >> (16 - 8 * sizeof(Sample));
        for (int channel = 0; channel < channels && alpha != full; ++channel) {
            Sample value;
            std::memcpy(&value, pixel + channel * sizeof value, sizeof value);
            value =
                Sample((value * alpha + matte[channel] * (full / 255) * (full - alpha) + full / 2) / full);
            std::memcpy(pixel + channel * sizeof value, &value, sizeof value);
        }
    }
}

} // namespace

bool CopyAlpha(const View& to, const View& from, const CRect* fromRect) {
    if (!AlphaLane(to).first)
        return false;
    const Area area = CommonArea(to, from, fromRect);
    if (!from.alphaCounts && to.alphaCounts)
        return MoveLevels(to, WriteAlpha, from, Constant(0xFFFF), area);
    return MoveLevels(to, WriteAlpha, from, ReadAlpha, area);
}

bool StripAlpha(const View& to8, const View& from, const CRect* rect) {
    return MoveLevels(to8, WriteMask, from, ReadAlpha, CommonArea(to8, from, rect));
}

bool SetAlphaBits(const View& to, const View& from8, const CRect* rect) {
    return AlphaLane(to).first && MoveLevels(to, WriteAlpha, from8, ReadMask, CommonArea(to, from8, rect));
}

bool SetAlpha(const View& view, BYTE alpha, const CRect* rect) {
    if ((view.layout == Layout::Bgr32 || view.layout == Layout::Rgb32) && !view.alpha) // the usual, quickly
        return ForRuns(view, CommonArea(view, view, rect, rect), [&](const View&, const Area& run) {
            BYTE* const first = view.Row(run.toY) + ptrdiff_t(4) * run.toX;
            const DWORD level = DWORD(alpha) << 24; // which no byte written can change
            for (int x = 0, count = run.width; x < count; ++x) {
                DWORD pixel;
                std::memcpy(&pixel, first + 4 * x, 4);
                pixel = (pixel & 0xFFFFFF) | level;
                std::memcpy(first + 4 * x, &pixel, 4);
            }
        });
    return AlphaLane(view).first && MoveLevels(view, WriteAlpha, view, Constant(WORD(alpha * 257)),
                                               CommonArea(view, view, rect, rect));
}

bool BlendMatteWithAlpha(const View& view, COLORREF matte) {
    const ChannelPlaces places = GetChannelPlaces(view.layout);
    if (!view.alphaCounts || !places.count || !AlphaLane(view).first)
        return false;
    const int  channels = places.count - (places.place[3] >= 0);
    const auto levels   = MatteLevels(view, matte);
    const auto blend    = places.bytes == 2 ? BlendRun<WORD> : BlendRun<BYTE>;
    return ForRuns(view, CommonArea(view, view), [&](const View&, const Area& run) {
        WORD alphas[runLength];
        ReadAlpha(view, run.toX, run.toY, run.width, alphas);
        blend(view.Row(run.toY) + RowBytes(view.layout, run.toX), RowBytes(view.layout, 1), channels, alphas,
              run.width, levels);
        std::fill_n(alphas, run.width, 0xFFFF);
        WriteAlpha(view, run.toX, run.toY, run.width, alphas);
    });
}

bool IsAlphaTransparent(const View& view) {
    const Lane lane = AlphaLane(view);
    if (view.IsEmpty() || !lane.first)
        return false;

    // By high bytes, for a widened 255 is 0xFF00.
    DWORD inAll = ~0u, inAny = 0; // the highest byte counts
    for (int y = 0; y < view.height; ++y) {
        const BYTE* high = lane.first + y * lane.pitch + lane.bytes - 1;
        const auto  note = [&](DWORD word) {
            inAll &= word;
            inAny |= word;
        };
        if (lane.step == 4) { // the usual case: whole words, which vector units take many at a time
            for (ptrdiff_t x = 0; x < view.width; ++x) {
                DWORD word;
                std::memcpy(&word, high - 3 + 4 * x, sizeof word);
                note(word);
            }
        } else {
            for (ptrdiff_t x = 0; x < view.width; ++x)
                note(DWORD(high[x * lane.step]) << 24);
        }
        if (inAll >> 24 != 255 && inAny >> 24 != 0)
            return true;
    }
    return false;
}

bool StripChannel(const View& to8, const View& from, int channel) {
    const Lane lane = ChannelLane(from, channel);
    const auto read = [&](const View&, int x, int y, int count, WORD* levels) {
        lane.Read(x, y, count, levels);
    };
    return lane.first && MoveLevels(to8, WriteMask, from, read, CommonArea(to8, from));
}

bool ReplaceChannel(const View& to, const View& from8, int channel) {
    const Lane lane  = ChannelLane(to, channel);
    const auto write = [&](const View&, int x, int y, int count, const WORD* levels) {
        lane.Write(x, y, count, levels);
    };
    return lane.first && MoveLevels(to, write, from8, ReadMask, CommonArea(to, from8));
}

} // namespace Kernel
