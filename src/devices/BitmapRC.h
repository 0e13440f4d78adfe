#pragma once

#include "src/bitmaps/Bitmap.h"
#include "src/colour/InkPictureLog.h"
#include "src/colour/PageProfile.h"
#include "src/pixelops/FilterType.h"
#include "src/render/RenderContext.h"

#include <span>

namespace TovixGDI {

class CBitmapDevice;
class CBitmapDeviceBlenderThread;
class CCMYKBitmap;
class CDeviceThread;
class CFillBitmap;
class CLtBitmap;

// The render context that draws into a bitmap, in RGB or in inks:
//
//     CBitmapRC context(RC_ColourOrder::Bgr);
//     context.Create(CSize(2480, 3508), CBitmapRC::Depth32, pageInLogicalUnits);
//     context.Clear(0xFFFFFF);
//     const CBrushSession brush(&context, RGB(200, 0, 0));
//     context.Ellipse(box);
//
// Its paper is opaque. A page without paper is a CAlphaBitmapRC:
//
//     CAlphaBitmapRC sticker(CSize(2480, 3508), pageInLogicalUnits, RC_ColourOrder::Bgr);
//     const CBrushSession ink(&sticker, RGB(200, 0, 0));
//     sticker.Ellipse(box);
//     sticker.SetBitmapAlpha(); // or the picture is opaque
//     const auto picture = sticker.GetBitmap();
//
// Large shapes always use several processors. With more than one thread, and while a
// CBitmapDeviceBlenderThreadSession is open, small ones do too; the pixels are the same either way.
class CBitmapRC : public CRenderContext {
public:
    // Blending is done in 32 bits; other depths are converted there and back for every shape. Depth16 keeps
    // 5, 6 and 5 bits of a colour and reads the others as 0: its white is 248, 252, 248, in saved files too.
    // A page of Depth4 or Depth8 draws in greys until it gets a palette with colours: call
    // SetNeedsDevice(false) before Create, and GetLtBitmap()->SetPalette after it.
    enum BIT_DEPTH : int {
        Depth1  = 1,
        Depth4  = 4,
        Depth8  = 8,
        Depth16 = 16,
        Depth24 = 24,
        Depth32 = 32,
        Depth40 = 40
    };

    explicit CBitmapRC(RC_ColourOrder = RC_ColourOrder::Bgr, int threads = 1);
    ~CBitmapRC() override;

    // ---- The bitmap. Whatever hands it out finishes queued drawing first.

    // An empty size changes nothing; a bitmap that cannot be made is an error.
    virtual bool Create(CSize, BIT_DEPTH);
    // The logical rectangle fills the size; the border is added around it. In units of 72000 to the inch it
    // also gives the bitmap its resolution, unless SetRasterDpi does.
    bool         Create(CSize, BIT_DEPTH, const CRect& logical, const CRenderContext* modes = nullptr,
                        int border = 0);
    virtual void AttachBitmap(CBitmap*); // from MakePtr or new, never a local; no device context is attached
    void         Destroy() override;
    void         Render(CRenderer*) override; // without a bitmap, that is an error again

    // The bitmap itself, unless a conversion, a part or a copy is asked for. It knows the profile that
    // its colours have passed; of sRGB there is none.
    Kernel::CPtr<CBitmap> GetBitmap(const CGDIColourTransform* = nullptr, const CRect* part = nullptr,
                                    bool copy = false) const;
    CLtBitmap*            GetLtBitmap() const;
    CCMYKBitmap*          GetCMYKBitmap() const;

    // The device draws on into a detached bitmap.
    Kernel::CPtr<CBitmap>     DetachBitmap(const CGDIColourTransform* = nullptr);
    Kernel::CPtr<CLtBitmap>   DetachLtBitmap(); // which the render context keeps as well
    Kernel::CPtr<CCMYKBitmap> DetachCMYKBitmap();

    // Red or cyan lowest; for RGB, alpha highest, which counts only in an attached transparent picture. The
    // whole bitmap is cleared, whatever is clipped: for a part, draw a Rectangle in the colour of the paper.
    virtual void   Clear(DWORD colour);
    virtual CPoint GetOffset() const { return {}; }
    bool           SetColourOrder(RC_ColourOrder); // another order gives a blank bitmap
    void           SaveBitmap(const CString& path) const;

    // ---- Its device context

    void SetNeedsDevice(bool needs) { needsDevice = needs; } // from the next Create or Destroy on
    CDC* GetBitmapDC() override;
    CDC* AttachBitmapDC(); // answers the one attached before
    void DeleteBitmapDC(CDC* previous);

    // ---- Resolution

    T2DLtGeneral GetRasterTransform() const override { return GetCurrentTransform(); }
    void         SetRasterDpi(int) override;

    // Any but Nearest averages what is reduced: pictures, and those in fills and transparencies. Answers the
    // previous one.
    FilterType SetResampleFilter(FilterType);

    // Of what is enlarged or turned, masks and transparencies too, but not of greys, pictures with a palette
    // or tiles
    RC_BitmapSmoothing SetBitmapSmoothing(RC_BitmapSmoothing) override;

    // For a part of a page: thin lines of played metafiles are as on the output, and not a pixel wide. So are
    // coarse pictures: they keep their pixels, unless it is to smooth them.
    void   SetPartOf(const CRenderContext& output, const T2DLtGeneral& toPixels);
    void   CloseInkPictureLog() { inkPictures.Close(); } // the output has its own
    double GetThinnestLine() const override { return thinnestLine; }
    double GetDashUnit() const override { return dashUnit; }

    double GetDeviceCurveFlatness() const override;
    double GetExpandCurveFlatness() const override; // 0 for brushes: bends show at their outer edge

    // ---- Threads

    // Null with one thread
    CBitmapDeviceBlenderThread* GetDeviceBlenderThread() { return blenderThread.get(); }

    // A free one, with a copy of the device as it is now. Its next job is blended at this place in the order
    // of drawing, and must be set before anything else is drawn. Null, also while rendering is synchronous:
    // draw on the device itself.
    CDeviceThread* GetDeviceThread();

    int ForceSynchronousRender() override;
    int ReleaseSynchronousRender() override;

    // ---- Drawing state

    void PushClipArea(const T2DArrayPoint*, const CArray<int>* counts = nullptr,
                      const ClipParameters* = nullptr) override;
    void PopClipArea() override;

    // A separation shows its plate: in RGB as greys, black for full ink; in inks on all four.
    void             PushDrawMode(const CDrawMode*) override;
    const CDrawMode* PopDrawMode() override;

    // RGB only, and one at a time. To a push, an empty rectangle means everything.
    void PushBlendBackground(const CRect&) override;
    void SetBlendBackground(const CRect&) override;
    void UpdateBlendBackground() override;
    void PopBlendBackground(bool keep) override; // keep: its memory, for the next push
    void ResetBlendBackground() override;

    void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    bool CanPerformFastBitmapBlend(const CBitmap*) const override;
    void ProcessBitmap(const CBitmap*, const CRect&, Texture::SourceSampler);
    void ProcessBitmap(const CBitmap*, COutlineGenerator*);

    void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                int options) override;
    void DevicePlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                      int options) override;

protected:
    virtual std::unique_ptr<CBitmapDevice> NewBitmapDevice() const;

    double GetVisiblePixels() const override { return 1; }

    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoPolyPolyline(const T2DArrayPoint&, const CArray<int>& counts) override;

    void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) override;
    void DoDrawBitmapInPath(const CBitmap&, const CRect&, const T2DArrayPoint&, const CArray<int>*) override;
    void DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator*) override;
    void DoDrawBitmapWithMask(const CBitmap*, const CRect&, const Kernel::CPtr<CMemoryBitmap>& mask,
                              const CString& name) override;
    void DoDrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&) override;

    void ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect&, bool ansi) override;
    bool WantsFlatText() const override { return true; }
    bool FillSmallText(const TextRun&) override;

    std::optional<CRect> GetAreaInSight() const override;
    double               GetWarpAccuracy() const override;

    bool StartLineEndExists() const; // of the current pen
    bool FinishLineEndExists() const;

    CBitmapDevice* GetBitmapDevice();
    void           FinishQueuedDrawing() const;

    const CBitmap* GetBlendBackground() const {
        return backgroundRect.IsRectEmpty() ? nullptr : background.get();
    }
    const CRect& GetBlendBackgroundRect() const { return backgroundRect; }

private:
    void                BindDevice(const CRect& clip);
    void                NoteProfile() const;
    bool                HasOwnDC() const;
    std::array<CDC*, 2> GetClippedDCs();
    void                TakeBlendBackground(const CRect&);

    // The points are in units, or in those of a fine line.
    void DrawShape(const T2DArrayPoint&, const CArray<int>& counts, bool closed, bool filled,
                   int pointsPerUnit = 1);
    void Fill(const T2DArrayPoint&, const CArray<int>& counts, int pointsPerUnit);
    void Stroke(const T2DArrayPoint&, const CArray<int>& counts, bool closed, int pointsPerUnit);
    bool DrawFineCurves(std::span<const T2DCurve>, bool closed); // false: they need no finer units

    void                  StrokeInUnits(const T2DArrayPoint&, const CArray<int>& counts, bool closed);
    bool                  IsOutOfSight(const CRect& boxOfPath) const;
    std::optional<CRect>  GetCurveClip() const;
    std::optional<double> GetPenReach() const;

    Texture::SourceSampler GetSampler() const;
    void                   DrawBitmapFast(const CBitmap&, const CRect&);
    void                   DrawBitmapAsFill(const CBitmap&, const CRect&);
    void                   SetUpPictureFill(CFillBitmap&, const CBitmap&, const CRect&) const;
    template <class Drawing>
    void DrawWithPictureFill(const CFillBitmap&, const CRect&, const CRect& shown, Drawing);

    Kernel::CPtr<CBitmap> bitmap;
    mutable PageProfile   profile;
    InkPictureLog         inkPictures;
    bool                  needsDevice  = true;
    double                thinnestLine = 1, dashUnit = 1;
    FilterType            filter      = FilterType::Nearest;
    bool                  keepsPixels = false; // of coarse pictures, however smooth the device draws

    // The last answer to GetAreaInSight, which every shape asks for
    struct Sight {
        T2DLtGeneral         toDevice;
        CRect                pixels;
        std::optional<CRect> area;
    };
    mutable Sight lastSight;

    Kernel::CPtr<CBitmap> background;
    CRect                 backgroundRect;

    // For each clip area, what SaveDC answered on the bitmap's and the alpha plane's device contexts; or 0
    std::vector<std::array<int, 2>> savedClips;

    std::vector<std::unique_ptr<CDeviceThread>> deviceThreads; // as many as were needed at once
    std::unique_ptr<CBitmapDeviceBlenderThread> blenderThread;
    int                                         synchronousRenders = 0;
};

} // namespace TovixGDI
