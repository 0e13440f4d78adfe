#include "src/lines/LineStyleHelper.h"

#include "src/lines/LineEndFactory.h"

#include <cmath>

namespace TovixGDI {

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
    return !path.empty();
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
