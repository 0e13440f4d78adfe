#pragma once

#include "platform/base/ByteReader.h"
#include "platform/gdi/Metafile.h"
#include "platform/gdi/Shapes.h"

namespace TovixDC {

using Palette = std::vector<COLORREF>;

COLORREF GetMeanColour(const TovixPixels::View&);

// Each corner has its colour. Of a box there are two, and the colour runs across it or down.
struct Shading {
    enum Kind { Across, Down, Triangle } kind;
    CPoint   corners[3];
    COLORREF colours[3];

    T2DPolyDblCurve GetOutline() const;
    Image           Paint() const; // over the box round it
};

// An operation, and what only the player needs to know of it
struct Decoded : Op {
    Palette                        palette;   // of NewOther
    CSize                          frame;     // PaintRegion paints only a border this thick
    CDWordArray                    rises;     // of a text: how much higher those behind a letter stand
    std::optional<T2DLtGeneral>    placement; // of a picture, before the world transform
    std::optional<T2DPolyDblCurve> within;    // the logical area that it keeps to
    std::vector<Shading>           shadings;
    std::vector<Decoded>           further; // of a record that draws several things
};

// The hatch of a pattern whose 0 bits take the text colour, and its 1 bits the background's, when it is drawn
constexpr DWORD followsText = ~0u;

// One record. The state tells the code page of texts and the way that arcs turn; the palette is the selected
// one.
Decoded Decode(const Wmf&, const Metafile::Record&, const State&, const Palette& = {});
Decoded Decode(const Emf&, const Metafile::Record&, const State&, const Palette& = {});

COLORREF LookUp(const Palette&, size_t index); // an empty one is the system's

// What the two decoders share
class Decoder {
protected:
    Decoder(const Metafile&, const Metafile::Record&, size_t headSize, const State&, const Palette&);

    Decoded Finish();

    void Set(Op::Setting, int32_t value, int32_t second = 0);
    void Do(Op::Kind, int32_t a = 0, int32_t b = 0);
    void Map(Op::Kind, Op::Change, CPoint by, CPoint divisors = {1, 1});
    void Draw(T2DPolyDblCurve, bool fill);
    void DrawTo(T2DDblCurve);
    void Clip(const CRect&, int mode);

    CPoint              ReadPoint(bool narrow); // x, then y
    std::vector<CPoint> ReadPoints(size_t count, bool narrow);
    void                ReadPolygons(size_t polygons, bool narrowCounts, bool narrowPoints, bool closed);

    static constexpr unsigned advancesInPairs = 0x2000; // an option of text: each has one upwards behind it

    // Bytes in the code page of the font, with one advance for each or none; and so with the rises
    void SetNarrowText(std::string_view, std::span<const DWORD> advances);

    void    ReadPalette();
    HBITMAP MakeBitmap(std::span<const BYTE> header, std::span<const BYTE> rows) const; // null: refused

    void SetPatternBrush(std::span<const BYTE> header, std::span<const BYTE> rows);

    // Without a bitmap the operation paints a block. `fromBottom`: the source counts rows as they are stored.
    void SetPicture(std::span<const BYTE> header, std::span<const BYTE> rows, CRect source,
                    const CRect& target, DWORD rop, bool fromBottom);

    // Some stored rows of a picture, unscaled
    void SetRows(std::span<const BYTE> header, std::span<const BYTE> rows, const CRect& source, CPoint target,
                 DWORD firstRow, DWORD rowCount);

    std::span<const BYTE> Take(size_t count);
    std::span<const BYTE> TakeRest() { return Take(in.Left()); }

    enum Usage : DWORD { Colours, Indices, NoTable }; // what follows the header of a bitmap

    const State&   state;
    const Palette& palette;
    DWORD          usage = Colours;
    ByteReader     in; // of the whole record, standing behind its head
    Decoded        op;
};

} // namespace TovixDC
