/*
 * Tests packed DIBs, where header, colour table and rows lie in a single block, in both
 * directions: blocks made here are opened by ImageMagick's convert command, and its files are read
 * here. Small helpers move blocks between global memory, byte vectors and BMP files, so the tests
 * can compare, damage or reorder plain bytes. The remaining tests cover sizes derived from
 * headers, who owns the pixels, blocks whose header claims too much, and palettes.
 */
#include "platform/gdi/Objects.h"
#include "tests/bitmaps/Samples.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"

#include <cstring>

// Packed DIBs, the classes over them, and palettes

namespace TovixGDI {
namespace {

constexpr int FileHeaderSize = 14;

struct FreeDib {
    void operator()(BITMAPINFO* dib) const { FreeDibMem(dib); }
};
using Block = std::unique_ptr<BITMAPINFO, FreeDib>;

// The length comes from the header, so it must describe the memory behind it correctly.
std::vector<BYTE> BytesOf(const BITMAPINFO* dib) {
    const auto* bytes = reinterpret_cast<const BYTE*>(dib);
    return {bytes, bytes + GetDibSize(&dib->bmiHeader)};
}

std::vector<BYTE> Pack(const CLtBitmap& bitmap, int depth = -1) {
    // The temporary Block frees the memory at the end of this statement, after BytesOf has copied
    // it.
    return BytesOf(Block(static_cast<BITMAPINFO*>(GlobalLock(bitmap.CreateAsDib(depth)))).get());
}

std::vector<BYTE> ToFile(std::vector<BYTE> dib) {
    const auto* header   = reinterpret_cast<const BITMAPINFOHEADER*>(dib.data());
    // Worked out before the inserts below, which may move the vector and leave header dangling.
    // For a 24-bit picture of 5 by 3 the file size is 88 + 14 = 102 and the pixels start at 40 +
    // 14 = 54.
    const DWORD fields[] = {DWORD(dib.size() + FileHeaderSize), 0,
                            DWORD(GetDibBits(header) - dib.data() + FileHeaderSize)};
    const auto* bytes    = reinterpret_cast<const BYTE*>(fields);
    dib.insert(dib.begin(), bytes, bytes + sizeof fields);
    // Goes in last because it must come first: these 2 bytes and the 12 of the fields make up the
    // file header.
    dib.insert(dib.begin(), {'B', 'M'});
    return dib;
}

// Five and six bits are widened in more than one way.
void ExpectImageMagickSees(const test::TempFolder& folder, const std::string& file, const CBitmap& bitmap,
                           int tolerance) {
    const test::Outcome outcome =
        test::Run("convert " + file + " -alpha off -depth 8 rgb:" + folder.Path("seen"));
    ASSERT_EQ(outcome.status, 0) << outcome.output;
    const std::vector<BYTE>  seen    = test::ReadFile(folder.Path("seen"));
    const std::vector<DWORD> colours = ColoursOf(bitmap);
    ASSERT_EQ(seen.size(), 3 * colours.size());
    // Raw output has red, green and blue in turn, and a colour word has red lowest: byte 4 is the
    // green of pixel 1, found by shifting 8.
    for (size_t i = 0; i < seen.size(); ++i)
        ASSERT_NEAR(seen[i], BYTE(colours[i / 3] >> i % 3 * 8), tolerance) << i;
}

TEST(Dib, OursOpenInImageMagick) {
    const test::TempFolder folder;
    const auto             check = [&](std::vector<BYTE> dib, const CBitmap& bitmap) {
        test::WriteFile(folder.Path("ours.bmp"), ToFile(std::move(dib)));
        // Five bits leave the low three open, so two ways of widening may differ by up to 7. Other
        // depths must match exactly.
        ExpectImageMagickSees(folder, folder.Path("ours.bmp"), bitmap,
                              bitmap.GetBitsPerPixel() == 16 ? 7 : 0);
    };
    for (const auto& [name, bitmap] : MakeSamples(13, 6)) {
        SCOPED_TRACE(name);
        if (auto* main = dynamic_cast<CLtBitmap*>(bitmap.get()); main && main->GetBitmapOrigin() == Top) {
            main->SetTransparent(false); // else it would lie on white
            check(Pack(*main), *main);
        }
    }
    for (const int depth : {1, 4, 16, 24, 32})
        for (const auto origin : {Top, Bottom}) {
            SCOPED_TRACE(depth);
            CDib dib;
            ASSERT_TRUE(dib.Create(13, 6, depth, depth == 24 && origin ? Rgb : Bgr, origin));
            FillWithNoise(dib);
            check(BytesOf(dib.GetBitmapInfo()), dib);
            // The object's own size and the one worked out from its header must agree, since
            // BytesOf relies on the latter.
            EXPECT_EQ(dib.GetDibSize(), GetDibSize(dib.GetBitmapInfoHeader()));
        }
}

// ImageMagick writes the bottom row first; the other order is made of its files.
void TurnRowOrder(std::span<BYTE> dib) {
    BITMAPINFOHEADER header;
    std::memcpy(&header, dib.data(), sizeof header);
    const int stride = GetRasterSize(&header);
    BYTE*     rows   = dib.data() + TovixPixels::DibRowsOffset(dib);
    // Swaps rows from the outside in; with 21 rows, ten pairs change places and the middle one
    // stays. The height must still be positive here.
    for (int y = 0; y < header.biHeight / 2; ++y)
        std::swap_ranges(rows + y * stride, rows + (y + 1) * stride,
                         rows + (header.biHeight - 1 - y) * stride);
    // A negative height is how a DIB says that its top row comes first.
    header.biHeight = -header.biHeight;
    std::memcpy(dib.data(), &header, sizeof header);
}

TEST(Dib, ImageMagicksOpenHereInBothRowOrders) {
    const std::pair<const char*, int> kinds[] = {{"-monochrome bmp3:", 1},
                                                 {"-colors 16 -compress none bmp3:", 4},
                                                 {"-colors 200 -compress none bmp3:", 8},
                                                 {"-colors 200 -compress rle bmp3:", 8},
                                                 {"-define bmp:subtype=RGB565 bmp:", 16},
                                                 {"-define bmp:subtype=RGB555 bmp:", 16},
                                                 {"-type TrueColor bmp3:", 24},
                                                 {"-type TrueColor bmp:", 24},
                                                 {"-type TrueColorAlpha bmp:", 32}};
    const test::TempFolder            folder;
    const std::string                 path = folder.Path("theirs.bmp");
    for (const auto& [options, depth] : kinds) {
        SCOPED_TRACE(options);
        ASSERT_EQ(test::Run(std::string("convert rose: -crop 37x21+15+10 +repage ") + options + path).status,
                  0);
        std::vector<BYTE> dib = test::ReadFile(path);
        // A packed DIB starts with the info header. In it, byte 14 is the low byte of the bit
        // count and byte 16 that of the compression.
        dib.erase(dib.begin(), dib.begin() + FileHeaderSize);
        ASSERT_EQ(dib[14], depth);

        CMemoryDIB upwards;
        ASSERT_TRUE(upwards.FromResourceHGlobal(dib));
        ExpectImageMagickSees(folder, path, upwards, depth == 16 ? 7 : 0);
        if (dib[16] == 1) // run lengths have one order only
            continue;

        TurnRowOrder(dib);
        const HGLOBAL block = GlobalAlloc(dib.size());
        std::memcpy(GlobalLock(block), dib.data(), dib.size());
        CLtBitmap downwards;
        EXPECT_TRUE(downwards.CreateFromHglobal(block));
        // The colours are read after this, so the bitmap must hold pixels of its own.
        GlobalFree(block);
        EXPECT_EQ(ColoursOf(downwards), ColoursOf(upwards));
    }
}

TEST(Dib, HoldsAPartOfAPackedOneOrLeavesTheWholeWhereItIs) {
    std::vector<BYTE> packed = Pack(*MakeIndexed(3, 2, 8, {0xFF, 0xFF00}, {0, 1, 1, 1, 0, 1}));
    CDib              dib;
    // The lower row is 0 1 1 1 0 1 from its fourth index on; columns 1 and 2 of it are 0 and 1,
    // red and green.
    ASSERT_TRUE(dib.Create(packed, CRect(1, 1, 3, 2), false));
    EXPECT_THAT(ColoursOf(dib), ElementsAre(0xFF0000FF, 0xFF00FF00));
    EXPECT_TRUE(*dib.Clone() == dib);

    // Two rows of three bytes, each padded to four, fill the last 8 bytes.
    const BYTE* rows = &packed[packed.size() - 8];
    for (const bool copy : {false, true}) {
        ASSERT_TRUE(dib.Create(packed, CRect(0, 0, 3, -2), copy));
        // Without a copy the DIB points into packed, which must then outlive that use.
        EXPECT_EQ(dib.GetBits() == rows, !copy);
    }
    // The header says bottom row first, so 1 1 1 is the lower row and 0 0 1 the upper; the fourth
    // and eighth bytes are padding.
    BYTE own[8] = {1, 1, 1, 0, 0, 0, 1};
    ASSERT_TRUE(dib.Attach(*reinterpret_cast<BITMAPINFO*>(packed.data()), own));
    EXPECT_THAT(WordsOf(dib), ElementsAre(0, 0, 1, 1, 1, 1));
    EXPECT_EQ(ColoursOf(dib)[2], 0xFF00FF00);

    AddResource(nullptr, 7001, "BITMAP", packed);
    ASSERT_TRUE(dib.Create(nullptr, 7001));
    EXPECT_EQ(dib.Size(), CSize(3, 2));
    EXPECT_FALSE(dib.Create(nullptr, 7002));
}

TEST(Dib, AnInkPlateIsGreyToUsAndDarkWhereItPrints) {
    CCMYKBitmap inks(2, 1, 32);
    SetWords(inks, {0x0000FF00, 0xFFFF20FF});
    CDib plate;
    // Channels count from 0, so the four inks end at 3.
    EXPECT_FALSE(plate.CreateFromChannel(&inks, 4));
    ASSERT_TRUE(plate.CreateFromChannel(&inks, 1));
    EXPECT_EQ(plate.GetIteratorType(), Layout::Grey8);
    // Channel 1 is the second byte of each word. The stored value is the amount of ink, and the
    // palette runs backwards so that 0xFF, full ink, shows as black.
    EXPECT_THAT(WordsOf(plate), ElementsAre(0xFF, 0x20));
    EXPECT_EQ(TovixPixels::ToColour(plate.GetPalette()[0xFF]), 0u);
    EXPECT_EQ(ColoursOf(CLtBitmap(plate, true)), ColoursOf(plate));
}

TEST(DibHostile, DamagedOnesAreReadOrRefused) {
    for (const int depth : {1, 8, 16, 32}) {
        CLtBitmap good(7, 5, depth, Bgr);
        // No particular damage has to be refused. What counts is that nothing is read out of
        // bounds, that both ways of reading give the same verdict, and that a copy is either valid
        // or null.
        test::ForEachDamaged(Pack(good), 1000, [](const std::vector<BYTE>& bytes) {
            CDib       dib;
            const bool read = dib.Create(bytes, CRect(0, 0, 9, 9), false);
            EXPECT_EQ(CLtBitmap().CreateFromDib(&dib), read);
            const Block copy(CopyDib(bytes));
            EXPECT_EQ(IsValidDibMem(copy.get()), copy != nullptr);
        });
    }
}

TEST(DibFunctions, Sizes) {
    const struct {
        BITMAPINFOHEADER header;
        // Rows are padded to four bytes: 5 pixels of 24 bits take 16, so three rows and the header
        // give 88. Masks add 12 bytes after a 40-byte header, but a 124-byte header already
        // contains them, hence 128. Sizes that do not fit, and a height that cannot be negated,
        // give -1.
        int              table, entries, total;
    } cases[] = {
        {{.biWidth = 5, .biHeight = -3, .biBitCount = 24}, 0, 0, 88},
        {{.biWidth = 5, .biHeight = 3, .biBitCount = 24, .biClrUsed = 4}, 16, 4, 104},
        {{.biWidth = 1, .biHeight = 1, .biBitCount = 8}, 1024, 256, 1068},
        {{.biWidth = 1, .biHeight = 1, .biBitCount = 8, .biClrUsed = 20}, 80, 20, 124},
        {{.biWidth = 1, .biHeight = 1, .biBitCount = 16, .biCompression = 3}, 12, 0, 56},
        {{.biSize = 124, .biWidth = 1, .biHeight = 1, .biBitCount = 32, .biCompression = 3}, 12, 0, 128},
        {{.biWidth = 1 << 30, .biHeight = 4, .biBitCount = 32}, 0, 0, -1},
        {{.biWidth = 1, .biHeight = INT_MIN, .biBitCount = 24}, 0, 0, -1},
        {{.biWidth = 1, .biHeight = 1, .biBitCount = 8, .biClrUsed = 1 << 30}, -1, 1 << 30, -1}};
    for (const auto& [header, table, entries, total] : cases) {
        EXPECT_EQ(GetPaletteSize(&header), table);
        EXPECT_EQ(GetPaletteEntries(&header), entries);
        EXPECT_EQ(GetDibSize(&header), total);
        // No memory may be handed out for a size that could not be worked out.
        EXPECT_EQ(Block(AllocDibMem(&header)) != nullptr, total > 0);
    }
    // Header 40, two table entries 8, and two rows of 4 bytes.
    EXPECT_EQ(GetDibSize(3, 2, 1, 0), 56);
    const BITMAPINFOHEADER runs{
        .biWidth = 9, .biHeight = 9, .biBitCount = 4, .biCompression = 2, .biSizeImage = 1000};
    // Compressed rows have no computable length, so biSizeImage counts: 40 + 16 * 4 + 1000.
    EXPECT_EQ(GetCompressedDibSize(&runs), 1104);
}

TEST(DibFunctions, AHeaderInTheHostsOwnMemoryIsValidAndMakesASection) {
    const std::vector<BYTE> packed = Pack(*MakeLt(2, 1, 32, {0xFF3366CC, 0xFF808080}));
    const auto&             info   = *reinterpret_cast<const BITMAPINFO*>(packed.data());
    // The header lies in a vector, not in a block of global memory, and must be accepted all the
    // same.
    EXPECT_TRUE(IsValidDibMem(&info));

    BYTE*         bits    = nullptr;
    const HBITMAP section = CLtBitmap::CreateHBitmap(info, bits);
    ASSERT_TRUE(section);
    EXPECT_TRUE(section->width == 2 && section->bottomUp && bits == section->bits);
    EXPECT_FALSE(CLtBitmap::CreateHBitmap(info, static_cast<void*>(&bits)));
}

TEST(DibFunctions, ADeviceBitmapIsPackedAtItsDepthOrLess) {
    const auto source = MakeLt(2, 1, 32, {0xFF3366CC, 0xFF808080});
    // A depth of 0, or one above the bitmap's own, gives its own 32 bits. Two colours fit any
    // palette, so even 8 bits lose nothing.
    for (const auto& [asked, depth] : {std::pair(0, 32), {64, 32}, {24, 24}, {8, 8}}) {
        const Block block(DdbToDib(source->GetHBITMAP(), asked, nullptr));
        ASSERT_TRUE(IsValidDibMem(block.get()));
        EXPECT_EQ(block->bmiHeader.biBitCount, depth);
        CMemoryDIB read;
        ASSERT_TRUE(read.FromHGlobal(GlobalHandle(block.get())));
        EXPECT_EQ(ColoursOf(read), ColoursOf(*source));

        // Now the header claims a second row that the block has no room for, so the check must
        // look at the block's real size as well.
        block->bmiHeader.biHeight = 2;
        EXPECT_FALSE(IsValidDibMem(block.get()));
        EXPECT_FALSE(CopyDib(&block->bmiHeader));
    }
    CMemoryDIB reduced;
    ASSERT_TRUE(reduced.FromResourceHGlobal(Pack(*source, 1)));
    EXPECT_EQ(ColoursOf(reduced), ColoursOf(*source));
}

TEST(Palettes, GreyAndWebsafe) {
    RGBQUAD    table[256];
    const auto words = [&](int count) {
        std::vector<DWORD> entries(count);
        std::memcpy(entries.data(), table, count * sizeof(RGBQUAD));
        return entries;
    };
    // Two bits make four entries: the given colour, then black, middle grey and white. In a quad
    // red lies above blue, so RGB(1, 2, 3) reads as 0x010203 below its top byte.
    EXPECT_EQ(RGBQUADFromCPalette(table, CreateGrayPalette(2, RGB(1, 2, 3), true).get()), 4);
    EXPECT_THAT(words(5), ElementsAre(0x01010203, 0, 0x7F7F7F, 0xFFFFFF, 0x02000000));
    CreateWebsafePalette(table, 4, 0, false);
    EXPECT_THAT(words(10),
                ElementsAre(0, 0x80, 0x8000, 0x8080, 0x800000, 0x800080, 0x808000, 0xC0C0C0, 0x808080, 0xFF));
    EXPECT_FALSE(PaletteFromRGBQUAD(table, 0));

    table[0] = TovixPixels::ToQuad(0x80);
    // The answer lies halfway between the one used colour and the highest; with no entries it is
    // half of the whole range.
    EXPECT_EQ(FindUnusedColour(table, 1), 0x80u + (0xFFFFFF - 0x80) / 2);
    EXPECT_EQ(FindUnusedColour(table, 0), 0x7FFFFFu);
}

} // namespace
} // namespace TovixGDI
