// An EPS file of 50,000 paths, half filled and half stroked
#include "bench/support/Measure.h"
#include "platform/common/ChildFolder.h"

#include <TovixGDI/Eps.h>
#include <TovixGDI/Metafiles.h>

#include <random>

using namespace TovixGDI;

namespace {

// Times importing an EPS file, importing and playing it, and asking for its size, each beside a
// Ghostscript process. The file is made once from a fixed seed; we read it from memory,
// Ghostscript from the folder, so it must be put there before the first comparison.
std::vector<BYTE> MakeFile() {
    std::mt19937 random(1);
    // Draws hundredths: upTo(15) takes a remainder below 1500 and gives 0 to 14.99. So x ends at
    // 579.99 + 14.99 = 594.98, inside the bounding box of 595.
    const auto   upTo = [&](int most) { return random() % (most * 100) / 100.; };
    std::string  text =
        "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 595 842\n%%EndComments\n.5 setlinewidth\n";
    for (int path = 0; path < 50000; ++path) {
        const double x = upTo(580), y = upTo(827);
        const auto   point = [&] { return FormatA("%.2f %.2f ", x + upTo(15), y + upTo(15)); };
        text += FormatA("%.2f %.2f %.2f setrgbcolor ", upTo(1), upTo(1), upTo(1)) + point() + "moveto ";
        for (int curve = 0; curve < 2; ++curve)
            text += point() + point() + point() + "curveto ";
        text += path % 2 ? "closepath fill\n" : "stroke\n";
    }
    return {text.begin(), text.end()};
}

} // namespace

int main() {
    const std::vector<BYTE> file = MakeFile();
    ChildFolder             folder;
    folder.Put("in.eps", file);
    const auto ghostscript = [&](std::vector<std::string> arguments) {
        // -o names the output and also makes Ghostscript quit after the last page instead of
        // waiting for input.
        arguments.insert(arguments.begin(), {"gs", "-q", "-dSAFER", "-dEPSCrop", "-o", "page"});
        return [&folder, arguments] { folder.Run(arguments, {}); };
    };
    tagImportInfo wishes;
    wishes.SetDpi({300, 300});

    bench::Compare(
        "importing", [&] { ImportEPS(file, &wishes, nullptr); }, "Ghostscript to PDF",
        ghostscript({"-sDEVICE=pdfwrite", "-dCompressPages=false", "in.eps"}));
    bench::Compare(
        "importing and playing at 300 dpi",
        [&] {
        // The bounding box at 300 dpi: 595 * 300 / 72 = 2479 by 842 * 300 / 72 = 3508.
        PlayTMetaFileToBitmap(ImportEPS(file, &wishes, nullptr).get(), {2479, 3508}, Kernel::ColourOrder::Bgr,
                              false, false);
        },
        "Ghostscript to pixels",
        ghostscript({"-sDEVICE=ppmraw", "-r300", "-dGraphicsAlphaBits=4", "in.eps"}));
    ImageInfo info;
    // No file is named for Ghostscript here, so it only starts and ends.
    bench::Compare(
        "asking for the size", [&] { FilterEPS().GetInfo(file, info, nullptr, nullptr); },
        "Ghostscript's start", ghostscript({"-sDEVICE=ppmraw"}));
}
