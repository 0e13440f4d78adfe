#pragma once

#include "platform/fonts/ShapeText.h"
#include "platform/pdf/Objects.h"

#include <array>
#include <set>

namespace TovixPDF {

struct Font;

struct Colour {
    enum Space { Grey, Rgb, Cmyk, Spot } space = Grey;

    std::array<double, 8> levels = {}; // 0 to 1; of a spot colour, the tint
    Ref                   spot;        // from Document::MakeSpotColour or MixInks
    unsigned              inks = 1;    // of that

    std::span<const double> Levels() const {
        return {levels.data(), space == Rgb ? 3u : space == Cmyk ? 4u : space == Spot ? inks : 1u};
    }
    bool operator==(const Colour&) const = default;
};

struct Line {
    enum Join { Mitred, RoundJoin, Bevelled };
    enum Cap { Butt, RoundCap, Square };

    double              width = 1, miterLimit = 10;
    Join                join = Mitred;
    Cap                 cap  = Butt;
    std::vector<double> dashes;
};

// How paint meets what lies beneath
struct Effects {
    bool             overprint   = false;
    BYTE             fillOpacity = 255, strokeOpacity = 255;
    std::string_view blendMode = "Normal"; // of lasting storage

    auto operator<=>(const Effects&) const = default;
};

// An image or a template that is in the file
struct Picture {
    Ref    object;
    double width = 0, height = 0; // pixels of an image, points of a template
    bool   isTemplate = false;
};

// In thousandths of a point, y up
struct Point {
    int64_t x = 0, y = 0;
};

struct TextRun {
    const TovixFonts::FontSize&             size;
    std::span<const TovixFonts::GlyphPlace> glyphs;
    std::u16string_view                     text;            // what a reader copies
    bool                                    byGlyph = false; // the glyphs were not chosen from the text
};

// The operators of a page or a template. It writes only the state that has changed.
class Content {
public:
    explicit Content(Document&);

    void Save();
    void Restore(); // without a save: nothing
    void Concat(const T2DLtGeneral&);

    void        SetFill(const Colour&);
    void        SetStroke(const Colour&);
    void        SetLine(const Line&);
    const Line& GetLine() const { return state.line; }
    Effects&    GetEffects() { return state.wanted; } // changes count from the next object on

    // A path; no state may change between its start and the call that ends it.
    void MoveTo(Point);
    void LineTo(Point);
    void CurveTo(Point, Point, Point);
    void Rectangle(Point from, Point opposite); // first along x
    void ClosePath();
    void Paint(bool fill, bool stroke, bool evenOdd = false);
    void Clip(bool evenOdd = false); // without a path, nothing stays visible

    // Fills the clip; beyond both ends their colours go on. Those are of one space, and their places go up
    // from 0 to 1.
    struct Stop {
        double place;
        Colour colour;
    };
    void Shade(T2DDblPoint from, T2DDblPoint to, std::span<const Stop>);
    void ShadeRound(double inner, double outer, std::span<const Stop>); // around the origin

    void Draw(const Picture&, const T2DLtGeneral& unitSquareToPage); // the top row lies at y = 1

    // The map leads from the run's logical units, y down from the start of its baseline, to the page.
    void Show(Font&, const TextRun&, const T2DLtGeneral&, bool fill = true, bool stroke = false);

    // What is painted between these meets what lies beneath as one object, by the effects that held before:
    // where its parts overlap they are no darker. It must lie within the box.
    void BeginGroup();
    void EndGroup(const Box&);

    void BeginLayer(int layer);
    void EndLayer(); // outside a layer: nothing

    // What a field says. A program that fills it in puts its own text in the place of this one; without these
    // marks it prints over it.
    void BeginFieldText();
    void EndFieldText();

    bool IsBlank() const { return isBlank; } // nothing has been painted

    // Closes what is open
    Bytes  Finish();
    Syntax GetResources(const Syntax& moreColourSpaces) const;
    bool   UsesRgb() const { return usesRgb; }
    bool   UsesInks() const { return usesInks; }
    bool   MixesInks() const { return mixesInks; } // spot colours with others
    bool   SeesPaper() const { return seesPaper; } // it blends so that white differs from nothing

private:
    enum Kind : char {
        Fonts    = 'F',
        Pictures = 'X',
        States   = 'G',
        Spaces   = 'C',
        Shadings = 'S',
        Layers   = 'L'
    };

    struct State {
        Colour  fill, stroke;
        Line    line;
        Effects wanted, written;
        Ref     font;
        int     textMode = 0;
    };

    using Resources = std::set<std::pair<Kind, Ref>>;

    struct Group { // what stands around it
        Syntax    out;
        State     state;
        Resources resources;
    };

    Syntax& Use(Kind, Ref); // writes its name
    void    Put(Point);
    void    SetColour(const Colour&, bool stroke);
    void    Note(const Colour&); // what the page uses
    void    Shade(int type, const std::vector<double>& places, std::span<const Stop>);
    void    ApplyEffects();
    void    BeginPath();
    void    MoveText(const T2DLtGeneral&);
    void    EndText();

    Document&            document;
    Syntax               out;
    State                state;
    std::vector<State>   saved;
    std::optional<Group> group;
    Resources            resources;
    int                  layers = 0;
    bool isBlank = true, inPath = false, inText = false, usesRgb = false, usesInks = false, mixesInks = false,
         seesPaper = false;

    std::optional<T2DLtGeneral> lineMatrix; // of the last run in this text object, as a reader has it
    T2DDblPoint                 linePlace;  // where that run was meant to be
};

} // namespace TovixPDF
