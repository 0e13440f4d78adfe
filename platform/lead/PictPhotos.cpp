#include "platform/lead/PictPhotos.h"

#include "platform/base/ByteReader.h"
#include "platform/pixels/PixelServices.h"

#include <algorithm>

namespace Lead {

using namespace TovixIMG;

namespace {

enum Opcode {
    ClipRegion = 1,
    LongText   = 0x28,
    TextAcross,
    TextDown,
    TextBoth,
    LongComment  = 0xA1,
    EndOfPicture = 0xFF,
    Photo        = 0x8200
};

constexpr size_t picturesStart = 522; // behind 512 bytes of the program that wrote it, a size and a box

// Of an opcode's data, which may begin with their length. None: pixels, behind which nobody looks for photos.
std::optional<size_t> GetDataSize(int opcode, ByteReader data) {
    constexpr BYTE small[] = {0, 0, 8, 2, 1, 2, 4, 4, 2, 8, 8, 4, 4, 2, 4, 4, 8, 2,
                              0, 0, 0, 2, 2, 0, 0, 0, 6, 6, 0, 6, 0, 6, 8, 4, 6, 2};
    const auto     within  = [&](int first, int last) { return opcode >= first && opcode <= last; };
    if (opcode == ClipRegion || within(0x70, 0x77) || within(0x80, 0x87)) // they count their length too
        return data.BigU16();
    if (within(0x12, 0x14) || within(0x90, 0x9F))
        return {};
    if (within(0, 0x23))
        return small[opcode];
    if (within(LongText, TextBoth)) {
        const int place = opcode == LongText ? 4 : opcode == TextBoth ? 2 : 1;
        data.Take(place);
        return place + 1 + data.U8();
    }
    if (within(0x30, 0x6F))
        return opcode & 8 ? (opcode < 0x60 ? 0 : 4) : opcode < 0x60 ? 8 : 12;
    if (opcode == 0xA0)
        return 2;
    if (opcode == LongComment)
        data.Take(2);
    if (within(0x24, 0x2F) || within(LongComment, 0xAF))
        return (opcode == LongComment ? 4 : 2) + data.BigU16();
    if (within(0xD0, 0xFE) || opcode >= 0x8100)
        return 4 + size_t(data.BigU32());
    return within(0x100, 0x7FFF) ? 2 * (opcode >> 8) : 0;
}

// A slice of a photograph, or all of it
struct Slice {
    Picture picture;
    CPoint  at;
};

// A matrix of fixed numbers; then a matte and a mask, where there are such, and the description of the file
std::optional<Slice> ReadPhoto(Bytes record) {
    constexpr int one = 1 << 16;
    ByteReader    reader(record);
    const auto    skipBlock = [&] { reader.Take(std::max<DWORD>(reader.BigU32(), 4) - 4); };
    reader.Take(2);
    int matrix[9];
    for (int& number : matrix)
        number = int(reader.BigU32());
    const DWORD matteSize = reader.BigU32();
    reader.Take(22);
    const DWORD maskSize = reader.BigU32();
    if (matteSize) {
        skipBlock();
        reader.Take(matteSize);
    }
    reader.Take(maskSize);
    skipBlock();

    const Bytes        file  = reader.Block(reader.Left());
    const Codec* const codec = file.empty() ? nullptr : Codec::Recognise(file);
    if (auto picture = codec ? codec->Decode(file, {.allow16Bits = false}) : std::nullopt)
        return Slice{std::move(*picture), {matrix[6] / one, matrix[7] / one}};
    return {};
}

CRect GetPlace(const Slice& slice) {
    const auto& [picture, at] = slice;
    return {at.x, at.y, Clamp<int>(int64_t(at.x) + picture.view.width),
            Clamp<int>(int64_t(at.y) + picture.view.height)};
}

std::optional<Picture> Join(const std::vector<Slice>& slices) {
    CRect box;
    for (const Slice& slice : slices)
        box.UnionRect(box, GetPlace(slice));
    if (int64_t(box.Width()) * box.Height() > Codec::GetDrawnPixelLimit())
        return {};
    Picture joined = slices.front().picture;
    joined.view    = NewPixels({TovixPixels::Layout::Bgr24, box.Width(), box.Height()});
    for (const Slice& slice : slices) {
        CRect place = GetPlace(slice);
        place.OffsetRect(-box.left, -box.top);
        if (!Kernel::CopyPixels(joined.view, slice.picture.view, nullptr, &place))
            return {};
    }
    return joined;
}

} // namespace

PictPhotos::PictPhotos(Bytes file) {
    std::vector<Slice> slices;
    int64_t pixelsLeft = Codec::GetDrawnPixelLimit(); // of all slices, for a few bytes can ask for many
    for (ByteReader reader(file.subspan(std::min(file.size(), picturesStart))); reader.Left() >= 2;) {
        const int  opcode = reader.BigU16();
        const auto size   = GetDataSize(opcode, reader);
        if (!size || opcode == EndOfPicture)
            break;
        const Bytes data = reader.Block(*size);
        if (opcode == Photo) {
            any        = true;
            auto slice = ReadPhoto(data.subspan(std::min<size_t>(data.size(), 4)));
            if (slice)
                pixelsLeft -= int64_t(slice->picture.view.width) * slice->picture.view.height;
            if (!slice || pixelsLeft < 0)
                return;
            slices.push_back(std::move(*slice));
        }
        reader.Take(*size % 2);
    }
    if (any)
        picture = slices.size() == 1 ? slices.front().picture : Join(slices);
}

} // namespace Lead
