#include "platform/metadata/JpegSegments.h"

#include <cstring>

namespace ImageMetaData {

std::optional<Bytes> JpegSegment::GetContent(BYTE wanted, std::string_view name) const {
    const Bytes content = whole.subspan(4);
    if (marker != wanted || content.size() <= name.size() ||
        std::memcmp(content.data(), name.data(), name.size()) != 0 || content[name.size()] != 0)
        return {};
    return content.subspan(name.size() + 1);
}

std::optional<std::vector<JpegSegment>> ListJpegSegments(Bytes file) {
    constexpr BYTE lead = 0xFF, startOfImage = 0xD8, startOfScan = 0xDA;
    if (file.size() < 2 || file[0] != lead || file[1] != startOfImage)
        return {};

    std::vector<JpegSegment> segments;
    for (Bytes rest = file.subspan(2); rest.size() >= 4;) {
        if (rest[0] != lead || rest[1] == lead || rest[1] == 0) { // padding, which decoders pass over too
            rest = rest.subspan(1);
            continue;
        }
        if (rest[1] == startOfScan)
            return segments;
        const size_t length = 2 + (rest[2] << 8 | rest[3]);
        if (length < 4 || length > rest.size())
            break;
        segments.push_back({rest[1], rest.first(length)});
        rest = rest.subspan(length);
    }
    return {};
}

} // namespace ImageMetaData
