// Pages made from seeds, on every road. One that differs is shrunk to the traits that make it differ, and
// written down as a program. To search further:
//     TOVIX_SEEDS="1 500" test_publication --gtest_filter='*RandomPages*'     or  '*RandomPages*tree*'
// TOVIX_TRY=all takes in what is known to fail; see KnownFaults.h. TOVIX_SHRINK=no only names the pages that
// differ.
#include "tests/publication/KnownFaults.h"
#include "tests/publication/ProgramPage.h"
#include "tests/publication/RandomPage.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <regex>
#include <tuple>

namespace test {
namespace {

// The smallest page, as a test of its own: it runs where its file is put into this folder.
void WriteProgram(const std::string& road, const std::string& name, const RandomPage& page) {
    ProgramPage program;
    page.Write(program);
    const std::string text = R"(// What is drawn here looks different on the road "ROAD".
#include "examples/sheet/Brushes.h"
#include "examples/sheet/Press.h"
#include "tests/colour/Samples.h"
#include "tests/publication/Materials.h"
#include "tests/publication/Roads.h"

#include <gtest/gtest.h>

namespace test {
namespace {

struct FoundPage : Page {
    void RenderOn(CRenderContext& page) override { DrawOn(page); }
    void Draw(TargetPage& page) override { DrawOn(page); }

    template <class On>
    void DrawOn(On& page) {
)" + program.GetText() + R"(    }
};

TEST(FoundPage, LooksTheSame) {
    FoundPage page;
    Trial(MakeWays("ROAD").at(0), page).Expect("found", "a page that was found");
}

} // namespace
} // namespace test
)";
    const std::string path = PicturePath("random-" + name + ".cpp");
    std::ofstream(path) << std::regex_replace(text, std::regex("ROAD"), road);
    std::cout << "The page as a program: " << path << '\n' << program.GetText();
}

void ExpectSame(const Way& way, int seed) {
    Names leftOut = way.beyond;
    leftOut.merge(GetKnownFaults(way.name));
    if (leftOut.contains("object"))
        return;
    RandomPage        whole(seed, leftOut);
    Trial             smallest(way, whole);
    const char* const shrink = std::getenv("TOVIX_SHRINK");
    if (smallest.Passes() || (shrink && shrink == std::string("no"))) {
        smallest.Expect(FormatA("%s-%d", way.name, seed), "as a whole");
        return;
    }
    std::vector<std::string> needed = whole.traits;
    for (const bool objects : {true, false})
        for (const std::string& trait : whole.traits) {
            if (trait.ends_with("object=yes") != objects || !std::ranges::count(needed, trait))
                continue;
            Names fewer = leftOut;
            fewer.insert(trait.substr(0, trait.find('=')));
            RandomPage page(seed, fewer);
            if (const Trial without(way, page); !without.Passes())
                std::tie(smallest, leftOut, needed) = std::tie(without, fewer, page.traits);
        }
    const std::string name = FormatA("%s-%d", way.name, seed);
    smallest.Expect(name, testing::PrintToString(needed));
    WriteProgram(way.name, name, RandomPage(seed, leftOut));
}

struct RandomPages : testing::TestWithParam<Way> {};

TEST_P(RandomPages, LookTheSame) {
    const char* const wanted = std::getenv("TOVIX_SEEDS");
    int               first = 1, last = 2;
    std::sscanf(wanted ? wanted : "", "%d %d", &first, &last);
    for (int seed = first; seed <= last; ++seed)
        ExpectSame(GetParam(), seed);
}

// Pages that differed once
TEST(FoundPages, StillLookTheSame) {
    constexpr std::pair<const char*, int> found[] = {
        {"pdf", 46},      {"emf", 366},     {"wmf", 663},    {"pdf", 6060},     {"target", 8001},
        {"target", 8014}, {"emf", 71},      {"wmf", 20336},  {"pdf", 84},       {"wide-tree-ps", 10},
        {"pdf", 90453},   {"movie", 90611}, {"own-inks", 8}, {"tree-pdf", 1074}};
    for (const auto& [road, seed] : found)
        ExpectSame(MakeWays(road).at(0), seed);
}

INSTANTIATE_TEST_SUITE_P(OnRoad, RandomPages, testing::ValuesIn(MakeWays(".*")), [](const auto& road) {
    return std::regex_replace(road.param.name, std::regex("-"), "_");
});

} // namespace

void PrintTo(const Way& way, std::ostream* out) { *out << way.name; }

} // namespace test
