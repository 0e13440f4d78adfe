#include "src/rendertree/RenderTargetRenderTreeVisitor.h"

#include "platform/geometry/Scratch.h"
#include "platform/raster/Plane.h"
#include "src/attributes/FineLine.h"
#include "src/attributes/Modes.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/GDIColourTransform.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/RenderTree.h"

#include <numeric>

namespace TovixGDI {
namespace {

// The levels of a mask for an area of other pixels, which the transform leads into its own. Null: no memory.
Kernel::CPtr<CBitmap> SampleMask(const TovixPixels::View& mask, const CRect& area,
                                 const T2DLtGeneral& toMask) {
    const auto sampled = Kernel::MakePtr<CLtBitmap>(false);
    if (!sampled->Create(area.Width(), area.Height(), 8, Kernel::ColourOrder::Grey,
                         Kernel::BitmapOrigin::Top))
        return nullptr;

    const auto levelAt = [&](T2DDblPoint at) {
        if (!(at.x >= 0 && at.y >= 0 && at.x < mask.width && at.y < mask.height))
            return 0.;
        const double x = std::max(at.x - 0.5, 0.), y = std::max(at.y - 0.5, 0.);
        const int    left = int(x), right = std::min(left + 1, mask.width - 1), top = int(y);
        const auto   along = [&](const BYTE* row) { return std::lerp(row[left], row[right], x - left); };
        return std::lerp(along(mask.Row(top)), along(mask.Row(std::min(top + 1, mask.height - 1))), y - top);
    };
    const Plane levels(sampled->GetView(), area.TopLeft());
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x)
            *levels.At(x, y) = BYTE(RoundHalfUp(levelAt(toMask.ApplyTo(T2DDblPoint(x + 0.5, y + 0.5)))));
    return sampled;
}

bool IsHiddenLayer(const TreeNode& node) {
    const auto* const layer = dynamic_cast<const TreeNodeLayer*>(node.AsGroup());
    return layer && !layer->IsVisible();
}

} // namespace

RenderTargetRenderTreeVisitor::RenderTargetRenderTreeVisitor(Kernel::CPtr<IRenderTarget> target)
    : RenderTargetRenderTreeVisitor(std::move(target), CRect(0, 0, -1, -1), nullptr) {}

RenderTargetRenderTreeVisitor::RenderTargetRenderTreeVisitor(Kernel::CPtr<IRenderTarget> target,
                                                             const CRect& clip, AbortFlag* flag)
    : RenderTreeVisitor(flag), target(target.get()), heldTarget(std::move(target)), clip(clip) {}

RenderTargetRenderTreeVisitor::RenderTargetRenderTreeVisitor(IRenderTarget& borrowed, const CRect& clip,
                                                             AbortFlag* flag)
    : RenderTreeVisitor(flag), target(&borrowed), clip(clip) {}

// ---- The walk

void RenderTargetRenderTreeVisitor::VisitUpTo(const TreeNode* node, bool withBelow) {
    if (!node)
        return;
    drawsBelow = withBelow;
    alone      = withBelow ? nullptr : node;
    for (path.clear(); node->GetParent(); node = node->GetParent())
        path.push_back(node);
    node->Accept(this);
    path.clear();
}

// Within soft clip areas a rubber counts beside the clip, too: what comes after it fades apart there.
void RenderTargetRenderTreeVisitor::VisitSiblings(const TreeNode* first, const TreeNode* end) {
    for (const TreeNode* node = first; node != end && !IsAborting(); node = node->GetNext())
        if ((BoxesOverlap(node->GetDeviceBBox(), clip) || (softClips > 0 && node->UsesBlendErase())) &&
            (showsHiddenLayers || !IsHiddenLayer(*node)))
            node->Accept(this);
}

void RenderTargetRenderTreeVisitor::VisitChildren(const TreeNodeGroup* group) {
    if (path.empty() || path.back()->GetParent() != group)
        return VisitSiblings(group->GetFirstChild(), nullptr);

    const TreeNode* const next = path.back();
    if (drawsBelow)
        VisitSiblings(group->GetFirstChild(), next);
    path.pop_back();
    if (!IsAborting())
        next->Accept(this);
}

// ---- State

void RenderTargetRenderTreeVisitor::SetTransform(const T2DLtGeneral* transform) {
    if (transform == space.base)
        transform = nullptr;
    if (transform == space.pushed)
        return;
    if (space.pushed)
        target->PopWorldTransform();
    space.pushed = transform;
    if (transform)
        target->PushWorldTransform(space.base ? *transform + space.base->GetInverse() : *transform);
}

void RenderTargetRenderTreeVisitor::SetState(const TreeNode* node) {
    SetTransform(&node->GetTransform());
    if (state == &node->GetState())
        return;
    state = &node->GetState();
    target->SetPolygonFillMode(state->fillMode);
    target->SetIntensityGamma(state->intensityGamma);
    target->SetTextOutputQuality(state->textQuality);
    target->SetDrawTextAsVector(state->drawTextAsVector);
}

// ---- Groups

void RenderTargetRenderTreeVisitor::VisitRoot(const TreeNodeRoot* root) {
    if (!root || !target || target->GetDeviceClipRect().IsRectEmpty())
        return;
    const CRect given = clip;
    if (clip.right < clip.left)
        clip = root->GetDeviceBBox();
    state = nullptr;
    space = {};
    // The target's own clip areas may be soft, too. A recorder's count as such: what it lacks is lost.
    const auto* const drawn = dynamic_cast<const BitmapRenderTarget*>(target);
    softClips               = !drawn || drawn->HasSoftClips();
    target->SetWorldTransform({});
    target->SetFillUnclosedCurves(true);
    target->SetSupressBrush(false);
    target->SetSupressPen(false);
    const Kernel::CPtr<const CGDIColourTransform> colours = target->GetColourTransform();
    if (const auto* const recorded = root->GetOwner()->GetColourTransform(); recorded && !keepsColours)
        target->SetColourTransform(recorded);
    VisitChildren(root);
    SetTransform(nullptr);
    target->SetColourTransform(colours.get());
    clip = given;
}

void RenderTargetRenderTreeVisitor::VisitDeviceClipRect(const TreeNodeDeviceClipRect* node) {
    SetState(node);
    target->PushClipRect(node->TransformDeviceRect(target->GetViewTransform(), node->GetDeviceClipRect()));
    VisitChildren(node);
    target->PopClipRect();
}

void RenderTargetRenderTreeVisitor::VisitClipAreaCurve(const TreeNodeClipAreaCurve* node) {
    SetState(node);
    target->PushClipArea(node->GetCurve(), node->GetOptions());
    VisitClipped(node, node->GetOptions());
}

void RenderTargetRenderTreeVisitor::VisitClipAreaPolygon(const TreeNodeClipAreaPolygon* node) {
    SetState(node);
    target->PushClipArea(node->GetPolygon(), node->GetOptions());
    VisitClipped(node, node->GetOptions());
}

void RenderTargetRenderTreeVisitor::VisitClipped(const TreeNodeGroup*               node,
                                                 const RenderTargetClipAreaOptions& options) {
    const bool isSoft = options.featherWidth > 0;
    softClips += isSoft;
    VisitChildren(node);
    softClips -= isSoft;
    target->PopClipArea();
}

void RenderTargetRenderTreeVisitor::VisitBlendTexture(const TreeNodeBlendTexture* node) {
    SetState(node);
    target->PushBlendTexture(node->GetOptions());
    VisitChildren(node);
    target->PopBlendTexture();
}

CRect RenderTargetRenderTreeVisitor::GetGroupRect(const TreeNode& node) const {
    return node.TransformDeviceRect(target->GetViewTransform(), node.GetDeviceBBox());
}

// False: nothing of it is left within its rectangle. A mask is made for the pixels of the recording. Another
// view gets the part that it needs, resampled.
bool RenderTargetRenderTreeVisitor::PushGroup(const TreeNodeTransparencyGroup& node) {
    RenderTargetTransparencyGroupOptions options = node.GetOptions();
    if (&node == alone && options.blendMode != Fill::Erase)
        options.blendMode = Fill::Normal; // with what, is for those to know who wanted it
    const T2DLtGeneral view = target->GetViewTransform(), recorded = node.GetTree()->GetViewTransform();
    const CRect&       rect = node.GetRect();
    if (!options.mask) {
        CRect shown = GetGroupRect(node);
        if (!rect.IsRectEmpty())
            shown = Intersection(shown, node.TransformDeviceRect(view, rect));
        if (shown.IsRectEmpty())
            return false;
        target->PushTransparencyGroup(shown, options);
        return true;
    }
    if (view == recorded) {
        target->PushTransparencyGroup(rect, options);
        return true;
    }

    const CRect area = Intersection(node.TransformDeviceRect(view, rect), target->GetDeviceClipRect());
    const TovixPixels::View levels = options.mask->GetView();
    const bool shows = !area.IsRectEmpty() && !levels.IsEmpty() && Describe(levels.layout).bitsPerPixel == 8;
    options.mask =
        !shows ? nullptr
               : SampleMask(levels, area,
                            view.GetInverse() + recorded + T2DLtTranslate(-1. * rect.left, -1. * rect.top));
    if (!options.mask)
        options.opacity = 0;
    if (auto* const drawn = dynamic_cast<BitmapRenderTarget*>(target); drawn && shows && !options.mask)
        drawn->NoteIncomplete();
    target->PushTransparencyGroup(area, options);
    return true;
}

void RenderTargetRenderTreeVisitor::VisitTransparencyGroup(const TreeNodeTransparencyGroup* node) {
    auto* const      drawn = node == alone ? dynamic_cast<BitmapRenderTarget*>(target) : nullptr;
    const AtScopeEnd done([&] { drawn ? drawn->SetBlendModeOfOthers(Fill::Normal) : void(); });
    if (drawn)
        drawn->SetBlendModeOfOthers(node->GetOptions().blendMode);
    if (!PushGroup(*node))
        return;
    VisitChildren(node);
    target->PopTransparencyGroup();
}

void RenderTargetRenderTreeVisitor::VisitDistortion(const TreeNodeDistortion* node) {
    SetTransform(&node->GetOuterTransform());
    target->PushDistortion(node->GetDistortion());
    target->PushWorldTransform(&node->GetTransform() == &node->GetOuterTransform()
                                   ? T2DLtGeneral()
                                   : node->GetTransform() + node->GetOuterTransform().GetInverse());
    const Space outer = std::exchange(space, {&node->GetTransform()});
    VisitChildren(node);
    SetTransform(nullptr);
    space = outer;
    target->PopWorldTransform();
    target->PopDistortion();
}

void RenderTargetRenderTreeVisitor::VisitBlendBackground(const TreeNodeBlendBackground* node) {
    if (node->NeedsBlendEraseGroup())
        target->PushTransparencyGroup(GetGroupRect(*node), {});
    VisitChildren(node);
    if (node->NeedsBlendEraseGroup())
        target->PopTransparencyGroup();
}

void RenderTargetRenderTreeVisitor::VisitLayer(const TreeNodeLayer* node) {
    target->PushLayer(node->GetName(), node->IsVisible(), node->GetSecondFlag());
    VisitBlendBackground(node);
    target->PopLayer();
}

// ---- Leaves

// A line that is an odd number of pixels wide is sharp along the centres of pixels, and so is one that is
// thinner than a pixel. Where whole units can be seen, pixels lie between them.
int RenderTargetRenderTreeVisitor::AlignToPixels(T2DArrayPoint& points, const CGDIPen& pen) const {
    const T2DLtGeneral toDevice = target->GetWorldToDeviceTransform();
    const double       width = pen.IsNone() ? 0 : toDevice.ApplyTo(std::abs(pen.GetLineStyle()->GetWidth()));
    const bool         odd   = !pen.IsNone() && (width < 1 || RoundHalfEven(width) % 2 != 0);
    const int perUnit = AreUnitsVisible(toDevice) && FitsFineUnits(points.GetBBox()) ? FineLine::perUnit : 1;
    const T2DLtGeneral toUnits = toDevice.GetInverse() + T2DLtScale(perUnit);
    points.Transform(toDevice);
    points.Transform(odd ? T2DLtTranslate(0.5, 0.5) + toUnits : toUnits);
    return perUnit;
}

void RenderTargetRenderTreeVisitor::VisitPolyPolygon(const TreeNodeGraphic* node, const CPoint* first,
                                                     const int* firstCount, int polygons, bool closed) {
    SetState(node);
    Scratch<CArray<int>>   counts;
    Scratch<T2DArrayPoint> points;
    counts->assign(firstCount, firstCount + polygons);
    points->assign(first, first + std::reduce(counts->begin(), counts->end()));
    const int perUnit = state->pixelAligned ? AlignToPixels(*points, *node->GetPen()) : 1;
    if (perUnit == 1)
        return target->DrawPolyPolygon(*points, *counts, closed, node->GetBrush(), node->GetPen());
    const T2DLtScale toFine(perUnit);
    const auto       brush = node->GetBrush()->GetTransformed(toFine, true);
    const auto       pen   = InUnits(*node->GetPen(), toFine);
    target->PushWorldTransform(toFine.GetInverse());
    const AtScopeEnd back([&] { target->PopWorldTransform(); });
    target->DrawPolyPolygon(*points, *counts, closed, brush.get(), pen.get());
}

void RenderTargetRenderTreeVisitor::VisitPolyCurve(const TreeNodeGraphic* node, const T2DPolyCurve* shape) {
    SetState(node);
    target->DrawPolyCurve(shape, node->GetBrush(), node->GetPen());
}

void RenderTargetRenderTreeVisitor::VisitEllipse(const TreeNodeEllipse* node) {
    SetState(node);
    target->DrawEllipse(node->GetRect(), node->GetBrush(), node->GetPen(), node->GetStartAngle(),
                        node->GetSweepAngle());
}

void RenderTargetRenderTreeVisitor::VisitText(const TreeNodeText* node) {
    SetState(node);
    target->DrawTextPos(node->GetPosition(), node->GetText(), node->GetGlyphs(), node->GetBrush(),
                        node->GetPen(), node->GetFont(), node->GetWidthsOrNull(),
                        TextAlign::Baseline | TextAlign::Left, node->IsAnsi());
}

void RenderTargetRenderTreeVisitor::VisitBitmap(const TreeNodeBitmap* node) {
    SetState(node);
    if (node->GetResource())
        target->DrawBitmapResource(node->GetResource(), node->GetRect(), node->GetBrush(),
                                   node->GetQuality());
    else
        target->DrawBitmap(node->GetBitmap().get(), node->GetRect(), node->GetBrush(), nullptr,
                           node->GetQuality());
}

void RenderTargetRenderTreeVisitor::VisitTiledFrame(const TreeNodeTiledFrame* node) {
    SetState(node);
    if (node->GetResource())
        target->DrawTiledFrameResource(node->GetResource(), node->GetRect(), node->GetFrameParams(),
                                       node->GetBrush(), node->GetQuality());
    else
        target->DrawTiledFrame(node->GetBitmap().get(), node->GetRect(), {}, node->GetFrameParams(),
                               node->GetBrush(), node->GetQuality());
}

} // namespace TovixGDI
