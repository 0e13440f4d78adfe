// Pictures and stencils. Both lie in the unit square, with their first row at its top.
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Codec.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/postscript/Painter.h"

#include <algorithm>
#include <utility>

namespace TovixPostScript {
namespace {

T2DLtGeneral FromPixels(CSize size) { return T2DLtScale(1. / size.cx, -1. / size.cy) + T2DLtTranslate(0, 1); }

// The samples of a picture, and what they stand for
struct Samples {
    Samples(Object image, const Painter& painter)
        : size(ToInt(ToNumber(GetMember(image, "/Width"))), ToInt(ToNumber(GetMember(image, "/Height")))) {
        Object mask = GetMember(image, "/ImageMask");
        isStencil   = mask.isBool() && mask.getBoolValue();
        Require(size.cx > 0 && size.cy > 0 && GetMember(image, "/Mask").isNull() &&
                GetMember(image, "/SMask").isNull());
        if (!isStencil) {
            depth = ToInt(ToNumber(GetMember(image, "/BitsPerComponent")));
            ReadSpace(GetMember(image, "/ColorSpace"), painter);
        }
        Require(depth == 1 || depth == 2 || depth == 4 || depth == 8);
        rowBytes = (size_t(size.cx) * perPixel * depth + 7) / 8;

        Object                    given = GetMember(image, "/Decode");
        const int                 most  = (1 << depth) - 1;
        const std::vector<double> ranges =
            given.isNull() ? std::vector<double>() : ToNumbers(given, 2 * perPixel);
        const bool   isLevel = palette.empty() || isTint;
        const double unit    = isLevel ? 255 : 1;
        for (int part = 0; part < perPixel; ++part)
            for (int sample = 0; sample <= most; ++sample)
                levels[part][sample] =
                    ranges.empty() ? BYTE(isLevel ? sample * 255 / most : sample)
                                   : Clamp<BYTE>(unit * Between(ranges[2 * part], ranges[2 * part + 1],
                                                                double(sample) / most) +
                                                 0.5);
    }

    void ReadSpace(Object space, const Painter& painter) {
        const bool        indexed = IsIndexed(space);
        const Object      base    = indexed ? space.getArrayItem(1) : space;
        const auto* const inks    = painter.FindInks(base);
        components                = inks ? 1 : CountComponents(base);
        Require((components == 1 || components == 3 || components == 4) && (!inks || inks->size() == 1));
        perPixel = indexed ? 1 : components;
        if (indexed)
            palette = Palette(space, components).levels;
        if (inks) { // greys, or what the tints of an ink of the process look like
            const auto& tints       = inks->front().colours;
            ink                     = tints[0].ink;
            isTint                  = !indexed;
            components              = ink ? 1 : painter.device.IsInks() ? 4 : 3;
            const std::string table = std::exchange(palette, {});
            for (int i = 0; i < 256; ++i) {
                const int         tint   = indexed ? BYTE(table[i]) : i;
                const PSDVCOLOUR& colour = tints[tint];
                if (ink)
                    palette += char(255 - tint);
                else
                    palette.append(colour.begin(), colour.begin() + components);
            }
        }
    }

    // One byte for each component of each pixel
    void Unpack(std::string_view data, int y, BYTE* out) const {
        const auto* const row = reinterpret_cast<const BYTE*>(data.data()) + y * rowBytes;
        size_t            bit = 0;
        for (int x = 0; x < size.cx; ++x)
            for (int part = 0; part < perPixel; ++part, bit += depth) {
                const BYTE level = levels[part][row[bit / 8] >> (8 - depth - bit % 8) & ((1 << depth) - 1)];
                if (palette.empty())
                    *out++ = level;
                else
                    out = std::copy_n(palette.begin() + level * components, components, out);
            }
    }

    CSize          size;
    bool           isStencil = false, isTint = false; // of a spot colour: the palette has all of them
    int            depth = 1, components = 1, perPixel = 1;
    size_t         rowBytes = 0;
    std::string    palette;
    const PSDVINK* ink            = nullptr; // a spot colour that it is in
    BYTE           levels[4][256] = {};
};

// A shading comes as a picture of its box, empty around the shading, with a clip that is a little too wide or
// cuts through pixels. There its colours go on, or the emptiness would show as a dark rim.
void SpreadShading(std::string& data, const Samples& samples, const Path& clip,
                   const T2DLtGeneral& toPixels) {
    const CSize  size    = samples.size;
    const size_t parts   = samples.components;
    const auto   pixelAt = [&](int x, int y) { return data.begin() + y * samples.rowBytes + x * parts; };
    const auto   isBlank = [&](int x, int y) {
        return std::all_of(pixelAt(x, y), pixelAt(x, y) + parts, [](char c) { return c == 0; });
    };
    const int right = size.cx - 1, bottom = size.cy - 1;
    if (samples.depth != 8 || !samples.palette.empty() ||
        !(isBlank(0, 0) || isBlank(right, 0) || isBlank(0, bottom) || isBlank(right, bottom)))
        return;
    const HBITMAP inside = TovixPixels::PixelStore::Make(size.cx, size.cy, TovixPixels::Layout::Bgr32);
    if (!inside)
        throw std::bad_alloc();
    CDC dc;
    dc.SelectBitmap(inside);
    dc.Paint(ToCurves(clip, toPixels), TovixDC::GetStockBrush(WHITE_BRUSH), R2_COPYPEN);

    const TovixPixels::View mask     = inside->GetView();
    const auto              isInside = [&](int x, int y) {
        return x >= 0 && y >= 0 && x < size.cx && y < size.cy && mask.Row(y)[4 * x + 1] != 0;
    };
    std::vector<BYTE> isEmpty(size_t(size.cx) * size.cy);
    int64_t           around = 0, empty = 0;
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x) {
            const bool blank = isBlank(x, y), isOut = !isInside(x, y);
            around += isOut;
            empty += isOut && blank;
            isEmpty[size_t(y) * size.cx + x] = blank && !(isInside(x - 2, y) && isInside(x + 2, y) &&
                                                          isInside(x, y - 2) && isInside(x, y + 2));
        }
    if (around == 0 || empty < around * 9 / 10) // a photograph, say
        return;

    // From the next colour in the row; then whole rows
    int lastRow = -1;
    for (int y = 0; y < size.cy; ++y) {
        const BYTE* const row  = &isEmpty[size_t(y) * size.cx];
        int               from = int(std::find(row, row + size.cx, 0) - row);
        if (from == size.cx) {
            if (lastRow >= 0)
                std::copy_n(pixelAt(0, lastRow), samples.rowBytes, pixelAt(0, y));
            continue;
        }
        for (int x = 0; x < size.cx; ++x)
            if (row[x])
                std::copy_n(pixelAt(from, y), parts, pixelAt(x, y));
            else
                from = x;
        for (int above = y - 1; lastRow < 0 && above >= 0; --above)
            std::copy_n(pixelAt(0, y), samples.rowBytes, pixelAt(0, above));
        lastRow = y;
    }
}

} // namespace

void Painter::DrawImage(const GraphicsState& state, Object image) {
    Require(GetMember(image, "/Subtype").isNameAndEquals("/Image"));
    const Samples samples(image, *this);
    const CSize   size = samples.size;
    if (IsMarked(Mark::SentText) || !Prepare(state, state.toDevice.ApplyToDRect({0, 1, 0, 1}).RoundOut()))
        return;
    if (IsMarked(Mark::Text)) // part of it is drawn by now
        marks.back().kind = Mark::Other;

    const int64_t pixels = int64_t(size.cx) * size.cy;
    Require(pixels <= TovixIMG::Codec::GetDrawnPixelLimit() - pixelsSent);
    pixelsSent += pixels;
    Spend(pointsLeft, 16);
    std::string data = ReadStream(image, samples.rowBytes * size.cy + streamSlack);
    Require(data.size() >= samples.rowBytes * size.cy);
    const T2DLtGeneral fromPixels = FromPixels(size) + state.toDevice;
    if (state.clip && fromPixels.HasInverse())
        SpreadShading(data, samples, state.clip->path, fromPixels.GetInverse());

    if (samples.isStencil) {
        std::vector<BYTE> inked(pixels);
        for (int y = 0; y < size.cy; ++y)
            samples.Unpack(data, y, &inked[size_t(y) * size.cx]);
        for (BYTE& level : inked)
            level = level == 0;
        return DrawStencil(state, size, std::move(inked));
    }

    const PSDVINK* const ink =
        IsMarked(Mark::Tint) ? GetInkOfGradient(marks.back().description) : samples.ink;
    const bool grey    = samples.components == 1;
    const bool bilevel = grey && samples.depth == 1 && !device.IsInks() && samples.palette.empty() &&
                         std::abs(samples.levels[0][0] - samples.levels[0][1]) == 255;
    const auto corner = [&](double x, double y) { return state.toDevice.ApplyTo(T2DDblPoint(x, y)).Round(); };
    PSDVIMGS   start{size.cx,
                   size.cy,
                   {corner(0, 1), corner(1, 1), corner(0, 0)},
                   bilevel ? 1 : 8,
                   grey              ? 1
                     : device.IsInks() ? 4
                                       : 3,
                   ink};
    if (keepsLaid)
        start.overprints = LayPicture(state, ink);
    device.Send(ImageStart, start);

    std::vector<BYTE> unpacked(size_t(size.cx) * samples.components);
    std::vector<BYTE> row((size_t(size.cx) * start.components * start.bitsPerComponent + 7) / 8);
    for (int y = 0; y < size.cy; ++y) {
        if (bilevel) {
            const BYTE flip = samples.levels[0][0] ? 0 : 255;
            std::ranges::transform(std::string_view(data).substr(y * samples.rowBytes, samples.rowBytes),
                                   row.begin(), [&](char bits) { return BYTE(bits ^ flip); });
        } else {
            samples.Unpack(data, y, grey ? row.data() : unpacked.data());
            if (!grey)
                device.Convert(unpacked.data(), samples.components, size.cx, row.data());
        }
        device.Send(ImageRow, PSDVIMGR{row});
    }
    device.Send(ImageEnd);
}

void Painter::DrawStencil(const GraphicsState& state, CSize size, std::vector<BYTE> inked) {
    const T2DLtGeneral& toDevice = state.toDevice;
    const auto          rowAt    = [&](int y) { return inked.begin() + size_t(y) * size.cx; };
    if (!device.IsInks() && !keepsLaid && !state.fill.pattern && !state.fill.colour.ink &&
        toDevice.m12 == 0 && toDevice.m21 == 0 && toDevice.m11 > 0) {
        for (int y = 0; toDevice.m22 > 0 && y < size.cy / 2; ++y)
            std::swap_ranges(rowAt(y), rowAt(y + 1), rowAt(size.cy - 1 - y));
        const CRect       box    = toDevice.ApplyToDRect({0, 1, 0, 1}).Round();
        const PSDVCOLOUR& colour = state.fill.colour;
        device.Send(Glyph, PSDVGLYPH{size.cx, size.cy, inked, box.left, box.bottom, box.Width(), box.Height(),
                                     colour[0], colour[1], colour[2]});
        return;
    }

    // On one path with all pixels of a scan, Ghostscript takes minutes when the page is printed. Paths part
    // only where no long stretch of a row goes on in the next, since readers show a fine line there.
    constexpr size_t manyPoints = 20'000;
    const bool       mayPart    = !state.overprints && !state.fill.pattern;
    const auto       goesOn     = [&](int y) {
        int longest = 0;
        for (int x = 0, length = 0; x < size.cx; ++x) {
            length  = rowAt(y)[x] && rowAt(y + 1)[x] ? length + 1 : 0;
            longest = std::max(longest, length);
        }
        return longest > size.cx / 100;
    };

    const T2DLtGeneral fromPixels = FromPixels(size) + toDevice;
    Path               runs;
    for (int y = 0; y < size.cy; ++y) {
        for (auto start = rowAt(y); (start = std::find(start, rowAt(y + 1), 1)) != rowAt(y + 1);) {
            const auto end = std::find(start, rowAt(y + 1), 0);
            runs.AddBox({double(start - rowAt(y)), double(end - rowAt(y)), double(y), y + 1.}, fromPixels);
            Require(int64_t(runs.points.size()) <= pointsLeft);
            start = end;
        }
        if (mayPart && runs.points.size() > manyPoints && y + 1 < size.cy && !goesOn(y)) {
            Fill(state, runs, false);
            runs = {};
        }
    }
    Fill(state, runs, false);
}

} // namespace TovixPostScript
