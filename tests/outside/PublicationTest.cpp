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

    // Movies ignore the flat transparency of solid fills. Beside that, translucent bitmaps come out too dark
    // here, which is an open fault: ours, or that of the player's canvas.
    const std::vector<Loss> open = {
        {u"Colour", 15}, {u"Fills", 21}, {u"Brush strokes", 4}, {u"Played pictures", 12}};

    // Their device takes no colour transform, so inks look otherwise: the spot colour's band does all over.
    const Limit limit{hardEdges.page + 100.0 * spotBand.bottom / paper.bottom, hardEdges.panel};
    for (int number = 1; const Shown& shown : PlayInRuffle(showings))
        Proof(number++).Expect(shown.picture, "movie", limit, open);
}

} // namespace
