#pragma once

#include "platform/swf/Records.h"

#include <unordered_map>

// The parts of a movie while they are being built, in whatever order their pieces come
namespace TovixSWF {

// Scale and skew, which are the matrix's entries; then the turn, anticlockwise; then the move
struct MatrixParts {
    double scaleX = 1, scaleY = 1, skewX = 0, skewY = 0, degrees = 0;
    CPoint move;

    T2DLtGeneral Join() const;
};

// Figures with one fill and one line
class ShapeDraft {
public:
    std::optional<Fill>        fill;
    std::optional<Line>        line;
    std::optional<CRect>       bounds;     // without the line; none: those of the figures
    std::optional<MatrixParts> fillMatrix; // none: the fill lies over the bounds

    CSize  pictureSize;      // to be stretched over them; empty: a pixel is a pixel
    double gradientTurn = 0; // degrees

    void MoveTo(CPoint);
    void LineTo(CPoint to) { AddEdge({to, to}); }
    void CubicTo(const CPoint (&)[4]); // as quadratics within a twip

    Shape Finish() &&; // closes the figures of a fill, without a line

private:
    void         AddEdge(const Edge&);
    T2DLtGeneral GetFillMatrix(const CRect& box) const;

    std::vector<Run> runs;
    CPoint           pen;
};

// Depths are those of the file.
class TimelineDraft {
public:
    struct Position {
        size_t frame = 0, change = 0;
    };

    // What stands at the depth already is moved; anything else there is removed first.
    Position Put(int id, int depth);
    void     Take(int depth);
    Place& At(Position position) { return std::get<Place>(frames[position.frame].changes[position.change]); }

    Frame& GetOpenFrame() { return frames.back(); }
    void   ShowFrames(int count);
    int    GetMostDepth() const { return mostDepth; }

    // The open frame counts when it is the only one, or, if so wished, when it changes something.
    Sprite Finish(bool withOpenFrame) &&;

private:
    std::vector<Frame>           frames = std::vector<Frame>(1);
    std::unordered_map<int, int> standing; // ids by depth
    int                          mostDepth = 0;
};

} // namespace TovixSWF
