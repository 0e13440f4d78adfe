#include "platform/gdi/Decode.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"

#include <bit>
#include <cmath>

namespace TovixDC {

namespace {

// Blending records hold colours times alpha; ours are straight.
void DivideByAlpha(const TovixPixels::View& view) {
    TovixPixels::ColourPass<TovixPixels::Colour32>(view, view,
                                                   [](TovixPixels::Colour32* colours, int count, int, int) {
        for (TovixPixels::Colour32& colour : std::span(colours, count))
            if (const unsigned alpha = colour >> 24) {
                const auto straight = [&](int k) {
                    return std::min((TovixPixels::Channel(colour, k) * 255 + alpha / 2) / alpha, 255u);
                };
                colour =
                    TovixPixels::Pack<TovixPixels::Colour32>(straight(0), straight(1), straight(2), alpha);
            }
    });
}

class EmfDecoder : Decoder {
public:
    EmfDecoder(const Emf& file, const Metafile::Record& record, const State& current, const Palette& selected)
        : Decoder(file, record, emf::recordHeadSize, current, selected) {}

    Decoded Run() {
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
        case emf::CreatePalette:
            Do(Op::NewOther, slot());
            ReadPalette();
            break;
        case emf::SelectObject:
        case emf::SelectPalette:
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
            op.a          = slot();
            usage         = in.U32();
            const Dib dib = ReadDib();
            SetPatternBrush(dib.header, dib.rows);
            if (op.record == emf::CreateMonoBrush && op.brush.pattern &&
                op.brush.pattern->layout == TovixPixels::Layout::Pal1)
                op.brush.hatch = followsText;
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
        if (op.record == emf::SmallTextOut) {
            ReadSmallText();
            return true;
        }
        const bool several = op.record == emf::PolyTextOutA || op.record == emf::PolyTextOutW;
        if (!several && op.record != emf::ExtTextOutA && op.record != emf::ExtTextOutW)
            return false;
        SkipBounds();
        Do(Op::Text, in.I32());
        in.Take(8); // scales
        if (!several) {
            ReadText();
            return true;
        }

        // Texts that share their letters could ask for any number of them.
        const size_t         count = in.U32();
        int64_t              room  = in.Left();
        std::vector<Decoded> texts;
        while (texts.size() < count && !in.IsBad() && !op.damaged) {
            op.text = {};
            ReadText();
            room -= std::ssize(op.text.text);
            op.damaged = op.damaged || room < 0 || op.text.text.size() > mostLetters;
            texts.push_back(op);
        }
        op.text    = {};
        op.options = 0;
        op.further = std::move(texts);
        return true;
    }

    void ReadOptionalBox() {
        constexpr unsigned noRectangle = 0x100;
        if (op.options & noRectangle)
            op.options &= ~(ETO_OPAQUE | ETO_CLIPPED);
        else
            op.box = ReadCorners();
    }

    void ReadSmallText() {
        constexpr unsigned lowBytesOnly = 0x200;
        op.text.at                      = ReadPoint();
        const size_t count              = in.U32();
        op.options                      = in.U32();
        Do(Op::Text, in.I32());
        in.Take(8); // scales
        ReadOptionalBox();
        for (size_t i = 0; i < count && !in.IsBad(); ++i)
            op.text.text += op.options & lowBytesOnly ? in.U8() : in.U16();
    }

    void ReadText() {
        op.text.at         = ReadPoint();
        const size_t count = in.U32(), textAt = in.U32();
        op.options = in.U32();
        ReadOptionalBox();

        const bool wide =
            op.record == emf::ExtTextOutW || op.record == emf::PolyTextOutW || op.options & ETO_GLYPH_INDEX;
        const std::span<const BYTE> letters    = GetBytes(textAt, count * (wide ? 2 : 1));
        const size_t                advancesAt = in.U32(), advanceSize = op.options & advancesInPairs ? 8 : 4;
        CDWordArray                 advances;
        for (ByteReader list = in.Part(advancesAt, count * advanceSize); advancesAt && list.Left();
             list.Take(advanceSize - 4))
            advances.push_back(list.U32());
        if (op.damaged)
            return;

        if (wide) {
            for (ByteReader units(letters); units.Left();)
                op.text.text += units.U16();
            op.text.advances = std::move(advances);
        } else {
            SetNarrowText(std::string(letters.begin(), letters.end()), advances);
        }
    }

    bool DecodePicture() {
        switch (op.record) {
        case emf::BitBlt:
        case emf::StretchBlt:
        case emf::AlphaBlend:
        case emf::TransparentBlt:
        case emf::MaskBlt:
            ReadCopy();
            break;
        case emf::PlgBlt:
            ReadTurnedCopy();
            break;
        case emf::GradientFill:
            ReadShadings();
            break;
        case emf::StretchDibits:
        case emf::SetDibitsToDevice: {
            SkipBounds();
            const CPoint target = ReadPoint();
            const CRect  source = ReadPlaceAndSize();
            const Dib    dib    = ReadDib();
            usage               = in.U32();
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

    void ReadShadings() {
        constexpr size_t cornerSize = 16;
        SkipBounds();
        const size_t cornerCount = in.U32(), count = in.U32();
        const DWORD  kind    = in.U32();
        const auto   corners = Take(cornerCount * cornerSize);
        const int    each    = kind == Shading::Triangle ? 3 : 2;
        op.damaged           = kind > Shading::Triangle || !in.Room(count, 4 * each);
        while (op.shadings.size() < count && !op.damaged) {
            Shading& shading = op.shadings.emplace_back(Shading{Shading::Kind(kind)});
            for (int i = 0; i < each; ++i) {
                ByteReader corner  = ByteReader(corners).Part(in.U32() * cornerSize, cornerSize);
                shading.corners[i] = CPoint{corner.I32(), corner.I32()};
                for (int k = 0; k < 3; ++k)
                    shading.colours[i] |= DWORD(corner.U16() >> 8) << 8 * k;
                op.damaged = op.damaged || corner.IsBad();
            }
        }
    }

    struct Source {
        T2DLtGeneral toPixels;
        Dib          dib;

        CRect Map(const CRect& rect) const {
            return toPixels.HasInverse() ? toPixels.ApplyTo(rect, false) : rect;
        }
    };

    Source ReadSource() {
        const T2DLtGeneral toPixels = ReadTransform();
        in.U32(); // background colour
        usage = in.U32();
        return {toPixels, ReadDib()};
    }

    // One bit a pixel, repeated from its origin
    struct Mask {
        CPoint  origin;
        HBITMAP bits;

        bool IsSet(int64_t x, int64_t y) const {
            const auto wrap   = [](int64_t at, int size) { return int((at % size + size) % size); };
            const int  column = wrap(origin.x + x, bits->width), row = wrap(origin.y + y, bits->height);
            const BYTE* const line =
                bits->bits + ptrdiff_t(bits->bottomUp ? bits->height - 1 - row : row) * bits->stride;
            return line[column / 8] >> (7 - column % 8) & 1;
        }
    };

    Mask ReadMask() {
        const CPoint  origin      = ReadPoint();
        const DWORD   sourceUsage = std::exchange(usage, in.U32());
        const Dib     dib         = ReadDib();
        const HBITMAP bits        = dib.header.empty() ? nullptr : MakeBitmap(dib.header, dib.rows);
        usage                     = sourceUsage;
        return {origin, bits && bits->layout == TovixPixels::Layout::Pal1 ? bits : nullptr};
    }

    // Gives the picture alpha by shows(colour, x, y), counted from the corner of its source rectangle.
    template <class Shows>
    void KeepPixels(Shows shows) {
        if (op.kind != Op::Picture)
            return;
        op.image.bitmap->alphaCounts = false;
        const TovixPixels::View from = op.image.bitmap->GetView();
        const HBITMAP           kept =
            TovixPixels::PixelStore::Make(from.width, from.height, TovixPixels::Layout::Rgb32);
        if (!kept)
            throw std::bad_alloc();
        for (int y = 0; y < from.height; ++y) {
            auto* const row =
                reinterpret_cast<TovixPixels::Colour32*>(kept->bits + ptrdiff_t(y) * kept->stride);
            TovixPixels::ReadAsSeen(from, 0, y, from.width, row);
            for (int x = 0; x < from.width; ++x)
                if (!shows(row[x] & 0xFFFFFF, int64_t(x) - op.image.source.left,
                           int64_t(y) - op.image.source.top))
                    row[x] &= 0xFFFFFF;
        }
        op.image.bitmap = kept;
        op.image.alpha  = true;
    }

    // The operation has two codes: one for where the mask is set, and above it one for the rest.
    void SetMasked(const Source& source, const CRect& part, const CRect& target, DWORD operation) {
        constexpr DWORD      keepsTarget = 0xAA0000;
        const Mask           mask        = ReadMask();
        std::vector<Decoded> sides;
        for (const bool set : {true, false}) {
            const DWORD rop = (set ? operation : operation >> 8) & 0xFF0000;
            if (rop == keepsTarget || (!set && !mask.bits))
                continue;
            const bool copies = rop == (SRCCOPY & 0xFF0000);
            op.within.reset();
            SetPicture(source.dib.header, source.dib.rows, part, target, copies ? SRCCOPY : rop, false);
            if (mask.bits && copies)
                KeepPixels([&](COLORREF, int64_t x, int64_t y) { return mask.IsSet(x, y) == set; });
            else if (mask.bits)
                op.within = GetRuns(mask, set, target);
            sides.push_back(op);
        }
        if (sides.size() == 2)
            op.further = {sides.front()};
    }

    static T2DPolyDblCurve GetRuns(const Mask& mask, bool set, const CRect& target) {
        T2DPolyDblCurve runs;
        const int       width = std::min(target.Width(), mask.bits->width),
                  height      = std::min(target.Height(), mask.bits->height);
        for (int y = 0; y < height; ++y)
            for (int left = 0, right = 0; left < width; left = right + 1) {
                for (right = left; right < width && mask.IsSet(right, y) == set;)
                    ++right;
                if (right > left)
                    runs.Add(
                        MakeBox(CRect(target.TopLeft() + CSize(left, y), CSize(right - left, 1))).curves[0]);
            }
        return runs;
    }

    // Its points are where the left top, the right top and the left bottom go.
    void ReadTurnedCopy() {
        SkipBounds();
        const T2DDblPoint corner = ReadPoint(), right = ReadPoint(), down = ReadPoint();
        const CRect       part   = ReadPlaceAndSize();
        const Source      source = ReadSource();
        const Mask        mask   = ReadMask();
        const CRect       target(CPoint(), part.Size());
        SetPicture(source.dib.header, source.dib.rows, source.Map(part), target, SRCCOPY, false);
        if (mask.bits)
            KeepPixels([&](COLORREF, int64_t x, int64_t y) { return mask.IsSet(x, y); });
        op.placement = T2DLtGeneral(CRect(0, 0, 1, 1), target) +
                       T2DLtGeneral(right.x - corner.x, down.x - corner.x, corner.x, right.y - corner.y,
                                    down.y - corner.y, corner.y);
    }

    void ReadCopy() {
        SkipBounds();
        const CRect  target    = ReadPlaceAndSize();
        const DWORD  operation = in.U32();
        const CPoint from      = ReadPoint();
        const Source source    = ReadSource();
        const bool   unscaled  = op.record == emf::BitBlt || op.record == emf::MaskBlt;
        const CRect  part      = source.Map(CRect(from, unscaled ? target.Size() : ReadSize()));
        if (op.record == emf::MaskBlt)
            return SetMasked(source, part, target, operation);

        const bool blends = op.record == emf::AlphaBlend, keyed = op.record == emf::TransparentBlt;
        SetPicture(source.dib.header, source.dib.rows, part, target, blends || keyed ? SRCCOPY : operation,
                   false);
        if (keyed)
            KeepPixels([&](COLORREF colour, int64_t, int64_t) { return colour != (operation & 0xFFFFFF); });
        if (!blends || op.kind != Op::Picture)
            return;
        op.image.opacity = BYTE(operation >> 16);
        op.image.alpha   = operation >> 24 & 1 && TovixPixels::Describe(op.image.bitmap->layout).alpha;
        op.image.bitmap->alphaCounts = op.image.alpha;
        if (op.image.alpha)
            DivideByAlpha(*op.image.bitmap);
    }
};

} // namespace

Decoded Decode(const Emf& file, const Metafile::Record& record, const State& state, const Palette& palette) {
    return EmfDecoder(file, record, state, palette).Run();
}

} // namespace TovixDC
