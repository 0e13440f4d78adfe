// Paths, clips, patterns, and the marks for text and gradients
#include "platform/postscript/Painter.h"

#include "platform/gdi/Pens.h"

#include <numeric>
#include <utility>

namespace TovixPostScript {
namespace {

constexpr int deepestClip = 256, deepestMark = 256;

// The height of a font as a driver defines it, and the glyph space of the standard fonts
constexpr double definedEm = 101333, glyphUnitsPerEm = 1000;

// An even list that starts at the phase, in the device's units. None: a solid line.
std::vector<float> GetDashes(const GraphicsState& state, double scale) {
    std::vector<double> list = state.dashes;
    if (list.size() % 2)
        list.insert(list.end(), state.dashes.begin(), state.dashes.end());
    const double period = std::accumulate(list.begin(), list.end(), 0.);
    if (!(period > 0) || !std::isfinite(period) || std::ranges::min(list) < 0)
        return {};

    double passed = state.dashPhase - period * std::floor(state.dashPhase / period);
    if (passed > 0) {
        size_t index = 0;
        for (; index + 1 < list.size() && passed >= list[index]; ++index)
            passed -= list[index];
        std::rotate(list.begin(), list.begin() + index, list.end());
        list.front() -= passed;
        list.push_back(passed);
        list.insert(index % 2 ? list.begin() : list.end(), 0); // it starts with a dash, and ends with a gap
    }
    std::vector<float> dashes;
    for (const double length : list)
        dashes.push_back(Clamp<float>(length * scale));
    return dashes;
}

// A driver's dashes are whole hundredths of the line's width.
bool FitHundredths(const std::vector<float>& dashes, int width) {
    constexpr double most = 65535, tolerance = 0.05;
    return std::ranges::all_of(dashes, [&](float length) {
        const double hundredths = length * 100. / width;
        return hundredths <= most && std::abs(hundredths - std::round(hundredths)) <= hundredths * tolerance;
    });
}

// Whether it is that closed figure of four corners, from any of them and either way round
bool IsFrame(const Path& path, const Path& frame) {
    constexpr int tolerance = unitsPerPoint / 50;
    const auto    same      = [](CPoint a, CPoint b) {
        return std::abs(int64_t(a.x) - b.x) <= tolerance && std::abs(int64_t(a.y) - b.y) <= tolerance;
    };
    if (path.points.size() != 5 || std::ranges::count(path.operators, LineTo) != 3)
        return false;
    for (int start = 0; start < 4; ++start)
        for (const int turn : {1, 3})
            if (std::ranges::all_of(std::array{0, 1, 2, 3}, [&](int i) {
                    return same(path.points[i], frame.points[(start + i * turn) % 4]);
                }))
                return true;
    return false;
}

// The least and the greatest corner of a figure whose sides are all upright
std::optional<CRect> GetUprightBox(std::span<const CPoint> points, std::span<const BYTE> operators) {
    const auto [left, right] = std::ranges::minmax(points, {}, &CPoint::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &CPoint::y);
    const CRect box(left.x, top.y, right.x, bottom.y);
    for (size_t i = 0; i < points.size(); ++i)
        if (const CPoint point = points[i], last = points[i ? i - 1 : 0];
            operators[i] == CurveTo || (point.x != box.left && point.x != box.right) ||
            (point.y != box.top && point.y != box.bottom) || (point.x != last.x && point.y != last.y))
            return {};
    return box;
}

bool IsUprightBox(const Path& path) {
    return !path.points.empty() && GetUprightBox(path.points, path.operators);
}

// Gives boxes that have no height one, and closes the gaps between rows that touch the same pixels.
void FillRows(std::vector<CRect>& boxes, int RECT::*top, int RECT::*bottom, int pixel) {
    if (std::ranges::none_of(boxes, [&](const CRect& box) { return box.*top == box.*bottom; }))
        return;
    std::set<int> rows;
    for (const CRect& box : boxes)
        rows.insert(box.*top);
    int height = pixel;
    for (auto row = rows.begin(); std::next(row) != rows.end(); ++row)
        height = std::min(height, SaturatedDifference(*std::next(row), *row));
    for (CRect& box : boxes) {
        const auto next = rows.upper_bound(box.*bottom);
        if (next != rows.end() && SaturatedDifference(*next, box.*bottom) <= pixel)
            box.*bottom = *next;
        else if (box.*top == box.*bottom)
            box.*bottom = Clamp<int>(int64_t(box.*bottom) + height);
    }
}

// Whether a pen under it would be an ellipse
bool IsUneven(const T2DLtGeneral& m) {
    const double across = m.m11 * m.m11 + m.m21 * m.m21, down = m.m12 * m.m12 + m.m22 * m.m22;
    return std::abs(across - down) + std::abs(m.m11 * m.m12 + m.m21 * m.m22) > across / 100;
}

std::array<double, 3> ToRgb(Object colour) {
    const std::vector<double> parts = ToNumbers(colour, 3);
    return {parts[0], parts[1], parts[2]};
}

} // namespace

// ---- Paths

T2DPolyDblCurve ToCurves(const Path& path, const T2DLtGeneral& transform) {
    T2DPolyDblCurve shape;
    const auto      at = [&](size_t i) { return transform.ApplyTo(T2DDblPoint(path.points[i])); };
    for (size_t i = 0; i < path.points.size(); ++i) {
        if (path.operators[i] == MoveTo) {
            shape.curves.emplace_back().StartCurve(at(i));
        } else if (path.operators[i] == CurveTo) {
            shape.curves.back().AddCubic(at(i), at(i + 1), at(i + 2));
            i += 2;
        } else {
            shape.curves.back().AddLine(at(i));
            shape.curves.back().closed = path.operators[i] == ClosePath;
        }
    }
    std::erase_if(shape.curves, [](const T2DDblCurve& figure) { return figure.points.size() < 2; });
    return shape;
}

void Path::Add(PathOperator kind, CPoint point) {
    if (kind == MoveTo)
        figureStart = points.size();
    else if (Require(!points.empty()); operators.back() == ClosePath)
        Add(MoveTo, points.back());
    points.push_back(point);
    operators.push_back(kind);
}

void Path::AddBox(const T2DDblRect& box, const T2DLtGeneral& toDevice) {
    Add(MoveTo, toDevice.ApplyTo(T2DDblPoint(box.left, box.top)).Round());
    for (const T2DDblPoint corner :
         {T2DDblPoint(box.right, box.top), {box.right, box.bottom}, {box.left, box.bottom}})
        Add(LineTo, toDevice.ApplyTo(corner).Round());
    CloseFigure();
}

void Path::CloseFigure() {
    if (!points.empty() && operators.back() != ClosePath)
        Add(ClosePath, points[figureStart]);
}

void Path::CloseAll() {
    bool open = false;
    for (size_t i = 1; i < points.size(); ++i)
        open |= operators[i] == MoveTo && operators[i - 1] != ClosePath;
    if (open) {
        const Path given = std::exchange(*this, {});
        for (size_t i = 0; i < given.points.size(); ++i) {
            if (given.operators[i] == MoveTo)
                CloseFigure();
            Add(PathOperator(given.operators[i]), given.points[i]);
        }
    }
    CloseFigure();
}

void Path::Clear() {
    points.clear();
    operators.clear();
}

CRect Path::GetBox() const {
    CRect box = points.empty() ? CRect() : CRect(points[0], points[0]);
    for (const CPoint point : points)
        box = {std::min(box.left, point.x), std::min(box.top, point.y), std::max(box.right, point.x),
               std::max(box.bottom, point.y)};
    return box;
}

PSDVPATH Path::Lend(size_t first, size_t count) const {
    return {std::span(points).subspan(first, count), std::span(operators).subspan(first, count)};
}

// ---- Clips

// PostScript shows every pixel that a clip touches. So programs write a region as a box for each row of its
// pixels, which has no height, or ends a unit before the next.
Path Painter::WithRowsJoined(Path path) const {
    std::vector<CRect> boxes;
    for (size_t first = 0, end; first < path.points.size(); first = end) {
        end = std::find(path.operators.begin() + first + 1, path.operators.end(), MoveTo) -
              path.operators.begin();
        const PSDVPATH figure = path.Lend(first, end - first);
        const auto     box    = GetUprightBox(figure.points, figure.operators);
        if (!box)
            return path;
        if (box->left != box->right || box->top != box->bottom)
            boxes.push_back(*box);
    }
    if (std::ranges::none_of(boxes, &CRect::IsRectEmpty))
        return path;
    const int pixel = 72 * unitsPerPoint / device.GetResolution();
    FillRows(boxes, &RECT::top, &RECT::bottom, pixel);
    FillRows(boxes, &RECT::left, &RECT::right, pixel);
    path.Clear();
    for (const CRect& box : boxes)
        path.AddBox(box, {});
    return path;
}

void Painter::Clip(GraphicsState& state, Path path, bool evenOdd) {
    path.CloseAll();
    ClipPath clip{state.clip, WithRowsJoined(std::move(path)), evenOdd};
    clip.common = clip.path.GetBox();
    clip.isBox  = IsUprightBox(clip.path) && (!clip.outer || clip.outer->isBox);
    if (clip.outer) {
        clip.common.IntersectRect(clip.common, clip.outer->common);
        clip.depth = clip.outer->depth + 1;
    }
    Require(clip.depth <= deepestClip);
    state.clip = std::make_shared<const ClipPath>(std::move(clip));
}

bool Painter::Prepare(const GraphicsState& state, const CRect& inked) {
    if (tiling)
        tiling->isBlank = false;
    CRect shown;
    if (!shown.IntersectRect(inked, state.clip ? state.clip->common : inked) ||
        !CRect().IntersectRect(shown, page))
        return false;

    Spend(marksLeft, 1);

    // What hardly sticks out is left whole: a clip costs something at every play.
    CRect margin = page;
    margin.InflateRect(unitsPerPoint, unitsPerPoint);
    const bool sticksOut = !clipsToPage && margin.IntersectRect(margin, shown) && margin != shown;
    if (state.clip == sentClip && !sticksOut)
        return true;
    clipsToPage |= sticksOut;
    sentClip = state.clip;

    Path                             all;
    std::vector<stPSDVCLIP::SubPath> subPaths;
    std::vector<int>                 rules;
    const auto                       add = [&](const Path& path, bool evenOdd) {
        Spend(pointsLeft, double(path.points.size()));
        subPaths.push_back({.firstPoint = int(all.points.size()), .pointCount = int(path.points.size())});
        rules.push_back(evenOdd);
        all.points.insert(all.points.end(), path.points.begin(), path.points.end());
        all.operators.insert(all.operators.end(), path.operators.begin(), path.operators.end());
    };
    for (const ClipPath* clip = state.clip.get(); clip; clip = clip->outer.get())
        add(clip->path, clip->evenOdd);
    if (Path sheet; clipsToPage && !(state.clip && margin.IntersectRect(page, state.clip->common) &&
                                     margin == state.clip->common)) {
        sheet.AddBox(page, {});
        add(sheet, false);
    }
    device.Send(TovixPostScript::Clip, stPSDVCLIP{all.Lend(), subPaths, rules});
    return true;
}

// ---- Painting

void Painter::Fill(const GraphicsState& state, Path& path, bool evenOdd) {
    if (path.points.empty())
        return;
    path.CloseAll();
    if (IsMarked(Mark::SentText))
        return KeepLetter(path, evenOdd);
    if (state.fill.pattern)
        return FillWithPattern(state, path, evenOdd);

    // PostScript paints whatever a shape touches, so a box without area is a rule.
    if (const CRect box = path.GetBox(); (box.Width() == 0) != (box.Height() == 0) && marks.empty() &&
                                         path.points.size() > 3 && path.figureStart == 0)
        return Stroke({.clip = state.clip, .stroke = state.fill, .width = 0},
                      {{box.TopLeft(), box.BottomRight()}, {MoveTo, LineTo}});
    if (FillAsBackdrop(state, path) || FillThroughCells(state, path) || !Prepare(state, path.GetBox()))
        return;

    if (IsMarked(Mark::Text)) {
        Mark& text = marks.back();
        text.kind  = state.fill.others.empty() && SendText(text.description, state.fill) ? Mark::SentText
                                                                                         : Mark::Other;
        if (IsMarked(Mark::SentText))
            return KeepLetter(path, evenOdd);
    }
    Spend(pointsLeft, double(path.points.size()));
    if (IsMarked(Mark::Shade))
        Require(SendShade(marks.back().description, path, evenOdd));
    else
        SendArea(path, evenOdd, state.fill);
}

void Painter::SendArea(const Path& path, bool evenOdd, const Paint& paint) {
    PSDVCOLOUR colour = paint.colour;
    if (colour.overprints && !paint.isSettled)
        colour.overprints = Settle(path, evenOdd, paint).value_or(true);
    device.Send(Poly, stPSDVPOLY{path.Lend(), evenOdd, colour});
    for (const PSDVCOLOUR& other : paint.others)
        device.Send(Poly, stPSDVPOLY{path.Lend(), evenOdd, other});
    if (keepsLaid)
        Keep({path.GetBox(), IsUprightBox(path), colour, path, evenOdd}, paint.others);
}

void Painter::Stroke(const GraphicsState& state, const Path& path) {
    const double     thinnest = 72. * unitsPerPoint / device.GetResolution();
    const T2DLtScale scales   = state.toDevice.GetScale();
    if (state.stroke.pattern || (IsUneven(state.toDevice) && state.toDevice.HasInverse() &&
                                 state.width * std::max(scales.GetX(), scales.GetY()) > thinnest))
        return StrokeAsArea(state, path);

    const double             scale  = state.toDevice.ApplyTo(1.0);
    const int                width  = RoundHalfUp(std::max(state.width * scale, thinnest));
    const std::vector<float> dashes = GetDashes(state, scale);
    if (!FitHundredths(dashes, width) && state.toDevice.HasInverse())
        return StrokeAsArea(state, path);
    CRect inked = path.GetBox();
    inked.InflateRect(width / 2 + 1, width / 2 + 1);
    if (IsMarked(Mark::SentText) || path.points.empty() || !Prepare(state, inked))
        return;
    Spend(pointsLeft, double(path.points.size()));

    PSDVCOLOUR laidAs = state.stroke.colour;
    if (laidAs.overprints && !state.stroke.isSettled) {
        const Effect effect = GetEffect(state.stroke, FindGround(inked));
        if (effect == Effect::Both && state.toDevice.HasInverse())
            return StrokeAsArea(state, path);
        laidAs.overprints = effect != Effect::Hides;
    }
    if (keepsLaid)
        Keep({.box = inked, .colour = laidAs, .path = path, .line = std::make_shared<GraphicsState>(state)},
             state.stroke.others);
    const auto send = [&](const PSDVPATH& figures) {
        stPSDVLINE line{figures, width, dashes, 0, state.cap, state.join, float(state.miterLimit), laidAs};
        device.Send(Line, line);
        for (const PSDVCOLOUR& colour : state.stroke.others) {
            line.colour = colour;
            device.Send(Line, line);
        }
    };

    // A driver draws all figures of a line as open when one is, and drops one without length.
    size_t waiting = 0;
    for (size_t first = 0, end; first < path.points.size(); first = end) {
        end = std::find(path.operators.begin() + first + 1, path.operators.end(), MoveTo) -
              path.operators.begin();
        const PSDVPATH figure = path.Lend(first, end - first);
        const bool     isDot =
            size_t(std::ranges::count(figure.points, figure.points[0])) == figure.points.size();
        if (!isDot && figure.points.front() != figure.points.back())
            continue;
        if (waiting < first)
            send(path.Lend(waiting, first - waiting));
        waiting = end;
        if (!isDot)
            send(figure);
        else if (figure.points.size() > 1 && state.cap != 0)
            send({std::array{figure.points[0], figure.points[0] + CSize(1, 0)},
                  std::array<BYTE, 2>{MoveTo, LineTo}});
    }
    if (waiting < path.points.size())
        send(path.Lend(waiting));
}

// A driver's line has one width, whichever way it runs, and one colour.
void Painter::StrokeAsArea(const GraphicsState& state, const Path& path) {
    constexpr double unitsPerPixel = unitsPerPoint / 10.; // pens are outlined within a tenth of that
    constexpr DWORD  caps[]        = {PS_ENDCAP_FLAT, PS_ENDCAP_ROUND, PS_ENDCAP_SQUARE},
                    joins[]        = {PS_JOIN_MITER, PS_JOIN_ROUND, PS_JOIN_BEVEL};
    const double scale             = state.toDevice.ApplyTo(1.0);
    Require(scale > 0 && state.toDevice.HasInverse());
    const double width = std::max(state.width, 72. * unitsPerPoint / device.GetResolution() / scale);
    const double finer = 1e5 / width; // dashes are whole units
    TovixDC::Pen pen{PS_GEOMETRIC | PS_USERSTYLE | caps[std::clamp(state.cap, 0, 2)] |
                         joins[std::clamp(state.join, 0, 2)],
                     width * finer};
    for (const float length : GetDashes(state, finer))
        pen.dashes.push_back(Clamp<DWORD>(length + 0.5));
    const TovixDC::State drawing{.pen        = std::make_shared<TovixDC::Pen>(std::move(pen)),
                                 .miterLimit = float(state.miterLimit),
                                 .world =
                                     T2DLtScale(1 / finer) + state.toDevice + T2DLtScale(1 / unitsPerPixel)};

    Spend(pointsLeft, double(path.points.size()));
    TovixDC::OutlinePen(drawing, ToCurves(path, state.toDevice.GetInverse() + T2DLtScale(finer)),
                        [&](const TovixDC::Figures& rings) {
        Path area;
        for (const TovixDC::Figure& ring : rings)
            for (PathOperator kind = MoveTo; const T2DDblPoint point : ring.points)
                area.Add(std::exchange(kind, LineTo), T2DLtScale(unitsPerPixel).ApplyTo(point).Round());
        area.CloseAll();
        Spend(pointsLeft, double(area.points.size()));
        if (state.stroke.pattern) {
            GraphicsState filling = state;
            filling.fill          = state.stroke;
            FillWithPattern(filling, area, false);
        } else if (!IsMarked(Mark::SentText) && Prepare(state, area.GetBox())) {
            SendArea(area, false, state.stroke);
        }
        return true;
    });
}

// The path becomes a clip, and the cell's stream is run for each cell that may show.
void Painter::FillWithPattern(const GraphicsState& state, const Path& path, bool evenOdd) {
    const Object pattern = *state.fill.pattern;
    Require(ToNumber(GetMember(pattern, "/PatternType")) == 1);
    Object             matrix = GetMember(pattern, "/Matrix");
    const T2DLtGeneral toDevice =
        (matrix.isNull() ? T2DLtGeneral() : ToTransform(ToNumbers(matrix, 6))) + patternSpaces.back();
    const std::vector<double> corners = ToNumbers(GetMember(pattern, "/BBox"), 4);
    const T2DDblSize          step(std::abs(ToNumber(GetMember(pattern, "/XStep"))),
                                   std::abs(ToNumber(GetMember(pattern, "/YStep"))));
    T2DDblRect                cell(corners[0], corners[2], corners[1], corners[3]);
    cell.NormalizeRect();
    Require(toDevice.HasInverse() && step.cx > 0 && step.cy > 0);

    Paint inks   = state.fill;
    inks.pattern = nullptr;
    GraphicsState inside{.clip = state.clip, .fill = inks, .stroke = inks};
    const bool    keepsColours = ToNumber(GetMember(pattern, "/PaintType")) == 2;
    if (!keepsColours)
        inside.fill = inside.stroke = {device.Convert(std::array{0.})};
    Clip(inside, path, evenOdd);
    CRect shown;
    if (!shown.IntersectRect(inside.clip->common, page))
        return;

    const T2DDblRect area   = toDevice.GetInverse().ApplyToDRect(shown);
    const double     firstX = std::floor((area.left - cell.right) / step.cx) + 1,
                 columns    = std::ceil((area.right - cell.left) / step.cx) - firstX;
    const double firstY     = std::floor((area.top - cell.bottom) / step.cy) + 1,
                 rows       = std::ceil((area.bottom - cell.top) / step.cy) - firstY;
    if (columns < 1 || rows < 1)
        return;
    Spend(cellsLeft, columns * rows);

    const std::string content = ReadStream(pattern, size_t(bytesLeft));
    Tiling            cells{.whole = inside, .step = toDevice.ApplyTo(step)};
    cells.area.AddBox(shown, {});
    const bool gapless =
        std::abs(cell.right - cell.left - step.cx) + std::abs(cell.bottom - cell.top - step.cy) < 0.001;
    if (tiling)
        tiling->isBlank = false;
    Tiling* const outer = std::exchange(tiling, gapless ? &cells : nullptr);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            GraphicsState placed = inside;
            placed.toDevice =
                T2DLtTranslate((firstX + column) * step.cx, (firstY + row) * step.cy) + toDevice;
            cells.frame.Clear();
            cells.frame.AddBox(cell, placed.toDevice);
            cells.isBlank = true;
            Clip(placed, cells.frame, false);
            Run(content, GetMember(pattern, "/Resources"), std::move(placed), keepsColours);
            cells.isFirst = false;
        }
    tiling = outer;
}

// A colour that first covers each cell is painted once under all of them, or their soft edges would show as a
// grid.
bool Painter::FillAsBackdrop(const GraphicsState& state, const Path& path) {
    if (!tiling || !tiling->isBlank || !marks.empty() || !IsFrame(path, tiling->frame))
        return false;
    if (!IsCutByFrameOnly(state))
        return false;
    if (!tiling->isFirst && !tiling->hasBackdrop) // it would cover the cells before this one
        return false;
    tiling->isBlank = false;
    if (!std::exchange(tiling->hasBackdrop, true) && Prepare(tiling->whole, tiling->area.GetBox()))
        SendArea(tiling->area, false, state.fill);
    return true;
}

// Whether nothing but the frame of the cell that is being run cuts what it paints
bool Painter::IsCutByFrameOnly(const GraphicsState& state) const {
    for (const ClipPath* clip = state.clip.get(); clip != tiling->whole.clip.get(); clip = clip->outer.get())
        if (!IsFrame(clip->path, tiling->frame))
            return false;
    return true;
}

// A stripe that runs through the cells is painted a little beyond each of them, or their soft edges would cut
// it.
bool Painter::FillThroughCells(const GraphicsState& state, const Path& path) {
    const auto find  = [](const Path& given) { return GetUprightBox(given.points, given.operators); };
    const auto box   = tiling && marks.empty() ? find(path) : std::nullopt,
               frame = box ? find(tiling->frame) : std::nullopt;
    if (!frame || !IsCutByFrameOnly(state))
        return false;
    const bool across = box->left <= frame->left && box->right >= frame->right,
               down   = box->top <= frame->top && box->bottom >= frame->bottom;
    CRect stripe;
    if (across == down || !stripe.IntersectRect(*box, *frame))
        return false;
    const int pixel = 72 * unitsPerPoint / device.GetResolution();
    int&      end   = across ? (tiling->step.cx > 0 ? stripe.right : stripe.left)
                             : (tiling->step.cy > 0 ? stripe.bottom : stripe.top);
    end += (across ? tiling->step.cx : tiling->step.cy) > 0 ? pixel : -pixel;
    tiling->isBlank = false;
    Path longer;
    longer.AddBox(stripe, {});
    if (Prepare(tiling->whole, stripe))
        SendArea(longer, false, state.fill);
    return true;
}

// ---- Marks

void Painter::BeginMark(std::string_view tag, Object description) {
    Require(marks.size() < deepestMark);
    marks.push_back({IsMarked(Mark::SentText) ? Mark::SentText
                     : tag == "/Text"         ? Mark::Text
                     : tag == "/Shade"        ? Mark::Shade
                     : tag == "/Tint"         ? Mark::Tint
                                              : Mark::Other,
                     description, marks.empty() ? PSDVCOLOUR() : marks.back().sentAs});
}

void Painter::EndMark() {
    if (!marks.empty())
        marks.pop_back();
}

// Only upright text whose letters the driver's font has, and sets as wide
bool Painter::SendText(Object description, const Paint& paint) try {
    Object name = GetMember(description, "/Font"), glyphs = GetMember(description, "/Names");
    const std::vector<double> matrix = ToNumbers(GetMember(description, "/Matrix"), 6),
                              at     = ToNumbers(GetMember(description, "/At"), 2);
    const double width               = ToNumber(GetMember(description, "/Width")) * unitsPerPoint;
    const double em                  = matrix[0] * glyphUnitsPerEm * unitsPerPoint;
    Require(patternSpaces.size() == 1 && name.isName() && glyphs.isArray() && em >= 100 && em < 1e8);
    Require(std::abs(matrix[1]) + std::abs(matrix[2]) + std::abs(matrix[3] - matrix[0]) < matrix[0] / 1000);

    CString text;
    for (Object glyph : glyphs.getArrayAsVector()) {
        const std::optional<char16_t> character =
            glyph.isName() ? GetCharacter(glyph.getName().substr(1)) : std::nullopt;
        Require(character.has_value());
        text += *character;
    }
    Spend(pointsLeft, double(text.size()));

    const std::string face        = name.getName().substr(1);
    const auto [known, isNewFace] = fontNumbers.emplace(face, 0);
    if (PSDVFONT font{.name = face.c_str()}; isNewFace && device.Send(Font, font)) {
        font.request  = PSDVFONT::Define;
        known->second = device.Send(Font, font) ? font.number : 0;
    }
    Require(known->second && device.Send(Font, PSDVFONT{PSDVFONT::Select,
                                                        known->second,
                                                        face.c_str(),
                                                        {1, 0, 0, float(em / definedEm), 0, 0}}));

    double theirs = 0;
    for (const char16_t character : text) {
        PSDVCHAR measure{character};
        Require(device.Send(Char, measure));
        theirs += measure.advanceX;
    }
    Require(std::abs(theirs - width) <= width / 100);

    const CPoint start(RoundHalfUp(at[0] * unitsPerPoint), RoundHalfUp(at[1] * unitsPerPoint));
    PSDVCOLOUR&  colour = marks.back().sentAs = paint.colour;
    if (colour.overprints) {
        const CRect letters =
            T2DDblRect(start.x + em / 20, start.x + width - em / 20, start.y - em / 5, start.y + em * 3 / 4)
                .Round();
        const Effect effect = GetEffect(paint, FindGround(letters));
        Require(effect != Effect::Both); // or each letter is laid for itself
        colour.overprints = effect == Effect::Adds;
    }
    return device.Send(Text, PSDVTEXT{text, colour, start.x, start.y});
} catch (const Refused&) {
    return false;
}

// Its greys are tints.
const PSDVINK* Painter::GetInkOfGradient(Object description) {
    Object name = GetMember(description, "/Ink");
    Require(name.isString());
    const auto [ink, isNew] = gradientInks.emplace(name.getStringValue(), PSDVINK());
    if (isNew) {
        const std::vector<double> full = ToNumbers(GetMember(description, "/Full"), 0);
        Require(full.size() == 3 || full.size() == 4);
        ink->second = {ink->first, device.Convert(full)};
    }
    return &ink->second;
}

bool Painter::SendShade(Object description, const Path& path, bool evenOdd) {
    const std::vector<double> coords = ToNumbers(GetMember(description, "/Coords"), 0);
    const T2DLtGeneral        toDevice =
        ToTransform(ToNumbers(GetMember(description, "/Matrix"), 6)) + patternSpaces.back();
    Require((coords.size() == 4 || coords.size() == 6) && toDevice.HasInverse());

    PSDVSHADE shade{
        path.Lend(),
        evenOdd,
        {.from = ToRgb(GetMember(description, "/From")), .to = ToRgb(GetMember(description, "/To"))}};
    if (coords.size() == 6) {
        shade.shading.type = PSDVSHADE::Shading::Radial;
        std::ranges::copy(coords, shade.shading.coords.begin());
        shade.matrix = {Clamp<float>(toDevice.m11), Clamp<float>(toDevice.m21), Clamp<float>(toDevice.m12),
                        Clamp<float>(toDevice.m22), Clamp<float>(toDevice.m13), Clamp<float>(toDevice.m23)};
    } else {
        // A driver's bands stand upright on its axis, so the end moves onto the normal of the mapped bands.
        const T2DDblPoint start = toDevice.ApplyTo(T2DDblPoint(coords[0], coords[1]));
        const T2DDblSize  axis  = toDevice.ApplyTo(T2DDblSize(coords[2] - coords[0], coords[3] - coords[1]));
        const T2DDblSize  band  = toDevice.ApplyTo(T2DDblSize(coords[1] - coords[3], coords[2] - coords[0]));
        const double      along =
            band.SqrLength() > 0 ? (axis.cx * band.cx + axis.cy * band.cy) / band.SqrLength() : 0;
        shade.shading.coords = {start.x, start.y, start.x + axis.cx - along * band.cx,
                                start.y + axis.cy - along * band.cy};
    }
    Require(std::ranges::all_of(shade.shading.coords, [](double number) { return std::abs(number) < 1e15; }));
    if (keepsLaid)
        Keep({.box = path.GetBox(), .colour = device.Convert(std::array{0.}), .path = path, .isFlat = false});
    return device.Send(TovixPostScript::Shade, shade);
}

} // namespace TovixPostScript
