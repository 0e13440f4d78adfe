#include "src/text/Text.h"

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/objects/Archive.h"

#include <algorithm>

namespace TovixGDI {
namespace {

BYTE GetFontQuality(TextQuality::Type quality) {
    enum : BYTE { standard = 0, aliased = 3, antialiased = 4, clearType = 5 };
    switch (quality) {
    case TextQuality::ClearType:
        return clearType;
    case TextQuality::Screen:
        return standard;
    case TextQuality::Aliased:
        return aliased;
    default:
        return antialiased;
    }
}

// A size of 0 would ask for the default one.
int ScaleSize(int size, double factor) {
    const int scaled = RoundHalfUp(size * factor);
    return scaled != 0 ? scaled : (size > 0) - (size < 0);
}

} // namespace

TOVIX_CLASS_IMPL(CText, nullptr, 10)

CText::CText(CDC* target, const T2DLtGeneral& toDevice) : dc(target), transform(toDevice) {}

void CText::Initialise() {
    dc        = nullptr;
    transform = {};
    widths.clear();
}

void CText::SetTextClippingAttributes(const CRect& clip, const CRect& textRect, CPoint) {
    CRect common = clip, box = textRect;
    common.NormalizeRect();
    box.NormalizeRect();
    visible = common.IntersectRect(common, box);
}

void CText::SetFontAttributes(std::shared_ptr<CFont>& cache, const CGDIFont* logical,
                              TextQuality::Type quality) {
    fontCache = &cache;
    if (!TC_VERIFY(logical))
        return;
    font = *logical;

    const T2DLtScale scale = transform.GetScale();
    if (scale.GetX() != scale.GetY() && font.lfWidth == 0)
        font.lfWidth = font.GetFontWidth(font.lfHeight);
    font.lfHeight = ScaleSize(font.lfHeight, scale.GetY());
    font.lfWidth  = ScaleSize(font.lfWidth, scale.GetX());
    font.lfEscapement =
        font.lfEscapement % 3600 + RoundHalfUp(transform.GetRotation().GetAngle().Get() / 10.0);
    font.lfOrientation = font.lfEscapement;
    font.lfQuality     = GetFontQuality(quality);
}

void CText::SetTextAttributes(const CString& characters, const CWordArray* glyphIndices,
                              const CDWordArray* logicalAdvances) {
    text   = characters;
    glyphs = glyphIndices && !glyphIndices->empty() ? glyphIndices : nullptr;
    if (!logicalAdvances)
        return;
    if (!glyphs && !visible)
        text.clear();
    CalculateWidths(*logicalAdvances);
}

// Positions are rounded, not advances, so the errors do not add up.
void CText::CalculateWidths(const CDWordArray& advances) {
    const double scale    = transform.GetScale().GetX();
    int64_t      sum      = 0;
    DWORD        previous = 0;
    widths.clear();
    for (const DWORD advance : advances) {
        sum += int32_t(advance);
        const auto reached = DWORD(RoundHalfUp(double(sum) * scale));
        widths.push_back(reached - std::exchange(previous, reached));
    }
}

std::shared_ptr<CFont> CText::GetFont() {
    LOGFONTW cached;
    if (fontCache && *fontCache && (*fontCache)->GetLogFont(&cached) && cached == *font.GetFont())
        return *fontCache;

    const auto made = std::make_shared<CFont>();
    made->CreateFontIndirectW(font.GetFont());
    if (fontCache)
        *fontCache = made;
    return made;
}

void CText::DrawWithTextOutClipping() { DrawWithOptionalClipping(ETO_CLIPPED, &deviceClip); }

void CText::DrawWithOptionalClipping(unsigned options, const CRect* clip) {
    if (!TC_VERIFY(dc))
        return;
    dc->SetBkMode(TRANSPARENT);

    const int saved = dc->SaveDC();
    dc->SelectObject(GetFont().get());
    dc->SetTextAlign(TA_BASELINE);
    if (glyphs)
        dc->ExtTextOutGlyphs(position.x, position.y, options | ETO_GLYPH_INDEX, clip, *glyphs, widths);
    else
        dc->ExtTextOut(position.x, position.y, options, clip, drawAsAnsi ? font.ThroughCodePage(text) : text,
                       widths);
    dc->RestoreDC(saved);
}

void CText::Serialize(CArchive& archive) { TCFF::SerializeSchema(archive, 0, 0); }

} // namespace TovixGDI
