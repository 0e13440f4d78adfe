#include "platform/swf/Writer.h"

#include "platform/base/Text.h"
#include "platform/common/Compress.h"
#include "platform/swf/Bits.h"

#include <algorithm>
#include <bit>

namespace TovixSWF {

namespace {

struct TooMany {};

int Within(int64_t number, int last) {
    if (number < 0 || number > last)
        throw TooMany();
    return int(number);
}

// write(BitWriter&) gives the body.
template <class Body>
void Append(Bytes& out, Tag tag, Body write) {
    Bytes body;
    body.reserve(256);
    BitWriter bits(body);
    write(bits);
    bits.Align();
    AppendTag(out, tag, body);
}

template <class FlagOf>
uint32_t Flags(const EventScript& script, int count, FlagOf flagOf) {
    uint32_t flags = 0;
    for (int event = 0; event < count; ++event)
        flags |= script.RunsOn(event) ? flagOf(event) : 0;
    return flags;
}

// A script ends in a zero, even one without actions.
std::span<const BYTE> Ended(const Bytes& code) {
    static constexpr BYTE end[] = {0};
    return code.empty() ? std::span<const BYTE>(end) : code;
}

// ---- Shapes

void WriteCount(BitWriter& out, size_t count) {
    count < 255 ? out.U8(int(count)) : out.U8(255).U16(Within(count, 32767));
}

void WriteFill(BitWriter& out, const Fill& fill) {
    if (fill.kind == Fill::Solid) {
        out.U8(fill.kind).Rgb(fill.colour, true);
    } else if (fill.kind == Fill::Picture) {
        out.U8(fill.kind + !fill.tiled + 2 * !fill.smooth).U16(fill.bitmap).Matrix(fill.matrix);
    } else {
        out.U8(fill.kind)
            .Matrix(fill.matrix)
            .U8(fill.spread << 6 | fill.linear << 4 | Within(fill.stops.size(), 15));
        for (const Stop& stop : fill.stops)
            out.U8(stop.ratio).Rgb(stop.colour, true);
        if (fill.kind == Fill::Focal)
            out.U16(RoundHalfUp(fill.focus * 256));
    }
}

CPoint Held(CPoint point) {
    constexpr int reach = BitWriter::Reach;
    return {std::clamp(point.x, -reach, reach), std::clamp(point.y, -reach, reach)};
}

CPoint Middle(CPoint a, CPoint b) { return PointBetween(a, b, 0.5).Round(); }

void WriteEdge(BitWriter& out, CPoint from, const Edge& edge) {
    constexpr int widest = 17;
    const CSize   first  = (edge.curved ? edge.control : edge.to) - from;
    const CSize   second = edge.curved ? edge.to - edge.control : CSize();
    const int     width  = std::max(2, BitWriter::SignedWidth({first.cx, first.cy, second.cx, second.cy}));
    if (width > widest) {
        const CPoint before = Middle(from, edge.control), after = Middle(edge.control, edge.to);
        const CPoint half = edge.curved ? Middle(before, after) : Middle(from, edge.to);
        WriteEdge(out, from, {before, half, edge.curved});
        WriteEdge(out, half, {after, edge.to, edge.curved});
        return;
    }
    out.Flag(true).Flag(!edge.curved).Bits(width - 2, 4);
    if (edge.curved)
        out.Bits(first.cx, width).Bits(first.cy, width).Bits(second.cx, width).Bits(second.cy, width);
    else if (first.cx && first.cy)
        out.Flag(true).Bits(first.cx, width).Bits(first.cy, width);
    else
        out.Flag(false).Flag(!first.cx).Bits(first.cx + first.cy, width);
}

bool IsRound(const Line& line) { return line.cap == Line::RoundCap && line.join == Line::RoundJoin; }

// Other than round ones came with version 8, and a record of their own.
void WriteLine(BitWriter& out, const Line& line, bool hasForm) {
    out.U16(Clamp<uint16_t>(line.width));
    if (hasForm) {
        constexpr int restOfFlags = 10;
        out.Bits(line.cap, 2).Bits(line.join, 2).Bits(0, restOfFlags).Bits(line.cap, 2);
        if (line.join == Line::MitreJoin)
            out.U16(Clamp<uint16_t>(line.mitre * 256));
    }
    out.Rgb(line.colour, true);
}

void WriteShape(BitWriter& out, const Shape& shape, bool hasForms) {
    enum { Move = 1, Fill0 = 2, Fill1 = 4, LineStyle = 8, NewStyles = 16 };
    constexpr int scalingLines = 1;
    out.Rect(shape.bounds);
    if (hasForms) {
        TCRect edges;
        for (const ShapeLayer& layer : shape.layers)
            for (const Run& run : layer.runs) {
                edges |= run.from;
                for (const Edge& edge : run.edges)
                    (edges |= edge.curved ? edge.control : edge.to) |= edge.to;
            }
        out.Rect(edges).U8(scalingLines);
    }
    if (shape.layers.empty())
        out.U16(0).U8(0);
    for (const ShapeLayer& layer : shape.layers) {
        if (&layer != &shape.layers.front())
            out.Bits(NewStyles, 6);
        WriteCount(out, layer.fills.size());
        for (const Fill& fill : layer.fills)
            WriteFill(out, fill);
        WriteCount(out, layer.lines.size());
        for (const Line& line : layer.lines)
            WriteLine(out, line, hasForms);
        const int fillWidth = int(std::bit_width(layer.fills.size()));
        const int lineWidth = int(std::bit_width(layer.lines.size()));
        out.U8(fillWidth << 4 | lineWidth);

        for (const Run& run : layer.runs) {
            CPoint    pen   = Held(run.from);
            const int width = BitWriter::SignedWidth({pen.x, pen.y});
            out.Bits(Move | (fillWidth ? Fill0 | Fill1 : 0) | (lineWidth ? LineStyle : 0), 6);
            out.Bits(width, 5).Bits(pen.x, width).Bits(pen.y, width);
            out.Bits(run.fill0, fillWidth).Bits(run.fill1, fillWidth).Bits(run.line, lineWidth);
            for (const Edge& edge : run.edges) {
                WriteEdge(out, pen, {Held(edge.control), Held(edge.to), edge.curved});
                pen = Held(edge.to);
            }
        }
    }
    out.Bits(0, 6);
}

// ---- What a character or a frame cannot do without

void AddNeeds(const Frame& frame, std::vector<int>& needs) {
    for (const auto& change : frame.changes)
        if (const Place* place = std::get_if<Place>(&change); place && place->id)
            needs.push_back(*place->id);
    for (const InitScript& script : frame.initScripts)
        needs.push_back(script.sprite);
    needs.insert(needs.end(), frame.sounds.begin(), frame.sounds.end());
}

void AddNeeds(const Character& character, std::vector<int>& needs) {
    if (const Shape* shape = std::get_if<Shape>(&character)) {
        for (const ShapeLayer& layer : shape->layers)
            for (const Fill& fill : layer.fills)
                if (fill.kind == Fill::Picture)
                    needs.push_back(fill.bitmap);
    } else if (const Sprite* sprite = std::get_if<Sprite>(&character)) {
        for (const Frame& frame : sprite->frames)
            AddNeeds(frame, needs);
    } else if (const Button* button = std::get_if<Button>(&character)) {
        for (const Button::Part& part : button->parts)
            needs.push_back(part.id);
    }
}

class Encoder {
public:
    explicit Encoder(const Movie& source) : movie(source) {}

    Bytes Encode(); // all that follows the head

private:
    void Require(std::vector<int> needs);

    void Define(int id, const Shape&);
    void Define(int, const ShapeTween&) {} // only the reader makes them
    void Define(int id, const Bitmap&);
    void Define(int id, const Sprite&);
    void Define(int id, const Button&);
    void Define(int id, const Sound&);
    void Define(int id, const Video&);
    void Define(int id, const Imported&);
    void Define(int, const Font&) {}
    void Define(int, const TextField&) {}
    void Define(int, const Text&) {}

    struct Playing {
        int id, frame = 0;
    };
    using Videos = std::map<int, Playing>; // by depth

    void WriteFrame(Bytes&, const Frame&, Videos&);
    void WritePlace(BitWriter&, const Place&) const;

    static bool IsNewer(const Place&);

    std::string Name(const std::string& text) const {
        return movie.version >= 6 ? text : ToCodePage(FromUtf8(text), 0);
    }

    enum State : BYTE { Unseen, Waiting, Written };

    const Movie&       movie;
    Bytes              file;
    std::vector<State> states = std::vector<State>(LastCharacter + 1);
    std::map<int, int> packetsWritten; // by video
};

Bytes Encoder::Encode() {
    const std::vector<Frame>& frames = movie.timeline.frames;
    if (!movie.characters.empty()) {
        Within(movie.characters.begin()->first, LastCharacter);
        Within(movie.characters.rbegin()->first, LastCharacter);
    }
    BitWriter(file)
        .Rect(movie.stage)
        .U16(Clamp<uint16_t>(movie.rate * 256 + 0.5))
        .U16(Within(frames.size(), MostFrames));
    if (movie.version >= 8)
        Append(file, Tag::Attributes, [](BitWriter& out) { out.U32(0); });
    if (movie.background)
        Append(file, Tag::Background, [&](BitWriter& out) { out.Rgb(*movie.background, false); });
    for (const auto& named : movie.exports) {
        Require({named.second});
        Append(file, Tag::Export,
               [&](BitWriter& out) { out.U16(1).U16(named.second).String(Name(named.first)); });
    }
    Videos videos;
    for (const Frame& frame : frames) {
        std::vector<int> needs;
        AddNeeds(frame, needs);
        Require(std::move(needs));
        WriteFrame(file, frame, videos);
    }
    AppendTag(file, Tag::End, {});
    return std::move(file);
}

// Parts first. The list is the stack, since sprites nest as deep as their caller likes.
void Encoder::Require(std::vector<int> needs) {
    std::ranges::reverse(needs);
    while (!needs.empty()) {
        const int  id    = needs.back();
        const auto found = movie.characters.find(id);
        if (found != movie.characters.end() && states[id] == Unseen) {
            const size_t own = needs.size();
            states[id]       = Waiting;
            AddNeeds(found->second, needs);
            std::reverse(needs.begin() + own, needs.end());
            continue;
        }
        needs.pop_back();
        if (found != movie.characters.end() && std::exchange(states[id], Written) == Waiting)
            std::visit([&](const auto& character) { Define(id, character); }, found->second);
    }
}

void Encoder::Define(int id, const Shape& shape) {
    const bool hasForms = movie.version >= 8 && std::ranges::any_of(shape.layers, [](const auto& layer) {
                              return !std::ranges::all_of(layer.lines, IsRound);
                          });
    Append(file, hasForms ? Tag::Shape4 : Tag::Shape3,
           [&](BitWriter& out) { WriteShape(out.U16(id), shape, hasForms); });
}

void Encoder::Define(int id, const Bitmap& bitmap) {
    if (bitmap.form == Bitmap::Jpeg)
        return Append(file, bitmap.hasAlpha ? Tag::JpegWithAlpha : Tag::Jpeg, [&](BitWriter& out) {
            out.U16(id);
            if (bitmap.hasAlpha)
                out.U32(uint32_t(bitmap.data.size()));
            out.Block(bitmap.data).Block(bitmap.alphaPlane);
        });
    Append(file, bitmap.hasAlpha ? Tag::BitmapWithAlpha : Tag::Bitmap, [&](BitWriter& out) {
        out.U16(id).U8(bitmap.form).U16(Within(bitmap.size.cx, 65535)).U16(Within(bitmap.size.cy, 65535));
        if (bitmap.form == Bitmap::Palette)
            out.U8(bitmap.colours - 1);
        out.Block(bitmap.data);
    });
}

void Encoder::Define(int id, const Sprite& sprite) {
    Imported tags;
    Videos   videos;
    tags.frames = Within(sprite.frames.size(), MostFrames);
    for (const Frame& frame : sprite.frames)
        WriteFrame(tags.timeline, frame, videos);
    Define(id, tags);
}

void Encoder::Define(int id, const Imported& tags) {
    BitWriter(file).Block(tags.definitions);
    Append(file, Tag::Sprite,
           [&](BitWriter& out) { out.U16(id).U16(tags.frames).Block(tags.timeline).U16(0); });
}

void Encoder::Define(int id, const Button& button) {
    Bytes     parts;
    BitWriter list(parts);
    for (const Button::Part& part : button.parts)
        list.U8(part.states)
            .U16(part.id)
            .U16(Within(part.depth, LastDepth))
            .Matrix(part.matrix)
            .Colours(part.colours);
    list.U8(0);
    Append(file, Tag::Button2, [&](BitWriter& out) {
        out.U16(id).U8(0).U16(button.scripts.empty() ? 0 : Within(parts.size() + 2, 65535)).Block(parts);
        for (const EventScript& script : button.scripts) {
            out.U16(&script == &button.scripts.back() ? 0 : Within(Ended(script.code).size() + 4, 65535));
            out.U16(int(Flags(script, ButtonEventCount, ButtonEventFlag)) | script.key << 9)
                .Block(Ended(script.code));
        }
    });
}

void Encoder::Define(int id, const Sound& sound) {
    Append(file, Tag::Sound, [&](BitWriter& out) {
        out.U16(id)
            .Bits(sound.form, 4)
            .Bits(sound.rate, 2)
            .Flag(sound.wide)
            .Flag(sound.stereo)
            .U32(sound.samples);
        if (sound.form == Sound::Mp3)
            out.U16(0); // samples to skip
        out.Block(sound.data);
    });
}

void Encoder::Define(int id, const Video& video) {
    Append(file, Tag::Video, [&](BitWriter& out) {
        out.U16(id).U16(Within(video.packets.size(), MostFrames)).U16(video.size.cx).U16(video.size.cy);
        out.U8(0).U8(video.codec);
    });
}

void Encoder::WriteFrame(Bytes& tags, const Frame& frame, Videos& videos) {
    if (!frame.label.empty())
        Append(tags, Tag::Label, [&](BitWriter& out) { out.String(Name(frame.label)); });
    for (const InitScript& script : frame.initScripts)
        Append(tags, Tag::InitScript,
               [&](BitWriter& out) { out.U16(script.sprite).Block(Ended(script.code)); });
    for (const auto& change : frame.changes) {
        if (const Place* place = std::get_if<Place>(&change)) {
            Append(tags, IsNewer(*place) ? Tag::Place3 : Tag::Place2,
                   [&](BitWriter& out) { WritePlace(out, *place); });
            if (place->id && movie.Find<Video>(*place->id))
                videos[place->depth] = {*place->id};
        } else {
            const int depth = Within(std::get<Remove>(change).depth, LastDepth);
            Append(tags, Tag::Remove2, [&](BitWriter& out) { out.U16(depth); });
            videos.erase(depth);
        }
    }
    for (auto& entry : videos) {
        Playing&                  playing = entry.second;
        const std::vector<Bytes>& packets = movie.Find<Video>(playing.id)->packets;
        if (playing.frame >= std::ssize(packets))
            continue;
        if (int& written = packetsWritten[playing.id]; written == playing.frame)
            Append(tags, Tag::VideoFrame,
                   [&](BitWriter& out) { out.U16(playing.id).U16(playing.frame).Block(packets[written++]); });
        Append(tags, Tag::Place2,
               [&](BitWriter& out) { out.U8(PlaceMove | PlaceRatio).U16(entry.first).U16(playing.frame++); });
    }
    constexpr int unlessItPlays = 0x10; // else each loop of the movie would start it over itself
    for (const int sound : frame.sounds)
        Append(tags, Tag::StartSound, [&](BitWriter& out) { out.U16(sound).U8(unlessItPlays); });
    for (const Bytes& code : frame.scripts)
        AppendTag(tags, Tag::Script, Ended(code));
    AppendTag(tags, Tag::ShowFrame, {});
}

// A Place3 has what a Place2 has, and more.
bool Encoder::IsNewer(const Place& place) { return place.blend || place.visible; }

void Encoder::WritePlace(BitWriter& out, const Place& place) const {
    for (const bool given :
         {!place.scripts.empty(), bool(place.clipDepth), bool(place.name), bool(place.ratio),
          bool(place.colours), bool(place.matrix), bool(place.id), place.move})
        out.Flag(given);
    if (IsNewer(place))
        out.U8((place.blend ? PlaceBlend : 0) | (place.visible ? PlaceVisible : 0));
    out.U16(Within(place.depth, LastDepth));
    if (place.id)
        out.U16(*place.id);
    if (place.matrix)
        out.Matrix(*place.matrix);
    if (place.colours)
        out.Colours(*place.colours);
    if (place.ratio)
        out.U16(*place.ratio);
    if (place.name)
        out.String(Name(*place.name));
    if (place.clipDepth)
        out.U16(Clamp<uint16_t>(*place.clipDepth));
    if (place.blend)
        out.U8(int(*place.blend));
    if (place.visible)
        out.U8(*place.visible);
    if (place.scripts.empty())
        return;

    const auto writeFlags = [&](uint32_t flags) {
        movie.version >= 6 ? out.U32(flags) : out.U16(int(flags));
    };
    uint32_t all = 0;
    for (const EventScript& script : place.scripts)
        all |= Flags(script, ClipEventCount, ClipEventFlag);
    out.U16(0);
    writeFlags(all);
    for (const EventScript& script : place.scripts) {
        writeFlags(Flags(script, ClipEventCount, ClipEventFlag));
        out.U32(uint32_t(Ended(script.code).size() + script.RunsOn(ClipKeyPress)));
        if (script.RunsOn(ClipKeyPress))
            out.U8(script.key);
        out.Block(Ended(script.code));
    }
    writeFlags(0);
}

} // namespace

void AppendTag(Bytes& tags, Tag tag, std::span<const BYTE> body) {
    constexpr size_t longForm = 63; // players want it for bitmaps, however small
    const bool       isLong   = body.size() >= longForm || tag == Tag::Bitmap || tag == Tag::BitmapWithAlpha;
    BitWriter        out(tags);
    out.U16(int(tag) << 6 | int(isLong ? longForm : body.size()));
    if (isLong)
        out.U32(uint32_t(body.size()));
    out.Block(body);
}

std::optional<Bytes> Write(const Movie& movie) try {
    const Bytes body   = Encoder(movie).Encode();
    const bool  packed = movie.compressed && movie.version >= 6;
    Bytes       file   = {BYTE(packed ? 'C' : 'F'), 'W', 'S', Clamp<BYTE>(movie.version)};
    BitWriter   out(file);
    out.U32(Within(body.size() + 8, INT32_MAX));
    packed ? out.Block(Deflate(body)) : out.Block(body);
    return file;
} catch (const TooMany&) {
    return {};
}

} // namespace TovixSWF
