#include "platform/swf/Sound.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/common/Bands.h"
#include "platform/swf/Reader.h"

#include <algorithm>

namespace TovixSWF {

namespace {

bool Takes(ByteReader& in, std::string_view word) { return std::ranges::equal(in.Block(word.size()), word); }

int NearestRate(int rate) {
    const auto distance = [&](int other) { return std::abs(other - rate); };
    return int(std::ranges::min_element(Sound::Rates, {}, distance) - Sound::Rates);
}

struct WaveFormat {
    int channels = 0, rate = 0, bytesEach = 0;
};

WaveFormat ReadWaveFormat(ByteReader in) {
    enum { Pcm = 1, Extensible = 0xFFFE };
    int        coding = in.U16();
    WaveFormat format{in.U16(), in.I32()};
    in.Take(6);
    format.bytesEach = (in.U16() + 7) / 8;
    if (coding == Extensible && in.Take(8))
        coding = in.U16();
    const bool usable =
        coding == Pcm && format.rate >= 1000 && format.bytesEach >= 1 && format.bytesEach <= 4;
    return usable && !in.IsBad() ? format : WaveFormat();
}

// The next higher rate loses nothing. Above the highest there is none.
int ChooseRate(int rate) {
    const auto enough = std::ranges::lower_bound(Sound::Rates, rate);
    return std::min(int(enough - Sound::Rates), int(std::size(Sound::Rates)) - 1);
}

// Between the samples runs the one curve without tones that their rate cannot hold: each sample spreads as a
// sinc, faded out by a window. Towards a lower rate the curve loses what that cannot hold.
class Interpolation {
public:
    Interpolation(int fromRate, int toRate)
        : narrowing(toRate < fromRate ? kept * toRate / fromRate : 1),
          reach(int(std::ceil(lobes / narrowing))) {
        static const std::vector<float> made = MakeTable();
        table                                = made;
    }

    int GetReach() const { return reach; } // samples before and after a place

    // For the samples from index + 1 - reach on, of a place that lies behind index by a share of a sample
    void GetWeights(double share, std::span<float> weights) const {
        for (int i = 0; i < std::ssize(weights); ++i) {
            const double place = std::min(std::abs(i + 1 - reach - share) * narrowing, double(lobes)) * steps;
            const int    entry = int(place);
            weights[i]         = float(Between(table[entry], table[entry + 1], place - entry) * narrowing);
        }
    }

private:
    static constexpr int    lobes = 24, steps = 512; // steps of the table to a lobe
    static constexpr double kept = 0.95;             // the rest fades out below the limit

    static std::vector<float> MakeTable() {
        std::vector<float> values(lobes * steps + 2);
        values[0] = 1;
        for (int i = 1; i < lobes * steps; ++i) {
            const double x = std::numbers::pi * i / steps, turn = x / lobes;
            values[i] = float(
                i % steps ? std::sin(x) / x * (0.42 + 0.5 * std::cos(turn) + 0.08 * std::cos(2 * turn)) : 0);
        }
        return values;
    }

    double                 narrowing;
    int                    reach;
    std::span<const float> table;
};

// To 16 bits and two channels at most
std::optional<Sound> Convert(const WaveFormat& format, std::span<const BYTE> data) {
    Sound sound;
    sound.rate             = ChooseRate(format.rate);
    sound.stereo           = format.channels > 1;
    const int     rate     = Sound::Rates[sound.rate];
    const size_t  frame    = size_t(format.channels) * format.bytesEach;
    const int64_t given    = int64_t(data.size() / frame);
    const int64_t resulted = given * rate / format.rate;
    if (!resulted || resulted > int64_t(MostMovieBytes / 4))
        return {};

    const auto sample = [&](int64_t index, int channel) {
        const BYTE* last = &data[index * frame + (channel + 1) * format.bytesEach - 1];
        return format.bytesEach == 1 ? (*last - 128) * 256 : int16_t(last[0] << 8 | last[-1]);
    };
    const Interpolation curve(format.rate, rate);
    const int           reach = curve.GetReach(), channels = 1 + sound.stereo;
    sound.data.resize(size_t(2) * channels * resulted);
    ParallelRows(int(resulted), channels * reach, [&](int first, int last) {
        std::vector<float> weights(format.rate == rate ? 0 : 2 * size_t(reach));
        for (int64_t i = first; i < last; ++i) {
            const int64_t index = i * format.rate / rate;
            curve.GetWeights(double(i * format.rate % rate) / rate, weights);
            for (int channel = 0; channel < channels; ++channel) {
                double value = weights.empty() ? sample(index, channel) : 0;
                for (int64_t k = 0; k < std::ssize(weights); ++k)
                    value += weights[k] *
                             sample(std::clamp<int64_t>(index + 1 - reach + k, 0, given - 1), channel);
                const auto  level = Clamp<int16_t>(RoundHalfUp(value));
                BYTE* const to    = &sound.data[2 * (channels * i + channel)];
                to[0]             = BYTE(level);
                to[1]             = BYTE(level >> 8);
            }
        }
    });
    sound.samples = uint32_t(resulted);
    return sound;
}

std::optional<Sound> ReadWave(ByteReader in) {
    WaveFormat format;
    while (in.Left() >= 8 && !in.IsBad()) {
        const auto   name   = in.Block(4);
        const size_t length = in.U32(); // recorders that stream leave it too large
        const auto   chunk  = in.Block(std::min(length, in.Left()));
        if (std::ranges::equal(name, std::string_view("fmt ")))
            format = ReadWaveFormat(ByteReader(chunk));
        else if (std::ranges::equal(name, std::string_view("data")) && format.channels)
            return Convert(format, chunk);
        in.Take(length & 1);
    }
    return {};
}

struct Mp3Frame {
    size_t bytes = 0;
    int    rate = 0, samples = 0;
    bool   stereo = false;
};

// Layer III only; no bytes: there is no whole frame here.
Mp3Frame ReadMp3Frame(ByteReader in) {
    constexpr int kilobits[2][16] = {{0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
                                     {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320}};
    constexpr int rates[4] = {44100, 48000, 32000}, divisors[4] = {4, 0, 2, 1};

    const size_t   left    = in.Left();
    const uint32_t head    = in.BigU32();
    const int      divisor = divisors[head >> 19 & 3], bits = kilobits[divisor == 1][head >> 12 & 15] * 1000;
    if (head >> 21 != 0x7FF || (head >> 17 & 3) != 1 || !divisor || !bits || !rates[head >> 10 & 3])
        return {};
    Mp3Frame frame{0, rates[head >> 10 & 3] / divisor, divisor == 1 ? 1152 : 576, (head >> 6 & 3) != 3};
    frame.bytes = frame.samples / 8 * bits / frame.rate + (head >> 9 & 1);
    return frame.bytes <= left ? frame : Mp3Frame();
}

// The file starts with frames. Later on, what is no frame is passed over.
std::optional<Sound> ReadMp3(ByteReader in) {
    for (ByteReader tag = in; Takes(tag, "ID3"); in = tag) {
        const bool     footer = tag.Take(2) && tag.U8() & 0x10;
        const uint32_t size   = tag.BigU32(); // seven bits a byte
        tag.Take((size & 0x7F) + (size >> 1 & 0x3F80) + (size >> 2 & 0x1FC000) + (size >> 3 & 0xFE00000) +
                 10 * footer);
    }
    for (ByteReader padding = in; !padding.U8() && !padding.IsBad();)
        in = padding;
    const Mp3Frame first = ReadMp3Frame(in);
    if (!first.bytes)
        return {};

    ByteWriter out;
    int64_t    samples = 0;
    while (in.Left()) {
        const Mp3Frame frame = ReadMp3Frame(in);
        if (frame.rate != first.rate) {
            in.U8();
            continue;
        }
        out.Bytes(in.Block(frame.bytes));
        samples += frame.samples;
    }
    const int rate = std::max(1, NearestRate(first.rate));
    return Sound{Sound::Mp3,
                 rate,
                 true,
                 first.stereo,
                 Clamp<uint32_t>(samples * Sound::Rates[rate] / first.rate),
                 std::move(out.bytes)};
}

} // namespace

std::optional<Sound> ReadSound(std::span<const BYTE> file) {
    ByteReader in(file);
    return Takes(in, "RIFF") && in.Take(4) && Takes(in, "WAVE") ? ReadWave(in) : ReadMp3(ByteReader(file));
}

} // namespace TovixSWF
