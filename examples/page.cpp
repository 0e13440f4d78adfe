// Draws the sample pages and saves them as PNG files, the second as page-2.png and so on:
//
//     page out/page.png
//
// Each panel is a small host of its own: see the files in sheet/.

#include "sheet/Pages.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/Devices.h>

#include <atomic>
#include <iostream>

using namespace sheet;

namespace {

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
        const std::string first = arguments[1], stem = first.substr(0, first.rfind(".png"));
        for (int number = 1; number <= pageCount; ++number) {
            CBitmapRC page;
            Require(page.Create(InPixels(paper), CBitmapRC::Depth32, paper),
                    "there is no memory for the page");
            page.Clear(white);
            DrawPage(page, number);
            Require(page.GetError() == RcError::None && mistakes == 0, "not everything could be drawn");
            SaveAsPng(*page.DetachBitmap(),
                      number == 1 ? first : stem + '-' + std::to_string(number) + ".png");
        }
    } catch (const std::exception& failure) {
        std::cerr << "page: " << failure.what() << '\n';
        return 1;
    }
}
