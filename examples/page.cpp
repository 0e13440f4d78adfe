// Draws the sample sheet, one A3 page, and saves it as a PNG file:
//
//     page out/page.png
//
// Each panel is a small host of its own: see the files in sheet/.

#include "sheet/Panels.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/Devices.h>

#include <atomic>
#include <iostream>

using namespace sheet;

namespace {

constexpr CRect paper(0, 0, 1754 * pixel, 2480 * pixel);
constexpr int   margin = 77 * pixel;

void DrawTitle(CRenderContext& page, const CRect& area) {
    const int baseline = area.top + 52 * pixel;
    Write(page, {area.left, baseline}, u"TovixGDI", {.size = 70 * pixel, .bold = true});

    const TextStyle remark{.size = 19 * pixel, .colour = muted, .align = TextAlign::Right};
    Write(page, {area.right, baseline - 27 * pixel},
          u"Shapes, text, pictures and colour for the pages of a publishing program", remark);
    Write(page, {area.right, baseline},
          Format(u"Sample sheet: A3 at %d dpi, drawn through one CBitmapRC", dotsPerInch), remark);
}

void DrawSheet(CRenderContext& page) {
    CRect rest = paper;
    rest.DeflateRect(margin, margin);
    const auto nextRow = [&](int pixels) { return CutTop(rest, pixels * pixel, 28 * pixel); };

    DrawTitle(page, nextRow(66));
    DrawDithering(page, nextRow(276));

    const auto textAndColour = Split(nextRow(296), 2, 1, 40 * pixel);
    DrawText(page, textAndColour[0]);
    DrawColourCharts(page, textAndColour[1]);

    DrawFills(page, nextRow(234));
    DrawBlendModes(page, nextRow(240));
    DrawLines(page, nextRow(236));
    DrawLineEnds(page, nextRow(230));
    DrawPictureFiles(page, nextRow(204));

    const auto metafileAndRoads = Split(rest, 2, 1, 40 * pixel);
    DrawMetafile(page, metafileAndRoads[0]);
    DrawBothRoads(page, metafileAndRoads[1]);
}

void SaveAsPng(CBitmap& picture, const std::string& path) {
    picture.SetResolution(dotsPerInch, dotsPerInch);
    Require(TovixIMG::LibPNG::Save(&picture, FromUtf8(path), {.transparent = false}), "cannot write " + path);
}

} // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::cerr << "usage: page FILE.png\n";
        return 2;
    }

    // The library tells of calls that make no sense, and goes on.
    static std::atomic<int> mistakes = 0;
    Host().onVerify                  = [](const char* place) {
        std::cerr << "page: a check failed at " << place << '\n';
        ++mistakes;
        return false;
    };

    try {
        CBitmapRC page;
        Require(page.Create(InPixels(paper), CBitmapRC::Depth32, paper), "there is no memory for the page");
        page.Clear(white);
        DrawSheet(page);
        Require(page.GetError() == RcError::None && mistakes == 0, "not everything could be drawn");
        SaveAsPng(*page.DetachBitmap(), arguments[1]);
    } catch (const std::exception& failure) {
        std::cerr << "page: " << failure.what() << '\n';
        return 1;
    }
}
