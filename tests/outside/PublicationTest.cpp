// The pages of the sample as a movie; their other ways out are in tests/publication.

#include "tests/publication/Proof.h"
#include "tests/support/Ruffle.h"

#include <vector>

namespace {

using namespace test;

TEST(PublishedMovie, ShowsEveryPageInRuffle) {
    const TempFolder     folder;
    std::vector<Showing> showings;
    for (int number = 1; number <= pageCount; ++number) {
        WriteMovie(folder.Path("page.swf"), number, number, u"trace('done');");
        showings.push_back(
            {.movie = ReadFile(folder.Path("page.swf")), .size = InPixels(paper), .renderer = "webgl"});
    }

    // By design a movie ignores the flat transparency of solid fills ("Fills", "Played pictures"), and of
    // clip areas takes only curves ("Imported EPS", whose pattern reaches a little too far). Nor does it send
    // solid inks through the colour transform ("Colour", and the spot colour's band).
    const std::vector<Loss> losses = {
        {u"Fills", 3.5}, {u"Played pictures", 6}, {u"Imported EPS", 1}, {u"Colour", 9}};
    const Limit limit{hardEdges.page + 100.0 * spotBand.bottom / paper.bottom, hardEdges.panel};
    for (int number = 1; const Shown& shown : PlayInRuffle(showings))
        Proof(number++).Expect(shown.picture, "movie", limit, losses);
}

} // namespace
