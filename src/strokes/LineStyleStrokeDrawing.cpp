// The stroke line style: drawing and measuring
#include "platform/base/Verify.h"
#include "src/attributes/Pen.h"
#include "src/fills/FillSolid.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/LineStyleStroke.h"
#include "src/strokes/RendererSessions.h"
#include "src/strokes/StrokeHelper.h"
#include "src/strokes/StrokeSprayBrush.h"
#include "src/strokes/StrokeVisitorSprayed.h"
#include "src/strokes/StrokeVisitorTextured.h"
#include "src/strokes/StrokeVisitorVector.h"
#include "src/strokes/Stroker.h"

namespace TovixGDI {
namespace {

// Gives null for another kind of brush, and also for a stroke without a brush, since a
// dynamic_cast of null is null.
const CStroke_SprayBrush* GetSpray(const CLineStyleStroke& style) {
    return dynamic_cast<const CStroke_SprayBrush*>(style.GetStroke().GetBrush());
}

// A stroke has one colour. For a pen with another fill than a solid one, this is the fill that stands in.
Kernel::CPtr<CFill> GetStandInFill(const CFill* fill, const CBitmap* texture) {
    // CFillNone remains where the pen's fill gives no colour and the texture has not 8 bits. A
    // texture of 8 bits gets a solid fill of COLORREF 0 instead, also where there is no pen at
    // all.
    Kernel::CPtr<CFill> plain = Kernel::MakePtr<CFillNone>();
    if (fill && !fill->IsNone() && fill->GetLastColour())
        plain = Kernel::MakePtr<CFillSolid>(*fill->GetLastColour());
    else if (texture && texture->GetBitsPerPixel() == 8)
        plain = Kernel::MakePtr<CFillSolid>(COLORREF(0), CString(), 0);
    if (fill) {
        plain->SetAlpha(fill->GetAlpha());
        plain->SetShade(fill->GetShade());
        plain->SetBlendMode(fill->GetBlendMode());
    }
    return plain;
}

// The line that a stroke stays within, but for a spray's scatter
class SolidOutline : public CLineStyleSolid {
public:
    // Callers unite two of these. Without own corners it is the style's line with rounded joins.
    // With own corners it keeps the style's join, unless the brush is a spray, and is one centred
    // line, widened to the most that the pressure profile allows.
    SolidOutline(const CLineStyleStroke& style, bool withOwnCorners) {
        CLineStyle::SetMasked(style, ~DWORD(0));
        // Extended reaches half a width beyond the end, as GetDrawnPath does for caps that are not
        // flat.
        SetLineCap(GetSpray(style) ? Round : style.GetLineCap() == Flat ? Flat : Extended);
        if (!withOwnCorners || GetSpray(style))
            SetJoinStyle(Join_Rounded);
        if (!withOwnCorners)
            return;
        const CPressureProfile* const profile = style.GetPressureProfile();
        // The larger of the profile's two extremes counts, but no less than 1. An upper range of
        // 1.5 with a width scale of 0.2 gives max(1.5, 0.8), so a width of 100 becomes 150; an
        // upper range of 0.6 leaves it at 100.
        const double                  swell =
            profile ? std::max(profile->GetRangeUpper(), std::abs(1 - profile->GetScaleWidth())) : 1;
        SetWidth(std::abs(style.GetEffectiveWidth()) * std::max(swell, 1.0));
        SetMultiStyle(Multi_None);
        SetAlignCentre();
    }
};

// Without a scale controller each dab's size jitter builds on the last one's.
bool HasWanderingSize(const CStroke_SprayBrush& spray) {
    // With a scale controller, a jitter controlled at random does not wander, while one under
    // another controller does, unless that is Controller_Fixed. Such sizes depend on all dabs
    // before them, so that no formula here can bound them.
    return spray.GetJitterSize() != 0 && spray.GetJitterSizeController() != Controller_Fixed &&
           (spray.GetScaleController() == Controller_Fixed ||
            spray.GetJitterSizeController() != Controller_Random);
}

// How far dabs reach beyond the line. `growth`: what to expect of a size that wanders.
int GetScatter(const CLineStyleStroke& style, double growth) {
    // The result is a margin to add on each side of the outline, in the path's units. It is 0 for
    // a brush that is no spray, and it cannot be negative, as overlap, jitter and width count by
    // their magnitude.
    const CStroke_SprayBrush* const spray = GetSpray(style);
    if (!spray)
        return 0;
    const CBitmap* const texture = spray->GetTexture(-1, -1);
    // A dab is one line width high and as wide as its texture's proportions ask. Without a usable
    // texture it counts as a square.
    const double aspect = texture && texture->Height() > 0 ? double(texture->Width()) / texture->Height() : 1;
    const double x = std::abs(spray->GetJitterX()), y = std::abs(spray->GetJitterY());

    // A size jitter of 0.5 gives 1.25, and with a growth of 8 it gives 10.
    double size = (1 + std::abs(spray->GetJitterSize()) / 2) * (HasWanderingSize(*spray) ? growth : 1);
    if (const CPressureProfile* profile = style.GetPressureProfile())
        size *= std::max(std::abs(1 - profile->GetScaleWidth()), 1.0);
    // Half the diagonal of a dab, as it may be turned, plus the longest shift by jitter, in line
    // widths.
    const double farthest = std::hypot(aspect, 1) / 2 * size + std::hypot(x, y) * aspect;
    // The half width that the outline already covers is taken off. For a square dab without
    // overlap or jitter, 0.707 - 0.5 leaves 0.207, so a width of 100 gives a margin of 21.
    return ToInt(std::ceil(std::max(std::abs(spray->GetOverlap()) + std::max(x, y), farthest - 0.5) *
                           std::abs(style.GetWidth())));
}

// Where a hand halts on a tablet its points tremble round one place, and the brush would be turned about
// there. Beside a corner, nothing so close counts.
void DropTremble(T2DArrayPoint& path, double halfWidth) {
    // The path must have a point. The first and the last are kept whatever their distance, so the
    // stroke still begins and ends where the hand did.
    T2DArrayPoint kept(path.data(), 1);
    for (size_t i = 1; i + 1 < path.size(); ++i) {
        const CPoint corner = kept.back();
        if (T2DDblPoint(corner).Distance(path[i]) <= halfWidth / 32) {
            const T2DVector in(kept.size() > 1 ? kept.rbegin()[1] : corner, corner), out(corner, path[i]);
            // A near point stays only if it goes on almost straight, within about 26 degrees, as
            // the cosine of that is 0.9. After the first point `in` is a zero vector, so that the
            // comparison fails and the near point is dropped.
            if (!(in.x * out.x + in.y * out.y > 0.9 * in.Mod() * out.Mod()))
                continue;
        }
        kept.push_back(path[i]);
    }
    kept.push_back(path.back());
    kept.Clean();
    if (kept.size() > 1) // a dot keeps its points
        path = std::move(kept);
}

// Curves come in more pieces than a brush can show, and each costs it two polygons. Bends go that move
// neither the path nor the brush's outer edge by more than the tolerance. The two pieces next to a corner
// stay: they tell how sharp it is.
void DropSlightBends(T2DArrayPoint& path, double halfWidth, double tolerance) {
    // An index at or past the last point counts as a corner, which protects the end of the path.
    // For others the index must be at least 1, as the piece before is read.
    const auto isCorner = [&](size_t i) {
        if (i + 1 >= path.size())
            return true;
        const T2DVector in(path[i - 1], path[i]), out(path[i], path[i + 1]);
        return in.x * out.x + in.y * out.y <= 0.9 * in.Mod() * out.Mod();
    };
    constexpr int nearest = 2;
    // The first point counts as a corner too. Of seven points without a bend to speak of, only the
    // one with index 3 can go: 1 and 2 are near the start, 4 and 5 near the end.
    size_t        kept = 1, corner = 0;
    double        length = 0, turn = 0; // since the last that is kept
    for (size_t i = 1; i + 1 < path.size(); ++i) {
        const T2DVector in(path[i - 1], path[i]), out(path[i], path[i + 1]);
        if (isCorner(i))
            corner = i;
        length += in.Mod();
        // Adds the sine of the angle between the two pieces, which for slight bends is about the
        // angle in radians.
        turn += std::abs(in.x * out.y - in.y * out.x) / (in.Mod() * out.Mod());
        // The first term estimates how far the path moves, the second how far the brush's outer
        // edge does. With 20 units of length, a turn of 0.1 and a half width of 50 they are 0.5
        // and 0.0625, so a tolerance of 1 lets the point go. Length and turn keep adding up over
        // dropped points; otherwise a long, gentle curve could be flattened bit by bit.
        if (i > corner + nearest && !isCorner(i + 1) && !isCorner(i + nearest) &&
            (length + out.Mod()) * turn / 4 + halfWidth * turn * turn / 8 <= tolerance)
            continue;
        // The path is packed in place. `kept` is at most i here, so the points that later rounds
        // read still have their old values.
        path[kept++] = path[i];
        length = turn = 0;
    }
    // Needs a path of at least two points, or this would write past its end. GetDrawnPath's result
    // is checked for that before, and DropTremble keeps it so.
    path[kept++] = path.back();
    path.resize(kept);
}

// How many times its usual size a wandering dab is taken to reach where there is no path to walk.
// GetBBox has one, and measures instead.
constexpr double likelyGrowth = 8;

TCRect Inflated(CRect box, int margin) {
    box.InflateRect(margin, margin);
    return box;
}

} // namespace

// A brush's texture decides, so a stroke without a brush is not painted either. For other styles
// it takes a solid line with a valid pressure profile.
bool IsPaintedIntoBitmap(const CLineStyle& style) {
    const auto* const stroke = dynamic_cast<const CLineStyleStroke*>(&style);
    return stroke ? stroke->GetStroke().GetTexture(-1, -1) != nullptr
                  : style.IsSolid() && style.HasValidPressureProfile();
}

// This includes a stroke that has no brush at all.
bool IsStrokeOfShapes(const CLineStyle& style) {
    return style.IsKindOf(CLineStyleStroke::GetThisClass()) && !IsPaintedIntoBitmap(style);
}

// The excess over 2 keeps even scaling out: with both scales at 3 and a length of 1 becoming 3, 6
// stays below 6.003.
bool KeepsWidth(const CLineStyle& style, const T2DLtGeneral& toPixels) {
    return IsPaintedIntoBitmap(style) &&
           toPixels.GetScale().GetX() + toPixels.GetScale().GetY() >= 2.001 * toPixels.ApplyTo(1.0);
}

CRect GetPaintedBox(const CLineStyle& style, CRect ofPath, const T2DLtGeneral& toPixels) {
    if (!toPixels.HasInverse() || !KeepsWidth(style, toPixels))
        return ofPath;
    // The box around a single point shows how far the line reaches by itself.
    const CRect      ofPoint  = style.GetApproxBBox({});
    const double     inPixels = toPixels.ApplyTo(double(std::max(ofPoint.Width(), ofPoint.Height())));
    // A square in pixels, led back, is as wide and high as the line gets in the path's units. If a
    // reach of 100 makes 50 pixels, and the way back stretches x by 4 and y by 1, it measures 200
    // by 50, and the path's box grows by 100 and 25 on each side.
    const T2DDblRect around   = toPixels.GetInverse().ApplyToDRect({0, inPixels, 0, inPixels});
    ofPath.InflateRect(ToInt(std::ceil((around.right - around.left) / 2)),
                       ToInt(std::ceil((around.bottom - around.top) / 2)));
    return ofPath;
}

// The dynamic_cast comes before the static_cast because IsStroke is only a virtual answer and
// proves no type.
bool IsSprayed(const CLineStyle* style) {
    return style && style->IsStroke() && dynamic_cast<const CLineStyleStroke*>(style) &&
           GetSpray(static_cast<const CLineStyleStroke&>(*style));
}

// ---- Drawing

// Moved by the offset, and longer by its caps
T2DArrayPoint CLineStyleStroke::GetDrawnPath(const CPoint* points, int count, bool closed) const {
    // The offset comes first, so that caps are added at the ends of the line as it is drawn.
    T2DArrayPoint path = ApplyOffset(T2DArrayPoint(points, count), closed);
    if (closed)
        path.AddClose();
    path.Clean();
    if (path.size() < 2 || closed || GetLineCap() == Flat || GetSpray(*this))
        return path;

    // The cap point lies half a width beyond the end, scaled by the pressure there: 25 units for a
    // width of 100 and a pressure of 0.5.
    const auto beyond = [&](CPoint before, CPoint end, double pressure) {
        T2DVector onwards(before, end);
        onwards.Normalize();
        return onwards.Project(end, GetEffectiveWidth() / 2 * pressure);
    };
    const T2DDblCurve* const pressures =
        HasValidPressureProfile() ? GetPressureProfile()->GetProfile() : nullptr;
    // The old ends stay in the path beside the new ones. Even with two points, the second call
    // therefore still measures its direction from the original points.
    path.insert(path.begin(), beyond(path[1], path[0], pressures ? pressures->points.front().y : 1));
    path.push_back(beyond(path.rbegin()[1], path.back(), pressures ? pressures->points.back().y : 1));
    path.Clean();
    return path;
}

// Null: one half of a textured stroke, which is the stroker's job
std::unique_ptr<CStrokeVisitor> CLineStyleStroke::Visit(IDrawingLineRenderer& renderer,
                                                        const T2DArrayPoint& path, bool closed,
                                                        double resolution) const {
    const int  count = int(path.size());
    // The visitor only gathers what the helper reports along the path. Painting waits for its
    // Output, which Generate calls once the pen is right.
    const auto walk =
        [&](std::unique_ptr<CStrokeVisitor> visitor, const T2DLtGeneral& transform, double flatness) {
        CStrokeHelper(*this, transform, path.data(), count, closed, GetPressureProfile())
            .Generate(*visitor, flatness);
        return visitor;
    };
    // Shapes are made in the path's own units, hence the identity transform. Their flatness is
    // half the resolution but at least 1: a resolution of 6 gives 3, and one of 1 still gives 1. A
    // spray without a texture ends here too.
    if (!stroke.GetTexture(-1, -1))
        return walk(std::make_unique<CStrokeVisitor_Vector>(&renderer, stroke), {},
                    std::max(resolution / 2, 1.0));
    if (GetSpray(*this)) {
        auto dabs = std::make_unique<CStrokeVisitor_Sprayed>(&renderer, stroke, seed);
        CStrokeHelperSprayed(*this, renderer.GetRasterTransform(), path.data(), count, closed, flow,
                             GetPressureProfile())
            .Generate(*dabs, nullptr);
        return dabs;
    }
    if (IsEdge())
        return nullptr;
    return walk(std::make_unique<CStrokeVisitor_Textured>(&renderer, stroke, seed),
                renderer.GetRasterTransform(), resolution);
}

// For a pen whose fill cannot paint a stroke
std::unique_ptr<RendererPenSession> CLineStyleStroke::PushStandInPen(IDrawingLineRenderer& renderer) const {
    // Null means that the pen can stay. Otherwise the caller must hold the session for as long as
    // it paints, since its destructor puts the former pen and device fill back.
    const CGDIPen* const pen = renderer.CurrentPen();
    if (pen && dynamic_cast<const CFillSolid*>(pen->GetFill()))
        return nullptr;
    const CLineStyleSolid line(RoundHalfUp(GetWidth()));
    return std::make_unique<RendererPenSession>(
        renderer, CGDIPen(GetStandInFill(pen ? pen->GetFill() : nullptr, stroke.GetTexture(-1, -1)).get(),
                          pen ? pen->GetTransparency() : nullptr, &line));
}

void CLineStyleStroke::Generate(const T2DArrayPoint& points, const std::vector<int>& counts, bool closed,
                                CLineStyleVisitor* visitor, double resolution) const {
    auto* const drawing = dynamic_cast<CDrawingLineVisitor*>(visitor);
    const auto  standIn = drawing && drawing->GetRC() ? PushStandInPen(*drawing->GetRC()) : nullptr;
    CLineStyle::Generate(points, counts, closed, visitor, resolution);
}

void CLineStyleStroke::Generate(const CPoint* points, int count, bool closed, CLineStyleVisitor* visitor,
                                double resolution) const {
    auto* const drawing = dynamic_cast<CDrawingLineVisitor*>(visitor);
    // Written as a negated comparison, the width test also turns away NaN.
    if (!(GetWidth() > 0) || !stroke.GetBrush() || !drawing || !drawing->GetRC() || !points || count < 2 ||
        std::abs(resolution) <= epsilon)
        return;
    IDrawingLineRenderer& renderer = *drawing->GetRC();
    T2DArrayPoint         path     = GetDrawnPath(points, count, closed);
    if (path.size() < 2 || !renderer.GetRasterTransform().HasInverse())
        return;
    if (!GetSpray(*this)) { // a spray's dabs must stay in their places at every zoom
        // Tremble must go first: its sharp turns would count as corners in DropSlightBends, which
        // keeps corners and their neighbours.
        DropTremble(path, GetEffectiveWidth() / 2);
        // A resolution of 4 lets the path move by 1 unit.
        DropSlightBends(path, GetEffectiveWidth() / 2, std::abs(resolution) / 4);
    }
    const std::unique_ptr<CStrokeVisitor> visited = Visit(renderer, path, closed, resolution);
    const auto                            standIn = PushStandInPen(renderer);

    if (!visited) {
        // The stroker takes the inner half before the outer one, unlike the order of the fields.
        CStroker stroker(&stroke, seed, GetPressureProfile(), inner, outer);
        stroker.Stroke(path.data(), int(path.size()), GetWidth(), this, closed, nullptr);
        stroker.Output(&renderer);
    } else if (visited->IsBBoxValid()) {
        visited->Output();
    }
}

void CLineStyleStroke::Generate(Kernel::CPtr<CBitmap> bitmap, const T2DLtGeneral& transform,
                                const T2DArrayPoint& points, const std::vector<int>& counts) const {
    if (!bitmap)
        return;
    CStroker stroker(&stroke, seed, GetPressureProfile(), inner, outer);
    // No flag tells whether a polygon is closed, so equal first and last points decide, and a
    // single point counts as closed. The points do not pass through GetDrawnPath here.
    T2DPolyPolygon(points, counts).ForEachPolygon([&](std::span<const CPoint> polygon) {
        if (polygon.empty())
            return;
        stroker.Stroke(polygon.data(), int(polygon.size()), GetWidth(), this,
                       polygon.front() == polygon.back(), nullptr);
        stroker.Output(bitmap, transform);
    });
}

// ---- Measuring

TCRect CLineStyleStroke::GetBBox(const CPoint* points, int count, bool closed) const {
    if (!points || count <= 0)
        return {};
    const CStroke_SprayBrush* const spray = GetSpray(*this);
    if (outer != inner && !spray && stroke.GetTexture(-1, -1)) {
        // As an edge it follows the polygon turned clockwise, as a line the path as it is.
        T2DPolyPolygon turned(T2DArrayPoint(points, count), {count}, closed);
        turned.Orient(1);
        CStroker stroker(&stroke, seed, GetPressureProfile(), inner, outer);
        TCRect   box;
        // Which of the two the caller will draw is not known here, so the box covers both.
        for (const T2DArrayPoint& path : {turned.points, GetDrawnPath(points, count, closed)}) {
            stroker.Stroke(path.data(), int(path.size()), GetWidth(), this, closed, nullptr);
            box |= stroker.GetBBox().RoundOut();
        }
        return box;
    }

    // Neither outline surely contains the other: one has the style's own alignment and multiple
    // lines, the other its corners and the profile's swell.
    TCRect box = SolidOutline(*this, false).GetBBox(points, count, closed);
    box |= SolidOutline(*this, true).GetBBox(points, count, closed);
    // An empty box stays empty, rather than growing by the scatter.
    if (!spray || box == CRect())
        return box;
    box = Inflated(box, GetScatter(*this, 1));
    if (HasWanderingSize(*spray) && !spray->IsVector()) {
        const T2DArrayPoint    path = GetDrawnPath(points, count, closed);
        // A dry run without a renderer. With the seed used for drawing, the sizes wander the same
        // way, so the dabs' own box can be added.
        CStrokeVisitor_Sprayed dabs(nullptr, stroke, seed);
        const CRect            nowhere;
        CStrokeHelperSprayed(*this, {}, path.data(), int(path.size()), closed, flow, GetPressureProfile())
            .Generate(dabs, &nowhere);
        box |= dabs.GetBBox().RoundOut();
    }
    return box;
}

TCRect CLineStyleStroke::GetApproxBBox(const CRect& rect, bool noEnds) const {
    // The same two outlines as in GetBBox, but with no path to walk a wandering size is covered by
    // likelyGrowth.
    TCRect box = SolidOutline(*this, false).GetApproxBBox(rect, noEnds);
    box |= SolidOutline(*this, true).GetApproxBBox(rect, noEnds);
    return Inflated(box, GetScatter(*this, likelyGrowth));
}

// The outline with own corners has the widest swell, and the scatter adds nothing unless the brush
// is a spray.
double CLineStyleStroke::GetReach() const {
    return SolidOutline(*this, true).GetReach() + GetScatter(*this, likelyGrowth);
}

} // namespace TovixGDI
