// The anti-aliased render target over one RGBA or CMYKA bitmap.
//
//     BitmapRenderTarget target;
//     target.Create(CSize(800, 600), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
//     target.Clear(CRGBColour(RGB(255, 255, 255)));
//     target.SetViewTransform(T2DLtScale(96. / 72000));
//     target.DrawRectangle(CRect(0, 0, 72000, 72000), &brush, &pen);
//     const auto picture = target.Detach(nullptr);
//
// Several targets may draw into one bitmap at once, each within a device clip rectangle of its own.
// The sources are BitmapRenderTarget*.cpp, one for each subject.
#pragma once

#include "src/colour/InkPictureLog.h"
#include "src/colour/PageProfile.h"
#include "src/rendertarget/FillSpanSources.h"
#include "src/rendertarget/IBitmapRenderTarget.h"
#include "src/rendertarget/IDiscreteRenderTarget.h"
#include "src/rendertarget/RenderTargetClips.h"
#include "src/rendertarget/RenderTargetCommon.h"

class CDC;

namespace Texture {
struct CTextureBase;
}

namespace TovixGDI {

class BrushEdge;
class CLineStyle;
class COutlineGenerator;
struct TextRun;

class BitmapRenderTarget : public RenderTargetCommon,
                           public IBitmapRenderTarget,
                           public IDiscreteRenderTarget {
public:
    BitmapRenderTarget();
    BitmapRenderTarget(const BitmapRenderTarget&)            = delete;
    BitmapRenderTarget& operator=(const BitmapRenderTarget&) = delete;
    ~BitmapRenderTarget() override;

    // The bitmap

    int Create(CSize, BitmapRenderPixelFormat::Type, BitmapRenderBlendFormat::Type) override;
    int Attach(Kernel::CPtr<CBitmap>, BitmapRenderBlendFormat::Type) override;
    int Resize(CSize) override;

    Kernel::CPtr<CBitmap> Detach(const CGDIColourTransform*) override;

    void Clear(const CColour&, const CRect&) override;
    void Clear(const CColour&) override;

    Kernel::CPtr<const CBitmap>   GetBitmap() const override;
    const Kernel::CPtr<CBitmap>&  GetBitmap() override { return bitmap; }
    BitmapRenderPixelFormat::Type GetPixelFormat() const override { return pixelFormat; }
    BitmapRenderBlendFormat::Type GetAlphaFormat() const override { return blendFormat; }

    static BitmapRenderPixelFormat::Type GetPixelFormat(const CBitmap*);

    void                SetBackdropMode(EBackdropMode::Type mode) override { backdropMode = mode; }
    EBackdropMode::Type GetBackdropBlendMode() const override { return backdropMode; }

    bool GetCopyOfAlphaChannel(Kernel::CPtr<CBitmap>&) const override;
    bool SetAlphaChannel(const Kernel::CPtr<CBitmap>&) override;

    virtual CDC* GetDevice() { return nullptr; }
    CDC*         GetBitmapDC() const; // null: the bitmap is of a kind that has none

    // On at first: large shapes are shared between threads. The pixels are the same either way.
    void SetMultithreadedDrawHint(bool on) { multithreaded = on; }
    bool GetMultithreadedDrawHint() const { return multithreaded; }

    // Off, for a page that is to last: pictures of documents are drawn at their own size, even if memory has
    // left them smaller.
    void SetAllowSubsampled(bool allow) { allowSubsampled = allow; }
    bool AllowSubsampled() const { return allowSubsampled; }

    // Borrowed; null at first. Each colour passes it by itself: GetRenderTreeSeparation blends plates in
    // inks.
    void             SetDrawMode(const CDrawMode* mode) { drawMode = mode; }
    const CDrawMode* GetDrawMode() const { return drawMode; }

    // By which others blend what is drawn here: the inks of greys are chosen for it, and nothing is blended.
    void SetBlendModeOfOthers(Fill::BlendMode mode) { modeOfOthers = mode; }

    // NoBitmap at the end: a picture could not be drawn; or a group, a mask or a soft clip found no memory;
    // or there is no bitmap, or one that the target has refused. Who takes the warnings keeps a page whose
    // only fault is a missing picture, with a box in its place. They also name pictures whose file is cut
    // off, and fonts that lack letters of a text, which is no fault.
    int  BeginDraw() override;
    int  EndDraw() override;
    int  EndDraw(CStringArray& warnings);
    void NoteIncomplete() { incomplete = true; } // all three by those who draw on its behalf
    void OutputWarning(const CString&, bool isFault = true);
    void TakeFaults(BitmapRenderTarget& from); // which has drawn on its behalf, and ends with that

    // Transforms

    void SetViewTransform(const T2DLtGeneral& view) override { transforms.SetViewTransform(view); }
    void SetWorldTransform(const T2DLtGeneral& world) override { transforms.SetTransform(world); }
    void PushWorldTransform(const T2DLtGeneral&) override;
    void PopWorldTransform() override;

    virtual void PushTransformStack(); // puts all transforms aside: world units are pixels until the pop
    virtual void PopTransformStack();

    void PushDistortion(Kernel::CPtr<const RenderTargetDistortion>) override;
    void PopDistortion() override;
    bool HasDistortions() const override { return !distortions.empty(); }

    // Clips

    void  PushClipArea(const T2DPolyPolygon&, const RenderTargetClipAreaOptions&) override;
    void  PushClipArea(const T2DPolyCurve*, const RenderTargetClipAreaOptions&) override;
    void  PopClipArea() override;
    void  PushClipRect(const CRect& rect) override { clips.PushRect(rect); }
    void  PopClipRect() override { clips.PopRect(); }
    void  SetDeviceClipRect(const CRect&) override;
    CRect GetDeviceClipRect() const override { return deviceClipRect; }
    bool  IsRectInClip(const CRect&) const override;

    virtual void SetClipRectsFrom(const BitmapRenderTarget*);

    bool HasSoftClips() const { return clips.HasSoftArea(); }

    // Around all that can show, in world units. Nothing: not known, as under a distortion.
    std::optional<CRect> GetVisibleArea() const;

    // Groups

    void PushTransparencyGroup(const CRect&, const RenderTargetTransparencyGroupOptions&) override;
    void PopTransparencyGroup() override;
    void PushBlendBackground(const CRect&) override;
    void PopBlendBackground(bool) override { PopTransparencyGroup(); }

    // Simple groups and layers only order a page: its pixels are the same without them.
    void PushSimpleGroup() override {}
    void PopSimpleGroup() override {}
    void PushLayer(const CString&, bool, bool) override {}
    void PopLayer() override {}

    // How many of each are pushed. Unwinding pops what a drawing that was given up has left open since.
    struct Nesting {
        size_t clipAreas, clipRects, groups, blendTextures, distortions, transformStacks;
    };
    Nesting GetNesting() const;
    void    UnwindTo(const Nesting&);

    // Onto the target's own bitmap, past open groups. False: the pixel formats differ.
    bool BlendCompatibleBitmap(Kernel::CPtr<CBitmap>, CPoint pixel, Fill::BlendMode, BYTE opacity);
    bool BlendCompatibleBitmapMask(Kernel::CPtr<CBitmap>, const Kernel::CBaseBitmap* mask, CPoint pixel,
                                   Fill::BlendMode, BYTE opacity);
    bool BlendOnto(Kernel::CPtr<CBitmap>, BYTE channels, const CGDIColourTransform*) override;

    // Shapes

    int  DrawPolyCurve(const T2DPolyCurve*, const CGDIBrush*, const CGDIPen*) override;
    void DrawCurve(const T2DCurve&, const CGDIBrush*, const CGDIPen*) override;
    void DrawLine(CPoint, CPoint, const CGDIPen*) override;
    void DrawPolyPolygon(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIBrush*,
                         const CGDIPen*) override;
    void DrawPolyPolyline(const T2DArrayPoint&, const CArray<int>&, const CGDIPen*) override;
    void DrawPolyPolygonLine(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIPen*) override;

    static const CLineStyle* GetLineStyle(const CGDIPen*);
    static bool              IsDrawFirstPen(const CGDIPen*);

    // Pictures

    int  DrawBitmap(const CBitmap*, const CRect&, const CGDIBrush*, const CGDIPen*,
                    RenderTargetBitmapQuality::Type) override;
    void DrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&,
                        const CGDIBrush*, RenderTargetBitmapQuality::Type) override;
    void DrawPictureBox(const CRect&, const CString& text, bool cross) override;

    void DrawBitmapResource(const IPictureResource*, const CRect&, const CGDIBrush*,
                            RenderTargetBitmapQuality::Type) override;
    void DrawTiledFrameResource(const IPictureResource*, const CRect&, const CFrameParams&, const CGDIBrush*,
                                RenderTargetBitmapQuality::Type) override;

    // Pixel for pixel, from the left top of a device rectangle
    virtual void DrawDeviceBitmap(const CBitmap*, const CRect&, const CGDIBrush*);
    virtual void DrawOutlineBitmap(const CBitmap*, COutlineGenerator*, const CRect&, const CGDIBrush*);

    // Text

    void DrawTextPos(CPoint, const CString&, const CWordArray& glyphs, const CGDIBrush*, const CGDIPen*,
                     const CGDIFont*, const CDWordArray* widths, unsigned flags, bool ansi) override;

    // Off at first. A glyph run starts on a whole pixel, and is painted as one shape however its glyphs
    // overlap.
    void SetGlyphRunsEnabled(bool on) { directWriteEnabled = on; }
    bool GetGlyphRunsEnabled() const { return directWriteEnabled; }

    // False: it goes as a glyph run, which takes no pen, edge, mirror, shear or distortion.
    bool CheckNeedToOutputTextAsVector(const CGDIBrush*, const CGDIPen*) const;

    void OutputText(CPoint, const CString&, const CWordArray& glyphs, const CDWordArray* widths,
                    const CRect& box, const CGDIBrush*, const CGDIPen*, const CGDIFont*, bool ansi);

    // A pale bar for each word, on a device context. False: the text is large enough to be read.
    static bool OutputTinyTextAsBlocks(CPoint, const CString&, const CWordArray& glyphs,
                                       const CDWordArray* widths, const CRect& box, CDC*, const T2DLtGeneral&,
                                       const CGDIFont*);

    static DWORD SumDWordArrayAlgorithm(const CDWordArray&); // wraps round

    // Marks

    bool DiscreteLine(CPoint, CPoint, const DiscretePen&) override;
    bool DiscreteHLine(int y, int x1, int x2, const DiscretePen&) override;
    bool DiscreteVLine(int x, int y1, int y2, const DiscretePen&) override;
    bool DiscretePolyLine(const T2DArrayPoint&, const DiscretePen&) override;
    bool DiscretePolyPolyline(const T2DPolyPolygon&, const DiscretePen&) override;
    bool DiscreteEllipse(const CRect&, const DiscretePen&, const DiscreteBrush&) override;
    bool DiscreteRectangle(const CRect&, const DiscretePen&, const DiscreteBrush&) override;
    bool DiscreteSetPixel(int x, int y, COLORREF) override;

protected:
    // For the target and for groups. The pixels are not cleared.
    virtual bool CreateCompatibleBitmap(CSize, Kernel::CPtr<CBitmap>&, BitmapRenderPixelFormat::Type) const;

    static Kernel::CPtr<CBitmap> MakeBitmap(CSize, BitmapRenderPixelFormat::Type, bool withDeviceContext);

    virtual void UpdateDeviceClipRect();

    const T2DLtGeneral& GetCurrentTransform() const { return transforms.GetCurrentTransform(); }
    const T2DLtGeneral& GetCurrentInverseTransform() const { return transforms.GetCurrentInverseTransform(); }

    // The device clip rectangle, within the boxes of the clip areas and of the open group
    const CRect& GetEffectiveClipRect() const { return effectiveClipRect; }

    // Every drawing call goes: ResetRenderer, add the path to its rasterizer, make a paint, Render.

    // That of the open group or of the target, with the clips, the fill mode and the gamma in force
    RenderTargetRasterizer& ResetRenderer(Fill::BlendMode);
    RenderTargetRasterizer& ResetRenderer(Fill::BlendMode, const BrushEdge&); // beside which pixels are whole

    // For colours under the current transform. The area is the renderer's GetFillBBox, as a rule.
    FillSpanRequest GetFillRequest(const CRect& area) const;

    // Its fill and its transparency, over a shape of that box
    SpanPaint MakePaint(const CGDIBrush&, const CRect& area, const T2DDblRect& shape = {}) const;
    void      AddTransparency(SpanPaint&, const CFill* transparency, const CRect& area,
                              const T2DDblRect& shape = {}, bool smooth = false) const;
    void AddBlendTexture(SpanPaint&, const T2DLtGeneral& toPixels, const CRect& area) const; // comes last
    bool HasBlendTexture() const { return InBlendTexture(); }

    void OutputDevicePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts, const CGDIBrush*);
    void DistortPolyPolygon(T2DPolyPolygon&, double pixels = 1. / 32) const; // 0: alike on every output

    void GetFillBBox(RenderTargetRasterizer&, CRect& pixels) const; // of its path, within the clips

    // Onto the open group, or else the target. The mask has 8 bits, and may be null.
    void BlendCompatibleDeviceBitmaps(const Kernel::CPtr<CBitmap>&, const CPoint& pixel,
                                      const Kernel::CPtr<Kernel::CBaseBitmap>& mask, BYTE opacity,
                                      Fill::BlendMode);

    void UpdateTopDistortionTransformIndex(bool popped); // a world transform was pushed, or popped

    // In world units
    double GetDeviceCurveFlatness(const CGDIPen*) const;
    double GetExpandCurveFlatness(const CGDIPen*) const; // 0: as the curve's bends ask

    // Where a curve with this pen can show, in world units. Empty: anywhere.
    void GetDeviceCurveAttributes(const CGDIPen*, CRect& limit) const;

    // What lies farther than the width from the limit, which may be null, is not flattened finely.
    void ExpandCurve(const T2DCurve&, T2DArrayPoint&, const CGDIPen*, double width, const CRect* limit) const;
    void ExpandCurves(const T2DPolyCurve&, T2DPolyPolygon&, const CGDIPen*, double width,
                      const CRect* limit) const;

    // With its bars. The box is not used.
    void OutputTextAsVector(CPoint, const CString&, const CWordArray& glyphs, const CDWordArray* widths,
                            const CRect& box, const CGDIBrush*, const CGDIPen*, const CGDIFont*, bool ansi);
    void OutputTextUnderlineAndStrikeout(CPoint, const CString&, const CWordArray& glyphs,
                                         const CDWordArray* widths, const CGDIBrush*, const CGDIPen*,
                                         const CGDIFont*, bool ansi);

    // Stretched over a world rectangle. A mask of 8 bits starts at the left top of the device rectangle and
    // fades what it lies on. False: the picture or the quality is none.
    bool RasterizeBitmap(const CBitmap*, const CBitmap* mask, const CRect& world, const CRect& device,
                         const CGDIBrush*, RenderTargetBitmapQuality::Type);
    bool RasterizeBitmap(const CBitmap*, CPoint pixel, const CGDIBrush*);

    // Without reset the renderer keeps the blend mode and the clips that its caller gave it.
    void OutputDeviceBitmap(const CBitmap*, const CRect&, const CGDIBrush*, bool reset);
    void OutputOutlineBitmap(const CBitmap*, COutlineGenerator*, const CRect&, const CGDIBrush*);

    // The picture as those distortions bend it that bend fills; it belongs into the device rectangle. Null:
    // none did, or, if the rectangle has become empty, nothing of it shows.
    Kernel::CPtr<CBitmap> DistortBitmap(Kernel::CPtr<const CBitmap>, CRect world, CRect& device,
                                        const CRect* clip) const;

private:
    struct TransparencyGroupStackEntry {
        RenderTargetTransparencyGroupOptions options;
        Plane                                pixels;   // none: nothing of it is visible
        Plane                                backdrop; // what is seen under it, if it looks
        Plane                                mask;
        Plane                                shape; // of all that it holds, if a knockout group is around it
        CRect                                prepared; // where the pixels have their first values
        CRect                                seen;     // and where the backdrop has
        CRect                                painted;  // until a group was opened within it
        int failedWithin = 0;                          // pushes that found no memory, and wait for their pops

        bool IsSoftClip() const { return mask && !options.mask; }
    };

    struct DistortionEntry {
        Kernel::CPtr<const RenderTargetDistortion> distortion;
        int                                        transformsPushed = 0; // since

        bool BendsPictures() const { return distortion && distortion->IsDistortFills(); }
    };

    T2DLtGeneral GetWorldToDistortion(size_t index) const;

    void DetachRenderers();
    void NotePixelsChange();

    bool                    IsDrawingOnTransparencyGroup() const { return !groups.empty(); }
    RenderTargetRasterizer& GetCurrentRenderer() { return groups.empty() ? mainRenderer : groupRenderer; }
    int&   GetFailedPushes() { return groups.empty() ? failedOnTarget : groups.back().failedWithin; }
    void   AttachGroupRenderer();
    bool   OpenGroup(const CRect&, const RenderTargetTransparencyGroupOptions&, Plane mask);
    void   CloseGroup();
    size_t CountGroupsOfHost() const; // the others are soft clips
    void   PutSoftClipsAside();
    void   OpenSoftClips();
    void   ArrangeSoftClips(Fill::BlendMode toDraw);
    Plane  CreateCompatiblePlane(const CRect&);
    void   KeepSpare(const Plane&);
    void   PrepareGroup(size_t level, const CRect&, bool seesBackdrop = true);
    void   PrepareGroups();
    void   CopyWhatIsSeen(size_t level, const Plane& to);
    bool   PushSoftClipArea(const T2DPolyPolygon&, const RenderTargetClipAreaOptions&);

    bool BlendWith(RenderTargetRasterizer&, Kernel::CPtr<CBitmap>, const Kernel::CBaseBitmap* mask,
                   CPoint pixel, Fill::BlendMode, BYTE opacity);

    Kernel::CPtr<const CBitmap> GetPicture(const IPictureResource&);

    void StrokeInUnits(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIPen*);

    CRect GetCurveLimit(const CGDIBrush*, const CGDIPen*) const;
    bool  DrawsPen(const CGDIPen*) const;

    // The points are in units, or in those of a fine line.
    void DrawShape(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIBrush*, const CGDIPen*,
                   int pointsPerUnit);
    void Stroke(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIPen*, int pointsPerUnit);
    void DrawExpandedCurves(const T2DArrayPoint&, const CArray<int>&, bool closed, const CGDIBrush*,
                            const CGDIPen*, int pointsPerUnit);
    template <class Shape, class Draw>
    void InFineUnits(const Shape&, const CGDIBrush*, const CGDIPen*, Draw);
    bool DrawFineCurves(std::span<const T2DCurve>, bool closed, const CGDIBrush*,
                        const CGDIPen*); // false: they need no finer units

    enum class ColoursOf { Document, Device }; // those of the device have passed the profile
    void PlaceBitmap(const CBitmap*, const CRect&, const CGDIBrush*, bool reset, ColoursOf);

    // From the pixels of a picture to those of the device
    T2DLtGeneral PlacePicture(CSize, const CRect& world) const;

    struct DrawnPicture {
        TovixPixels::View               pixels;
        T2DLtGeneral                    toDevice;
        T2DPolyPolygon                  frame; // in world units
        const CGDIBrush*                brush;
        RenderTargetBitmapQuality::Type quality;
    };
    bool RasterizePicture(const DrawnPicture&, std::unique_ptr<SpanSource> mask = nullptr,
                          const T2DPolyPolygon& shape = {}); // in world units; empty: all of the picture
    std::unique_ptr<SpanSource> MakePictureColours(const DrawnPicture&, const FillSpanRequest&,
                                                   std::unique_ptr<SpanSource> tint, bool endsAtShape) const;

    int DrawInMovedShape(const CBitmap&, const CRect& world, const CGDIBrush*);
    int DrawBent(Kernel::CPtr<CBitmap>, const T2DLtGeneral& toDevice, bool grey, const CRect& world,
                 const CGDIBrush*, const T2DPolyPolygon& shape = {});

    // Of an edge that has followed the shape; one that is of the other kind does nothing.
    void AddInnerBrushEdgeSpanConverter(SpanPaint&, const BrushEdge&, const CRect& area) const;
    void OutputOuterBrushEdge(const BrushEdge&, const CGDIBrush*);

    // As a run: at a whole pixel
    void DrawTextShape(const TextRun&, const CGDIBrush*, const CGDIPen*, const CGDIFont&, bool asRun);
    void OutputTextShape(const TextRun&, const CGDIBrush*, const CGDIPen*, const CGDIFont&, bool asRun);
    bool FillSmallText(const TextRun&, const CGDIBrush&, const CGDIFont&, const T2DLtGeneral& toDevice);

    // The brush keeps to the current transform.
    void FillPolygons(const T2DArrayPoint&, const CArray<int>&, const CGDIBrush*,
                      const T2DLtGeneral& toDevice);

    template <class Function>
    bool DrawDiscrete(Function);

    Kernel::CPtr<CBitmap>         bitmap;
    PageProfile                   profile;
    InkPictureLog                 inkPictures{InkPictureLog::Waiting}; // for a host to begin
    BitmapRenderPixelFormat::Type pixelFormat        = BitmapRenderPixelFormat::Rgba;
    BitmapRenderBlendFormat::Type blendFormat        = BitmapRenderBlendFormat::Opaque;
    EBackdropMode::Type           backdropMode       = EBackdropMode::Plain;
    bool                          multithreaded      = true;
    bool                          directWriteEnabled = false;

    std::vector<RenderTargetTransformStack> savedTransforms;
    std::vector<DistortionEntry>            distortions;

    CRect                                    deviceClipRect, effectiveClipRect;
    RenderTargetClips                        clips;
    std::vector<TransparencyGroupStackEntry> groups; // the innermost last
    std::vector<Plane>     softClipsAside;           // the masks of those without a group, inmost first
    Plane                  sparePlanes[2];           // of closed groups: fresh memory is slow at first
    int                    failedOnTarget = 0;       // as failedWithin
    bool                   lacksBitmap    = false;   // to draw on: at BeginDraw, and since
    bool                   incomplete     = false;   // these two since BeginDraw
    CStringArray           warnings;
    bool                   hasFaults       = false; // among them
    bool                   allowSubsampled = true;
    const CDrawMode*       drawMode        = nullptr;
    Fill::BlendMode        modeOfOthers    = Fill::Normal;
    bool                   drawsText       = false; // this one, too
    RenderTargetRasterizer mainRenderer, groupRenderer;

    std::unique_ptr<Texture::CTextureBase> texturer;
};

} // namespace TovixGDI
