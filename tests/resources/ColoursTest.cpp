// A picture looks the same in whatever way it gets another format, another model or another place.

#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/ColourChain.h"
#include "src/filters/TMetaFileFilter.h"
#include "src/metafile/MetafileFiles.h"
#include "src/metafile/TovixMetaFileRC.h"
#include "src/oldfilters/FileFilter.h"
#include "src/oldfilters/LtBitmapFile.h"
#include "src/resources/TMetaFileResource.h"
#include "tests/support/Profiles.h"
#include "tests/support/Studio.h"
#include "tests/support/WideDocument.h"

namespace test {
namespace {

// Brings pictures that took different routes to one measure: Seen renders a bitmap as 24-bit
// screen pixels, and Error tells how far two such renderings lie apart. The fixture is also the
// colour manager of its document, so the working profiles that Seen asks for are those of the
// document the pictures belong to. The tests make their input with command-line tools or from
// plain pixels, send it through conversions, files, archives, previews and drawings, and compare
// the outcome with a simpler view of the same input.
struct Colours : Studio, WideDocument {
    Colours() { document.colours = this; }

    // Tells whose profile gives the pixel values their meaning: the document's working profile, or
    // the one that the bitmap itself carries.
    enum Place { OnPage, InFile };

    // On a screen, where its colours are the document's, or what it knows of them
    CPtr<CLtBitmap> Seen(const CPtr<const CBitmap>& bitmap, Place place) const {
        // For a file this may be null, when the bitmap has no profile. On a page the working
        // profile depends on whether the bitmap holds inks.
        const HPROFILE profile = place == InFile    ? bitmap->GetProfile()
                                 : bitmap->IsCMYK() ? GetWorkingCMYKProfile()
                                                    : GetWorkingRGBProfile();
        const auto     screen  = MakePtr<CLtBitmap>(bitmap->Size(), 24);
        if (bitmap->IsCMYK()) {
            // Inks can't be copied as RGB pixels, so the chain reads the source and writes the
            // screen bitmap in one go. It also runs when the profile is null.
            ColourChain(profile, COLOR_CMYK, nullptr, COLOR_RGB).Convert(*screen, bitmap->GetSourceView());
            return screen;
        }
        // The copy comes first because it brings the source to 24 bits, after which the transform
        // can work in place, from screen to screen.
        Kernel::CopyPixels(*screen, bitmap->GetSourceView());
        // Without a profile the values stay as they are and count as sRGB.
        if (profile)
            CColourSpaceTransform::TransformPixels(TovixICM::Make(profile, TovixICM::Srgb(), nullptr,
                                                                  LCS_GM_IMAGES,
                                                                  NORMAL_MODE | USE_RELATIVE_COLORIMETRIC),
                                                   *screen, *screen);
        return screen;
    }

    // A root mean square per channel: the squared error is divided by the three channels before
    // the root, so 48 gives 4 and 300 gives 10. Differing sizes are reported, but the comparison
    // still goes on.
    static double Error(const CPtr<CLtBitmap>& a, const CPtr<CLtBitmap>& b) {
        EXPECT_EQ(a->Size(), b->Size());
        return std::sqrt(MeanSquaredError(*a, *b) / 3);
    }
};

using Picture = CPtr<const CBitmap>;
using Way     = std::function<Picture(const Resource&)>;

// On its page afterwards
template <class Change>
Way Changed(Change change) {
    // The change is captured by value, since the Way is kept in a table and called later. It
    // alters the resource in place, and the bitmap is fetched from that same resource.
    return [=](const Resource& picture) -> Picture {
        EXPECT_TRUE(change(*picture));
        return picture->GetBitmap(true);
    };
}

// Three inputs go through each way, with their profile respected and ignored. The yardstick is the
// same file imported and decoded without a change.
TEST_F(Colours, StayThroughEveryChangeOfAPicture) {
    PutPhoto("photo.png", 96, 64);
    const std::string screen = "convert photo.png -profile " + screenProfile;
    // In convert the first -profile says what the pixels are and the second converts them and
    // embeds its profile. This makes inks.psd CMYK and wide.psd a wide RGB, while plain.psd gets
    // no profile here.
    Run(screen + " -profile " + otherPress + " inks.psd;" + screen + " -profile " + profileFolder +
        "colord/AdobeRGB1998.icc wide.psd; convert photo.png plain.psd");

    // Results of these ways are judged by the document's working profile, whatever profile the
    // bitmap may carry.
    const std::pair<const char*, Way> onPage[] = {
        {"safe PNG", Changed([](auto& picture) { return picture.EnsureSafeFormat(FormatId::Png); })},
        {"safe BMP", Changed([](auto& picture) { return picture.EnsureSafeFormat(FormatId::Bmp); })},
        {"safe TIFF", Changed([](auto& picture) { return picture.EnsureSafeFormat(FormatId::Tiff); })},
        {"safe JPEG", Changed([](auto& picture) { return picture.EnsureSafeFormat(FormatId::Jpeg); })},
        {"HD Photo", Changed([](auto& picture) { return picture.EnsureSubSampleFormat(true); })},
        {"as PNG", Changed([](auto& picture) { return picture.ConvertFormat(FormatId::Png); })},
        {"as BMP", Changed([](auto& picture) { return picture.ConvertFormat(FormatId::Bmp); })},
        {"as TIFF", Changed([](auto& picture) { return picture.ConvertFormat(FormatId::Tiff); })},
        {"new alpha", Changed([](auto& picture) {
             // The mask has the size of the photo and is opaque throughout, so it must leave the
             // look alone while the picture still has to be stored with an alpha channel.
             const auto opaque = MakePtr<CMemoryBitmap>(96, 64, 8, Kernel::ColourOrder::Grey);
             opaque->ClearBitmapBits(nullptr, 255, false);
             picture.SetAlpha(opaque.get());
             // After this, GetBitmap in Changed has to load the picture again, so the comparison
             // sees what was stored and not the bitmap that was in memory.
             picture.Unload();
             return true;
         })},
        {"given back", Changed([](auto& picture) {
             picture.Attach(picture.GetBitmap(true).get(), true);
             picture.Unload();
             return true;
         })},
        {"pasted",
         [&](const Resource& picture) {
             // A new resource that knows the picture only by its bitmap, without the original file
             // or its settings.
             const auto pasted = MakePtr<BitmapResource>(&document);
             pasted->Attach(picture->GetBitmap(true).get(), false);
             pasted->Unload();
             return pasted->GetBitmap(true);
         }},
        {"copy", [](const Resource& picture) { return MakePtr<BitmapResource>(*picture)->GetBitmap(true); }},
        {"tree", [&](const Resource& picture) { return Reopened(picture)->GetBitmap(true); }},
        {"archive",
         [&](const Resource& picture) {
             const auto read =
                 Unarchive<BitmapResource>(Archived([&](CArchive& out) { out.WriteObject(picture.get()); }));
             // The object read from the archive gets its document before it is decoded, so that
             // the document's colours can play their part.
             read->AttachToManager(&document);
             return read->GetBitmap(true);
         }},
        {"preview",
         [](const Resource& picture) {
             // The size asked for is that of the photo, so no scaling adds to the error.
             return picture->GetPreview({96, 64}, false);
         }},
        {"display", [](const Resource& picture) {
             picture->SetDisplayBitmap(0, 0);
             return picture->GetDisplayBitmap();
         }}};

    // The inner lambda copies name and format, because the name is a temporary string that is gone
    // by the time the Way is called.
    const auto saved = [&](const std::string& name, const GUID& format) {
        return [=, this](const Resource& picture) {
            EXPECT_TRUE(picture->ConvertResourceTo(Name(name), format, 1));
            return filters.Load(Name(name));
        };
    };
    const auto copied = [&](const GUID& format) {
        // First the stored data gets the format, then it is written out. The file name has no
        // extension, so loading must tell the format from the contents.
        return [=, this](const Resource& picture) {
            EXPECT_TRUE(picture->EnsureSafeFormat(format) && picture->CopyResourceTo(Name("copy")));
            return filters.Load(Name("copy"));
        };
    };
    // These results come back from disk and are judged by the profile found in the file.
    const std::pair<const char*, Way> inFiles[] = {
        {"PNG", saved("a.png", FormatId::Png)},   {"TIFF", saved("a.tif", FormatId::Tiff)},
        {"JPEG", saved("a.jpg", FormatId::Jpeg)}, {"BMP", saved("a.bmp", FormatId::Bmp)},
        {"GIF", saved("a.gif", FormatId::Gif)},   {"copied PNG", copied(FormatId::Png)},
        {"copied TIFF", copied(FormatId::Tiff)},  {"copied BMP", copied(FormatId::Bmp)}};

    for (const std::string name : {"inks.psd", "wide.psd", "plain.psd"})
        for (const bool ignoring : {false, true}) {
            // The ways alter their picture, so each gets a fresh import. Unload follows the
            // setting so that the next decoding takes it into account.
            const auto get = [&] {
                const Resource picture = Import(name, true);
                picture->SetIgnoreICCProfile(ignoring);
                picture->Unload();
                return picture;
            };
            const auto   wanted = Seen(get()->GetBitmap(true), OnPage);
            // By Error's measure 10 allows a mean squared error of 300, and 4 allows one of 48.
            const double limit = name == "inks.psd" ? 10 : 4; // not all ways lead through the document's inks
            for (const auto& [way, change] : onPage)
                EXPECT_LT(Error(Seen(change(get()), OnPage), wanted), limit)
                    << name << ignoring << ": " << way;
            // With the profile ignored, the yardstick takes the pixel values as the document's
            // own, while a copied file still shows them through its embedded profile. So five of
            // the eight ways remain in that case.
            for (const auto& [way, change] : inFiles)
                if (!ignoring ||
                    !std::string_view(way).starts_with("copied")) { // those keep their own profile
                    EXPECT_LT(Error(Seen(change(get()), InFile), wanted), limit)
                        << name << ignoring << ": " << way;
                }
        }
}

// They print in black ink alone, and colours in four.
TEST_F(Colours, OfAGreyPictureStayGreysWhenItGetsTransparency) {
    // The gradient runs from top to bottom, so row 15 of 30, which is probed below, lies about
    // halfway between the two greys. The BMP is forced to a palette, to have an indexed picture
    // among the others.
    Run("convert -size 40x30 gradient:gray20-gray80 -colorspace Gray a.png;"
        "convert a.png a.jpg; convert a.png a.jp2; convert a.png a.gif; convert a.png -type Palette a.bmp");
    // An even alpha of 100 out of 255 is easy to recognise at whatever pixel is probed.
    const auto mask = MakePtr<CMemoryBitmap>(40, 30, 8, Kernel::ColourOrder::Grey);
    mask->ClearBitmapBits(nullptr, 100, false);
    for (const std::string name : {"a.png", "a.jpg", "a.jp2", "a.gif", "a.bmp"})
        for (const bool inDocument : {false, true}) {
            SCOPED_TRACE(name);
            const Resource picture = Import(name, true);
            // Each format is tried with a document and without one, since there are no working
            // profiles to ask for in the second case.
            if (!inDocument)
                picture->AttachToManager(nullptr);
            // The low byte is one channel, which is enough because the channels of a grey are
            // equal. It is read before the mask is set, as the value to be kept.
            const int  level     = BYTE(picture->GetBitmap(true)->GetColAtPixel(20, 15));
            const auto checkGrey = [&](const Resource& shown) {
                const auto bitmap = shown->GetBitmap(true);
                EXPECT_TRUE(bitmap->IsMono());
                EXPECT_EQ(bitmap->GetAlphaAtPixel(20, 15), 100);
                EXPECT_NEAR(BYTE(bitmap->GetColAtPixel(20, 15)), level, 1);
            };
            // The checks follow the picture through its states: in memory, loaded again from its
            // stored form, given back as a separate bitmap, and finally reopened. A grey turned
            // into RGB in one of them fails IsMono even if it looks the same.
            picture->SetAlpha(mask.get());
            checkGrey(picture);
            picture->Unload();
            checkGrey(picture);
            picture->Attach(picture->GetBitmap(true)->Clone().get(), true); // edited
            picture->Unload();
            checkGrey(picture);
            checkGrey(Reopened(picture));
        }
}

TEST_F(Colours, OfInksWithinADrawingAreThoseOfItsPage) {
    const auto inks = MakePtr<CCMYKBitmap>(20, 20, 32);
    inks->Clear(agg::cmyka8{60, 160, 200, 40, 255});
    TovixMetaFileRC recorder;
    // The rectangle is 15,000 units wide for 20 pixels, so 750 units for one.
    recorder.DrawBitmap(inks.get(), {0, 0, 15'000, 15'000}); // a pixel each
    const auto drawing = MakePtr<TMetaFileResource>(FormatId::Tmf, &document);
    // The recorder gives up its recording to the drawing here, after the last drawing call.
    drawing->Attach(recorder.DetachMetaFile());
    DocResource::RawData file;
    ASSERT_TRUE(ExportMetafile(drawing->GetMetafile(), file));
    tagImportInfo wishes;
    // The filter below loads from bare bytes and gets no document, so the colour manager must
    // reach it by way of the import info.
    wishes.SetColourManager(this);

    const auto    wanted  = Seen(inks, OnPage);
    // The same drawing by three routes: two previews of the resource, and its exported bytes read
    // by the filter. Both previews have one pixel for each pixel of the inks.
    const Picture shown[] = {drawing->GetPreview({20, 20}, false), drawing->GetPreviewImage({20, 20}),
                             TMetaFileFilter().Load(file->GetBytes(), &wishes, nullptr)};
    // A route must give the right look under the working profile and under the profile its bitmap
    // carries, so both readings have to agree with the page.
    for (const Picture& picture : shown)
        for (const Place place : {OnPage, InFile})
            EXPECT_LT(test::Difference({Seen(picture, place)->GetView()}, {wanted->GetView()}), 4);
}

TEST_F(Colours, OfInksPassTheirProfileInOlderFiltersToo) {
    PutPhoto("photo.png", 96, 64);
    // The second convert lets ImageMagick take the inks back to the screen profile. That gives a
    // yardstick that owes nothing to the filters under test.
    Run("convert photo.png -profile " + screenProfile + " -profile " + pressProfile +
        " -quality 99 inks.jpg;"
        "convert inks.jpg -black-point-compensation -profile " +
        screenProfile + " seen.png");
    const auto            kind = CFileFilter::NewFilter(u"", u"J,-,jpg");
    CFileFilter::Imported read;
    CLtBitmapFile         carrier;
    // The older filter exports from a bitmap file object, so the inks are loaded by the current
    // filters and handed over in this carrier.
    carrier.SetBitmap(filters.Load(Name("inks.jpg")).get());
    ASSERT_EQ(kind->FileImport(Name("inks.jpg"), read, nullptr, nullptr), FileFilterResult::Done);
    ASSERT_EQ(kind->FileExport(Name("rgb.jpg"), &carrier, nullptr, nullptr), FileFilterResult::Done);
    const auto seen = Seen(filters.Load(Name("seen.png")), InFile);
    // The import is a metafile. Played at the photo's own size it gives screen pixels already, so
    // it needs no Seen, whereas the exported JPEG is read through its own profile.
    EXPECT_LT(Error(PlayMetaFileToBitmap(read.get(), {96, 64}), seen), 8);
    EXPECT_LT(Error(Seen(filters.Load(Name("rgb.jpg")), InFile), seen), 8);
}

} // namespace
} // namespace test
