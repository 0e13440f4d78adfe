// A render target, drawn on by the calls of a render context. What a target has no counterpart of does
// nothing.
#pragma once

#include <TovixGDI/Fills.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/RenderContexts.h>
#include <TovixGDI/RenderTargets.h>

#include <vector>

namespace test {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;

// Passes drawing calls made in the manner of a render context on to a render target. Brushes, pens
// and fonts are kept on stacks here, and a shape call hands their top entries to the target, while
// transforms, clips and groups go straight through to the target's own stacks. Calls that need a
// real context are first recorded into a metafile by Record and then played on the target. Pushes
// and pops have to balance and nest, as no pop tests whether its stack still holds anything.
class TargetPage {
public:
    explicit TargetPage(IRenderTarget& target) : target(target) {}

    // ---- What a context keeps, and a target is given with each call. An edge belongs to the brush.

    void PushBrush(const CGDIBrush* brush) { brushes.push_back(brush); }
    // The null brush that the stack starts with has to stay, since every shape reads
    // brushes.back(); one pop too many would leave that without an element.
    void PopBrush() { brushes.pop_back(); }
    void PushPen(const CGDIPen* pen) { pens.push_back(pen); }
    void PopPen() { pens.pop_back(); }
    // Makes a copy of the current brush that has this edge and puts it on top as the new current
    // brush. The edge therefore holds only until another brush is pushed over it, and PopEdge has
    // to come before the PopBrush of the brush below.
    void PushEdge(const CGDIPen* edge) {
        const CGDIBrush& brush = *brushes.back();
        edged.push_back(MakePtr<CGDIBrush>(brush.GetFill(), brush.GetTransparency(), edge->GetLineStyle()));
        // The raw pointer stays good when edged grows, because growing moves the owning pointers
        // and not the brushes they own.
        brushes.push_back(edged.back().get());
    }
    void PopEdge() {
        // The pointer leaves before its owner, so that the stack never holds a brush that is
        // already gone.
        brushes.pop_back();
        edged.pop_back();
    }
    void PushFont(const CGDIFont* font) { fonts.push_back(font); }
    void PopFont() { fonts.pop_back(); }

    // ---- Shapes

    void Rectangle(const CRect& box) { target.DrawRectangle(box, brushes.back(), pens.back()); }
    void Ellipse(const CRect& box, TCAngle start = 0, TCAngle sweep = 36000) {
        target.DrawEllipse(box, brushes.back(), pens.back(), start, sweep);
    }
    void Polygon(const T2DArrayPoint& points) { target.DrawPolygon(points, brushes.back(), pens.back()); }
    void PolyPolygon(const T2DPolyPolygon& shape) {
        target.DrawPolyPolygon(shape.points, shape.counts, true, brushes.back(), pens.back());
    }
    // Only the pen goes along, so neither the current fill nor a pushed edge has a part in
    // polylines and single lines.
    void PolyPolyline(const T2DArrayPoint& points, const CArray<int>& counts) {
        target.DrawPolyPolyline(points, counts, pens.back());
    }
    void LineTo(CPoint from, CPoint to) { target.DrawLine(from, to, pens.back()); }
    void Curve(const T2DCurve& curve) { target.DrawCurve(curve, brushes.back(), pens.back()); }
    void PolyCurve(const T2DPolyCurve& curves) { target.DrawPolyCurve(&curves, brushes.back(), pens.back()); }
    void DrawOutline(const T2DPolyPolyCurve& shapes) {
        target.DrawPolyPolyCurve(&shapes, brushes.back(), pens.back());
    }

    void TextOutW(CPoint point, const CString& text, unsigned align = TextAlign::Baseline | TextAlign::Left) {
        target.DrawTextPos(point, text, {}, brushes.back(), pens.back(), fonts.back(), nullptr, align, false);
    }

    // ---- Pictures take all of a context's brush but its colour.

    void DrawBitmap(const CBitmap* picture, const CRect& box) {
        // A fill without colour takes over blend mode and alpha, so that the picture still blends
        // and fades as the current brush asks.
        const auto none = MakePtr<CFillNone>();
        none->SetBlendMode(brushes.back()->GetFill()->GetBlendMode());
        none->SetAlpha(brushes.back()->GetFill()->GetAlpha());
        const CGDIBrush colourless(none.get(), brushes.back()->GetTransparency(), brushes.back()->GetEdge());
        // With recolouring switched on by SetRCFlag the picture gets the current brush whole, its
        // colour included.
        target.DrawBitmap(picture, box, recolours ? brushes.back() : &colourless, nullptr,
                          RenderTargetBitmapQuality::Nearest);
    }
    void DrawTiledFrame(const CBitmap* picture, const CRect& box, const CString& name,
                        const CFrameParams& frame) {
        // Of the current brush only the transparency reaches a tiled frame; fill, blend mode and
        // edge are left behind.
        const CGDIBrush fading(CFill::GetNull(), brushes.back()->GetTransparency());
        target.DrawTiledFrame(picture, box, name, frame, &fading, RenderTargetBitmapQuality::Nearest);
    }
    void PlayMetaFile(const CGDIMetafile* picture, const CRect& box) {
        Record([&](auto& on) { on.PlayMetaFile(picture, box); });
    }
    void DrawTiledBorder(const IPictureTube& tube, const CRect& box, const float* sides, unsigned size,
                         Texture::CTextureBase* texturer, RC_BorderFlags flags) {
        Record([&](auto& on) { on.DrawTiledBorder(tube, box, sides, size, texturer, flags); });
    }
    void Play(const TMetaFile& file, const CRect& box) { file.Play(&target, box); }

    // Gives back the state before the call, so that a caller can restore it. On a new page,
    // switching RecolourBitmaps on returns 0 and doing so again returns 1. Other flags are not
    // kept and give 0.
    DWORD SetRCFlag(DWORD flag, bool on) {
        return flag == RC_Flags::RecolourBitmaps ? std::exchange(recolours, on) : false;
    }

    // ---- Modes

    bool AbortDraw() const { return false; }

    // Takes and returns the integer modes of GDI while the target keeps its own type. The old mode
    // is read before the new one is set, and can be passed back later to restore it.
    int SetPolyFillMode(int mode) {
        const bool winding = target.GetPolygonFillMode() == RenderTargetFillMode::Winding;
        target.SetPolygonFillMode(GetMode(mode));
        return winding ? WINDING : ALTERNATE;
    }
    bool SetFillUnclosedCurves(bool fill) {
        const bool previous = target.IsFillUnclosedCurves();
        target.SetFillUnclosedCurves(fill);
        return previous;
    }
    // No mode is kept, so the argument itself comes back.
    RC_PicMode SetPicMode(RC_PicMode mode) { return mode; }

    // ---- Places

    void         PushWorldTransform(const T2DLtGeneral& transform) { target.PushWorldTransform(transform); }
    void         PopWorldTransform() { target.PopWorldTransform(); }
    void         SetWorldTransform(const T2DLtGeneral& transform) { target.SetWorldTransform(transform); }
    T2DLtGeneral GetWorldTransform() const { return target.GetWorldTransform(); }
    T2DLtGeneral GetViewTransform() const { return target.GetViewTransform(); }

    void PushMesh(const CWarpMesh* mesh) {
        target.PushDistortion(MakePtr<WarpMeshDistortion>(mesh));
        target.PushWorldTransform({}); // so that the mesh keeps its place under what is pushed later
    }
    void PopMesh() {
        // The reverse of PushMesh: the transform was pushed last and has to go first.
        target.PopWorldTransform();
        target.PopDistortion();
    }

    // ---- Clips

    void PushClip(const CClip* clip) { target.PushClipRect(clip->GetClipRegion()); }
    void PopClip() { target.PopClipRect(); }
    void PushClipArea(const T2DArrayPoint* points, const CArray<int>* counts, const ClipParameters* how) {
        target.PushClipArea(T2DPolyPolygon(*points, *counts), GetOptions(*how));
    }
    void PushClipCurveArea(const T2DPolyCurve& area, const ClipParameters* how) {
        target.PushClipArea(&area, GetOptions(*how));
    }
    void PopClipArea() { target.PopClipArea(); }

    // ---- Groups

    void BeginLayer(const CString& name, bool visible, bool prints) {
        target.PushLayer(name, visible, prints);
    }
    void EndLayer() { target.PopLayer(); }
    void PushBlendBackground(const CRect& pixels) { target.PushBlendBackground(pixels); }
    void PopBlendBackground(bool keep) { target.PopBlendBackground(keep); }
    // A layer of the context becomes a transparency group of the target, whereas the target's own
    // layers belong to BeginLayer and EndLayer. The opacity is narrowed to a byte and has to lie
    // within 0 to 255 to arrive unchanged.
    void PushLayer(const RenderContextLayer& layer) {
        target.PushTransparencyGroup(CRect(), {.blendMode = layer.blendMode,
                                               .opacity   = BYTE(layer.opacity),
                                               .knockout  = layer.knockout,
                                               .isolated  = layer.isolatedBlending});
    }
    void PopLayer() { target.PopTransparencyGroup(); }
    void PushPaperTexture(const CFill* fill, int matteToWhite) {
        target.PushBlendTexture({CPtr<const CFill>(fill), matteToWhite});
    }
    void PopPaperTexture() { target.PopBlendTexture(); }

    // ---- Without a counterpart

    void PushReColour(const CColour*) {}
    void PopReColour() {}
    void PushShade(int) {}
    void PopShade() {}
    void PushColourAttributes(const CColourAttributes*) {}
    void PopColourAttributes() {}
    void PushTransparencyAttributes(const CTransparencyAttributes*) {}
    void PopTransparencyAttributes() {}

private:
    // Whatever is not WINDING counts as alternate.
    static RenderTargetFillMode::Type GetMode(int mode) {
        return mode == WINDING ? RenderTargetFillMode::Winding : RenderTargetFillMode::Alternate;
    }
    static RenderTargetClipAreaOptions GetOptions(const ClipParameters& how) {
        return {GetMode(how.fillMode), how.feather};
    }

    // What only a context draws goes through an own metafile.
    template <class Draw>
    void Record(Draw draw) {
        TovixMetaFileRC recorder;
        // The view's scale is in pixels per unit and an inch has 72000 units, so a scale of 1/750
        // gives 72000 / 750 = 96 dots per inch. Only the horizontal scale is looked at.
        recorder.SetDPI(RoundHalfUp(72000 * target.GetViewTransform().GetScale().GetX()));
        // A new recorder knows nothing of the stacks here, so it is given the current brush, pen
        // and edge before anything is drawn. The sessions are declared after the recorder and so
        // end before it does.
        const CBrushSession brush(&recorder, *brushes.back());
        const CPenSession   pen(&recorder, *pens.back());
        const CEdgeSession  edge(&recorder, nullptr, brushes.back()->GetEdge());
        draw(recorder);
        const auto file = recorder.DetachMetaFile();
        // Playing into the file's own bounds leaves the drawing at the place and size it was
        // recorded with.
        file->Play(&target, file->GetBBox());
    }

    IRenderTarget&                target;
    // Pushed brushes, pens and fonts are not owned, and have to live until they are popped.
    std::vector<const CGDIBrush*> brushes = {CGDIBrush::GetNull()};
    std::vector<CPtr<CGDIBrush>>  edged;
    std::vector<const CGDIPen*>   pens      = {CGDIPen::GetNull()};
    std::vector<const CGDIFont*>  fonts     = {CGDIFont::GetNull()};
    bool                          recolours = false;
};

} // namespace test
