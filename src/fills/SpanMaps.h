// Between span sources and bitmaps, in both directions; and the sources that need no geometry.
#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/RefCount.h"
#include "platform/pixels/View.h"
#include "src/fills/SpanSource.h"

#include <algorithm>
#include <memory>

namespace TovixGDI {

class CBitmap;

// The format in which a map takes its spans. Maps of 8 bits take levels.
SpanFormat GetSpanFormat(const CBitmap& map);

// Its clip rectangle, as far as that lies within it
CRect GetDrawableRect(const CBitmap& map);

struct SpanDrawing {
    SpanFormat format; // that of the map; or, for greys that go into a map of inks as they are, Rgba
    CRect      area;
    bool       inBands = true;
    CPoint     origin; // the source's pixel that is the map's (0, 0)
};

// Writes the pixels of the area into the map and its alpha plane. False: the map has no pixels, or fewer than
// 8 bits for each.
bool DrawSpans(CBitmap& map, const SpanSource&, const SpanDrawing&);

// A map of that format and size, cleared to 0; a CMYK one gets an opaque alpha plane on demand. Null: no
// memory.
Kernel::CPtr<CBitmap> CreateSpanMap(SpanFormat, CSize, bool withPlane);

std::unique_ptr<SpanSource> MakeBlankSource();
std::unique_ptr<SpanSource> MakeFlatSource(DWORD colour, BYTE alpha);

// Gives back the pixels of a map from CreateSpanMap, whose top left one stands at the origin.
std::unique_ptr<SpanSource> MakeMapSource(const CBitmap& map, CPoint origin);

// For a source whose rows are all alike: works out one of them and copies it, if the area makes that pay.
std::unique_ptr<SpanSource> RepeatOneRow(std::unique_ptr<SpanSource>, SpanFormat, const CRect& area);

// Sources work on pieces of a span that fit buffers on the stack.
constexpr int spanPiece = 256;

// What is null stays null.
template <class T>
T* Advanced(T* pointer, int count) {
    return pointer ? pointer + count : nullptr;
}

// function(colours, alpha, x, count) for each piece
template <class Function>
void ForEachPiece(DWORD* colours, BYTE* alpha, int x, int count, Function function) {
    for (int done = 0; done < count; done += spanPiece)
        function(Advanced(colours, done), Advanced(alpha, done), x + done, std::min(spanPiece, count - done));
}

void FillSpan(DWORD* colours, BYTE* alpha, int count, DWORD colour, BYTE level);

// Out of pixels that are stored as a span has them
void CopySpan(const TovixPixels::View&, int x, int y, int count, DWORD* colours, BYTE* alpha);

} // namespace TovixGDI
