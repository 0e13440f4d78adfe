// Borders of nine tiles
#include "tests/strokes/Strokes.h"

#include "src/render/BorderLayout.h"

namespace strokes {
namespace {

using namespace BorderFlags;

// Bounds this far beyond the 1000 by 600 box of LayOut cut nothing away, so a test sees every
// piece unless it passes a smaller visible area.
constexpr double everywhere = 1e9;

// Lays out one fixed box and keeps the pieces of a single tile, or all of them when tile is
// negative. The first band is 40 wide for its fraction 0.2, which makes 200 units to the whole
// picture: the other bands become 50, 60 and 70. The visible area gives each axis as its low and
// then its high end.
std::vector<BorderPiece> LayOut(RC_BorderFlags flags, int tile = -1,
                                const T2DDblRect& visible = {-everywhere, everywhere, -everywhere,
                                                             everywhere}) {
    auto pieces = LayOutBorder({CRect(0, 0, 1000, 600), {0.2, 0.25, 0.3, 0.35}, 40, 1, flags}, visible);
    std::erase_if(pieces, [&](const BorderPiece& piece) { return tile >= 0 && piece.tile != tile; });
    return pieces;
}

double WidthOf(const BorderPiece& piece) { return piece.place.right - piece.place.left; }
double HeightOf(const BorderPiece& piece) { return piece.place.bottom - piece.place.top; }

// Tile i has the green 20 i; red grows to the right and blue downwards.
struct Tube : IPictureTube {
    // Every pixel tells its tile and its place in it, so a swapped, turned or mirrored tile shows
    // in the channels. Pixel 45 is row 2, column 5: blue 20, red 50. A count below nine leaves out
    // the last tiles.
    explicit Tube(int count = 9) {
        for (int i = 0; i < count; ++i) {
            tiles.push_back(MakePtr<CMemoryBitmap>(20, 20, 24, Kernel::ColourOrder::Bgr));
            // One running index serves for the whole tile because a row of 20 pixels takes 60
            // bytes, a multiple of four, and so needs no padding.
            for (int at = 0; at < 400; ++at)
                std::ranges::copy(std::array{BYTE(at / 20 * 10), BYTE(20 * i), BYTE(at % 20 * 10)},
                                  tiles.back()->GetBits() + 3 * at);
        }
    }

    unsigned       GetNumberOfTiles() const override { return unsigned(tiles.size()); }
    // An index past the end throws and does not give null, so asking a Tube of eight for its ninth
    // tile would not pass unnoticed.
    const CBitmap* GetBitmapTileAtIndex(unsigned index) const override { return tiles.at(index).get(); }
    // Three by three tiles of 20 pixels, and the same when the last tiles are missing.
    CSize          GetOriginalSize() const override { return {60, 60}; }

    std::vector<CPtr<CBitmap>> tiles;
};

// A third of the 60 pixels is 20, exactly one tile, so bands 20 pixels wide show the tiles
// unscaled.
constexpr float thirds[] = {1 / 3.f, 1 / 3.f, 1 / 3.f, 1 / 3.f};

// From (20, 20) to (220, 160) in bands of 20 pixels, at so many units to the pixel
TovixPixels::View DrawBorder(const Tube& tube, double units, const T2DLtGeneral& inPixels = {},
                             const CRect&      clip = CRect(CPoint(), paper),
                             const CLineStyle* edge = CLineStyle::GetNull()) {
    CBitmapRC context;
    context.Create(paper, CBitmapRC::Depth32);
    context.Clear(0xFFFFFFFF);
    context.SetDeviceClipRect(clip);
    context.SetDeviceSmoothDraw(true);
    // The world shrinks by as much as the border below is enlarged, so the page should look the
    // same for any units; inPixels then moves the result in device pixels.
    const CTransformSession world(&context, T2DLtScale(1 / units) + inPixels);
    const CBrushSession     plain(&context, CBrushNone());
    const CEdgeSession      rough(&context, CFill::GetNull(), edge);
    // The rectangle has its right and bottom corner first. A drawing that took the order of the
    // sides literally would turn the tiles round.
    context.DrawTiledBorder(tube, T2DLtScale(units).ApplyTo(CRect(220, 160, 20, 20), false), thirds,
                            RoundHalfUp(20 * units), nullptr, AllSides);
    EXPECT_EQ(context.GetObjectCount(), 1u);
    EXPECT_FALSE(context.HadError());
    return *context.GetBitmap();
}

} // namespace

TEST(Border, RepeatsWholePieces) {
    const RC_BorderFlags all = AllSides | Centre;
    // Between the corners lie 1000 - 40 - 50 = 910 units. A top piece is naturally 0.55 * 200 =
    // 110 wide, 8.27 of them fit, and the count is rounded down to 8 pieces of 113.75.
    EXPECT_EQ(LayOut(all, 1).size(), 8u);
    EXPECT_NEAR(WidthOf(LayOut(all, 1)[3]), 113.75, 1e-9);
    // Down the side, 600 - 60 - 70 = 470 units hold 6.7 pieces of 70. They become 6 of 78.333, not
    // 7, and the centre therefore has 8 * 6 = 48.
    EXPECT_EQ(LayOut(all, 5).size(), 6u);
    EXPECT_NEAR(HeightOf(LayOut(all, 5)[0]), 78.333, 1e-3);
    EXPECT_EQ(LayOut(all, 4).size(), 48u);
    EXPECT_EQ(LayOut(all, 8)[0].place.Round(), CRect(950, 530, 1000, 600));
    EXPECT_EQ(LayOut(all | SinglePieces).size(), 9u);
    // Centre columns start at 40, 153.75 and 267.5, so 100 to 200 touches two of them, and 100 to
    // 110 lies within the first row.
    EXPECT_EQ(LayOut(all, 4, {100, 200, 100, 110}).size(), 2u) << "only what can show";
    // With SidesOnly the left side runs the full 600, although Top is present too and would
    // otherwise take a corner from it.
    EXPECT_NEAR(HeightOf(LayOut(Left | SidesOnly | SinglePieces | Top, 3)[0]), 600, 1e-9);
}

TEST(Border, HasCornersBetweenItsSidesAndSoftEdgesWhereNothingFollows) {
    std::map<int, DWORD> exposed;
    for (const BorderPiece& piece : LayOut(Left | Top | 0xF0 | SinglePieces))
        exposed[piece.tile] = piece.exposed;
    // The corner is exposed only on its outer sides, since tiles 1 and 3 continue it. Those two
    // are also exposed at their far ends and inwards, where no right side, bottom side or centre
    // follows.
    EXPECT_EQ(exposed,
              (std::map<int, DWORD>{{0, Left | Top}, {1, Top | Bottom | Right}, {3, Left | Right | Bottom}}));
    // The fourth of eight top pieces has neighbours left and right and the centre below, so only
    // its upper side is free.
    EXPECT_EQ(LayOut(AllSides | Centre, 1)[3].exposed, DWORD(Top));
}

TEST(Border, StretchedOnesLoseTheBandsOfAbsentSides) {
    // Stretched fractions apply to the box itself: 1 - 0.2 - 0.25 = 0.55 of 1000. Without the
    // right band the rest is shared out anew, so the left gets 0.2 / 0.75 and the centre 0.55 /
    // 0.75.
    EXPECT_NEAR(WidthOf(LayOut(AllSides | Stretched, 1).at(0)), 550, 1e-9);
    EXPECT_NEAR(WidthOf(LayOut(Left | Stretched, 3).at(0)), 266.667, 1e-3);
    EXPECT_NEAR(WidthOf(LayOut(Left | Centre | Stretched, 4).at(0)), 733.333, 1e-3);
}

TEST(Border, ShowsItsTilesUprightAtAnyScale) {
    const Tube              tube(8);
    const TovixPixels::View page = DrawBorder(tube, 500);
    // Each place is the upper left corner of a piece. The pieces are 20 pixels apart, 8 across and
    // 5 down between the corners, so page and tile compare pixel by pixel.
    for (const auto& [x, y, tile] : {std::tuple(20, 20, 0),
                                     {60, 20, 1},
                                     {200, 20, 2},
                                     {20, 100, 3},
                                     {200, 40, 5},
                                     {20, 140, 6},
                                     {180, 140, 7}})
        for (const auto& [dx, dy] : {std::pair(0, 0), {13, 4}, {19, 19}})
            for (int channel = 0; channel < 3; ++channel)
                EXPECT_NEAR(page.Row(y + dy)[4 * (x + dx) + channel],
                            tube.tiles[tile]->GetBits({dx, dy})[channel], 1)
                    << tile;
    EXPECT_EQ(InkAt(page, 120, 90), 0);
    EXPECT_EQ(InkAt(page, 210, 150), 0) << "a missing tile paints nothing";
    EXPECT_EQ(GetPaintedBox(page), CRect(20, 20, 220, 160));

    // At 0.1 units the box is only 20 by 14 and its bands are 2 wide, yet the page must not change
    // by more than rounding.
    for (const double units : {0.1, 1.0, 50000.0})
        EXPECT_LE(Compare(DrawBorder(tube, units), page).most, 1) << units;
}

TEST(Border, IsRecordedFinelyEnoughForPagesOfAnyUnit) {
    const Tube              tube;
    const TovixPixels::View page = DrawBorder(tube, 500);
    for (const double units : {1, 10, 100, 500, 750}) {
        TovixMetaFileRC recorder;
        recorder.DrawTiledBorder(tube, T2DLtScale(units).ApplyTo(CRect(20, 20, 220, 160), true), thirds,
                                 RoundHalfUp(20 * units), nullptr, AllSides);
        const auto metafile = recorder.DetachMetaFile();
        // The border is 200 pixels wide, so this allows four more for rounding outwards to whole
        // pixels.
        EXPECT_LE(metafile->GetBBox().Width(), 204 * units)
            << units; // whole pixels; what plays it stretches them
        CBitmapRC context;
        context.Create(paper, CBitmapRC::Depth32);
        context.Clear(0xFFFFFFFF);
        const CTransformSession world(&context, T2DLtScale(1 / units));
        metafile->Play(&context, metafile->GetBBox());
        // A picture lies on whole pixels, which moves its rim by up to one.
        EXPECT_LE(Compare(*context.GetBitmap(), page).mean, 25) << units;
    }
}

TEST(Border, IsTheSameInPartsAndMirrored) {
    const Tube  tube;
    const CRect part(37, 11, 140, 93);

    // A turned bitmap is fitted to its first and last pixels, so a smaller one lies a little differently.
    for (const auto& [angle, mean] : {std::pair(0, 0.0), {1000, 2.0}}) {
        const T2DLtGeneral      placement = T2DLtRotate(angle) + T2DLtScale(0.9) + T2DLtTranslate(0.3, 30);
        const TovixPixels::View whole     = DrawBorder(tube, 500, placement),
                                clipped   = DrawBorder(tube, 500, placement, part);
        // Only the clipped part is compared. Upright, the sum must be exactly 0; turned, the ink
        // may differ by 2 a pixel on average.
        int sum                           = 0;
        for (int y = part.top; y < part.bottom; ++y)
            for (int x = part.left; x < part.right; ++x)
                sum += std::abs(InkAt(clipped, x, y) - InkAt(whole, x, y));
        EXPECT_LE(sum, mean * part.Width() * part.Height());
    }

    // Into a bitmap, with edges between pixels: the outer ones are soft and no seam shows.
    for (const double mirror : {1, -1}) {
        // The box reaches from -50 to 50, so mirroring leaves its place as it was and one
        // expectation serves both. Moved by 50.5 it covers half of the pixels 0 and 100, hence an
        // alpha of 128 there and 255 between.
        CPtr<CBitmap> bitmap;
        CRenderContext::DrawTiledBorderToBitmap(tube, CRect(-50, 0, 50, 80), thirds, 20, nullptr, AllSides,
                                                T2DLtScale(mirror, 1) + T2DLtTranslate(50.5, 0.5), bitmap);
        ASSERT_EQ(bitmap->GetSize(), CSize(101, 81));
        for (int x = 0; x <= 100; ++x)
            EXPECT_NEAR(bitmap->GetBits({x, 10})[3], x % 100 ? 255 : 128, 1) << x;
    }
}

TEST(Border, HasNoEdgeWhereOnlyThePageEnds) {
    const Tube              tube;
    const CRect             part(37, 11, 140, 93);
    const auto              edge  = MakeStroke(MakeBrush(MakeInk({128, 32}, true)), 8, true, false);
    const TovixPixels::View plain = DrawBorder(tube, 500, {}, part);
    const TovixPixels::View rough = DrawBorder(tube, 500, {}, part, edge.get());
    // Without this the comparison below would also pass if the edge had no effect at all.
    EXPECT_GT(Compare(plain, rough).unlike, 100) << "its own rim has one";
    // Row 35 lies in the top band and leaves the clip at both sides while the border goes on. An
    // edge drawn along the clip would show at its first or last pixels.
    for (int x = part.left; x < part.right; ++x)
        EXPECT_EQ(InkAt(rough, x, 35), InkAt(plain, x, 35)) << x;
}

TEST(Border, HostileMeasuresEndQuietly) {
    const Tube tube;
    CBitmapRC  context;
    context.Create(paper, CBitmapRC::Depth32);
    // Around 0.5 two opposite bands meet and leave the middle pieces almost no length, or none,
    // which would make their number enormous if nothing limited it.
    for (const float side : {0.f, -1.f, 1e-30f, 0.4999999f, 0.5f, 7.f, NAN, INFINITY})
        for (const RC_BorderFlags layout : {0u, DWORD(SinglePieces), DWORD(Stretched)})
            for (const unsigned size : {0u, 1u, ~0u}) {
                const float sides[] = {side, side, side, side};
                // The width of this rectangle does not fit into an int, so measures taken from it
                // have to be wider.
                context.DrawTiledBorder(tube, CRect(INT_MIN, INT_MIN, INT_MAX, INT_MAX), sides, size, nullptr,
                                        AllSides | Centre | layout);
                context.DrawTiledBorder(tube, CRect(5, 5, 60, 40), sides, size, nullptr,
                                        Left | Top | Centre | layout);
            }
    EXPECT_FALSE(context.HadError());
}

} // namespace strokes
