#pragma once

#include "src/print/PrinterRC.h"

namespace TovixGDI {

// Prints onto the device context of a Windows metafile: wide lines as polygons, each flattened area as one
// bitmap, but lines as small ones along their way. Turned text becomes outlines. Without Unicode text,
// so does what a font's code page lacks, and pictures are never played whole. Have the page drawn by Render:
// a call on the context itself goes out at once, and what is translucent in it hides what lies under it. Some
// office suites draw the flattened areas of a WMF shifted: give them an EMF.
class CWindowsMetaFileRC : public CPrinterRC {
public:
    explicit CWindowsMetaFileRC(bool unicodeText = false) : unicodeText(unicodeText) {}

    // The frame, in logical units, fills a window of the size of the device rectangle. For an EMF take a
    // device context of CEnhMetafile::CreateDCW with that rectangle: in a bare one the window is one pixel.
    // Such files hold whole units of the window: for curves of a page in pixels, take a rectangle and a
    // resolution that are some eight times as large.
    bool InitOnDC(CDC*, const CRect& deviceRect, int deviceDpi, int rasterDpi, const CRect& frame);

    // From the origin, and with the resolution scaled down so that no side is above 16000. Of a page in
    // 72000ths of an inch, that is its resolution.
    static void CalculateDevRect(CRect* deviceRect, int* deviceDpi, const CRect& page, int unitsPerInch);

    void SetDeviceDpi(int dpi) { deviceDpi = dpi; }
    int  GetDeviceDpi() const override { return deviceDpi; }

    double GetThinnestLine() const override;
    double GetWidestPen() const { return deviceDpi / 48.; } // wider lines are polygons
    bool   NeedAnsiText() const override { return !unicodeText; }
    bool   CanClipShapes() const override { return clipsShapes; }
    bool   CanPlayWhole() const override { return unicodeText; }
    bool   NeedVectorText(const CString&, const CWordArray* glyphs) const override;

private:
    const bool unicodeText;
    int        deviceDpi   = -1;
    bool       clipsShapes = false; // an EMF does, a WMF knows only rectangles
};

} // namespace TovixGDI
