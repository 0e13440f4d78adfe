// The pages of the sample as a movie; their other ways out are in tests/publication.

#include "tests/publication/Proof.h"
#include "tests/support/Ruffle.h"

namespace {

using namespace test;

TEST(PublishedMovie, ShowsEveryPageInRuffle) {
    const TempFolder     folder;
    std::vector<Showing> showings;
    for (int number = 1; number <= pageCount; ++number) {
        WriteMovie(folder.Path("page.swf"), number, number, u"trace('done');");
        showings.push_back({.movie = ReadFile(folder.Path("page.swf")), .size = InPixels(paper)});
    }

    // Faults that are still open, not limits of the format: translucent bitmaps come out dark, and flat
    // transparency, recolouring, the colour transform and a picture's edge do not reach the movie.
    const std::vector<Loss> open = {
        {u"Colour", 15}, {u"Fills", 21}, {u"Brush strokes", 4}, {u"Played pictures", 12}};
    for (int number = 1; const Shown& shown : PlayInRuffle(showings))
        Proof(number++).Expect(shown.picture, "movie", hardEdges, open);
}

} // namespace
