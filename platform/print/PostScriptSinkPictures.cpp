// Pictures: grey, indexed or RGB, with holes where they are more clear than opaque

#include "platform/base/Text.h"
#include "platform/common/Compress.h"
#include "platform/gdi/PlacedImage.h"
#include "platform/print/PostScriptSink.h"

#include <algorithm>

namespace TovixDC {
namespace {

using namespace TovixPixels;

constexpr size_t mostUnpacked = 120; // bytes: the filters would cost more than they save
constexpr int    packingLevel = 1;
constexpr BYTE   lessRowAbove = 2; // the number of that predictor

// Rows of samples, each after a byte for the predictor
struct Samples {
    std::vector<BYTE>        bytes;
    int                      width = 0, height = 0;
    int                      colours = 3; // 1: grey, or an index
    bool                     masked  = false;
    std::span<const RGBQUAD> palette;

    int    PerPixel() const { return colours + masked; }
    size_t Pitch() const { return size_t(width) * PerPixel() + 1; }
};

// take(colours, count, x, y), from the corner of the source, while it answers true
template <class Take>
void ForEachRun(const View& view, const CRect& source, Take take) {
    Colour32 colours[runLength];
    for (int y = 0; y < source.Height(); ++y)
        for (int x = 0, count; x < source.Width(); x += count) {
            count = std::min(runLength, source.Width() - x);
            ReadAsSeen(view, source.left + x, source.top + y, count, colours);
            if (!take(colours, count, x, y))
                return;
        }
}

Samples ReadSamples(const View& view, const CRect& source) {
    Samples samples{.width = source.Width(), .height = source.Height()};

    Colour32 differences = 0, common = ~0u;
    ForEachRun(view, source, [&](const Colour32* colours, int count, int, int) {
        for (int i = 0; i < count; ++i) {
            differences |= (colours[i] ^ colours[i] >> 8) & 0xFFFF;
            common &= colours[i];
        }
        return !differences || (common >> 31 && view.HasTransparency());
    });
    samples.masked = !(common >> 31);
    if (differences && !samples.masked && IsPalette(view.layout) &&
        int64_t(samples.width) * samples.height > int64_t(view.UsablePalette().size()) * 3)
        samples.palette = view.UsablePalette();
    samples.colours = differences && samples.palette.empty() ? 3 : 1;
    samples.bytes.resize(samples.Pitch() * samples.height);

    ForEachRun(view, source, [&](const Colour32* colours, int count, int x, int y) {
        BYTE* to = &samples.bytes[samples.Pitch() * y + 1 + size_t(x) * samples.PerPixel()];
        if (!samples.palette.empty()) {
            uint64_t indices[runLength];
            GetStoredRows(view.layout).read(view, source.left + x, source.top + y, count, indices);
            std::copy_n(indices, count, to);
            return true;
        }
        const bool masked = samples.masked, grey = samples.colours == 1;
        for (const Colour32 colour : std::span(colours, count)) {
            if (masked)
                *to++ = colour >> 31 ? 255 : 0;
            *to++ = BYTE(colour);
            if (!grey) {
                *to++ = BYTE(colour >> 8);
                *to++ = BYTE(colour >> 16);
            }
        }
        return true;
    });
    return samples;
}

void Predict(Samples& samples) {
    const size_t pitch = samples.Pitch();
    for (int y = samples.height - 1; y > 0 && samples.palette.empty(); --y) {
        BYTE* __restrict const row         = &samples.bytes[pitch * y];
        const BYTE* __restrict const above = row - pitch;
        for (size_t i = 1; i < pitch; ++i)
            row[i] -= above[i];
        row[0] = lessRowAbove;
    }
}

} // namespace

void PostScriptSink::PutHex(std::span<const BYTE> bytes) {
    out += '<';
    for (size_t i = 0; i < bytes.size(); ++i) {
        out += "0123456789abcdef"[bytes[i] >> 4];
        out += "0123456789abcdef"[bytes[i] & 15];
        if (i % 48 == 47)
            out += '\n';
    }
    out += '>';
}

// Each line starts with a blank, so that none looks like a comment.
void PostScriptSink::PutAscii85(std::span<const BYTE> bytes) {
    constexpr size_t groupsInLine = 40;
    while (!bytes.empty()) {
        char line[5 * groupsInLine + 2] = {' '}, *end = line + 1;
        for (size_t group = 0; group < groupsInLine && !bytes.empty(); ++group) {
            const size_t count = std::min<size_t>(bytes.size(), 4);
            DWORD        word  = 0;
            for (size_t i = 0; i < 4; ++i)
                word = word << 8 | (i < count ? bytes[i] : 0);
            for (int i = 4; i >= 0; --i, word /= 85)
                end[i] = char('!' + word % 85);
            end += count + 1;
            bytes = bytes.subspan(count);
        }
        *end++ = '\n';
        out.append(line, end);
        Flush();
    }
    out += "~>\n";
}

// Inside a procedure, the data cannot follow in the job.
void PostScriptSink::PutImage(const View& view, const CRect& source, const T2DLtGeneral& toDevice,
                              bool inJob) {
    Samples samples = ReadSamples(view, source);
    written.colour  = CLR_NONE;

    if (samples.palette.empty()) {
        out += samples.colours == 1 ? "0 g " : "0 0 0 rgb ";
    } else {
        std::vector<BYTE> table(256 * 3);
        for (size_t i = 0; i < samples.palette.size(); ++i) {
            const RGBQUAD entry = samples.palette[i];
            std::ranges::copy(std::array{entry.rgbRed, entry.rgbGreen, entry.rgbBlue}, &table[3 * i]);
        }
        out += "[/Indexed /DeviceRGB 255\n";
        PutHex(table);
        out += "] setcolorspace\n";
    }

    const bool packed = inJob && samples.bytes.size() > mostUnpacked;
    if (packed) {
        out += FormatA("<< /Predictor 15 /Colors %d /Columns %d >> data ", samples.PerPixel(), samples.width);
    } else {
        std::vector<BYTE> bare;
        for (auto row = samples.bytes.begin(); row != samples.bytes.end(); row += samples.Pitch())
            bare.insert(bare.end(), row + 1, row + samples.Pitch());
        PutHex(bare);
    }
    out += !samples.palette.empty() ? "[0 255]" : samples.colours == 1 ? "[0 1]" : "[0 1 0 1 0 1]";
    PutNumber(samples.width);
    PutNumber(samples.height);
    PutMatrix(toDevice.GetInverse() + T2DLtTranslate(-source.left, -source.top));
    out += samples.masked ? "picture masked " : "picture ";
    out += packed ? "drawn\n" : "image\n";
    if (packed) {
        Predict(samples);
        PutAscii85(Deflate(samples.bytes, packingLevel));
    }
}

bool PostScriptSink::Picture(const State& state, const Image& image) {
    const PlacedImage placed(image, state.ToDevice());
    if (placed.source.IsRectEmpty() || image.opacity < 128)
        return spool.has_value();
    if (!Begin(state))
        return false;
    try {
        PutImage(placed.view, placed.source, placed.toDevice, true);
    } catch (const std::bad_alloc&) {
        AbortDoc();
    }
    return Flush();
}

} // namespace TovixDC
