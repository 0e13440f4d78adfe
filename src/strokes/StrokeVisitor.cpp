/*
 * Gives stroke visitors their common ground: a box that grows with what is handed in, factors for
 * width and opacity along the path, and textures picked and tinted to suit the stroke. SetPressure
 * flattens the profile's curve with the source half width and resolution in force at that moment,
 * so both must be set before it. GetResponse then reads that one curve for width and for opacity,
 * each with its own scale.
 */
#include "src/strokes/StrokeVisitor.h"

#include "platform/pixels/PixelServices.h"
#include "platform/raster/Colourise.h"
#include "src/attributes/Pen.h"
#include "src/fills/FillSolid.h"
#include "src/lines/PressureCurve.h"
#include "src/lines/PressureProfile.h"
#include "src/strokes/StrokeOutput.h"
#include "src/strokes/StrokePressure.h"

#include <algorithm>

namespace TovixGDI {

CStrokeVisitor::CStrokeVisitor(IDrawingLineRenderer* through, const CStroke& drawn, bool)
    : stroke(&drawn), renderer(through) {}

// ---- The box

void CStrokeVisitor::SetBBox(const T2DDblRect& rect) {
    box      = rect;
    boxValid = true;
}

void CStrokeVisitor::ExtendBBox(const T2DDblPoint& point) {
    ExtendBBox(T2DDblRect(point.x, point.x, point.y, point.y));
}

void CStrokeVisitor::ExtendBBox(const T2DDblRect& rect) {
    // Until boxValid is set the box holds no bounds to unite with, so the first rectangle replaces
    // it.
    if (boxValid)
        box |= rect;
    else
        SetBBox(rect);
}

T2DDblRect CStrokeVisitor::GetSrcBBox() const {
    return renderer ? renderer->GetRasterTransform().GetInverse().ApplyToDRect(box) : box;
}

bool COutlineGeneratorStroke::GetBounds(T2DDblRect& out) const {
    if (!visitor || !visitor->IsBBoxValid())
        return false;
    out = part ? T2DDblRect(*part) : visitor->GetBBox();
    return true;
}

bool COutlineGeneratorStroke::GetBounds(CRect& out) const {
    T2DDblRect exact;
    if (!GetBounds(exact))
        return false;
    out = exact.RoundOut();
    return true;
}

// ---- Pressure

void CStrokeVisitor::SetPressure(const CPressureProfile* profile, double length) {
    // With no curve held, GetResponse returns 1 and reads neither range nor scales, so those of an
    // earlier profile may stay.
    pressures.reset();
    if (!profile)
        return;
    upper        = profile->GetRangeUpper();
    lower        = profile->GetRangeLower();
    widthScale   = profile->GetScaleWidth();
    opacityScale = profile->GetScaleOpacity();
    if (!profile->GetProfile())
        return;
    const T2DArrayDblPoint points = FlattenPressureCurve(*profile->GetProfile(), length, sourceWidth,
                                                         resolution, std::abs(upper - lower));
    if (!points.empty())
        pressures.emplace(points, false);
}

double CStrokeVisitor::GetResponse(double t, double scale) const {
    if (!pressures)
        return 1;
    // Where the range has no extent the curve cannot matter: the bound itself is the factor, and
    // the scale does not apply.
    if (std::abs(upper - lower) <= CLineStyle::epsilon)
        return upper;
    // The curve's height is a share of the range: with lower 0.2, upper 1 and a height of 0.5, the
    // value passed on is 0.6.
    return GetPressureResponse(std::clamp(Between(lower, upper, pressures->GetPointAtParam(t).y), 0.0, 1.0),
                               scale);
}

// ---- Textures

const CBitmap* CStrokeVisitor::GetStrokeTexture(int index) const {
    // destWidth is half the width, so 40.3 asks for a copy 81 high, while 10 gives 20 and is
    // raised to 32.
    return stroke->GetTexture(index, std::max(RoundHalfUp(2 * destWidth), leastCopy));
}

const CBitmap* CStrokeVisitor::GetRecolouredStrokeTexture(int                         index,
                                                          const IDrawingLineRenderer* through) const {
    const CBitmap* const texture = GetStrokeTexture(index);
    const CGDIPen* const pen     = through ? through->CurrentPen() : nullptr;
    const auto* const    fill    = pen ? dynamic_cast<const CFillSolid*>(pen->GetFill()) : nullptr;
    if (!HasPixels(texture) || IsInkTexture(*texture) || !fill)
        return texture;

    const auto [hue, saturation, lightness] = Kernel::RGBToHSL(fill->GetRGBColour());
    const tagHslColour colour{RoundHalfUp(hue), RoundHalfUp(saturation * 100), RoundHalfUp(lightness * 100)};
    auto& [bitmap, madeFor] = recoloured[index];
    // One copy is held per index and replaced when the rounded colour differs, so a pointer
    // returned earlier should not be kept across a change of pen.
    if (!bitmap || madeFor != colour) {
        const auto copy =
            Kernel::MakePtr<CMemoryBitmap>(texture->Width(), texture->Height(), 32, Kernel::ColourOrder::Bgr);
        Kernel::CopyPixels(*copy, texture->GetSourceView());
        if (!texture->GetSourceView().HasTransparency())
            Kernel::SetAlpha(*copy, 255); // bytes that meant nothing would count here
        ColouriseBitmap(copy.get(), colour);
        bitmap  = copy;
        madeFor = colour;
    }
    return bitmap.get();
}

void CStrokeVisitor::ColouriseBitmap(CBitmap* bitmap, const tagHslColour& colour) {
    if (bitmap)
        Colourise(*bitmap, colour.hue, colour.saturation);
}

} // namespace TovixGDI
