#include "src/fills/pictures/FillFractal.h"

#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/bitmaps/Bitmap.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/gradients/GradientTables.h"
#include "src/fills/gradients/InkStops.h"
#include "src/fills/pictures/FillBitmapHelper.h"
#include "src/fills/pictures/Plasma.h"

namespace TovixGDI {

namespace {

template <class Pixel>
void Paint(BYTE* bits, const std::vector<BYTE>& plasma, const std::vector<Pixel>& palette) {
    std::ranges::transform(plasma, reinterpret_cast<Pixel*>(bits), [&](BYTE cell) { return palette[cell]; });
}

std::vector<BYTE> GetAlphas(const std::vector<DWORD>& palette) {
    std::vector<BYTE> alphas(palette.size());
    std::ranges::transform(palette, alphas.begin(), [](DWORD colour) { return BYTE(colour >> 24); });
    return alphas;
}

// The tile is a map of that format, whose rows have no gaps.
void PaintTile(const TovixPixels::View& tile, SpanFormat format, const std::vector<BYTE>& plasma,
               const ColourIntPairs& stops) {
    if (format == SpanFormat::Opacity)
        return Paint(tile.bits, plasma, CreateGradientPaletteLevels(stops, 256));
    if (format == SpanFormat::Cmyk) {
        if (tile.alpha)
            Paint(tile.alpha, plasma, GetAlphas(CreateGradientPaletteRGBA(stops, 256)));
        return Paint(tile.bits, plasma,
                     CreateGradientPaletteKYMC(MakeInkStops(stops, LastStop::InItsPlace), 256));
    }
    std::vector<DWORD> palette = CreateGradientPaletteRGBA(stops, 256);
    if (format == SpanFormat::Bgra)
        std::ranges::transform(palette, palette.begin(), SwapKeepingAlpha);
    Paint(tile.bits, plasma, palette);
}

} // namespace

TOVIX_CLASS_IMPL(CFillFractal, CFillGradient::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CTransparencyFractal, CFillFractal::GetThisClass(), 10)

CFillFractal::CFillFractal() { CFillFractal::SetDefaultControls(GetDefaultControlRect()); }

std::unique_ptr<SpanSource> CFillFractal::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                  const CRect& area) const {
    const Points at = GetDevicePoints(drawing);
    const bool   coincide =
        at[0].Round() == at[1].Round() || at[0].Round() == at[2].Round() || at[1].Round() == at[2].Round();
    if (coincide || stops.empty() || resolution < 2 || resolution > mostCells)
        return MakeBlankSource();

    const auto tile = CreateSpanMap(format, {resolution, resolution}, HasAlphaChannel());
    if (!tile)
        return nullptr;
    const auto plasma = GetPlasma({seed, grain}, resolution, format == SpanFormat::Opacity);
    PaintTile(tile->GetView(), format, *plasma, GetProcessedStops(drawing));

    CFillBitmapHelper helper;
    helper.centre    = GetCentre();
    helper.radius1   = GetHorizontal();
    helper.radius2   = GetVertical();
    helper.mirrored  = tileInverted;
    helper.transform = drawing.transform;
    return helper.PrepareTiled(tile->GetView(), format, area);
}

void CFillFractal::MoveTowards(const CFillFractal& to, const TCInterpolater* place) {
    ShapedGradient::MoveTowards(to, place);
    grain = place->Between(grain, to.grain);
    seed  = place->Between(seed, to.seed);
}

const TovixFields::List<CFillFractal>& CFillFractal::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CFillFractal> list{
        Field(&CFillFractal::grain, "grain").Default(defaultGrain), Field(&CFillFractal::seed, "seed"),
        Field(&CFillFractal::resolution, "resolution").Default(defaultResolution),
        Field(&CFillFractal::tileInverted, "tileInverted")};
    return list;
}

bool CFillFractal::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    return ShapedGradient::IsEqual(other, flag) &&
           Fields().Equal(*this, static_cast<const CFillFractal&>(other));
}

void CFillFractal::Serialize(CArchive& archive) {
    ShapedGradient::Serialize(archive);
    TCFF::SerializeAsWord(archive, grain);
    TCFF::SerializeAsWord(archive, seed);
    TCFF::SerializeAsWord(archive, resolution);
    TCFF::SerializeAsBool(archive, tileInverted);
}

bool CFillFractal::GetProperties(IClassProperty* node) const {
    return ShapedGradient::GetProperties(node) && Fields().Save(node, *this);
}

bool CFillFractal::SetProperties(IClassProperty* node) {
    return ShapedGradient::SetProperties(node) && Fields().Load(node, *this);
}

} // namespace TovixGDI
