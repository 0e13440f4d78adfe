#include "platform/lead/PictPhotos.h"

#include "platform/base/ByteReader.h"
#include "platform/lead/PictRecords.h"
#include "platform/pixels/PixelServices.h"

#include <algorithm>

namespace Lead {

using namespace TovixIMG;

namespace {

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
    bool    sound      = true;
    ForEachPictRecord(file, [&](int opcode, Bytes data) {
        if (opcode == Photo) {
            any        = true;
            auto slice = ReadPhoto(data.subspan(std::min<size_t>(data.size(), 4)));
            if (slice)
                pixelsLeft -= int64_t(slice->picture.view.width) * slice->picture.view.height;
            sound = slice && pixelsLeft >= 0;
            if (sound)
                slices.push_back(std::move(*slice));
        }
        return sound && !IsPictPixels(opcode); // behind which other programs look for the words
    });
    if (any && sound)
        picture = slices.size() == 1 ? slices.front().picture : Join(slices);
}

} // namespace Lead
