// The random pages of tests/publication as movies, in an independent player. To search further:
//     TOVIX_SEEDS="1 100" test_outside --gtest_filter='RandomMovies*'
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "tests/publication/KnownFaults.h"
#include "tests/publication/RandomPage.h"
#include "tests/support/Ruffle.h"

#include <cstdio>
#include <cstdlib>

namespace {

using namespace test;

TEST(RandomMovies, LookTheSameInRuffle) {
    const char* const wanted = std::getenv("TOVIX_SEEDS");
    int               first = 1, last = 12;
    // What cannot be read keeps its default: no variable gives seeds 1 to 12, and "5" alone gives
    // 5 to 12.
    std::sscanf(wanted ? wanted : "", "%d %d", &first, &last);

    Way   way     = MakeWays("movie").at(0);
    Names leftOut = way.beyond;
    // Features beyond this way and known faults are both left out.
    leftOut.merge(GetKnownFaults(way.name));
    std::vector<Showing> showings;
    for (int seed = first; seed <= last; ++seed) {
        RandomPage page(seed, leftOut);
        showings.push_back({.movie = MakeMovie(page), .size = {600, 600}, .renderer = "wgpu-webgl"});
    }
    for (int seed = first; const Shown& shown : PlayInRuffle(showings)) {
        // Instead of drawing the page, this way answers with the player's picture, copied into a
        // bitmap for the comparison.
        way.got = [&](Page&) {
            const auto picture = Kernel::MakePtr<TovixGDI::CLtBitmap>(CSize(600, 600), 24);
            Kernel::CopyPixels(*picture, shown.picture);
            return picture;
        };
        // The same seed and the same names left out must be given as above, or the page would
        // differ from the one in the movie.
        RandomPage page(seed, leftOut);
        Trial(way, page).Expect(FormatA("ruffle-%d", seed++), testing::PrintToString(page.traits));
    }
}

} // namespace
