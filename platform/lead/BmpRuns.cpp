#include "platform/lead/BmpRuns.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"

#include <algorithm>

namespace Lead {

using TovixIMG::Bytes;

namespace {

enum Escape { EndOfRow, EndOfPicture };

// A count of pixels and their byte; or 0, a count from 3 on, and the bytes. Four bits go two to a byte here
// too.
void PackRow(ByteWriter& to, Bytes row, size_t width, size_t perByte) {
    const size_t longest = 255 / perByte;
    const auto   runAt   = [&](size_t at) {
        const Bytes rest = row.subspan(at, std::min(longest, row.size() - at));
        return size_t(std::ranges::find_if(rest, [&](BYTE other) { return other != rest[0]; }) -
                          rest.begin());
    };
    for (size_t at = 0, count; at < row.size(); at += count) {
        for (count = 0; at + count < row.size() && count < longest && runAt(at + count) < 3;)
            ++count;
        const bool isRun = count < 3;
        if (isRun)
            count = runAt(at);
        const size_t pixels = std::min(count * perByte, width - at * perByte);
        if (isRun)
            to.U8(pixels).U8(row[at]);
        else
            to.U8(0).U8(pixels).Bytes(row.subspan(at, count)).PadTo(2);
    }
}

} // namespace

TovixIMG::RawData PackBmp(const TovixIMG::RawData& plain) {
    constexpr size_t sizeAt = 2, rowsAt = 10, widthAt = 18, heightAt = 22, depthAt = 28, packingAt = 30,
                     rowBytesAt = 34;

    const Bytes  file   = plain ? plain->GetBytes() : Bytes();
    const auto   number = [&](size_t at) -> size_t { return ByteReader(file).Part(at, 4).U32(); };
    const size_t depth  = WORD(number(depthAt));
    if (depth != 4 && depth != 8)
        return plain;

    const size_t start = number(rowsAt), width = number(widthAt), height = number(heightAt);
    const size_t rowSize = (width * depth + 7) / 8, pitch = (rowSize + 3) / 4 * 4;
    ByteWriter   packed;
    packed.Bytes(file.first(start));
    for (size_t y = 0; y < height; ++y) {
        PackRow(packed, file.subspan(start + y * pitch, rowSize), width, 8 / depth);
        packed.U8(0).U8(y + 1 < height ? EndOfRow : EndOfPicture);
    }

    const size_t size = packed.bytes.size();
    for (const auto& [at, value] :
         {std::pair(sizeAt, size), {packingAt, depth == 8 ? 1 : 2}, {rowBytesAt, size - start}})
        std::ranges::copy(ByteWriter().U32(value).bytes, packed.bytes.begin() + at);
    return Kernel::MakePtr<Kernel::RefRawData>(std::move(packed.bytes));
}

} // namespace Lead
