// A plasma map, coloured by the stops and repeated smoothly over the plane
#include "platform/raster/Plane.h"
#include "src/fills/pictures/FillFractal.h"
#include "src/fills/pictures/Plasma.h"
#include "src/rendertarget/ColourRamp.h"
#include "src/rendertarget/pictures/BitmapSpanSource.h"

#include <cstring>

namespace TovixGDI {
namespace {

// Looks up each map value in the ramp and writes the pixels in one run, so the map must hold side
// * side values, row by row, and the rows of the tile must follow each other without gaps.
TovixPixels::View MakeTile(const std::vector<BYTE>& plasma, int side, const ColourRamp& ramp,
                           SpanFormat format) {
    using TovixPixels::Layout;
    const Plane tile(CRect(0, 0, side, side), format == SpanFormat::Opacity ? Layout::Grey8
                                              : format == SpanFormat::Cmyk  ? Layout::Cmyka40
                                                                            : Layout::Rgb32);
    BYTE*       pixel = tile.view.bits;
    for (const BYTE value : plasma) {
        // Alpha is the last byte of each layout, and what precedes it is colour: three bytes for
        // RGB, four for inks, none for Grey8, which keeps alpha alone.
        std::memcpy(pixel, &ramp[value].colour, tile.pixelSize - 1);
        pixel += tile.pixelSize;
        pixel[-1] = ramp[value].alpha;
    }
    return tile.view;
}

} // namespace

// Null means that there is nothing to paint with: no stops, too large a side, or a transform
// without an inverse.
std::unique_ptr<SpanSource> CreatePlasmaSpanSource(const CFillFractal& fill, const FillSpanRequest& request) {
    const int side = fill.GetResolution();
    if (fill.GetColourIntPairs().empty() || side > CFillFractal::mostCells)
        return nullptr;
    const ColourRamp ramp =
        MakeColourRamp(fill.GetColourIntPairs(), request.format, request.colourTransform, request.drawMode);
    // A single cell has no pattern, so the ramp's first entry fills the area.
    if (side < 2)
        return CreateSolidSpanSource(ramp.front(), request.format);

    const double middle = side / 2.0;
    T2DLtGeneral toPixels;
    // Ties the tile's centre, the middle of its right edge and the middle of its top edge to the
    // fill's three points. With side 256 these are (128, 128), (256, 128) and (128, 0), so the
    // tile is twice as wide as the way from centre to horizontal point.
    toPixels.Set({middle, middle}, {double(side), middle}, {middle, 0},
                 request.transform.ApplyTo(fill.GetCentre()), request.transform.ApplyTo(fill.GetHorizontal()),
                 request.transform.ApplyTo(fill.GetVertical()));
    // Three points on one line, for instance, leave no way back from the device to the tile, which
    // the converter needs.
    if (!toPixels.HasInverse())
        return nullptr;

    const auto plasma = GetPlasma({fill.GetSeed(), fill.GetGrain()}, side, true);
    return CreateBitmapFillSpanConverter(MakeTile(*plasma, side, ramp, request.format),
                                         BitmapFillExtendMode::Repeat, RenderTargetBitmapQuality::Bilinear,
                                         toPixels.GetInverse(), {request.format, {}, request.area});
}

} // namespace TovixGDI
