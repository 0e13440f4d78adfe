// The device context as a device for render trees: text and pictures

#include "platform/gdi/DeviceContext.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pictures.h"
#include "src/bitmaps/BitmapStripper.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/DrawMode.h"
#include "src/rendertree/output/DcRenderTreeDevice.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/text/Font.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// Puts the text and pictures of a render tree on the device context. SupportsText and
// GetBitmapAction tell the caller beforehand what can go there directly; DrawTextW and DrawBitmap
// then do it. Where the context gets no world transform, fonts, widths and rectangles are
// transformed here by deviceTransform, which limits text to what a font can express and pictures
// to upright rectangles. Pictures reach the context as 24-bit BGR, in strips if the settings ask
// for it and the bitmap is transparent.
constexpr double noise = 1e-3; // of a scale: the sides of the window are rounded

// Fonts count angles in tenths of a degree: a quarter turn gives 900, and a turn of 0.0005 radians
// gives 0.
int ToTenths(const T2DLtRotate& turn) {
    return RoundHalfEven(turn.GetRadians() / (2 * std::numbers::pi) * 3600);
}

} // namespace

// ---- Text

bool DcRenderTreeDevice::SupportsText(const CGDIFont* font, const CString& text, const CWordArray& glyphs,
                                      const T2DLtGeneral& transform) const {
    if (GetSettings()->convertTextToOutlines)
        return false;
    // DrawTextW sends text through the code page in this mode, so characters that would not
    // survive the trip are refused here.
    if (compatible && font && font->ThroughCodePage(text) != text) // its text is bytes
        return false;
    if (!TransformsItself())
        return true;
    if (!glyphs.empty())
        return false;
    // An escapement of 3600 is a full turn, and counts as none.
    const bool isTurned = font && font->lfEscapement % 3600 != 0;
    if (!isTurned && !transform.IsRotateOrShear() && transform.m11 > 0 && transform.m22 > 0)
        return true;

    // A font can be turned, and stretched along its own axes, but neither mirrored nor slanted.
    const T2DLtGeneral::Polar parts = transform.PolarDecompose();
    // Unequal scales would slant letters that do not stand along the axes.
    if (isTurned && std::abs(parts.scale.GetX() - parts.scale.GetY()) > noise * parts.scale.GetY())
        return false;
    // If the turn rounds to no tenths at all, no second turn is accepted; otherwise up to 0.01
    // radians are let pass.
    return parts.flip.IsIdentity() && std::abs(parts.turn2.GetRadians()) <= (ToTenths(parts.turn) ? 0.01 : 0);
}

CDWordArray DcRenderTreeDevice::TransformWidths(const CDWordArray& widths, double factor) {
    CDWordArray scaled;
    int64_t     sum     = 0;
    int         reached = 0;
    // The ends are rounded, not the widths, and each advance is the distance between two ends.
    // Widths 4, 4, 4 at a factor of 0.4 end at 1.6, 3.2 and 4.8, which gives 2, 1, 2; rounded
    // singly they would add up to 6. Widths count as signed, so negative ones work too.
    for (const DWORD width : widths) {
        sum += int32_t(width);
        const int end = RoundHalfEven(double(sum) * factor);
        scaled.push_back(DWORD(end) - DWORD(std::exchange(reached, end)));
    }
    return scaled;
}

void DcRenderTreeDevice::TransformFont(LOGFONTW& scaled, const CGDIFont& font,
                                       const T2DLtGeneral::Polar& parts) const {
    const double x = parts.scale.GetX(), y = parts.scale.GetY();
    // A width of 0 leaves the choice to the font mapper, which would lose an unequal stretch. Then
    // the font's real width is asked for and scaled; with nearly equal scales 0 stays 0.
    const int    width =
        font.lfWidth == 0 && std::abs(x - y) > noise * y ? font.GetFontWidth(font.lfHeight) : font.lfWidth;
    scaled.lfWidth      = RoundHalfEven(width * x);
    scaled.lfHeight     = RoundHalfEven(font.lfHeight * y);
    // In compatible mode GDI expects both angles to be equal. A font at 450 under a quarter turn
    // gets 1350.
    scaled.lfEscapement = scaled.lfOrientation = font.lfEscapement % 3600 + ToTenths(parts.turn);
}

bool DcRenderTreeDevice::DrawTextW(const CGDIFont* font, const CPoint& origin, const CString& text,
                                   const CWordArray& glyphs, const CDWordArray& widths, bool ansi) {
    if (!dc || !font || (compatible && !glyphs.empty()))
        return false;
    const auto colour = GetRgbColour(brush ? brush->GetFill() : nullptr);
    // Text without a colour is invisible, which counts as drawn. The pen plays no part here.
    if (!colour)
        return true;

    LOGFONTW    logFont  = *font;
    CDWordArray advances = widths;
    // With the identity the context scales the font itself, and font and widths go out as they
    // are.
    if (!deviceTransform.IsIdentity()) {
        const T2DLtGeneral::Polar parts = deviceTransform.PolarDecompose();
        TransformFont(logFont, *font, parts);
        advances = TransformWidths(widths, parts.scale.GetX());
        if (logFont.lfHeight == 0 && font->lfHeight != 0) // which would mean the usual size
            return true;
    }
    dc->SetTextColor(*colour);
    if (!(*dc->State().font == logFont))
        dc->State().font = std::make_shared<LOGFONTW>(logFont);

    const CPoint at = deviceTransform.ApplyTo(origin);
    if (!glyphs.empty())
        return dc->ExtTextOutGlyphs(at.x, at.y, 0, nullptr, glyphs, advances);
    return dc->ExtTextOut(at.x, at.y, 0, nullptr, ansi || compatible ? font->ThroughCodePage(text) : text,
                          advances);
}

// ---- Pictures

DeviceBitmapAction::Type DcRenderTreeDevice::GetBitmapAction(const CBitmap*   bitmap, const CRect&,
                                                             const CGDIBrush* paint) {
    using namespace DeviceBitmapAction;
    paint = paint ? paint : CGDIBrush::GetNull();
    if (!bitmap || bitmap->IsTransparent() || bitmap->GetBitsPerPixel() > 40 || paint->IsTransparent() ||
        paint->GetFill()->HasAlphaChannel() || paint->GetBlendMode() != Fill::Normal || paint->HasEdge())
        return Raster;
    // If the context has the world transform, deviceTransform is the identity, and turned pictures
    // pass this test.
    if (deviceTransform.m12 != 0 || deviceTransform.m21 != 0) // a rectangle cannot tell the context that
        return Raster;

    Type action = Native;
    if (!paint->IsNone())
        action |= Recolour;
    if (IsPlate(GetDrawMode()))
        action |= Separate;
    const auto space  = GetSettings()->colourSpace;
    // The bitmap can skip conversion only if its byte order, its colours, the draw mode and the
    // profile all suit the output already.
    const bool asItIs = bitmap->IsBGR() && FitsColourSpace(*bitmap, space) &&
                        GetDrawMode() == GetModeForColourSpace(space) &&
                        !NeedsProfile(*bitmap, space, rgbTransform.get());
    return asItIs ? action : action | Convert;
}

// The bitmap has the output's colours: light, or inks that the context is to show.
bool DcRenderTreeDevice::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const IPictureResource*) {
    if (!dc || !bitmap || !bitmap->GetHBITMAP())
        return false;

    // For a press greys are black ink, but for those of a plate.
    const bool inInks = GetSettings()->colourSpace == RenderTreeDeviceSettings::ColourSpace::Cmyk;
    const bool grey   = bitmap->IsMono() || bitmap->IsGrayscalePalette();
    // The copy passes through this method once more, to be brought to 24 bits. If there is none,
    // the bitmap itself is drawn.
    if (const auto black = inInks && grey && !GetDrawMode() ? MakeBlackInkCopy(*bitmap) : nullptr)
        return DrawBitmap(black.get(), rect, nullptr);

    // Declared out here because colours may point to it until the end of the method.
    CLtBitmap      converted;
    const CBitmap* colours = bitmap;
    if (!bitmap->IsBGR() || bitmap->GetBitsPerPixel() != 24) {
        if (!converted.CreateNoFill(bitmap->Width(), bitmap->Height(), 24, Kernel::ColourOrder::Bgr,
                                    bitmap->GetBitmapOrigin()))
            return false;
        converted.Convert(bitmap->IsCMYK() ? rgbTransform.get() : nullptr, bitmap);
        colours = &converted;
    }
    // The strips are found in the original bitmap, since 24 bits have no room for its
    // transparency.
    if (GetSettings()->GetTransparency() == RenderTreeDeviceSettings::Transparency::Strip &&
        bitmap->IsTransparent())
        return DrawStrippedBitmap(*colours, *bitmap, rect);
    return dc->Stretch(deviceTransform.ApplyTo(rect, false), colours->GetHBITMAP(),
                       CRect(CPoint(), colours->Size()));
}

bool DcRenderTreeDevice::DrawStrippedBitmap(const CBitmap& converted, const CBitmap& source,
                                            const CRect& rect) {
    const double height = std::abs(worldTransform.ApplyTo(double(rect.Height())));
    // Nothing would show, and the height is a divisor below.
    if (height == 0)
        return true;

    CBitmapStripper stripper;
    // The setting is a height on the page, and becomes rows of the bitmap: with 600 rows on a
    // height of 72000, a strip size of 240 gives 2 rows. It is at least one row.
    stripper.SetStripSize(
        RoundHalfEven(std::max(1.0, double(source.Height()) * GetSettings()->maskStripSize / height)));
    stripper.SetTransparencyThreshold(1);
    Kernel::CRectList strips;
    if (!stripper.GetStrips(strips, ShareOrCopy(source)))
        return false;

    // Leads from the bitmap's pixels to its place on the context. Both bitmaps have the same size,
    // so a strip of the source also names the pixels to take from the converted one.
    const T2DLtGeneral place(deviceTransform.ApplyTo(rect, false), CRect(CPoint(), source.Size()));
    // The first strip that fails ends the drawing; those before it stay on the context.
    return std::ranges::all_of(strips, [&](const CRect& strip) {
        return dc->Stretch(place.ApplyTo(strip, false), converted.GetHBITMAP(), strip);
    });
}

} // namespace TovixGDI
