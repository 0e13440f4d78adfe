#include "platform/base/Text.h"
#include "platform/fonts/SymbolFont.h"
#include "platform/gdi/Metafile.h"
#include "platform/gdi/Pens.h"
#include "platform/gdi/PixelSet.h"
#include "platform/gdi/Recorder.h"
#include "platform/gdi/Records.h"

#include <algorithm>
#include <set>
#include <utility>

namespace TovixDC {

namespace {

constexpr size_t mostPoints = INT16_MAX; // of a polygon

// Points have 16 bits. A ring that reaches further is cut there, far beyond the page, and the rest keeps its
// slopes.
std::vector<CPoint> CutToRange(std::vector<CPoint> ring) {
    for (const auto side : {&CPoint::x, &CPoint::y})
        for (const int limit : {INT16_MIN, INT16_MAX}) {
            const auto isInside = [&](CPoint point) {
                return limit < 0 ? point.*side >= limit : point.*side <= limit;
            };
            if (std::ranges::all_of(ring, isInside))
                continue;
            std::vector<CPoint> kept;
            CPoint              last = ring.back();
            for (const CPoint point : ring) {
                if (isInside(point) != isInside(last))
                    kept.push_back(
                        PointBetween(last, point,
                                     (double(limit) - last.*side) / (double(point.*side) - last.*side))
                            .Round());
                if (isInside(point))
                    kept.push_back(point);
                last = point;
            }
            ring = std::move(kept);
        }
    return ring;
}

class WmfRecorder : public Recorder {
public:
    explicit WmfRecorder(const CRect& pictureBox) : box(pictureBox) {}

    HMETAFILE Finish() {
        constexpr int inMemory = 1, version = 0x300, slots = 8;
        GetUnits({});
        WmfRecorder ended = *this;
        ended.Write(wmf::RestoreDC, ByteWriter().U16(-1));
        ended.Write(wmf::EndOfFile);

        ByteWriter out;
        out.U16(inMemory)
            .U16(wmf::headerSize / 2)
            .U16(version)
            .U32((wmf::headerSize + ended.body.bytes.size()) / 2);
        out.U16(slots).U32(ended.largestRecord).U16(0).Bytes(ended.body.bytes);
        return OpenWmf(std::move(out.bytes));
    }

private:
    // A null pen, a null brush and a font stand in the first slots for good: the saved state that a change of
    // clip goes back to must hold nothing that is ever deleted.
    enum Kind { PenKind, BrushKind, FontKind, kindCount };

    static bool Fits(int from, int to) {
        return from == int16_t(from) && to == int16_t(to) && to - from == int16_t(to - from);
    }

    static ByteWriter& PutReversed(ByteWriter& out, int x, int y) {
        return out.U16(Clamp<int16_t>(y)).U16(Clamp<int16_t>(x));
    }

    void Write(wmf::Record type, ByteWriter& fields) {
        const size_t words = (wmf::recordHeadSize + fields.PadTo(2).bytes.size()) / 2;
        body.U32(words).U16(type).Bytes(fields.bytes);
        largestRecord = std::max(largestRecord, words);
    }

    void Write(wmf::Record type) { Write(type, ByteWriter().Zeros(0)); }

    void Replace(Kind kind, wmf::Record type, ByteWriter& fields) {
        int slot = 0;
        while (!used.insert(slot).second)
            ++slot;
        Write(type, fields);
        Write(wmf::SelectObject, ByteWriter().U16(slot));
        Delete(std::exchange(selected[kind], slot));
    }

    void Delete(int slot) {
        if (slot >= kindCount && used.erase(slot))
            Write(wmf::DeleteObject, ByteWriter().U16(slot));
    }

    // One window serves the whole file: the one of the first drawing, halved until it fits 16 bits.
    const Units& GetUnits(const State& state) override {
        if (units)
            return *units;
        const bool own = state.mapMode == MM_ANISOTROPIC && state.placement.IsIdentity() &&
                         CRect(state.viewportOrg, state.viewportExt) == box;
        CRect window = own ? CRect(state.windowOrg, state.windowExt) : box;
        while (!Fits(window.left, window.right) || !Fits(window.top, window.bottom))
            window = {window.left / 2, window.top / 2, window.right / 2, window.bottom / 2};
        window.right += window.Width() == 0;
        window.bottom += window.Height() == 0;
        units = {T2DLtGeneral(window, box),
                 T2DLtScale(window.Width() < 0 ? -1 : 1, window.Height() < 0 ? -1 : 1), 0.5};

        Write(wmf::SetMapMode, ByteWriter().U16(MM_ANISOTROPIC));
        Write(wmf::SetWindowOrg, ByteWriter().U16(window.top).U16(window.left));
        Write(wmf::SetWindowExt, ByteWriter().U16(window.Height()).U16(window.Width()));
        WritePen(*GetStockPen(NULL_PEN));
        WriteBrush(*GetStockBrush(NULL_BRUSH));
        WriteFont(*GetStockFont(SYSTEM_FONT));
        Write(wmf::SaveDC);
        return *units;
    }

    void WritePen(const Pen& pen) override {
        // Dashes have no lengths of their own here, and those of a round pen would be read as a plain pen's.
        const bool round = pen.style & PS_GEOMETRIC && !(pen.style & (PS_ENDCAP_MASK | PS_JOIN_MASK));
        if (!pen.dashes.empty() || (round && !GetDashes(pen).empty()))
            complete = false;
        const DWORD style =
            (pen.style & PS_STYLE_MASK) == PS_USERSTYLE ? (pen.style & ~PS_STYLE_MASK) | PS_DASH : pen.style;
        Replace(PenKind, wmf::CreatePen,
                ByteWriter().U16(style).U16(Clamp<int16_t>(RoundHalfUp(pen.width))).U16(0).U32(pen.colour));
    }

    void WriteBrush(const Brush& brush) override {
        if (brush.pattern)
            return Replace(BrushKind, wmf::DibCreatePatternBrush,
                           ByteWriter().U16(BS_DIBPATTERN).U16(0).Bytes(ToOpaqueDib(*brush.pattern)));
        Replace(BrushKind, wmf::CreateBrush,
                ByteWriter().U16(brush.style).U32(brush.colour).U16(brush.hatch));
    }

    void WriteFont(const LOGFONTW& font) override {
        ByteWriter fields;
        for (const int value :
             {font.lfHeight, font.lfWidth, font.lfEscapement, font.lfOrientation, font.lfWeight})
            fields.U16(Clamp<int16_t>(value));
        for (const BYTE value :
             {font.lfItalic, font.lfUnderline, font.lfStrikeOut, font.lfCharSet, font.lfOutPrecision,
              font.lfClipPrecision, font.lfQuality, font.lfPitchAndFamily})
            fields.U8(value);
        std::string name =
            ToCodePage(CString(font.lfFaceName, 31).c_str(), CharsetToCodePage(font.lfCharSet));
        name.resize(31);
        for (const char letter : name)
            fields.U8(letter);
        Replace(FontKind, wmf::CreateFont, fields.U8(0));
    }

    void WriteMode(Mode mode, DWORD value) override {
        constexpr wmf::Record types[] = {wmf::SetPolyFillMode, wmf::SetRop2,       wmf::SetBkMode,
                                         wmf::SetBkColour,     wmf::SetTextColour, wmf::SetTextAlign};
        if (mode == BackColour || mode == TextColour)
            Write(types[mode], ByteWriter().U32(value));
        else if (mode != MiterLimit)
            Write(types[mode], ByteWriter().U16(value));
        else
            complete = complete && float(value) == State().miterLimit;
    }

    // These files clip to rectangles only: of any other shape its box is written.
    void WriteClip(const Clip& clip, const Units& file) override {
        Write(wmf::RestoreDC, ByteWriter().U16(-1));
        for (int& slot : selected)
            Delete(std::exchange(slot, 0));
        written = {};
        Write(wmf::SaveDC);
        if (!clip || clip->empty())
            return;

        // As one rectangle: under several, some readers lose the pictures.
        CRect common(INT16_MIN, INT16_MIN, INT16_MAX, INT16_MAX);
        for (const Region& region : *clip) {
            T2DDblRect around;
            complete   = GetBox(region, around) && complete;
            CRect rect = file.fromDevice.ApplyToDRect(around).Round();
            rect.NormalizeRect();
            common.IntersectRect(common, rect);
        }
        ByteWriter fields;
        Write(wmf::IntersectClipRect,
              PutReversed(PutReversed(fields, common.right, common.bottom), common.left, common.top));
    }

    void WritePolygons(const Polygons& polygons, bool closed) override {
        const auto put = [](ByteWriter& out, std::span<const CPoint> points) -> ByteWriter& {
            for (const CPoint point : points)
                out.U16(Clamp<int16_t>(point.x)).U16(Clamp<int16_t>(point.y));
            return out;
        };
        if (!closed) {
            for (const std::span<const CPoint> line : polygons)
                for (size_t first = 0; first + 1 < line.size(); first += mostPoints - 1) {
                    const auto piece = line.subspan(first, std::min(mostPoints, line.size() - first));
                    Write(wmf::Polyline, put(ByteWriter().U16(piece.size()), piece));
                }
            return;
        }
        Polygons rings;
        for (const std::vector<CPoint>& polygon : polygons)
            if (std::vector<CPoint> ring = CutToRange(polygon); !ring.empty())
                rings.push_back(std::move(ring));
        for (size_t first = 0; first < rings.size(); first += mostPoints) {
            const auto some = std::span(rings).subspan(first, std::min(mostPoints, rings.size() - first));
            ByteWriter counts, points;
            counts.U16(some.size());
            for (const std::vector<CPoint>& ring : some) {
                const size_t step =
                    (ring.size() + mostPoints - 1) / mostPoints; // a longer ring is thinned out
                counts.U16((ring.size() + step - 1) / step);
                for (size_t i = 0; i < ring.size(); i += step)
                    put(points, {&ring[i], 1});
            }
            Write(wmf::PolyPolygon, counts.Bytes(points.bytes));
        }
    }

    // One byte a letter, or none when the font's code page lacks one
    static std::string Encode(const LOGFONTW& font, const CString& text) {
        if (TovixFonts::IsSymbolFont(font)) {
            const bool fits =
                std::ranges::all_of(text, [](char16_t code) { return code >> 8 == 0 || code >> 8 == 0xF0; });
            return fits ? std::string(text.begin(), text.end()) : std::string();
        }
        bool              lossy;
        const std::string bytes = ToCodePage(text, CharsetToCodePage(font.lfCharSet), &lossy);
        return lossy || bytes.size() != text.size() ? std::string() : bytes;
    }

    bool CanWrite(const LOGFONTW& font, const TextRun& run) const override {
        return run.glyphs.empty() && font.lfHeight >= INT16_MIN && !Encode(font, run.text).empty();
    }

    void WriteText(CPoint at, const TextRun& run) override {
        complete = complete && std::ranges::count(run.advances, 0u) == 0; // players distrust them
        ByteWriter fields;
        PutReversed(fields, at.x, at.y).U16(run.text.size()).U16(0);
        for (const char letter : Encode(*written.font, run.text))
            fields.U8(letter);
        fields.PadTo(2);
        for (const DWORD advance : run.advances)
            fields.U16(Clamp<int16_t>(int32_t(advance)));
        Write(wmf::ExtTextOut, fields);
    }

    // What a clip or the picture's alpha hides is left out: the rest goes as strips. Between strips that only
    // touch, readers that smooth their edges let the ground through, so each seam is covered once more.
    void WritePicture(const HBITMAP& bitmap, const CRect& target, DWORD rop, const Clip& clip,
                      const Units& file) override {
        const CRect        all(0, 0, bitmap->width, bitmap->height);
        const T2DLtGeneral toFile(target, all);
        T2DDblRect         ignored;
        const bool         boxes = !clip || std::ranges::all_of(
                                                *clip, [&](const Region& region) { return GetBox(region, ignored); });

        complete = complete && !(bitmap->alphaCounts && IsSoft(*bitmap));
        PixelSet shown(boxes ? nullptr : clip, file.fromDevice + toFile.GetInverse(), all);
        if (bitmap->alphaCounts)
            shown = shown & GetMostlyOpaque(*bitmap);
        std::vector<CRect> parts = shown.GetRects();
        if (rop == SRCCOPY)
            std::ranges::copy(GetSeams(shown, parts), std::back_inserter(parts));
        for (const CRect& part : parts) {
            const CRect to = toFile.ApplyTo(part, false);
            if (Fits(to.left, to.right) && Fits(to.top, to.bottom)) {
                WritePart(*bitmap, part, to, rop);
                continue;
            }
            const CRect window = file.fromDevice.ApplyToMaxRect(box);
            for (const Strip& row :
                 CutToWindow(part.top, part.bottom, to.top, to.bottom, window.top, window.bottom))
                for (const Strip& column :
                     CutToWindow(part.left, part.right, to.left, to.right, window.left, window.right))
                    WritePart(*bitmap, {column.first, row.first, column.end, row.end},
                              {column.from, row.from, column.to, row.to}, rop);
        }
    }

    void WritePart(const TovixPixels::View& bitmap, const CRect& part, const CRect& to, DWORD rop) {
        if (!to.Width() || !to.Height())
            return;
        ByteWriter fields;
        PutReversed(fields.U32(rop).U16(0), part.Width(), part.Height()).U32(0);
        PutReversed(PutReversed(fields, to.Width(), to.Height()), to.left, to.top);
        Write(wmf::StretchDib, fields.Bytes(ToOpaqueDib(bitmap, &part)));
    }

    // Pixels of a picture in one direction, and where they lie in the file
    struct Strip {
        int first, end, from, to;
    };

    // Of a picture that needs more than 16 bits, only what the window shows is written. A pixel across its
    // edge is shortened, and so a strip of its own.
    static std::vector<Strip> CutToWindow(int first, int end, int from, int to, int low, int high) {
        const auto place = [&](int pixel) {
            return RoundHalfUp(from + (double(to) - from) * (pixel - first) / (end - first));
        };
        std::vector<Strip> strips;
        bool               goesOn = false;
        for (int pixel = first; pixel < end; ++pixel) {
            const int start = place(pixel), stop = place(pixel + 1);
            const int shownStart = std::clamp(start, low, high), shownStop = std::clamp(stop, low, high);
            if (shownStart == shownStop)
                continue;
            const bool whole = shownStart == start && shownStop == stop;
            if (whole && goesOn)
                strips.back().end = pixel + 1, strips.back().to = stop;
            else
                strips.push_back({pixel, pixel + 1, shownStart, shownStop});
            goesOn = whole;
        }
        return strips;
    }

    // Two rows each, of what runs on from one strip into the next
    static std::vector<CRect> GetSeams(const PixelSet& shown, std::span<const CRect> strips) {
        std::vector<PixelSet::Run> below = shown.GetRuns(), tops;
        for (PixelSet::Run& run : below)
            ++run.y;
        for (const CRect& strip : strips)
            tops.push_back({strip.top, strip.left, strip.right});
        const PixelSet     common = PixelSet(std::move(below)) & PixelSet(std::move(tops));
        std::vector<CRect> seams;
        for (const PixelSet::Run& run : common.GetRuns())
            seams.emplace_back(run.left, run.y - 1, run.right, run.y + 1);
        return seams;
    }

    static bool IsSoft(const TovixPixels::View& view) {
        for (int y = 0; y < view.height; ++y)
            for (const BYTE *alpha = view.Row(y) + 3, *end = alpha + 4 * size_t(view.width); alpha < end;
                 alpha += 4)
                if (*alpha != 0 && *alpha != 255)
                    return true;
        return false;
    }

    static PixelSet GetMostlyOpaque(const TovixPixels::View& view) {
        std::vector<PixelSet::Run>         runs;
        std::vector<TovixPixels::Colour32> row(view.width);
        for (int y = 0; y < view.height; ++y) {
            TovixPixels::ReadAsSeen(view, 0, y, view.width, row.data());
            for (int x = 0; x < view.width; ++x)
                if (row[x] >> 31 && (x == 0 || !(row[x - 1] >> 31)))
                    runs.push_back({y, x, x + 1});
                else if (row[x] >> 31)
                    ++runs.back().right;
        }
        return PixelSet(std::move(runs));
    }

    CRect                box;
    std::optional<Units> units;
    ByteWriter           body;
    size_t               largestRecord = 0; // words
    std::set<int>        used;
    int                  selected[kindCount] = {};
};

} // namespace

std::unique_ptr<CDC> RecordWmf(const CRect& box) {
    auto   dc       = std::make_unique<CDC>(std::make_unique<WmfRecorder>(box), Caps{.fixedViewport = true});
    State& state    = dc->State();
    state.mapMode   = MM_ANISOTROPIC;
    state.windowOrg = state.viewportOrg = box.TopLeft();
    state.windowExt = state.viewportExt = box.Size();
    return dc;
}

HMETAFILE FinishWmf(CDC& dc, bool* complete) {
    auto* recorder = dynamic_cast<WmfRecorder*>(dc.Sink());
    if (!recorder || dc.Failed())
        return nullptr;
    if (complete)
        *complete = recorder->IsComplete();
    return recorder->Finish();
}

} // namespace TovixDC
