/*
 * Feeds the filters damaged files and has several threads share one manager. The first test makes
 * a small picture in ten formats, loads a run of damaged versions and watches the host's log while
 * doing so. The thread tests count a listener's calls and look at the quiet mode from two threads.
 * The pixel limit and the log hook outlive a test body, so the test that changes them puts them
 * back.
 */
#include "platform/objects/ClassProperty.h"
#include "tests/filters/Tools.h"
#include "tests/support/Damage.h"

#include <thread>

namespace TovixGDI {
namespace {

using HostileLoads  = WithFilters;
using FilterThreads = WithFilters;

// What a filter makes of a cut file is the whole picture, or the log says that it is not.
TEST_F(HostileLoads, TryEveryFilter) {
    // With at most 65536 pixels, a damaged header that claims a vast picture costs little time and
    // memory.
    const int64_t limit = TovixIMG::Codec::GetPixelLimit();
    TovixIMG::Codec::SetPixelLimit(1 << 16);
    bool told  = false;
    Host().log = [&](std::string_view) { told = true; };
    for (const std::string making :
         {"PNG:", "-orient RightTop TIFF:", "JPEG:", "GIF:", "BMP:", "JP2:",
          "-colorspace CMYK -compress RLE PSD:", "-compress RLE TGA:", "SUN:", "PCX:"}) {
        SCOPED_TRACE(making);
        shop.Run("convert rose: -resize 18x12! -strip " + making + "file");
        const auto good  = shop.Get("file");
        const auto whole = filters.Load(good, GUID(), false, 0);
        int        turn  = 0;
        ForEachDamaged(good, 300, [&](const std::vector<BYTE>& bad) {
            tagImportInfo wanted;
            // The turn is counted for damaged files of full length alone. Odd turns ask for a
            // preview: turn 1 with subsampling index 1, turn 3 with 0, turn 5 with 2.
            if (bad.size() == good.size() && ++turn % 2) {
                wanted.SetPreview();
                wanted.SetSubsamplingIndex(turn % 3);
            }
            told = false;
            // A file with changed bytes may rightly decode to other pixels, so just the shortened
            // ones are compared. A null result is fine too.
            if (const auto loaded = filters.Load(bad, &wanted); loaded && !told && bad.size() < good.size()) {
                EXPECT_EQ(Difference(PictureOf(*loaded), PictureOf(*whole)), 0) << bad.size();
            }
        });
    }
    // The hook refers to a local variable and must go before that does.
    Host().log = nullptr;
    TovixIMG::Codec::SetPixelLimit(limit);
}

TEST_F(FilterThreads, ShareOneManager) {
    std::atomic<int> told = 0;
    filters.AddListener([&](CBitmap&) { ++told; });
    constexpr GUID formats[] = {FormatId::Png, FormatId::Tiff, FormatId::Bmp, FormatId::Jpeg2000};
    {
        // The threads are joined where this block ends, so the count below is read after the last
        // load.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, i] {
                for (int turn = 0; turn < 12; ++turn) {
                    // Threads with neighbouring numbers take different formats in the same turn,
                    // and 12 turns bring each thread to each format three times.
                    const GUID format = formats[(i + turn) % 4];
                    const auto loaded = filters.Load(BytesOf(Saved(*photo, format)), nullptr);
                    EXPECT_EQ(Difference(PictureOf(*loaded), PictureOf(*photo)), 0);
                    Saved(*Fading(), turn % 2 ? FormatId::Gif : FormatId::Jpeg);

                    const auto session = TCClassPropertySession::Create();
                    filters.GetProperties(session->CreateProperty("filters"));
                    filters.SetProperties(session->GetFork("filters", false));
                }
            });
    }
    EXPECT_EQ(told, 8 * 12);
}

TEST_F(FilterThreads, ALoadIsQuietOnItsOwnThreadOnly) {
    struct Listening : FilterBMP {
        CPtr<CBitmap> Load(const CString&, tagImportInfo*, DefaultImportInfo*) override {
            here = FilterManager::IsQuietMode();
            // The unnamed thread is joined at the end of this statement, so its answer is there
            // before the exception leaves.
            std::jthread([&] { elsewhere = FilterManager::IsQuietMode(); });
            throw std::bad_alloc();
        }
        // Both start as the opposite of what is expected, so a Load that is not called fails the
        // test.
        bool here = false, elsewhere = true;
    };
    filters.RemoveImportFilter(FormatId::Bmp);
    filters.AddImportFilter(std::make_unique<Listening>());
    shop.Put("file", std::vector<BYTE>(9));
    EXPECT_FALSE(filters.Load(shop.Name("file"), FormatId::Bmp, true));

    const auto& filter = static_cast<Listening&>(*filters.ImportFilterFromGuid(FormatId::Bmp));
    EXPECT_TRUE(filter.here);
    EXPECT_FALSE(filter.elsewhere || FilterManager::IsQuietMode());
}

} // namespace
} // namespace TovixGDI
