#include "src/composite/CompositeDevice.h"

#include "src/attributes/FineLine.h"
#include "src/bitmaps/Copies.h"
#include "src/colour/Colour.h"
#include "src/colour/DrawModes.h"
#include "src/composite/BitmapCensus.h"
#include "src/lines/LineStyle.h"
#include "src/pixelops/Picking.h"
#include "src/rendertree/output/OutputColours.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using Transparency = RenderTreeDeviceSettings::Transparency;

size_t CountColours(const CBitmap* bitmap) {
    ColourCensus census(256);
    CollectBitmapColours(bitmap, census);
    return census.GetKeys().size();
}

} // namespace

TOVIX_ABSTRACT_CLASS_IMPL(CCompositeDevice, CDevice::GetThisClass(), 0)

CCompositeDevice& CCompositeDevice::operator=(const CDevice& other) {
    CDevice::operator=(other);
    if (const auto* composite = dynamic_cast<const CCompositeDevice*>(&other)) {
        pdfSettings        = composite->pdfSettings;
        fontMap            = composite->fontMap;
        polyFillMode       = composite->polyFillMode;
        fillUnclosedCurves = composite->fillUnclosedCurves;
    }
    return *this;
}

TagPolyFillMode CCompositeDevice::SetPolygonFillMode(TagPolyFillMode mode) {
    const int previous = std::exchange(polyFillMode, mode == TagPolyFillMode::Winding ? WINDING : ALTERNATE);
    return previous == ALTERNATE ? TagPolyFillMode::Alternate : TagPolyFillMode::Winding;
}

bool CCompositeDevice::IsSoftClip(const ClipParameters* clip) const {
    return HasFeatheredClipArea() || (clip && (clip->feather > 0 || (clip->edge && clip->edge->IsStroke())));
}

bool CCompositeDevice::IsStretched() const { return TovixGDI::IsStretched(GetCurrentTransform()); }

bool CCompositeDevice::KeepsSpotColours() const {
    return GetSettingsInForce().retainSpotColour && !IsPlate(GetDrawMode()) && !IsNegative(GetDrawMode());
}

bool CCompositeDevice::CanAlphaTransparency() const {
    return pdfSettings && pdfSettings->GetTransparency() == Transparency::Alpha;
}

bool CCompositeDevice::CanMaskOrAlphaTransparency() const {
    return CanAlphaTransparency() || (pdfSettings && pdfSettings->GetTransparency() == Transparency::Mask);
}

bool CCompositeDevice::IsShownInInks(const CColour& colour) const {
    return GetSettingsInForce().colourSpace == CompositeSettings::ColourSpace::Native
               ? colour.IsCMYKPreferred()
               : IsCMYK();
}

std::unique_ptr<CColour> CCompositeDevice::ProcessDeviceColour(const CColour* colour) const {
    return colour ? ProcessDeviceColour(colour, IsShownInInks(*colour)) : nullptr;
}

std::unique_ptr<CColour> CCompositeDevice::ProcessDeviceColour(const CColour* colour, bool cmyk) const {
    if (!colour)
        return nullptr;
    if (KeepsSpotColours() && colour->IsSpotColour() && !GetReColour()) {
        auto linked = colour->GetLinkedSpot();
        return linked ? std::move(linked) : colour->Clone();
    }
    return CDevice::ProcessDeviceColour(colour, cmyk);
}

bool CCompositeDevice::PolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    return PolyPolygon(points.data(), counts.data(), int(counts.size()), true);
}

// ---- What a bitmap holds

auto CCompositeDevice::GetTransparencyType(const CBitmap* bitmap) -> BT_Type {
    if (!bitmap || !bitmap->IsTransparent())
        return BT_None;
    // Palettes have only holes, unless they come with a plane.
    if (bitmap->GetBitsPerPixel() <= 8 && !bitmap->GetView().alpha)
        return BT_TwoLevel;
    switch (TovixGDI::GetTransparencyType(GetDrawnPixels(*bitmap))) {
    case TransparencyType::Graded:
        return BT_Graded;
    case TransparencyType::AllOrNothing:
        return BT_TwoLevel;
    default:
        return BT_None;
    }
}

int CCompositeDevice::GetFlatOpacity(const CBitmap* bitmap) {
    if (!bitmap || !bitmap->IsTransparent() || bitmap->GetBitsPerPixel() <= 8)
        return -1;
    const TovixPixels::View view    = GetDrawnPixels(*bitmap);
    const int               opacity = TovixGDI::GetFlatOpacity(view);
    return opacity > 0 && TovixPixels::IsWide(view.layout) ? opacity >> 8 : opacity;
}

const PDFImageSettings* CCompositeDevice::GetPDFImageSettings(const CBitmap* bitmap, bool) const {
    const size_t colours = CountColours(bitmap);
    return &GetSettingsInForce().images[colours <= 2 ? 2 : colours <= 256 ? 1 : 0];
}

int CCompositeDevice::GetMinimumBitmapDepth(const CBitmap* bitmap, bool atMost8) const {
    const size_t colours = CountColours(bitmap);
    if (colours <= 256)
        return colours <= 2 ? 1 : colours <= 16 ? 4 : 8;
    if (atMost8 || bitmap->IsMono())
        return 8;
    if (bitmap->IsCMYK())
        return 32;
    return bitmap->GetBitsPerPixel() == 32 ? 24 : bitmap->GetBitsPerPixel();
}

bool CCompositeDevice::IsCcittCompatible(const CBitmap* bitmap) const {
    ColourCensus census(2);
    return bitmap && !bitmap->IsCMYK() && CollectBitmapColours(bitmap, census) &&
           std::ranges::all_of(census.GetKeys(), [](DWORD key) { return key == 0 || key == 0xFFFFFF; });
}

} // namespace TovixGDI
