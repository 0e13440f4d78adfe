// The nodes of a render tree. The tree owns them; once recorded they are only read, by any number of threads.
//
// A node's geometry is in its own units. Its transform leads from there to the page, and the tree's view
// transform on to the pixels of the recording, in which its device box lies. Where a transform is asked for,
// it leads from the page to the space of the answer.
//
// Nodes share the brushes, pens, fonts, curves and bitmaps that somebody counts: those must not change while
// the tree lives.
#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/attributes/Pictures.h"
#include "src/fills/pictures/TiledFrame.h"
#include "src/rendertarget/IRenderTarget.h"
#include "src/text/TextRun.h"

#include <span>

namespace TovixGDI {

class RenderTree;
class RenderTreeVisitor;
class TreeNodeBitmap;
class TreeNodeClip;
class TreeNodeDistortion;
class TreeNodeGraphic;
class TreeNodeGroup;

// The attributes of the render target under which a node was recorded
struct RenderTreeState {
    double                        intensityGamma   = 1;
    RenderTargetTextQuality::Type textQuality      = RenderTargetTextQuality::Default;
    RenderTargetFillMode::Type    fillMode         = RenderTargetFillMode::Alternate;
    bool                          drawTextAsVector = false;
    bool                          pixelAligned     = false;

    bool operator==(const RenderTreeState&) const = default;
};

// How far flattened curves may stray, in whole units and at least 1, for an accuracy in the units that the
// transform leads to
int GetFlatteningTolerance(const T2DLtGeneral&, double accuracy);

// Have they more than an edge in common? An empty one meets nothing.
inline bool BoxesOverlap(const CRect& a, const CRect& b) {
    return std::max(a.top, b.top) < std::min(a.bottom, b.bottom) &&
           std::max(a.left, b.left) < std::min(a.right, b.right);
}

// A copy has the node's own fields, but no place in a tree and no children.
class TreeNode {
public:
    virtual ~TreeNode() = default;

    const TreeNode*      GetNext() const { return links.next; } // drawn after it; null: it is the last
    TreeNode*            GetNext() { return links.next; }
    const TreeNodeGroup* GetParent() const { return links.parent; } // null: the root
    TreeNodeGroup*       GetParent() { return links.parent; }
    const RenderTree*    GetTree() const;

    const CRect&           GetDeviceBBox() const { return deviceBBox; } // generous; empty: it shows nothing
    const RenderTreeState& GetState() const { return *state; }
    const T2DLtGeneral&    GetTransform() const { return *transform; }

    // For those who build trees. State and transform are borrowed from the tree's pools.
    void SetDeviceBBox(const CRect& box) { deviceBBox = box; }
    void SetState(const RenderTreeState* pooled) { state = pooled; }
    void SetTransform(const T2DLtGeneral* pooled) { transform = pooled; }

    // Null: it is of another kind.
    virtual TreeNodeGroup*         AsGroup() { return nullptr; }
    virtual const TreeNodeGroup*   AsGroup() const { return nullptr; }
    virtual const TreeNodeGraphic* AsGraphic() const { return nullptr; }
    virtual const TreeNodeBitmap*  AsBitmap() const { return nullptr; }

    virtual CStringA AsStringA() const; // one line, for tracing

    // Around its ink, rounded outward; slow, for it runs the line styles. The accuracy is in the units of the
    // answer. With 0, shapes leave out the clips and distortions that they lie in.
    virtual CRect GetExactBBox(const T2DLtGeneral&, double accuracy) const = 0;

    virtual bool IsCMYKPreferred() const = 0;
    virtual bool UsesBlendModes() const  = 0;
    virtual bool UsesBlendErase() const  = 0;
    virtual int  GetTotalChildCount() const { return 0; } // of all its descendants

    virtual void Accept(RenderTreeVisitor*) const = 0;

    // These rectangles are in the pixels of the recording.
    CRect TransformDeviceRect(const T2DLtGeneral&, const CRect&) const; // outward
    bool  Overlaps(const CRect&) const;                                 // a group: does one of its leaves?
    bool  IsDrawnFirst(const CRect&) const;                             // nothing before it overlaps that
    bool  IsDrawnFirst() const { return IsDrawnFirst(deviceBBox); }

protected:
    TreeNode() = default;

    TreeNode(const TreeNode&)            = default;
    TreeNode& operator=(const TreeNode&) = default;

    // Members that copying leaves alone
    template <class Members>
    struct Uncopied : Members {
        Uncopied() = default;
        Uncopied(const Uncopied&) : Members() {}
        Uncopied& operator=(const Uncopied&) { return *this; }
    };

    static const RenderTreeState defaultState;
    static const T2DLtGeneral    identity;

private:
    friend class RenderTree;
    friend class TreeNodeGroup;

    struct Links {
        TreeNode*      next   = nullptr;
        TreeNodeGroup* parent = nullptr;
    };

    TreeNode* (*copyInto)(RenderTree&, const TreeNode&) = nullptr; // by its own kind, which the tree notes

    Uncopied<Links>        links;
    CRect                  deviceBBox;
    const RenderTreeState* state     = &defaultState;
    const T2DLtGeneral*    transform = &identity;
};

// ---- Groups

class TreeNodeGroup : public TreeNode {
public:
    const TreeNode* GetFirstChild() const { return children.first; } // drawn first; null: none
    TreeNode*       GetFirstChild() { return children.first; }

    // For those who build trees. A group knows what it holds without a walk: it takes note of each child once
    // that is complete, and is settled when it has them all.
    void         Append(TreeNode*);
    void         TakeNoteOf(const TreeNode& child);
    virtual void Settle() {}
    void         SetChildren(std::span<TreeNode* const>); // complete ones, in place of what it held

    TreeNodeGroup*                    AsGroup() final { return this; }
    const TreeNodeGroup*              AsGroup() const final { return this; }
    virtual const TreeNodeClip*       AsClip() const { return nullptr; }
    virtual const TreeNodeDistortion* AsDistortion() const { return nullptr; }

    CRect GetExactBBox(const T2DLtGeneral&, double accuracy) const override;
    bool  IsCMYKPreferred() const override; // by more than half the area of its children
    bool  UsesBlendModes() const override { return children.useBlendModes; }
    bool  UsesBlendErase() const override { return children.useErase; }
    int   GetTotalChildCount() const override { return children.descendants; }

    // The box of a child, bent by the distortions and cut by the clips of this group and of those around it.
    // The first works in the pixels of the recording and takes its view transform; it adds a margin all round
    // to whatever is not cut away. The reach is that of the child's line, which not every distortion bends.
    // Given the leaf, they know too what no distortion bends, or only some: painted lines.
    void AdjustDeviceBBox(CRect*, const T2DLtGeneral& view, int lineReach = 0, int margin = 0,
                          const TreeNode* leaf = nullptr) const;
    void AdjustExactBBox(CRect*, const T2DLtGeneral&, double accuracy, int lineReach = 0,
                         const TreeNode* leaf = nullptr) const;

    CRect ApproximateClip(const CRect&, const T2DLtGeneral&, double accuracy) const; // cut, but not bent
    CRect GetBentBox(const CRect&, const T2DLtGeneral&) const;                       // bent, but not cut

private:
    struct Children {
        TreeNode *first = nullptr, *last = nullptr;
        int       descendants   = 0;
        bool      useBlendModes = false, useErase = false;
    };

    Uncopied<Children> children;
};

class TreeNodeRoot : public TreeNodeGroup {
public:
    explicit TreeNodeRoot(RenderTree* tree) : tree(tree) {}

    RenderTree* GetOwner() const { return tree; }

    void Accept(RenderTreeVisitor*) const override;

private:
    RenderTree* tree;
};

// Clip areas narrow each other; device clip rectangles add up.
class TreeNodeClip : public TreeNodeGroup {
public:
    const CRect& GetDeviceClipRect() const { return deviceClipRect; }

    const TreeNodeClip* AsClip() const final { return this; }
    virtual bool        IsArea() const { return true; }

    virtual CRect GetClipRect(const T2DLtGeneral&, double accuracy) const = 0; // of this clip alone
    CRect         GetExactBBox(const T2DLtGeneral&, double accuracy) const override;

protected:
    explicit TreeNodeClip(const CRect& deviceClipRect) : deviceClipRect(deviceClipRect) {}

private:
    CRect deviceClipRect;
};

class TreeNodeDeviceClipRect : public TreeNodeClip {
public:
    explicit TreeNodeDeviceClipRect(const CRect& pixels) : TreeNodeClip(pixels) {}

    bool  IsArea() const override { return false; }
    CRect GetClipRect(const T2DLtGeneral&, double accuracy) const override;
    CRect GetExactBBox(const T2DLtGeneral&, double accuracy) const override;
    void  Accept(RenderTreeVisitor*) const override;
};

class TreeNodeClipAreaCurve : public TreeNodeClip {
public:
    TreeNodeClipAreaCurve(Kernel::CPtr<const T2DPolyCurve> curve, const RenderTargetClipAreaOptions& options,
                          const CRect& deviceClipRect)
        : TreeNodeClip(deviceClipRect), curve(std::move(curve)), options(options) {}

    const T2DPolyCurve*                GetCurve() const { return curve.get(); } // never null
    const RenderTargetClipAreaOptions& GetOptions() const { return options; }

    CRect GetClipRect(const T2DLtGeneral&, double accuracy) const override;
    void  Accept(RenderTreeVisitor*) const override;

private:
    Kernel::CPtr<const T2DPolyCurve> curve;
    RenderTargetClipAreaOptions      options;
};

class TreeNodeClipAreaPolygon : public TreeNodeClip {
public:
    TreeNodeClipAreaPolygon(T2DPolyPolygon polygon, const RenderTargetClipAreaOptions& options,
                            const CRect& deviceClipRect)
        : TreeNodeClip(deviceClipRect), polygon(std::move(polygon)), options(options) {}

    const T2DPolyPolygon&              GetPolygon() const { return polygon; }
    const RenderTargetClipAreaOptions& GetOptions() const { return options; }

    CRect GetClipRect(const T2DLtGeneral&, double accuracy) const override;
    void  Accept(RenderTreeVisitor*) const override;

private:
    T2DPolyPolygon              polygon;
    RenderTargetClipAreaOptions options;
};

class TreeNodeSimpleGroup : public TreeNodeGroup {
public:
    explicit TreeNodeSimpleGroup(bool outputAsRaster = false) : outputAsRaster(outputAsRaster) {}

    bool IsOutputAsRaster() const { return outputAsRaster; } // it reaches a device as one bitmap

    void Accept(RenderTreeVisitor*) const override;

private:
    bool outputAsRaster;
};

class TreeNodeBlendTexture : public TreeNodeGroup {
public:
    explicit TreeNodeBlendTexture(RenderTargetBlendTextureOptions options) : options(std::move(options)) {}

    const RenderTargetBlendTextureOptions& GetOptions() const { return options; }

    void Accept(RenderTreeVisitor*) const override;

private:
    RenderTargetBlendTextureOptions options;
};

class TreeNodeTransparencyGroup : public TreeNodeGroup {
public:
    explicit TreeNodeTransparencyGroup(RenderTargetTransparencyGroupOptions options, const CRect& rect = {})
        : options(std::move(options)), rect(rect) {}

    const RenderTargetTransparencyGroupOptions& GetOptions() const { return options; }

    // The rectangle that it was pushed with: it cuts, and a mask starts at its left top. Empty: none
    const CRect& GetRect() const { return rect; }

    bool UsesBlendModes() const override {
        return options.blendMode != Fill::Normal || TreeNodeGroup::UsesBlendModes();
    }
    bool UsesBlendErase() const override { return options.blendMode == Fill::Erase; }
    void Accept(RenderTreeVisitor*) const override;

private:
    RenderTargetTransparencyGroupOptions options;
    CRect                                rect;
};

// Its transform is that of the distortion's own space; those of its children lead to the page, as all do.
class TreeNodeDistortion : public TreeNodeGroup {
public:
    explicit TreeNodeDistortion(Kernel::CPtr<const RenderTargetDistortion> distortion,
                                const T2DLtGeneral*                        pushedUnder = &identity)
        : distortion(std::move(distortion)), outer(pushedUnder) {}

    const RenderTargetDistortion* GetDistortion() const { return distortion.get(); } // may be null
    const T2DLtGeneral&           GetOuterTransform() const { return *outer; }       // when it was pushed

    const TreeNodeDistortion* AsDistortion() const final { return this; }
    void                      Accept(RenderTreeVisitor*) const override;

private:
    Kernel::CPtr<const RenderTargetDistortion> distortion;
    const T2DLtGeneral*                        outer;
};

// What is erased in it must not reach what lies under it. Apart from that, it shows nothing of itself.
class TreeNodeBlendBackground : public TreeNodeGroup {
public:
    virtual bool NeedsBlendEraseGroup() const { return TreeNodeGroup::UsesBlendErase(); }

    bool UsesBlendErase() const override { return false; }
    void Accept(RenderTreeVisitor*) const override;
};

// A background only where something in it erases where something was drawn before
class TreeNodeLayer : public TreeNodeBlendBackground {
public:
    TreeNodeLayer(CString name, bool visible, bool secondFlag)
        : name(std::move(name)), visible(visible), secondFlag(secondFlag) {}

    const CString& GetName() const { return name; }
    bool           IsVisible() const { return visible; } // when a document is opened
    bool           GetSecondFlag() const { return secondFlag; }

    bool NeedsBlendEraseGroup() const override { return needsEraseGroup; }
    bool UsesBlendErase() const override { return !needsEraseGroup && TreeNodeGroup::UsesBlendErase(); }

    void Settle() override;
    void Accept(RenderTreeVisitor*) const override;

private:
    CString name;
    bool    visible, secondFlag;
    bool    needsEraseGroup = false;
};

// ---- Shapes and text

class TreeNodeGraphic : public TreeNode {
public:
    // Neither is null: the stock null brush and pen stand for none.
    struct Paint {
        Kernel::CPtr<const CGDIBrush> brush = CGDIBrush::GetNull();
        Kernel::CPtr<const CGDIPen>   pen   = CGDIPen::GetNull();
    };

    // Every kind is polygons or curves. Each part is filled and outlined by itself.
    class Geometry {
    public:
        virtual void Add(std::span<const CPoint>, std::span<const int> counts, bool closed) = 0;
        virtual void Add(const T2DPolyCurve&)                                               = 0;

    protected:
        ~Geometry() = default;
    };

    const CGDIBrush* GetBrush() const { return paint.brush.get(); }
    const CGDIPen*   GetPen() const { return paint.pen.get(); }

    virtual void  Describe(Geometry&) const = 0;
    virtual CRect GetApproxBBox() const; // quick and generous, in its own units

    int GetLineReach(const T2DLtGeneral&) const; // how far from its path it may draw

    // Pressure lines and textured strokes keep an even width where the transform does not. This grows a box
    // that has been mapped by as much as that may add.
    CRect WithPaintedLine(const CRect& mapped, const T2DLtGeneral&) const;

    const TreeNodeGraphic* AsGraphic() const final { return this; }

    CRect GetExactBBox(const T2DLtGeneral&, double accuracy) const override;
    bool  IsCMYKPreferred() const override;
    bool  UsesBlendModes() const override;
    bool  UsesBlendErase() const override;

protected:
    explicit TreeNodeGraphic(Paint paint) : paint(std::move(paint)) {}

    CRect CalcApproxBBox(CRect, bool closed) const;

private:
    Paint paint;
};

class TreeNodeLine : public TreeNodeGraphic {
public:
    TreeNodeLine(Paint paint, CPoint from, CPoint to) : TreeNodeGraphic(std::move(paint)), ends{from, to} {}

    CPoint GetFrom() const { return ends[0]; }
    CPoint GetTo() const { return ends[1]; }

    void Describe(Geometry&) const override;
    void Accept(RenderTreeVisitor*) const override;

private:
    CPoint ends[2];
};

class TreeNodeRectangle : public TreeNodeGraphic {
public:
    TreeNodeRectangle(Paint paint, const CRect& rect) : TreeNodeGraphic(std::move(paint)), rect(rect) {}

    const CRect& GetRect() const { return rect; }

    void Describe(Geometry&) const override;
    void Accept(RenderTreeVisitor*) const override;

private:
    CRect rect;
};

// Closed when its last point is its first
class TreeNodePolygon : public TreeNodeGraphic {
public:
    TreeNodePolygon(Paint paint, T2DArrayPoint points)
        : TreeNodeGraphic(std::move(paint)), points(std::move(points)) {}

    const T2DArrayPoint& GetPoints() const { return points; }

    void Describe(Geometry&) const override;
    void Accept(RenderTreeVisitor*) const override;

private:
    T2DArrayPoint points;
};

class TreeNodePolyPolygon : public TreeNodeGraphic {
public:
    TreeNodePolyPolygon(Paint paint, T2DArrayPoint points, CArray<int> counts, bool closed)
        : TreeNodeGraphic(std::move(paint)), points(std::move(points)), counts(std::move(counts)),
          closed(closed) {}

    const T2DArrayPoint& GetPoints() const { return points; }
    const CArray<int>&   GetCounts() const { return counts; }
    bool                 IsClosed() const { return closed; }

    void Describe(Geometry& geometry) const override { geometry.Add(points, counts, closed); }
    void Accept(RenderTreeVisitor*) const override;

private:
    T2DArrayPoint points;
    CArray<int>   counts;
    bool          closed;
};

class TreeNodeOutline : public TreeNodeGraphic {
public:
    TreeNodeOutline(Paint paint, T2DOutline outline)
        : TreeNodeGraphic(std::move(paint)), outline(std::move(outline)) {}

    const T2DOutline& GetOutline() const { return outline; }

    void Describe(Geometry&) const override;
    void Accept(RenderTreeVisitor*) const override;

private:
    T2DOutline outline;
};

class TreeNodeCurve : public TreeNodeGraphic {
public:
    TreeNodeCurve(Paint, T2DCurve);

    const T2DCurve& GetCurve() const { return shape.curves.front(); }

    void Describe(Geometry& geometry) const override { geometry.Add(shape); }
    void Accept(RenderTreeVisitor*) const override;

private:
    T2DPolyCurve shape; // of one curve
};

// From the top, clockwise; less than a whole turn is a pie.
class TreeNodeEllipse : public TreeNodeGraphic {
public:
    TreeNodeEllipse(Paint, const CRect&, TCAngle start, TCAngle sweep);

    const CRect& GetRect() const { return rect; }
    TCAngle      GetStartAngle() const { return start; }
    TCAngle      GetSweepAngle() const { return sweep; }
    void         GetCurve(T2DCurve*) const; // appends

    void  Describe(Geometry& geometry) const override { geometry.Add(shape); }
    CRect GetApproxBBox() const override { return CalcApproxBBox(rect, shape.IsClosed()); }
    CRect GetExactBBox(const T2DLtGeneral&, double accuracy) const override;
    void  Accept(RenderTreeVisitor*) const override;

    // The same in fine units, for an output where its own can be seen, or null. It belongs to no tree, and
    // borrows the transform that it fills in.
    std::unique_ptr<TreeNodeEllipse> GetFine(const T2DLtGeneral& fromPage, T2DLtGeneral& toPage) const;

private:
    CRect        rect;
    TCAngle      start, sweep;
    T2DPolyCurve shape; // of one curve
};

class TreeNodePolyCurve : public TreeNodeGraphic {
public:
    TreeNodePolyCurve(Paint paint, Kernel::CPtr<const T2DPolyCurve> shape)
        : TreeNodeGraphic(std::move(paint)), shape(std::move(shape)) {}

    const T2DPolyCurve* GetPolyCurve() const { return shape.get(); }

    void Describe(Geometry& geometry) const override { geometry.Add(*shape); }
    void Accept(RenderTreeVisitor*) const override;

private:
    Kernel::CPtr<const T2DPolyCurve> shape;
};

class TreeNodePolyPolyCurve : public TreeNodeGraphic {
public:
    TreeNodePolyPolyCurve(Paint paint, Kernel::CPtr<const T2DPolyPolyCurve> shapes)
        : TreeNodeGraphic(std::move(paint)), shapes(std::move(shapes)) {}

    const T2DPolyPolyCurve* GetPolyPolyCurve() const { return shapes.get(); }

    void Describe(Geometry&) const override;
    void Accept(RenderTreeVisitor*) const override;

private:
    Kernel::CPtr<const T2DPolyPolyCurve> shapes;
};

class TreeNodeText : public TreeNodeGraphic {
public:
    TreeNodeText(Paint paint, CString text, CWordArray glyphs, Kernel::CPtr<const CGDIFont> font,
                 CPoint position, CDWordArray widths, bool ansi)
        : TreeNodeGraphic(std::move(paint)), text(std::move(text)), glyphs(std::move(glyphs)),
          font(std::move(font)), position(position), widths(std::move(widths)), ansi(ansi) {}

    const CString&     GetText() const { return text; }
    const CWordArray&  GetGlyphs() const { return glyphs; } // where there are any, they stand for the text
    const CGDIFont*    GetFont() const { return font.get(); }
    CPoint             GetPosition() const { return position; } // the start of the baseline
    const CDWordArray& GetWidths() const { return widths; }
    const CDWordArray* GetWidthsOrNull() const { return widths.empty() ? nullptr : &widths; }
    bool               IsAnsi() const { return ansi; } // the text goes through the font's code page
    TextRun            GetRun() const { return {position, text, &glyphs, GetWidthsOrNull(), {}, ansi}; }

    // A poly-curve for each glyph, then for underline and strike-out; the transform, if any, acts on its own
    // units.
    Kernel::CPtr<T2DPolyPolyCurve> GetCurves(const T2DLtGeneral*) const;

    CStringA AsStringA() const override;
    void     Describe(Geometry&) const override;
    CRect    GetApproxBBox() const override;
    CRect    GetExactBBox(const T2DLtGeneral&, double accuracy) const override;
    void     Accept(RenderTreeVisitor*) const override;

private:
    CRect WithBars(const CRect&) const;

    CString                      text;
    CWordArray                   glyphs;
    Kernel::CPtr<const CGDIFont> font;
    CPoint                       position;
    CDWordArray                  widths;
    bool                         ansi;
};

// ---- Pictures

class TreeNodeBitmap : public TreeNode {
public:
    // A resource is only kept if somebody counts it. The brush adds its transparency, and its fill recolours.
    TreeNodeBitmap(Kernel::CPtr<const CBitmap>, const IPictureResource*, const CRect&,
                   RenderTargetBitmapQuality::Type, Kernel::CPtr<const CGDIBrush> = CGDIBrush::GetNull());

    // Of a resource the bitmap is asked for anew, so that a tree does not keep all its pictures in memory.
    Kernel::CPtr<const CBitmap>     GetBitmap() const;
    Kernel::CPtr<const CBitmap>     GetFullBitmap() const;                   // for output that lasts
    const IPictureResource*         GetResource() const { return resource; } // null: none
    const CRect&                    GetRect() const { return rect; }         // inverted sides mirror
    RenderTargetBitmapQuality::Type GetQuality() const { return quality; }
    const CGDIBrush*                GetBrush() const { return brush.get(); }
    const CColour*                  GetRecolour() const; // of a solid brush, else null

    CRect GetApproxBBox() const; // in its own units

    const TreeNodeBitmap* AsBitmap() const final { return this; }

    CRect GetExactBBox(const T2DLtGeneral&, double accuracy) const override;
    bool  IsCMYKPreferred() const override;
    bool  UsesBlendModes() const override { return brush->GetBlendMode() != Fill::Normal; }
    bool  UsesBlendErase() const override { return brush->GetBlendMode() == Fill::Erase; }
    void  Accept(RenderTreeVisitor*) const override;

private:
    Kernel::CPtr<const CBitmap>           bitmap;
    bool                                  hasInks;
    const IPictureResource*               resource = nullptr;
    Kernel::CPtr<const Kernel::CRefCount> heldResource;
    CRect                                 rect;
    RenderTargetBitmapQuality::Type       quality;
    Kernel::CPtr<const CGDIBrush>         brush;
};

class TreeNodeTiledFrame : public TreeNodeBitmap {
public:
    TreeNodeTiledFrame(Kernel::CPtr<const CBitmap> bitmap, const IPictureResource* resource,
                       const CRect& rect, RenderTargetBitmapQuality::Type quality,
                       Kernel::CPtr<const CGDIBrush> brush, const CFrameParams& params)
        : TreeNodeBitmap(std::move(bitmap), resource, rect, quality, std::move(brush)), params(params) {}

    const CFrameParams& GetFrameParams() const { return params; }

    void Accept(RenderTreeVisitor*) const override;

private:
    CFrameParams params;
};

} // namespace TovixGDI
