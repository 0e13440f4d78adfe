#include "src/fills/pictures/ReColourBitmapHelper.h"

#include "platform/pixels/Greys.h"
#include "platform/pixels/PixelRows.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/DrawMode.h"
#include "src/colour/RGBColour.h"
#include "src/fills/gradients/ColourIntPairs.h"
#include "src/fills/gradients/GradientTables.h"

#include <cstring>
#include <numeric>

namespace TovixGDI {

namespace {

using namespace TovixPixels;

constexpr int levels = 256;

template <class Colour>
int Lightness(Colour colour) {
    const unsigned grey =
        (30 * Channel(colour, 0) + 59 * Channel(colour, 1) + 11 * Channel(colour, 2) + 50) / 100;
    return grey >> (sizeof(Colour) * 2 - 8);
}

template <class Colour>
bool RecolourLight(const View& view, const std::vector<DWORD>& table) {
    constexpr int shift = sizeof(Colour) * 2 - 8;
    const bool    grey  = Describe(view.layout).model == Model::Grey;
    return ColourPass<Colour>(view, view, [&](Colour* colours, int count, int, int) {
        for (Colour& colour : std::span(colours, count)) {
            const DWORD    entry = table[Lightness(colour)];
            const unsigned red   = Channel(entry, 0) << shift;
            const unsigned green = Channel(entry, 1) << shift;
            const unsigned blue  = Channel(entry, 2) << shift;
            const unsigned mean  = (red + green + blue) / 3;
            const unsigned alpha = (Channel(entry, 3) << shift) * (Channel(colour, 3) >> shift) / 255;
            colour = grey ? Pack<Colour>(mean, mean, mean, alpha) : Pack<Colour>(red, green, blue, alpha);
        }
    });
}

bool RecolourInks(const View& view, const std::vector<DWORD>& table, const std::vector<BYTE>& opacities) {
    const int  bytes       = Describe(view.layout).bitsPerPixel / 8;
    const bool alphaInside = view.layout == Layout::Cmyka40;
    ParallelRows(view.height, view.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            BYTE* inks  = view.Row(y);
            BYTE* alpha = alphaInside ? inks + 4 : view.alpha ? view.AlphaRow(y) : nullptr;
            for (int x = 0; x < view.width; ++x, inks += bytes) {
                const int lightness = 255 - StrengthOf(inks[0], inks[1], inks[2], inks[3]);
                std::memcpy(inks, &table[lightness], sizeof(DWORD));
                if (alpha) {
                    *alpha = BYTE(*alpha * opacities[lightness] / 255);
                    alpha += alphaInside ? bytes : 1;
                }
            }
        }
    });
    return true;
}

// Each index goes to the visible entry that is nearest to its new colour.
bool RecolourIndices(const View& view, const std::vector<DWORD>& table) {
    const auto           palette = view.UsablePalette();
    std::vector<RGBQUAD> visible;
    std::vector<BYTE>    indexOfVisible;
    for (int index = 0; index < std::ssize(palette); ++index) {
        if (index != view.transparentIndex) {
            visible.push_back(palette[index]);
            indexOfVisible.push_back(BYTE(index));
        }
    }

    BYTE newIndex[levels];
    std::iota(std::begin(newIndex), std::end(newIndex), 0);
    PaletteFinder finder(visible);
    for (BYTE index : indexOfVisible)
        newIndex[index] = indexOfVisible[finder(table[Lightness<Colour32>(ToColour(palette[index]))])];
    return ChangeStored(view, nullptr, [&](uint64_t index) { return newIndex[BYTE(index)]; });
}

// All of a plate's ink, as its draw mode shows it, in the tint and opacity of the colour
std::unique_ptr<CColour> MakePlateColour(const CColour& colour, bool inks) {
    const std::unique_ptr<CColour> own = colour.NewAsUnlinked();
    std::unique_ptr<CColour>       full;
    if (inks)
        full = std::make_unique<CCMYKColour>(0xFFFFFFFF);
    else
        full = std::make_unique<CRGBColour>();
    full->SetTint(std::max<short>(own->GetTint(), 0));
    full->SetAlpha(own->GetAlpha());
    return full;
}

} // namespace

CReColourBitmapHelper::CReColourBitmapHelper(CBitmap* target, const CGDIColourTransform* transform,
                                             const CColour* colour, const CDrawMode* mode)
    : bitmap(target) {
    const bool     inks = IsInk(bitmap->GetIteratorType());
    ColourIntPairs stops;
    if (IsForItsPlate(mode, colour)) {
        stops.Add({*MakePlateColour(*colour, inks), 0});
    } else {
        stops.SetColourTransform(transform);
        stops.Add({*colour, 0});
    }
    if (inks) {
        stops.Add({CCMYKColour(), GradientEnd});
        table = CreateGradientPaletteKYMC(stops, levels);
        opacities.assign(levels, colour->GetAlpha());
    } else {
        stops.Add({CRGBColour(0xFFFFFF, {}, 0, colour->GetAlpha()), GradientEnd});
        table = CreateGradientPaletteRGBA(stops, levels);
    }
}

CReColourBitmapHelper::CReColourBitmapHelper(CBitmap* target, const CGDIColourTransform* transform,
                                             const ColourIntPairs& list)
    : bitmap(target) {
    ColourIntPairs stops = list;
    stops.SetColourTransform(transform);
    if (IsInk(bitmap->GetIteratorType())) {
        table     = CreateGradientKYMCTable(stops, levels, true);
        opacities = CreateGradientAlphaTable(stops, levels);
    } else {
        table = CreateGradientColourTable(stops, levels, false);
    }
}

bool CReColourBitmapHelper::ReColourBitmap() const {
    const View view = bitmap->GetView();
    if (view.IsEmpty() || table.empty())
        return false;
    if (IsInk(bitmap->GetIteratorType()))
        return RecolourInks(view, table, opacities);
    if (IsPalette(view.layout))
        return RecolourIndices(view, table);
    return IsWide(view.layout) ? RecolourLight<Colour64>(view, table) : RecolourLight<Colour32>(view, table);
}

} // namespace TovixGDI
