/*
 * Fetches metafiles and pictures from command line tools, assembles small metafiles from words,
 * and measures how well two drawings of thin lines agree. The tools work inside the caller's
 * TempFolder, where their results are read back as files.
 */
#include "tests/support/Metafiles.h"

#include "platform/base/ByteWriter.h"
#include "platform/pixels/ColourRows.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace test {

COLORREF GetColour(const TovixPixels::View& view, int x, int y) {
    TovixPixels::Colour32 colour;
    TovixPixels::ReadAsSeen(view, x, y, 1, &colour);
    return colour & 0xFFFFFF;
}

HBITMAP ReadWithOtherTools(const TempFolder& folder, const std::string& command, CSize size) {
    const std::string geometry = std::to_string(size.cx) + "x" + std::to_string(size.cy);
    // The steps are chained with &&, so a failure in any of them reaches the status. Transparent
    // parts become white, and the "!" forces the exact size even if the proportions change.
    const auto        outcome  = Run("cd " + folder.Path() + " && " + command +
                                     " && convert out.png -background white -flatten -resize " + geometry +
                                     "! -type TrueColor bmp3:out.bmp");
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    const std::vector<BYTE> bytes = ReadFile(folder.Path("out.bmp"));
    // Skips the 14 bytes of the BMP file header, as a DIB starts at the info header.
    return TovixPixels::PixelStore::FromDib(std::span(bytes).subspan(14));
}

double GetStrayInk(const HBITMAP& a, const HBITMAP& b) {
    const auto darkness = [](const HBITMAP& page, int x, int y) {
        const COLORREF colour =
            CRect(0, 0, page->width, page->height).PtInRect({x, y}) ? ~GetColour(*page, x, y) : 0;
        return std::max({colour & 255, colour >> 8 & 255, colour >> 16 & 255});
    };
    int ink = 0, stray = 0;
    for (const auto& [one, other] : {std::pair(a, b), std::pair(b, a)})
        for (int y = 0; y < a->height; ++y)
            for (int x = 0; x < a->width; ++x)
                if (darkness(one, x, y) > 128) {
                    bool met = false;
                    for (int i = 0; i < 25 && !met; ++i)
                        met = darkness(other, x + i % 5 - 2, y + i / 5 - 2) > 16;
                    ++ink;
                    stray += !met;
                }
    // The ink of both directions is added up. With 1000 pixels or fewer the result is the worst
    // value, so two empty pages do not pass as equal.
    return ink > 1000 ? double(stray) / ink : 1;
}

std::vector<BYTE> MakeStrangersEmf(const TempFolder& folder, int which) {
    const char* commands[] = {
        R"(gnuplot -e "set terminal emf font 'Arial,14' size 640,480; set output 'in.emf'; set title 'Waves'; set ylabel 'height'; plot sin(x) lw 2, cos(x) with points")",
        R"(printf '#FIG 3.2\nLandscape\nCenter\nInches\nLetter\n100.00\nSingle\n-2\n1200 2\n1 3 0 2 4 6 50 -1 20 0.0 1 0.0 2400 2400 900 900 2400 2400 3300 2400\n)"
        R"(2 3 0 2 1 3 50 -1 20 0.0 0 0 -1 0 0 4\n 3600 1200 6000 1500 4800 3600 3600 1200\n2 2 0 1 0 7 50 -1 -1 0.0 0 0 -1 0 0 5\n 900 900 6600 900 6600 4800 900 4800 900 900\n)"
        R"(4 0 0 50 -1 16 24 0.0 4 300 1500 1500 4400 Figure text\\001\n' | fig2dev -L emf > in.emf)"};
    const auto outcome = Run("cd " + folder.Path() + " && " + commands[which]);
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    return ReadFile(folder.Path("in.emf"));
}

HMETAFILE Assemble(const std::vector<std::vector<int>>& records) {
    ByteWriter out;
    // A header of 18 bytes, which is the 9 words it states; its size and count fields stay zero.
    out.U16(1).U16(9).U16(0x300).Zeros(12);
    for (const std::vector<int>& record : records) {
        // Sizes are in words and include the two of the size itself: a function with two
        // parameters is 3 words and stores 5.
        out.U32(record.size() + 2);
        for (const int word : record)
            out.U16(word);
    }
    // The closing record has size 3 and function 0.
    return TovixDC::OpenWmf(out.U32(3).U16(0).bytes);
}

} // namespace test
