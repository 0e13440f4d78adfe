// Levels, caches, turns and new bytes

#include "platform/icm/Profile.h"
#include "src/bitmaps/MonoBitmap.h"
#include "tests/support/Profiles.h"
#include "tests/support/Studio.h"

#include <thread>

namespace test {
namespace {

using Levels = Studio;

// Serves as the document's colour manager where profiles are tested. It reports no CMYK document
// and hands out an empty transform whatever it is asked for, so the sRGB working profile is the
// only target it names.
struct IntoSrgb : IColourManager {
    bool                            IsCMYKDocument() const override { return false; }
    CPtr<const CGDIColourTransform> GetWorkingTransform(bool, const CString&) const override { return {}; }
    HPROFILE                        GetWorkingRGBProfile() const override { return TovixICM::Srgb(); }
};

TEST_F(Levels, ACoarserLevelComesFromTheHeldPicture) {
    // Neither side divides by 8: at level 3, 643 / 8 is 80.375 and 483 / 8 is 60.375. The expected
    // size is therefore taken from the picture that was decoded at that level, not worked out
    // here.
    PutPhoto("a.png", 643, 483);
    Run("convert a.png -blur 0x6 a.png; convert a.png -scale 80x60! small.png;"
        "convert a.png -colors 99 palette.png; convert a.png -depth 16 png48:deep.png;"
        "convert a.png -colorspace gray grey.png; convert a.png -colorspace cmyk inks.tif;"
        "convert a.png -alpha set -channel A -fx i/w alpha.png");
    for (const char* name : {"a.png", "palette.png", "deep.png", "grey.png", "inks.tif", "alpha.png"}) {
        SCOPED_TRACE(name);
        const Resource held = Import(name, false), decoded = Import(name, false);
        // With the third argument false, a picture that holds no pixels yet stays at index -1.
        // With true it goes to the level by way of its file. The held picture below is reduced
        // with false, as its pixels are already loaded.
        decoded->SetSubSamplingIndex(3, true, false, false);
        EXPECT_EQ(decoded->GetSubSamplingIndex(), -1);
        decoded->SetSubSamplingIndex(3, true, true, false);
        const auto full = held->GetBitmap(true);
        // From here on the pixels can't come from the linked file. Both pictures must have loaded
        // theirs before this step, so moving it up would break the comparison.
        Run(FormatA("rm %s", name));
        // Going by way of level 1 makes the second reduction start from a picture that is already
        // halved.
        held->SetSubSamplingIndex(1, true, false, false);
        held->SetSubSamplingIndex(3, true, false, false);

        const auto reduced = held->GetBitmap(true);
        // The bitmap handed out earlier keeps its size, so a reduction has to make a new bitmap
        // and not shrink the one that callers hold.
        EXPECT_EQ(full->Size(), CSize(643, 483));
        ASSERT_EQ(reduced->Size(), decoded->GetSize());
        EXPECT_TRUE(reduced->IsSubSampled());
        EXPECT_EQ(reduced->IsTransparent(), full->IsTransparent());
        EXPECT_LT(MeanSquaredError(*reduced, *decoded->GetBitmap(true)),
                  name[0] == 'p' ? 100 : 40); // that drops the odd rows
        if (name == std::string("a.png")) {
            EXPECT_LT(MeanSquaredError(*reduced, See("small.png", *reduced)), 3 * 2 * 2);
        }
    }
}

TEST_F(Levels, APhotographIsAsCrispFromTheHeldPictureAsFromItsFile) {
    PutPhoto("a.jpg", 640, 480);
    const Resource held = Import("a.jpg", false), decoded = Import("a.jpg", false);
    // Loading the full size first is what sets the two apart: this one is reduced from its pixels,
    // the other goes straight to level 3 from the file. 640x480 divides by 8 exactly, giving 80x60
    // with no remainder to blur the comparison.
    held->GetBitmap(true);
    for (const Resource& photo : {held, decoded})
        photo->SetSubSamplingIndex(3, true, true, false);
    EXPECT_LT(MeanSquaredError(*held->GetBitmap(true), *decoded->GetBitmap(true)), 3);
}

TEST_F(Levels, ReducedScansKeepTheirLinesAndShades) {
    // Thirty copies of a 40-row strip make 1200 rows, with a black line one pixel high in each
    // strip. At a quarter of the size, row 7 falls into reduced row 1 together with rows 4 to 6,
    // so the line should become a light grey. Taking every fourth row, 0, 4, 8 and so on, would
    // lose it altogether.
    Run("convert -size 1600x40 xc:white -fill black -draw 'line 0,7 1599,7' -duplicate 29 -append "
        "-monochrome -compress group4 form.tif; "
        "convert -size 1600x1200 gradient:white-black -monochrome -compress group4 tone.tif; "
        "convert -size 1600x1200 gradient:red-white -colors 64 tone.gif; "
        "for f in form.tif tone.tif tone.gif; do convert $f -scale 25% ${f%.*}-${f#*.}.png; done");
    SetLowLevel(2);
    for (const std::string name : {"form.tif", "tone.tif", "tone.gif"}) {
        SCOPED_TRACE(name);
        const Resource held = Import(name, false), decoded = Import(name, false);
        held->GetBitmap(true);
        // With the low level at 2, this disposal reduces 1600x1200 to 400x300 from the held
        // pixels. The other picture is asked for the same level directly, and both must match
        // ImageMagick's result.
        held->Dispose(false);
        decoded->SetSubSamplingIndex(2, true, true, false);
        // Builds the name the shell loop made, such as tone-gif.png. It relies on stems of four
        // letters, and the extension is kept so that tone.tif and tone.gif don't share one result.
        const std::string seen = name.substr(0, 4) + "-" + name.substr(5) + ".png";
        for (const Resource& reduced : {held, decoded}) {
            const auto bitmap = reduced->GetBitmap(true);
            ASSERT_EQ(bitmap->Size(), CSize(400, 300));
            EXPECT_LT(MeanSquaredError(*bitmap, See(seen, *bitmap)), 2);
        }
    }

    // At half its size it would take more than it does now.
    SetLowLevel(1);
    // In one bit a pixel the form takes 200 x 1200 = 240,000 bytes. At 800x600 even one byte a
    // pixel would need 480,000, so the disposal must leave it alone. At level 2 above, 400 x 300 =
    // 120,000 bytes was a gain.
    const Resource form = Import("form.tif", false);
    form->GetBitmap(true);
    form->Dispose(false);
    EXPECT_EQ(form->GetSize(), CSize(1600, 1200));
}

TEST_F(Levels, LocksAndTheLowLevelRuleTheMemoryManager) {
    PutPhoto("a.jpg", 400, 300);
    const Resource picture = Import("a.jpg", false);
    EXPECT_EQ(picture->GetNearestSubsampledIndex({51, 38}), 0);
    EXPECT_FALSE(picture->CanDispose(true));
    SetLowLevel(3);
    // Level 3 of 400x300 is only 50 wide, less than 51, so level 2 with 100x75 is the smallest
    // that still covers the request. The negative height counts by its magnitude, and a zero side
    // gives -1.
    EXPECT_EQ(picture->GetNearestSubsampledIndex({51, -38}), 2);
    EXPECT_EQ(picture->GetNearestSubsampledIndex({0, 100}), -1);

    picture->SetSubSamplingIndex(1, true, false, true);
    picture->Dispose(true);
    // The last argument of the earlier call locks level 1, so neither the disposal nor this call
    // for level 2 may move the picture from 200x150.
    picture->SetSubSamplingIndex(2, true, false, true);
    EXPECT_EQ(picture->GetSize(), CSize(200, 150));
    // One release more than there were calls asking for the lock. The surplus must not upset the
    // count, as the disposal below still has to reach level 3: 400 / 8 = 50 and 300 / 8 = 37,
    // rounded down.
    for (int i = 0; i < 3; ++i)
        picture->DecrementSubSampleLevelLock();
    picture->LockBitmap();
    EXPECT_FALSE(picture->CanDispose(true));
    picture->UnlockBitmap();
    picture->Dispose(false);
    EXPECT_EQ(picture->GetSize(), CSize(50, 37));

    // An index far out of range ends at level 5: 400 / 32 = 12 and 300 / 32 = 9. The level also
    // outlasts the unloading, so the next load is 12x9 again.
    picture->SetSubSamplingIndex(99, true, false, false);
    picture->Dispose(true);
    EXPECT_EQ(picture->GetSize(), CSize(12, 9));
    picture->Unload();
    EXPECT_EQ(picture->GetBitmap(true)->Size(), CSize(12, 9));

    const Setting  micro(BitmapResource::s_bSupportMicroCache, true);
    const Resource last = Import("a.jpg", false);
    last->GetBitmap(true);
    Run("rm a.jpg");
    last->Dispose(true);
    EXPECT_EQ(last->GetSize(), CSize(400, 300)); // nothing else has it any more
}

TEST_F(Levels, CachesStandInForTheFile) {
    const Setting micro(BitmapResource::s_bSupportMicroCache, true),
        sub(BitmapResource::s_bSupportSubsampledCache, true),
        kept(BitmapResource::s_bPersistSubsampledCache, true);
    // This long shape tells the two caches apart. The small one is 64 wide and 130 * 64 / 2100 = 3
    // high, while level 5 is 2100 / 32 = 65 by 130 / 32 = 4.
    PutPhoto("a.png", 2100, 130);
    Run("convert a.png -orient top-left a.tga");
    const Resource picture = Import("a.tga", false);
    picture->GetBitmap(true);
    const Resource opened = Reopened(picture);
    // The reopened picture now has only what was saved with it. A request for the full bitmap must
    // fail, while the caches still answer.
    Run("rm a.tga");

    EXPECT_EQ(opened->GetBitmap(false)->Size(), CSize(64, 3));
    EXPECT_FALSE(opened->GetBitmap(true));
    opened->SetSubSamplingIndex(5, true, true, false);
    EXPECT_EQ(opened->GetSize(), CSize(65, 4));

    PutPhoto("b.png");
    const Resource other = Import("b.png", false);
    other->GetBitmap(true);
    other->Unload(true, true);
    // The reported size stays that of the whole picture although a 64x48 copy is handed out.
    EXPECT_EQ(other->GetBitmap(false)->Size(), CSize(64, 48));
    EXPECT_EQ(other->GetSize(), CSize(320, 240));
}

TEST_F(Levels, TurnsAgreeWithImageMagickAlsoInNewBytes) {
    PutPhoto("a.png", 60, 40);
    Run("convert a.png -orient top-left a.tga; for t in 1 2 3 4; do convert a.png -rotate $((t * 90)) "
        "$t.png; done");
    const Resource right = Import("a.png", false), left = Import("a.tga", true);
    // Each turn is also compared after saving and opening, without any tolerance. The fourth makes
    // 360 degrees, so it must give the picture it began with.
    for (int turns = 1; turns <= 4; ++turns) {
        right->ExifRotateRight();
        EXPECT_EQ(right->GetOriginalSize(), turns % 2 ? CSize(40, 60) : CSize(60, 40));
        EXPECT_EQ(Distance(Reopened(right)->GetBitmap(true), filters.Load(Name(FormatA("%d.png", turns)))),
                  0);
    }

    left->ExifRotateLeft();
    // The picture is reduced before its bytes are rewritten. The results below must still equal
    // the full-size 3.png, so the new bytes can't be made from the reduced pixels. One turn to the
    // left is 270 degrees to the right, hence 3.png.
    left->SetSubSamplingIndex(2, true, true, false);
    EXPECT_FALSE(left->EnsureSafeFormat(FormatId::Psd));
    EXPECT_EQ(BytesOf(*left), Get("a.tga"));
    EXPECT_TRUE(left->ConvertResourceTo(Name("out.png"), FormatId::Png, 1));
    EXPECT_TRUE(left->EnsureSafeFormat(FormatId::Png));
    // Once the bytes are PNG this has nothing to do and returns false, while ConvertFormat below
    // does go on to BMP.
    EXPECT_FALSE(left->EnsureSafeFormat(FormatId::Bmp));
    EXPECT_EQ(CString(left->GetFileName()), u"a.png");
    for (const auto& turned : {left->GetBitmap(true), filters.Load(Name("out.png"))})
        EXPECT_EQ(Distance(turned, filters.Load(Name("3.png"))), 0);

    left->ExifRotateLeft();
    EXPECT_TRUE(left->ConvertFormat(FormatId::Bmp));
    EXPECT_EQ(CString(left->GetFileName()), u"a.bmp");
    EXPECT_EQ(Distance(Reopened(left)->GetBitmap(true), filters.Load(Name("2.png"))), 0);
}

TEST_F(Levels, MirroredPhotographsTurnAsOthers) {
    PutPhoto("a.png", 60, 40);
    // These are the four mirrored orientations. In a mirrored picture, a turn to the right of the
    // stored pixels shows as one to the left, so the turn has to be combined with the mirroring,
    // as -auto-orient before -rotate does.
    for (const std::string orientation : {"top-right", "bottom-left", "left-top", "right-bottom"}) {
        SCOPED_TRACE(orientation);
        Run("convert a.png -orient " + orientation +
            " a.tif; convert a.tif -auto-orient -rotate 90 right.png; "
            "convert a.tif -auto-orient -rotate 270 left.png");
        const Resource right = Import("a.tif", false), left = Import("a.tif", true);
        right->ExifRotateRight();
        left->ExifRotateLeft();
        EXPECT_EQ(Distance(Reopened(right)->GetBitmap(true), filters.Load(Name("right.png"))), 0);
        EXPECT_EQ(Distance(Reopened(left)->GetBitmap(true), filters.Load(Name("left.png"))), 0);
    }
}

TEST_F(Levels, ColoursAreConvertedOnceWhateverIsDoneToTheBytes) {
    PutPhoto("a.png", 60, 40);
    Run("convert a.png -orient top-left a.tga; convert a.png -profile " + wideProfile + " tagged.png");
    IntoSrgb colours;
    document.colours = &colours;
    FilterManagerImportOptions options;
    options.profile = Kernel::RefRawData::Load(FromUtf8(wideProfile));
    CLtBitmap opaque(60, 40, 8, Kernel::ColourOrder::Grey);
    std::fill_n(opaque.GetBits(), opaque.GetTotalBytes(), 255);

    // Both have the same pixels and the same profile, one from the import options and one from
    // within the file, so both must look like `shown`.
    const Resource assumed = Import("a.tga", true, options), tagged = Import("tagged.png", true);
    const auto     shown = assumed->GetBitmap(true);
    EXPECT_GT(Distance(shown, Photo(60, 40)), 20);
    for (const Resource& picture : {assumed, tagged}) {
        const auto copy = boost::static_pointer_cast<BitmapResource>(picture->Clone());
        // An opaque alpha forces new bytes without changing the look. If converted pixels were
        // written together with the old profile, the next load would convert them again and the
        // distance would no longer be 0.
        copy->SetAlpha(&opaque);
        EXPECT_NE(BytesOf(*copy), BytesOf(*picture));
        EXPECT_EQ(Distance(copy->GetBitmap(true), shown), 0);
        EXPECT_EQ(Distance(Reopened(copy)->GetBitmap(true), shown), 0);
    }
    EXPECT_TRUE(assumed->EnsureSafeFormat(FormatId::Png) && tagged->ConvertFormat(FormatId::Tiff));
    EXPECT_EQ(Distance(Reopened(assumed)->GetBitmap(true), shown), 0);
    EXPECT_EQ(Distance(Reopened(tagged)->GetBitmap(true), shown), 0);
}

TEST_F(Levels, AlphaReachesLinkedAndEmbeddedPicturesButNoBitmapThatWasHandedOut) {
    PutPhoto("a.jpg", 60, 40);
    ASSERT_TRUE(filters.Save(MakePtr<CMonoBitmap>(Photo(60, 40).get()).get(), Name("grey.png")));
    CLtBitmap alpha(60, 40, 8, Kernel::ColourOrder::Grey), wrong(30, 20, 8, Kernel::ColourOrder::Grey);
    std::fill_n(alpha.GetBits(), alpha.GetTotalBytes(), 90);
    for (const auto& [name, embed] : {std::pair("a.jpg", false), {"a.jpg", true}, {"grey.png", true}}) {
        const Resource picture = Import(name, embed);
        const auto     before  = picture->GetBitmap(true);
        // An alpha of another size is ignored, and the very same bitmap is still handed out.
        picture->SetAlpha(&wrong);
        EXPECT_EQ(picture->GetBitmap(true), before);
        picture->SetAlpha(&alpha);
        EXPECT_FALSE(before->IsTransparent());
        // Only an embedded picture has bytes of its own to carry the alpha through saving, so the
        // linked one is asked directly.
        EXPECT_EQ((embed ? Reopened(picture) : picture)->GetBitmap(true)->GetAlphaAtPixel(5, 5), 90);
    }
}

TEST_F(Levels, HdPhotoIsMadeToFit) {
    PutPhoto("a.png");
    const auto picture =
        boost::static_pointer_cast<BitmapResource>(filters.Import(&document, Get("a.png"), u"png"));
    picture->EnsureFitsInto(100);
    EXPECT_FALSE(picture->EnsureSubSampleFormat(false));
    EXPECT_EQ(BytesOf(*picture), Get("a.png"));

    SetLowLevel(2);
    EXPECT_TRUE(picture->EnsureSubSampleFormat(true));
    EXPECT_EQ(CString(picture->GetFileName()), u"AutoConvertedWDP.wdp");
    EXPECT_EQ(picture->GetSize(), CSize(80, 60));
    // The bound is taken from the converted size and so doesn't depend on how well the encoder
    // does. The PNG above was left as it was even for a limit of 100 bytes.
    const size_t half = picture->GetDataSize() / 2;
    picture->EnsureFitsInto(half);
    EXPECT_LE(picture->GetDataSize(), half);
    picture->SetSubSamplingIndex(0, true, false, false);
    EXPECT_LT(MeanSquaredError(*picture->GetBitmap(true), *Photo(320, 240)), 100);
}

TEST(ResolutionManager, TellsItsListenerOfEachAndThenOfAll) {
    struct Listener : BitmapResourceResolutionListener {
        explicit Listener(std::string& text) : heard(text) {}
        void OnFullLoadComplete(BitmapResource*) override { heard += "one "; }
        void OnAllFullLoadsComplete() override { heard += "all"; }

        std::string& heard;
    };
    // The text is declared before the manager, which owns the listener, so it outlives the
    // listener's reference to it.
    std::string                     heard;
    BitmapResource                  picture;
    BitmapResourceResolutionManager manager;
    manager.SetResolutionListener(std::make_unique<Listener>(heard));
    manager.Attach(&picture);
    manager.Attach(&picture);
    // Two detachments answer the two attachments of the same picture. The third finds nothing
    // attached and must not be reported.
    for (int i = 0; i < 3; ++i)
        manager.Detach(&picture);
    EXPECT_EQ(heard, "one one all");
}

TEST_F(Levels, FourThreadsDrawThirtyPicturesUnderABudgetForThree) {
    const Setting unloads(BitmapResource::s_bSupportMicroCache, true);
    const Setting noThumbnails(BitmapResource::s_nMicrosampleMinimumSize, 999);
    SetLowLevel(1);
    Run("mkdir old");
    std::vector<Resource> pictures;
    for (int i = 0; i < 30; ++i) {
        const std::string name   = FormatA("old/%d.%s", i, i % 2 ? "bmp" : "png");
        const auto        bitmap = MakePtr<CLtBitmap>(CSize(200, 150), 24);
        // Red stays within 0 to 232 and blue within 23 to 255, so each picture has a colour of its
        // own. As it is uniform, the colour is the same at whatever level the picture happens to
        // be drawn.
        bitmap->Clear(RGB(8 * i, 40, 255 - 8 * i));
        filters.Save(bitmap.get(), Name(name));
        pictures.push_back(Import(name, i % 3));
    }
    Run("mv old/* ."); // so that drawing has to find the linked ones

    MemoryManager& memory = MemoryManager::GetInstance();
    const size_t   before = memory.GetBudget(), budget = 3 * 200 * 150 * 3;
    memory.SetBudget(budget);
    std::atomic<int> wrong = 0;
    {
        // Declared before the painters, so it is destroyed after them: they finish their rounds
        // first, then its destructor asks it to stop and joins it.
        const std::jthread        leveller([&](std::stop_token stop) {
            for (std::minstd_rand random; !stop.stop_requested(); std::this_thread::yield())
                pictures[random() % 30]->SetSubSamplingIndex(random() % 4, true, random() % 2, false);
        });
        std::vector<std::jthread> painters;
        for (int seed = 1; seed <= 4; ++seed)
            painters.emplace_back([&, seed] {
                std::minstd_rand random(seed);
                for (int round = 0; round < 150; ++round) {
                    const int i = random() % 30;
                    // Index 8 * 16 + 8 is the pixel at (8, 8) of the 16x16 drawing. The threads
                    // only add to an atomic count, which is judged once they have ended.
                    wrong += ColoursOf(*Draw(*pictures[i], {16, 16}))[8 * 16 + 8] !=
                             TovixPixels::Pack<TovixPixels::Colour32>(8 * i, 40, 255 - 8 * i, 255);
                }
            });
    }
    // One more load with the budget still set and the threads gone, so the sum below is taken at
    // rest.
    pictures[0]->Unload();
    pictures[0]->GetBitmap(true);
    memory.SetBudget(before);

    EXPECT_EQ(wrong, 0);
    size_t held = 0;
    for (int i = 0; i < 30; ++i) {
        held += pictures[i]->Measure();
        EXPECT_EQ(BytesOf(*pictures[i]), Get(ToUtf8(pictures[i]->GetFileName().GetTitle())));
    }
    EXPECT_LE(held, budget);
}

} // namespace
} // namespace test
