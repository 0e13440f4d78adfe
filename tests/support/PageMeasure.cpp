/*
 * Compares page pictures and obtains them from PNG files or Ghostscript. Views are first unpacked
 * into one array of colours, row after row without padding, which the comparison and the scaling
 * then index directly. Failures to load or run are reported to the current test without ending it,
 * so a picture is returned even then.
 */
#include "tests/support/PageMeasure.h"

#include "platform/base/Text.h"
#include "platform/codecs/Libraries.h"
#include "platform/pixels/ColourRows.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

namespace test {
namespace {

std::vector<TovixPixels::Colour32> ReadAll(const TovixPixels::View& view) {
    std::vector<TovixPixels::Colour32> colours(size_t(view.width) * view.height);
    // Reads each row in runs of at most runLength, the last one cut to what is left.
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; x += TovixPixels::runLength)
            TovixPixels::ReadAsSeen(view, x, y, std::min(TovixPixels::runLength, view.width - x),
                                    &colours[size_t(y) * view.width + x]);
    return colours;
}

} // namespace

double WrongPixels(const TovixPixels::View& page, const TovixPixels::View& direct, int levels) {
    const int width = direct.width, height = direct.height;
    // Also keeps the indexing below valid and the final division from being by zero.
    if (page.IsEmpty() || page.width != width || page.height != height)
        return 100;
    const auto ours = ReadAll(page), wanted = ReadAll(direct);

    const auto isWrong = [&](int x, int y, int channel) {
        // Starts as an inverted range, so the first neighbour sets both ends. At the borders the
        // square shrinks to what exists.
        int least = 255, most = 0;
        for (int row = std::max(y - 1, 0); row <= std::min(y + 1, height - 1); ++row)
            for (int column = std::max(x - 1, 0); column <= std::min(x + 1, width - 1); ++column) {
                const int level = TovixPixels::Channel(wanted[size_t(row) * width + column], channel);
                least           = std::min(least, level);
                most            = std::max(most, level);
            }
        const int level = TovixPixels::Channel(ours[size_t(y) * width + x], channel);
        // With neighbours from 100 to 140 and 24 levels, 76 to 164 is accepted.
        return level < least - levels || level > most + levels;
    };
    size_t wrong = 0;
    // Equal pixels skip the costly search. A pixel that differs in alpha alone is searched but not
    // counted.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (ours[size_t(y) * width + x] != wanted[size_t(y) * width + x])
                wrong += isWrong(x, y, 0) || isWrong(x, y, 1) || isWrong(x, y, 2);
    return 100.0 * double(wrong) / double(ours.size());
}

Kernel::CPtr<TovixGDI::CLtBitmap> ScaledDown(const TovixPixels::View& large, int times) {
    const auto colours = ReadAll(large);
    // Whole squares count: at 4 times, 1001 columns give 250, and the last one is ignored.
    const auto small   = Kernel::MakePtr<TovixGDI::CLtBitmap>(large.width / times, large.height / times, 24,
                                                            Kernel::ColourOrder::Bgr);
    const TovixPixels::View view = small->GetView();
    // Here x counts bytes, three to a pixel.
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width * 3; ++x) {
            // Starting at half the divisor rounds to the nearest: for 4 times, 8 is added before
            // dividing by 16.
            int sum = times * times / 2;
            // Walks the square row by row. Bytes are stored blue first, hence channel 2 for the
            // first of the three.
            for (int i = 0; i < times * times; ++i)
                sum += TovixPixels::Channel(
                    colours[size_t(y * times + i / times) * large.width + x / 3 * times + i % times],
                    2 - x % 3);
            view.Row(y)[x] = BYTE(sum / (times * times));
        }
    return small;
}

Kernel::CPtr<TovixGDI::CLtBitmap> LoadPng(const std::string& path) {
    const auto picture = Kernel::MakePtr<TovixGDI::CLtBitmap>();
    EXPECT_TRUE(TovixIMG::LibPNG::Load(FromUtf8(path), picture.get())) << path;
    return picture;
}

Kernel::CPtr<TovixGDI::CLtBitmap> Ghostscript(const std::string& path, int dpi, int page, int finer) {
    const TempFolder folder;
    // Draws at dpi times finer and scales down by finer: 288 dpi become 72 by default.
    const Outcome    outcome =
        Run("gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=png16m -r" + std::to_string(dpi * finer) +
            " -dDownScaleFactor=" + std::to_string(finer) + " -sPageList=" + std::to_string(page) +
            " -sOutputFile=" + folder.Path("page.png") + " '" + path + "'");
    EXPECT_EQ(outcome.status, 0) << path;
    EXPECT_EQ(outcome.output, "") << path;
    // The picture is loaded while the temporary folder still exists.
    return LoadPng(folder.Path("page.png"));
}

} // namespace test
