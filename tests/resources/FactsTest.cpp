// Importing, and what a picture tells of itself

#include "platform/metadata/Records.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/colour/ColourProfile.h"
#include "src/metafile/MetafileFiles.h"
#include "src/winmetafile/Metafile.h"
#include "tests/support/Damage.h"
#include "tests/support/Profiles.h"
#include "tests/support/Studio.h"

namespace test {
namespace {

using Facts = Studio;
using testing::ElementsAre;
using testing::IsSupersetOf;

// What a picture says of itself must be the same before and after decoding, except for its colour,
// which is known only once it is loaded.
TEST_F(Facts, DescriptionsNeedNoDecode) {
    PutPhoto("a.png", 60, 40);
    // The files differ in what they describe: b.tif has inks, an uneven resolution and an
    // Orientation of 6, which is a quarter turn; c.jpg is grey; d.png and e.tif add an alpha that
    // rises from left to right.
    Run("convert a.png -colorspace cmyk -units pixelsperinch -density 300x150 b.tif; convert a.png "
        "-colorspace gray c.jpg;"
        "convert c.jpg -alpha set -channel A -fx i/w d.png; convert b.tif -alpha set -channel A -fx i/w "
        "e.tif;"
        "exiftool -q -n -Orientation=6 b.tif");
    // Bits count all channels at 8 each: grey with alpha makes 16, and four inks with alpha make
    // 40. The colour text names no alpha, but the type text of the TIFF does.
    const struct {
        const char* name;
        CString     type, colour;
    } cases[] = {{"a.png", u"png image", u"24 bits RGB"},
                 {"b.tif", u"tif image (CMYK)", u"32 bits CMYK"},
                 {"c.jpg", u"jpg image (MONO)", u"8 bits MONO"},
                 {"d.png", u"Unknown Bitmap", u"16 bits MONO"},
                 {"e.tif", u"tif image (CMYKA)", u"40 bits CMYK"}};
    for (const auto& [name, type, colour] : cases) {
        SCOPED_TRACE(name);
        const Resource picture = Import(name, false);
        // Only b.tif has the orientation tag. Its 60 x 40 pixels at 300 x 150 are therefore
        // reported as 40 x 60 at 150 x 300.
        const bool     turned  = name[0] == 'b';
        for (const bool loaded : {false, true}) {
            EXPECT_EQ(picture->DescribeType(), type);
            EXPECT_EQ(picture->GetOriginalSize(), turned ? CSize(40, 60) : CSize(60, 40));
            EXPECT_EQ(picture->GetOriginalRes() == CSize(150, 300), turned);
            EXPECT_EQ(picture->HasExifRotation(), turned);
            EXPECT_EQ(picture->DescribeICCProfile(), u"(none)");
            EXPECT_FALSE(picture->HasICCProfile());
            EXPECT_EQ(picture->DescribeColour(), loaded ? colour : u"");
            // Asked after the descriptions, so in the first round it also proves that none of them
            // decoded the picture.
            EXPECT_EQ(picture->IsAllocated(), loaded);
            // Loads the picture for the second round.
            picture->GetBitmap(true);
        }
    }
    EXPECT_EQ(Import("a.png", true)->DescribeSize(), u"60 x 40 pixels");
    // Turned upright, the picture is 40 x 60 and fits a 20 x 20 preview as about 13 x 20. That
    // leaves some 3 columns free on either side, so column 1 is transparent. Without the turn the
    // free space would be above and below, and this pixel would be covered.
    EXPECT_EQ(Import("b.tif", true)->GetPreview({20, 20}, true)->GetAlphaAtPixel(1, 10), 0);

    const Resource thumbnail = BitmapResource::GetSystemThumbnailResource(Name("a.png"));
    // The dot of the original name becomes a dash, so the old extension stays readable in front of
    // the new one.
    EXPECT_EQ(thumbnail->GetFileName().GetTitle(), u"a-png.wdp");
    thumbnail->Unload();
    EXPECT_EQ(thumbnail->GetSize(), CSize(256, 256));
}

TEST_F(Facts, APictureInInksIsSeenAndSavedThroughItsProfile) {
    PutPhoto("a.png", 60, 40);
    Run("convert a.png -profile " + screenProfile + " -profile " + pressProfile + " press.tif");
    const Resource picture = Import("press.tif", true);
    ASSERT_TRUE(picture->ConvertResourceTo(Name("saved.tif"), FormatId::Tiff, 0));
    // Takes the profile out of the saved TIFF and compares it byte by byte. cmp prints nothing
    // when both are equal, hence the empty answer.
    EXPECT_EQ(Run("convert saved.tif icc:- | cmp - " + pressProfile), "");
    ASSERT_TRUE(picture->ConvertResourceTo(Name("saved.png"), FormatId::Png, 0));

    picture->SetDisplayBitmap(0, 0);
    const auto original = filters.Load(Name("a.png")), saved = filters.Load(Name("saved.png"));
    // Four routes from inks to RGB: a saved file, the display copy, a preview and the data for
    // encoding again. Missing data becomes a null, which the assertion in the loop catches.
    for (const CPtr<const CBitmap>& seen : std::initializer_list<CPtr<const CBitmap>>{
             saved, picture->GetDisplayBitmap(), picture->GetPreview({60, 40}, false),
             picture->GetReencodeData(FormatId::Png)
                 ? filters.Load(picture->GetReencodeData(FormatId::Png)->GetBytes(), nullptr)
                 : nullptr}) {
        ASSERT_TRUE(seen);
        // The way into inks and back loses colours, so the distance from the original may be
        // large. The routes share one conversion, however, and may differ from the saved file by
        // hardly more than rounding.
        EXPECT_LT(MeanSquaredError(seen->GetSourceView(), original->GetSourceView()), 600);
        EXPECT_LT(MeanSquaredError(seen->GetSourceView(), saved->GetSourceView()), 3);
    }
}

TEST_F(Facts, ImportsKeepToTheLimitAndAskOncePerSession) {
    // Collects the names of refused pictures where the import would report them.
    struct Host : Filters {
        void         ReportImageSizeLimit(const CString& name) override { refused.push_back(name); }
        CStringArray refused;
    } host;
    PutPhoto("a.png", 60, 40);
    Run("mv a.png misnamed.jpg; echo text > text.png");
    // The picture has 60 x 40 = 2400 pixels, one more than the limit.
    FilterManager::SetImageSizeLimit(2399);
    EXPECT_FALSE(host.Import(&document, Name("misnamed.jpg"), true));
    // Zero lifts the limit. It is set on the class and not on this host, so it would otherwise
    // hold for the imports that follow.
    FilterManager::SetImageSizeLimit(0);
    EXPECT_THAT(host.refused, ElementsAre(Name("misnamed.jpg")));
    EXPECT_FALSE(host.Import(&document, Name("text.png"), false));

    // The caller's name replaces that of the file, and the format comes from the contents: the
    // file is a PNG in spite of its extension.
    const auto named = host.Import(&document, Name("misnamed.jpg"), true, u"Holiday.png");
    EXPECT_EQ(CString(named->GetFileName()), u"Holiday.png");
    EXPECT_EQ(named->GetFormat(), FormatId::Png);
    EXPECT_EQ(host.GetResourceClass(Name("misnamed.jpg"), u"png"), &BitmapResource::classInfo);

    // AddResource is given the address of the module, and a static object keeps that address valid
    // after the test has ended.
    static const Module module;
    static const auto   file = Get("misnamed.jpg");
    AddResource(&module, 7, "PNG", file);
    BitmapResource builtIn;
    EXPECT_TRUE(builtIn.Load(7, "PNG", u"logo.png", &module));
    // Loading a built-in picture directly and importing it through the host must lead to the same
    // bytes.
    EXPECT_EQ(BytesOf(builtIn), BytesOf(*host.Import(nullptr, &module, 7, "PNG")));

    int                        questions = 0;
    // Stands in for the user: it ticks the box that applies the answer to all, counts the question
    // and answers no, because the count is never below zero. The leading colons are needed, as the
    // local Host hides the global function.
    const Setting              user(::Host().dialog, [&](std::any& model, int) {
        std::any_cast<CProfileMismatchDlg*>(model)->applyToAll = true;
        return ++questions < 0;
    });
    FilterManagerImportOptions options;
    options.profileHandling = ProfileHandling::Ask;
    for (const bool inSession : {true, false}) {
        inSession ? host.StartLoadSession(ProfileHandling::Ask) : host.EndLoadSession();
        for (int i = 0; i < 2; ++i)
            EXPECT_FALSE(host.Import(&document, Name("misnamed.jpg"), false, {}, &options)->IsNormalized());
        // Within the session the first answer serves both imports, which makes 1 question. After
        // its end the answer is forgotten and each import asks again, which makes 1 + 2 = 3.
        EXPECT_EQ(questions, inSession ? 1 : 3);
    }
}

TEST_F(Facts, TheLogTellsWhyAnImportFails) {
    PutPhoto("a.png");
    // cut.png ends within its first chunk, and bad.png has its image data under a chunk name that
    // no reader knows. letter.wmf is text throughout, while cut.wmf begins like a metafile before
    // it turns into text, so the first is unknown and the second damaged.
    Run("head -c 20 a.png > cut.png; head -c 3000 a.png | sed 's/IDAT/IDAx/' > bad.png; echo text > text.png;"
        "touch empty.png; mkdir folder.png; cp text.png letter.wmf; printf '\\1\\0\\11\\0\\0\\3 cut short, "
        "long ago' > cut.wmf");
    std::string   log;
    const Setting listener(::Host().log, [&](std::string_view text) { log += text; });
    for (const auto& [name, cause] : {std::pair("missing.png", "no such file"),
                                      {"folder.png", "no regular file"},
                                      {"empty.png", "is empty"},
                                      {"text.png", "unknown"},
                                      {"cut.png", "is damaged"},
                                      {"bad.png", "is damaged"},
                                      {"letter.wmf", "unknown"},
                                      {"cut.wmf", "damaged Windows metafile"}}) {
        log.clear();
        EXPECT_FALSE(Import(name, true)) << name;
        EXPECT_THAT(log, testing::AllOf(testing::HasSubstr(name), testing::HasSubstr(cause)));
        // Takes the message out and leaves the log empty, so that the next call can be compared
        // with it: both ways of reading a file must give the same text.
        const std::string once = std::exchange(log, {});
        EXPECT_FALSE(filters.Load(Name(name))) << name;
        EXPECT_EQ(log, once);
    }
    log.clear();
    EXPECT_TRUE(Import("a.png", true) && filters.Load(Name("a.png")));
    EXPECT_EQ(log, "");
    // Bytes have no name to report, so only the cause is looked for. The log was empty just
    // before, which ties the message to this call.
    EXPECT_FALSE(filters.Load(Get("text.png"), nullptr));
    EXPECT_THAT(log, testing::HasSubstr("unknown"));
}

// Makes creating a resource of some kind from a path a plain function, so that different kinds fit
// into one table.
template <class Kind>
bool Creates(const CString& path) {
    return MakePtr<Kind>()->Create(TCFileName(path), true, nullptr);
}

TEST_F(Facts, TheLogTellsWhyAResourceOrADocumentIsNotRead) {
    PutPhoto("photo.png");
    // Writes the document that is used below as doc.zip, whole and cut short.
    Save({Import("photo.png", true)});
    CMetafile sign;
    // The device context is closed as soon as it is made, which gives a valid metafile with no
    // drawing in it.
    sign.CloseDC(sign.CreateDCW(CRect(0, 0, 100, 100), 100, {}, {}, false));
    sign.ToDisk(Name("sign.wmf"), 0);
    // The first 18 bytes are the metafile's header, so cut.wmf has a good header followed by text.
    // The zip loses its last 50 bytes and with them the closing record by which an archive is
    // opened.
    Run("echo text > letter; (head -c 18 sign.wmf; cat letter) > cut.wmf; head -c 60 photo.png > cut.png; "
        "head -c -50 doc.zip > cut.zip");

    // The readers share one pointer type because the first tuple of the list below fixes the type
    // for the rest. The lambda captures nothing and so converts to it.
    bool (*const picture)(const CString&)  = Creates<BitmapResource>;
    bool (*const metafile)(const CString&) = Creates<MetafileResource>;
    bool (*const enhanced)(const CString&) = Creates<EnhMetafileResource>;
    bool (*const document)(const CString&) = [](const CString& path) {
        return TCCompressionArchive().OpenArchive(path);
    };
    // One entry for each message, unlike a joined text, so the check can demand that a failure is
    // logged exactly once.
    std::vector<std::string> log;
    const Setting            listener(::Host().log, [&](std::string_view text) { log.emplace_back(text); });
    for (const auto& [read, name, cause] : {std::tuple(picture, "missing", "no such file"),
                                            {picture, "letter", "format is unknown"},
                                            {picture, "cut.png", "is damaged"},
                                            {picture, "sign.wmf", "which a MetafileResource reads"},
                                            {metafile, "missing", "no such file"},
                                            {metafile, "letter", "no Windows metafile"},
                                            {metafile, "photo.png", "no Windows metafile"},
                                            {metafile, "cut.wmf", "is a damaged"},
                                            {enhanced, "letter", "no Windows metafile"},
                                            {enhanced, "sign.wmf", "which a MetafileResource reads"},
                                            {document, "missing", "no such file"},
                                            {document, "letter", "no archive"},
                                            {document, "cut.zip", "damaged or cut short"}}) {
        log.clear();
        EXPECT_FALSE(read(Name(name))) << name;
        EXPECT_THAT(
            log, testing::ElementsAre(testing::AllOf(testing::HasSubstr(name), testing::HasSubstr(cause))));
    }
    log.clear();
    // What can be read leaves no message. Nor does the failing look at a metafile's head, since a
    // caller may only want to know whether there is one.
    EXPECT_TRUE(picture(Name("photo.png")) && metafile(Name("sign.wmf")) && document(Name("doc.zip")));
    EXPECT_FALSE(ImportMetafileHead(Name("letter"))) << "a look";
    EXPECT_THAT(log, testing::IsEmpty());
}

TEST_F(Facts, ADisplayCopyFollowsThePictureAndLeavesItAlone) {
    PutPhoto("a.png", 1200, 900);
    const Resource picture = Import("a.png", false);
    EXPECT_EQ(picture->GetColourOrder(), Kernel::ColourOrder::Bgr);
    // Until a display copy is asked for, the picture's own bitmap serves, and both calls return
    // the same object.
    EXPECT_EQ(picture->GetDisplayBitmap(), picture->GetLtBitmap());
    // The copy gets 8 bits, while the picture itself keeps its 24.
    picture->SetDisplayBitmap(0, 8);
    EXPECT_EQ(picture->GetDisplayBitmap()->GetBitsPerPixel(), 8);
    EXPECT_EQ(picture->GetOverallBitmap()->GetBitsPerPixel(), 24);

    SetLowLevel(5);
    picture->SetSubSamplingIndex(picture->GetImportOptimumSubsampledIndex(), false, false, false);
    EXPECT_EQ(picture->ReloadLoadSubSampled(), 0);
    // The picture was loaded again at half its size, 1200 x 900 becoming 600 x 450, and the
    // display copy must have followed.
    EXPECT_EQ(picture->GetDisplayBitmap()->Size(), CSize(600, 450));
}

TEST_F(Facts, APictureWithoutAFileIsCopiedOutUnderTheExtensionThatItNames) {
    const auto inks = MakePtr<CCMYKBitmap>(9, 7, 32);
    // An RGB bitmap prefers PNG and one with inks prefers TIFF.
    for (const auto& [bitmap, kind] :
         {std::pair<CPtr<CBitmap>, std::string>(Photo(9, 7), "png PNG"), {inks, "tif TIFF"}}) {
        BitmapResource picture;
        picture.Attach(bitmap.get(), false);
        const std::string name = "out/copy." + ToUtf8(picture.GetPreferredFileExtension());
        ASSERT_TRUE(picture.CopyResourceTo(Name(name)));
        // identify prints the extension of the name and then the format found in the contents, so
        // a file whose name and contents disagree fails.
        EXPECT_EQ(Run("identify -format '%e %m' " + name), kind);
    }
}

TEST_F(Facts, APictureOfFewColoursIsStowedWithoutNoise) {
    const auto few = Photo(60, 40);
    // Four bits leave at most 16 colours. The bitmap then claims to come from a JPEG, the format
    // whose losses would add new colours around the edges.
    ASSERT_TRUE(few->SetColourDepth(4));
    few->SetContainerFormat(FormatId::Jpeg);
    // Cloned before Attach, so the comparison doesn't depend on what the resource does with the
    // bitmap it was given.
    const auto     before = few->Clone();
    BitmapResource picture;
    picture.Attach(few.get(), true);
    EXPECT_EQ(picture.GetFormat(), FormatId::Png);
    // Forces the picture to be loaded again from its stored PNG, which must bring back exactly the
    // same colours.
    picture.Unload();
    EXPECT_EQ(ColoursOf(picture.GetBitmap(true)->GetSourceView()), ColoursOf(*before));
}

TEST_F(Facts, PicturesOfOlderTreesBecomeResources) {
    PutPhoto("a.gif", 30, 20);
    const auto           session = Session::Create();
    TCCompressionArchive zip;
    // The archive is set before the tree gets its picture, so that there is a place for the
    // picture's data.
    session->SetMarshall(&zip);
    zip.NewArchive();
    IClassProperty* const node = session->CreateProperty("document");
    ASSERT_TRUE(FilterManager::AddImageProperty(node, "logo", Photo(9, 7).get(), FormatId::Tiff, -1, 0));
    const auto logo = boost::dynamic_pointer_cast<BitmapResource>(
        FilterManager::ImportImageProperty(&document, node, "logo"));
    ASSERT_TRUE(logo);
    EXPECT_EQ(logo->GetFormat(), FormatId::Tiff);
    // Nothing is lost on the way through TIFF, so the distance from a second, equal photo is
    // exactly zero.
    EXPECT_EQ(Distance(logo->GetBitmap(true), Photo(9, 7)), 0);
    // A name that the tree doesn't have gives null and no empty resource.
    EXPECT_FALSE(FilterManager::ImportImageProperty(&document, node, "other"));

    // An animation was a plain resource inside another object.
    const auto file = MakePtr<DocResource>();
    // Rebuilds the old layout: a plain resource holding the GIF, saved under the name from which
    // SetAnimatedGIFProperties reads it.
    ASSERT_TRUE(file->EmbedOriginal(Get("a.gif")) && CP_SaveObject(node, "FileResource", file));
    BitmapResource animation;
    ASSERT_TRUE(animation.SetAnimatedGIFProperties(node));
    EXPECT_EQ(animation.GetSize(), CSize(30, 20));
    // Equal checksums show that the file was taken over as it is and not encoded again.
    EXPECT_EQ(animation.GetChecksum(), file->GetChecksum());
    EXPECT_EQ(animation.DescribeExtended(), u"Graphic Interchange Format");
}

TEST_F(Facts, ExiftoolAndWeReadEachOthersKeywords) {
    PutPhoto("a.jpg");
    PutPhoto("a.tif");
    // The first call writes the IPTC keywords without naming a character set, and the second
    // rewrites those of the TIFF as declared UTF-8. The accent in Café must therefore be read
    // correctly from both encodings. before.jpg keeps the picture as it was before its tags are
    // changed.
    Run("cp a.jpg plain.jpg; exiftool -q -XMP-dc:Title=Lake -XMP-dc:Subject=one -XMP-dc:Subject=zwölf "
        "-IPTC:Keywords=Café "
        "-IPTC:Keywords=sea -Make=Acme -FNumber=2.8 -GPSLatitude=51.5 -ISO=200 a.jpg a.tif;"
        "exiftool -q -CodedCharacterSet=UTF8 -IPTC:Keywords=Café -IPTC:Keywords=sea a.tif; cp a.jpg "
        "before.jpg");
    PutPhoto("a.png", 9, 7);
    Run("exiftool -q -ExifIFD:FNumber=4 a.png");
    EXPECT_THAT(Import("a.png", false)->GetExifTags(), testing::Contains(u"Exif.Photo.FNumber\t4.00"));
    for (const char* name : {"a.jpg", "a.tif"}) {
        const Resource picture = Import(name, false);
        EXPECT_THAT(picture->GetIptcKeywordTags(), ElementsAre(u"Café", u"sea"));
        // The latitude 51.5 is stored as degrees, minutes and seconds, 51, 30 and 0, and the
        // listing shows the degrees alone. exiftool adds tags of its own, so the list may be
        // longer.
        EXPECT_THAT(picture->GetExifTags(),
                    IsSupersetOf({u"Exif.Image.Make\tAcme", u"Exif.Photo.FNumber\t2.80",
                                  u"Exif.GPSInfo.GPSLatitude\t51.00", u"Exif.Photo.ISOSpeedRatings\t200"}));
        // Of the two, only the JPEG lets its XMP tags be edited.
        EXPECT_EQ(picture->CanEditXmpTags(), name[2] == 'j');
    }

    const Resource linked = Import("a.jpg", false), embedded = Import("plain.jpg", true);
    EXPECT_THAT(linked->GetXmpTags(), ElementsAre(u"one", u"zwölf"));
    for (const Resource& picture : {linked, embedded}) {
        // The tag has characters that XML must escape as well as letters outside ASCII.
        EXPECT_TRUE(picture->SetXmpTags({u"Grüße <&>", u"two"}));
        // A JPEG segment holds less than 64 KB, so 70,000 characters can't be stored. The call
        // must fail and leave the earlier tags in place, as the output of exiftool shows further
        // down.
        EXPECT_FALSE(picture->SetXmpTags({CString(70000, u'x')}));
    }
    // The linked picture wrote its tags into a.jpg itself. The embedded one has no such file, so
    // its bytes are written out after a round through a document.
    Put("b.jpg", BytesOf(*Reopened(embedded)));
    // Title and Make must survive the edit of a.jpg. b.jpg comes from the copy made before tagging
    // and so has nothing but the new subjects.
    EXPECT_EQ(Run("exiftool -q -s3 -Subject -Title -Make a.jpg b.jpg"),
              "Grüße <&>, two\nLake\nAcme\nGrüße <&>, two\n");
    // Counts the pixels that differ. Both files go back to the same photo, so changing tags must
    // not have touched the image data.
    Run("compare -metric AE a.jpg before.jpg null: && compare -metric AE b.jpg before.jpg null:");
}

TEST_F(Facts, HostileMetadataGivesWhatCanBeRead) {
    PutPhoto("a.jpg", 8, 8);
    // Without padding the metadata is compact, so more of the damage hits bytes that carry
    // meaning.
    Run("exiftool -q -XMP-dc:Subject=one -IPTC:Keywords=sea -FNumber=2.8 -GPSLatitude=51.5 -api "
        "Compact=NoPadding a.jpg");
    ForEachDamaged(Get("a.jpg"), 1500, [](const std::vector<BYTE>& file) {
        // The results of these two don't matter: with damaged input the readers may find little or
        // nothing, but they have to come back.
        ImageMetaData::ReadExifRecords(file);
        ImageMetaData::ReadIptcKeywords(file);
        // Where XMP can still be read, it must also be possible to replace its tags. If the file
        // can be written at all, reading it again gives the new tag and no remains of the old one.
        if (const auto data = ImageMetaData::XmpMetaData::FromJpeg(file)) {
            data->SetTags({u"new"});
            if (const auto tagged = data->IntoJpeg(file)) {
                const auto read = ImageMetaData::XmpMetaData::FromJpeg(tagged->GetBytes());
                ASSERT_TRUE(read);
                EXPECT_THAT(read->GetTags(), ElementsAre(u"new"));
            }
        }
    });

    // 100,000 elements inside one another, then as many closing tags. A parser that calls itself
    // for each level would run out of stack.
    std::string deep;
    for (int i = 0; i < 200000; ++i)
        deep += i < 100000 ? "<a>" : "</a>";
    // The second packet names a file as an external entity, whose contents must not turn up among
    // the tags.
    for (const std::string& packet :
         {deep, std::string("<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&e;</a>")}) {
        const auto      session = Session::Create();
        IClassProperty* node    = session->CreateProperty(nullptr);
        // The packet goes in through the property tree. The deep one has 700,000 characters, far
        // too many for a JPEG segment.
        CP_SaveType(node, "Packet", FromUtf8(packet));
        ImageMetaData::XmpMetaData data;
        data.SetProperties(node);
        EXPECT_TRUE(data.GetTags().empty());
    }
}

} // namespace
} // namespace test
