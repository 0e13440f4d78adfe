#pragma once

#include "platform/objects/Living.h"
#include "src/attributes/Pictures.h"
#include "src/render/RenderContextSurface.h"

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <stdexcept>

struct TEXTMETRICW;
class TCFontMap; // the host's

namespace TovixGDI {

class CDrawingLineVisitor;
class CFrameParams;
class CGDIMetafile;
class CMemoryBitmap;
class COutlineGenerator;
struct TextRun;

// The host's drawing of a page
class CRenderer : public Kernel::Mortal<CRenderer> {
public:
    virtual ~CRenderer() = default;

    virtual void Render(CRenderContext*) = 0;
};

class IRenderContext {
public:
    virtual ~IRenderContext() = default;

    virtual CObject* GetAppContext() const   = 0;
    virtual void     SetAppContext(CObject*) = 0;
};

// What a host draws on.
//
// Every drawing call of the host is one object, whatever it is broken up into and whichever kind of render
// context takes it: a page can be drawn again, into another render context, up to the same object. So the
// drawing calls are not virtual. They count, stop while drawing is aborted and turn lack of memory into an
// error; the work is done by the protected Do... operations, which the kinds override.
class CRenderContext : public CRenderContextSurface, public IRenderContext {
public:
    struct CObjectCounts : std::map<const void*, DWORD> {}; // filled by the host

    explicit CRenderContext(RC_ColourOrder);
    ~CRenderContext() override;

    bool Create(std::unique_ptr<CDevice>) override;

    // ---- Shapes: filled with the current brush, stroked with the current pen

    void Curve(const T2DCurve&); // ends that meet are joined only if AddClose has closed it
    void PolyCurve(const T2DPolyCurve&);
    void Polygon(const T2DArrayPoint&);
    void PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);
    void PolyPolygon(const T2DPolyPolygon& shape) { PolyPolygon(shape.points, shape.counts); }
    void PolyLine(const T2DArrayPoint&);
    void PolyLine(const T2DCurve&); // open, also where the curve is closed
    void PolyPolyline(const T2DArrayPoint&, const CArray<int>& counts);
    void PolyPolyline(const T2DPolyPolygon& lines) { PolyPolyline(lines.points, lines.counts); }
    void DrawOutline(const T2DPolyPolyCurve&);
    void DrawOutline(const T2DOutline&);
    void Rectangle(const CRect&);
    void Ellipse(const CRect&, TCAngle start = 0,
                 TCAngle sweep = 36000); // a pie slice from the top, clockwise

    void MoveTo(CPoint point) { currentPoint = point; }
    void MoveTo(int x, int y) { MoveTo(CPoint(x, y)); }
    void LineTo(CPoint from, CPoint to);
    void LineTo(int x1, int y1, int x2, int y2) { LineTo(CPoint(x1, y1), CPoint(x2, y2)); }
    void LineTo(CPoint to) { LineTo(currentPoint, to); }
    void LineTo(int x, int y) { LineTo(CPoint(x, y)); }

    // Steps of an object, for line styles: filled with what the device has been given, and not counted
    virtual void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& /*counts*/) {}
    virtual void ProcessPolygon(const T2DArrayPoint&);
    virtual void ProcessPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);

    virtual double GetDeviceCurveFlatness() const { return 25; } // logical units
    virtual double GetExpandCurveFlatness() const { return GetDeviceCurveFlatness(); }
    virtual void   ExpandCurve(const T2DCurve&, T2DArrayPoint* out, double strokeWidth = 0,
                               const CRect* clip = nullptr) const;
    virtual void   ExpandCurves(const T2DPolyCurve&, T2DPolyPolygon* out, double strokeWidth = 0,
                                const CRect* clip = nullptr) const;

    // ---- Text, in the current font, filled and stroked as shapes are: without a pen unless the letters are
    // to have outlines. Alignments are sums of TextAlign; ansi: through the font's code page.

    void TextOutW(CPoint, const CString&, unsigned align = 0, bool ansi = false);
    // Letters without an advance take their own width. The box is what the host knows the text to cover; it
    // does not clip. With a box, Baseline and Left turn the other alignments off: the text starts at the
    // point.
    void TextOutW(CPoint, const CString&, const CDWordArray& advances, const CRect* box, unsigned align,
                  bool ansi);
    void TextOutW(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray& advances,
                  const CRect* box, unsigned align, bool ansi);
    // At the left top of the rectangle, as if that were the point: Centre, Right, Middle and Bottom lead out
    // of it. To centre one line in it, give its CenterPoint() instead.
    void TextOutW(const CRect&, const CString&, unsigned align, bool ansi = false);

    virtual CRect TextOutBBox(CPoint, const CString&, const CDWordArray& advances, unsigned align,
                              bool ansi) const;
    // Wrapped lines are aligned as one block here, while TextOutW aligns the first and goes on below it. To
    // fill the box, draw them from its top, with TextAlign::Top.
    virtual CRect TextOutBBox(CPoint, int wrapWidth, const CString&, unsigned align, bool ansi) const;
    virtual CRect TextOutBBox(CPoint, const CString&, unsigned align = 0, bool ansi = false) const;

    // With a font pushed. Own metafiles answer 0: there ask TextOutBBox, or the font's own GetTextExtent.
    virtual CSize GetTextExtent(const CString&) const;
    virtual bool  GetTextMetricsW(TEXTMETRICW&) const;

    virtual bool NeedVectorText(const CString&, const CWordArray* glyphs) const; // outlines, not device text

    // ---- Pictures. The name is shown when only a box can be.

    void DrawBitmap(const CBitmap*, const CRect&, const CString& name = {});
    void DrawBitmap(const CBitmap&, const CRect&, const T2DArrayPoint& path, const CArray<int>* counts);
    void DrawBitmap(const CBitmap*, COutlineGenerator*); // a brush stroke's pixels

    // The mask's bytes are opacities. It is stretched and turned with the picture, unless it has the size in
    // pixels that the rectangle takes on the bitmap that is drawn on: then it lies there as it is.
    void DrawBitmapWithMask(const CBitmap*, const CRect&, const Kernel::CPtr<CMemoryBitmap>& mask,
                            const CString& name = {});
    void DrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&);
    void DrawBitmapResource(const IPictureResource*, const CRect&);
    void DrawBitmapResourceWithMask(const IPictureResource*, const CRect&,
                                    const Kernel::CPtr<CMemoryBitmap>& mask);
    void DrawTiledFrameResource(const IPictureResource*, const CRect&, const CFrameParams&);
    void DrawPictureBox(const CRect&, const CString& name, bool cross);

    // `sides`: the left, right, top and bottom band, as shares of the tube's whole picture. `size`: the
    // thinnest band, in logical units. The texturer may be null.
    void DrawTiledBorder(const IPictureTube&, const CRect&, const float* sides, unsigned size,
                         Texture::CTextureBase*, RC_BorderFlags);

    // Without a bitmap, one of the size of the transformed rectangle is made. The border is not moved to it.
    static void DrawTiledBorderToBitmap(const IPictureTube&, const CRect&, const float* sides, unsigned size,
                                        Texture::CTextureBase*, RC_BorderFlags, const T2DLtGeneral&,
                                        Kernel::CPtr<CBitmap>&);

    // Options: the least width of lines, which those of width 0 have. 0: a pixel on bitmaps and in movies, a
    // 300th of an inch in PDF and print, and in an own metafile a pixel of its resolution. A picture is first
    // converted to the kind that the picture mode asks for (Records: the older kind, if that can hold all of
    // it; Whole: the enhanced one); a handle is played as it is.
    void PlayMetaFile(const MetafileHandle&, const CRect&, const CString& name = {}, int options = 0);
    void PlayMetaFile(const CGDIMetafile*, const CRect&, const CString& name = {}, int options = 0);

    // The step of those that plays: it neither clips nor counts as one object. The second goes straight onto
    // a device context. Kinds that have no use for metafiles do nothing.
    virtual void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString&, int) {}
    virtual void DevicePlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString&, int) {}

    // Of played metafiles, in device units: the least width of lines, and the pixel that the dashes of thin
    // pens are measured in. On paper that is one of 96 to the inch, or fine dots would run together.
    virtual double GetThinnestLine() const { return 1; }
    virtual double GetDashUnit() const { return 1; }

    // For printers
    virtual void OutputFileDirect(const CString& file, bool, int32_t, int32_t, const CRect&, const CRect&);
    virtual void OutputDataDirect(const char* data, int32_t length, const CRect&, const CRect&);

    // ---- Marks in the surface pen and brush, which keep their size in pixels and are never counted

    virtual bool   SurfaceRectangle(const CRect&);
    virtual bool   SurfaceLine(int x1, int y1, int x2, int y2);
    bool           SurfaceLine(CPoint from, CPoint to) { return SurfaceLine(from.x, from.y, to.x, to.y); }
    virtual bool   SurfacePolyPolyline(const T2DPolyPolygon&);
    virtual bool   SurfacePolyCurve(const T2DPolyCurve&);
    virtual bool   SurfaceSetPixel(int x, int y, COLORREF);
    virtual double OneLogicalPixel() const; // a little less than a pixel, in logical units

    // ---- Attributes, as the flags leave them

    const CGDIPen*   CurrentPen() const override;
    const CGDIBrush* CurrentBrush() const override;
    const CGDIPen*   CurrentEdge() const override;

    // For recorded streams: the brush is kept alive until its pop, and no other brush is ever popped.
    void PushRecordedBrush(const CGDIBrush* counted);
    void PopRecordedBrush();

    virtual bool IsValidPen() const;
    virtual bool IsValidBrush() const;
    virtual bool IsValidEdge() const;
    virtual bool IsDrawFirstPen() const;
    virtual bool IsFlattenedInOne() const { return false; } // a shape's line with its fill
    virtual bool ClipsLines() const { return true; }        // to an area of any number of points, quickly

    std::unique_ptr<CColour> MapColour(COLORREF) const; // through the current colour mapper
    virtual COLORREF         ApplyShadeAndReColour(COLORREF) const;

    // ---- What kind it is

    virtual RC_ColourOrder GetColourOrder() const { return colourOrder; }
    virtual bool           IsCMYK() const { return colourOrder == RC_ColourOrder::Cmyk; }
    virtual bool           IsVector() const { return false; }
    virtual bool           IsRecording() const { return false; } // calls, for another context to draw
    virtual bool           IsWireFrame() const { return false; }
    virtual T2DLtGeneral   GetRasterTransform() const = 0; // from logical units to the pixels of pictures

    // ---- Modes. Setters that answer, answer the previous value.

    virtual void SetModesFrom(const CRenderContext&);

    virtual RC_DrawMode SetDrawMode(RC_DrawMode mode) { return std::exchange(drawMode, mode); }
    virtual RC_DrawMode GetDrawMode() const { return drawMode; }
    bool                ShouldUseMicroPreview() const { return drawMode == RC_DrawMode::MicroPreview; }
    bool                IsDrawModePreview() const;

    virtual DWORD SetRCFlags(DWORD);
    virtual DWORD GetRCFlags() const { return flags; }
    virtual bool  SetRCFlag(DWORD bits, bool on);
    virtual bool  GetRCFlag(DWORD bits) const { return flags & bits; }

    virtual RC_PicMode         SetPicMode(RC_PicMode);
    RC_PicMode                 GetPicMode() const { return picMode; }
    bool                       ShowsPictureBoxes() const;
    bool                       WantsMetafilesWhole() const; // and nothing is in force that they would escape
    virtual TagDrawQuality     SetDrawQuality(TagDrawQuality);
    virtual TagDrawQuality     GetDrawQuality() const { return drawQuality; }
    virtual TextQuality::Type  SetTextQuality(TextQuality::Type);
    virtual TextQuality::Type  GetTextQuality() const { return textQuality; }
    virtual void               SetIsForCurrentScreen(bool);
    virtual RC_BitmapSmoothing SetBitmapSmoothing(RC_BitmapSmoothing);
    virtual RC_BitmapSmoothing GetBitmapSmoothing() const { return bitmapSmoothing; }
    virtual bool               SetDeviceSmoothDraw(bool);
    virtual bool               GetDeviceSmoothDraw() const;
    virtual int                SetPolyFillMode(int); // ALTERNATE or WINDING
    virtual int                GetPolyFillMode() const { return polyFillMode; }
    virtual double SetIntensityGamma(double); // 0: no anti-aliasing, except of brushes and pressure lines

    virtual bool SetFillUnclosedCurves(bool fill) { return std::exchange(fillUnclosedCurves, fill); }
    bool         IsFillUnclosedCurves() const { return fillUnclosedCurves; }
    virtual bool SetAllowFastBitmapBlend(bool allow) { return std::exchange(allowFastBitmapBlend, allow); }
    virtual bool GetAllowFastBitmapBlend() const { return allowFastBitmapBlend; }
    virtual bool CanPerformFastBitmapBlend(const CBitmap*) const { return false; }
    void         SetAllowSubsampled(bool allow) { allowSubsampled = allow; } // false: the page is to last
    virtual bool AllowSubsampled() const { return allowSubsampled; }
    void         SetAllowThreadedLoad(bool allow) { allowThreadedLoad = allow; }
    virtual bool AllowThreadedLoad() const { return allowThreadedLoad; }

    virtual int  SetMinResolution(int dpi) { return std::exchange(minResolution, dpi); }
    virtual int  GetMinResolution() const { return minResolution; }
    virtual void SetRasterDpi(int dpi) { rasterDpi = std::max(dpi, 1); }
    virtual void UnsetRasterDpi() { rasterDpi = -1; }
    virtual bool HasRasterDpi() const { return rasterDpi > 0; }
    virtual int  GetRasterDpi() const { return rasterDpi; }

    virtual TCFontMap* SetFontMap(TCFontMap* map) { return std::exchange(fontMap, map); }
    virtual TCFontMap* GetFontMap() const { return fontMap; }
    CObject*           GetAppContext() const override { return appContext; }
    void               SetAppContext(CObject* context) override { appContext = context; }

    // Kept here for the brush strokes
    Texture::CTextureBase* GetTextureBase() const { return textureBase.get(); }
    void SetTextureBase(std::unique_ptr<Texture::CTextureBase> texture) { textureBase = std::move(texture); }

    // ---- What erasing reveals; rectangles in device pixels

    virtual void PushBlendBackground(const CRect&) {}
    virtual void PopBlendBackground(bool /*keep*/) {}
    virtual void SetBlendBackground(const CRect&) {}
    virtual void UpdateBlendBackground() {}
    virtual void BlendBlendBackground() {}
    virtual void ResetBlendBackground() {}

    // ---- Clips

    void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters* = nullptr) override;
    virtual const T2DPolyPolygon* GetClipArea() const; // after the world transform; null or empty: none

    virtual bool  RectVisible(const CRect&) const;
    virtual void  SetLogicalClipRect(const CRect& rect) { logicalClipRect = rect; } // for RectVisible only
    virtual CRect GetLogicalClipRect() const { return logicalClipRect; }
    virtual CRect GetInvalidRegion() const;
    virtual bool  InvalidRegionsExist() const { return !GetInvalidStack().empty(); }

    virtual bool SetClipRegion(const T2DOutline&); // of the device context
    virtual bool SetClipRegion(const T2DPolyPolygon&) { return true; }

    // ---- Warps

    virtual bool IsMeshApplied() const { return GetTopMesh() != nullptr; }
    virtual void ApplyMeshStack(T2DArrayPoint*, CArray<int>* counts) const;
    bool         SetForceWarpFill(bool force) { return std::exchange(forceWarpFill, force); }
    bool         GetForceWarpFill() const { return forceWarpFill; }

    // ---- Pages and layers

    // Starts counting anew and forgets the error, with the abort that it made; the host's own stays in force.
    // When the renderer throws, what it has pushed is popped, but not on recorders: take a new one.
    virtual void Render(CRenderer*);
    virtual void Reset(); // forgets that too
    virtual void SetPageName(const CString&);
    virtual int  DefineLayer(const CString& name, bool, bool);
    virtual bool BeginLayer(const CString& name, bool, bool);
    virtual bool EndLayer();

    // ---- Errors, aborting and counting. Any thread may abort: that is no error, and outlives Create.

    // The first one is kept, and aborts the page. The next Create or Render forgets it: ask after each page.
    virtual void  OnError(RcError::Type);
    bool          HadError() const { return error != RcError::None; }
    RcError::Type GetError() const { return error; }

    virtual bool            AbortDraw() const { return abortDraw.load(std::memory_order_relaxed); }
    virtual void            Abort() const { SetAbortDraw(true); } // until SetAbortDraw(false) or Reset
    virtual void            SetAbortDraw(bool) const;
    const std::atomic<int>* GetAbortDraw() const { return &abortDraw; }

    // Counts an object, unless it is part of one or counting is suspended. False: it is not to be drawn.
    virtual bool  DrawObject() const;
    virtual DWORD GetObjectCount() const { return objectCount; }
    virtual void  SetTruncateDrawCount(DWORD objects) { truncateDrawCount = objects; } // the next one aborts
    void          IncrementTruncateDrawCount() { ++truncateDrawCount; }
    void          DecrementTruncateDrawCount() { --truncateDrawCount; }
    void          SuspendDrawCount(bool suspend) const { drawCountSuspended = suspend; }

    void           SetObjectCounts(CObjectCounts* counts) { objectCounts = counts; }
    CObjectCounts* GetObjectCounts() const { return objectCounts; }
    void           ClearObjectCounts();

    // ---- For hosts that share it between threads

    void            LockRenderContext() const { lock.lock(); }
    void            UnlockRenderContext() const { lock.unlock(); }
    CRenderContext* GetLockedRC();

protected:
    // Counts have been checked against their points. Curves are flattened unless a kind knows better.
    virtual void DoCurve(const T2DCurve&);
    virtual void DoPolyCurve(const T2DPolyCurve&);
    virtual void DoPolygon(const T2DArrayPoint&)                                = 0;
    virtual void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) = 0;
    virtual void DoPolyLine(const T2DArrayPoint&)                               = 0;
    virtual void DoPolyPolyline(const T2DArrayPoint&, const CArray<int>& counts);

    virtual void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) = 0;
    virtual void DoDrawBitmapResource(const IPictureResource&, const CBitmap&, const CRect&); // as the above
    virtual void DoDrawBitmapInPath(const CBitmap&, const CRect&, const T2DArrayPoint&, const CArray<int>*) {}
    virtual void DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator*);
    virtual void DoDrawBitmapWithMask(const CBitmap*, const CRect&, const Kernel::CPtr<CMemoryBitmap>& mask,
                                      const CString& name);

    // Through DoDrawBitmap
    virtual void DoDrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&);
    virtual void DoDrawTiledBorder(const IPictureTube&, const CRect&, const float* sides, unsigned size,
                                   Texture::CTextureBase*, RC_BorderFlags);

    // For playing a handle: the registered player, or a picture box
    void PlayWithRegisteredPlayer(const MetafileHandle&, const CRect&, const CString& name, int options,
                                  CDC* direct);

    // For kinds that record for other outputs: thin lines are a pixel wide at that resolution, or a unit on
    // what may be a page in pixels.
    void PlayToRecord(const MetafileHandle&, const CRect&, const CString& name, int leastLineWidth, int dpi);

    // The point is the start of the baseline, the rectangle what the text is known to cover.
    virtual void ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                                const CRect&, bool ansi) = 0;
    virtual void ProcessVectorTextOut(CPoint, const CString&, const CWordArray* glyphs,
                                      const CDWordArray* advances, const CRect&, bool ansi);

    // For kinds that set glyphs themselves: outlines come with their bars.
    virtual void DrawTextUnderlineAndStrikeout(CPoint, const CString&, const CDWordArray* advances,
                                               bool ansi);

    // Are a shape's units so coarse that what lies between them shows? Kinds that only record must guess.
    virtual bool IsCoarse(const CRect& box) const { return NeedsFineUnits(box); }

    // Draws text with all attributes enlarged, if the em has too few units for its outlines and advances
    void InFineUnits(const TextRun&, const std::function<void(const TextRun&)>& draw);

    // All text comes here, and goes on to one of the first two.
    virtual void PreProcessTextOut(CPoint, const CString&, const CWordArray* glyphs,
                                   const CDWordArray* advances, const CRect&, bool ansi);

    // The start of the baseline, for a nominal box that is aligned to the point
    CPoint GetOffsetForAlignment(CPoint, const CRect& box, unsigned align) const;

    // True for a kind that only ever flattens curves. Text then reaches it through DoPolyPolygon, as
    // polygons that were flattened once for each glyph, and ProcessVectorTextOut may be given no rectangle.
    virtual bool WantsFlatText() const { return false; }

    // In a quicker way than as an outline, where there is one. False: nothing was drawn.
    virtual bool FillSmallText(const TextRun&) { return false; }

    bool IsTextPlain() const; // in one colour, without line, edge, texture, mesh or soft clip

    // For outputs that keep no marks, or none of a fit size: the units of device space to the inch. The box
    // of a missing picture is then drawn as shapes and text of the page.
    virtual double GetDpiOfPictureBoxes() const { return 0; }

    // For outputs that keep shapes: what GetVisiblePixels answers, by the units of device space to the inch,
    // and ten logical units, or less where those could be seen. Of finer ones it is more: no document needs
    // closer curves than 7200 to the inch.
    static double GetPixelsOfDocuments(double dpi);
    double        GetVisibleFlatness(double dpi) const;

    // The current pen's line, as calls of LineStylePolyPolygon and of what chains and brush strokes draw
    // with. Under a mesh that does not warp lines the path is bent, and the line keeps its width.
    void GenerateStroke(const T2DArrayPoint&, const CArray<int>& counts, bool closed);

    // A logical box outside which nothing can show, so that what lies there is turned away before it is
    // flattened, stroked or shaped. Nothing: there is no such box.
    virtual std::optional<CRect> GetAreaInSight() const { return std::nullopt; }

    // In finer units, where its own can be seen among those pixels, else with that flatness
    void PushFlatClipArea(const T2DPolyCurve&, const T2DLtGeneral& toPixels, double flatness,
                          const ClipParameters*);

    T2DPolyPolygon ProcessClipArea(const T2DArrayPoint*, const CArray<int>* counts) override;

    void BendPath(T2DArrayPoint*, CArray<int>* counts, double accuracy) const; // 0: alike on every output

    // Null: no mesh warps pictures, or nothing is left.
    virtual Kernel::CPtr<CBitmap> ApplyMeshStack(const CBitmap*, const CRect& source, const CRect& target);
    virtual double                GetWarpAccuracy() const; // logical units
    virtual CRect GetMeshStackTransformedArea(const CRect&, bool warped, CPoint* offset = nullptr) const;
    bool          BitmapDrawRequiresWarping() const;
    bool          DoAllWarpsBendFills() const; // with no warp too

    // As it is to be drawn; the host is warned of one that cannot be had, or only reduced.
    Kernel::CPtr<const CBitmap> GetPicture(const IPictureResource*) const;

    void EllipseInUnits(const CRect&, TCAngle start, TCAngle sweep);

    // What is bent is so in fine units.
    template <class Shape, class Drawing>
    void DrawShapeAsObject(const Shape&, Drawing);

    // The way in for an object of the host
    template <class Drawing>
    void DrawAsObject(Drawing drawing) {
        if (!DrawObject())
            return;
        const Uncounted parts(*this);
        try {
            drawing();
        } catch (const std::bad_alloc&) {
            OnError(RcError::DrawingFailed);
        } catch (const std::length_error&) {
            OnError(RcError::DrawingFailed);
        }
    }

    // While one lives, nothing is counted.
    class Uncounted {
    public:
        explicit Uncounted(const CRenderContext& context) : depth(context.uncountedDepth) { ++depth; }
        ~Uncounted() { --depth; }
        Uncounted(const Uncounted&) = delete;

    private:
        int& depth;
    };

    // While one lives, the parts of an object count as objects.
    class Counted {
    public:
        explicit Counted(const CRenderContext& context)
            : depth(context.uncountedDepth), previous(std::exchange(depth, 0)) {}
        ~Counted() { depth = previous; }
        Counted(const Counted&) = delete;

    private:
        int& depth;
        int  previous;
    };

    // Has the host draw. What it has pushed when an exception ends that is popped, except on a recorder.
    void RunRenderer(CRenderer&);

    // For kinds that have a page drawn several times
    void  RestartObjectCount() { objectCount = 0; }
    void  KeepError(RcError::Type earlier); // of a pass before the last one
    DWORD GetTruncateDrawCount() const { return truncateDrawCount; }

    RC_ColourOrder colourOrder;

private:
    static constexpr DWORD noTruncation = 0x7FFFFFFF;
    static constexpr int   byHost = 1, byError = 2; // bits of what aborts

    void ForgetError();
    void StartPage();

    template <class Stroke, class FillClosed>
    void DrawOpenShape(Stroke, FillClosed);
    void DrawPolygons(const T2DPolyPolygon&, bool closed);

    void ProcessWarpedPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);
    void DrawWarpedBitmap(const CBitmap&, const CRect&, const T2DPolyPolygon& shape,
                          const CFill* transparency);

    class FillWarp;
    void DrawWarpedFill(const FillWarp&, const CRect& box, const T2DPolyPolygon& warped);

    struct PictureWarp;
    std::vector<PictureWarp> PlanPictureWarps(CRect source, CRect target) const;
    Kernel::CPtr<CBitmap>    WarpPicture(const CBitmap&, CRect, const std::vector<PictureWarp>&) const;

    template <class Visitor>
    void ForEachWarpMesh(Visitor) const;

    void GenerateLine(const T2DArrayPoint&, const CArray<int>& counts, bool closed);

    bool IsTextOutOfSight(CPoint, size_t length, const CDWordArray* advances) const;
    bool NeedsNominalBox(const CString&, const CWordArray* glyphs, unsigned align) const;
    void DrawTextShape(const TextRun&);

    template <class Drawing>
    void DrawWithinPicture(const CBitmap*, const CRect&, Drawing);
    template <class Drawing>
    void DrawResource(const IPictureResource*, const CRect&, Drawing);

    template <class Drawing>
    bool   DrawMarkWithPen(Drawing);
    CPoint SnapToPixel(CPoint, int shift) const;

    RC_DrawMode        drawMode             = RC_DrawMode::Normal;
    DWORD              flags                = 0;
    RC_PicMode         picMode              = RC_PicMode::Records;
    RC_BitmapSmoothing bitmapSmoothing      = RC_BitmapSmoothing::None;
    bool               smoothDraw           = false;
    double             intensityGamma       = 1;
    TagDrawQuality     drawQuality          = TagDrawQuality::Best;
    TextQuality::Type  textQuality          = TextQuality::Antialiased;
    int                polyFillMode         = ALTERNATE;
    int                rasterDpi            = -1;
    int                minResolution        = 0;
    bool               fillUnclosedCurves   = false;
    bool               allowFastBitmapBlend = false;
    bool               allowSubsampled      = true;
    bool               allowThreadedLoad    = true;
    bool               forceWarpFill        = false;
    TCFontMap*         fontMap              = nullptr;
    CObject*           appContext           = nullptr;

    CRect  logicalClipRect;
    CPoint currentPoint;

    RcError::Type            error              = RcError::None;
    mutable std::atomic<int> abortDraw          = 0;
    DWORD                    truncateDrawCount  = noTruncation;
    mutable DWORD            objectCount        = 0;
    mutable bool             drawCountSuspended = false;
    mutable int              uncountedDepth     = 0;
    CObjectCounts*           objectCounts       = nullptr;

    std::vector<Kernel::CPtr<const Kernel::CRefCount>> recordedBrushes;

    std::unique_ptr<Texture::CTextureBase> textureBase;
    std::unique_ptr<CDrawingLineVisitor>   spareVisitor; // with the buffers of the last line
};

} // namespace TovixGDI
