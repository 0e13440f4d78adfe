#pragma once

#include "platform/icm/Stages.h"

// Inner to this folder.

namespace TovixICM {

// Where a pixel keeps red, green, blue or cyan, magenta, yellow, black
struct PixelFormat {
    int                          pixelBytes = 0;
    int                          channels   = 0;
    bool                         wide       = false; // 16 bits a channel
    std::array<int, maxChannels> offset     = {};    // in bytes
};

// Takes rows of pixels through the stages of a transform. Never changes, so any number of threads may use it.
class Translator {
public:
    Translator(std::vector<Stage> allStages, int inputChannels, int outputChannels,
               bool blackInkStays = false);

    bool Takes(const PixelFormat& from, const PixelFormat& to) const {
        return from.channels == inputs && to.channels == outputs;
    }

    // In place allowed when the pixels do not grow.
    void Row(const BYTE* from, const PixelFormat&, BYTE* to, const PixelFormat&, int count) const;

private:
    void ReadBytes(const BYTE* from, const PixelFormat&, Block&) const;
    void WriteBytes(const Block&, BYTE* to, const PixelFormat&) const;

    std::vector<Stage> stages;
    int                inputs, outputs;
    bool               keepsBlack;

    // For 8-bit channels, curves at either end of the stages are worked into these tables.
    bool  curvesFirst, curvesLast;
    float fromByte[maxChannels][256];
    BYTE  toByte[maxChannels][Curves::steps + 1];
};

} // namespace TovixICM
