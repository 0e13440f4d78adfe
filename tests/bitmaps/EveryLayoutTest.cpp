/*
 * Runs the same checks over sample bitmaps that between them cover the pixel layouts: row sizes,
 * cloning, clearing, turning, resizing, resolution, conversion and thumbnails. Most tests take
 * fresh samples from MakeSamples, write or read their pixels through SetWords, WordsOf and
 * ColoursOf, and name the sample in the trace so that a failure can be placed. WordsOf gives raw
 * pixel values and ColoursOf gives colours, so the choice between them decides whether a test is
 * about storage or about looks. The hostile tests use impossible shapes and rectangles, where
 * calls have to fail or clip without harm.
 */
#include "platform/pixels/PixelServices.h"
#include "tests/bitmaps/Samples.h"

#include <set>

// What must hold for every class in every layout

namespace TovixGDI {
namespace {

constexpr int W = 69, H = 66; // a whole tile of a turn, and odd remainders

// Gives the alpha plane that some classes keep beside their pixels, or null if the class has none
// or the bitmap holds none at the moment.
const CBitmap* PlaneOf(const CBitmap& bitmap) {
    const auto* owner = dynamic_cast<const CMemoryBitmapAlpha*>(&bitmap);
    return owner ? owner->RawGetAlpha() : nullptr;
}

TEST(EveryLayout, IsCreatedWithTheRowsThatItsClassPromises) {
    std::set<Layout> seen;
    for (const auto& [name, bitmap] : MakeSamples(W, H)) {
        SCOPED_TRACE(name);
        const auto* memory = dynamic_cast<CMemoryBitmap*>(bitmap.get());
        const int   unit   = memory ? memory->GetPadTo() : 4;
        // Bits are rounded up to whole bytes and then to the class's unit. With a unit of 4, 69
        // pixels of 1 bit need 9 bytes and get 12, and 69 pixels of 24 bits need 207 and get 208.
        const int   row    = ((W * bitmap->GetBitsPerPixel() + 7) / 8 + unit - 1) / unit * unit;
        EXPECT_EQ(bitmap->GetBytesPerScanline(), row);
        EXPECT_EQ(bitmap->GetTotalBytes(), row * H);
        EXPECT_EQ(bitmap->GetClipRect(), CRect(0, 0, W, H));
        // GetBits() is the start of the memory and GetBits(CPoint(0, 0)) the top left pixel. In a
        // bottom-up bitmap the top row is stored last, 65 rows further on.
        EXPECT_EQ(bitmap->GetBits(CPoint(0, 0)) - bitmap->GetBits(),
                  bitmap->GetBitmapOrigin() ? row * (H - 1) : 0);
        seen.insert(bitmap->GetIteratorType());
    }
    EXPECT_EQ(seen.size(), 21u);
    EXPECT_FALSE(seen.contains(Layout::None));
}

TEST(EveryLayout, ACloneIsEqualUntilOnePixelDiffers) {
    for (const auto& [name, bitmap] : MakeSamples(W, H)) {
        SCOPED_TRACE(name);
        const CPtr<CBitmap> clone = bitmap->Clone();
        EXPECT_TRUE(*clone == *bitmap);
        EXPECT_EQ(clone->GetChecksum(), bitmap->GetChecksum());

        Words words = WordsOf(*clone);
        // Only the lowest bit of the last pixel changes, so a comparison or checksum that stops
        // early, or that skips the last bits of a row, is caught.
        words.back() ^= 1;
        SetWords(*clone, words);
        EXPECT_FALSE(*clone == *bitmap);
        EXPECT_NE(clone->GetChecksum(), bitmap->GetChecksum());
    }
}

TEST(EveryLayout, ClearFillsItsRectangleCountedFromTheTop) {
    for (const auto& [name, bitmap] : MakeSamples(W, H)) {
        SCOPED_TRACE(name);
        const Words before = WordsOf(*bitmap);
        // Clipped to the bitmap, this leaves columns 3 to 68 of rows 0 and 1. In a bottom-up
        // bitmap those are the last rows in memory, so a fill that counts from the wrong end shows
        // up.
        const CRect rect(3, -5, 100, 2);
        // For inks 0 means no ink, which is white, so both values must read back as white. The
        // check below ignores the low three bits of each channel, which coarse layouts cannot
        // keep.
        bitmap->Clear(bitmap->IsCMYK() ? 0 : 0xFFFFFF, &rect);
        const Words after   = WordsOf(*bitmap);
        const auto  colours = ColoursOf(*bitmap);
        for (int i = 0; i < W * H; ++i)
            if (rect.PtInRect(CPoint(i % W, i / W)))
                ASSERT_EQ(colours[i] & 0xF8F8F8, 0xF8F8F8u) << i;
            else
                ASSERT_EQ(after[i], before[i]) << i;
    }
}

// Where EXIF says that the pixel (x, y) of the upright picture is stored
CPoint StoredPlace(int orientation, int x, int y) {
    // Indexed by orientation less one, so orientation must be 1 to 8. From 5 on the axes are
    // swapped and x runs up to H - 1. For 6, the upright corner (0, 0) comes from (0, 65), the
    // bottom left of the stored picture.
    const CPoint places[] = {{x, y}, {W - 1 - x, y}, {W - 1 - x, H - 1 - y}, {x, H - 1 - y},
                             {y, x}, {y, H - 1 - x}, {W - 1 - y, H - 1 - x}, {W - 1 - y, x}};
    return places[orientation - 1];
}

void ExpectUpright(const CBitmap& bitmap, const Words& stored, int orientation) {
    // A failed ASSERT leaves only this helper, and the caller goes on with its next check.
    ASSERT_EQ(bitmap.Size(), orientation < 5 ? CSize(W, H) : CSize(H, W));
    const Words upright = WordsOf(bitmap);
    for (int i = 0; i < W * H; ++i) {
        const CPoint from = StoredPlace(orientation, i % bitmap.Width(), i / bitmap.Width());
        ASSERT_EQ(upright[i], stored[from.y * W + from.x]);
    }
}

TEST(EveryLayout, IsSetUprightFromEveryOrientationWithItsPlane) {
    for (int orientation = 1; orientation <= 8; ++orientation)
        for (const auto& [name, bitmap] : MakeSamples(W, H)) {
            SCOPED_TRACE(name + " orientation " + std::to_string(orientation));
            // ExifRotate works in place, so the stored state has to be copied first. The clone
            // also carries the palette and the alpha plane that the turned bitmap is compared
            // with.
            const CPtr<CBitmap> stored = bitmap->Clone();
            bitmap->ExifRotate(TovixIMG::Orientation(orientation));
            ExpectUpright(*bitmap, WordsOf(*stored), orientation);
            EXPECT_EQ(bitmap->GetIteratorType(), stored->GetIteratorType());
            EXPECT_TRUE(bitmap->HasSamePalette(stored.get()));
            if (PlaneOf(*stored))
                ExpectUpright(*PlaneOf(*bitmap), WordsOf(*PlaneOf(*stored)), orientation);
        }
}

TEST(EveryLayout, ResizingKeepsTheLayoutAndWhatIsWhere) {
    for (const CSize size : {CSize(10, 8), CSize(50, 70)})
        for (const auto& [name, bitmap] : MakeSamples(24, 24)) {
            SCOPED_TRACE(name);
            const uint64_t full = ~uint64_t(0) >> (64 - bitmap->GetBitsPerPixel());
            Words          words(24 * 24, full);
            // The top left quarter differs from the rest only in its low eight bits, so 24-bit
            // pixels are 0xFFFF00 there and 0xFFFFFF elsewhere, and 1-bit pixels are 0 and 1.
            // Three corners then tell whether the picture was flipped or turned on the way.
            for (int i = 0; i < 24 * 12; ++i)
                words[i] = i % 24 < 12 ? full & ~uint64_t(0xFF) : full;
            SetWords(*bitmap, words);
            const Layout layout = bitmap->GetIteratorType();

            ASSERT_TRUE(bitmap->Resize(size.cx, size.cy, ResampleOption::Smooth));
            EXPECT_EQ(bitmap->GetIteratorType(), layout);
            EXPECT_EQ(bitmap->GetClipRect(), CRect(CPoint(), size));
            const Words resized = WordsOf(*bitmap);
            EXPECT_EQ(resized.front(), words.front());
            EXPECT_EQ(resized[size.cx - 1], full);
            EXPECT_EQ(resized[size.cx * (size.cy - 1)], full);
            EXPECT_TRUE(!PlaneOf(*bitmap) || PlaneOf(*bitmap)->Size() == size);
        }
}

TEST(EveryLayout, KeepsItsResolution) {
    const auto expect = [](const CBitmap& bitmap, int x, int y) {
        EXPECT_EQ(CSize(bitmap.GetXResolution(), bitmap.GetYResolution()), CSize(x, y));
    };
    for (const auto& [name, bitmap] : MakeSamples(24, 12)) {
        SCOPED_TRACE(name);
        bitmap->SetResolution(300, 150);
        if (!bitmap->GetXResolution())
            continue; // a class that has none
        expect(*bitmap->Clone(), 300, 150);
        expect(CLtBitmap(*bitmap, false), 300, 150);
        // A resized clone still covers the same area, so its resolution follows the pixels: 300 *
        // 8 / 24 = 100 and 150 * 6 / 12 = 75.
        expect(*bitmap->CreateResizedClone(8, 6, ResampleOption::Smooth), 100, 75);
        // Resize in place keeps the resolution, unlike the resized clone, and the quarter turn
        // swaps its two values. So 300 by 150 becomes 150 by 300, and the second round brings it
        // back.
        ASSERT_TRUE(bitmap->Resize(12, 12, ResampleOption::Smooth) && bitmap->RotateLeft90());
        expect(*bitmap, 150, 300);
        ASSERT_TRUE(bitmap->Resize(12, 24, ResampleOption::Smooth) && bitmap->RotateRight90());
        expect(*bitmap, 300, 150);
        if (const auto* main = dynamic_cast<const CLtBitmap*>(bitmap.get())) {
            const HGLOBAL block = main->CreateAsDib();
            CLtBitmap     pasted;
            EXPECT_TRUE(pasted.CreateFromHglobal(block));
            // The block is freed before the pasted bitmap is read, so that bitmap must not lean on
            // its memory.
            GlobalFree(block);
            expect(pasted, 300, 150);
        }
    }
}

TEST(EveryLayout, BecomesAMainBitmapOfTheSameColours) {
    for (const auto& [name, bitmap] : MakeSamples(W, H)) {
        SCOPED_TRACE(name);
        CLtBitmap copy(*bitmap, true);
        // The conversion itself runs for inks too, but their colours are not compared.
        if (bitmap->IsCMYK())
            continue;
        ASSERT_TRUE(copy.SetColourDepth(24));
        const auto expected = ColoursOf(*bitmap), found = ColoursOf(copy);
        for (int i = 0; i < W * H; ++i)
            ASSERT_EQ(found[i] & 0xFFFFFF, expected[i] & 0xFFFFFF);
    }
}

TEST(EveryLayout, GivesAThumbnailOfTheBoxSize) {
    for (const auto& [name, bitmap] : MakeSamples(40, 20))
        if (auto* main = dynamic_cast<CLtBitmap*>(bitmap.get())) {
            SCOPED_TRACE(name);
            // A picture of 40 by 20 fits the box as 10 by 5, so the corner lies outside it and
            // must be opaque white. Fewer than 100 white pixels proves that the picture was drawn
            // as well.
            const auto thumbnail = main->GenerateThumbnail(CSize(10, 10), false);
            ASSERT_TRUE(thumbnail);
            EXPECT_EQ(thumbnail->Size(), CSize(10, 10));
            EXPECT_EQ(thumbnail->GetIteratorType(), Layout::Bgr32);
            const Words words = WordsOf(*thumbnail);
            EXPECT_EQ(words[0], 0xFFFFFFFF);
            EXPECT_TRUE(std::ranges::all_of(words, [](uint64_t word) { return word >> 24 == 255; }));
            EXPECT_LT(std::ranges::count(words, 0xFFFFFFFF), 100);
        }
}

TEST(EveryLayoutHostile, ImpossibleShapesLeaveAnEmptyBitmapThatBearsEveryCall) {
    // Zero and negative sides, depths that do not exist, and sizes whose byte count overflows:
    // 65536 * 65536 bytes is 2^32, which cut to 32 bits would be 0 and look harmless.
    const int shapes[][3] = {{0, 5, 8},
                             {-1, 5, 8},
                             {5, -1, 8},
                             {5, 5, 12},
                             {5, 5, -8},
                             {1 << 16, 1 << 16, 8},
                             {INT_MAX, INT_MAX, 64}};
    for (const auto& [width, height, depth] : shapes)
        for (const auto& [name, bitmap] : MakeSamples(2, 2)) {
            SCOPED_TRACE(name);
            EXPECT_FALSE(bitmap->Create(width, height, depth, Bgr, Top));
            EXPECT_EQ(bitmap->GetBits(), nullptr);
            EXPECT_EQ(bitmap->GetTotalBytes(), 0);

            int start, end;
            // The calls without an expectation only have to return, although there are no pixels
            // behind them.
            bitmap->Clear(0);
            bitmap->FlipH();
            bitmap->GetChecksum();
            bitmap->GetColAtPixel(0, 0);
            bitmap->GetAlphaAtPixel(0, 0);
            EXPECT_EQ(bitmap->Clone()->Width(), 0);
            EXPECT_EQ(bitmap->GetAlpha(), nullptr);
            EXPECT_EQ(bitmap->GetChannel(0), nullptr);
            EXPECT_EQ(bitmap->GetNextStartEndCol(0, 0, start, end, 0), -1);
            EXPECT_FALSE(bitmap->RotateLeft90());
            EXPECT_FALSE(bitmap->Resize(3, 3, ResampleOption::Smooth));
            EXPECT_FALSE(bitmap->CreateLuminanceBitmap(false));
        }
    // A constructor cannot return false, so the same failure comes out as an exception.
    EXPECT_THROW(CLtBitmap(1 << 16, 1 << 16, 32, Bgr), CMemoryException);
    EXPECT_THROW(CCMYKBitmap(1 << 16, 1 << 16, 40), CMemoryException);
}

TEST(EveryLayoutHostile, WildRectanglesTouchNothingOutside) {
    // The first rectangle is wider than an int can tell, the fourth ends where one more step
    // overflows, and the last has its right and bottom edges before its left and top ones.
    const CRect rects[] = {{INT_MIN, INT_MIN, INT_MAX, INT_MAX},
                           {-4, -4, W - 4, H - 4},
                           {5, 5, W + 5, H + 5},
                           {INT_MAX - W, 0, INT_MAX, H},
                           {9, 9, 1, 1}};
    for (const auto& [name, bitmap] : MakeSamples(W, H))
        for (const CRect& rect : rects) {
            const CPtr<CBitmap> other = bitmap->Clone();
            int                 start, end;
            other->SetClipRect(rect);
            other->ClearBitmapBits(nullptr, 0x123456, false);
            other->ClearBitmapBitsRGB(rect, 0x123456, true);
            other->CopyBitsFrom(bitmap.get(), rect);
            other->CopyBitsFrom(bitmap.get(), CRect(0, 0, W, H), rect);
            other->ScrollBitmapBits(rect.left, rect.top);
            other->GetNextStartEnd(rect.left, rect.top, start, end);
            // A height of -1 must be refused whatever the width, and the refusal must leave the
            // size alone.
            EXPECT_FALSE(other->Resize(rect.left, -1, ResampleOption::Smooth));
            EXPECT_EQ(other->Size(), CSize(W, H));
        }
}

} // namespace
} // namespace TovixGDI
