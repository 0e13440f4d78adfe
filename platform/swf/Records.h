#pragma once

#include "platform/geometry/Transform.h"

#include <array>
#include <map>
#include <optional>
#include <utility>
#include <variant>

// A movie as plain values: what the reader gives and the writer takes. Lengths are twips, y runs down, and
// depths are those of the file, which count from 1. Texts are UTF-8 whatever the version.
namespace TovixSWF {

using Bytes = std::vector<BYTE>;

constexpr int TwipsPerPixel = 20;
constexpr int NoCharacter   = 65535; // as the bitmap of a fill

struct Colour {
    BYTE r = 0, g = 0, b = 0, a = 255; // straight

    bool operator==(const Colour&) const = default;
};

// channel x multiply / 256 + add, for r, g, b, a
struct ColourTransform {
    std::array<int, 4> multiply = {256, 256, 256, 256}, add = {};

    Colour          ApplyTo(Colour) const;
    ColourTransform operator+(const ColourTransform& after) const;
    bool            IsIdentity() const { return *this == ColourTransform{}; }
    bool            operator==(const ColourTransform&) const = default;
};

// Shapes

struct Stop {
    BYTE   ratio = 0;
    Colour colour;
};

struct Fill {
    enum Kind : BYTE { Solid = 0, Linear = 0x10, Radial = 0x12, Focal = 0x13, Picture = 0x40 };
    enum Spread : BYTE { Pad, Reflect, Repeat };
    static constexpr int GradientReach = 16384;

    Kind              kind = Solid;
    Colour            colour;
    T2DLtGeneral      matrix; // from the square of +-GradientReach, or from the bitmap's pixels, to twips
    std::vector<Stop> stops;
    Spread            spread = Pad;
    bool              linear = false; // between its stops light is mixed, not bytes
    double            focus  = 0;     // -1 to 1, along x
    int               bitmap = NoCharacter;
    bool              tiled = false, smooth = true;
};

struct Line {
    enum Cap : BYTE { RoundCap, NoCap, SquareCap };
    enum Join : BYTE { RoundJoin, BevelJoin, MitreJoin };

    int    width = 0; // never drawn under a pixel
    Colour colour;
    Cap    cap   = RoundCap;
    Join   join  = RoundJoin;
    double mitre = 3;

    std::optional<Fill> fill = {}; // in place of the colour
};

// A straight one, or a quadratic curve. Both points are absolute.
struct Edge {
    CPoint control, to;
    bool   curved = false;
};

// Edges in a row that have the same styles. Styles count from 1 in their layer, 0 is none; the reader gives
// no other numbers. Walking along the edges, fill 0 lies on one side and fill 1 on the other.
struct Run {
    int               fill0 = 0, fill1 = 0, line = 0;
    CPoint            from;
    std::vector<Edge> edges;
};

// Its fills are drawn first, then its lines.
struct ShapeLayer {
    std::vector<Fill> fills;
    std::vector<Line> lines;
    std::vector<Run>  runs;
};

struct Shape {
    CRect                   bounds; // with the lines
    std::vector<ShapeLayer> layers;
    bool                    winding = false; // else even-odd
};

// A shape that turns into another. Both have one layer with as many fills and lines; the end's edges name no
// styles.
struct ShapeTween {
    static constexpr int LastRatio = 65535;

    Shape At(int ratio) const;
    CRect GetBounds(int ratio) const;

    Shape from, to;
};

// Still packed, as in the file; see Pixels.h.
struct Bitmap {
    enum Form : BYTE { Jpeg = 0, Palette = 3, Rgb15 = 4, Rgb32 = 5 };

    Form  form     = Rgb32;
    bool  hasAlpha = true;
    CSize size;        // a JPEG has it in its data
    int   colours = 0; // of the palette
    Bytes data;
    Bytes alphaPlane; // beside a JPEG, packed
};

// Text

struct Font {
    int                           em = 1024;
    std::vector<std::vector<Run>> glyphs; // the inside is style 1, as fill 0 or fill 1

    // For text fields; what follows the codes is in parts of the em, and missing where there are no advances.
    std::string             name = {};
    bool                    bold = false, italic = false;
    std::map<char16_t, int> codes  = {}; // to glyphs
    int                     ascent = 0, descent = 0;
    std::vector<int>        advances = {}; // of the glyphs
};

struct TextRun {
    struct Glyph {
        int index = 0, advance = 0; // the index is not checked against the font
    };

    int                font = NoCharacter, height = 0;
    Colour             colour;
    CPoint             origin; // of the first glyph
    std::vector<Glyph> glyphs;
};

struct Text {
    CRect                bounds;
    T2DLtGeneral         matrix;
    std::vector<TextRun> runs;
};

// Text that is laid out when it is shown
struct TextField {
    enum Align : BYTE { Left, Right, Centre, Justify };

    struct Look {
        Colour                colour;
        std::optional<Colour> border, ground;
        bool                  wraps = false, grows = false;

        bool operator==(const Look&) const = default;
    };

    CRect       bounds;
    int         font = NoCharacter, height = 240;
    Look        look; // at first
    Align       align      = Left;
    int         leftMargin = 0, rightMargin = 0, indent = 0, leading = 0; // the indent is of first lines
    bool        secret = false;
    bool        markup = false; // the text has tags
    std::string variable;       // of a script, which it shows
    std::string text;

    // In place of what the font says
    std::string         face;
    std::optional<bool> bold, italic;
    bool                underlined = false;
};

// Timelines

enum ClipEvent {
    ClipKeyUp,
    ClipKeyDown,
    ClipMouseUp,
    ClipMouseDown,
    ClipMouseMove,
    ClipUnload,
    ClipEnterFrame,
    ClipLoad,
    ClipDragOver,
    ClipRollOut,
    ClipRollOver,
    ClipReleaseOutside,
    ClipRelease,
    ClipPress,
    ClipInitialize,
    ClipData,
    ClipConstruct,
    ClipKeyPress,
    ClipDragOut,
    ClipEventCount
};

enum ButtonEvent {
    ButtonRollOver,
    ButtonRollOut,
    ButtonPress,
    ButtonRelease,
    ButtonDragOver,
    ButtonDragOut,
    ButtonReleaseOutside,
    ButtonEventCount
};

struct EventScript {
    uint32_t events = 0; // bit n: the ClipEvent or ButtonEvent n
    int      key    = 0; // for ClipKeyPress; of a button: not 0 when this key runs it too
    Bytes    code;

    bool RunsOn(int event) const { return events >> event & 1; }
};

// How an instance meets what lies under it; 0 and 1 are plain
enum class Blend : BYTE {
    Plain = 1,
    Layer, // plain, but as one picture
    Multiply,
    Screen,
    Lighten,
    Darken,
    Difference,
    Add,
    Subtract,
    Invert,
    Alpha,
    Erase,
    Overlay,
    HardLight
};

// Without `move` a new instance of `id`. With it the instance at the depth takes what is given.
struct Place {
    int                            depth = 0;
    bool                           move  = false;
    std::optional<int>             id, ratio, clipDepth;
    std::optional<T2DLtGeneral>    matrix;
    std::optional<ColourTransform> colours;
    std::optional<std::string>     name;
    std::optional<Blend>           blend;   // both need
    std::optional<bool>            visible; // version 8
    std::vector<EventScript>       scripts;
};

struct Remove {
    int depth = 0;
};

// Runs once in a movie, before the other scripts of its frame.
struct InitScript {
    int   sprite = 0;
    Bytes code;
};

struct Frame {
    std::vector<std::variant<Place, Remove>> changes; // in their order
    std::vector<Bytes>                       scripts; // after the changes
    std::vector<InitScript>                  initScripts;
    std::vector<int>                         sounds; // that start here
    std::string                              label;
};

// From the reader it has one frame at least. It may hold itself, and numbers that nothing has.
struct Sprite {
    std::vector<Frame> frames;
};

struct Button {
    enum State { Up = 1, Over = 2, Down = 4, Hit = 8 };

    struct Part {
        int             states = 0, id = 0, depth = 1;
        T2DLtGeneral    matrix;
        ColourTransform colours;
    };

    std::vector<Part>        parts;
    std::vector<EventScript> scripts;
};

// Sound and video. The reader leaves their data out.

struct Sound {
    enum Form { Mp3 = 2, Pcm = 3 };
    static constexpr int Rates[4] = {5512, 11025, 22050, 44100};

    int      form = Pcm, rate = 3; // an index into Rates
    bool     wide = true, stereo = false;
    uint32_t samples = 0; // of each channel
    Bytes    data;
};

struct Video {
    CSize              size; // pixels
    int                codec = 0;
    double             rate  = 0;
    std::vector<Bytes> packets;       // one for each frame
    bool               isCut = false; // the file ends within a frame
};

// Another movie, made a sprite of this one; see Import.h. The reader never gives one.
struct Imported {
    Bytes definitions, timeline; // whole tags; the timeline without its end
    int   frames = 0, version = 0;
};

using Character =
    std::variant<Shape, ShapeTween, Bitmap, Font, Text, TextField, Sprite, Button, Sound, Video, Imported>;

struct Movie {
    int                        version    = 6;
    bool                       compressed = false;
    CRect                      stage;
    double                     rate = 12; // frames a second; a file may say 0
    std::optional<Colour>      background;
    bool                       blends = false; // some instance does, so the background matters
    Sprite                     timeline;
    std::map<int, Character>   characters;
    std::map<std::string, int> exports;
    bool damaged      = false; // the reader passed over something that it knows, or the end is cut
    bool newerScripts = false; // in another byte code, which is not read

    // Null where the number is free, or stands for another kind
    template <class Kind>
    const Kind* Find(int id) const {
        const auto found = characters.find(id);
        return found == characters.end() ? nullptr : std::get_if<Kind>(&found->second);
    }
    template <class Kind>
    Kind* Find(int id) {
        return const_cast<Kind*>(std::as_const(*this).template Find<Kind>(id));
    }
};

} // namespace TovixSWF
