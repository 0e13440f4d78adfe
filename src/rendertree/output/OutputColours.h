// What both roads to a device do about its colour space, and about gradients that it cannot draw
#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/Colour.h"
#include "src/fills/FillSolid.h"
#include "src/rendertree/output/RenderTreeDeviceSettings.h"

namespace TovixGDI {

// By its layout alone: inks fit Spot, whichever are used.
bool FitsColourSpace(const CBitmap&, RenderTreeDeviceSettings::ColourSpace);

// Has a picture that fits to pass a profile, so that it agrees with the shapes beside it? The transform may
// be null.
bool NeedsProfile(const CBitmap&, RenderTreeDeviceSettings::ColourSpace, const CGDIColourTransform*);

// Is all of it without a colour, or of opacity 0?
bool ShowsNothing(const CGDIBrush&, const CGDIPen&);

// Copies, which keep the alpha of a transparent source. Null: there is no memory.
Kernel::CPtr<CBitmap> MakeGreyCopy(const CBitmap&);
Kernel::CPtr<CBitmap> MakeBlackInkCopy(const CBitmap&, bool alwaysWithAlpha = false);

// What all colours pass on their way to an output of greys, or of black ink alone. Null: it has colours.
const CDrawMode* GetModeForColourSpace(RenderTreeDeviceSettings::ColourSpace);

// ---- Draw modes, for devices that are given light and no inks. A plate shows its ink as greys.

inline COLORREF GreyOfInk(BYTE ink) { return (255 - ink) * 0x010101u; }

// Of shapes, lines and text. The transform leads to inks for a plate, as for what is flattened.
COLORREF GetPrintedColour(const CColour&, const FillDrawing& rules);

// One plate of a picture in inks, as greys, with its alpha. Null: there is no memory.
Kernel::CPtr<CBitmap> MakePlate(const CDrawMode&, const CBitmap&);

// Of what was drawn through the mode's blending mode: in inks if the mode separates. Null: the mode gives
// nothing, or there is no memory.
Kernel::CPtr<CBitmap> FinishBlended(const CDrawMode&, Kernel::CPtr<CBitmap>, const CGDIColourTransform*);

// ---- Gradients

// Devices take a gradient's stops as render contexts do. This answers one that has them where a recorded page
// shows them: of two neither's own place counts there, and of more the last one's does too. Null: it is the
// same.
Kernel::CPtr<const CFill> PlaceStopsOfPage(const CFill&);

// For composite devices: one for every 500 units of the diagonal, or of the way round, but no more than there
// are levels between the stops
int CountBands(const CFill&, CRect onDevice);

// Bands are cut to an area even-odd; this makes one of another fill mode fit for that. False: it is empty.
bool PrepareForBands(T2DPolyPolygon&, int fillMode);

// As CFill::GetPolyPolygons, for a gradient that will be drawn under that transform. Bitmaps map its control
// points first, so where angles change its bands are not merely the mapped ones. The bands of a plate are
// greys. Answers the transform from the units of the bands to the gradient's, which may be too coarse for
// them.
[[nodiscard]] T2DLtGeneral MakeBands(const CFill&, T2DOutline*, BandColours&, CFill::BandRequest,
                                     const FillDrawing&, const T2DLtGeneral& toDevice);

// draw(polygons, brush) for the bands of a gradient in the order of painting, while it answers true. The
// polygons are to be filled even-odd.
template <class Draw>
void ForEachBand(const T2DOutline& bands, const BandColours& colours, Draw draw) {
    for (size_t i = std::min(bands.items.size(), colours.size()); i-- > 0;) {
        if (bands.items[i].polygons.IsEmpty())
            continue;
        const auto fill = Kernel::MakePtr<CFillSolid>(*colours[i]);
        fill->GetColour()->SetDeviceCol(); // it has passed the profile, which no copy of a colour knows
        const CGDIBrush brush(fill.get(), nullptr);
        if (!draw(bands.items[i].polygons, brush))
            return;
    }
}

} // namespace TovixGDI
