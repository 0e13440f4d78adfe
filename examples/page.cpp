// Publishes the sample:
//
//     page out/page.png
//
// Beside that first page land page-2.png and so on, sample.pdf for the screen, sample-press.pdf, sample.ps,
// sample.swf and the plates of the first page in sample-plates.ps. Each panel is a small host of its own, and
// so is each way out: see the files in sheet/.

#include "sheet/Outputs.h"

#include <TovixGDI/Codecs.h>

#include <atomic>
#include <filesystem>
#include <iostream>

using namespace sheet;

namespace {

void WritePng(const std::string& path, int number) {
    Publication page(number);
    const auto  picture = DrawIntoBitmap(page);
    picture->SetResolution(dotsPerInch, dotsPerInch);
    Require(TovixIMG::LibPNG::Save(picture.get(), FromUtf8(path), {.transparent = false}),
            "cannot write " + path);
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
        const std::string sample = std::filesystem::path(first).replace_filename("sample");
        for (int number = 1; number <= pageCount; ++number)
            WritePng(number == 1 ? first : stem + '-' + std::to_string(number) + ".png", number);
        WriteScreenPdf(sample + ".pdf");
        WritePressPdf(sample + "-press.pdf");
        WritePostScript(sample + ".ps");
        WritePlates(sample + "-plates.ps", 1);
        WriteMovie(sample + ".swf");
        Require(mistakes == 0, "not everything could be drawn");
    } catch (const std::exception& failure) {
        std::cerr << "page: " << failure.what() << '\n';
        return 1;
    }
}
