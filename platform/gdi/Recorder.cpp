#include "platform/gdi/Recorder.h"

#include "platform/gdi/Pens.h"
#include "platform/gdi/PixelSet.h"
#include "platform/gdi/RasterOperations.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <cmath>

namespace TovixDC {

namespace {

// Does it only turn and zoom? A viewport has whole pixels, which may scale the sides of a small page a little
// unlike.
bool KeepsShapes(const T2DLtGeneral& t, const State& state) {
    constexpr double noise = 1e-3, most = 0.05;
    const double     width = std::abs(state.viewportExt.cx), height = std::abs(state.viewportExt.cy);
    const double     rounding = state.mapMode == MM_ANISOTROPIC ? 0.5 / width + 0.5 / height : 0;
    const double     allowed  = std::min(noise + rounding, most) * std::hypot(t.m11, t.m12);
    return std::abs(t.m11 - t.m22) < allowed && std::abs(t.m12 + t.m21) < allowed;
}

// The running sum is rounded, so that the errors do not add up.
CDWordArray ScaleAdvances(const CDWordArray& advances, double scale) {
    CDWordArray scaled;
    double      sum = 0;
    for (const DWORD advance : advances) {
        const DWORD before = RoundHalfUp(sum * scale);
        sum += int32_t(advance);
        scaled.push_back(RoundHalfUp(sum * scale) - before);
    }
    return scaled;
}

// The pixels for the box round a turned picture, whose own are `step` apart. The box of a thin strip is the
// square of its length: that one gets fewer.
CSize GetTurnedSize(CSize picture, CSize box, double step) {
    const double longest = 2. * std::max(picture.cx, picture.cy);
    const double width = std::min(box.cx / step, longest), height = std::min(box.cy / step, longest);
    const double mostPixels = (1 << 16) + 16. * picture.cx * picture.cy;
    const double scale      = std::min(1.0, std::sqrt(mostPixels / (width * height)));
    return {std::max(1, RoundHalfUp(width * scale)), std::max(1, RoundHalfUp(height * scale))};
}

} // namespace

Recorder::Polygons Recorder::GetPolygons(const T2DPolyDblCurve& shape, const T2DLtGeneral& transform,
                                         double tolerance, bool closedOnes) {
    Polygons polygons;
    for (const Figure& figure : Flatten(shape, transform, tolerance)) {
        if (figure.closed != closedOnes)
            continue;
        std::vector<CPoint>& points = polygons.emplace_back();
        for (const T2DDblPoint point :
             std::span(figure.points)
                 .first(figure.points.size() - (figure.closed && figure.points.size() > 2)))
            points.push_back(point.Round());
    }
    return polygons;
}

Recorder::Polygons Recorder::Resolve(const Polygons& polygons, T2DFill rule) {
    const auto countCorners = [](const Polygons& rings) {
        size_t count = 0;
        for (const std::vector<CPoint>& ring : rings)
            count += ring.size();
        return count;
    };
    constexpr size_t mostPairs = 1 << 24, leastTwice = 5; // corners of a ring that winds twice round a place
    const size_t     corners = countCorners(polygons), pairs = std::min(corners * corners, mostPairs);
    if (rule != T2DFill::Winding || corners < leastTwice || pairs > pairsLeft)
        return polygons;
    pairsLeft -= pairs;

    Region region{.rule = rule};
    for (const std::vector<CPoint>& ring : polygons)
        region.path.Add(MakeFigure(ring, true));
    const auto united = Unite(region);
    if (!united)
        return polygons;
    Polygons   resolved  = GetPolygons(*united, {}, 1, true);
    const bool wasSimple = resolved.size() == polygons.size() && countCorners(resolved) == corners;
    return wasSimple ? polygons : resolved;
}

const Recorder::Units& Recorder::Begin(const State& state) {
    const Units& units = GetUnits(state);
    if (state.clip != clip)
        WriteClip(clip = state.clip, units);
    return units;
}

void Recorder::Use(const Pen& pen) {
    if (written.pen != pen)
        WritePen(*(written.pen = pen));
}

void Recorder::Use(const Brush& given) {
    const bool plain = given.style == BS_NULL || given.style == BS_HATCHED;
    Brush      brush{plain ? given.style : BS_SOLID, given.hatch, given.colour};
    if (given.pattern)
        brush = {BS_PATTERN, 0, given.colour, given.pattern};
    if (written.brush == brush)
        return;
    written.brush = brush;
    if (brush.pattern) {
        const size_t pixels = size_t(brush.pattern->width) * brush.pattern->height;
        if (pixels > patternPixelsLeft) { // its mean comes close
            complete = false;
            brush    = {.colour = brush.colour};
        }
        patternPixelsLeft -= std::min(pixels, patternPixelsLeft);
    }
    WriteBrush(brush);
}

void Recorder::Use(Mode mode, DWORD value) {
    if (written.modes[mode] != value)
        WriteMode(mode, *(written.modes[mode] = value));
}

bool Recorder::Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) {
    if (state.rop2 == R2_NOP) // other programs draw it
        return true;
    const Units&       units  = Begin(state);
    const T2DLtGeneral toFile = state.ToDevice() + units.fromDevice;
    fill                      = fill && state.brush->style != BS_NULL;
    stroke                    = stroke && !IsNull(*state.pen);

    Pen pen   = *state.pen;
    pen.width = toFile.ApplyTo(pen.width);
    for (DWORD& dash : pen.dashes)
        dash = pen.style & PS_GEOMETRIC ? RoundHalfUp(toFile.ApplyTo(double(dash))) : dash;

    Use(Rop2, state.rop2);
    if ((fill && state.brush->style == BS_HATCHED) || (stroke && !GetDashes(pen).empty())) {
        Use(BackMode, state.backColour == CLR_NONE ? TRANSPARENT : state.backMode);
        Use(BackColour, state.backColour & 0xFFFFFF);
    }
    if (stroke && (pen.style & PS_JOIN_MASK) == PS_JOIN_MITER)
        Use(MiterLimit, RoundHalfUp(state.miterLimit));

    Polygons       closed = GetPolygons(shape, toFile, units.tolerance, true);
    const Polygons open   = GetPolygons(shape, toFile, units.tolerance, false);
    const auto     write  = [&](const Polygons& polygons, bool asClosed, bool filled, bool stroked) {
        if (polygons.empty() || !(filled || stroked))
            return;
        Use(stroked ? pen : *GetStockPen(NULL_PEN));
        if (asClosed) {
            Use(filled ? *state.brush : *GetStockBrush(NULL_BRUSH));
            Use(FillMode, DWORD(state.fillMode));
        }
        WritePolygons(polygons, asClosed);
    };
    if (fill) { // what is open is filled as if closed, but the pen does not close it
        Polygons area = closed;
        area.insert(area.end(), open.begin(), open.end());
        area = Resolve(area, state.fillMode);
        if (!stroke || area != closed) {
            write(area, true, true, false);
            fill = false;
        }
    }
    if (stroke) // other programs draw the last side only to a point that is there
        for (std::vector<CPoint>& ring : closed)
            ring.push_back(ring.front());
    write(closed, true, fill, stroke);
    write(open, false, false, stroke);
    return true;
}

bool Recorder::Text(const State& state, const TextRun& run) {
    const Units&       units  = Begin(state);
    const T2DLtGeneral toFile = state.ToDevice() + units.fromDevice;
    const T2DLtGeneral seen   = state.GetUpright() + toFile + units.upright;
    const double       scale  = seen.ApplyTo(1.0);

    // By its em, since a cell's height would be rounded a second time
    const TovixFonts::FontSize size(*state.font);
    LOGFONTW                   font = *state.font;
    font.lfHeight                   = RoundHalfUp(-size.y * size.face->unitsPerEm * scale);
    font.lfWidth                    = RoundHalfUp(font.lfWidth * scale);
    font.lfEscapement               = font.lfOrientation =
        RoundHalfUp((size.turn.Get() + double(seen.GetRotation().GetAngle().Get())) / 10) % 3600;
    if (units.upright.GetX() != units.upright.GetY()) // its player will turn the other way
        font.lfEscapement = font.lfOrientation = (3600 - font.lfEscapement) % 3600;
    font.lfUnderline = font.lfStrikeOut = 0;

    const bool fits = std::max(run.text.size(), run.glyphs.size()) <= mostLetters;
    if (!fits || !KeepsShapes(seen, state) || font.lfHeight >= 0 || !CanWrite(font, run)) {
        complete         = false;
        State filling    = state;
        filling.brush    = std::make_shared<const Brush>(Brush{.colour = state.textColour});
        filling.fillMode = T2DFill::Winding;
        filling.rop2     = R2_COPYPEN;
        return Shape(filling, run.GetOutline(state), true, false);
    }

    if (written.font != font)
        WriteFont(*(written.font = font));
    Use(TextColour, state.textColour);
    Use(TextAlign, TA_BASELINE);
    Use(BackMode, TRANSPARENT);
    WriteText(toFile.ApplyTo(run.at).Round(),
              {.text     = run.text,
               .glyphs   = run.glyphs,
               .advances = run.advances.empty()
                               ? TovixFonts::NaturalWidths(TovixFonts::FontSize(font), run.text, run.glyphs)
                               : ScaleAdvances(run.advances, scale)});
    return true;
}

bool Recorder::Picture(const State& state, const Image& image) {
    const Units&       units  = Begin(state);
    const T2DLtGeneral toFile = state.ToDevice() + units.fromDevice;
    const PlacedImage  inFile(image, toFile);
    if (inFile.source.IsRectEmpty())
        return true;

    // The files know upright pictures only: a turned one is drawn into its box, about pixel for pixel.
    const bool turned = inFile.toDevice.IsRotateOrShear();
    complete          = complete && !turned;
    CRect target      = inFile.toDevice.ApplyTo(inFile.source, false);
    CSize size        = inFile.source.Size();
    if (turned)
        size = GetTurnedSize(size, target.Size(), inFile.toDevice.ApplyTo(1.0));
    if (!target.Width() || !target.Height())
        return true;
    const HBITMAP upright = TovixPixels::PixelStore::Make(size.cx, size.cy, TovixPixels::Layout::Bgr32);
    if (!upright)
        return false;

    const CRect       all(CPoint(), size);
    const PlacedImage placed =
        turned ? PlacedImage(image, toFile + T2DLtGeneral(all, target))
               : PlacedImage({image.bitmap, inFile.source, all, image.rop, image.alpha, image.opacity}, {});
    const TovixPixels::View view = upright->GetView();
    const PixelSet          covered(placed.GetOutline(), T2DFill::Winding, all);
    if (!placed.source.IsRectEmpty())
        covered.ForEachPiece(TovixPixels::runLength, [&](int x, int y, int count) {
            TovixPixels::Colour32 colours[TovixPixels::runLength];
            placed.Read(x, y, count, colours);
            TovixPixels::GetColourRows<TovixPixels::Colour32>(view.layout).write(view, x, y, count, colours);
        });
    upright->alphaCounts = turned || placed.view.HasTransparency() || image.opacity != 255;

    if (UsesPattern(image.rop))
        Use(*state.brush);
    WritePicture(upright, target, image.rop, state.clip, units);
    return true;
}

std::vector<BYTE> ToOpaqueDib(const TovixPixels::View& view, const CRect* part) {
    const CSize   size   = part ? part->Size() : CSize(view.width, view.height);
    const HBITMAP opaque = TovixPixels::PixelStore::Make(size.cx, size.cy, TovixPixels::Layout::Bgr24);
    if (!opaque)
        throw std::bad_alloc();
    Kernel::CopyPixels(*opaque, view, part);
    return opaque->ToDib();
}

} // namespace TovixDC
