/*
 * Records the drawing calls made between BeginDraw and EndDraw as nodes of a render tree. A shape
 * passes through AddGraphicNode and AddLeafNode, which hold its paint, append it to the current
 * group and work out its device box. A push opens a group node that becomes the current group, and
 * the matching pop goes through Close, which settles it and returns to the parent. The group
 * pointer also shows that drawing is under way: while it is null, shapes and pushes leave no
 * nodes. State, transform, brush, pen and font are kept from the last use, so equal neighbours
 * share them.
 */
#include "src/rendertree/TreeRenderTarget.h"

#include "platform/base/Host.h"
#include "platform/base/Verify.h"
#include "platform/geometry/Counts.h"
#include "platform/raster/Plane.h"
#include "src/attributes/Modes.h"
#include "src/bitmaps/Copies.h"
#include "src/rendertarget/Replaced.h"
#include "src/text/PictureName.h"
#include "src/text/TextLayout.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// What nobody counts may be a local, which its first holder would delete.
template <class T>
Kernel::CPtr<const T> Hold(const T& object) {
    if (object.GetRefCount() > 0)
        return &object;
    // Constructing a plain T from the reference would cut a derived object down to its T part, so
    // Clone is preferred where the type has it.
    if constexpr (requires { object.Clone(); })
        return object.Clone();
    else
        return Kernel::MakePtr<T>(object);
}

// Keeps the last copy at hand, so that a run of shapes drawn with equal local pens shares one.
// Just the latest copy is compared: pens A, A, B, A, all locals, give three copies, since B has
// displaced A by the time it returns.
template <class T>
Kernel::CPtr<const T> Hold(const T& object, Kernel::CPtr<const T>& lastCopy) {
    if (object.GetRefCount() > 0)
        return &object;
    if (!lastCopy || !(*lastCopy == object))
        lastCopy = Hold(object);
    return lastCopy;
}

// The replay would fill open curves as well.
template <class Curve>
bool Fills(const Curve& curve, const IRenderTarget& target) {
    return target.IsFillUnclosedCurves() || curve.IsClosed();
}

} // namespace

// Ends a drawing that is still open before the new tree replaces the old one. The setters bring
// the target in line with the state of the root group, so that nodes drawn with unchanged settings
// can go on using that state.
int TreeRenderTarget::BeginDraw() {
    EndDraw();
    startTick = endTick = GetTickCount();
    tree                = Kernel::MakePtr<RenderTree>();
    group               = tree->BeginTree();
    lostGroups          = false;

    transforms.Clear();
    // The pooled transform was made by the previous tree and must not be handed to nodes of the
    // new one.
    pooledTransform = nullptr;
    pooledState     = &group->GetState();
    deviceClipRect.SetRectEmpty();
    pixelAligned = 0;
    SetFillUnclosedCurves(false);
    SetSupressBrush(false);
    SetSupressPen(false);
    SetIntensityGamma(pooledState->intensityGamma);
    SetTextOutputQuality(pooledState->textQuality);
    SetPolygonFillMode(pooledState->fillMode);
    SetDrawTextAsVector(pooledState->drawTextAsVector);
    return 0;
}

// May be called again without harm, as a null group returns 0 at once. The result is 1 if a push
// was refused a node for lack of depth. The tree itself is kept, while the lists of open things
// are emptied for the next drawing.
int TreeRenderTarget::EndDraw() {
    if (!group)
        return 0;
    // Groups that were not popped are closed from the inside out, so each one is settled before
    // its parent takes note of it. The loop stops at the root, which has no parent.
    while (group->GetParent())
        CloseGroupNode();
    group = nullptr;
    openGroups.clear();
    blendTextures.clear();
    distortions.clear();
    clipRects.clear();
    endTick = GetTickCount();
    return lostGroups ? 1 : 0;
}

// Called for each node added, so the time is checked as the tree grows. A limit of 0 means none,
// and a flag that is already aborting is left as it is.
void TreeRenderTarget::UpdateAbortFlag() {
    if (abortFlag && timeLimit != 0 && !abortFlag->IsAborting() && GetTickCount() - startTick > timeLimit)
        abortFlag->SetOverrun();
}

// ---- Transforms and attributes

void TreeRenderTarget::SetViewTransform(const T2DLtGeneral& view) {
    // The pooled transform is built from the world transforms, so unlike the setters below this
    // one need not drop it.
    transforms.SetViewTransform(view);
    if (group)
        tree->SetViewTransform(view);
}

void TreeRenderTarget::SetWorldTransform(const T2DLtGeneral& world) {
    transforms.SetTransform(world);
    pooledTransform = nullptr;
}

// A distortion takes its space from the first transform pushed after it was opened. One opened
// with two transforms on the stack is updated by the push from two to three, but not by the push
// from three to four. If the stack falls back to two, the next push sets the space anew.
void TreeRenderTarget::PushWorldTransform(const T2DLtGeneral& transform) {
    const size_t before = transforms.CountWorldTransforms();
    transforms.Push(transform);
    pooledTransform = nullptr;
    for (OpenDistortion& open : distortions)
        if (open.pushesBefore == before)
            open.space = GetWorldTransform();
}

void TreeRenderTarget::PopWorldTransform() {
    transforms.Pop();
    pooledTransform = nullptr;
}

// Made on demand after a change, so shapes drawn under one transform share a single pointer.
// Whatever alters the world transforms has to reset pooledTransform, or later nodes would get the
// old one.
const T2DLtGeneral* TreeRenderTarget::GetPooledTransform() {
    if (!pooledTransform)
        pooledTransform = tree->MakeTransform(transforms.GetCombinedWorldTransforms());
    return pooledTransform;
}

// The tree holds the colour transform, not the target, so one set before BeginDraw does not carry
// over to the new tree.
void TreeRenderTarget::SetColourTransform(const CGDIColourTransform* transform) {
    if (tree)
        tree->SetColourTransform(transform);
}

const CGDIColourTransform* TreeRenderTarget::GetColourTransform() const {
    return tree ? tree->GetColourTransform() : nullptr;
}

// ---- Nodes

void TreeRenderTarget::AddNode(TreeNode* node) {
    UpdateAbortFlag();
    // The setters change the target alone, so the settings are gathered here, at the moment a node
    // is added. A new state is made when they differ from the last one used.
    const RenderTreeState state{GetIntensityGamma(), GetTextOutputQuality(), GetPolygonFillMode(),
                                IsDrawTextAsVector(), IsPixelAligned()};
    if (state != *pooledState)
        pooledState = tree->MakeState(state);
    node->SetState(pooledState);
    node->SetTransform(GetPooledTransform());
    group->Append(node);
}

void TreeRenderTarget::AddLeafNode(TreeNode* node, const CRect& box) {
    // This may close the current distortion node and open another, so it has to come before
    // AddNode appends the leaf to the group.
    if (HasDistortions())
        EnterDistortionSpace();
    AddNode(node);

    const T2DLtGeneral&          view    = transforms.GetViewTransform();
    const TreeNodeGraphic* const graphic = node->AsGraphic();
    // The box is taken to device units, widened by the painted line if the node is a graphic, and
    // then adjusted by the group. It must be stored in the node before the group takes note of the
    // node.
    CRect                        pixels  = transforms.GetCurrentTransform().ApplyToMaxRect(box);
    if (graphic)
        pixels = graphic->WithPaintedLine(pixels, view);
    group->AdjustDeviceBBox(&pixels, view, graphic && HasDistortions() ? graphic->GetLineReach(view) : 0, 1,
                            node);
    node->SetDeviceBBox(pixels);
    group->TakeNoteOf(*node);
}

// A distortion node has one space, that of its first leaf. A leaf that is bent in another one gets a node of
// its own, unless a group stands between.
void TreeRenderTarget::EnterDistortionSpace() {
    for (OpenDistortion& open : distortions) {
        // Passes over a distortion that was refused a node, and one that has leaves but is not the
        // current group. One without leaves is served even from inside other groups, so the first
        // leaf settles the space of all nested distortions that still wait for it.
        if (!open.node || (open.hasLeaves && open.node != group))
            continue;
        // With no transform pushed since the opening, the space is the outer transform of the
        // node; otherwise it is the one noted by PushWorldTransform.
        const bool          pushedSince = transforms.CountWorldTransforms() > open.pushesBefore;
        const T2DLtGeneral& space       = pushedSince ? open.space : open.node->GetOuterTransform();
        if (open.hasLeaves && space.IsAlmostEqual(open.node->GetTransform(), 1e-10))
            continue;
        // The new node becomes a sibling with the same distortion and outer transform. The entry
        // in openGroups stays untouched: the depth is the same, and the later pop closes whichever
        // node is current.
        if (open.hasLeaves) {
            CloseGroupNode();
            open.node = tree->MakeNode<TreeNodeDistortion>(open.node->GetDistortion(),
                                                           &open.node->GetOuterTransform());
            AddNode(open.node);
            group = open.node;
        }
        // AddNode gave the node the transform that was current when it was added, which is
        // replaced here by the space of the leaf.
        open.node->SetTransform(pushedSince ? tree->MakeTransform(space) : &space);
        open.hasLeaves = true;
    }
}

// A null or suppressed brush is replaced by the shared null brush, so a node has a brush object to
// hold in either case.
Kernel::CPtr<const CGDIBrush> TreeRenderTarget::HoldBrush(const CGDIBrush* brush) {
    return Hold(brush && !HasSupressedBrush() ? *brush : *CGDIBrush::GetNull(), copiedBrush);
}

template <class Node, class... Arguments>
void TreeRenderTarget::AddGraphicNode(const CGDIBrush* brush, const CGDIPen* pen, Arguments&&... arguments) {
    if (!group)
        return;
    TreeNodeGraphic::Paint paint{HoldBrush(brush),
                                 Hold(pen && !HasSupressedPen() ? *pen : *CGDIPen::GetNull(), copiedPen)};
    Node* const node = tree->MakeNode<Node>(std::move(paint), std::forward<Arguments>(arguments)...);
    AddLeafNode(node, node->GetApproxBBox());
}

// ---- Groups

template <class Node, class... Arguments>
Node* TreeRenderTarget::Open(Scope scope, Arguments&&... arguments) {
    if (!group)
        return nullptr;
    Node* node = nullptr;
    // Past the limit no node is made and later leaves land in the enclosing group. The entry is
    // pushed all the same, with hasNode false, so that its pop finds its own entry instead of
    // closing an outer group of the same scope.
    if (TC_VERIFY(openGroups.size() < mostOpenGroups)) {
        node = tree->MakeNode<Node>(std::forward<Arguments>(arguments)...);
        AddNode(node);
        group = node;
    }
    lostGroups |= !node;
    openGroups.push_back({scope, node != nullptr});
    return node;
}

// Needs a current group that has a parent, so it must not be called on the root. Settling comes
// first because the parent then takes note of the finished group.
void TreeRenderTarget::CloseGroupNode() {
    group->Settle();
    group->GetParent()->TakeNoteOf(*group);
    group = group->GetParent();
}

// Pops may arrive out of order. After pushing a clip area and then a layer, popping the clip area
// just marks its entry, as the layer lies on top; popping the layer then closes both nodes, layer
// first. A pop without a matching push changes nothing.
void TreeRenderTarget::Close(Scope scope) {
    const auto last = std::find_if(openGroups.rbegin(), openGroups.rend(), [&](const OpenGroup& open) {
        return open.scope == scope && !open.popped;
    });
    if (last == openGroups.rend())
        return;
    last->popped = true;
    for (; !openGroups.empty() && openGroups.back().popped; openGroups.pop_back())
        if (openGroups.back().hasNode)
            CloseGroupNode();
}

// Around a clip area, which the distortions bend as they do shapes
CRect TreeRenderTarget::GetClipBox(const CRect& world) {
    const CRect pixels = GetRasterTransform().ApplyToMaxRect(world);
    if (!group || !HasDistortions())
        return pixels;
    // A distortion without leaves may still get its space from a transform pushed later, so the
    // whole device clip rectangle is used as the box.
    if (std::ranges::any_of(distortions, [&](const OpenDistortion& open) {
            return open.node && !open.hasLeaves && transforms.CountWorldTransforms() <= open.pushesBefore;
        }))
        return deviceClipRect; // the space of that distortion is not known yet
    // The clip area fixes the space of the open distortions just as a leaf would. The current
    // group may change here, so the bent box is asked of it afterwards.
    EnterDistortionSpace();
    return group->GetBentBox(pixels, transforms.GetViewTransform());
}

void TreeRenderTarget::PushClipArea(const T2DPolyPolygon& polygon, const RenderTargetClipAreaOptions& given) {
    RenderTargetClipAreaOptions options = given;
    if (options.bounds.IsRectEmpty())
        options.bounds = polygon.GetBBox();
    // Worked out before Open, since entering the distortion space may replace the group to which
    // the clip node is appended.
    const CRect box = GetClipBox(options.bounds);
    Open<TreeNodeClipAreaPolygon>(Scope::ClipArea, polygon, options, box);
}

void TreeRenderTarget::PushClipArea(const T2DPolyCurve* curve, const RenderTargetClipAreaOptions& options) {
    // A null curve becomes an empty one, so the push still opens a group for its pop to close.
    // Empty bounds are replaced for the box alone; the options reach the node as given.
    const auto  held   = curve ? Hold(*curve) : Hold(T2DPolyCurve());
    const CRect bounds = options.bounds.IsRectEmpty() ? held->GetApproxBBox() : options.bounds;
    const CRect box    = GetClipBox(bounds);
    Open<TreeNodeClipAreaCurve>(Scope::ClipArea, held, options, box);
}

void TreeRenderTarget::PushClipRect(const CRect& rect) {
    Open<TreeNodeDeviceClipRect>(Scope::ClipRect, rect);
    // The rectangles are also kept in a list, in device units, for IsRectInClip to test against.
    if (group)
        clipRects.push_back(rect);
}

void TreeRenderTarget::PopClipRect() {
    Close(Scope::ClipRect);
    if (!clipRects.empty())
        clipRects.pop_back();
}

void TreeRenderTarget::SetDeviceClipRect(const CRect& rect) {
    deviceClipRect = rect;
    if (group)
        tree->SetDeviceRect(rect);
}

bool TreeRenderTarget::IsRectInClip(const CRect& rect) const {
    // A distortion may move a shape elsewhere, so its plain box proves nothing and the answer is
    // yes.
    if (HasDistortions())
        return true;
    CRect pixels = transforms.GetCurrentTransform().ApplyToMaxRect(rect);
    // One pixel on each side keeps flat boxes from counting as empty: a vertical line from (10,
    // 20) to (10, 50) becomes 9 to 11 by 19 to 51.
    pixels.InflateRect(1, 1);
    pixels           = Intersection(pixels, deviceClipRect);
    const auto meets = [&](const CRect& clip) { return BoxesOverlap(clip, pixels); };
    // Meeting one of the pushed rectangles is enough; with none pushed, the device clip rectangle
    // decides.
    return clipRects.empty() ? !pixels.IsRectEmpty() : std::ranges::any_of(clipRects, meets);
}

void TreeRenderTarget::PushTransparencyGroup(const CRect&                                rect,
                                             const RenderTargetTransparencyGroupOptions& options) {
    CRect area = rect;
    if (options.mask && rect.IsRectEmpty()) { // all that is visible
        area = deviceClipRect;
        // Walks up from the current group and cuts the area by each enclosing clip area, passing
        // over clip nodes that are not areas.
        for (const TreeNodeGroup* outer = group; outer; outer = outer->GetParent())
            if (outer->AsClip() && outer->AsClip()->IsArea())
                area = Intersection(area, outer->AsClip()->GetDeviceClipRect());
    }
    Open<TreeNodeTransparencyGroup>(Scope::TransparencyGroup, options, area);
}

void TreeRenderTarget::PushBlendBackground(const CRect&) {
    Open<TreeNodeBlendBackground>(Scope::BlendBackground);
}

void TreeRenderTarget::PushSimpleGroup() { Open<TreeNodeSimpleGroup>(Scope::SimpleGroup); }

void TreeRenderTarget::PushLayer(const CString& name, bool visible, bool secondFlag) {
    Open<TreeNodeLayer>(Scope::Layer, name, visible, secondFlag);
}

void TreeRenderTarget::PushBlendTexture(const RenderTargetBlendTextureOptions& options) {
    Open<TreeNodeBlendTexture>(Scope::BlendTexture, options);
    if (group)
        RenderTargetCommon::PushBlendTexture(options);
}

void TreeRenderTarget::PopBlendTexture() {
    Close(Scope::BlendTexture);
    RenderTargetCommon::PopBlendTexture();
}

void TreeRenderTarget::PushDistortion(Kernel::CPtr<const RenderTargetDistortion> distortion) {
    // The entry is added even if Open returned no node, so that PopDistortion removes the right
    // one. The stack depth stored here lets later pushes and leaves tell whether a transform came
    // after the opening.
    if (group)
        distortions.push_back(
            {Open<TreeNodeDistortion>(Scope::Distortion, std::move(distortion), GetPooledTransform()),
             transforms.CountWorldTransforms(), GetWorldTransform()});
}

void TreeRenderTarget::PopDistortion() {
    Close(Scope::Distortion);
    if (HasDistortions())
        distortions.pop_back();
}

// ---- Shapes

void TreeRenderTarget::DrawOutline(const T2DOutline& outline, const CGDIBrush* brush, const CGDIPen* pen) {
    const auto fits = [](const T2DOutline::Item& item) {
        return CountsFit(item.polygons.points, item.polygons.counts);
    };
    // A single node is used for two or more items whose point counts all fit; the rest is left to
    // the base class.
    if (outline.GetSize() > 1 && std::ranges::all_of(outline.items, fits))
        AddGraphicNode<TreeNodeOutline>(brush, pen, outline);
    else
        RenderTargetCommon::DrawOutline(outline, brush, pen);
}

void TreeRenderTarget::DrawPolyPolyCurve(const T2DPolyPolyCurve* shapes, const CGDIBrush* brush,
                                         const CGDIPen* pen) {
    // One brush serves the whole node, so a single open curve that must stay unfilled sends the
    // shapes to the base class. Null entries do not stand in the way.
    const auto filled = [&](const auto& curves) { return !curves || Fills(*curves, *this); };
    if (shapes && shapes->GetSize() > 1 && !shapes->IsEmpty() && std::ranges::all_of(shapes->curves, filled))
        AddGraphicNode<TreeNodePolyPolyCurve>(brush, pen, Hold(*shapes));
    else
        RenderTargetCommon::DrawPolyPolyCurve(shapes, brush, pen);
}

int TreeRenderTarget::DrawPolyCurve(const T2DPolyCurve* shape, const CGDIBrush* brush, const CGDIPen* pen) {
    // DrawPartedCurves gets the first chance, and a node is added here if it returns false. An
    // open curve that may not be filled loses its brush but keeps its pen.
    if (shape && !shape->IsEmpty() && !DrawPartedCurves(*shape, brush, pen))
        AddGraphicNode<TreeNodePolyCurve>(Fills(*shape, *this) ? brush : nullptr, pen, Hold(*shape));
    return 0;
}

void TreeRenderTarget::DrawCurve(const T2DCurve& curve, const CGDIBrush* brush, const CGDIPen* pen) {
    AddGraphicNode<TreeNodeCurve>(Fills(curve, *this) ? brush : nullptr, pen, curve);
}

void TreeRenderTarget::DrawEllipse(CRect rect, const CGDIBrush* brush, const CGDIPen* pen, TCAngle start,
                                   TCAngle sweep) {
    AddGraphicNode<TreeNodeEllipse>(brush, pen, rect, start, sweep);
}

void TreeRenderTarget::DrawRectangle(const CRect& rect, const CGDIBrush* brush, const CGDIPen* pen) {
    AddGraphicNode<TreeNodeRectangle>(brush, pen, rect);
}

void TreeRenderTarget::DrawLine(CPoint from, CPoint to, const CGDIPen* pen) {
    AddGraphicNode<TreeNodeLine>(nullptr, pen, from, to);
}

void TreeRenderTarget::DrawPolygon(const T2DArrayPoint& points, const CGDIBrush* brush, const CGDIPen* pen) {
    // More than two points make a closed polygon, while two are passed as open and end up as a
    // line node.
    DrawPolyPolygon(points, {int(points.size())}, points.size() > 2, brush, pen);
}

void TreeRenderTarget::DrawPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts, bool closed,
                                       const CGDIBrush* brush, const CGDIPen* pen) {
    // The counts split the point list into polygons, so a list that does not fit them is dropped
    // whole.
    if (counts.empty() || !TC_VERIFY(CountsFit(points, counts)))
        return;
    if (counts.size() > 1)
        return AddGraphicNode<TreeNodePolyPolygon>(brush, pen, points, counts, closed);

    T2DArrayPoint polygon(points.data(), counts[0]);
    if (closed)
        polygon.AddClose();
    // A polygon node is not told whether it is closed. An open line such as A, B, C, A therefore
    // goes into a poly polygon node, which carries the flag.
    if (polygon.size() == 2)
        AddGraphicNode<TreeNodeLine>(brush, pen, polygon[0], polygon[1]);
    else if (!closed && polygon.IsClosed()) // an open line may return to its start
        AddGraphicNode<TreeNodePolyPolygon>(brush, pen, polygon, counts, closed);
    else if (!polygon.empty())
        AddGraphicNode<TreeNodePolygon>(brush, pen, polygon);
}

void TreeRenderTarget::DrawPolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts,
                                        const CGDIPen* pen) {
    DrawPolyPolygon(points, counts, false, CGDIBrush::GetNull(), pen);
}

void TreeRenderTarget::DrawPolyPolygonLine(const T2DArrayPoint& points, const CArray<int>& counts,
                                           bool closed, const CGDIPen* pen) {
    DrawPolyPolygon(points, counts, closed, CGDIBrush::GetNull(), pen);
}

// ---- Pictures

// Without a bitmap the box takes its label from the resource, but for frames.
void TreeRenderTarget::AddPicture(const CBitmap* bitmap, const IPictureResource* resource, const CRect& rect,
                                  const CFrameParams* frame, const CGDIBrush* brush,
                                  RenderTargetBitmapQuality::Type quality) {
    // Just zero sizes are turned away; a rectangle with negative width or height goes on.
    if (!group || rect.Width() == 0 || rect.Height() == 0)
        return;
    const auto           loaded = resource ? resource->GetBitmap(true) : nullptr;
    // The bitmap of the resource wins over the one passed in. If neither can be shown, a warning
    // and a crossed box take the place of the picture.
    const CBitmap* const shown  = loaded ? loaded.get() : bitmap;
    if (!shown || shown->Width() <= 0) {
        const TCFileName name = resource ? resource->GetFileName() : TCFileName();
        tree->OutputWarning(DescribeMissingPicture(name));
        return DrawPictureBox(rect, frame ? TCFileName() : name, true);
    }

    if (const auto& damaged = shown->GetDamagedFile())
        tree->OutputWarning(DescribeDamagedPicture(*damaged));
    // The bitmap cannot be null here: something is shown, and without a loaded one it must be the
    // argument.
    const auto            held = loaded ? loaded : ShareOrCopy(*bitmap);
    TreeNodeBitmap* const node =
        frame ? tree->MakeNode<TreeNodeTiledFrame>(held, resource, rect, quality, HoldBrush(brush), *frame)
              : tree->MakeNode<TreeNodeBitmap>(held, resource, rect, quality, HoldBrush(brush));
    AddLeafNode(node, node->GetApproxBBox());
}

int TreeRenderTarget::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const CGDIBrush* brush,
                                 const CGDIPen*, RenderTargetBitmapQuality::Type quality) {
    AddPicture(bitmap, nullptr, rect, nullptr, brush, quality);
    return 0;
}

void TreeRenderTarget::DrawBitmapResource(const IPictureResource* resource, const CRect& rect,
                                          const CGDIBrush* brush, RenderTargetBitmapQuality::Type quality) {
    AddPicture(nullptr, resource, rect, nullptr, brush, quality);
}

void TreeRenderTarget::DrawTiledFrame(const CBitmap* bitmap, const CRect& rect, const CString&,
                                      const CFrameParams& params, const CGDIBrush* brush,
                                      RenderTargetBitmapQuality::Type quality) {
    AddPicture(bitmap, nullptr, rect, &params, brush, quality);
}

void TreeRenderTarget::DrawTiledFrameResource(const IPictureResource* resource, const CRect& rect,
                                              const CFrameParams& params, const CGDIBrush* brush,
                                              RenderTargetBitmapQuality::Type quality) {
    AddPicture(nullptr, resource, rect, &params, brush, quality);
}

void TreeRenderTarget::DrawPictureBox(const CRect& rect, const CString& label, bool cross) {
    if (!group)
        return;
    const T2DLtGeneral world = GetWorldTransform();
    const double       pixel = GetDeviceToWorldTransform().ApplyTo(1.0);
    CRect              box   = rect;
    // Put in order before the cuts below, because the rectangle may come in mirrored.
    box.NormalizeRect();
    // Cut by areas alone: clip rectangles are the parts of a window that are redrawn.
    for (const TreeNodeGroup* outer = group; outer; outer = outer->GetParent())
        if (outer->AsClip() && outer->AsClip()->IsArea())
            box = Intersection(box, outer->AsClip()->GetClipRect(world.GetInverse(), pixel));
    if (box == CRect())
        return;

    DrawPictureBoxAsShapes(box, label, cross);
    // The next node asks for its transform afresh, whatever drawing the shapes did to the current
    // one.
    pooledTransform = nullptr;
}

// ---- Text

void TreeRenderTarget::DrawTextPos(CPoint point, const CString& text, const CWordArray& glyphs,
                                   const CGDIBrush* brush, const CGDIPen* pen, const CGDIFont* font,
                                   const CDWordArray* widths, unsigned flags, bool ansi) {
    if (!font || (text.empty() && glyphs.empty()))
        return;
    // Alignment other than baseline and left is handled by DrawAlignedText, so the node below
    // needs no flags.
    if (flags & ~(TextAlign::Baseline | TextAlign::Left))
        return DrawAlignedText(point, text, glyphs, brush, pen, *font, widths, flags, ansi);
    // The same loss is reported once per tree, however many strings share it, by looking through
    // the warnings already given.
    if (const CString lost = DescribeMissingText({point, text, &glyphs, widths, {}, ansi}, *font);
        !lost.empty() && !std::ranges::count(tree->GetOutputWarnings(), lost))
        tree->OutputWarning(lost);
    // AddNode reads the fill mode when the node is added, so Winding has to be in force during the
    // call below.
    const Replaced winding(*this, &IRenderTarget::GetPolygonFillMode, &IRenderTarget::SetPolygonFillMode,
                           RenderTargetFillMode::Winding);
    AddGraphicNode<TreeNodeText>(brush, pen, text, glyphs, Hold(*font, copiedFont), point,
                                 widths ? *widths : CDWordArray(), ansi);
}

void TreeRenderTarget::DrawTextBBox(const CRect& box, const CString& text, const CWordArray& glyphs,
                                    const CGDIBrush* brush, const CGDIPen* pen, const CGDIFont* font,
                                    const CDWordArray* widths, unsigned flags, bool ansi) {
    // Without a font the text cannot be laid out, so a crossed box without a label marks its
    // place; empty text leaves no mark.
    if (font)
        RenderTargetCommon::DrawTextBBox(box, text, glyphs, brush, pen, font, widths, flags, ansi);
    else if (!text.empty() || !glyphs.empty())
        DrawPictureBox(box, {}, true);
}

} // namespace TovixGDI
