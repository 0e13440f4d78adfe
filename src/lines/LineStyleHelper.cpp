#include "src/lines/LineStyleHelper.h"

#include "src/lines/LineEndFactory.h"
#include "src/lines/Step.h"

#include <cmath>
#include <numbers>

namespace TovixGDI {
namespace {

constexpr size_t mostPointsToCut = 4096; // a coast of 20,000 would take a third of a second

// How often the path turns inward, all the way round. One that does not cross itself does so once, or once
// outward.
int CountTurns(std::span<const CPoint> ring) {
    double angle = 0;
    Step   last;
    for (size_t i = 0; i <= ring.size(); ++i) { // and on to where it began
        const Step step = Step::Between(ring[i % ring.size()], ring[(i + 1) % ring.size()]);
        if (step.Dot(step) == 0)
            continue;
        if (last.Dot(last) != 0)
            angle += std::atan2(last.Cross(step), last.Dot(step));
        last = step;
    }
    return RoundHalfUp(angle / (2 * std::numbers::pi));
}

} // namespace

bool CLineStyleHelper::Init(const CPoint* points, int count, bool isClosed) {
    if (!visitor || !points || count <= 0)
        return false;

    closed = isClosed;
    path   = {points, size_t(count)};
    if (std::abs(style.GetOffset()) > CLineStyle::epsilon) {
        style.ApplyOffset(points, count, closed, changedPath);
        path = changedPath;
    } else if (closed && path.front() != path.back()) {
        changedPath.assign(path.begin(), path.end());
        changedPath.AddClose();
        path = changedPath;
    }
    visitor->LimitTo(GetOwnSide());
    return !path.empty();
}

// A line that lies on one side of a closed path stays there, also where the shape is narrower than the line.
// A path that crosses itself has no two sides.
T2DPolyPolygon CLineStyleHelper::GetOwnSide() const {
    const double toInner = style.GetWidth() * (style.GetInnerWidthScalar() - style.GetOuterWidthScalar());
    if (!closed || path.size() < 4 || path.size() > mostPointsToCut ||
        style.IsAlignInner() == style.IsAlignOuter() || toInner == 0 || !style.IsMultiStyleNone())
        return {};
    const int turns = CountTurns(path);
    if (std::abs(turns) != 1)
        return {};
    T2DPolyPolygon side(T2DArrayPoint(path.data(), int(path.size())));
    if ((turns > 0) != (toInner > 0))
        side += T2DPolyPolygon(style.GetApproxBBox(side.GetBBox(), true));
    return side;
}

void CLineStyleHelper::ProcessLineEnds() {
    const bool hasEnds =
        style.GetStartLineEnd() != LineEnd::None || style.GetFinishLineEnd() != LineEnd::None;
    if (closed || path.size() < 2 || !hasEnds)
        return;

    if (!style.IsInternalEnds()) {
        CMetaFileLineEnds::ProcessExternal(visitor, path.data(), int(path.size()), style);
        return;
    }
    T2DArrayPoint shortened(path.data(), int(path.size()));
    if (CMetaFileLineEnds::ProcessInternal(visitor, &shortened, style)) {
        changedPath = std::move(shortened);
        path        = changedPath;
    }
}

} // namespace TovixGDI
