/*
 * Checks how device independent bitmaps are read into pictures and written from them. Pictures are
 * compared with what ImageMagick reads from the same file, with the view they were written from,
 * or with words worked out by hand. Headers with impossible sizes and damaged bytes must give no
 * picture, or one whose pixels can be read. PixelStore::FromDib starts at the info header, so the
 * tests that use files strip or add the file header themselves.
 */
#include "platform/pixels/PixelServices.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace TovixPixels;
using namespace test;

namespace {

// Two letters and three DWORDs: 2 + 3 * 4.
constexpr size_t fileHeaderSize = 14;

// rest holds what follows the header: the colour table, then the pixels. It is taken by value, so
// the caller's bytes stay as they are.
std::vector<BYTE> Dib(const BITMAPINFOHEADER& header, std::vector<BYTE> rest) {
    const auto* bytes = reinterpret_cast<const BYTE*>(&header);
    rest.insert(rest.begin(), bytes, bytes + sizeof header);
    return rest;
}

// A run, literals with their pad, a jump and the end
std::vector<BYTE> RunLength4() {
    // The colour table has one entry of four bytes. The bottom row comes first: nine pixels
    // alternating 1 and 2, of which six fit. The next row gets the literals 3 4 5 6 7, whose three
    // bytes are padded to four. The jump of 0 across and 1 up keeps x at 5, so the single 9 lands
    // in the last column of the top row.
    return Dib(
        {.biWidth = 6, .biHeight = 3, .biBitCount = 4, .biCompression = 2, .biClrUsed = 1},
        {0, 0, 0, 0, /**/ 9, 0x12, 0, 0, /**/ 0, 5, 0x34, 0x56, 0x70, 0, /**/ 0, 2, 0, 1, 1, 0x90, 0, 1});
}

// Needs two views of the same size, since the count is taken from the first alone. The casts make
// the subtraction signed, so the order of a and b does not matter.
int LargestDifference(const View& a, const View& b) {
    const auto first = ColoursOf(a), second = ColoursOf(b);
    int        most = 0;
    for (size_t i = 0; i < first.size(); ++i)
        for (int channel = 0; channel < 4; ++channel)
            most =
                std::max(most, std::abs(int(Channel(first[i], channel)) - int(Channel(second[i], channel))));
    return most;
}

// What ImageMagick sees in a file
View ReadWithMagick(const TempFolder& folder, int width, int height) {
    // EXPECT rather than ASSERT, because ASSERT returns without a value and this function has to
    // return a view.
    EXPECT_EQ(test::Run("cd " + folder.Path() + " && convert a.bmp -depth 8 rgba:a.raw").status, 0);
    const std::vector<BYTE> bytes = ReadFile(folder.Path("a.raw"));
    const View              view  = Blank(Layout::Rgb32, width, height);
    // The smaller size wins, so a missing or short file leaves the rest of the view blank instead
    // of reading past the bytes.
    std::memcpy(view.bits, bytes.data(), std::min(bytes.size(), size_t(width) * height * 4));
    return view;
}

} // namespace

TEST(Dib, ReadsWhatImageMagickWrites) {
    const TempFolder folder;
    // Each string ends with the format prefix that is joined to the file name, as in "bmp3:a.bmp".
    for (const std::string how :
         {"bmp2:", "bmp3:", "-colors 9 bmp2:", "-monochrome bmp3:", "-colors 9 -compress none bmp3:",
          "-colors 200 -compress none bmp3:", "-colors 200 -compress rle bmp3:",
          "-define bmp:subtype=RGB555 bmp:", "-alpha set -channel A -fx i/w +channel bmp:",
          "-alpha set -define bmp:subtype=ARGB4444 bmp:"}) {
        ASSERT_EQ(
            test::Run("cd " + folder.Path() + " && convert rose: -crop 37x21+9+9 +repage " + how + "a.bmp")
                .status,
            0);
        const std::vector<BYTE> file  = ReadFile(folder.Path("a.bmp"));
        const HBITMAP           store = PixelStore::FromDib(std::span(file).subspan(fileHeaderSize));
        ASSERT_TRUE(store) << how;
        // A four bit 15 shifted up gives 240, which is 15 short of 255. A five bit 31 gives 248,
        // only 7 short.
        const int tolerance = how.find("subtype") == std::string::npos ? 0 : 15; // it widens by shifting
        EXPECT_LE(LargestDifference(*store, ReadWithMagick(folder, 37, 21)), tolerance) << how;
    }
}

TEST(Dib, EveryLayoutIsWrittenAndComesBack) {
    const TempFolder folder;
    for (const Layout layout : AllLayouts()) {
        const View              view   = Noise(layout, 13, 5);
        const std::vector<BYTE> packed = ToDib(view);
        // With false the picture lies in the given bytes instead of a copy, as the comparison of
        // addresses below shows. packed must therefore outlive back.
        const HBITMAP           back   = PixelStore::FromDib(packed, {}, false);
        ASSERT_TRUE(back);
        EXPECT_EQ(ColoursOf(*back), ColoursOf(view)) << int(layout);
        EXPECT_EQ(back->bits, packed.data() + DibRowsOffset(packed));

        if (Describe(back->layout).bitsPerPixel == 16 || Describe(layout).alpha)
            continue; // readers differ on widening and on the fourth byte
        std::vector<BYTE> file(fileHeaderSize);
        // File size, a zero, and the offset of the pixels. file holds just its 14 header bytes
        // here, so this must come before the insertion, or the packed bytes would be counted
        // twice.
        const DWORD       sizes[] = {DWORD(file.size() + packed.size()), 0,
                                     DWORD(file.size() + DibRowsOffset(packed))};
        std::memcpy(&file[0], "BM", 2);
        std::memcpy(&file[2], sizes, sizeof sizes);
        file.insert(file.end(), packed.begin(), packed.end());
        WriteFile(folder.Path("a.bmp"), file);
        EXPECT_EQ(ColoursOf(ReadWithMagick(folder, 13, 5)), ColoursOf(view)) << int(layout);
    }
}

TEST(Dib, TableSizeAndSignComeFromTheHeader) {
    // The negative height means that the top row comes first. Even at 24 bits the one table entry
    // of nines has to be skipped. Each row is three bytes and one of padding.
    const auto packed = Dib({.biWidth = 1, .biHeight = -2, .biBitCount = 24, .biClrUsed = 1},
                            {9, 9, 9, 9, /**/ 1, 2, 3, 0, /**/ 4, 5, 6, 0});
    EXPECT_EQ(WordsOf(*PixelStore::FromDib(packed)), (Words{0x030201, 0x060504}));

    const BYTE apart[] = {7, 0, 0, 0, 8, 0, 0, 0};
    // 40 bytes of header and 4 of table make 44, and the pixels come from the separate buffer.
    EXPECT_EQ(WordsOf(*PixelStore::FromDib(std::span(packed).first(44), apart)), (Words{7, 8}));
}

TEST(Dib, RunsOfFourBitsAreClippedToTheirRow) {
    // The three surplus pixels of the run are dropped and do not spill into the next row. Pixels
    // that the data never reaches stay 0.
    EXPECT_EQ(WordsOf(*PixelStore::FromDib(RunLength4())),
              (Words{0, 0, 0, 0, 0, 9, 3, 4, 5, 6, 7, 0, 1, 2, 1, 2, 1, 2}));
}

TEST(Dib, HostileHeadersAreRefused) {
    // Several sizes wrap to 0 in 32 bits: 65536 * 65536 pixels, or 0x40000000 table entries of 4
    // bytes. INT32_MIN has no positive counterpart. The 4 by 5 picture needs 80 bytes where only
    // 64 follow the header.
    const BITMAPINFOHEADER headers[] = {
        {.biWidth = 0, .biHeight = 1, .biBitCount = 24},
        {.biWidth = -1, .biHeight = 1, .biBitCount = 24},
        {.biWidth = 1, .biHeight = INT32_MIN, .biBitCount = 24},
        {.biWidth = 0x40000000, .biHeight = 1, .biBitCount = 32}, // the row length wraps to 0 in 32 bits
        {.biWidth = 65536, .biHeight = 65536, .biBitCount = 8, .biClrUsed = 1},
        {.biWidth = 4, .biHeight = 5, .biBitCount = 32}, // more than there is
        {.biWidth = 1, .biHeight = 1, .biBitCount = 8, .biClrUsed = 0x40000000},
        {.biWidth = 1, .biHeight = 1, .biBitCount = 7},
        {.biWidth = 1, .biHeight = 1, .biBitCount = 24, .biCompression = 1},
        {.biWidth = 40000, .biHeight = 40000, .biBitCount = 8, .biCompression = 1, .biClrUsed = 1},
        {.biSize = 0xFFFFFFFF, .biWidth = 1, .biHeight = 1, .biBitCount = 24},
    };
    for (const BITMAPINFOHEADER& header : headers)
        EXPECT_FALSE(PixelStore::FromDib(Dib(header, std::vector<BYTE>(64, 1)))) << &header - headers;
    // About 2^62 pixels of 8 bytes overflow even 64 bits.
    EXPECT_FALSE(PixelStore::Make(INT32_MAX, INT32_MAX, Layout::Rgb64));
}

TEST(Dib, HostileBytesGiveAReadablePictureOrNone) {
    for (const auto& good :
         {RunLength4(), ToDib(Noise(Layout::Pal4, 9, 3)), ToDib(Noise(Layout::Rgb16, 5, 3))})
        ForEachDamaged(good, 2000, [](const std::vector<BYTE>& bytes) {
            // The damaged bytes are used in place, so a wrong offset or size would make the copy
            // below read outside them.
            const HBITMAP store = PixelStore::FromDib(bytes, {}, false);
            // The product is taken in 64 bits because damaged sizes can overflow an int. The limit
            // keeps huge pictures from slowing the test.
            if (store && int64_t(store->width) * store->height < 100000) {
                EXPECT_TRUE(Kernel::CopyPixels(Blank(Layout::Rgb32, store->width, store->height), *store));
            }
        });
}

// Memory that a picture gives back serves the next.
TEST(Dib, NewOnesAreEmpty) {
    // Each picture is filled with 0xFF before it goes at the end of its round, so memory reused
    // without clearing would show in the next. A row takes 300 * 4 = 1200 bytes.
    for (const int rows : {300, 299, 200, 300}) {
        const HBITMAP made = PixelStore::Make(300, rows, Layout::Rgb32);
        const View    view = *made;
        EXPECT_EQ(std::count(view.bits, view.bits + 1200 * rows, 0), 1200 * rows) << rows;
        std::memset(view.bits, 0xFF, 1200 * rows);
    }
}
