#include "platform/gdi/Decode.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"

#include <bit>
#include <cmath>

namespace gdi {

namespace {

// Blending records hold colours times alpha; ours are straight.
void DivideByAlpha(const pixels::View& view) {
    pixels::ColourPass<pixels::Colour32>(view, view, [](pixels::Colour32* colours, int count, int, int) {
        for (pixels::Colour32& colour : std::span(colours, count))
            if (const unsigned alpha = colour >> 24) {
                const auto straight = [&](int k) {
                    return std::min((pixels::Channel(colour, k) * 255 + alpha / 2) / alpha, 255u);
                };
                colour = pixels::Pack<pixels::Colour32>(straight(0), straight(1), straight(2), alpha);
            }
    });
}

class EmfDecoder : Decoder {
public:
    EmfDecoder(const Emf& file, const Metafile::Record& record, const State& current)
        : Decoder(file, record, emf::recordHeadSize, current) {}

    Op Run() {
        DecodePoints() || DecodeState() || DecodePathOrClip() || DecodeObject() || DecodeShape() ||
            DecodeText() || DecodePicture();
        return Finish();
    }

private:
    CPoint ReadPoint() { return Decoder::ReadPoint(false); }
    CSize  ReadSize() { return {in.I32(), in.I32()}; }
    CRect  ReadCorners() { return {ReadPoint(), ReadPoint()}; }
    CRect  ReadPlaceAndSize() { return {ReadPoint(), ReadSize()}; }
    void   SkipBounds() { in.Take(sizeof(RECT)); }

    T2DLtGeneral ReadTransform() {
        return T2DLtGeneral(XFORM{in.F32(), in.F32(), in.F32(), in.F32(), in.F32(), in.F32()});
    }

    // Bytes elsewhere in the record
    std::span<const BYTE> GetBytes(size_t offset, size_t size) {
        ByteReader part = in.Part(size ? offset : 0, size);
        op.damaged      = op.damaged || part.IsBad();
        return {part.Take(size), part.IsBad() ? 0 : size};
    }

    struct Dib {
        std::span<const BYTE> header, rows;
    };

    Dib ReadDib() {
        const auto next = [this] {
            const size_t offset = in.U32();
            return GetBytes(offset, in.U32());
        };
        return {next(), next()};
    }

    bool DecodeState() {
        switch (op.record) {
        case emf::SaveDC:
            Do(Op::Save);
            break;
        case emf::RestoreDC:
            Do(Op::Restore, in.I32());
            break;
        case emf::SetMapMode:
            Set(Op::MapMode, in.I32());
            break;
        case emf::SetBkMode:
            Set(Op::BackMode, in.I32());
            break;
        case emf::SetPolyFillMode:
            Set(Op::FillMode, in.I32());
            break;
        case emf::SetRop2:
            Set(Op::Rop2, in.I32());
            break;
        case emf::SetStretchBltMode:
            Set(Op::StretchMode, in.I32());
            break;
        case emf::SetTextAlign:
            Set(Op::TextAlign, in.I32());
            break;
        case emf::SetTextColour:
            Set(Op::TextColour, in.I32());
            break;
        case emf::SetBkColour:
            Set(Op::BackColour, in.I32());
            break;
        case emf::SetArcDirection:
            Set(Op::ArcDirection, in.I32());
            break;
        case emf::SetWindowExt:
            Map(Op::Window, Op::Extent, ReadPoint());
            break;
        case emf::SetWindowOrg:
            Map(Op::Window, Op::Origin, ReadPoint());
            break;
        case emf::SetViewportExt:
            Map(Op::Viewport, Op::Extent, ReadPoint());
            break;
        case emf::SetViewportOrg:
            Map(Op::Viewport, Op::Origin, ReadPoint());
            break;
        case emf::SetMiterLimit: { // some writers store a whole number, some a float
            const DWORD bits = in.U32();
            Set(Op::MiterLimit, bits >> 16 ? RoundHalfUp(std::bit_cast<float>(bits)) : bits);
            break;
        }
        case emf::ScaleViewportExt:
        case emf::ScaleWindowExt: {
            const CPoint x = ReadPoint(), y = ReadPoint(); // each a factor and a divisor
            Map(op.record == emf::ScaleWindowExt ? Op::Window : Op::Viewport, Op::Scale, {x.x, y.x},
                {x.y, y.y});
            break;
        }
        case emf::SetWorldTransform:
        case emf::ModifyWorldTransform:
            op.world = ReadTransform();
            Do(Op::World, op.record == emf::SetWorldTransform ? Op::Replace : in.I32());
            break;
        case emf::MoveTo:
        case emf::OffsetClipRgn: {
            const CPoint point = ReadPoint();
            Do(op.record == emf::MoveTo ? Op::Move : Op::ClipOffset, point.x, point.y);
            break;
        }
        default:
            return false;
        }
        return true;
    }

    bool DecodePathOrClip() {
        switch (op.record) {
        case emf::BeginPath:
            Do(Op::Begin);
            break;
        case emf::EndPath:
            Do(Op::End);
            break;
        case emf::CloseFigure:
            Do(Op::CloseFigure);
            break;
        case emf::AbortPath:
            Do(Op::Abort);
            break;
        case emf::WidenPath:
            Do(Op::Widen);
            break;
        case emf::SelectClipPath:
            Do(Op::ClipPath, in.I32());
            break;
        case emf::ExcludeClipRect:
            Clip(ReadCorners(), RGN_DIFF);
            break;
        case emf::IntersectClipRect:
            Clip(ReadCorners(), RGN_AND);
            break;
        case emf::FillPath:
        case emf::StrokeAndFillPath:
        case emf::StrokePath:
            Do(Op::DrawPath);
            op.fill   = op.record != emf::StrokePath;
            op.stroke = op.record != emf::FillPath;
            break;
        case emf::ExtSelectClipRgn: {
            const bool hasRegion = in.U32() != 0;
            Do(Op::ClipRegion, in.I32(), -1);
            op.fill = hasRegion;
            for (const CRect& rect : hasRegion ? ReadRegion() : std::vector<CRect>())
                op.path.Add(MakeBox(rect).curves[0]);
            break;
        }
        default:
            return false;
        }
        return true;
    }

    std::vector<CRect> ReadRegion() {
        in.Take(8);
        const size_t count = in.U32();
        in.Take(4 + sizeof(RECT));
        std::vector<CRect> rects(in.Room(count, sizeof(RECT)) ? count : 0);
        for (CRect& rect : rects)
            rect = ReadCorners();
        return rects;
    }

    bool DecodeObject() {
        // Below 0 would ask for a free slot, which these files never do.
        const auto slot = [this] { return Clamp<int32_t>(in.U32()); };
        switch (op.record) {
        case emf::SelectObject:
            Do(Op::Select, in.I32());
            break;
        case emf::DeleteObject:
            Do(Op::Delete, in.I32());
            break;
        case emf::CreatePen:
            Do(Op::NewPen, slot());
            op.pen = {in.U32(), std::abs(double(ReadPoint().x)), in.U32()};
            break;
        case emf::ExtCreatePen:
            Do(Op::NewPen, slot());
            ReadExtendedPen();
            break;
        case emf::CreateBrush:
            Do(Op::NewBrush, slot());
            op.brush.style  = in.U32();
            op.brush.colour = in.U32();
            op.brush.hatch  = in.U32();
            break;
        case emf::CreateMonoBrush:
        case emf::CreateDibPatternBrush: {
            op.a = slot();
            in.U32();
            const Dib dib = ReadDib();
            SetPatternBrush(dib.header, dib.rows);
            break;
        }
        case emf::CreateFont:
            Do(Op::NewFont, slot());
            ReadFont();
            break;
        default:
            return false;
        }
        return true;
    }

    void ReadExtendedPen() {
        in.Take(16); // where its pattern is
        op.pen.style           = in.U32();
        const DWORD width      = in.U32();
        const DWORD brushStyle = in.U32();
        op.pen.width           = op.pen.style & PS_GEOMETRIC ? width : 0;
        op.pen.colour          = in.U32();
        in.U32();
        constexpr size_t mostLengths = 16; // that the format's pens can have
        const size_t     count       = in.U32();
        if ((op.pen.style & PS_STYLE_MASK) == PS_USERSTYLE && in.Room(count, 4))
            for (size_t i = 0; i < std::min(count, mostLengths); ++i)
                op.pen.dashes.push_back(in.U32());
        if (brushStyle == BS_NULL)
            op.pen = {PS_NULL};
    }

    void ReadFont() {
        constexpr int64_t tallest = 1 << 24;
        op.font = {in.I32(), in.I32(), in.I32() % 3600, in.I32() % 3600, in.I32(), in.U8(), in.U8(),
                   in.U8(),  in.U8(),  in.U8(),         in.U8(),         in.U8(),  in.U8()};
        for (int i = 0; i < 31 && (i == 0 || op.font.lfFaceName[i - 1]); ++i)
            op.font.lfFaceName[i] = in.U16();
        op.damaged =
            std::abs(int64_t(op.font.lfHeight)) > tallest || std::abs(int64_t(op.font.lfWidth)) > tallest;
    }

    // The records with lists of points, and their twins of 16 bits
    bool DecodePoints() {
        const bool  narrow = op.record >= emf::PolyBezier16 && op.record <= emf::PolyDraw16;
        const DWORD kind   = op.record == emf::PolyDraw16 ? DWORD(emf::PolyDraw)
                             : narrow                     ? op.record - emf::PolyBezier16 + emf::PolyBezier
                                                          : op.record;
        if (kind != emf::PolyDraw && (kind < emf::PolyBezier || kind > emf::PolyPolygon))
            return false;
        SkipBounds();
        const size_t count = in.U32();
        if (kind == emf::PolyPolyline || kind == emf::PolyPolygon) {
            in.U32();
            ReadPolygons(count, false, narrow, kind == emf::PolyPolygon);
            return true;
        }
        const std::vector<CPoint> points = ReadPoints(count, narrow);
        if (points.empty())
            return true;

        if (kind == emf::PolyDraw) {
            const std::span<const BYTE> kinds = Take(count);
            op.damaged = in.IsBad() || !MakeFigures(points, kinds, state.position, &op.path);
            op.kind    = Op::ShapeTo;
            op.stroke  = true;
        } else if (kind == emf::PolyBezierTo) {
            DrawTo(MakeCubics(state.position, points));
        } else if (kind == emf::PolyBezier) {
            Draw(MakeShape(MakeCubics(points[0], std::span(points).subspan(1))), false);
        } else if (kind == emf::PolylineTo) {
            DrawTo(MakeFigure(points, false));
        } else {
            Draw(MakeShape(MakeFigure(points, kind == emf::Polygon)), kind == emf::Polygon);
        }
        return true;
    }

    static T2DDblCurve MakeCubics(CPoint start, std::span<const CPoint> points) {
        T2DDblCurve figure;
        figure.StartCurve(start);
        for (size_t i = 0; i + 2 < points.size(); i += 3)
            figure.AddCubic(points[i], points[i + 1], points[i + 2]);
        return figure;
    }

    bool DecodeShape() {
        switch (op.record) {
        case emf::Rectangle:
            Draw(MakeBox(ReadCorners()), true);
            break;
        case emf::Ellipse:
            Draw(MakeRoundBox(ReadCorners(), {INT32_MAX, INT32_MAX}), true);
            break;
        case emf::Arc:
            Draw(ReadArc(ArcKind::Open), false);
            break;
        case emf::Chord:
            Draw(ReadArc(ArcKind::Chord), true);
            break;
        case emf::Pie:
            Draw(ReadArc(ArcKind::Pie), true);
            break;
        case emf::ArcTo:
            DrawTo(ReadArc(ArcKind::Open).curves[0]);
            break;
        case emf::AngleArc:
            ReadAngleArc();
            break;
        case emf::FillRgn:
        case emf::FrameRgn:
        case emf::InvertRgn:
        case emf::PaintRgn:
            ReadRegionPainting();
            break;
        case emf::RoundRect: {
            const CRect box = ReadCorners();
            Draw(MakeRoundBox(box, ReadSize()), true);
            break;
        }
        case emf::LineTo: {
            const CPoint point = ReadPoint();
            DrawTo(MakeFigure({&point, 1}, false));
            break;
        }
        case emf::SetPixel: {
            const CPoint point = ReadPoint();
            Do(Op::Pixel, point.x, point.y);
            op.c = in.I32();
            break;
        }
        default:
            return false;
        }
        return true;
    }

    T2DPolyDblCurve ReadArc(ArcKind kind) {
        const CRect  box   = ReadCorners();
        const CPoint start = ReadPoint();
        return MakeArc(state, box, start, ReadPoint(), kind);
    }

    // Its angles are degrees, anticlockwise from the right.
    void ReadAngleArc() {
        const CPoint centre = ReadPoint();
        const double radius = in.U32(), start = std::fmod(in.F32(), 360), sweep = in.F32();
        T2DDblCurve  figure;
        figure.AppendEllipse({radius, radius}, RoundHalfUp((90 - start) * 100), RoundHalfUp(-sweep * 100),
                             centre, false);
        figure.closed = false;
        DrawTo(std::move(figure));
    }

    void ReadRegionPainting() {
        SkipBounds();
        in.U32();
        Do(Op::PaintRegion, op.record == emf::FillRgn || op.record == emf::FrameRgn ? in.I32() : -1, -1);
        op.c              = op.record == emf::InvertRgn ? R2_NOT : 0;
        const CSize frame = op.record == emf::FrameRgn ? ReadSize() : CSize();
        for (const CRect& rect : ReadRegion())
            op.path.Add(MakeBox(rect).curves[0]);
        if (op.record == emf::FrameRgn) {
            const std::optional<T2DPolyDblCurve> border = GetInnerFrame(op.path, frame);
            op.damaged                                  = !border;
            op.path                                     = border.value_or(T2DPolyDblCurve());
        }
    }

    bool DecodeText() {
        if (op.record != emf::ExtTextOutA && op.record != emf::ExtTextOutW)
            return false;
        constexpr unsigned noRectangle = 0x100, advancesInPairs = 0x2000;
        SkipBounds();
        Do(Op::Text, in.I32());
        in.Take(8); // scales
        op.text.at         = ReadPoint();
        const size_t count = in.U32(), textAt = in.U32();
        op.options = in.U32();
        if (op.options & noRectangle)
            op.options &= ~(ETO_OPAQUE | ETO_CLIPPED);
        else
            op.box = ReadCorners();

        const bool                  wide    = op.record == emf::ExtTextOutW || op.options & ETO_GLYPH_INDEX;
        const std::span<const BYTE> letters = GetBytes(textAt, count * (wide ? 2 : 1));
        const size_t                advancesAt = in.U32(), advanceSize = op.options & advancesInPairs ? 8 : 4;
        CDWordArray                 advances;
        for (ByteReader list = in.Part(advancesAt, count * advanceSize); advancesAt && list.Left();
             list.Take(advanceSize - 4))
            advances.push_back(list.U32());
        if (op.damaged)
            return true;

        if (wide) {
            for (ByteReader units(letters); units.Left();)
                op.text.text += units.U16();
            op.text.advances = std::move(advances);
        } else {
            SetNarrowText(std::string(letters.begin(), letters.end()), advances);
        }
        return true;
    }

    bool DecodePicture() {
        switch (op.record) {
        case emf::BitBlt:
        case emf::StretchBlt:
        case emf::AlphaBlend:
            ReadCopy();
            break;
        case emf::StretchDibits:
        case emf::SetDibitsToDevice: {
            SkipBounds();
            const CPoint target = ReadPoint();
            const CRect  source = ReadPlaceAndSize();
            const Dib    dib    = ReadDib();
            in.U32();
            if (const DWORD next = in.U32(); op.record == emf::StretchDibits)
                SetPicture(dib.header, dib.rows, source, CRect(target, ReadSize()), next, true);
            else
                SetRows(dib.header, dib.rows, source, target, next, in.U32());
            break;
        }
        default:
            return false;
        }
        return true;
    }

    void ReadCopy() {
        SkipBounds();
        const CRect        target    = ReadPlaceAndSize();
        const DWORD        operation = in.U32();
        const CPoint       from      = ReadPoint();
        const T2DLtGeneral toPixels  = ReadTransform();
        in.Take(8); // background colour, kind of colour table
        const Dib   dib = ReadDib();
        const CRect source(from, op.record == emf::BitBlt ? target.Size() : ReadSize());

        const bool blends = op.record == emf::AlphaBlend;
        SetPicture(dib.header, dib.rows, toPixels.HasInverse() ? toPixels.ApplyTo(source, false) : source,
                   target, blends ? SRCCOPY : operation, false);
        if (!blends || op.kind != Op::Picture)
            return;
        op.image.opacity             = BYTE(operation >> 16);
        op.image.alpha               = operation >> 24 & 1 && pixels::Describe(op.image.bitmap->layout).alpha;
        op.image.bitmap->alphaCounts = op.image.alpha;
        if (op.image.alpha)
            DivideByAlpha(*op.image.bitmap);
    }
};

} // namespace

Op Decode(const Emf& file, const Metafile::Record& record, const State& state) {
    return EmfDecoder(file, record, state).Run();
}

} // namespace gdi
