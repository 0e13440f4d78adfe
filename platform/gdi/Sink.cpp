#include "platform/gdi/Sink.h"

#include <algorithm>
#include <cmath>

namespace TovixDC {

namespace {

T2DDblSize GetPageScale(const State& state) {
    const auto   ratio = [](int to, int from) { return from ? double(to) / from : 0; };
    const double x     = ratio(state.viewportExt.cx, state.windowExt.cx),
                 y     = ratio(state.viewportExt.cy, state.windowExt.cy);
    if (state.mapMode != MM_ISOTROPIC)
        return {x, y};
    const double both = std::min(std::abs(x), std::abs(y));
    return {std::copysign(both, x), std::copysign(both, y)};
}

} // namespace

T2DLtGeneral State::ToDevice() const {
    const T2DDblSize scale = GetPageScale(*this);
    T2DLtGeneral     page  = T2DLtScale(scale.cx, scale.cy);
    page.m13               = viewportOrg.x - windowOrg.x * scale.cx;
    page.m23               = viewportOrg.y - windowOrg.y * scale.cy;
    return world + page + placement;
}

T2DLtScale State::GetUpright() const {
    const T2DDblSize scale = graphicsMode == GM_ADVANCED ? T2DDblSize(1, 1) : GetPageScale(*this);
    return {scale.cx < 0 ? -1. : 1., scale.cy < 0 ? -1. : 1.};
}

T2DPolyDblCurve TextRun::GetOutline(const State& state) const {
    const TovixFonts::FontSize size(*state.font);
    const T2DLtGeneral         toLogical = state.GetUpright() + T2DLtTranslate(at.x, at.y);
    T2DPolyDblCurve            outline;
    for (const TovixFonts::GlyphPlace& place : places)
        size.Outline(place.glyph, {place.x, place.y}, toLogical, &outline);
    return outline;
}

} // namespace TovixDC
