#include "platform/swf/Import.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/swf/Bits.h"
#include "platform/swf/Reader.h"
#include "platform/swf/Writer.h"

#include <algorithm>
#include <set>

namespace TovixSWF {

namespace {

class Copier {
public:
    Copier(const Movie& read, const Layout& places) : movie(read), layout(places) {}

    Imported Copy();

private:
    void CopySprite(int id, BitReader);
    void CopyControl(Bytes& to, Tag, std::span<const BYTE>);

    const Movie&  movie;
    const Layout& layout;
    Imported      copy;
    std::set<Tag> dropped;
};

bool IsControl(Tag tag) {
    using enum Tag;
    constexpr Tag controls[] = {ShowFrame,   Place1,      Place2,    Place3,     Remove1,
                                Remove2,     Script,      Label,     StartSound, StreamHead1,
                                StreamHead2, StreamBlock, VideoFrame};
    return std::ranges::count(controls, tag);
}

Imported Copier::Copy() {
    copy.version = movie.version;
    copy.frames  = int(movie.timeline.frames.size());
    std::span<const BYTE> jpegTables;
    for (const Layout::Entry& entry : layout.tags) {
        const auto body = std::span(layout.bytes).subspan(entry.body, entry.end - entry.body);
        BitReader  in(body);
        if (!entry.known) {
            dropped.insert(entry.tag);
        } else if (IsControl(entry.tag)) {
            CopyControl(copy.timeline, entry.tag, body);
        } else if (entry.tag == Tag::Sprite) {
            const int id = in.U16();
            CopySprite(id, in);
        } else if (entry.tag == Tag::JpegBody) { // a movie has only one set of tables
            Bytes whole;
            BitWriter(whole).U16(in.U16()).Block(jpegTables).Block(in.Rest());
            AppendTag(copy.definitions, Tag::Jpeg, whole);
        } else if (entry.tag == Tag::JpegTables) {
            jpegTables = body;
        } else if (entry.tag != Tag::Background && entry.tag != Tag::Attributes &&
                   entry.tag != Tag::Protect && entry.tag != Tag::Metadata) {
            AppendTag(copy.definitions, entry.tag, body);
        }
    }
    std::string kinds;
    for (const Tag tag : dropped)
        kinds += FormatA(" %d", int(tag));
    if (!kinds.empty())
        TCTraceError("Tags of these kinds were left out of an imported movie:" + kinds);
    return std::move(copy);
}

void Copier::CopySprite(int id, BitReader in) {
    Bytes sprite;
    BitWriter(sprite).U16(id).U16(in.U16());
    while (const int head = in.U16()) {
        const Tag  tag  = Tag(head >> 6);
        const auto body = in.Block((head & 63) == 63 ? in.U32() : head & 63);
        if (tag == Tag::End)
            break;
        if (IsControl(tag))
            CopyControl(sprite, tag, body);
        else
            dropped.insert(tag);
    }
    AppendTag(sprite, Tag::End, {});
    AppendTag(copy.definitions, Tag::Sprite, sprite);
}

// Below version 6 the flags of clip events have half the width.
void Copier::CopyControl(Bytes& to, Tag tag, std::span<const BYTE> body) {
    const size_t start  = size_t(body.data() - layout.bytes.data());
    const auto   events = std::ranges::lower_bound(layout.clipEvents, start);
    if (movie.version >= 6 || events == layout.clipEvents.end() || *events >= start + body.size())
        return AppendTag(to, tag, body);
    Bytes     wide;
    BitWriter out(wide);
    BitReader in(body);
    out.Block(in.Block(*events - start + 2));
    out.U32(in.U16());
    while (const int flags = in.U16()) {
        const auto code = in.Block(in.U32());
        out.U32(flags).U32(uint32_t(code.size())).Block(code);
    }
    out.U32(0);
    AppendTag(to, tag, wide);
    copy.version = 6;
}

} // namespace

std::optional<Imported> Import(std::span<const BYTE> file, int& nextId) {
    Layout     layout;
    const auto movie = Read(file, layout);
    if (!movie || movie->damaged)
        return {};
    std::map<int, int> numbers;
    for (const size_t at : layout.numbers) {
        BYTE* const field         = &layout.bytes[at];
        const int   old           = field[0] | field[1] << 8;
        const auto [entry, fresh] = numbers.try_emplace(old, nextId);
        nextId += fresh;
        field[0] = BYTE(entry->second);
        field[1] = BYTE(entry->second >> 8);
    }
    return Copier(*movie, layout).Copy();
}

} // namespace TovixSWF
