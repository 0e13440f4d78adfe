#pragma once

#include "src/render/Device.h"

class CFont;
class CPen;
class T2DPolyDblCurve;

namespace TovixGDI {

class CText;

// The device of a CPrinterRC: flat colours, pens, bitmaps and text on a device context, and PostScript
// through its escapes. Points and rectangles are device pixels, but for those of text.
class CPrinterDevice : public CDevice {
    TOVIX_CLASS(CPrinterDevice)
public:
    CPrinterDevice() { state.smoothDraw = true; }
    CPrinterDevice& operator=(const CDevice&) override;
    CPrinterDevice& operator=(const CPrinterDevice& other) {
        return *this = static_cast<const CDevice&>(other);
    }

    // ---- Settings

    void            SetColour(COLORREF, bool trapCandidate); // of polygons and text
    const COLORREF& GetCurrentColour() const { return own.colour; }

    void SetNeedAnsiText(bool on) { own.needAnsiText = on; }
    void SetUseOPI(bool on) { own.opi = on; } // comments in place of pictures
    bool GetUseOPI() const { return own.opi; }
    void Set24BitDibs(bool on) { own.dibs24 = on; }
    void SetPostscriptFile(const CString& path) { own.procedureSet = path; }

    // Spreads and height in device pixels; the width is only kept.
    void SetTrapping(bool on, double width, int spread, int textSpread, int minTextHeight, bool trapText);
    bool IsTrapping() const { return own.trapping; }

    // ---- The device context

    void  GetDCInfo();
    int   CanStretchDIBit() const; // as of the last GetDCInfo
    int   GetDeviceCaps(int) const;
    CRect GetMargins(double unitsPerInch) const; // that cannot be printed, from each side
    bool  IsPostscript() const;
    float GetMiterLimit() const;
    void  SetMiterLimit(const float&);

    int StartDocW() { return 1; } // the host starts the document on the device context
    int StartPage();
    int EndPage();
    int EndDoc();

    // ---- PostScript. False: it was not sent. A length of -1 is the rest of the file.

    bool SendRawBuffer(const char*, int32_t length);
    bool SendString(std::u16string_view);
    bool SendFile(const CString& path, int32_t offset, int32_t length, bool postscript);
    bool PrintFileDirect(const CString& path, bool postscript, int32_t offset, int32_t length);
    void PsFileHeader(); // the procedure set, if one has been named
    void SeparationPageHeader(const CString& header) { SendString(header); }

    // ---- Clips

    virtual void SetFrameClipRegion(const CRect&); // one above 32767 pixels a side is none

    // Narrows the clip until ReSetClipArea; one without polygons does nothing.
    using CDevice::SetClipArea;
    virtual void SetClipArea(T2DPolyPolygon*, T2DFill = T2DFill::Winding);
    void         ReSetClipArea();

    // ---- Drawing. Fill modes are ALTERNATE and WINDING.

    virtual void Polygon(const T2DArrayPoint&, int fillMode);
    virtual void PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts, int fillMode);
    bool         PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override; // by winding

    // A line that ends where it began is closed.
    virtual void _PolyLine(CPen*, const T2DArrayPoint&);
    virtual void PolyLine(CPen* pen, const T2DArrayPoint& points) { _PolyLine(pen, points); }
    virtual void PolyPolyLine(CPen*, const T2DArrayPoint&, const CArray<int>& counts);
    void         Stroke(const CPen&, const T2DPolyDblCurve&); // closed where the curves are

    virtual void DrawBitmap(const CBitmap*, const CRect&); // nothing while OPI is on

    // 1: the comments have been written. The crop is in the coordinates of the rectangle.
    virtual int OPIBitmap(const CBitmap*, const CRect&, const CString& fileName,
                          const T2DPolyPolygon* placement, const T2DPolyPolygon* crop);

    void ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect& bounds, bool ansi);

    // At any size, and turned by tenths of a degree, but neither mirrored nor slanted
    static bool CanSetType(const CGDIFont&, const T2DLtGeneral& toDevice);

protected:
    void TrapGraphic(bool on, const T2DArrayPoint* = nullptr);
    void DrawTextW(CText&);

private:
    void SendTrap(bool on, int spread);

    struct Own {
        int      savedClips    = 0;
        COLORREF colour        = 0;
        bool     trapCandidate = false, trapping = false, trapText = false;
        bool     trapIsOn  = false; // on the printer
        double   trapWidth = 0;
        int      spread = 0, textSpread = 2, minTextHeight = 133;
        bool     opi = false, dibs24 = false, needAnsiText = false;
        int      rasterCaps = 0;
        CString  procedureSet;

        std::shared_ptr<CFont> font;
    } own;
};

// A device of another type, for hosts
class CPostscriptDevice : public CDevice {
    TOVIX_CLASS(CPostscriptDevice)
};

} // namespace TovixGDI
