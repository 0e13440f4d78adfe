// The pages of the sample as a movie and as Windows metafiles; their other ways out are in tests/publication.

#include "tests/publication/Proof.h"
#include "tests/support/Ruffle.h"

#include <fstream>
#include <vector>

namespace {

using namespace test;

// All movies are gathered first and played in a single call; the pictures are then matched to the
// pages by their order.
TEST(PublishedMovie, ShowsEveryPageInRuffle) {
    const TempFolder     folder;
    std::vector<Showing> showings;
    for (int number = 1; number <= pageCount; ++number) {
        WriteMovie(folder.Path("page.swf"), number, number, u"trace('done');");
        // The bytes are read at once, so each page can overwrite the same file.
        showings.push_back(
            {.movie = ReadFile(folder.Path("page.swf")), .size = InPixels(paper), .renderer = "wgpu-webgl"});
    }

    for (int number = 1; const Shown& shown : PlayInRuffle(showings))
        Proof(number++).Expect(shown.picture, "movie", hardEdges);
}

// A drawing of one sheet, which the metafile fills
constexpr const char* drawing = R"(<?xml version="1.0"?>
<office:document xmlns:s="urn:oasis:names:tc:opendocument:xmlns:style:1.0"
    xmlns:d="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0"
    xmlns:f="urn:oasis:names:tc:opendocument:xmlns:xsl-fo-compatible:1.0"
    xmlns:v="urn:oasis:names:tc:opendocument:xmlns:svg-compatible:1.0" xmlns:x="http://www.w3.org/1999/xlink"
    xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
    office:version="1.2" office:mimetype="application/vnd.oasis.opendocument.graphics">
<office:styles/><office:automatic-styles><s:page-layout s:name="P">
<s:page-layout-properties f:margin="0pt" f:page-width="%gpt" f:page-height="%gpt"/>
</s:page-layout></office:automatic-styles>
<office:master-styles><s:master-page s:name="M" s:page-layout-name="P"/></office:master-styles>
<office:body><office:drawing><d:page d:master-page-name="M">
<d:frame v:x="0pt" v:y="0pt" v:width="%gpt" v:height="%gpt"><d:image x:href="file://%s"/></d:frame>
</d:page></office:drawing></office:body></office:document>)";

// Each metafile is wrapped in a flat drawing document whose sheet and frame have the size of the
// paper, and the office suite turns all of them into PNG files in one run. The pictures are
// rendered at twice the size in each direction and scaled down before they are compared with the
// proof.
TEST(PublishedMetafile, ShowsEveryPageInAnOfficeSuite) {
    constexpr int    finer = 2;
    // The paper is measured in thousandths of a point, while the template takes points.
    constexpr double width = paper.right / 1000.0, height = paper.bottom / 1000.0;
    const TempFolder folder;
    for (int number = 1; number <= pageCount; ++number) {
        Publication       page(number);
        const std::string path = folder.Path(std::to_string(number));
        WriteFile(path + ".wmf", MakeWindowsMetafile(page));
        // The document only refers to the metafile by its full path, so both files must still be
        // there when the suite runs.
        std::ofstream(path + ".fodg") << FormatA(drawing, width, height, width, height, path + ".wmf");
    }
    // A profile inside the temporary folder keeps the user's own settings, and an office that is
    // already running, out of the test. PWD is that folder because of the cd before it.
    const Outcome outcome = test::Run(FormatA(
        R"(cd %s && soffice --headless -env:UserInstallation=file://$PWD/office --convert-to 'png:draw_png_Export:)"
        R"({"PixelWidth":{"type":"long","value":"%d"},"PixelHeight":{"type":"long","value":"%d"}}' *.fodg)",
        folder.Path(), finer * InPixels(paper).cx, finer * InPixels(paper).cy));
    ASSERT_EQ(outcome.status, 0) << outcome.output;

    for (int number = 1; number <= pageCount; ++number)
        Proof(number).Expect(*ScaledDown(*LoadPng(folder.Path(FormatA("%d.png", number))), finer), "office",
                             hardEdges);
}

} // namespace
