#include "platform/gdi/Metafile.h"
#include "platform/gdi/Recorder.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"

#include <algorithm>
#include <utility>

namespace TovixDC {

namespace {

// Coordinates are sixteenths of a pixel throughout, so no record needs a transform.
constexpr int unitsPerPixel = 16;

constexpr CRect everywhere(INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX);
constexpr CRect nowhere(INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN);

class EmfRecorder : public Recorder {
public:
    EmfRecorder(const CRect& pictureFrame, const CRect* pixels, CString text)
        : frame(pictureFrame), description(std::move(text)) {
        if (pixels)
            units.fromDevice =
                T2DLtGeneral(frame, *pixels) +
                T2DLtScale(unitsPerPixel * display.pixels.cx / (100. * display.millimetres.cx),
                           unitsPerPixel * display.pixels.cy / (100. * display.millimetres.cy));
        Write(emf::SetMapMode, ByteWriter().U32(MM_ANISOTROPIC));
        Write(emf::SetWindowExt,
              ByteWriter().U32(unitsPerPixel * display.pixels.cx).U32(unitsPerPixel * display.pixels.cy));
        Write(emf::SetViewportExt, ByteWriter().U32(display.pixels.cx).U32(display.pixels.cy));
    }

    HENHMETAFILE Finish() const {
        constexpr size_t headerSize = 108, endSize = 20;
        ByteWriter       text;
        for (const char16_t unit : description)
            text.U16(unit);
        text.Zeros(description.empty() ? 0 : 4);
        const size_t letters = text.bytes.size() / 2, firstRecord = headerSize + text.PadTo(4).bytes.size();

        ByteWriter out;
        out.U32(emf::Header).U32(firstRecord);
        Put(Put(out, drawn.Get() == CRect() ? CRect(0, 0, -1, -1) : drawn.Get()), frame);
        out.U32(emf::signature).U32(0x10000).U32(firstRecord + body.bytes.size() + endSize).U32(records + 2);
        out.U16(slotCount).U16(0).U32(letters).U32(letters ? headerSize : 0).U32(0);
        out.U32(display.pixels.cx)
            .U32(display.pixels.cy)
            .U32(display.millimetres.cx)
            .U32(display.millimetres.cy);
        out.Zeros(12).U32(1000 * display.millimetres.cx).U32(1000 * display.millimetres.cy);
        out.Bytes(text.bytes).Bytes(body.bytes);
        out.U32(emf::EndOfFile).U32(endSize).U32(0).U32(16).U32(endSize);
        return OpenEmf(std::move(out.bytes));
    }

private:
    enum Slot { PenSlot = 1, BrushSlot, FontSlot, slotCount };

    static ByteWriter& Put(ByteWriter& out, const CRect& rect) {
        return out.U32(rect.left).U32(rect.top).U32(rect.right).U32(rect.bottom);
    }

    void Write(emf::Record type, ByteWriter& fields) {
        body.U32(type).U32(emf::recordHeadSize + fields.PadTo(4).bytes.size()).Bytes(fields.bytes);
        ++records;
    }

    void Write(emf::Record type) { Write(type, ByteWriter().Zeros(0)); }

    static CRect ToPixels(const CRect& box) { return T2DLtScale(1.0 / unitsPerPixel).ApplyToMaxRect(box); }

    static CRect Common(const CRect& a, const CRect& b) { // a line may have no width
        return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                std::min(a.bottom, b.bottom)};
    }

    // A drawing record begins with its bounds in pixels. What the clip cuts away does not count for those of
    // the file, by which some readers size the picture.
    ByteWriter BeginDrawing(const CRect& box, bool counts = true) {
        const CRect pixels = ToPixels(box);
        if (const CRect seen = Common(pixels, clipBox);
            counts && seen.left <= seen.right && seen.top <= seen.bottom)
            drawn |= seen;
        ByteWriter fields;
        Put(fields, pixels);
        return fields;
    }

    // Where it will stand in the record
    static ByteWriter& PutDib(ByteWriter& out, size_t at, const std::vector<BYTE>& dib) {
        constexpr size_t infoSize = sizeof(BITMAPINFOHEADER);
        return out.U32(at).U32(infoSize).U32(at + infoSize).U32(dib.size() - infoSize);
    }

    // An object in use cannot be deleted, so a stock object stands in between.
    void Replace(Slot slot, int stock, emf::Record type, ByteWriter& fields) {
        if (std::exchange(occupied[slot], true)) {
            Write(emf::SelectObject, ByteWriter().U32(stockObjectBit | stock));
            Write(emf::DeleteObject, ByteWriter().U32(slot));
        }
        Write(type, ByteWriter().U32(slot).Bytes(fields.bytes));
        Write(emf::SelectObject, ByteWriter().U32(slot));
    }

    const Units& GetUnits(const State&) override { return units; }

    void WritePen(const Pen& pen) override {
        const int width = RoundHalfUp(pen.width);
        if (pen.style <= PS_INSIDEFRAME)
            return Replace(PenSlot, BLACK_PEN, emf::CreatePen,
                           ByteWriter().U32(pen.style).U32(width).U32(0).U32(pen.colour));
        ByteWriter fields;
        fields.Zeros(16).U32(pen.style).U32(std::max(width, 1));
        fields.U32(BS_SOLID).U32(pen.colour).U32(0).U32(pen.dashes.size());
        for (const DWORD dash : pen.dashes)
            fields.U32(dash);
        Replace(PenSlot, BLACK_PEN, emf::ExtCreatePen, fields);
    }

    void WriteBrush(const Brush& brush) override {
        if (brush.style == BS_NULL) // some programs paint one that a file defines in its colour
            return Write(emf::SelectObject, ByteWriter().U32(stockObjectBit | NULL_BRUSH));
        if (brush.pattern) {
            const std::vector<BYTE> dib = ToOpaqueDib(*brush.pattern);
            return Replace(BrushSlot, WHITE_BRUSH, emf::CreateDibPatternBrush,
                           PutDib(ByteWriter().U32(0), 32, dib).Bytes(dib));
        }
        Replace(BrushSlot, WHITE_BRUSH, emf::CreateBrush,
                ByteWriter().U32(brush.style).U32(brush.colour).U32(brush.hatch));
    }

    void WriteFont(const LOGFONTW& font) override {
        constexpr size_t extendedSize = 320; // with names and a classification that nobody needs
        Replace(FontSlot, SYSTEM_FONT, emf::CreateFont,
                ByteWriter()
                    .Bytes({reinterpret_cast<const BYTE*>(&font), sizeof font})
                    .Zeros(extendedSize - sizeof font));
    }

    void WriteMode(Mode mode, DWORD value) override {
        constexpr emf::Record types[modeCount] = {emf::SetPolyFillMode, emf::SetRop2,       emf::SetBkMode,
                                                  emf::SetBkColour,     emf::SetTextColour, emf::SetTextAlign,
                                                  emf::SetMiterLimit};
        Write(types[mode], ByteWriter().U32(value));
    }

    void WriteClip(const Clip& clip, const Units&) override {
        Write(emf::ExtSelectClipRgn, ByteWriter().U32(0).U32(RGN_COPY));
        clipBox = everywhere;
        if (!clip)
            return;
        for (const Region& region : *clip) {
            Polygons rings = GetPolygons(region.path, units.fromDevice, units.tolerance, true);
            for (auto& open : GetPolygons(region.path, units.fromDevice, units.tolerance, false))
                rings.push_back(std::move(open));
            rings = Resolve(rings, region.rule);
            TCRect around;
            for (const std::vector<CPoint>& ring : rings)
                for (const CPoint point : ring)
                    around |= point;
            clipBox = rings.empty() ? nowhere : Common(clipBox, ToPixels(around));
            if (rings.empty()) // nothing is visible; players pass over an empty path
                rings = {{{0, 0}, {1, 0}, {0, 0}}};
            for (std::vector<CPoint>& ring : rings) // some readers close no polygon of a path
                ring.push_back(ring.front());
            WriteMode(FillMode, *(written.modes[FillMode] = DWORD(region.rule)));
            Write(emf::BeginPath);
            WritePolygons(rings, true, false);
            Write(emf::EndPath);
            Write(emf::SelectClipPath, ByteWriter().U32(&region == &clip->front() ? RGN_COPY : RGN_AND));
        }
    }

    void WritePolygons(const Polygons& polygons, bool closed) override {
        WritePolygons(polygons, closed, true);
    }

    void WritePolygons(const Polygons& polygons, bool closed, bool visible) {
        TCRect     box;
        ByteWriter counts, points;
        for (const std::vector<CPoint>& polygon : polygons) {
            counts.U32(polygon.size());
            for (const CPoint point : polygon) {
                points.U32(point.x).U32(point.y);
                box |= point;
            }
        }
        const int reach = visible ? RoundHalfUp(written.pen->width / 2) : 0;
        box.InflateRect(reach, reach);
        Write(closed ? emf::PolyPolygon : emf::PolyPolyline, BeginDrawing(box, visible)
                                                                 .U32(polygons.size())
                                                                 .U32(points.bytes.size() / 8)
                                                                 .Bytes(counts.bytes)
                                                                 .Bytes(points.bytes));
    }

    bool CanWrite(const LOGFONTW& font, const TextRun&) const override { return font.lfHeight > -(1 << 24); }

    void WriteText(CPoint at, const TextRun& run) override {
        constexpr size_t textAt = 76;
        ByteWriter       letters, advances;
        double           width = 0;
        for (size_t i = 0; i < run.advances.size(); ++i) {
            letters.U16(run.glyphs.empty() ? run.text[i] : run.glyphs[i]);
            advances.U32(run.advances[i]);
            width += int32_t(run.advances[i]);
        }
        const TovixFonts::FontSize size(*written.font);
        const T2DDblRect           cell(0, width, -size.face->ascent * size.y, size.face->descent * size.y);

        ByteWriter fields =
            BeginDrawing((T2DLtRotate(size.turn) + T2DLtTranslate(at.x, at.y)).ApplyToDRect(cell).RoundOut());
        fields.U32(GM_ADVANCED).F32(1).F32(1).U32(at.x).U32(at.y).U32(run.advances.size()).U32(textAt);
        Put(fields.U32(run.glyphs.empty() ? 0 : ETO_GLYPH_INDEX), CRect(0, 0, -1, -1));
        fields.U32(textAt + letters.PadTo(4).bytes.size());
        Write(emf::ExtTextOutW, fields.Bytes(letters.bytes).Bytes(advances.bytes));
    }

    void WritePicture(const HBITMAP& bitmap, const CRect& target, DWORD rop, const Clip&,
                      const Units&) override {
        ByteWriter fields = BeginDrawing(target);
        fields.U32(target.left).U32(target.top);

        if (!bitmap->alphaCounts) {
            const std::vector<BYTE> dib = ToOpaqueDib(*bitmap);
            PutDib(fields.Zeros(8).U32(bitmap->width).U32(bitmap->height), 80, dib);
            return Write(emf::StretchDibits,
                         fields.U32(0).U32(rop).U32(target.Width()).U32(target.Height()).Bytes(dib));
        }
        TovixPixels::ColourPass<TovixPixels::Colour32>(
            *bitmap, *bitmap, [](TovixPixels::Colour32* colours, int count, int, int) {
                for (TovixPixels::Colour32& colour : std::span(colours, count)) {
                    const auto weighed = [&](int k) {
                        return (TovixPixels::Channel(colour, k) * (colour >> 24) + 127) / 255;
                    };
                    colour = TovixPixels::Pack<TovixPixels::Colour32>(weighed(0), weighed(1), weighed(2),
                                                                      colour >> 24);
                }
            });
        constexpr DWORD         byOwnAlpha = 0x01FF0000;
        const std::vector<BYTE> dib        = bitmap->ToDib();
        fields.U32(target.Width()).U32(target.Height()).U32(byOwnAlpha).Zeros(8);
        fields.F32(1).F32(0).F32(0).F32(1).F32(0).F32(0).Zeros(8);
        Write(emf::AlphaBlend, PutDib(fields, 108, dib).U32(bitmap->width).U32(bitmap->height).Bytes(dib));
    }

    const Caps display;
    Units      units{T2DLtScale(unitsPerPixel), T2DLtScale(), 0.1 * unitsPerPixel};
    CRect      frame;
    CString    description;
    ByteWriter body;
    size_t     records = 0;
    TCRect     drawn;
    CRect      clipBox             = everywhere;
    bool       occupied[slotCount] = {};
};

} // namespace

std::unique_ptr<CDC> RecordEmf(const CRect& frame, const CString& description, const CRect* pixels) {
    return std::make_unique<CDC>(std::make_unique<EmfRecorder>(frame, pixels, description),
                                 Caps{.finest = 1.0 / unitsPerPixel});
}

HENHMETAFILE FinishEmf(CDC& dc) {
    const auto* recorder = dynamic_cast<EmfRecorder*>(dc.Sink());
    return recorder && !dc.Failed() ? recorder->Finish() : nullptr;
}

} // namespace TovixDC
