#pragma once

#include "src/attributes/Modes.h"
#include "src/text/Font.h"

class CDC;
class CFont;

namespace TovixGDI {

// Draws one run of text into a device context, for devices without a text engine of their own: the transform
// is folded into the font and the advances. Set position, clipping, font and text in this order, then draw.
class CText : public TCObject {
    TOVIX_CLASS(CText)
public:
    CText() = default;
    CText(CDC*, const T2DLtGeneral& toDevice);

    void Initialise(); // forgets device context, transform and advances

    void SetPosAttribute(CPoint inDevicePixels) { position = inDevicePixels; } // start of the baseline
    void SetTextOutDeviceClipping(const CRect& inDevicePixels) { deviceClip = inDevicePixels; }
    void SetDrawAsAnsi(bool ansi) { drawAsAnsi = ansi; }

    // All logical. Text whose rectangle misses the clip is not drawn; no single letters are left out, since
    // the order of the text is not that of the page.
    void SetTextClippingAttributes(const CRect& clip, const CRect& textRect, CPoint position);

    // The cache is the device's, and keeps the font from one run to the next.
    void SetFontAttributes(std::shared_ptr<CFont>& cache, const CGDIFont*, TextQuality::Type);
    void SetTextAttributes(const CString&, const CWordArray* glyphs, const CDWordArray* logicalAdvances);

    const LOGFONTW* GetLogFont() const { return font.GetFont(); }

    void Draw() { DrawWithOptionalClipping(0, nullptr); }
    void DrawWithTextOutClipping();
    void DrawWithOptionalClipping(unsigned options, const CRect* inDevicePixels);

    void Serialize(CArchive&) override;

private:
    std::shared_ptr<CFont> GetFont();
    void                   CalculateWidths(const CDWordArray& logicalAdvances);

    CDC*                    dc = nullptr;
    T2DLtGeneral            transform;
    CGDIFont                font;
    std::shared_ptr<CFont>* fontCache = nullptr;
    CPoint                  position;
    CString                 text;
    const CWordArray*       glyphs = nullptr;
    CDWordArray             widths; // device pixels
    CRect                   deviceClip;
    bool                    visible    = false; // text with advances that misses the clip is not
    bool                    drawAsAnsi = false;
};

} // namespace TovixGDI
