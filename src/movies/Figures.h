// The shapes and texts of a movie as curves with brushes and pens, each made when it is first needed
#pragma once

#include "platform/geometry/Curve.h"
#include "platform/swf/Records.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/movies/FieldText.h"
#include "src/movies/MoviePicture.h"

#include <unordered_map>

namespace TovixGDI::player {

class Figures {
public:
    static constexpr int UnitsPerTwip = 12; // so that the controls of cubics are whole

    // One fill or one line
    struct Piece {
        Kernel::CPtr<const T2DPolyCurve> curves;
        T2DLtGeneral                     toTwips;
        CRect                            box; // of the nodes
        size_t                           nodes = 0;
        TovixSWF::Colour                 colour;
        const TovixSWF::Fill*            fill    = nullptr; // that is not plain
        const TovixSWF::Line*            line    = nullptr;
        bool                             winding = false;

        // As it was last drawn
        TovixSWF::ColourTransform colours;
        Kernel::CPtr<CGDIBrush>   brush;
        Kernel::CPtr<CGDIPen>     pen;
    };

    // What scripts may change of a text field
    struct Wording {
        std::shared_ptr<const CString> text; // null: its own
        bool                           markup = false;
        TovixSWF::TextField::Look      look;

        bool operator==(const Wording&) const = default;
    };

    explicit Figures(const TovixSWF::Movie& movie) : movie(movie), fields(movie) {}

    // Nothing for a character of another kind. Of a shape tween only the last ratio is kept.
    std::span<Piece> Get(int id, int ratio);

    // A text field as scripts have changed it. Of each field only the last one is kept, until it is
    // forgotten.
    struct Worded {
        std::optional<Wording> wording;
        int64_t                letters = 0;
        std::vector<Piece>     pieces;
        T2DDblRect             lines{0, 0, 0, 0}; // that the text takes
        CRect                  box;               // of the field, which may follow its text
    };

    Worded& GetField(const TovixSWF::TextField&, const Wording&);
    void    Forget(const TovixSWF::TextField* field) { worded.erase(field); }

    int64_t TakeWork() { return std::exchange(work, 0); } // nodes of tweens and fields made since

    static std::vector<Piece> MakePieces(const TovixSWF::Shape&); // they refer to its styles

    // Both last until the piece is asked for another.
    const CGDIBrush* GetBrush(Piece&, const TovixSWF::ColourTransform&);
    const CGDIPen*   GetPen(Piece&, const TovixSWF::ColourTransform&, double width);

private:
    void AddGlyph(const TovixSWF::Font&, size_t index, const T2DLtGeneral&, TovixSWF::Colour,
                  std::vector<Piece>&);
    void AddText(const TovixSWF::Text&, std::vector<Piece>&);
    void AddField(const TovixSWF::TextField&, const TovixSWF::TextField::Look&, const CString& text,
                  bool markup, Worded&);

    MoviePicture* GetPicture(int id);

    struct Tweened {
        int                ratio = -1;
        TovixSWF::Shape    shape;
        std::vector<Piece> pieces;
    };

    const TovixSWF::Movie&                                 movie;
    FieldText                                              fields;
    std::unordered_map<int, Tweened>                       tweens;
    std::unordered_map<const TovixSWF::TextField*, Worded> worded;
    int64_t                                                work = 0;
    std::unordered_map<int, std::vector<Piece>>            pieces;
    std::map<const void*, Piece>                           glyphs;
    std::map<int, std::optional<MoviePicture>>             pictures;
    int64_t                                                pixelsLeft = 64 << 20, glyphsLeft = 1 << 20;
};

} // namespace TovixGDI::player
