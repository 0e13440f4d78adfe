#pragma once

#include "platform/base/ByteReader.h"
#include "platform/gdi/Metafile.h"
#include "platform/gdi/Shapes.h"

namespace gdi {

// One record as an operation. The state tells the code page of texts and the way that arcs turn.
Op Decode(const Wmf&, const Metafile::Record&, const State&);
Op Decode(const Emf&, const Metafile::Record&, const State&);

// What the two decoders share
class Decoder {
protected:
    Decoder(const Metafile&, const Metafile::Record&, size_t headSize, const State&);

    Op Finish();

    void Set(Op::Setting, int32_t value, int32_t second = 0);
    void Do(Op::Kind, int32_t a = 0, int32_t b = 0);
    void Map(Op::Kind, Op::Change, CPoint by, CPoint divisors = {1, 1});
    void Draw(T2DPolyDblCurve, bool fill);
    void DrawTo(T2DDblCurve);
    void Clip(const CRect&, int mode);

    CPoint              ReadPoint(bool narrow); // x, then y
    std::vector<CPoint> ReadPoints(size_t count, bool narrow);
    void                ReadPolygons(size_t polygons, bool narrowCounts, bool narrowPoints, bool closed);

    // Bytes in the code page of the font, with one advance for each or none
    void SetNarrowText(std::string_view, std::span<const DWORD> advances);

    void SetPatternBrush(std::span<const BYTE> header, std::span<const BYTE> rows);

    // Without a bitmap the operation paints a block. `fromBottom`: the source counts rows as they are stored.
    void SetPicture(std::span<const BYTE> header, std::span<const BYTE> rows, CRect source,
                    const CRect& target, DWORD rop, bool fromBottom);

    // Some stored rows of a picture, unscaled
    void SetRows(std::span<const BYTE> header, std::span<const BYTE> rows, const CRect& source, CPoint target,
                 DWORD firstRow, DWORD rowCount);

    std::span<const BYTE> Take(size_t count);
    std::span<const BYTE> TakeRest() { return Take(in.Left()); }

    const State& state;
    ByteReader   in; // of the whole record, standing behind its head
    Op           op;
};

} // namespace gdi
