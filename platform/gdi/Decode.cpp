#include "platform/gdi/Decode.h"

#include "platform/base/Text.h"
#include "platform/gdi/RasterOperations.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"

#include <cstring>

namespace gdi {

namespace {

COLORREF GetMeanColour(const pixels::View& view) {
    uint64_t                      sums[3] = {};
    std::vector<pixels::Colour32> row(view.width);
    for (int y = 0; y < view.height; ++y) {
        pixels::ReadAsSeen(view, 0, y, view.width, row.data());
        for (const pixels::Colour32 colour : row)
            for (int k = 0; k < 3; ++k)
                sums[k] += pixels::Channel(colour, k);
    }
    const auto mean = [&](int k) { return RoundHalfUp(double(sums[k]) / view.width / view.height); };
    return RGB(mean(0), mean(1), mean(2));
}

} // namespace

Decoder::Decoder(const Metafile& file, const Metafile::Record& record, size_t headSize, const State& current)
    : state(current), in(ByteReader(file.bytes).Part(record.offset, record.size)) {
    in.Take(headSize);
    op.record = record.type;
}

Op Decoder::Finish() {
    op.damaged = op.damaged || in.IsBad() || op.text.text.size() > mostLetters;
    if (op.damaged) // a broken object still takes its slot, or every later selection would miss
        op.kind = op.kind >= Op::NewPen && op.kind <= Op::NewOther ? Op::NewOther : Op::None;
    return std::move(op);
}

void Decoder::Do(Op::Kind kind, int32_t a, int32_t b) {
    op.kind = kind;
    op.a    = a;
    op.b    = b;
}

void Decoder::Set(Op::Setting setting, int32_t value, int32_t second) {
    Do(Op::Set, setting, value);
    op.c = second;
}

void Decoder::Map(Op::Kind kind, Op::Change change, CPoint by, CPoint divisors) {
    Do(kind, by.x, by.y);
    op.change = change;
    op.c      = divisors.x;
    op.d      = divisors.y;
}

void Decoder::Draw(T2DPolyDblCurve shape, bool fill) {
    op.kind = Op::Shape;
    op.path.curves.swap(shape.curves);
    op.fill   = fill;
    op.stroke = true;
}

void Decoder::DrawTo(T2DDblCurve figure) {
    Draw(MakeShape(std::move(figure)), false);
    op.kind = Op::ShapeTo;
}

void Decoder::Clip(const CRect& box, int mode) {
    Do(Op::ClipBox, mode);
    op.box = box;
}

std::span<const BYTE> Decoder::Take(size_t count) {
    const BYTE* bytes = in.Take(count);
    return {bytes, bytes ? count : 0};
}

CPoint Decoder::ReadPoint(bool narrow) {
    return narrow ? CPoint{in.I16(), in.I16()} : CPoint{in.I32(), in.I32()};
}

std::vector<CPoint> Decoder::ReadPoints(size_t count, bool narrow) {
    std::vector<CPoint> points(in.Room(count, narrow ? 4 : 8) ? count : 0);
    for (CPoint& point : points)
        point = ReadPoint(narrow);
    return points;
}

void Decoder::ReadPolygons(size_t polygons, bool narrowCounts, bool narrowPoints, bool closed) {
    std::vector<DWORD> counts(in.Room(polygons, narrowCounts ? 2 : 4) ? polygons : 0);
    for (DWORD& count : counts)
        count = narrowCounts ? in.U16() : in.U32();
    T2DPolyDblCurve shape;
    for (const DWORD count : counts)
        if (count && !in.IsBad())
            shape.Add(MakeFigure(ReadPoints(count, narrowPoints), closed));
    Draw(std::move(shape), closed);
}

void Decoder::SetNarrowText(std::string_view bytes, std::span<const DWORD> advances) {
    op.kind = Op::Text;
    if (op.options & ETO_GLYPH_INDEX || state.font->lfCharSet == SYMBOL_CHARSET) {
        for (const BYTE code : bytes)
            op.text.text += code;
        op.text.advances.assign(advances.begin(), advances.end());
        return;
    }
    const int page = CharsetToCodePage(state.font->lfCharSet);
    op.text.text   = FromCodePage(bytes, page);
    for (size_t i = 0; i < advances.size(); ++i) {
        op.text.advances.push_back(advances[i]);
        if (IsDBCSLeadByteEx(page, bytes[i]) && i + 1 < advances.size())
            op.text.advances.back() += advances[++i];
    }
}

void Decoder::SetPatternBrush(std::span<const BYTE> header, std::span<const BYTE> rows) {
    constexpr COLORREF unknown = RGB(128, 128, 128);
    const HBITMAP      pattern = pixels::PixelStore::FromDib(header, rows);
    if (pattern)
        pattern->alphaCounts = false;
    op.kind  = Op::NewBrush;
    op.brush = {DWORD(pattern ? BS_PATTERN : BS_SOLID), 0, pattern ? GetMeanColour(*pattern) : unknown,
                pattern};
}

void Decoder::SetPicture(std::span<const BYTE> header, std::span<const BYTE> rows, CRect source,
                         const CRect& target, DWORD rop, bool fromBottom) {
    if (!UsesSource(rop)) {
        op.kind    = Op::Block;
        op.box     = target;
        op.options = rop;
        return;
    }
    const HBITMAP bitmap = pixels::PixelStore::FromDib(header, rows);
    if (!bitmap) {
        op.damaged = true;
        return;
    }
    ByteReader head(header);
    const bool topFirst = head.U32() >= sizeof(BITMAPINFOHEADER) && (head.I32(), head.I32() < 0);
    if (fromBottom && !topFirst)
        source = {source.left, SaturatedDifference(bitmap->height, source.bottom), source.right,
                  SaturatedDifference(bitmap->height, source.top)};
    op.kind  = Op::Picture;
    op.image = {bitmap, source, target, rop};
}

void Decoder::SetRows(std::span<const BYTE> header, std::span<const BYTE> rows, const CRect& source,
                      CPoint target, DWORD firstRow, DWORD rowCount) {
    BITMAPINFOHEADER  info;
    std::vector<BYTE> band(header.begin(), header.end()); // its header speaks of the whole picture
    if (band.size() < sizeof info || rowCount > INT32_MAX || firstRow > INT32_MAX) {
        op.damaged = true;
        return;
    }
    std::memcpy(&info, band.data(), sizeof info);
    if (info.biSize >= sizeof info)
        info.biHeight = info.biHeight < 0 ? -int32_t(rowCount) : int32_t(rowCount);
    std::memcpy(band.data(), &info, sizeof info);

    CRect inBand = source;
    inBand.OffsetRect(0, -int(firstRow));
    SetPicture(band, rows, inBand, CRect(target, source.Size()), SRCCOPY, true);
}

} // namespace gdi
