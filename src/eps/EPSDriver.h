#pragma once

#include "platform/icm/Transform.h"
#include "platform/postscript/Device.h"
#include "src/fills/gradients/GradientStrips.h"
#include "src/metafile/TovixMetaFileRC.h"
#include "src/text/Font.h"

namespace TovixGDI {

// A font that the interpreter has defined
struct FontRec {
    virtual ~FontRec() = default;

    CGDIFont font;
};

// The device through which the PostScript interpreter draws a page into an own metafile. The do... operations
// answer 0 when they have handled their block; before doOpen they draw nothing.
class EPSDriver {
public:
    EPSDriver() = default;
    EPSDriver(const EPSDriver& other) { *this = other; }
    EPSDriver& operator=(const EPSDriver&); // takes settings and fonts; afterwards no page is open
    virtual ~EPSDriver() = default;

    // Both before doOpen
    void SetResolution(CSize dpi) { resolution = dpi; }
    void SetCMYK(bool inks) { cmyk = inks; }

    // Colours then go from that profile into the destination; without a valid pair they stay as they are.
    void CreateTransform(const Kernel::CPtr<Kernel::RefRawData>& profile, const HPROFILE& destination);

    // From a PostScript matrix, into the target or else the transform of the next picture
    void CreateTransform(const float* six, float xDivisor, float yDivisor, T2DLtGeneral* target = nullptr);

    void SetFont(const FontRec*); // null: none is selected

    std::unique_ptr<TMetaFile> GetMetaFile(); // hands it over; null: no page, or an empty one

    // For a stPS_CONFIG whose driver is one of these
    static int Callback(int command, void* parameter, stPS_CONFIG*);
    int        doCommand(int command, void* parameter, stPS_CONFIG*);

    int doOpen(stPSDEVCAP*);
    int doPage(const PSDVPAGE* page) { return page->page == 1; }
    int doClose();

    int doClip(const stPSDVCLIP*); // a rectangle limits the bounds, but clips nothing
    int doLine(const stPSDVLINE*); // the phase counts entries of the dash list
    int doPoly(const stPSDVPOLY*);
    int doShade(const PSDVSHADE*); // two stops; circles around different centres become a cone

    int doFont(PSDVFONT*);
    int doText(const PSDVTEXT*);
    int doChar(PSDVCHAR*);
    int doCharEmStart(PSDVCHAREM*) { return 1; }

    int doImgStr(const PSDVIMGS*);
    int doImgRow(const PSDVIMGR*);
    int doImgEnd();
    int doImgGrab(PSDVIMGRAB*) { return 1; }
    int doGlyph(const PSDVGLYPH*);

protected:
    std::unique_ptr<CColour> GetColour(const PSDVCOLOUR&, bool inks) const;
    Kernel::CPtr<CLineStyle> GetLineStyle(const stPSDVLINE*) const;
    void                     DrawBitmap(CBitmap*, const CRect&); // converts its colours in place

private:
    const CGDIBrush* GetBrush(const PSDVCOLOUR&);
    void             DrawShape(const T2DPolyCurve&, const CGDIBrush&, int fillMode);

    CSize      resolution{300, 300};
    bool       cmyk = false;
    HTRANSFORM colourTransform;

    std::unique_ptr<TovixMetaFileRC> context;
    T2DOutline                       clip;
    Kernel::CPtr<const CGDIBrush>    lastBrush;
    PSDVCOLOUR                       lastColour{};
    GradientStrips                   strips{[this](const T2DPolyCurve& shape, const CFill& gradient) {
        DrawShape(shape, CGDIBrush(&gradient, nullptr), ALTERNATE);
    }};

    Kernel::CPtr<CBitmap> image;
    T2DLtGeneral          imageTransform;
    int                   imageRow = 0, imageDepth = 0;

    std::unique_ptr<CColour> imageColour; // a spot colour of which it is a picture
    bool                     imageOverprints = false;

    std::vector<FontRec> fonts;
    T2DLtGeneral         textTransform;
    CGDIFont             currentFont; // as the text transform makes it
    bool                 hasFont = false;
};

} // namespace TovixGDI
