/*
 * Supplies the modes that invert, turn to grey or only list the colours that pass, and the helpers
 * for lists of colours. Inverting and grey modes override the channel forms, which the base calls
 * for the pixels of a bitmap, and the form for a single colour, which does not use them. The
 * counting mode leads its channel and bitmap forms to Count, which compares by PrintsAs and fills
 * its list under a lock.
 */
#include "src/colour/DrawModes.h"

#include "platform/base/Errors.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourIds.h"
#include "src/colour/GDIColourTransform.h"
#include "src/pixelops/CMYK_Mapper.h"

namespace TovixGDI {
namespace {

BYTE GreyOf(DWORD rgb) { return BYTE(Kernel::GreyLevel(RedOf(rgb), GreenOf(rgb), BlueOf(rgb))); }

// Whatever needs a plate of its own is listed, also where it looks like another colour.
bool IsSameColour(const CColour& known, const CColour& counted) {
    return known.IsSpotColour() == counted.IsSpotColour() && PrintsAs(counted, known);
}

// Pictures ask for each pixel, and to put the text of a value together takes long.
bool HaveOneName(const CColour& one, const CColour& other) {
    // Links are followed first, and the two locals stay in scope as long as a and b may refer to
    // what they hold.
    const auto     oneLinked = one.GetLinkedSpot(), otherLinked = other.GetLinkedSpot();
    const CColour &a = oneLinked ? *oneLinked : one, &b = otherLinked ? *otherLinked : other;
    // One real name is enough to make names decide, so a named colour never matches an unnamed
    // one. Only when both lack a name and their values differ is the text from GetName compared.
    const bool     named = !a.GetRealName().empty() || !b.GetRealName().empty();
    return named ? a.GetRealName() == b.GetRealName() : a.EqualColour(&b) || a.GetName() == b.GetName();
}

} // namespace

// Not symmetrical: the plate's colour chooses the test. For a plate that is no spot colour the
// kind of the other colour is not asked, which is why IsSameColour compares the kinds itself.
bool PrintsAs(const CColour& colour, const CColour& ofPlate) {
    return ofPlate.IsSpotColour() ? colour.IsSpotColour() && HaveOneName(colour, ofPlate)
                                  : ofPlate.EqualColour(&colour);
}

TOVIX_CLASS_IMPL(CDrawModeNone, CDrawMode::GetThisClass(), colourClassSchema)
TOVIX_CLASS_IMPL(CDrawModeInvert, CDrawMode::GetThisClass(), colourClassSchema)
TOVIX_CLASS_IMPL(CDrawModeMono, CDrawMode::GetThisClass(), colourClassSchema)
TOVIX_CLASS_IMPL(CDrawModeColourCount, CDrawMode::GetThisClass(), colourClassSchema)

std::unique_ptr<CDrawMode> CDrawModeNone::Clone() const { return std::make_unique<CDrawModeNone>(*this); }

// ---- Negatives

std::unique_ptr<CDrawMode> CDrawModeInvert::Clone() const { return std::make_unique<CDrawModeInvert>(*this); }

void CDrawModeInvert::Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour*,
                              const CColour*, int) const {
    for (BYTE* channel : {red, green, blue})
        *channel = 255 - *channel;
}

void CDrawModeInvert::Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black,
                              const CGDIColourTransform*, const CColour*, const CColour*, int) const {
    for (BYTE* ink : {cyan, magenta, yellow, black})
        *ink = 255 - *ink;
}

DWORD CDrawModeInvert::Process(const CColour& colour, const CGDIColourTransform* transform) const {
    // The complement also sets the unused top byte, which the mask clears: 0x0000FF becomes
    // 0xFFFF00.
    return ~colour.GetRGB(transform) & 0xFFFFFF;
}

COLORREF GetPaperColour(const CDrawMode* mode) {
    BYTE red = 255, green = 255, blue = 255;
    // Only modes without a blending mode are tried. The counting mode returns itself there and so
    // is passed over; white sent through it with null colours would be noted as an unknown colour.
    if (mode && !mode->GetBlendingMode())
        mode->Process(&red, &green, &blue, nullptr, nullptr, nullptr, 0);
    return RGB(red, green, blue);
}

// ---- Greys

CDrawModeMono::CDrawModeMono() { printName = u"X"; }

std::unique_ptr<CDrawMode> CDrawModeMono::Clone() const { return std::make_unique<CDrawModeMono>(*this); }

void CDrawModeMono::Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour*,
                            const CColour*, int) const {
    *red = *green = *blue = GreyOf(RGB(*red, *green, *blue));
}

void CDrawModeMono::Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black,
                            const CGDIColourTransform* transform, const CColour*, const CColour*, int) const {
    // Black alone is grey already and keeps its exact value; the way through RGB and back could
    // shift it.
    if (!(*cyan | *magenta | *yellow))
        return;
    DWORD rgb;
    // Without a transform, or when it answers false, the mapper fills rgb. The light is then
    // turned into ink, so a grey of 200 leaves 55 of black.
    if (!transform ||
        !transform->TransformCMYKColour(MakeKymc(*cyan, *magenta, *yellow, *black), &rgb, COLOR_RGB))
        rgb = CCMYK_Mapper::Instance()->CMYKToRgb(*cyan, *magenta, *yellow, *black);
    *cyan = *magenta = *yellow = 0;
    *black                     = 255 - GreyOf(rgb);
}

DWORD CDrawModeMono::Process(const CColour& colour, const CGDIColourTransform* transform) const {
    return GreyOf(colour.GetRGB(transform)) * 0x010101;
}

void CDrawModeMono::Process(CBitmap* bitmap, const CGDIColourTransform* transform,
                            const CColour* recolour) const {
    // The whole picture is turned grey in one call only when there is no recolouring and no
    // transparent colour. Otherwise the base goes through the pixels and keeps the transparent
    // colour in step with them.
    if (COLORREF key; recolour || (bitmap && bitmap->GetTransparencyColour(key)))
        CDrawMode::Process(bitmap, transform, recolour);
    else if (bitmap)
        Kernel::MakeGreyscale(*bitmap, *bitmap);
}

// ---- Counting

CDrawModeColourCount::CDrawModeColourCount(const CDrawModeColourCount& other)
    : CDrawMode(other), colours(CloneColours(other.colours)), unknownColours(other.unknownColours),
      findDarkest(other.findDarkest) {}

// The copy gets a mutex of its own. The list is read without locking, so no thread may still be
// drawing through this mode.
std::unique_ptr<CDrawMode> CDrawModeColourCount::Clone() const {
    return std::make_unique<CDrawModeColourCount>(*this);
}

std::unique_ptr<CColour> CDrawModeColourCount::GetUsedCol(int index) const {
    if (index < 0)
        AfxThrowInvalidArgException();
    return index < UsedColours() && colours[index] ? colours[index]->Clone() : nullptr;
}

void CDrawModeColourCount::Count(const CColour* recolour, const CColour* colour) const {
    const CColour* counted = recolour ? recolour : colour;
    if (counted && counted->IsRegistration())
        return;
    // Held for the search and the insertion together, so two threads cannot both add the same
    // colour.
    const std::scoped_lock lock(counting);
    // A pixel of a picture has no colour to list. While PostScript is drawn only a recolouring
    // counts, as it replaces whatever colour passes.
    if (!counted || (!recolour && IsDrawingPostscript())) {
        unknownColours = true;
        return;
    }
    for (const auto& known : colours)
        if (known && IsSameColour(*known, *counted)) {
            // Tints of 60, 20 and 40 in turn leave 20; without findDarkest the first, 60, stays.
            if (findDarkest && known->GetTint() > counted->GetTint())
                known->SetTint(counted->GetTint());
            return;
        }
    if (!counted->GetColour()) { // a broken link
        unknownColours = true;
        return;
    }
    // What a link leads to is stored instead of the link, so the tint of the colour that passed is
    // set on the copy afterwards.
    colours.push_back(counted->GetColour()->Clone());
    colours.back()->SetTint(counted->GetTint());
}

void CDrawModeColourCount::Process(BYTE*, BYTE*, BYTE*, const CGDIColourTransform*, const CColour* recolour,
                                   const CColour* colour, int) const {
    Count(recolour, colour);
}

void CDrawModeColourCount::Process(BYTE*, BYTE*, BYTE*, BYTE*, const CGDIColourTransform*,
                                   const CColour* recolour, const CColour* colour, int) const {
    Count(recolour, colour);
}

// Counts once for the whole picture without looking at its pixels: the recolouring if there is
// one, else an unknown colour.
void CDrawModeColourCount::Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const {
    Count(recolour, nullptr);
}

bool CDrawModeColourCount::GetProperties(IClassProperty* node) const {
    CDrawMode::GetProperties(node);
    CP_SaveTypeDefault(node, "FindDarkest", findDarkest);
    CP_SaveTypeDefault(node, "UnknownColoursUsed", unknownColours);
    SaveColours(node, "ColourArray", colours);
    return true;
}

bool CDrawModeColourCount::SetProperties(IClassProperty* node) {
    CDrawMode::SetProperties(node);
    CP_LoadTypeDefault(node, "FindDarkest", findDarkest);
    CP_LoadTypeDefault(node, "UnknownColoursUsed", unknownColours);
    LoadColours(node, "ColourArray", colours);
    return true;
}

// ---- Lists of colours

ColourList CloneColours(const ColourList& colours) {
    // Null entries are copied as null, so an index means the same in both lists.
    ColourList copies;
    for (const auto& colour : colours)
        copies.push_back(colour ? colour->Clone() : nullptr);
    return copies;
}

bool SaveColours(IClassProperty* node, const char* key, const ColourList& colours) {
    // An empty list leaves no child behind, and LoadColours does not touch its target when the
    // child is absent.
    if (!colours.empty())
        CP_SaveList(node, key, colours);
    return true;
}

bool LoadColours(IClassProperty* node, const char* key, ColourList& colours) {
    if (const IClassProperty* list = node->GetChild(key)) {
        const auto items = list->GetChildren(IClassProperty::ITEM_TAG);
        // Entries keep their stored positions, also after one that could not be read.
        colours.resize(items.size());
        for (size_t i = 0; i < items.size(); ++i)
            CP_LoadObject(items[i], nullptr, colours[i]);
    }
    return true;
}

} // namespace TovixGDI
