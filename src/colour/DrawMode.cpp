/*
 * Lets colours, pixels and pictures pass unchanged, and gives derived modes the walk over a
 * picture's pixels. The bitmap form of Process hands ink pixels, palette entries or plain colours
 * to the virtual channel forms, so a mode that overrides only those changes pictures too. The free
 * functions put questions to a mode through its virtual methods: whether it can draw a shaded
 * colour, and which blend mode serves it.
 */
#include "src/colour/DrawMode.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ChangeColours.h"
#include "src/colour/Colour.h"
#include "src/colour/ColourIds.h"
#include "src/colour/DrawModes.h"
#include "src/pixelops/NegativeModes.h"

#include <algorithm>
#include <optional>

namespace TovixGDI {

TOVIX_CLASS_IMPL(CDrawMode, nullptr, colourClassSchema)

// Of a bitmap whose pixels are colours or greys
static std::optional<COLORREF> GetKeyColour(const CBitmap& bitmap, const TovixPixels::View& view) {
    // A grey picture names its transparent level by index, so the level is spread over three
    // channels to compare with the RGB words of pixels: index 18 (0x12) gives 0x121212.
    COLORREF key;
    if (!bitmap.IsTransparent() || !bitmap.GetTransparencyColour(key))
        return {};
    return view.transparentIndex >= 0 ? view.transparentIndex * 0x010101 : key;
}

CDrawMode::CDrawMode() : name(LoadLocalisedString(TextId::NormalPrint)) {}

// Written out because an atomic cannot be copied; the flag is read from the other mode and starts
// a new atomic here.
CDrawMode::CDrawMode(const CDrawMode& other)
    : name(other.name), printName(other.printName), drawingPostscript(other.IsDrawingPostscript()) {}

std::unique_ptr<CDrawMode> CDrawMode::Clone() const { return std::make_unique<CDrawMode>(*this); }

void CDrawMode::Process(BYTE*, BYTE*, BYTE*, const CGDIColourTransform*, const CColour*, const CColour*,
                        int) const {}

void CDrawMode::Process(BYTE*, BYTE*, BYTE*, BYTE*, const CGDIColourTransform*, const CColour*,
                        const CColour*, int) const {}

// Does not go through the channel forms, so a mode that changes those has to override this one as
// well.
DWORD CDrawMode::Process(const CColour& colour, const CGDIColourTransform* transform) const {
    return colour.GetRGB(transform);
}

void CDrawMode::Process(CBitmap* bitmap, const CGDIColourTransform* transform,
                        const CColour* recolour) const {
    if (!bitmap)
        return;
    const TovixPixels::View view = bitmap->GetView();
    if (TovixPixels::IsInk(view.layout)) {
        ForRuns(view, CommonArea(view, view), [&](const TovixPixels::View&, const TovixPixels::Area& run) {
            for (int x = run.toX; x < run.toX + run.width; ++x) {
                BYTE* ink = view.Row(run.toY) + RowBytes(view.layout, x);
                Process(ink, ink + 1, ink + 2, ink + 3, transform, recolour, nullptr, 0);
            }
        });
    } else if (TovixPixels::IsPalette(view.layout) && bitmap->GetPalette()) {
        // Comes before the entries change: two of them may turn out equal, and a colour would then
        // no longer tell which one is transparent.
        PinTransparentIndex(*bitmap);
        for (RGBQUAD& entry : std::span(bitmap->GetPalette(), bitmap->GetPaletteSize()))
            Process(&entry.rgbRed, &entry.rgbGreen, &entry.rgbBlue, transform, recolour, nullptr, 0);
    } else {
        const auto process = [&](DWORD rgb) {
            BYTE red = RedOf(rgb), green = GreenOf(rgb), blue = BlueOf(rgb);
            Process(&red, &green, &blue, transform, recolour, nullptr, 0);
            return RGB(red, green, blue);
        };
        const std::optional<COLORREF> key = GetKeyColour(*bitmap, view);
        if (!key) {
            ChangeColours(view, [&](DWORD rgb, int, int) { return process(rgb); });
            return;
        }
        // The transparent colour changes with its pixels, and others that would land on it step one level
        // aside. It never becomes white or black, which on a plate must stay pure.
        constexpr COLORREF oneLevel = 0x010101;
        // On a negative a black key becomes 0xFFFFFF and is moved to 0xFEFEFE. The XOR flips only
        // the lowest bit of each channel, so nothing carries over or overflows.
        COLORREF           newKey   = process(*key);
        if (newKey != *key && (newKey == 0 || newKey == 0xFFFFFF))
            newKey ^= oneLevel;
        ChangeColours(view, [&](DWORD rgb, int, int) {
            if (rgb == *key)
                return newKey;
            // With that same key, a pixel of 0x010101 also inverts to 0xFEFEFE. It is moved to
            // 0xFFFFFF, else it would vanish with the transparent ones.
            const COLORREF changed = process(rgb);
            return changed == newKey ? changed ^ oneLevel : changed;
        });
        bitmap->SetTransparentColour(newKey);
    }
}

void CDrawMode::ProcessBlended(CBitmap* bitmap, const CGDIColourTransform* transform) const {
    Process(bitmap, transform, nullptr);
}

Kernel::CPtr<CBitmap> CDrawMode::Separate(const CBitmap*) const { return nullptr; }

// Asks about a lightened copy, as the given colour is const. A shade of 0 or less and a device
// colour are asked about as they are. The shade is capped before the cast, so 250 counts as 100
// and a large int cannot wrap in a short.
bool CanDrawShaded(const CDrawMode& mode, const CColour& given, int shade, bool text) {
    std::unique_ptr<CColour> lightened;
    if (shade > 0 && !given.IsDeviceCol()) {
        lightened = given.Clone();
        lightened->SetTint(CColour::CombineTints(given.GetTint(), short(std::min(shade, 100))));
    }
    const CColour& colour = lightened ? *lightened : given;
    return text ? mode.CanDrawText(colour) : mode.CanDrawColour(colour);
}

// A spot plate is settled first, so the exchange for negatives does not reach it. A null mode
// counts as positive, since its paper is white.
Fill::BlendMode GetBlendModeThrough(const CDrawMode* mode, Fill::BlendMode given) {
    const Fill::BlendMode blending = Fill::ValidBlendMode(given);
    if (mode && mode->IsSpot())
        return Fill::WorksOnOneInk(blending) ? blending : Fill::Normal;
    return IsNegative(mode) ? Fill::InNegative(blending) : blending;
}

bool BlendsOtherPlates(const CDrawMode* mode, Fill::BlendMode blending) {
    return mode && mode->CanSeparate() && !Fill::IsSeparable(blending);
}

bool CDrawMode::GetProperties(IClassProperty* node) const {
    CP_SaveTypeDefault(node, "Name", name);
    CP_SaveTypeDefault(node, "PrintName", printName);
    return true;
}

bool CDrawMode::SetProperties(IClassProperty* node) {
    CP_LoadTypeDefault(node, "Name", name);
    CP_LoadTypeDefault(node, "PrintName", printName);
    return true;
}

} // namespace TovixGDI
