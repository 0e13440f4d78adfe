#include "platform/gdi/Decode.h"

#include "platform/base/ByteWriter.h"
#include "platform/base/Text.h"
#include "platform/fonts/SymbolFont.h"
#include "platform/gdi/RasterOperations.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"

#include <cstring>

namespace TovixDC {

COLORREF GetMeanColour(const TovixPixels::View& view) {
    uint64_t                           sums[3] = {};
    std::vector<TovixPixels::Colour32> row(view.width);
    for (int y = 0; y < view.height; ++y) {
        TovixPixels::ReadAsSeen(view, 0, y, view.width, row.data());
        for (const TovixPixels::Colour32 colour : row)
            for (int k = 0; k < 3; ++k)
                sums[k] += TovixPixels::Channel(colour, k);
    }
    const auto mean = [&](int k) { return RoundHalfUp(double(sums[k]) / view.width / view.height); };
    return RGB(mean(0), mean(1), mean(2));
}

COLORREF LookUp(const Palette& palette, size_t index) {
    constexpr COLORREF system[] = {0x000000, 0x000080, 0x008000, 0x008080, 0x800000, 0x800080, 0x808000,
                                   0xC0C0C0, 0xC0DCC0, 0xF0CAA6, 0xF0FBFF, 0xA4A0A0, 0x808080, 0x0000FF,
                                   0x00FF00, 0x00FFFF, 0xFF0000, 0xFF00FF, 0xFFFF00, 0xFFFFFF};
    const auto         entries  = palette.empty() ? std::span<const COLORREF>(system) : palette;
    return entries[index < entries.size() ? index : 0];
}

T2DPolyDblCurve Shading::GetOutline() const {
    return kind == Triangle ? MakeShape(MakeFigure(corners, true)) : MakeBox(CRect(corners[0], corners[1]));
}

Image Shading::Paint() const {
    const int count = kind == Triangle ? 3 : 2;
    int       steps = 1; // a pixel for each level
    TCRect    around;
    for (int i = 0; i < count; ++i) {
        around |= corners[i];
        for (int k = 0; k < 3; ++k)
            steps = std::max(steps, std::abs(int(TovixPixels::Channel(colours[i], k)) -
                                             int(TovixPixels::Channel(colours[(i + 1) % count], k))));
    }
    const CRect   box = kind == Triangle ? around.Get() : CRect(corners[0], corners[1]);
    const CRect   all(0, 0, kind == Down ? 1 : steps, kind == Across ? 1 : steps);
    const HBITMAP bitmap = TovixPixels::PixelStore::Make(all.right, all.bottom, TovixPixels::Layout::Rgb24);
    if (!bitmap)
        throw std::bad_alloc();

    // From a pixel to the shares of the second and the third corner
    T2DLtGeneral toShares(kind == Across ? 1. / steps : 0, kind == Down ? 1. / steps : 0, 0, 0, 0, 0);
    if (kind == Triangle) {
        const T2DDblPoint  a = corners[0], b = corners[1], c = corners[2];
        const T2DLtGeneral fromShares(b.x - a.x, c.x - a.x, a.x, b.y - a.y, c.y - a.y, a.y);
        toShares = T2DLtGeneral(box, all) + fromShares.GetInverse();
    }
    for (int y = 0; y < all.bottom; ++y)
        for (int x = 0; x < all.right; ++x) {
            const T2DDblPoint share = toShares.ApplyTo(T2DDblPoint(x + 0.5, y + 0.5));
            for (int k = 0; k < 3; ++k) {
                const auto level = [&](int i) { return double(TovixPixels::Channel(colours[i], k)); };
                bitmap->bits[y * bitmap->stride + 3 * x + k] = Clamp<BYTE>(
                    level(0) + share.x * (level(1) - level(0)) + share.y * (level(2) - level(0)) + 0.5);
            }
        }
    return {bitmap, all, box};
}

Decoder::Decoder(const Metafile& file, const Metafile::Record& record, size_t headSize, const State& current,
                 const Palette& selected)
    : state(current), palette(selected), in(ByteReader(file.bytes).Part(record.offset, record.size)) {
    in.Take(headSize);
    op.record = record.type;
}

Decoded Decoder::Finish() {
    op.damaged = op.damaged || in.IsBad() || op.text.text.size() > mostLetters;
    if (op.damaged) // a broken object still takes its slot, or every later selection would miss
        op.kind = op.kind >= Op::NewPen && op.kind <= Op::NewOther ? Op::NewOther : Op::None;
    if (op.damaged) {
        op.shadings.clear();
        op.further.clear();
    }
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
    if (op.options & ETO_GLYPH_INDEX || TovixFonts::IsSymbolFont(*state.font)) {
        for (const BYTE code : bytes)
            op.text.text += code;
        op.text.advances.assign(advances.begin(), advances.end());
        return;
    }
    const int page       = CharsetToCodePage(state.font->lfCharSet);
    op.text.text         = FromCodePage(bytes, page);
    const auto ofLetters = [&](std::span<const DWORD> ofBytes) {
        CDWordArray sums;
        for (size_t i = 0; i < ofBytes.size(); ++i) {
            sums.push_back(ofBytes[i]);
            if (IsDBCSLeadByteEx(page, bytes[i]) && i + 1 < ofBytes.size())
                sums.back() += ofBytes[++i];
        }
        return sums;
    };
    op.text.advances = ofLetters(advances);
    op.rises         = ofLetters(op.rises);
}

void Decoder::ReadPalette() {
    in.U16(); // a version
    const size_t count = in.U16();
    op.palette.resize(in.Room(count, 4) ? count : 0);
    for (COLORREF& colour : op.palette)
        colour = in.U32() & 0xFFFFFF;
}

// A table of indices, or one that is left out, becomes a table of colours.
HBITMAP Decoder::MakeBitmap(std::span<const BYTE> header, std::span<const BYTE> rows) const {
    BITMAPINFOHEADER info{};
    if (header.size() >= sizeof info)
        std::memcpy(&info, header.data(), sizeof info);
    if (info.biSize < sizeof info || info.biSize > header.size() || info.biBitCount < 1 ||
        info.biBitCount > 8)
        return TovixPixels::PixelStore::FromDib(header, rows);

    const size_t most                    = size_t(1) << info.biBitCount,
                 entries                 = info.biClrUsed ? std::min<size_t>(info.biClrUsed, most) : most;
    const uint64_t              rowBytes = !rows.empty()        ? 0
                                           : info.biCompression ? info.biSizeImage
                                                                : (uint64_t(DWORD(info.biWidth)) * info.biBitCount + 31) /
                                                         32 * 4 * std::abs(int64_t(info.biHeight));
    const std::span<const BYTE> rest     = header.subspan(info.biSize);
    const bool                  indexed  = usage == Indices && rest.size() >= rowBytes + 2 * entries;
    if (!indexed &&
        (rest.size() < rowBytes || rest.size() >= rowBytes + 4 * (usage == NoTable ? entries : 1)))
        return TovixPixels::PixelStore::FromDib(header, rows);

    ByteWriter whole;
    ByteReader indices(rest);
    whole.Bytes(header.first(info.biSize));
    for (size_t i = 0; i < entries; ++i) {
        const COLORREF colour = indexed               ? LookUp(palette, indices.U16())
                                : info.biBitCount > 1 ? LookUp(palette, i)
                                : i == 0              ? state.textColour
                                                      : state.backColour;
        whole.U8(colour >> 16).U8(colour >> 8).U8(colour).U8(0);
    }
    return TovixPixels::PixelStore::FromDib(whole.bytes,
                                            rows.empty() ? rest.subspan(indexed ? 2 * entries : 0) : rows);
}

void Decoder::SetPatternBrush(std::span<const BYTE> header, std::span<const BYTE> rows) {
    constexpr COLORREF unknown = RGB(128, 128, 128);
    const HBITMAP      pattern = MakeBitmap(header, rows);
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
    const HBITMAP bitmap = MakeBitmap(header, rows);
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

} // namespace TovixDC
