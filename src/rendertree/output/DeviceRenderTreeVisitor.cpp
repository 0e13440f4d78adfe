// The walk: pages, groups, clips, distortions and pictures

#include "src/rendertree/output/DeviceRenderTreeVisitor.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/common/Progress.h"
#include "platform/raster/Plane.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/RenderTree.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/rendertree/output/RenderTreeOptimizer.h"
#include "src/text/PictureName.h"

#include <stdexcept>

namespace TovixGDI {
namespace {

bool NeedsPlates(const TreeNode& node) {
    if (const TreeNodeGraphic* const shape = node.AsGraphic())
        return NeedsPlates(*shape->GetBrush()) || NeedsPlates(*shape->GetPen());
    if (const TreeNodeBitmap* const picture = node.AsBitmap())
        return NeedsPlates(*picture->GetBrush());
    const TreeNodeGroup* const group = node.AsGroup();
    for (const TreeNode* child = group ? group->GetFirstChild() : nullptr; child; child = child->GetNext())
        if (NeedsPlates(*child))
            return true;
    return false;
}

} // namespace

DeviceRenderTreeVisitor::DeviceRenderTreeVisitor(RenderTreeDevice* given, AbortFlag* flag)
    : RenderTreeVisitor(flag) {
    SetDevice(given);
}

void DeviceRenderTreeVisitor::SetDevice(RenderTreeDevice* given) {
    static const RenderTreeDeviceSettings defaults;
    device   = given;
    settings = !device ? nullptr : device->GetSettings() ? device->GetSettings() : &defaults;
    if (settings)
        rasterScale = T2DLtScale(double(settings->GetRasterDpi()) / TCUnit::GetAppUpi());
}

void DeviceRenderTreeVisitor::OnError(int code) {
    Abort();
    if (TCAssertFailed(FormatA("Error: %d", code).c_str(), "TovixGDI", __FILE__, __LINE__))
        __builtin_trap();
}

void DeviceRenderTreeVisitor::Fail(const OutputError::Cause& cause) {
    TCTraceError(FormatA("A page is abandoned: %s", cause.reason));
    OnError(cause.number);
}

bool DeviceRenderTreeVisitor::OnVisitNode(const TreeNode*, int progressUnits) {
    if (progress)
        progress->OffsetPos(progressUnits);
    return PumpUI();
}

// ---- Pages

void DeviceRenderTreeVisitor::Render(RenderTree* tree) {
    if (!TC_VERIFY(device && tree) || !tree->GetRoot())
        return;
    const Kernel::CPtr<RenderTree> held =
        tree->GetRefCount() > 0 ? tree : nullptr; // a pumped window records anew
    if (progress) {
        progress->SetRange(0, Clamp<int>(int64_t(tree->GetTotalNodeCount()) * unitsOfANode), unitsOfANode,
                           false);
        progress->Begin();
    }
    const CDrawMode* const greys = // but a host's own mode stays
        device->GetDrawMode() ? nullptr : GetModeForColourSpace(settings->colourSpace);
    if (greys)
        device->SetDrawMode(greys);
    const AtScopeEnd restore([&] { greys ? device->SetDrawMode(nullptr) : void(); });

    const auto guarded = [&](auto step) {
        try {
            step();
        } catch (const std::bad_alloc&) {
            Fail(OutputError::NoMemory);
        } catch (const std::length_error&) {
            Fail(OutputError::NoMemory);
        }
    };
    RenderTreeOptimizer optimizer(device, rasterScale);
    guarded([&] { optimizer.VisitRoot(tree->GetRoot()); });
    const RenderTree& arranged = *optimizer.GetTree();

    for (const CString& warning : tree->GetOutputWarnings())
        device->OutputWarning(warning);
    rasterised = nullptr;
    distortions.clear();
    needsPlates = device->GetPlateDevice() && NeedsPlates(*arranged.GetRoot());
    device->BeginDraw();
    if (!PumpUI())
        guarded(
            [&] { settings->pageAsBitmap ? RenderPageAsBitmap(arranged) : VisitRoot(arranged.GetRoot()); });
    device->EndDraw();
    if (IsAborting())
        device->OnPageAbandoned();
    if (progress)
        progress->Complete();
}

// What lies wholly beside the page, such as printer's marks, stays vectors.
void DeviceRenderTreeVisitor::RenderPageAsBitmap(const RenderTree& tree) {
    const CRect page = rasterScale.ApplyToMaxRect(device->GetBleedBox());
    OutputAsRaster(tree.GetRoot(), Intersection(page, GetDeviceBBox(tree.GetRoot(), page)), true);

    const CRect recorded = tree.ToRecordedPixels(page, rasterScale);
    for (const TreeNode* child = tree.GetRoot()->GetFirstChild(); child && !PumpUI();
         child                 = child->GetNext())
        if (!BoxesOverlap(child->GetDeviceBBox(), recorded))
            child->Accept(this);
}

// ---- Groups

void DeviceRenderTreeVisitor::VisitChildren(const TreeNodeGroup* group) {
    RenderTreeVisitor::VisitChildren(group);
    OnVisitNode(group, unitsOfANode);
}

void DeviceRenderTreeVisitor::VisitSimpleGroup(const TreeNodeSimpleGroup* group) {
    group->IsOutputAsRaster() ? OutputAsRaster(group, false) : VisitGroupNode(group);
}

void DeviceRenderTreeVisitor::VisitBlendBackground(const TreeNodeBlendBackground* node) {
    node->NeedsBlendEraseGroup() ? OutputAsRaster(node, false) : VisitGroupNode(node);
}

void DeviceRenderTreeVisitor::VisitClipArea(const TreeNodeClip*                node,
                                            const RenderTargetClipAreaOptions& options, bool pushed) {
    InClip(pushed,
           [&] { pushed&& options.featherWidth == 0 ? VisitChildren(node) : OutputAsRaster(node, pushed); });
}

// A device knows nothing of distortions, so a clip inside one is left to the replay.
void DeviceRenderTreeVisitor::VisitClipAreaCurve(const TreeNodeClipAreaCurve* node) {
    device->SetPolyFillMode(node->GetOptions().fillMode);
    device->SetWorldTransform(node->GetTransform());
    VisitClipArea(node, node->GetOptions(), !HasDistortions() && device->PushPolyCurveClip(node->GetCurve()));
}

void DeviceRenderTreeVisitor::VisitClipAreaPolygon(const TreeNodeClipAreaPolygon* node) {
    device->SetPolyFillMode(node->GetOptions().fillMode);
    device->SetWorldTransform(node->GetTransform());
    VisitClipArea(node, node->GetOptions(),
                  !HasDistortions() && device->PushPolyPolygonClip(node->GetPolygon()));
}

// ---- Distortions

void DeviceRenderTreeVisitor::VisitDistortion(const TreeNodeDistortion* node) {
    const size_t outer = distortions.size();
    if (node->GetDistortion())
        distortions.push_back(node);
    VisitChildren(node);
    distortions.resize(outer);
}

bool DeviceRenderTreeVisitor::IsDistortLineStyles() const {
    return HasDistortions() && distortions.back()->GetDistortion()->IsDistortLineStyles();
}

double DeviceRenderTreeVisitor::GetAccuracy(const TreeNode* node, double rasterPixels) const {
    return (node->GetTransform() + rasterScale).GetInverse().ApplyTo(rasterPixels);
}

void DeviceRenderTreeVisitor::ExpandCurves(T2DPolyPolygon* out, const T2DPolyCurve* curve,
                                           const TreeNode* owner, double lineWidth) const {
    curve->ExpandToDevice(out, std::max(GetAccuracy(owner, 0.25), 0.25), lineWidth, nullptr);
}

void DeviceRenderTreeVisitor::DistortPolyPolygon(T2DPolyPolygon& shape, const TreeNodeGraphic* owner,
                                                 bool lineStylePass) const {
    auto node = distortions.rbegin();
    if (lineStylePass && HasDistortions() && !IsDistortLineStyles())
        ++node;
    for (; node != distortions.rend(); ++node) {
        const T2DLtGeneral toOwnSpace = owner->GetTransform() + (*node)->GetTransform().GetInverse();
        (*node)->GetDistortion()->DistortFrom(toOwnSpace, shape, GetWarpAccuracy(*node));
    }
}

// ---- Pictures

void DeviceRenderTreeVisitor::VisitBitmap(const TreeNodeBitmap* node) {
    using namespace DeviceBitmapAction;
    const auto picture = HasDistortions() ? nullptr : node->GetFullBitmap();
    if (!picture) {
        OutputAsRaster(node, false);
        return;
    }
    if (node->GetResource() && picture->IsSubSampled())
        device->OutputWarning(DescribeReducedPicture(node->GetResource()->GetFileName()));
    const CGDIBrush* const brush = node->GetBrush();
    inkPictures.Check(*picture,
                      GetColourSpace() != RenderTreeDeviceSettings::ColourSpace::Rgb || device->GetDrawMode(),
                      GetDocTransform(false).get());
    device->SetWorldTransform(node->GetTransform());
    const Type action = device->GetBitmapAction(picture.get(), node->GetRect(), brush);

    device->SetSmoothPictures(node->GetQuality() != RenderTargetBitmapQuality::Nearest);
    const AtScopeEnd plainAgain([&] { device->SetSmoothPictures(false); });
    if (action & Raster || (action & Recolour && !brush->IsNone() && !brush->IsSolid())) {
        OutputAsRaster(node, false);
    } else if (action != Native) {
        OutputBitmapAction(node, *picture, action);
    } else {
        device->SetBrush(brush);
        if (!device->DrawBitmap(picture.get(), node->GetRect(), node->GetResource()))
            Fail(OutputError::PictureRefused);
        OnVisitNode(node, unitsOfANode);
    }
}

} // namespace TovixGDI
