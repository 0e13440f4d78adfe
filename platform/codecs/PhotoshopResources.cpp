#include "platform/codecs/PhotoshopResources.h"

#include "platform/base/ByteReader.h"
#include "platform/base/Text.h"
#include "platform/codecs/Streams.h"

#include <algorithm>

namespace TovixIMG {

// Names and data are padded to even lengths, though not by all programs at the very end.
bool ForEachResource(Bytes resources, const SeeResource& see) {
    constexpr size_t leastSize = 12;
    ByteReader       reader(resources);
    while (reader.Left() >= leastSize) {
        const bool  isOurs = StartsWith(reader.Block(4), "8BIM"); // others have the same frame
        const int   id     = reader.BigU16();
        const Bytes name   = reader.Block(reader.U8());
        reader.Take(1 - name.size() % 2);
        const Bytes data = reader.Block(reader.BigU32());
        if (reader.IsBad())
            return false;
        reader.Take(std::min(data.size() % 2, reader.Left()));
        if (isOurs)
            see(id, {reinterpret_cast<const char*>(name.data()), name.size()}, data);
    }
    return true;
}

// Each channel has a record, whose kind stands behind the colour in which it is shown. Newer files repeat the
// records in another width, after a version.
std::string DescribeLostSpots(Bytes resources) {
    constexpr int  shown = 1007, shownNewer = 1077;
    constexpr BYTE spot  = 2;
    std::ptrdiff_t count = 0;
    ForEachResource(resources, [&](int id, std::string_view, Bytes data) {
        if (id != shown && id != shownNewer)
            return;
        constexpr size_t beforeKind = 12, versionSize = 4;
        ByteReader       records(id == shown ? data : data.subspan(std::min(versionSize, data.size())));
        std::ptrdiff_t   found = 0;
        while (records.Take(beforeKind)) {
            found += records.U8() == spot;
            records.Take(id == shown);
        }
        count = std::max(count, found);
    });
    return count ? FormatA("it has spot colours (%d), which are left out", int(count)) : "";
}

Bytes GetPsdResources(Bytes file) {
    constexpr size_t headerSize = 26;
    ByteReader       reader(file);
    reader.Take(headerSize);
    reader.Take(reader.BigU32()); // the palette
    return StartsWith(file, "8BPS") ? reader.Block(reader.BigU32()) : Bytes();
}

} // namespace TovixIMG
