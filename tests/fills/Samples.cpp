/*
 * Builds the maps, pictures and fills that the tests share. The fill helpers build on one another:
 * MakePlaced lays out the controls, MakeColoured adds stops to that, MakeTiled adds a picture, and
 * MakeStretched turns the tiled fill into a stretched one. Drawn gets its map from MakeMap, so
 * whatever a fill leaves alone still holds the untouched byte when At or BytesOf reads it.
 */
#include "tests/fills/Samples.h"

#include "platform/pixels/PixelServices.h"

namespace test {

namespace {

const CRect inner(20, 20, 80, 80);

// The transforms apply from left to right: the centre moves to the origin, is scaled and turned
// there, and moves back. Corner (20, 20) becomes (-30, -30), then (-36, -27), which is 45 from the
// centre. That is less than 50, so the layout stays within the square of 100 whatever the angle.
template <class Kind>
CPtr<Kind> MakePlaced() {
    const auto fill = MakePtr<Kind>();
    fill->SetDefaultControls(inner);
    fill->Transform(T2DLtTranslate(-50, -50) + T2DLtScale(1.2, 0.9) + T2DLtRotate(2000) +
                    T2DLtTranslate(50, 50));
    return fill;
}

template <class Kind>
CPtr<Kind> MakeColoured() {
    const auto fill = MakePlaced<Kind>();
    // The middle stop lies at 4000 and not halfway, so a gradient that runs backwards differs from
    // the right one.
    fill->SetColourIntPairs(MakeStops({{red, 0}, {0x00FFFF, 4000}, {blue, 10000}}));
    return fill;
}

template <class Kind>
CPtr<Kind> MakeTiled(bool mirrored) {
    const auto fill = MakePlaced<Kind>();
    fill->SetBitmapForFill(MakePicture(40, 30, 24));
    fill->SetWantInvertedTiling(mirrored);
    return fill;
}

template <class Kind>
CPtr<Kind> MakeStretched() {
    const auto fill = MakeTiled<Kind>(false);
    // This replaces the turned layout from MakePlaced, so it has to come last.
    fill->SetControlsForNonTiling(CRect(0, 0, 100, 100));
    return fill;
}

// Fills by pitch and not by width, so any padding at the end of the rows is set too.
void SetAll(const CBitmap& bitmap) {
    const TovixPixels::View view = bitmap.GetView();
    std::memset(view.bits, untouched, view.pitch * view.height);
}

} // namespace

CPtr<CMemoryBitmapAlpha> MakeMap(int width, int height, int bits, Order::Type order, bool plane) {
    const auto map = MakePtr<CMemoryBitmapAlpha>();
    map->Create(width, height, bits, order);
    SetAll(*map);
    // The plane is a bitmap of its own, which filling the colours does not reach.
    if (plane)
        SetAll(*map->GetAlpha(true));
    return map;
}

CPtr<CMemoryBitmapAlpha> Drawn(const CFill& fill, int width, int height, int bits, Order::Type order,
                               bool plane) {
    const auto map = MakeMap(width, height, bits, order, plane);
    // A fatal assertion is not possible in a function that returns a value, so a failed draw is
    // only recorded and the caller still gets its map.
    EXPECT_TRUE(fill.Draw(map.get(), {}, nullptr)) << NameOf(fill);
    return map;
}

DWORD At(const CBitmap& map, int x, int y) {
    // Starting from zero matters for pixels of fewer than four bytes: an 8-bit pixel of 60 reads
    // as 60, and a 24-bit one has a top byte of 0.
    DWORD word = 0;
    std::memcpy(&word, map.GetBits({x, y}), std::min(map.GetBytesPerPixel(), 4));
    return word;
}

std::vector<BYTE> BytesOf(const CBitmap& map) {
    std::vector<BYTE> bytes(map.GetBits(), map.GetBits() + map.GetTotalBytes());
    if (const CBitmap* plane = map.GetAlpha())
        bytes.insert(bytes.end(), plane->GetBits(), plane->GetBits() + plane->GetTotalBytes());
    return bytes;
}

ColourIntPairs MakeStops(std::initializer_list<std::pair<COLORREF, int>> list) {
    ColourIntPairs stops;
    for (const auto& [colour, value] : list)
        stops.Add({CRGBColour(colour), value});
    return stops;
}

CPtr<CBitmap> MakePicture(int width, int height, int bits, Order::Type order) {
    CMemoryBitmap colours(width, height, 32, Order::Rgb);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // RGB puts red in the lowest byte, as this bitmap's order does, so the word can be
            // copied whole. A width of 4 gives reds of 0, 63, 127 and 191; 255 is never reached.
            const DWORD word = 0xFF000000 | RGB(x * 255 / width, y * 255 / height,
                                                2 * x < width && 2 * y < height ? 255 : 0);
            std::memcpy(colours.GetBits({x, y}), &word, sizeof word);
        }
    const auto picture = MakePtr<CMemoryBitmap>(width, height, bits, order);
    // Converting from one master keeps pictures of the same size alike in each layout, apart from
    // what a layout cannot hold.
    Kernel::CopyPixels(*picture, colours);
    return picture;
}

std::vector<CPtr<CFill>> MakeEveryFill() {
    const auto repeating = MakeColoured<CFillLinear>();
    repeating->SetRepeat(true);
    const auto triangles = MakePlaced<CFillThreeColour>();
    triangles->SetTiled(true);
    const auto squares = MakePlaced<CFillFourColour>();
    squares->SetTiled(true);
    const auto plasma = MakeColoured<CFillFractal>();
    plasma->SetSeed(7);
    plasma->SetGrain(25);
    plasma->SetResolution(64);
    plasma->SetTileInverted(true);

    const TCInterpolater halfWay(0, 1, 2);
    // Kinds that can repeat appear both plain and repeated, as the two settings draw differently.
    return {MakePtr<CFillSolid>(RGB(230, 120, 20)),
            MakeColoured<CFillLinear>(),
            repeating,
            MakeColoured<CFillEllipse>(),
            MakeColoured<CFillRadial>(),
            MakeColoured<CFillConical>(),
            MakeColoured<CFillSquare>(),
            plasma,
            MakePlaced<CFillThreeColour>(),
            triangles,
            MakePlaced<CFillFourColour>(),
            squares,
            MakeTiled<CFillBitmap>(false),
            MakeTiled<CFillBitmap>(true),
            MakeStretched<CFillBitmap>(),
            MakeColoured<CFillSquare>()->MakeTween(MakeColoured<CFillConical>().get(), &halfWay)};
}

std::vector<CPtr<CFill>> MakeEveryTransparency() {
    const TCInterpolater halfWay(0, 1, 2);
    return {MakePtr<CTransparencyFlat>(100),
            MakePlaced<CTransparencyLinear>(),
            MakePlaced<CTransparencyEllipse>(),
            MakePlaced<CTransparencyRadial>(),
            MakePlaced<CTransparencyConical>(),
            MakePlaced<CTransparencySquare>(),
            MakePlaced<CTransparencyFractal>(),
            MakePlaced<CTransparencyThreePoint>(),
            MakePlaced<CTransparencyFourPoint>(),
            MakeTiled<CTransparencyBitmap>(true),
            MakeStretched<CTransparencyBitmap>(),
            MakePtr<CTransparencyTween>(&halfWay, MakePlaced<CTransparencyLinear>().get(),
                                        MakePlaced<CTransparencyRadial>().get())};
}

std::vector<CPtr<CFill>> MakeEveryKind() {
    std::vector<CPtr<CFill>> all = MakeEveryFill();
    std::ranges::copy(MakeEveryTransparency(), std::back_inserter(all));
    return all;
}

} // namespace test
