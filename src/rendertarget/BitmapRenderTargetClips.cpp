// Clips, and the groups through which soft ones fade
#include "platform/base/Verify.h"
#include "src/attributes/Feather.h"
#include "src/attributes/FineLine.h"
#include "src/bitmaps/Bitmap.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"

#include <algorithm>

namespace TovixGDI {

// Keeps the clip state and the cheap bounds drawn from it. A clip area is pushed either as a hard
// area in clips or, when its feather spans at least a pixel, as a transparency group whose mask
// fades what is drawn. Each change ends in UpdateDeviceClipRect, so effectiveClipRect stays within
// the device clip, the areas and the innermost group. Soft areas exist twice, as an entry in clips
// and as a group or a mask in softClipsAside, and PopClipArea must release both.
void BitmapRenderTarget::SetDeviceClipRect(const CRect& rect) {
    deviceClipRect = bitmap ? Intersection(rect, CRect(CPoint(), bitmap->Size())) : rect;
    UpdateDeviceClipRect();
}

void BitmapRenderTarget::UpdateDeviceClipRect() {
    effectiveClipRect = clips.LimitToAreas(deviceClipRect);
    if (IsDrawingOnTransparencyGroup())
        effectiveClipRect = Intersection(effectiveClipRect, groups.back().pixels.rect);
}

void BitmapRenderTarget::SetClipRectsFrom(const BitmapRenderTarget* other) {
    if (!TC_VERIFY(other))
        return;
    // A copy, so that the list survives the pops even if other is this very target.
    const std::vector<CRect> rects = other->clips.GetRects();
    for (size_t count = clips.GetRects().size(); count > 0; --count)
        PopClipRect();
    // From back to front, so that the first rect of the list is pushed last.
    for (auto rect = rects.rbegin(); rect != rects.rend(); ++rect)
        PushClipRect(*rect);
}

void BitmapRenderTarget::PushClipArea(const T2DPolyCurve*                curves,
                                      const RenderTargetClipAreaOptions& options) {
    // All of it, also what lies out of sight: every tile of a page must get the same polygon.
    T2DPolyPolygon polygons;
    const auto fine = curves ? FlattenFinely(curves->curves, nullptr, GetCurrentTransform()) : std::nullopt;
    if (fine) {
        RenderTargetClipAreaOptions inFineUnits = options;
        // Multiplied in 64 bits and clamped. The transform pushed below divides by the same
        // factor, so the feather keeps its width in pixels.
        inFineUnits.featherWidth = Clamp<int>(int64_t(FineLine::perUnit) * options.featherWidth);
        PushWorldTransform({}); // the space of a distortion, if it is the first one in it
        PushWorldTransform(T2DLtScale(1. / FineLine::perUnit));
        // The pops wait until the inner call is done, as both the soft mask and the hard area are
        // made with the current transform.
        const AtScopeEnd back([&] {
            PopWorldTransform();
            PopWorldTransform();
        });
        return PushClipArea(*fine, inFineUnits);
    }
    // Without curves the polygons stay empty, yet an area is still pushed, so the caller's
    // PopClipArea has its counterpart.
    if (curves)
        curves->ExpandToDevice(&polygons, GetDeviceCurveFlatness(nullptr), 0, nullptr);
    PushClipArea(polygons, options);
}

void BitmapRenderTarget::PushClipArea(const T2DPolyPolygon&              given,
                                      const RenderTargetClipAreaOptions& options) {
    T2DPolyPolygon bent;
    if (HasDistortions()) {
        // Distorted as a copy, as the caller's polygons are const.
        bent = T2DPolyPolygon(given.points, given.counts, true);
        DistortPolyPolygon(bent);
    }
    const T2DPolyPolygon& polygons = HasDistortions() ? bent : given;
    if (!PushSoftClipArea(polygons, options))
        clips.PushHardArea(polygons, GetFillRule(options.fillMode), GetCurrentTransform());
    UpdateDeviceClipRect();
}

// False: its edge is less than a pixel wide, nothing of it is visible, or there is no memory.
bool BitmapRenderTarget::PushSoftClipArea(const T2DPolyPolygon&              polygons,
                                          const RenderTargetClipAreaOptions& options) {
    const T2DLtGeneral& toDevice = GetCurrentTransform();
    // A feather of 4 at a scale of 0.1 gives 0.4, which rounds to 0: the area becomes a hard one.
    const int           width    = RoundHalfUp(options.featherWidth * toDevice.GetScale().GetX());
    if (width <= 0)
        return false;
    // Must come before effectiveClipRect is read, since reopening groups changes it. If a mask
    // still stays aside, a new group would end up outside an older clip, hence the hard area
    // instead.
    OpenSoftClips();
    const CRect bounds  = toDevice.ApplyToMaxRect(polygons.GetBBox());
    const CRect visible = Intersection(bounds, effectiveClipRect);
    if (visible.IsRectEmpty() || !softClipsAside.empty())
        return false;

    Plane mask;
    try {
        const T2DFill rule = GetFillRule(options.fillMode);
        const auto    add  = [&](Rasterizer& rasterizer, const CRect& clip, const T2DLtGeneral& transform) {
            rasterizer.Reset(clip);
            rasterizer.SetFill(rule);
            rasterizer.Add(polygons, transform);
        };
        mask = MakeFeatheredMask(polygons, rule, add, toDevice, width, CLineStyle::Join_Rounded, visible);
    } catch (const std::bad_alloc&) {
        incomplete = true;
        return false;
    }
    if (!OpenGroup(visible, {}, std::move(mask))) {
        // Even a failed push has to be taken back, or the next pop would meet this one.
        CloseGroup();
        return false;
    }
    clips.PushSoftArea(bounds);
    return true;
}

void BitmapRenderTarget::PopClipArea() {
    const bool wasSoft = clips.PopArea();
    if (wasSoft && !softClipsAside.empty()) {
        // The front one is the innermost, thus the one pushed last.
        softClipsAside.erase(softClipsAside.begin());
    } else if (wasSoft) { // its group ends with all that was opened within it
        const auto its =
            std::ranges::find_if(groups.rbegin(), groups.rend(), &TransparencyGroupStackEntry::IsSoftClip);
        // Counted from the bottom: with 5 groups and the soft clip third, under is 3 and three
        // groups are closed. With no soft clip found it is 0 and nothing happens.
        for (const auto under = groups.rend() - its; under > 0 && std::ssize(groups) >= under;)
            CloseGroup();
    }
    UpdateDeviceClipRect();
}

bool BitmapRenderTarget::IsRectInClip(const CRect& rect) const {
    if (HasDistortions())
        return true;
    CRect pixels = GetCurrentTransform().ApplyTo(rect, false);
    // Before inflating, since a mirrored rect would shrink instead.
    pixels.NormalizeRect();
    pixels.InflateRect(1, 1);
    pixels = Intersection(pixels, effectiveClipRect);

    const auto meets = [&](const CRect& clip) { return !Intersection(clip, pixels).IsRectEmpty(); };
    return clips.GetRects().empty() ? !pixels.IsRectEmpty() : std::ranges::any_of(clips.GetRects(), meets);
}

std::optional<CRect> BitmapRenderTarget::GetVisibleArea() const {
    // No value means that the area can't be told, not that nothing is visible.
    if (HasDistortions() || !GetCurrentTransform().HasInverse())
        return std::nullopt;
    CRect pixels = effectiveClipRect;
    pixels.InflateRect(1, 1);
    return GetCurrentInverseTransform().ApplyToMaxRect(pixels);
}

} // namespace TovixGDI
