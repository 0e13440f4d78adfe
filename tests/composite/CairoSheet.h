// What the test devices of both roads draw on: a PDF page by cairo, and a log of what arrived
#pragma once

#include "src/colour/Colour.h"
#include "src/composite/CompositeSettings.h"
#include "tests/support/Files.h"
#include "tests/support/MixedPage.h"

#include <cairo.h>

#include <functional>

namespace test {

class CairoSheet {
public:
    explicit CairoSheet(bool takesEverything) : takesEverything(takesEverything) {}
    ~CairoSheet();

    // Without, it takes nothing but plain opaque fills, and bitmaps.
    const bool                  takesEverything;
    TovixGDI::CompositeSettings settings;

    // Of drawing calls: it refuses the one of this number, and runs `meanwhile` at each.
    int                   calls = 0, failAt = -1;
    std::function<void()> meanwhile;

    struct Placed {
        Kernel::CPtr<const TovixGDI::CBitmap> bitmap;
        CRect                                 box; // on the page
    };
    std::vector<Placed>                             bitmaps;
    std::vector<std::unique_ptr<TovixGDI::CColour>> colours;
    int                                             clips = 0, curves = 0, texts = 0;

    // From a document's colour to the device's
    std::function<std::unique_ptr<TovixGDI::CColour>(const TovixGDI::CColour*)> process =
        [](const TovixGDI::CColour* colour) { return colour->Clone(); };

    bool CanFill(const TovixGDI::CAttributeBundle&) const;
    bool CanStroke(const TovixGDI::CGDIPen&) const; // but for its ends

    const TovixGDI::CGDIBrush* brush = nullptr;
    const TovixGDI::CGDIPen*   pen   = nullptr;

    static T2DPolyCurve AsCurve(const CPoint*, const int* counts, int polygons, bool closed);

    // The transforms lead to application units.
    bool Draw(const T2DPolyCurve&, const T2DLtGeneral&, bool winding);
    bool DrawText(const TovixGDI::CGDIFont&, CPoint, const CString&, const T2DLtGeneral&);
    bool DrawBitmap(const TovixGDI::CBitmap&, const CRect&, const T2DLtGeneral&);
    void PushClip(const T2DPolyCurve&, const T2DLtGeneral&, bool winding);
    void PopClip();

    // Ends the page. In per cent, of Ghostscript's picture, which is shown under the name.
    double WrongPixels(const TovixPixels::View& direct, const std::string& name);

private:
    cairo_t* Context();
    bool     GoesOn();
    void     Transform(const T2DLtGeneral&);
    void     Trace(const T2DPolyCurve&, const T2DLtGeneral&, bool winding);
    void     SetPaint(const TovixGDI::CAttributeBundle&);

    TempFolder folder;
    cairo_t*   cairo = nullptr;
};

// Turns the page a little about its middle
inline const T2DLtGeneral turnedView = T2DLtTranslate(-200'000, -150'000) + T2DLtRotate(400) +
                                       T2DLtScale(0.92) + T2DLtTranslate(200'000, 150'000);

// Every colour and every pixel that has arrived is grey, black ink, or inks, as the settings ask.
void ExpectColourSpace(const CairoSheet&);
void ExpectBitmapsInColourSpace(const CairoSheet&);

} // namespace test
