#pragma once

#include "platform/geometry/Curve.h"
#include "src/composite/CompositeSettings.h"
#include "src/render/Device.h"
#include "src/rendertree/output/PlatedPicture.h"

class TCFontMap;

namespace TovixGDI {

class CClip;
class CGDIBrush;
class IPictureResource;

// The device of a CCompositeRC: it writes shapes, text and pictures into a document or a movie, and says
// which it can write. Shapes and text are logical, under GetCurrentTransform; clips are in device space.
// Shapes and clips are filled by GetPolyFillMode, but for a clip that has parameters. False: the device has
// failed, and the page is abandoned.
class CCompositeDevice : public CDevice {
    TOVIX_CLASS(CCompositeDevice)
public:
    // How much transparency a bitmap has
    enum BT_Type : int { BT_None, BT_TwoLevel, BT_Graded };

    CCompositeDevice() = default;
    CCompositeDevice& operator=(const CDevice&) override;
    CCompositeDevice& operator=(const CCompositeDevice& other) {
        return *this = static_cast<const CDevice&>(other);
    }

    // ---- What it is told. Settings and font map are borrowed.

    void                     SetPDFSettings(const CompositeSettings* given) { pdfSettings = given; }
    const CompositeSettings* GetPDFSettings() const { return pdfSettings; }
    void                     SetFontMap(TCFontMap* map) { fontMap = map; }
    const TCFontMap*         GetFontMap() const { return fontMap; }

    void            SetPolyFillMode(int mode) { polyFillMode = mode; } // ALTERNATE; all else is winding
    int             GetPolyFillMode() const { return polyFillMode; }
    TagPolyFillMode SetPolygonFillMode(TagPolyFillMode) override; // the same, as render contexts say it

    virtual void SetFillUnclosedCurves(bool fill) { fillUnclosedCurves = fill; }
    bool         IsFillUnclosedCurves() const { return fillUnclosedCurves; }

    bool KeepsSpotColours() const; // as the settings say, but not on a plate of the host's or a negative

    // Both false without settings
    bool CanAlphaTransparency() const;
    bool CanMaskOrAlphaTransparency() const;

    // Another for each page that a render context may meet; 0: it has no pages.
    virtual int  GetPageNumber() const { return 0; }
    virtual bool IsPageBlank() const { return false; } // nothing has been painted on it

    // Before the first object of a page: a negative is black where nothing is drawn.
    virtual void PaintPaper() {}

    // ---- Paint. Brush and pen are borrowed, and good for the next drawing call only.

    virtual bool CanSetBrushAndPen(const CGDIBrush*, const CGDIPen*, bool closed, bool text) const = 0;
    virtual void SetBrushAndPen(const CGDIBrush*, const CGDIPen*)                                  = 0;

    // True: though it has refused the brush, it fills a shape with it when there is no pen.
    virtual bool IsSupportedExtendedFill(const CGDIBrush*) const { return false; }

    // For what reaches it as bands or pictures; either may be null
    virtual void CheckPaintWarnings(const CGDIBrush*, const CGDIPen*) {}

    // Null for null. The first chooses the model: with the colour space Native the colour's, else the
    // device's.
    std::unique_ptr<CColour> ProcessDeviceColour(const CColour*) const;
    std::unique_ptr<CColour> ProcessDeviceColour(const CColour*, bool cmyk) const override;

    // ---- Text, from the start of the baseline, with the font's bars. False: nothing has been
    // written, and the text comes again as outlines.

    virtual bool IsFontSupported(const CGDIFont*, const CString&, const CWordArray* glyphs) const = 0;
    virtual int  IsFontSupported(const CGDIFont*, const CString&) const { return 0; }
    virtual void CheckFontWarnings(const CGDIFont*) const {} // for all text that it may set as text

    // Does the text that follows lie on outlines of its letters? Then no other font may stand in for its own.
    virtual void SetTextOnOutlines(bool) {}

    virtual bool ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                                const CRect&, bool ansi) = 0;

    // ---- Shapes

    virtual bool PolyPolygon(const CPoint*, const int* counts, int polygons, bool closed) = 0;
    bool PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override; // the one above, closed
    virtual bool PolyCurve(const T2DPolyCurve&) = 0;

    // ---- Clips. A device hands soft areas on to CDevice's push and pop: while one is there, everything
    // arrives as bitmaps that have been clipped by it.

    // Feathered, roughened by a brush stroke, or inside such a one: no path can show it.
    bool IsSoftClip(const ClipParameters*) const;

    virtual void PushClip(const CClip*) = 0;
    virtual void PopClip()              = 0;

    void         PushClipArea(const T2DPolyPolygon*, const ClipParameters*) override = 0;
    virtual void PushClipArea(const CPoint*, const int* counts, int polygons)        = 0;
    virtual void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters*)       = 0;
    void         PopClipArea() override                                              = 0;

    // ---- Pictures. The transform leads from the rectangle to device space. The resource is null unless the
    // bitmap is its picture, unchanged.

    virtual bool CanRecolourBitmap(const CBitmap*, const CColour*) const = 0;
    virtual bool DrawBitmap(const CBitmap*, const CRect&, const T2DLtGeneral&, const CColour* recolour,
                            const IPictureResource*)                     = 0;

    // Null: it keeps no spot colours.
    virtual IPlateDevice* GetPlateDevice() { return nullptr; }

    // Null: everything knocks out what lies beneath it.
    virtual IOverprint* GetOverprint() { return nullptr; }

    // Over a rectangle in device space. Null: the device takes only whole pictures.
    virtual std::unique_ptr<BandedPicture> StartPicture(CSize, const CRect&) { return nullptr; }

    virtual bool BlendsPictures(Fill::BlendMode) const { return false; } // with the page

    // By which the pictures that follow are blended into the page. False: by none, and they are drawn as
    // before.
    virtual bool SetPictureBlendMode(Fill::BlendMode) { return false; }

    // Are the pictures that follow to be smoothed where they are enlarged?
    virtual void SetSmoothPictures(bool) {}

    virtual void CheckBitmapWarnings(const CBitmap*, const CString& name, const CRect&,
                                     const T2DLtGeneral&) = 0;

    static BT_Type GetTransparencyType(const CBitmap*);

    // The opacity that all pixels share, 0 to 255; -1: they differ, or the bitmap has no alpha that counts.
    static int GetFlatOpacity(const CBitmap*);

protected:
    const CompositeSettings& GetSettingsInForce() const { return CompositeSettings::OrDefaults(pdfSettings); }

    bool IsStretched() const; // unevenly, by the current transform: lines have another width on each side

    bool IsShownInInks(const CColour&) const; // with the colour space Native by its own model

    // By the number of colours: up to 2 mono, up to 256 grey
    const PDFImageSettings* GetPDFImageSettings(const CBitmap*, bool = false) const;
    int                     GetMinimumBitmapDepth(const CBitmap*, bool atMost8) const;
    bool                    IsCcittCompatible(const CBitmap*) const; // nothing but black and white

private:
    const CompositeSettings* pdfSettings        = nullptr;
    TCFontMap*               fontMap            = nullptr;
    int                      polyFillMode       = WINDING;
    bool                     fillUnclosedCurves = false;
};

} // namespace TovixGDI
