#include "src/devices/AlphaDeviceSession.h"

#include "platform/gdi/DeviceContext.h"
#include "src/colour/Colour.h"
#include "src/devices/AlphaBitmapRC.h"

#include <algorithm>

namespace TovixGDI {
namespace {

enum { forColours, forAlpha };

// select(which, device context) for those that the render context has
template <class Select>
void ForEachDC(CAlphaBitmapRC* context, Select select) {
    if (!context)
        return;
    if (CDC* const dc = context->GetBitmapDC())
        select(forColours, dc);
    if (CDC* const dc = context->GetAlphaBitmapDC())
        select(forAlpha, dc);
}

COLORREF InkFor(int which, COLORREF colour, int alpha) {
    return which == forColours ? colour : std::clamp(alpha, 0, 255) * 0x010101;
}

COLORREF ColourOf(const CFill& fill) { return fill.GetLastColour() ? fill.GetLastColour()->GetRGB() : 0; }

int AlphaOf(const CFill& transparency, bool invert) {
    const CColour* const level = transparency.GetLastColour();
    const int            alpha = transparency.IsNone() ? 255 : level ? level->GetIntensity() : 0;
    return invert ? 255 - alpha : alpha;
}

} // namespace

CAlphaDeviceSession::BackgroundSession::BackgroundSession(CDC* dc, int mode, std::optional<COLORREF> colour)
    : dc(dc), previousMode(dc->SetBkMode(mode)) {
    if (colour)
        previousColour = dc->SetBkColor(*colour);
}

CAlphaDeviceSession::BackgroundSession::~BackgroundSession() {
    dc->SetBkMode(previousMode);
    if (previousColour)
        dc->SetBkColor(*previousColour);
}

CAlphaDeviceSession::CAlphaDeviceSession(CAlphaBitmapRC* context, CPen* colourPen, CBrush* colourBrush,
                                         CPen* alphaPen, CBrush* alphaBrush) {
    ForEachDC(context, [&](int which, CDC* dc) {
        if (CPen* const pen = which == forColours ? colourPen : alphaPen)
            pens[which].emplace(dc, pen);
        if (CBrush* const brush = which == forColours ? colourBrush : alphaBrush)
            brushes[which].emplace(dc, brush);
    });
}

CAlphaDeviceSession::CAlphaDeviceSession(CAlphaBitmapRC* context, int penStyle, int brushStyle,
                                         COLORREF colour, int alpha, int background, int penWidth) {
    SetPen(context, penStyle, colour, alpha, penWidth);
    SetBrush(context, brushStyle, colour, alpha);
    SetBkColor(context, background);
}

CAlphaDeviceSession::CAlphaDeviceSession(CAlphaBitmapRC* context, bool invertAlpha) {
    if (!context)
        return;
    const CGDIBrush& brush = *context->CurrentBrush();
    SetBrush(context, brush.IsNone() ? BS_NULL : BS_SOLID, ColourOf(*brush.GetFill()),
             AlphaOf(*brush.GetTransparency(), invertAlpha));

    const CGDIPen& pen   = *context->CurrentPen();
    const int      width = ToInt(context->GetViewTransform().ApplyTo(pen.GetLineStyle()->GetWidth()));
    SetPen(context, pen.IsNone() ? PS_NULL : PS_SOLID, ColourOf(*pen.GetFill()),
           AlphaOf(*pen.GetTransparency(), invertAlpha), std::max(width, 1));
}

// A device context shares what is selected into it, so the objects need not be kept.
void CAlphaDeviceSession::SetPen(CAlphaBitmapRC* context, int style, COLORREF colour, int alpha, int width) {
    ForEachDC(context, [&](int which, CDC* dc) {
        CPen pen(style, width, InkFor(which, colour, alpha));
        pens[which].emplace(dc, style == PS_NULL ? nullptr : &pen);
    });
}

void CAlphaDeviceSession::SetBrush(CAlphaBitmapRC* context, int style, COLORREF colour, int alpha) {
    ForEachDC(context, [&](int which, CDC* dc) {
        CBrush brush(InkFor(which, colour, alpha));
        brushes[which].emplace(dc, style == BS_NULL ? nullptr : &brush);
    });
}

void CAlphaDeviceSession::SetBkColor(CAlphaBitmapRC* context, int colour) {
    ForEachDC(context, [&](int which, CDC* dc) {
        if (colour == noBackground)
            backgrounds[which].emplace(dc, TRANSPARENT,
                                       which == forAlpha ? std::optional<COLORREF>(0) : std::nullopt);
        else
            backgrounds[which].emplace(dc, OPAQUE, InkFor(which, colour, 255));
    });
}

} // namespace TovixGDI
