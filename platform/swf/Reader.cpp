#include "platform/swf/Reader.h"

#include "platform/base/ByteReader.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/File.h"
#include "platform/swf/Bits.h"

#include <zlib.h>

#include <algorithm>
#include <memory>

namespace TovixSWF {

namespace {

constexpr size_t HeadBytes = 8;

// What follows the head. Memory grows with what really comes, not with what the head promises.
Bytes Inflate(std::span<const BYTE> packed, size_t most) {
    z_stream stream = {};
    if (inflateInit(&stream) != Z_OK)
        throw std::bad_alloc();
    const std::unique_ptr<z_stream, int (*)(z_stream*)> ending(&stream, inflateEnd);
    stream.next_in  = const_cast<BYTE*>(packed.data());
    stream.avail_in = Clamp<uInt>(packed.size());
    Bytes bytes;
    for (int answer = Z_OK; answer == Z_OK && stream.total_out < most;) {
        bytes.resize(std::min(most, 2 * stream.total_out + 65536));
        stream.next_out  = bytes.data() + stream.total_out;
        stream.avail_out = uInt(bytes.size() - stream.total_out);
        answer           = inflate(&stream, Z_NO_FLUSH);
    }
    bytes.resize(stream.total_out);
    return bytes;
}

Bytes Copy(std::span<const BYTE> bytes) { return {bytes.begin(), bytes.end()}; }

// Of a script, its events by our numbers
template <class FlagOf>
uint32_t Events(uint32_t flags, int count, FlagOf flagOf) {
    uint32_t events = 0;
    for (int event = 0; event < count; ++event)
        events |= uint32_t((flags & flagOf(event)) != 0) << event;
    return events;
}

class Parser {
public:
    Parser(Movie& target, Layout& places) : movie(target), layout(places) {}

    bool ReadTimeline(BitReader&, Sprite&, bool main); // false: its end is missing

private:
    bool ReadControl(Tag, BitReader&, Frame&);
    bool ReadDefinition(Tag, BitReader&);

    Place ReadPlace(BitReader&, Tag);
    void  ReadClipScripts(BitReader&, Place&);
    void  SkipFilters(BitReader&);

    Shape            ReadShape(BitReader&, int level);
    ShapeLayer       ReadStyles(BitReader&, int level);
    Fill             ReadFill(BitReader&, int level, Fill* end = nullptr);
    Line             ReadLine(BitReader&, int level, Line* end = nullptr);
    void             ReadEdges(BitReader&, Shape&, int level);
    ShapeTween       ReadShapeTween(BitReader&, int level);
    Bitmap           ReadBitmap(BitReader&, Tag);
    Font             ReadFont(BitReader&, Tag);
    std::vector<Run> ReadGlyph(std::span<const BYTE>);
    void             ReadFontInfo(BitReader&, Tag);
    void             ReadCodes(BitReader&, Font&, bool wide);
    Text             ReadText(BitReader&, bool withAlpha);
    TextField        ReadTextField(BitReader&);
    Button           ReadButton(BitReader&, bool scripted);

    size_t      Offset(const BitReader& in) const { return size_t(in.Here() - layout.bytes.data()); }
    int         ReadId(BitReader&);
    std::string ReadName(BitReader&);

    // A few bits of a file become a record of many bytes. False, and the reader is bad: there were too many.
    template <class Record>
    bool Afford(BitReader& in) {
        allowance -= int64_t(sizeof(Record));
        if (allowance < 0)
            in.Fail();
        return !in.IsBad();
    }

    template <class Kind>
    void Define(BitReader& in, int id, Kind character) {
        if (Afford<Character>(in))
            movie.characters.try_emplace(id, std::move(character));
    }

    Movie&                movie;
    Layout&               layout;
    std::span<const BYTE> jpegTables;
    int64_t               allowance = MostMovieBytes;
};

int Parser::ReadId(BitReader& in) {
    const size_t at = Offset(in);
    const int    id = in.U16();
    if (Afford<size_t>(in) && id != NoCharacter)
        layout.numbers.push_back(at);
    return id;
}

std::string Parser::ReadName(BitReader& in) {
    return movie.version >= 6 ? in.String() : ToUtf8(FromCodePage(in.String(), 0));
}

bool Parser::ReadTimeline(BitReader& in, Sprite& sprite, bool main) {
    Frame frame;
    bool  ends = false;
    while (in.Left() && Afford<Layout::Entry>(in)) {
        const int    head = in.U16();
        const Tag    tag  = Tag(head >> 6);
        const size_t size = (head & 63) == 63 ? in.U32() : head & 63;
        const size_t from = Offset(in);
        BitReader    body(in.Block(size));
        ends = !in.IsBad() && tag == Tag::End;
        if (in.IsBad() || ends)
            break;
        if (tag == Tag::ShowFrame && std::ssize(sprite.frames) < MostFrames && Afford<Frame>(in))
            sprite.frames.push_back(std::exchange(frame, {}));
        const bool known =
            tag == Tag::ShowFrame || ReadControl(tag, body, frame) || (main && ReadDefinition(tag, body));
        movie.damaged |= body.IsBad();
        if (main)
            layout.tags.push_back({tag, from, from + size, known});
    }
    movie.damaged |= in.IsBad();
    if (sprite.frames.empty())
        sprite.frames.push_back(std::move(frame));
    return ends;
}

bool Parser::ReadControl(Tag tag, BitReader& in, Frame& frame) {
    const auto add = [&]<class Record>(std::vector<Record>& list, auto record) {
        if (Afford<Record>(in))
            list.emplace_back(std::move(record));
    };
    switch (tag) {
    case Tag::Place1:
    case Tag::Place2:
    case Tag::Place3:
        add(frame.changes, ReadPlace(in, tag));
        return true;
    case Tag::Remove1:
        ReadId(in);
        [[fallthrough]];
    case Tag::Remove2:
        add(frame.changes, Remove{in.U16()});
        return true;
    case Tag::Script:
        add(frame.scripts, Copy(in.Rest()));
        return true;
    case Tag::InitScript:
        add(frame.initScripts, InitScript{ReadId(in), Copy(in.Rest())});
        return true;
    case Tag::StartSound:
        add(frame.sounds, ReadId(in));
        return true;
    case Tag::Label:
        frame.label = ReadName(in);
        return true;
    case Tag::VideoFrame:
        ReadId(in);
        return true;
    case Tag::StreamHead1:
    case Tag::StreamHead2:
    case Tag::StreamBlock:
        return true;
    default:
        return false;
    }
}

bool Parser::ReadDefinition(Tag tag, BitReader& in) {
    const auto define = [&](auto read) {
        const int id = ReadId(in);
        Define(in, id, read());
        return true;
    };
    switch (tag) {
    case Tag::Shape1:
    case Tag::Shape2:
        return define([&] { return ReadShape(in, tag == Tag::Shape1 ? 1 : 2); });
    case Tag::Shape3:
    case Tag::Shape4:
        return define([&] { return ReadShape(in, tag == Tag::Shape3 ? 3 : 4); });
    case Tag::ShapeTween1:
    case Tag::ShapeTween2:
        return define([&] { return ReadShapeTween(in, tag == Tag::ShapeTween1 ? 3 : 4); });
    case Tag::JpegBody:
    case Tag::Jpeg:
    case Tag::JpegWithAlpha:
    case Tag::Bitmap:
    case Tag::BitmapWithAlpha:
        return define([&] { return ReadBitmap(in, tag); });
    case Tag::Font1:
    case Tag::Font2:
    case Tag::Font3:
        return define([&] { return ReadFont(in, tag); });
    case Tag::Text1:
    case Tag::Text2:
        return define([&] { return ReadText(in, tag == Tag::Text2); });
    case Tag::EditText:
        return define([&] { return ReadTextField(in); });
    case Tag::FontInfo1:
    case Tag::FontInfo2:
        ReadFontInfo(in, tag);
        return true;
    case Tag::Button1:
    case Tag::Button2:
        return define([&] { return ReadButton(in, tag == Tag::Button2); });
    case Tag::Sprite:
        return define([&] {
            Sprite sprite;
            in.U16();
            ReadTimeline(in, sprite, false);
            return sprite;
        });
    case Tag::Sound:
        return define(
            [&] { return Sound{int(in.Bits(4)), int(in.Bits(2)), in.Flag(), in.Flag(), in.U32(), {}}; });
    case Tag::Video:
        return define([&] {
            Video video;
            in.U16();
            video.size.cx = in.U16();
            video.size.cy = in.U16();
            video.codec   = in.U16() >> 8;
            return video;
        });
    case Tag::JpegTables:
        jpegTables = in.Rest();
        return true;
    case Tag::Background:
        if (!movie.background) // the first counts
            movie.background = in.Rgb(false);
        return true;
    case Tag::Export:
        for (int count = in.U16(); count > 0 && Afford<std::string[3]>(in); --count) {
            const int id = ReadId(in);
            movie.exports.try_emplace(ReadName(in), id);
        }
        return true;

    // Of the rest only the numbers are noted.
    case Tag::ButtonSound:
        ReadId(in);
        for (int state = 0; state < 4 && in.Left(); ++state) {
            if (!BitReader(in).U16()) { // no sound
                in.U16();
                continue;
            }
            ReadId(in);
            const int has = in.U8(); // a start, an end, loops, an envelope
            in.Block((has & 1) * 4 + (has & 2) * 2 + (has & 4) / 2);
            in.Block(has & 8 ? in.U8() * 8 : 0);
        }
        return true;
    case Tag::ButtonColours:
    case Tag::ScalingGrid:
        ReadId(in);
        return true;
    case Tag::Attributes:
        movie.newerScripts = in.U8() & 8;
        return true;
    case Tag::Protect:
    case Tag::Metadata:
        return true;
    default:
        return false;
    }
}

Place Parser::ReadPlace(BitReader& in, Tag tag) {
    Place place;
    if (tag == Tag::Place1) {
        place.id     = ReadId(in);
        place.depth  = in.U16();
        place.matrix = in.Matrix();
        if (in.Left())
            place.colours = in.Colours(false);
        return place;
    }
    const int flags = in.U8(), more = tag == Tag::Place3 ? in.U8() : 0;
    place.move  = flags & PlaceMove;
    place.depth = in.U16();
    if (more & PlaceClassName)
        in.String();
    if (flags & PlaceId)
        place.id = ReadId(in);
    if (flags & PlaceMatrix)
        place.matrix = in.Matrix();
    if (flags & PlaceColours)
        place.colours = in.Colours(true);
    if (flags & PlaceRatio)
        place.ratio = in.U16();
    if (flags & PlaceName)
        place.name = ReadName(in);
    if (flags & PlaceClipDepth)
        place.clipDepth = in.U16();
    if (more & PlaceFilters)
        SkipFilters(in);
    if (more & PlaceBlend) {
        place.blend = Blend(in.U8());
        movie.blends |= *place.blend > Blend::Layer;
    }
    in.Block(more & PlaceCached ? 1 : 0);
    if (more & PlaceVisible)
        place.visible = in.U8() != 0;
    in.Block(more & PlaceBackdrop ? 4 : 0);
    if (flags & PlaceScripts)
        ReadClipScripts(in, place);
    return place;
}

void Parser::ReadClipScripts(BitReader& in, Place& place) {
    const auto readFlags = [&] { return movie.version >= 6 ? in.U32() : uint32_t(in.U16()); };
    layout.clipEvents.push_back(Offset(in));
    in.U16();
    readFlags();
    while (in.Left() && Afford<EventScript>(in)) {
        const uint32_t flags = readFlags();
        if (!flags)
            break;
        BitReader   body(in.Block(in.U32()));
        EventScript script;
        script.events = Events(flags, ClipEventCount, ClipEventFlag);
        script.key    = script.RunsOn(ClipKeyPress) ? body.U8() : 0;
        script.code   = Copy(body.Rest());
        place.scripts.push_back(std::move(script));
    }
}

void Parser::SkipFilters(BitReader& in) {
    enum { Shadow, Blur, Glow, Bevel, GradientGlow, Convolution, ColourMatrix, GradientBevel };
    constexpr size_t fixedBytes[] = {23, 9, 15, 27, 19, 13, 80, 19};
    for (int count = in.U8(); count > 0; --count) {
        const int kind = in.U8();
        if (kind > GradientBevel)
            return in.Fail();
        if (kind == GradientGlow || kind == GradientBevel)
            in.Block(5 * in.U8());
        if (kind == Convolution) {
            const int columns = in.U8();
            in.Block(4 * columns * in.U8());
        }
        in.Block(fixedBytes[kind]);
    }
}

Shape Parser::ReadShape(BitReader& in, int level) {
    Shape shape;
    shape.bounds = in.Rect();
    if (level == 4) {
        in.Rect();
        shape.winding = in.U8() & 4;
    }
    shape.layers.push_back(ReadStyles(in, level));
    ReadEdges(in, shape, level);
    return shape;
}

int ReadCount(BitReader& in, int level) {
    const int count = in.U8();
    return count == 255 && level > 1 ? in.U16() : count;
}

ShapeLayer Parser::ReadStyles(BitReader& in, int level) {
    ShapeLayer layer;
    Afford<ShapeLayer>(in);
    for (int count = ReadCount(in, level); count > 0 && Afford<Fill>(in); --count)
        layer.fills.push_back(ReadFill(in, level));
    for (int count = ReadCount(in, level); count > 0 && Afford<Line>(in); --count)
        layer.lines.push_back(ReadLine(in, level));
    return layer;
}

// In a shape tween every value stands twice: for its start and its end.
Fill Parser::ReadFill(BitReader& in, int level, Fill* end) {
    Fill       fill;
    const int  kind = in.U8();
    const auto each = [&](auto read) {
        read(fill);
        if (end)
            read(*end);
    };
    fill.kind = kind >= Fill::Picture && kind <= Fill::Picture + 3 ? Fill::Picture : Fill::Kind(kind);
    if (fill.kind == Fill::Solid) {
        each([&](Fill& one) { one.colour = in.Rgb(level >= 3); });
        return fill;
    }
    if (fill.kind == Fill::Picture) {
        fill.bitmap = ReadId(in);
        fill.tiled  = !(kind & 1);
        fill.smooth = !(kind & 2);
    } else if (kind != Fill::Linear && kind != Fill::Radial && kind != Fill::Focal) {
        in.Fail();
    }
    each([&](Fill& one) { one.matrix = in.Matrix(); });
    if (fill.kind == Fill::Picture)
        return fill;
    const int head = in.U8();
    fill.spread    = head >> 6 <= Fill::Repeat ? Fill::Spread(head >> 6) : Fill::Pad;
    fill.linear    = (head >> 4 & 3) == 1;
    for (int count = head & 15; count > 0; --count)
        each([&](Fill& one) {
            const BYTE ratio = BYTE(in.U8());
            one.stops.push_back({ratio, in.Rgb(level >= 3)});
        });
    if (fill.kind == Fill::Focal)
        each([&](Fill& one) { one.focus = std::clamp(in.I16() / 256.0, -1.0, 1.0); });
    return fill;
}

Line Parser::ReadLine(BitReader& in, int level, Line* end) {
    Line line;
    line.width = in.U16();
    if (end)
        end->width = in.U16();
    bool filled = false;
    if (level == 4) {
        line.cap  = Line::Cap(in.Bits(2) % 3);
        line.join = Line::Join(in.Bits(2) % 3);
        filled    = in.Flag();
        in.U8();
        if (line.join == Line::MitreJoin)
            line.mitre = in.U16() / 256.0;
    }
    if (filled) {
        line.fill = ReadFill(in, level, end ? &end->fill.emplace() : nullptr);
        return line;
    }
    line.colour = in.Rgb(level >= 3);
    if (end)
        end->colour = in.Rgb(level >= 3);
    return line;
}

void Parser::ReadEdges(BitReader& in, Shape& shape, int level) {
    enum { Move = 1, Fill0 = 2, Fill1 = 4, LineStyle = 8, NewStyles = 16 };
    int        widths = in.U8();
    Run        next; // the styles in force, and the pen
    bool       running = false;
    CPoint&    pen     = next.from;
    const auto step    = [&](int width) {
        const int dx = in.Signed(width);
        return CSize(dx, in.Signed(width));
    };
    const auto index = [&](int width, size_t count) {
        const uint32_t number = in.Bits(width);
        return number <= count ? int(number) : 0;
    };
    while (Afford<Edge>(in)) {
        if (in.Flag()) {
            Edge edge;
            edge.curved     = !in.Flag();
            const int width = int(in.Bits(4)) + 2;
            edge.control    = edge.curved ? pen + step(width) : pen;
            if (edge.curved || in.Flag())
                edge.to = edge.control + step(width);
            else
                edge.to = pen + (in.Flag() ? CSize(0, in.Signed(width)) : CSize(in.Signed(width), 0));
            std::vector<Run>& runs = shape.layers.back().runs;
            if (!std::exchange(running, true) && Afford<Run>(in))
                runs.push_back(next);
            if (!in.IsBad())
                runs.back().edges.push_back(edge);
            pen = edge.to;
            continue;
        }
        const uint32_t changes = in.Bits(5);
        if (!changes)
            break;
        running = false;
        if (changes & Move)
            pen = CPoint() + step(int(in.Bits(5)));
        // Numbers that come with new styles mean those.
        const bool fresh = changes & NewStyles && level > 1;
        if (fresh)
            next.fill0 = next.fill1 = next.line = 0;
        const size_t fills = fresh ? SIZE_MAX : shape.layers.back().fills.size();
        const size_t lines = fresh ? SIZE_MAX : shape.layers.back().lines.size();
        if (changes & Fill0)
            next.fill0 = index(widths >> 4, fills);
        if (changes & Fill1)
            next.fill1 = index(widths >> 4, fills);
        if (changes & LineStyle)
            next.line = index(widths & 15, lines);
        if (fresh) {
            const ShapeLayer& layer = shape.layers.emplace_back(ReadStyles(in, level));
            widths                  = in.U8();
            for (int* fill : {&next.fill0, &next.fill1})
                *fill = size_t(*fill) <= layer.fills.size() ? *fill : 0;
            next.line = size_t(next.line) <= layer.lines.size() ? next.line : 0;
        }
    }
}

ShapeTween Parser::ReadShapeTween(BitReader& in, int level) {
    ShapeTween tween;
    tween.from.bounds = in.Rect();
    tween.to.bounds   = in.Rect();
    if (level == 4) {
        in.Rect();
        in.Rect();
        in.U8();
    }
    in.U32(); // where the end's edges are: they follow
    ShapeLayer &from = tween.from.layers.emplace_back(), &to = tween.to.layers.emplace_back();
    for (int count = ReadCount(in, level); count > 0 && Afford<Fill[2]>(in); --count)
        from.fills.push_back(ReadFill(in, level, &to.fills.emplace_back()));
    for (int count = ReadCount(in, level); count > 0 && Afford<Line[2]>(in); --count)
        from.lines.push_back(ReadLine(in, level, &to.lines.emplace_back()));
    ReadEdges(in, tween.from, 1);
    ReadEdges(in, tween.to, 1);
    return tween;
}

Bitmap Parser::ReadBitmap(BitReader& in, Tag tag) {
    Bitmap bitmap;
    bitmap.hasAlpha = tag == Tag::BitmapWithAlpha || tag == Tag::JpegWithAlpha;
    if (tag == Tag::Bitmap || tag == Tag::BitmapWithAlpha) {
        bitmap.form    = Bitmap::Form(in.U8());
        bitmap.size.cx = in.U16();
        bitmap.size.cy = in.U16();
        bitmap.colours = bitmap.form == Bitmap::Palette ? in.U8() + 1 : 0;
        bitmap.data    = Copy(in.Rest());
        if (bitmap.form < Bitmap::Palette || bitmap.form > Bitmap::Rgb32)
            in.Fail();
        return bitmap;
    }
    bitmap.form = Bitmap::Jpeg;
    if (tag == Tag::JpegBody) {
        allowance -= int64_t(jpegTables.size());
        if (Afford<BYTE>(in))
            bitmap.data = Copy(jpegTables);
    }
    BitWriter(bitmap.data).Block(bitmap.hasAlpha ? in.Block(in.U32()) : in.Rest());
    bitmap.alphaPlane = Copy(in.Rest());
    return bitmap;
}

// Some end it with a zero.
std::string ReadFontName(BitReader& in) {
    const std::span<const BYTE> name = in.Block(size_t(in.U8()));
    return {name.begin(), std::ranges::find(name, 0)};
}

Font Parser::ReadFont(BitReader& in, Tag tag) {
    Font font;
    font.em = tag == Tag::Font3 ? 20480 : 1024;
    enum { Bold = 1, Italic = 2, WideCodes = 4, WideOffsets = 8, LaidOut = 128 };
    int flags = 0, count;
    if (tag == Tag::Font1) {
        count = BitReader(in).U16() / 2;
    } else {
        flags       = in.U16();
        font.bold   = flags & Bold;
        font.italic = flags & Italic;
        font.name   = ReadFontName(in);
        count       = in.U16();
    }
    const bool                  wide  = flags & WideOffsets;
    const std::span<const BYTE> table = BitReader(in).Rest();
    while (count-- > 0 && Afford<std::vector<Run>>(in)) {
        const size_t offset = wide ? in.U32() : in.U16();
        font.glyphs.push_back(ReadGlyph(table.subspan(std::min(offset, table.size()))));
    }
    if (tag == Tag::Font1 || font.glyphs.empty())
        return font;
    const size_t codes = wide ? in.U32() : in.U16();
    BitReader    rest(table.subspan(std::min(codes, table.size())));
    ReadCodes(rest, font, flags & WideCodes);
    if (flags & LaidOut) {
        font.ascent  = rest.U16();
        font.descent = rest.U16();
        rest.U16();
        for (size_t i = 0; i < font.glyphs.size() && Afford<int>(rest); ++i)
            font.advances.push_back(rest.I16());
    }
    return font;
}

void Parser::ReadCodes(BitReader& in, Font& font, bool wide) {
    for (size_t i = 0; i < font.glyphs.size() && in.Left() && Afford<int[12]>(in); ++i)
        font.codes.try_emplace(char16_t(wide ? in.U16() : in.U8()), int(i));
}

// What the first kind of font lacks
void Parser::ReadFontInfo(BitReader& in, Tag tag) {
    enum { WideCodes = 1, Bold = 2, Italic = 4 };
    Font* const font = movie.Find<Font>(ReadId(in));
    if (!font)
        return;
    font->name      = ReadFontName(in);
    const int flags = in.U8();
    font->bold      = flags & Bold;
    font->italic    = flags & Italic;
    if (tag == Tag::FontInfo2)
        in.U8();
    ReadCodes(in, *font, flags & WideCodes);
}

std::vector<Run> Parser::ReadGlyph(std::span<const BYTE> bytes) {
    BitReader in(bytes);
    Shape     shape;
    shape.layers.emplace_back().fills.resize(1);
    ReadEdges(in, shape, 1);
    return in.IsBad() ? std::vector<Run>() : std::move(shape.layers.front().runs);
}

Text Parser::ReadText(BitReader& in, bool withAlpha) {
    enum { X = 1, Y = 2, Ink = 4, Face = 8 };
    Text text;
    text.bounds          = in.Rect();
    text.matrix          = in.Matrix();
    const int glyphWidth = in.U8(), advanceWidth = in.U8();
    if (glyphWidth > 32 || advanceWidth > 32)
        in.Fail();
    TextRun next;
    while (const int flags = Afford<TextRun>(in) ? in.U8() : 0) {
        if (flags & Face)
            next.font = ReadId(in);
        if (flags & Ink)
            next.colour = in.Rgb(withAlpha);
        if (flags & X)
            next.origin.x = in.I16();
        if (flags & Y)
            next.origin.y = in.I16();
        if (flags & Face)
            next.height = in.U16();
        TextRun& run = text.runs.emplace_back(next);
        for (int count = in.U8(); count > 0 && Afford<TextRun::Glyph>(in); --count) {
            run.glyphs.push_back({Clamp<int>(in.Bits(glyphWidth)), in.Signed(advanceWidth)});
            next.origin.Offset(run.glyphs.back().advance, 0);
        }
    }
    return text;
}

TextField Parser::ReadTextField(BitReader& in) {
    enum {
        Face      = 1,
        Longest   = 2,
        Ink       = 4,
        Secret    = 16,
        Wraps     = 64,
        HasText   = 128,
        Markup    = 0x200,
        Boxed     = 0x800,
        Layout    = 0x2000,
        Grows     = 0x4000,
        FaceClass = 0x8000
    };
    TextField field;
    field.bounds     = in.Rect();
    const int flags  = in.U16();
    field.secret     = flags & Secret;
    field.look.wraps = flags & Wraps;
    field.markup     = flags & Markup;
    if (flags & Boxed) {
        field.look.border = Colour();
        field.look.ground = {255, 255, 255};
    }
    field.look.grows = flags & Grows;
    if (flags & Face)
        field.font = ReadId(in);
    if (flags & FaceClass)
        in.String();
    if (flags & (Face | FaceClass))
        field.height = in.U16();
    if (flags & Ink)
        field.look.colour = in.Rgb(true);
    if (flags & Longest)
        in.U16();
    if (flags & Layout) {
        field.align       = TextField::Align(in.U8() & 3);
        field.leftMargin  = in.U16();
        field.rightMargin = in.U16();
        field.indent      = in.I16();
        field.leading     = in.I16();
    }
    field.variable = ReadName(in);
    if (flags & HasText)
        field.text = ReadName(in);
    return field;
}

// The first kind of button has one script, for its release.
Button Parser::ReadButton(BitReader& in, bool scripted) {
    enum { Filters = 16, Blend = 32 };
    Button button;
    bool   more = !scripted;
    if (scripted) {
        in.U8();
        more = in.U16();
    }
    while (const int flags = Afford<Button::Part>(in) ? in.U8() : 0) {
        button.parts.push_back(
            {flags & 15, ReadId(in), in.U16(), in.Matrix(), scripted ? in.Colours(true) : ColourTransform()});
        if (scripted && flags & Filters)
            SkipFilters(in);
        if (scripted && flags & Blend)
            in.U8();
    }
    while (more && Afford<EventScript>(in)) {
        const int length    = scripted ? in.U16() : 0;
        const int condition = scripted ? in.U16() : ButtonEventFlag(ButtonRelease);
        more                = length;
        button.scripts.push_back({Events(condition, ButtonEventCount, ButtonEventFlag), condition >> 9,
                                  Copy(more ? in.Block(size_t(length - 4)) : in.Rest())});
    }
    return button;
}

} // namespace

std::optional<Movie> Read(std::span<const BYTE> file, Layout& layout) {
    BitReader head(file);
    const int form = head.U8(), signature = head.U16();
    Movie     movie;
    movie.compressed    = form == 'C';
    movie.version       = head.U8();
    const size_t length = head.U32();
    if (head.IsBad() || (form != 'F' && form != 'C') || signature != ('W' | 'S' << 8))
        return {};
    layout       = {};
    layout.bytes = movie.compressed ? Inflate(head.Rest(), MostMovieBytes)
                                    : Copy(head.Block(std::min(MostMovieBytes, head.Left())));

    BitReader in(layout.bytes);
    movie.stage = in.Rect();
    movie.rate  = in.U16() / 256.0;
    in.U16(); // the frames that are really there count
    if (in.IsBad())
        return {};
    // Some writers miscount the length: a movie with its end is whole.
    if (!Parser(movie, layout).ReadTimeline(in, movie.timeline, true))
        movie.damaged |= HeadBytes + layout.bytes.size() < length;
    return movie;
}

std::optional<Movie> Read(std::span<const BYTE> file) {
    Layout layout;
    return Read(file, layout);
}

std::optional<Movie> ReadFile(const CString& path) {
    const std::optional<Bytes> file   = LoadBytes(path);
    std::optional<Movie>       movie  = file ? Read(*file) : std::nullopt;
    const auto                 isLzma = [&] {
        return std::ranges::equal(ByteReader(*file).Block(3), std::string_view("ZWS"));
    };
    if (!movie)
        TCTraceError(FormatA("%s cannot be played as a movie: %s", ToUtf8(path),
                             !TCFileName(path).Exists() ? "there is no such file"
                             : !file                    ? "it cannot be read, or is too large"
                             : isLzma()                 ? "it is packed by LZMA, which is not read"
                                                        : "it is damaged, or no Flash movie"));
    else if (movie->damaged)
        TCTraceError(ToUtf8(path) + " is not played whole: it is damaged or cut off");
    return movie;
}

std::optional<Bytes> LoadBytes(const CString& path) {
    if (!TCFileName(path).IsRegularFile())
        return {};
    try {
        CFile          file(path, CFile::modeRead);
        const uint64_t length = file.GetLength();
        if (length > MostMovieBytes)
            return {};
        Bytes bytes(length);
        bytes.resize(file.Read(bytes.data(), bytes.size()));
        return bytes;
    } catch (const CFileException&) {
        return {};
    }
}

} // namespace TovixSWF

bool TCSWFHeader::ParseFile(const CString& path) {
    const std::optional<TovixSWF::Movie> movie = TovixSWF::ReadFile(path);
    const CRect                          stage = movie ? movie->stage : CRect();
    size = {stage.Width() / TovixSWF::TwipsPerPixel, stage.Height() / TovixSWF::TwipsPerPixel};
    return movie.has_value();
}
