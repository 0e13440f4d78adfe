#include "platform/icm/Translator.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>

namespace TovixICM {

namespace {

int Quantise(float value, float full) { return int(ClampToUnit(value) * full + 0.5f); }

void ReadWords(const BYTE* from, const PixelFormat& format, Block& block) {
    for (int channel = 0; channel < format.channels; ++channel)
        for (int i = 0; i < block.count; ++i) {
            WORD word;
            std::memcpy(&word, from + i * format.pixelBytes + format.offset[channel], sizeof word);
            block.channel[channel][i] = word * (1.0f / 65535);
        }
}

void WriteWords(const Block& block, BYTE* to, const PixelFormat& format) {
    for (int channel = 0; channel < format.channels; ++channel)
        for (int i = 0; i < block.count; ++i) {
            const WORD word = WORD(Quantise(block.channel[channel][i], 65535));
            std::memcpy(to + i * format.pixelBytes + format.offset[channel], &word, sizeof word);
        }
}

WORD ReadLevel(const BYTE* pixel, const PixelFormat& format, int channel) {
    WORD level = pixel[format.offset[channel]] * 257;
    if (format.wide)
        std::memcpy(&level, pixel + format.offset[channel], sizeof level);
    return level;
}

void WriteLevel(WORD level, BYTE* pixel, const PixelFormat& format, int channel) {
    if (format.wide)
        std::memcpy(pixel + format.offset[channel], &level, sizeof level);
    else
        pixel[format.offset[channel]] = BYTE(level / 257);
}

constexpr int noBlackAlone = -1;

// The black ink of each pixel that has no other
void FindBlackAlone(const BYTE* pixel, const PixelFormat& format, int count, int* blacks) {
    for (int i = 0; i < count; ++i, pixel += format.pixelBytes) {
        const bool others =
            ReadLevel(pixel, format, 0) | ReadLevel(pixel, format, 1) | ReadLevel(pixel, format, 2);
        blacks[i] = others ? noBlackAlone : ReadLevel(pixel, format, 3);
    }
}

void WriteBlackAlone(const int* blacks, int count, BYTE* pixel, const PixelFormat& format) {
    for (int i = 0; i < count; ++i, pixel += format.pixelBytes)
        for (int channel = 0; blacks[i] != noBlackAlone && channel < 4; ++channel)
            WriteLevel(channel == 3 ? WORD(blacks[i]) : 0, pixel, format, channel);
}

} // namespace

Translator::Translator(std::vector<Stage> allStages, int inputChannels, int outputChannels,
                       bool blackInkStays)
    : stages(std::move(allStages)), inputs(inputChannels), outputs(outputChannels),
      keepsBlack(blackInkStays) {
    const Curves* first = std::get_if<Curves>(&stages.front());
    const Curves* last  = stages.size() > 1 ? std::get_if<Curves>(&stages.back()) : nullptr;
    curvesFirst         = first;
    curvesLast          = last;

    static_assert(Block::capacity >= 256);
    Block levels{.count = 256};
    for (float* channel : levels.channel)
        for (int level = 0; level < 256; ++level)
            channel[level] = float(level) / 255;
    if (first)
        first->Apply(levels);
    for (int channel = 0; channel < inputs; ++channel)
        std::copy_n(levels.channel[channel], 256, fromByte[channel]);

    for (int channel = 0; last && channel < outputs; ++channel)
        for (int step = 0; step <= Curves::steps; ++step)
            toByte[channel][step] = BYTE(Quantise(last->samples[channel][step], 255));
}

void Translator::Row(const BYTE* from, const PixelFormat& fromFormat, BYTE* to, const PixelFormat& toFormat,
                     int count) const {
    const auto begin = stages.begin() + (curvesFirst && !fromFormat.wide);
    const auto end   = stages.end() - (curvesLast && !toFormat.wide);

    Block block;
    int   blacks[Block::capacity];
    for (; count > 0; count -= block.count) {
        block.count = std::min(count, Block::capacity);
        if (keepsBlack)
            FindBlackAlone(from, fromFormat, block.count, blacks);
        if (fromFormat.wide)
            ReadWords(from, fromFormat, block);
        else
            ReadBytes(from, fromFormat, block);

        for (auto stage = begin; stage != end; ++stage)
            std::visit([&](const auto& step) { step.Apply(block); }, *stage);

        if (toFormat.wide)
            WriteWords(block, to, toFormat);
        else
            WriteBytes(block, to, toFormat);
        if (keepsBlack)
            WriteBlackAlone(blacks, block.count, to, toFormat);
        from += block.count * fromFormat.pixelBytes;
        to += block.count * toFormat.pixelBytes;
    }
}

void Translator::ReadBytes(const BYTE* from, const PixelFormat& format, Block& block) const {
    const ptrdiff_t step  = format.pixelBytes;
    const int       count = block.count;
    for (int channel = 0; channel < inputs; ++channel) {
        const BYTE* level = from + format.offset[channel];
#pragma GCC unroll 4
        for (int i = 0; i < count; ++i)
            block.channel[channel][i] = fromByte[channel][level[i * step]];
    }
}

void Translator::WriteBytes(const Block& block, BYTE* to, const PixelFormat& format) const {
    const ptrdiff_t step  = format.pixelBytes;
    const int       count = block.count;
    for (int channel = 0; channel < outputs; ++channel) {
        const float* values = block.channel[channel];
        BYTE*        level  = to + format.offset[channel];
        int          whole[Block::capacity];
        if (curvesLast) {
            for (int i = 0; i < count; ++i)
                whole[i] = int(std::sqrt(ClampToUnit(values[i])) * Curves::steps + 0.5f);
#pragma GCC unroll 4
            for (int i = 0; i < count; ++i)
                level[i * step] = toByte[channel][whole[i]];
        } else {
            for (int i = 0; i < count; ++i)
                level[i * step] = BYTE(Quantise(values[i], 255));
        }
    }
}

} // namespace TovixICM
