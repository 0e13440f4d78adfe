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

    for (int number = 1; const Shown& shown : PlayInRuffle(showings))
        Proof(number++).Expect(shown.picture, "movie", hardEdges);
}

} // namespace
