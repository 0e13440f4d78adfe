#pragma once

#include "src/colour/InkPictureLog.h"
#include "src/print/PrinterDevice.h"
#include "src/render/StateCopy.h"

namespace TovixGDI {

class CBitmapRC;
class CPrinterRCMode;
struct AreaCut;
struct FlatArea;
struct PrintedCall;
struct PrintedCurves;
struct PrintedPage;

// Prints on a device context, in flat colours, pens, text and bitmaps; what is transparent is flattened.
//
//     const auto dc = printer.CreatePrinterDC();
//     CPrinterRC context;
//     context.Create(CRect(0, 0, dc->GetDeviceCaps(HORZRES), dc->GetDeviceCaps(VERTRES)));
//     context.AttachDeviceDC(dc.get());
//     context.SetViewTransform(fromThePageToDevicePixels);
//     dc->StartDocW(&document);
//     context.StartPage(), context.Render(&page), context.EndPage(); // for each page, or each plate
//     const bool printed = context.EndDoc() > 0;
//
// Render has the page drawn several times: to measure it, to print it, and, from inside a drawing call, into
// a bitmap render context for the areas that are flattened. That context answers as this one would, but for
// its transforms and the flag PostScript. So a renderer must draw on the context that it is given, make the
// same calls each time, leave the view transform alone, and should stop once AbortDraw answers true.
//
// A page may be rendered in several goes, marks after the content, say. But what is translucent must come in
// the same one as that which it lies on: of an earlier one it shows nothing, and a warning tells so.
class CPrinterRC : public CRenderContext {
public:
    enum ModeOption : int {
        ModeUnset,
        ModeBase,         // drawing calls do nothing
        ModeBbox,         // they are listed
        ModeDraw,         // they print
        ModeTrans,        // they go into a bitmap
        ModeAlphaCoverage // they are weighed
    };

    // How a flattened area is sent: whole, or only where something has been drawn
    enum ImageOption : int { ImageWhole, ImageStrips, ImageMask };

    CPrinterRC();
    ~CPrinterRC() override;

    using CRenderContext::Create;
    virtual bool Create(const CRect& devicePixels);
    void         Init() override; // reads the threshold of SetAutoRasterise from the user's settings

    virtual const CPrinterDevice* GetPrinterDevice() const;
    virtual CPrinterDevice*       GetPrinterDevice();
    virtual CPrinterDevice*       GetNonConstPrinterDevice() const;

    // ---- Options

    // The page as one bitmap: always, or when its transparent objects add up to 250 % of what is drawn on.
    // Of lines counts what is sent.
    void SetAllAsBitmap(bool on) { allAsBitmap = on; }
    void SetAutoRasterise(bool on) { autoRasterise = on; }

    // Single: an area is sent in one piece, not in bands of 2 MiB. Polygon: it is clipped to its shape.
    void SetTransparentOptions(int dpi, bool single, bool polygon, ImageOption);
    bool GetPolyClipTransparent() const { return polygonClip; }
    bool GetStripTransparent() const { return imageOption == ImageStrips; }
    bool GetMaskTransparent() const { return imageOption == ImageMask; }

    void SetMetafileFillBands(int most) { fillBands = most; } // of a gradient
    int  GetMetafileFillBands() const { return fillBands; }

    // After Create; see CPrinterDevice.
    void Set24BitDibs(bool);
    void SetUseOPI(bool);
    void SetPostscriptFile(const CString&);
    void SetTrapping(bool on, double width, int spread, int textSpread, int minTextHeight, bool trapText);

    // ---- The job. Below 0: it has failed, and nothing of it is sent. So it has after a page with an error
    // or an abort. With the flag PostScript a page starts with the procedure set; with Separation too, it
    // stands between the header and the footer of the plate that is pushed.

    int  StartDocW() { return 1; } // the host starts the document on the device context
    int  StartPage();
    int  EndPage();
    int  EndDoc();
    bool GetDCInfo(); // false: the printer cannot stretch bitmaps, and the user does not want to go on

    // ---- Pages. An error, an abort and the truncate-draw count last until Reset.

    void  Render(CRenderer*) override;
    bool  IsValidPen() const override;       // and wider than nothing
    CRect GetFrameClipRect() const override; // within the page

    // Starts the object count anew. With ModeTrans, the objects up to that number which meet the area (world
    // transform applied) land in the target; below 0, the one object of the opposite number.
    void       SetRCMode(ModeOption, int index = 0, CBitmapRC* target = nullptr, const TCRect& area = {});
    ModeOption GetModeOption() const { return modeOption; }
    DWORD      GetObjectCount() const override; // -1 without a mode

    // Flattens the page, up to an object, and sends it: the area that the object owns, once; a logical
    // rectangle; or a rectangle with the world transform applied, unless the index is below 0. The outline,
    // in device pixels, is for the polygon clip. A number or index that the page does not have throws.
    // Only during Render: outside it there is no page to draw again, which is an error.
    void DrawTransparentArea(int object, const T2DArrayPoint* outline, const CArray<int>* counts);
    void DrawTransparentArea(const CRect&, int object);
    void DrawTransparentArea(CRect, int areaIndex, int object, const T2DArrayPoint* outline,
                             const CArray<int>* counts);

    // ---- Drawing

    void ExpandPolyPolyLine(const T2DArrayPoint&, const CArray<int>* counts, bool closed); // as polygons
    void LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;

    // PostScript, with the left top of its box (points, bottom above top) at the logical origin, and of the
    // size of the placement. Data counts as EPS under the flag PostScript. What cannot be sent is a warning.
    // Of a whole EPS file (offset 0, length -1) with a binary header, only the PostScript is sent.
    void OutputFileDirect(const CString& file, bool eps, int32_t offset, int32_t length,
                          const CRect& placement, const CRect& box) override;
    void OutputDataDirect(const char* data, int32_t length, const CRect& placement,
                          const CRect& box) override;

    virtual int  GetDeviceDpi() const;
    T2DLtGeneral GetRasterTransform() const override;
    double GetDeviceCurveFlatness() const override { return GetVisibleFlatness(std::max(GetDeviceDpi(), 1)); }
    bool   AllowSubsampled() const override { return false; }
    double GetThinnestLine() const override { return std::max(GetDeviceDpi() / 300., 1.); } // as in PDF
    double GetDashUnit() const override { return std::max(GetDeviceDpi() / 96., 1.); }
    virtual bool NeedAnsiText() const { return false; } // else letters beyond the code page are outlines
    virtual bool CanClipShapes() const { return true; } // to more than rectangles; else they are flattened
    virtual bool CanPlayWhole() const { return true; }  // metafiles; else their records are drawn
    bool         NeedVectorText(const CString&, const CWordArray* glyphs) const override;

    RC_PicMode GetPossible(RC_PicMode wanted) const {
        return wanted == RC_PicMode::Whole && !CanPlayWhole() ? RC_PicMode::Records : wanted;
    }
    RC_PicMode SetPicMode(RC_PicMode wanted) override {
        return CRenderContext::SetPicMode(GetPossible(wanted));
    }

    using CRenderContext::ApplyMeshStack;

protected:
    T2DLtScale GetRasterScale() const; // from device pixels to those of flattened areas

    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoPolyPolyline(const T2DArrayPoint&, const CArray<int>& counts) override;

    void   ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                          const CRect&, bool ansi) override;
    void   Print(const TextRun&);
    bool   WantsFlatText() const override { return true; }
    double GetVisiblePixels() const override { return GetPixelsOfDocuments(GetDeviceDpi()); }
    double GetWarpAccuracy() const override { return GetInverseTransform().ApplyTo(1.0 / 32); }
    double GetDpiOfPictureBoxes() const override { return GetDeviceDpi(); }

    void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) override;
    void DoDrawBitmapInPath(const CBitmap&, const CRect&, const T2DArrayPoint&, const CArray<int>*) override;
    void DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator*) override;
    void DoDrawBitmapWithMask(const CBitmap*, const CRect&, const Kernel::CPtr<CMemoryBitmap>& mask,
                              const CString& name) override;
    void DoDrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&) override;
    void DoDrawTiledBorder(const IPictureTube&, const CRect&, const float* sides, unsigned size,
                           Texture::CTextureBase*, RC_BorderFlags) override;

    void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                int options) override;
    void DevicePlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                      int options) override;

private:
    friend class CPrinterRCMode;

    // From device pixels to square ones: of the same width, and those of flattened areas
    T2DLtScale GetSquareScale() const;

    template <class Send>
    void OutputDirect(bool eps, const CRect& placement, const CRect& box, Send);
    void ToMode(const PrintedCall&);
    void RunPass(ModeOption, bool marksPrint);
    bool HasFailed() const;
    void SendPlateText(bool header);
    void PaintPaper();
    void WarnOfLostGround() const;

    // The pixels over a part of the paper, and which of them are drawn at once
    struct AreaRaster {
        CRect onDevice;
        CSize size;
        CRect part;
    };

    template <class Context>
    bool                  RenderArea(Context&, const AreaRaster&, DWORD moreFlags);
    std::vector<FlatArea> RenderAreas(const AreaRaster&, const std::vector<AreaCut>&, bool withCoverage);
    CSize                 GetRasterSize(const CRect& onDevice) const;
    void                  FlattenTogether(int firstArea);
    void FlattenArea(const CRect&, int object, bool withoutOutline, const T2DArrayPoint*, const CArray<int>*,
                     int firstLine = -1);
    bool IsCoveredByOwner(int object, const T2DArrayPoint* outline) const;
    void SendFlat(const FlatArea&, int object, const T2DArrayPoint* outline, const CArray<int>* counts);
    void SendArea(const CBitmap& colours, CBitmap* coverage, const CRect& onDevice, bool inBlocks);

    ModeOption                      modeOption = ModeUnset;
    std::unique_ptr<CPrinterRCMode> mode;
    std::unique_ptr<PrintedPage>    page;
    const PrintedCurves*            curves   = nullptr; // whose points are on their way to the mode
    CRenderer*                      renderer = nullptr;
    PageStart                       pageStart;
    std::vector<CRect>              earlier; // what has been rendered on this page before, in device pixels
    bool hasMarks = false; // the page has drawn straight on the device context while it was measured

    bool        allAsBitmap = false, autoRasterise = true;
    int         threshold   = 250;
    bool        singleStrip = false, polygonClip = false, dibs24 = false;
    ImageOption imageOption = ImageStrips;
    int         fillBands   = 256;

    InkPictureLog inkPictures;
};

} // namespace TovixGDI
