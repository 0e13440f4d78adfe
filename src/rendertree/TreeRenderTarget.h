// The render target that draws nothing, but records a RenderTree.
//
//     TreeRenderTarget recorder;
//     recorder.BeginDraw();
//     recorder.SetViewTransform(T2DLtScale(96. / 72000));
//     recorder.SetDeviceClipRect(CRect(0, 0, 800, 600));
//     recorder.DrawRectangle(CRect(0, 0, 72000, 72000), &brush, &pen);
//     recorder.EndDraw();
//     const auto picture = recorder.GetTree()->GetBitmap(CSize(1600, 1200), CRect(), false);
//
// Brushes, pens, fonts, curves and bitmaps that somebody counts are shared with the tree, and must not change
// while it lives. Those that nobody counts are copied. Nothing is recorded outside BeginDraw and EndDraw.
// A tree is not drawn on a tree: a page that is to lie on a recorded sheet is recorded by a TovixMetaFileRC,
// whose metafile plays onto this target.
#pragma once

#include "src/rendertarget/RenderTargetCommon.h"
#include "src/rendertree/AbortFlag.h"
#include "src/rendertree/RenderTree.h"

namespace TovixGDI {

class TreeRenderTarget : public RenderTargetCommon {
public:
    // Trees are walked by recursion. What lies deeper is recorded without the groups beyond this many.
    static constexpr size_t mostOpenGroups = 4096;

    int BeginDraw() override; // a new tree; attributes and transforms start afresh
    int EndDraw() override;   // closes what is open; not 0: it has lost groups

    RenderTree* GetTree() const { return tree.get(); } // null before the first BeginDraw
    bool        IsEmpty() const { return !tree || tree->IsEmpty(); }
    CRect       GetTotalBBox() const { return tree ? tree->GetTotalBBox() : CRect(); }
    bool        HasLostGroups() const { return lostGroups; } // more were open than a tree holds

    // Past the limit the flag is aborted, for the caller to see; recording goes on. 0: no limit.
    void SetMaximumAllowedDrawTime(unsigned milliseconds) { timeLimit = milliseconds; }
    bool DrawExceededMaximumAllowedTime() const { return timeLimit != 0 && endTick - startTick > timeLimit; }
    void SetAbortFlag(AbortFlag* flag) { abortFlag = flag; }
    bool IsAborting() const { return abortFlag && abortFlag->IsAborting(); }
    void UpdateAbortFlag();

    // Transforms. A tree has one view transform: the last that is set.

    void SetViewTransform(const T2DLtGeneral&) override;
    void SetWorldTransform(const T2DLtGeneral&) override;
    void PushWorldTransform(const T2DLtGeneral&) override;
    void PopWorldTransform() override;

    // Clips and groups. One that is popped out of turn ends with those that were pushed after it.

    void  PushClipArea(const T2DPolyPolygon&, const RenderTargetClipAreaOptions&) override;
    void  PushClipArea(const T2DPolyCurve*, const RenderTargetClipAreaOptions&) override;
    void  PopClipArea() override { Close(Scope::ClipArea); }
    void  PushClipRect(const CRect&) override;
    void  PopClipRect() override;
    void  SetDeviceClipRect(const CRect&) override;
    CRect GetDeviceClipRect() const override { return deviceClipRect; }
    bool  IsRectInClip(const CRect&) const override;

    void PushTransparencyGroup(const CRect&, const RenderTargetTransparencyGroupOptions&) override;
    void PopTransparencyGroup() override { Close(Scope::TransparencyGroup); }
    void PushBlendBackground(const CRect&) override;
    void PopBlendBackground(bool) override { Close(Scope::BlendBackground); }
    void PushSimpleGroup() override;
    void PopSimpleGroup() override { Close(Scope::SimpleGroup); }
    void PushLayer(const CString& name, bool visible, bool) override;
    void PopLayer() override { Close(Scope::Layer); }

    void PushBlendTexture(const RenderTargetBlendTextureOptions&) override;
    void PopBlendTexture() override;

    void PushDistortion(Kernel::CPtr<const RenderTargetDistortion>) override;
    void PopDistortion() override;
    bool HasDistortions() const override { return !distortions.empty(); }

    // Attributes

    void PushPixelAligned() override { ++pixelAligned; }
    void PopPixelAligned() override { pixelAligned -= pixelAligned > 0; }
    bool IsPixelAligned() const override { return pixelAligned > 0; }

    void                       SetColourTransform(const CGDIColourTransform*) override; // one for the tree
    const CGDIColourTransform* GetColourTransform() const override;

    // Shapes. A single polygon is closed when its points are, whatever the flag says.

    void DrawOutline(const T2DOutline&, const CGDIBrush*, const CGDIPen*) override;
    void DrawPolyPolyCurve(const T2DPolyPolyCurve*, const CGDIBrush*, const CGDIPen*) override;
    int  DrawPolyCurve(const T2DPolyCurve*, const CGDIBrush*, const CGDIPen*) override;
    void DrawCurve(const T2DCurve&, const CGDIBrush*, const CGDIPen*) override;
    void DrawPolygon(const T2DArrayPoint&, const CGDIBrush*, const CGDIPen*) override;
    void DrawRectangle(const CRect&, const CGDIBrush*, const CGDIPen*) override;
    void DrawLine(CPoint, CPoint, const CGDIPen*) override;
    void DrawEllipse(CRect, const CGDIBrush*, const CGDIPen*, TCAngle start, TCAngle sweep) override;
    void DrawPolyPolygon(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIBrush*,
                         const CGDIPen*) override;
    void DrawPolyPolyline(const T2DArrayPoint&, const CArray<int>&, const CGDIPen*) override;
    void DrawPolyPolygonLine(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIPen*) override;

    // Pictures. A missing one is recorded as a picture box.

    int  DrawBitmap(const CBitmap*, const CRect&, const CGDIBrush*, const CGDIPen*,
                    RenderTargetBitmapQuality::Type) override;
    void DrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&,
                        const CGDIBrush*, RenderTargetBitmapQuality::Type) override;
    void DrawPictureBox(const CRect&, const CString& label, bool cross) override;

    void DrawBitmapResource(const IPictureResource*, const CRect&, const CGDIBrush*,
                            RenderTargetBitmapQuality::Type) override;
    void DrawTiledFrameResource(const IPictureResource*, const CRect&, const CFrameParams&, const CGDIBrush*,
                                RenderTargetBitmapQuality::Type) override;

    // Text. In a box the widths are dropped.

    void DrawTextBBox(const CRect&, const CString&, const CWordArray&     glyphs, const CGDIBrush*,
                      const CGDIPen*, const CGDIFont*, const CDWordArray* widths, unsigned flags,
                      bool ansi) override;
    void DrawTextPos(CPoint, const CString&, const CWordArray& glyphs, const CGDIBrush*, const CGDIPen*,
                     const CGDIFont*, const CDWordArray* widths, unsigned flags, bool ansi) override;

private:
    enum class Scope {
        ClipArea,
        ClipRect,
        TransparencyGroup,
        BlendBackground,
        SimpleGroup,
        Layer,
        BlendTexture,
        Distortion
    };

    struct OpenGroup {
        Scope scope;
        bool  hasNode; // false: too deep
        bool  popped = false;
    };

    struct OpenDistortion {
        TreeNodeDistortion* node;         // null: too deep
        size_t              pushesBefore; // of world transforms
        T2DLtGeneral        space;        // the world after the first push in it, while that lasts
        bool                hasLeaves = false;
    };

    template <class Node, class... Arguments>
    Node* Open(Scope, Arguments&&...);
    void  Close(Scope);
    void  CloseGroupNode();

    template <class Node, class... Arguments>
    void  AddGraphicNode(const CGDIBrush*, const CGDIPen*, Arguments&&...);
    void  AddPicture(const CBitmap*, const IPictureResource*, const CRect&, const CFrameParams*,
                     const CGDIBrush*, RenderTargetBitmapQuality::Type);
    void  AddLeafNode(TreeNode*, const CRect& box);
    void  AddNode(TreeNode*);
    void  EnterDistortionSpace();
    CRect GetClipBox(const CRect& world);

    const T2DLtGeneral*           GetPooledTransform();
    Kernel::CPtr<const CGDIBrush> HoldBrush(const CGDIBrush*);

    Kernel::CPtr<RenderTree> tree;
    TreeNodeGroup*           group = nullptr; // that takes the nodes; null: not recording
    std::vector<OpenGroup>   openGroups;
    bool                     lostGroups = false;

    std::vector<OpenDistortion> distortions;
    std::vector<CRect>          clipRects;
    CRect                       deviceClipRect;
    int                         pixelAligned = 0;

    const T2DLtGeneral*    pooledTransform = nullptr; // null: it has changed
    const RenderTreeState* pooledState     = nullptr;

    // The last copies that were made: hosts pass the same local again and again.
    Kernel::CPtr<const CGDIBrush> copiedBrush;
    Kernel::CPtr<const CGDIPen>   copiedPen;
    Kernel::CPtr<const CGDIFont>  copiedFont;

    unsigned                timeLimit = 0;
    DWORD                   startTick = 0, endTick = 0;
    Kernel::CPtr<AbortFlag> abortFlag;
};

} // namespace TovixGDI
