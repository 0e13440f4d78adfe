/*
 * Checks that bitmaps whose pixels can be moved out to files come back unchanged, on one thread
 * and on several. The tests fill a bitmap with noise, have Dispose, a small budget or
 * EmergencyManageMemory push the pixels out, and then read the bitmap again, which loads them. The
 * memory manager is shared by the whole process, so the fixture points it at a temporary folder
 * and puts the old path and budget back afterwards.
 */
#include "tests/bitmaps/Samples.h"
#include "tests/support/Files.h"

#include <filesystem>
#include <thread>

namespace TovixGDI {
namespace {

namespace fs = std::filesystem;

class Disposable : public testing::Test {
protected:
    Disposable() { manager.SetDisposalPath(folder.Name()); }

    ~Disposable() override {
        manager.SetDisposalPath(oldPath);
        manager.SetBudget(oldBudget);
    }

    static CPtr<CLtBitmapDisposable> Make(int side, unsigned seed = 1) {
        const auto bitmap = MakePtr<CLtBitmapDisposable>();
        EXPECT_TRUE(bitmap->CreateNoFill(side, side, 24, Bgr, Top));
        FillWithNoise(*bitmap, seed);
        return bitmap;
    }

    std::vector<fs::path> Files() const { return {fs::directory_iterator(folder.Path()), {}}; }

    test::TempFolder folder;
    MemoryManager&   manager   = MemoryManager::GetInstance();
    // These initialisers run before the constructor's body changes the path, so they catch the old
    // settings. The destructor restores them while the folder still exists.
    const CString    oldPath   = manager.GetDisposalPath();
    const size_t     oldBudget = manager.GetBudget();
};

using DisposableThreads = Disposable;
using DisposableHostile = Disposable;

TEST_F(Disposable, GoesToAPrivateFileAndComesBack) {
    auto        bitmap = Make(10);
    const Words before = WordsOf(*bitmap);
    bitmap->Dispose(false);
    EXPECT_EQ(bitmap->Measure(), 0u);
    // A row of 10 pixels takes 30 bytes and is padded to 32, so ten rows make 320. The total stays
    // known while the pixels are out.
    EXPECT_EQ(bitmap->GetTotalBytes(), 320);
    ASSERT_EQ(Files().size(), 1u);
    EXPECT_EQ(fs::file_size(Files()[0]), 320u);
    EXPECT_EQ(fs::status(Files()[0]).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    EXPECT_EQ(WordsOf(*bitmap), before);
    EXPECT_EQ(bitmap->Measure(), 320u);
    EXPECT_TRUE(Files().empty());

    bitmap->Dispose(false);
    ASSERT_TRUE(bitmap->Create(2, 2, 8, Grey, Top));
    EXPECT_THAT(WordsOf(*bitmap), testing::Each(255));
    bitmap->Dispose(false);
    bitmap = nullptr;
    EXPECT_TRUE(Files().empty());
}

TEST_F(Disposable, StaysWhileItIsLookedAtOrHasNowhereToGo) {
    const auto bitmap = Make(10);
    {
        // The view points into the pixels, so they must stay in memory until it goes out of scope.
        const TovixPixels::View view = *bitmap;
        EXPECT_FALSE(bitmap->CanDispose(true));
        bitmap->Dispose(true);
    }
    EXPECT_TRUE(bitmap->CanDispose(false));
    const DWORD before = bitmap->GetChecksum();
    for (const CString& nowhere : {CString(), folder.Name("missing")}) {
        manager.SetDisposalPath(nowhere);
        bitmap->Dispose(true);
    }
    EXPECT_FALSE(bitmap->IsFlushed());
    EXPECT_EQ(bitmap->GetChecksum(), before);
}

TEST_F(DisposableHostile, ALostFileIsReportedAndTriedAgain) {
    const auto  bitmap = Make(10);
    const Words before = WordsOf(*bitmap);
    bitmap->Dispose(false);
    const fs::path path = Files().at(0), aside = folder.Path("aside");
    fs::rename(path, aside);
    EXPECT_THROW(bitmap->GetView(), CFileException);
    // A link to the right content is refused, and so is a file one byte short of 320. Each failure
    // must leave the bitmap able to try again, so that the real file still restores it.
    fs::create_symlink(aside, path);
    EXPECT_THROW(bitmap->GetView(), CFileException);
    fs::remove(path);
    test::WriteFile(path, std::vector<BYTE>(319));
    EXPECT_THROW(bitmap->GetView(), CFileException);
    fs::rename(aside, path);
    EXPECT_EQ(WordsOf(*bitmap), before);
}

TEST_F(Disposable, AFullBudgetSendsTheOthersOut) {
    // Room for two bitmaps of 30,000 bytes, so three of the five must go out.
    manager.SetBudget(2 * 100 * 300);
    std::vector<CPtr<CLtBitmapDisposable>> bitmaps;
    for (unsigned seed = 0; seed < 5; ++seed)
        bitmaps.push_back(Make(100, seed));
    EXPECT_EQ(Files().size(), 3u);
}

TEST_F(DisposableThreads, NoByteIsLostToEvictionsFromOtherThreads) {
    constexpr int Side = 40, Rounds = 150;
    // Just one bitmap of 4,800 bytes fits, which keeps the two workers in each other's way.
    manager.SetBudget(Side * Side * 3);
    std::atomic<int> evictions = 0;
    std::jthread     evictor([&](std::stop_token stop) {
        while (!stop.stop_requested())
            evictions += manager.EmergencyManageMemory(1);
    });

    const auto work = [&](unsigned seed) {
        const auto      bitmap = Make(Side, seed);
        const CLtBitmap start(*bitmap);
        const auto      twin = start.Clone();
        for (int round = 0; round < Rounds || evictions < 20; ++round) {
            for (CLtBitmap* each : {static_cast<CLtBitmap*>(bitmap.get()), twin.get()}) {
                const CRect spot(CPoint(round % Side, round * 7 % Side), CSize(2, 2));
                each->Clear(round * 0x010305, &spot);
                each->RotateRight90();
            }
            ASSERT_TRUE(*bitmap == *twin) << round;
        }
    };
    // The workers are declared last and so joined first. The evictor has to outlive them, because
    // they go on until 20 evictions have happened.
    std::jthread first(work, 1), second(work, 2);
}

} // namespace
} // namespace TovixGDI
