/*
 * Turns one record of a Windows metafile into a Decoded operation. Run offers the record to five
 * groups of cases in turn, and the first that knows it reads the parameters from the shared reader
 * in and fills op, which Finish then hands back. Each read moves the reader on, so the order of
 * the statements is the byte layout of the record and must not be changed. The small Read helpers
 * undo the reversed order of points and boxes, so the cases can work with ordinary coordinates.
 */
#include "platform/base/Text.h"
#include "platform/gdi/Decode.h"
#include "platform/gdi/Records.h"

namespace TovixDC {

namespace {

// Parameters stand in the reverse order of the call, but for arrays and structures.
class WmfDecoder : Decoder {
public:
    // The head size lets reading start at the parameters, and DecodePicture counts on in.Left()
    // covering these alone.
    WmfDecoder(const Wmf& file, const Metafile::Record& record, const State& current, const Palette& selected)
        : Decoder(file, record, wmf::recordHeadSize, current, selected) {}

    Decoded Run() {
        // The chain stops at the first group that returns true. A group that doesn't know the
        // record must return false without reading, or the next would start in the wrong place.
        DecodeState() || DecodeObject() || DecodeShape() || DecodeText() || DecodePicture();
        return Finish();
    }

private:
    // Takes two 16-bit words with y first: the words 20, 10 give the point (10, 20).
    CPoint ReadReversed() {
        const CPoint swapped = ReadPoint(true);
        return {swapped.y, swapped.x};
    }

    // The words 40, 30, 20, 10 give left 10, top 20, right 30, bottom 40. The far corner is stored
    // first, so it needs its own statement before the return.
    CRect ReadCorners() {
        const CPoint bottomRight = ReadReversed();
        return {ReadReversed(), bottomRight};
    }

    CRect ReadPlaceAndSize() {
        const CPoint size = ReadReversed();
        // The size must go in as a CSize: with a second CPoint, CRect would take it for the bottom
        // right corner.
        return {ReadReversed(), CSize(size.x, size.y)};
    }

    bool DecodeState() {
        switch (op.record) {
        case wmf::SaveDC:
            Do(Op::Save);
            break;
        case wmf::RestoreDC:
            Do(Op::Restore, in.I16());
            break;
        case wmf::SetMapMode:
            Set(Op::MapMode, in.I16());
            break;
        case wmf::SetBkMode:
            Set(Op::BackMode, in.I16());
            break;
        case wmf::SetRop2:
            Set(Op::Rop2, in.I16());
            break;
        case wmf::SetPolyFillMode:
            Set(Op::FillMode, in.I16());
            break;
        case wmf::SetStretchBltMode:
            Set(Op::StretchMode, in.I16());
            break;
        case wmf::SetTextCharExtra:
            Set(Op::CharacterExtra, in.I16());
            break;
        case wmf::SetTextAlign:
            Set(Op::TextAlign, in.U16());
            break;
        case wmf::SetBkColour:
            Set(Op::BackColour, in.I32());
            break;
        case wmf::SetTextColour:
            Set(Op::TextColour, in.I32());
            break;
        case wmf::SetWindowOrg:
            Map(Op::Window, Op::Origin, ReadReversed());
            break;
        case wmf::SetWindowExt:
            Map(Op::Window, Op::Extent, ReadReversed());
            break;
        case wmf::OffsetWindowOrg:
            Map(Op::Window, Op::Offset, ReadReversed());
            break;
        case wmf::ExcludeClipRect:
            Clip(ReadCorners(), RGN_DIFF);
            break;
        case wmf::IntersectClipRect:
            Clip(ReadCorners(), RGN_AND);
            break;
        case wmf::SelectClipRegion:
            Do(Op::ClipRegion, RGN_COPY, in.U16());
            break;
        case wmf::SetTextJustification: {
            const CPoint extraAndBreaks = ReadReversed();
            Set(Op::Justification, extraAndBreaks.x, extraAndBreaks.y);
            break;
        }
        case wmf::ScaleWindowExt: {
            // The words 4, 3, 2, 1 give y = (3, 4) and x = (1, 2), so the factors passed on are
            // (1, 3) and the divisors (2, 4): x is scaled by 1/2 and y by 3/4.
            const CPoint y = ReadReversed(), x = ReadReversed(); // each a factor and a divisor
            Map(Op::Window, Op::Scale, {x.x, y.x}, {x.y, y.y});
            break;
        }
        case wmf::OffsetClipRgn:
        case wmf::MoveTo: {
            const CPoint point = ReadReversed();
            Do(op.record == wmf::MoveTo ? Op::Move : Op::ClipOffset, point.x, point.y);
            break;
        }
        default:
            return false;
        }
        return true;
    }

    bool DecodeObject() {
        switch (op.record) {
        case wmf::SelectObject:
        case wmf::SelectPalette:
            Do(Op::Select, in.U16());
            break;
        case wmf::DeleteObject:
            Do(Op::Delete, in.U16());
            break;
        case wmf::CreatePalette:
            // A create record names no table index, so -1 is given in its place, here and in the
            // other create cases.
            Do(Op::NewOther, -1);
            ReadPalette();
            break;
        case wmf::CreateFont:
            ReadFont();
            break;
        case wmf::CreateRegion:
            ReadRegion();
            break;
        case wmf::CreatePen:
            Do(Op::NewPen, -1);
            // Braces make the reads run from left to right. The width is stored as a point of
            // which only x counts, and -3 becomes 3.
            op.pen = MarkIfGeometric({in.U16(), std::abs(double(ReadPoint(true).x)), in.U32()});
            break;
        case wmf::CreateBrush:
            Do(Op::NewBrush, -1);
            op.brush.style  = in.U16();
            op.brush.colour = in.U32();
            // A record that ends after the colour gets hatch 0.
            op.brush.hatch  = in.Left() ? in.U16() : 0;
            break;
        case wmf::DibCreatePatternBrush:
        case wmf::CreatePatternBrush: // its bitmap has no header: it comes out as a grey
            in.U16();
            usage = in.U16();
            op.a  = -1;
            SetPatternBrush(TakeRest(), {});
            break;
        default:
            return false;
        }
        return true;
    }

    void ReadFont() {
        Do(Op::NewFont, -1);
        op.font = {in.I16(), in.I16(), in.I16(), in.I16(), in.I16(), in.U8(), in.U8(),
                   in.U8(),  in.U8(),  in.U8(),  in.U8(),  in.U8(),  in.U8()};
        // The font must be filled first, as its character set picks the code page for the name.
        // The name ends at its first null or after 31 bytes, which leaves room for the closing
        // null in the 32 places of lfFaceName.
        const std::span<const BYTE> bytes = TakeRest();
        const std::string           name(bytes.begin(), bytes.begin() + std::min<size_t>(bytes.size(), 31));
        FromCodePage(name.c_str(), CharsetToCodePage(op.font.lfCharSet)).copy(op.font.lfFaceName, 31);
    }

    // Bands of rows, each with pairs of left and right
    void ReadRegion() {
        Do(Op::NewRegion, -1);
        in.Take(10);
        const int bands = in.U16();
        in.Take(10);
        // The test for a bad reader ends the loop early when the band count promises more than the
        // record holds.
        for (int i = 0; i < bands && !in.IsBad(); ++i) {
            const int    edges = in.U16();
            const CPoint rows  = ReadPoint(true);
            // edges counts single values, two to a box. With edges 4, rows 10 to 20 and the pairs
            // (0, 5) and (8, 12), the boxes are (0, 10, 5, 20) and (8, 10, 12, 20).
            for (const CPoint columns : ReadPoints(edges / 2, true))
                op.path.Add(MakeBox(CRect(columns.x, rows.x, columns.y, rows.y)).curves[0]);
            // Steps over the word that closes a band; without this the next band would be read one
            // word too early.
            in.U16();
        }
    }

    bool DecodeShape() {
        switch (op.record) {
        case wmf::Polygon:
        case wmf::Polyline:
            ReadPolygons(1, true, true, op.record == wmf::Polygon);
            break;
        case wmf::PolyPolygon:
            // Only this record starts with a number of polygons; the two above hold a single one.
            ReadPolygons(in.U16(), true, true, true);
            break;
        case wmf::Rectangle:
            Draw(MakeBox(ReadCorners()), true);
            break;
        case wmf::Ellipse:
            // Asks for the largest possible corners, so that the rounding takes up the whole box.
            Draw(MakeRoundBox(ReadCorners(), {INT32_MAX, INT32_MAX}), true);
            break;
        case wmf::Arc:
            ReadArc(ArcKind::Open);
            break;
        case wmf::Pie:
            ReadArc(ArcKind::Pie);
            break;
        case wmf::Chord:
            ReadArc(ArcKind::Chord);
            break;
        case wmf::LineTo: {
            const CPoint point = ReadReversed();
            DrawTo(MakeFigure({&point, 1}, false));
            break;
        }
        case wmf::RoundRect: {
            const CPoint corner = ReadReversed();
            Draw(MakeRoundBox(ReadCorners(), {corner.x, corner.y}), true);
            break;
        }
        case wmf::SetPixel: {
            op.c               = in.I32();
            const CPoint point = ReadReversed();
            Do(Op::Pixel, point.x, point.y);
            break;
        }
        case wmf::PaintRegion:
        case wmf::InvertRegion:
            Do(Op::PaintRegion, -1, in.U16());
            // The R2 modes start at 1, so 0 can't be mistaken for one.
            op.c = op.record == wmf::InvertRegion ? R2_NOT : 0;
            break;
        case wmf::FillRegion:
        case wmf::FrameRegion: {
            // The region is read into a local first, because C++ doesn't fix the order in which
            // call arguments are evaluated.
            const int region = in.U16();
            Do(Op::PaintRegion, in.U16(), region);
            if (op.record == wmf::FrameRegion) {
                const CPoint thickness = ReadReversed();
                // A frame is at least 1 thick each way: 0 becomes 1, and -3 becomes 3.
                op.frame = {std::max(1, std::abs(thickness.x)), std::max(1, std::abs(thickness.y))};
            }
            break;
        }
        default:
            return false;
        }
        return true;
    }

    void ReadArc(ArcKind kind) {
        const CPoint end = ReadReversed(), start = ReadReversed();
        // Only pies and chords are closed shapes; an open arc passes false.
        Draw(MakeArc(state, ReadCorners(), start, end, kind), kind != ArcKind::Open);
    }

    std::string ReadLetters(size_t count) {
        const std::span<const BYTE> bytes = Take(count);
        // Records are whole words long, so an odd number of bytes left after the letters means one
        // byte of padding.
        in.Take(in.Left() % 2);
        return {bytes.begin(), bytes.end()};
    }

    bool DecodeText() {
        if (op.record == wmf::TextOut) {
            SetNarrowText(ReadLetters(in.U16()), {});
            op.text.at = ReadReversed();
        } else if (op.record == wmf::ExtTextOut) {
            op.text.at         = ReadReversed();
            const size_t count = in.U16();
            op.options         = in.U16();
            // The flags are believed only if 8 bytes for the box and all the letters still fit.
            // With 5 letters, 12 bytes left are too few: the flags are cleared and the bytes read
            // as letters. The box is a structure, so its left and top come first.
            if (op.options & (ETO_OPAQUE | ETO_CLIPPED) && in.Left() >= count + 8)
                op.box = {ReadPoint(true), ReadPoint(true)};
            else
                op.options &= ~(ETO_OPAQUE | ETO_CLIPPED);
            const std::string letters = ReadLetters(count);
            const bool        pairs   = op.options & advancesInPairs;
            // Advances are optional: 3 letters need 6 bytes, or 12 when each advance is paired
            // with a rise. With fewer left, the array stays empty.
            CDWordArray       advances(in.Left() >= (pairs ? 4 : 2) * count ? letters.size() : 0);
            for (DWORD& advance : advances) {
                // A negative advance keeps its sign bits in the DWORD, so -2 is still -2 when
                // taken as a 32-bit int.
                advance = in.I16();
                if (pairs)
                    op.rises.push_back(in.I16());
            }
            SetNarrowText(letters, advances);
        }
        return op.kind == Op::Text;
    }

    bool DecodePicture() {
        // The two copying records without a bitmap are told by their size, and have a spare word.
        const bool bare = in.Left() == 2 * (op.record >> 8);
        switch (op.record) {
        case wmf::PatBlt: {
            const DWORD rop = in.U32();
            SetPicture({}, {}, {}, ReadPlaceAndSize(), rop, false);
            break;
        }
        case wmf::DibBitBlt: {
            const DWORD  rop  = in.U32();
            const CPoint from = ReadReversed();
            in.Take(bare ? 2 : 0);
            const CRect target = ReadPlaceAndSize();
            // Nothing is stretched here, so the source has no size of its own and takes that of
            // the target.
            SetPicture(TakeRest(), {}, CRect(from, target.Size()), target, rop, false);
            break;
        }
        case wmf::DibStretchBlt:
        case wmf::StretchDib: {
            const bool  packed = op.record == wmf::StretchDib;
            const DWORD rop    = in.U32();
            // Only StretchDib stores a usage word; reading one for DibStretchBlt would shift all
            // that follows.
            usage              = packed ? in.U16() : DWORD(Colours);
            const CRect source = ReadPlaceAndSize();
            in.Take(bare && !packed ? 2 : 0);
            const CRect target = ReadPlaceAndSize();
            SetPicture(TakeRest(), {}, source, target, rop, packed);
            break;
        }
        case wmf::SetDibToDevice: {
            usage                 = in.U16();
            // The row count comes before the first row, and the declaration reads them in that
            // order.
            const DWORD  rowCount = in.U16(), firstRow = in.U16();
            const CPoint from   = ReadReversed();
            const CRect  target = ReadPlaceAndSize();
            SetRows(TakeRest(), {}, CRect(from, target.Size()), target.TopLeft(), firstRow, rowCount);
            break;
        }
        default:
            return false;
        }
        return true;
    }
};

} // namespace

// Each record gets a new decoder, so nothing passes from one record to the next except through the
// arguments.
Decoded Decode(const Wmf& file, const Metafile::Record& record, const State& state, const Palette& palette) {
    return WmfDecoder(file, record, state, palette).Run();
}

} // namespace TovixDC
