// Paint Shop Pro files, which no program here writes
#pragma once

#include "platform/base/ByteWriter.h"
#include "platform/common/Compress.h"
#include "tests/support/Pixels.h"

namespace test {

// Builds Paint Shop Pro files in memory from pictures and a few numbers. PspFile::Write() puts a
// signature and a version first, then a row of blocks: the attributes, a block of zeros, the grid
// of a tube if there is one, and a block that holds all layers. Each layer is a block too, with
// one more block inside it for each channel. Add() frames them all and takes their outer lengths
// from the content, but several lengths within the content are written by hand and must change
// with the fields they cover.
struct PspLayer {
    TovixPixels::View picture;
    CPoint            at;
    int               mode = 0, opacity = 255, type = 1;
    bool              hasAlpha = true;
    std::vector<BYTE> ranges; // 32 levels, or none
};

struct PspFile {
    CSize                 size;
    std::vector<PspLayer> layers;
    // The compression is both written and obeyed: 0 leaves the channels plain, 1 packs runs, and
    // other values deflate. Version and depth are only written; a channel has a byte for each
    // pixel whatever the depth says.
    int                   compression = 0, version = 5, depth = 24;
    CSize                 cells; // of a tube
    int                   selection = 0;

    std::vector<BYTE> Write() const {
        ByteWriter out, attributes, all;
        for (const char letter : std::string_view("Paint Shop Pro Image File\n\x1A"))
            out.U8(letter);
        out.PadTo(32).U16(version).U16(0);
        // 46 counts all of the attributes, its own four bytes included. The resolution is a double
        // in two halves, the low one first: 100.0 is 0x4059000000000000.
        attributes.U32(46).U32(size.cx).U32(size.cy).U32(0).U32(0x40590000).U8(2); // 100 to the centimetre
        attributes.U16(compression).U16(depth).Zeros(15).U16(layers.size()).U32(1);
        Add(out, 0, attributes);
        Add(out, 1, ByteWriter().Zeros(7));
        if (cells.cx) // longer than what is read of it
            Add(out, 11,
                ByteWriter()
                    .U32(36)
                    .U16(2)
                    .U32(50)
                    .U32(cells.cx)
                    .U32(cells.cy)
                    .U32(cells.cx * cells.cy)
                    .U32(0)
                    .U32(selection)
                    .Zeros(6));
        for (const PspLayer& layer : layers)
            Add(all, 4, Write(layer));
        Add(out, 3, all);
        return std::move(out.bytes);
    }

private:
    // The length covers the content alone, not the ten bytes of mark, id and length before it.
    static void Add(ByteWriter& out, int id, const ByteWriter& content) {
        out.U32(0x4B427E).U16(id).U32(content.bytes.size()).Bytes(content.bytes);
    }

    // A count above 128 repeats the next byte, a smaller one precedes plain bytes: 7 7 7 7 1 2
    // becomes 132 7, then 2 1 2. Runs end at 127, so that 128 + equal still fits a byte.
    static std::vector<BYTE> PackRuns(std::span<const BYTE> rest) {
        ByteWriter out;
        while (!rest.empty()) {
            const auto   most = rest.first(std::min<size_t>(rest.size(), 127));
            const size_t equal =
                std::ranges::find_if(most, [&](BYTE level) { return level != most[0]; }) - most.begin();
            // Plain bytes are taken up to 40 at once without looking for runs among them, so 1 2 2
            // 2 2 stays plain as 5 1 2 2 2 2.
            const auto taken = most.first(equal > 2 ? equal : std::min<size_t>(most.size(), 40));
            equal > 2 ? out.U8(128 + equal).U8(most[0]) : out.U8(taken.size()).Bytes(taken);
            rest = rest.subspan(taken.size());
        }
        return std::move(out.bytes);
    }

    // Half of its place is in each of its two rectangles.
    ByteWriter Write(const PspLayer& layer) const {
        // The inner place is what remains after the division, so that odd places keep their sum: 5
        // is split into 2 and 3.
        const CPoint outer(layer.at.x / 2, layer.at.y / 2), inner(layer.at.x - outer.x, layer.at.y - outer.y);
        ByteWriter   facts, out;
        facts.U16(1)
            .U8('L')
            .U8(layer.type)
            .U32(outer.x)
            .U32(outer.y)
            .U32(outer.x + size.cx)
            .U32(outer.y + size.cy);
        facts.U32(inner.x)
            .U32(inner.y)
            .U32(inner.x + layer.picture.width)
            .U32(inner.y + layer.picture.height);
        facts.U8(layer.opacity)
            .U8(layer.mode)
            .Zeros(3 + 32 + 3)
            .U16(layer.ranges.size() / 8)
            .Bytes(layer.ranges)
            .Zeros(5);
        // This length counts itself, hence the 4.
        out.U32(4 + facts.bytes.size()).Bytes(facts.bytes);
        if (layer.type != 1)
            Add(out, 12, ByteWriter().Zeros(20));
        out.U32(8).U16(1 + layer.hasAlpha).U16(3 + layer.hasAlpha);

        const auto colours = ColoursOf(layer.picture);
        for (int channel = 0; channel < 3 + layer.hasAlpha; ++channel) {
            std::vector<BYTE> plane(colours.size());
            std::ranges::transform(colours, plane.begin(),
                                   [&](auto colour) { return TovixPixels::Channel(colour, channel); });
            const std::vector<BYTE> packed = compression == 0   ? plane
                                             : compression == 1 ? PackRuns(plane)
                                                                : Deflate(plane);
            // The 16 counts the five fields up to the data, itself included. Channels 0 to 2 are
            // numbered 1 to 3, and alpha gets 0 with a 1 before it.
            Add(out, 5,
                ByteWriter()
                    .U32(16)
                    .U32(packed.size())
                    .U32(plane.size())
                    .U16(channel == 3)
                    .U16((channel + 1) % 4)
                    .Bytes(packed));
        }
        return out;
    }
};

} // namespace test
