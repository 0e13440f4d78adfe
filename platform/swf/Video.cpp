#include "platform/swf/Video.h"

#include "platform/base/ByteReader.h"
#include "platform/swf/Bits.h"

#include <algorithm>
#include <bit>

namespace TovixSWF {

namespace {

enum Codec { H263 = 2, Screen, Vp6, Vp6WithAlpha };

// Of the data tag; 0: it has none that makes sense.
double FindNumber(std::span<const BYTE> data, std::string_view name) {
    const std::string key = std::string{'\0', char(name.size())}.append(name) + '\0';
    ByteReader        in({std::ranges::search(data, key).end(), data.end()});
    const uint64_t    high   = in.BigU32();
    const double      number = std::bit_cast<double>(high << 32 | in.BigU32());
    return !in.IsBad() && number > 0 && number <= 65535 ? number : 0;
}

// For files without a data tag
CSize GetSizeOfPacket(int codec, const Bytes& packet) {
    BitReader in(packet);
    if (codec == H263) {
        constexpr CSize standard[] = {{352, 288}, {176, 144}, {128, 96}, {320, 240}, {160, 120}, {}};
        in.Bits(30);
        const int form = int(in.Bits(3));
        return form >= 2 ? standard[form - 2] : CSize{int(in.Bits(8 << form)), int(in.Bits(8 << form))};
    }
    if (codec == Screen)
        return in.U8(), CSize{int(in.Bits(16) & 0xFFF), int(in.Bits(16) & 0xFFF)};
    in.Block(codec == Vp6WithAlpha ? 3 : 0);
    const int head = in.U16();
    in.Block(head & 1 || !(head & 0x600) ? 2 : 0); // where its second part starts
    const int rows = in.U8();
    return {16 * in.U8(), 16 * rows};
}

} // namespace

std::optional<Video> ReadVideo(std::span<const BYTE> file) {
    enum { VideoTag = 9, DataTag = 18, NoPicture = 5 };
    ByteReader in(file);
    if (!std::ranges::equal(in.Block(3), std::string_view("FLV")) || !in.Take(2))
        return {};
    in.Take(size_t(in.BigU32()) - 9);

    Video    video;
    uint32_t firstTime = 0, lastTime = 0;
    while (in.Take(4)) {
        const uint32_t head = in.BigU32(), time = std::rotr(in.BigU32(), 8);
        in.Take(3);
        const size_t left = in.Left();
        const auto   data = in.Block(head & 0xFFFFFF);
        video.isCut       = left && in.IsBad();
        if (head >> 24 == DataTag && !video.size.cx) {
            video.size = {int(FindNumber(data, "width")), int(FindNumber(data, "height"))};
            video.rate = FindNumber(data, "framerate");
        } else if (head >> 24 == VideoTag && data.size() >= 2 && data[0] >> 4 != NoPicture) {
            if (video.packets.empty()) {
                video.codec = data[0] & 15;
                firstTime   = time;
            }
            if (video.codec != (data[0] & 15) || video.codec < H263 || video.codec > Vp6WithAlpha)
                return {};
            lastTime = time;
            video.packets.emplace_back(data.begin() + (video.codec == Screen ? 0
                                                       : video.codec == H263 ? 1
                                                                             : 2),
                                       data.end());
        }
    }
    if (video.packets.empty())
        return {};
    if (!video.size.cx || !video.size.cy)
        video.size = GetSizeOfPacket(video.codec, video.packets.front());
    if (!video.rate)
        video.rate =
            lastTime > firstTime ? double(video.packets.size() - 1) * 1000 / (lastTime - firstTime) : 12;
    return video.size.cx && video.size.cy ? std::optional(std::move(video)) : std::nullopt;
}

} // namespace TovixSWF
