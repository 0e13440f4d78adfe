/*
 * Chooses the span source that paints a given fill. CreateFillSpanConverter tries the kinds the
 * render target draws itself, namely solid colours, pictures, plasmas and plain gradients, and
 * leaves the rest to the fill's own Prepare. The order of its tests matters, since an earlier one
 * takes a fill away from the later ones. GetSpanColour turns single colours into the form that the
 * requested format uses.
 */
#include "src/rendertarget/FillSpanSources.h"

#include "src/colour/ColourProcessing.h"
#include "src/fills/FillSolid.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/FillFractal.h"
#include "src/fills/pictures/PictureInks.h"

namespace TovixGDI {
namespace {

// The fill draws itself. In inks it mixes those of its stops, as on render contexts: those that were chosen
// are kept, and the mapper's formulas would turn the dark colours between them green. A transparency that is
// given as a fill has greys and no inks.
std::unique_ptr<SpanSource> CreateOwnSpanSource(const CFill& fill, const FillSpanRequest& request) {
    if (request.area.IsRectEmpty())
        return nullptr;
    // Such a fill is prepared in RGB first and its finished spans are then turned into inks.
    const bool throughRgb = request.format == SpanFormat::Cmyk && fill.IsTransparency();
    auto       source     = fill.Prepare({.transform       = request.transform,
                                          .colourTransform = request.colourTransform,
                                          .drawMode        = request.drawMode,
                                          .shape           = request.shape},
                               throughRgb ? SpanFormat::Rgba : request.format, request.area);
    // A null source is passed on as null and not wrapped.
    if (source && throughRgb)
        return MakeInkSource(std::move(source), request.colourTransform);
    return source;
}

// Recolouring and shade are what the target's own pictures can take.
bool IsAdjustedFurther(const CFillBitmap& picture) {
    if (picture.GetImageAdjustments())
        return true;
    // Spares the clone below for pictures without adjustments.
    if (!picture.HasAdjustments())
        return false;
    // Recolouring and shade are cleared on a clone, leaving the fill itself untouched. Whatever
    // adjustment remains is one the target cannot take.
    const auto rest = boost::static_pointer_cast<CFillBitmap>(picture.CloneWithAdjustments());
    rest->SetReColour(nullptr);
    rest->SetShade(0);
    return rest->HasAdjustments();
}

} // namespace

SpanColour GetSpanColour(const CColour& colour, SpanFormat format, const CGDIColourTransform* transform,
                         const CDrawMode* mode) {
    // In a grey all channels are equal, so blue stands for the level: 0x808080 gives colour 0 and
    // alpha 128.
    if (format == SpanFormat::Opacity)
        return {0, BlueOf(colour.GetRGB(transform))};
    if (mode) {
        const bool  inks = format == SpanFormat::Cmyk;
        const DWORD word = GetProcessedColourValue(nullptr, transform, inks, colour, nullptr, mode, 0);
        // Processed inks are reversed to match the word of the other path; of RGB the top byte is
        // cleared, as alpha travels separately.
        return {inks ? ReverseInks(word) : word & 0xFFFFFF, BYTE(colour.GetAlpha())};
    }
    return {format == SpanFormat::Cmyk ? colour.GetCMYK(transform) : colour.GetRGB(transform) & 0xFFFFFF,
            BYTE(colour.GetAlpha())};
}

std::unique_ptr<SpanSource> CreateSolidSpanSource(SpanColour colour, SpanFormat format) {
    // An Rgba word carries the alpha within it, and the alpha is handed over separately as well.
    return MakeFlatSource(format == SpanFormat::Rgba ? colour.GetRgba() : colour.colour, colour.alpha);
}

std::unique_ptr<SpanSource> CreateFillSpanConverter(const CFill* fill, const FillSpanRequest& request) {
    if (!fill || fill->IsNone())
        return nullptr;
    // A solid used as a transparency is passed over here and ends at its own source below.
    if (const auto* solid = dynamic_cast<const CFillSolid*>(fill);
        solid && request.format != SpanFormat::Opacity)
        return CreateSolidSpanSource(
            GetSpanColour(*solid->GetColour(), request.format, request.colourTransform, request.drawMode),
            request.format);
    // Of a paper texture the greys count, whatever the layout of its picture.
    if (const auto* picture = dynamic_cast<const CFillBitmap*>(fill);
        picture &&
        (request.format == SpanFormat::Opacity ? fill->IsTransparency()
                                               : !(request.drawMode || IsAdjustedFurther(*picture))))
        return CreateBitmapFillSpanSource(*picture, request);
    const auto* gradient = dynamic_cast<const CFillGradient*>(fill);
    // Must come before the test of the shape, which would otherwise send these gradients to the
    // target's own source.
    if (gradient && (gradient->HasAdjustments() || gradient->HandlesCoincide()))
        return CreateOwnSpanSource(*fill, request);
    if (const auto* plasma = dynamic_cast<const CFillFractal*>(fill))
        return CreatePlasmaSpanSource(*plasma, request);

    const auto*          linear  = dynamic_cast<const CFillLinear*>(fill);
    const Fill::FillType shape   = fill->GetFillType();
    // Repeating is left to the fill itself. A transparency's repeat flag does not count, so it can
    // still take the target's source.
    const bool           repeats = linear && linear->GetRepeat() && !linear->IsTransparency();
    if (gradient && !repeats && (shape == Fill::Linear || shape == Fill::Radial || shape == Fill::Ellipse))
        return CreateGradientSpanSource(*gradient, request);
    return CreateOwnSpanSource(*fill, request);
}

} // namespace TovixGDI
