#pragma once

#include "platform/swf/Records.h"

namespace TovixSWF {

// A shape that scripts draw edge by edge. Points are in twips.
class Sketch {
public:
    void Fill(std::optional<TovixSWF::Fill>); // closes the area before it; none: no further one
    void SetLine(std::optional<Line>);        // of the edges to come
    void MoveTo(CPoint);
    void Add(const Edge&);

    Shape        Finish() const; // a copy, whose last area is closed too
    const CRect& GetBounds() const { return shape.bounds; }
    size_t       GetBytes() const { return bytes; }

    const std::optional<Line>& GetLine() const { return line; }

    bool changed = false; // since somebody cleared this

private:
    void Close();

    Shape               shape;
    std::optional<Line> line;
    CPoint              pen, start; // of the open ring
    bool                filling = false, running = false;
    size_t              bytes = 0;
};

} // namespace TovixSWF
