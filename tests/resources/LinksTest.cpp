// Linked files: moved, rewritten, packed and unpacked, and those that a document should not have named

#include "platform/gdi/DeviceContext.h"
#include "src/winmetafile/Metafile.h"
#include "tests/support/Studio.h"

#include <sys/inotify.h>
#include <unistd.h>

namespace test {
namespace {

using Links = Studio;
using testing::ElementsAre;

TEST_F(Links, MovedFilesAreFound) {
    PutPhoto("photo.png");
    TCRegistry& settings = TCAppRegistry::Instance().GetRegistry(2);
    settings.Set("Directories\\WizardImagesDir", "Other", Name("unlisted/"));
    settings.Set("Directories\\WizardImagesDir\\pathB", "Path", Name("wizard/"));

    const struct {
        const char* place; // of the picture, when the document has gone to new/
        bool        found;
    } cases[] = {{"new/pics", true}, {"new", true},      {"last", true},
                 {"wizard", true},   {"searched", true}, {"unlisted", false}};
    document.SetLastPath(Name("last"));
    document.hostsFind = Name("searched/a.png");
    for (const auto [place, found] : cases) {
        SCOPED_TRACE(place);
        Run("rm -rf new last wizard searched; mkdir -p old/pics; cp photo.png old/pics/a.png");
        document.SetDocumentPath(Name("old/doc.zip"));
        Save({Import("old/pics/a.png", false)}, {}, "old/doc.zip");
        Run(FormatA("mv old new; mv new/pics/a.png .; mkdir -p %s; mv a.png %s", place, place));

        const Resource picture = Open({}, "new/doc.zip").at(0);
        EXPECT_EQ(Distance(picture->GetBitmap(true), Photo(320, 240)), found ? 0 : 256);
        EXPECT_EQ(CString(picture->GetFileName()) == Name(place) + u"/a.png", found);
        EXPECT_TRUE(picture->IsLinked());
    }
}

TEST_F(Links, NamesOfAnotherSystemAreFollowed) {
    Run("mkdir pics");
    PutPhoto("pics/a.png");
    PutPhoto("b.png");
    CGDIResourceManager ofAPath; // of a host without a CDocument
    ofAPath.SetDocumentPath(Name("doc.zip"));
    for (const char* names :
         {R"(FileName="C:\work\pics\a.png" RelativePath="pics\a.png")", R"(FileName="D:\far\b.png")"})
        for (CGDIResourceManager* const manager : {static_cast<CGDIResourceManager*>(&document), &ofAPath}) {
            const Resource picture =
                FromXml(FormatA(R"(<a _class="BitmapResource" Embedded="0" %s/>)", names));
            picture->AttachToManager(manager);
            EXPECT_EQ(picture->GetSize(), CSize(320, 240)) << names;
        }
}

// An older document has it in the pixels that the drawing had then.
TEST_F(Links, ACropOfADrawingShowsTheSamePartThoughItComesFiner) {
    const std::string plot = "IN;SP1;PA0,0;PD4000,0,4000,3000,0,0;PU;";
    Put("a.plt", std::vector<BYTE>(plot.begin(), plot.end()));
    const Resource picture = FromXml(FormatA(
        R"(<a _class="BitmapResource" Embedded="0" FileName="%s" LastModified="%lld" )"
        R"(OriginalSize="380 286"><ClipArea><item Closed="1" Points="0 0 190 0 190 143 0 0"/></ClipArea></a>)",
        Name("a.plt"), (long long)(*TCFileName(Name("a.plt")).GetModifiedTimeStamp())));
    for (int i = 0; i < 2; ++i) {
        const CSize size = picture->GetBitmap(true)->Size();
        EXPECT_GT(size.cx, 1000);
        ASSERT_TRUE(picture->GetClipArea());
        const T2DDblRect shown = picture->GetClipArea()->curves.at(0).GetBBox();
        EXPECT_NEAR(shown.right, size.cx / 2., 1);
        EXPECT_NEAR(shown.bottom, size.cy / 2., 1);
        picture->Unload();
    }
}

TEST_F(Links, ACropShowsTheSamePartOfAFileThatWasWrittenAnew) {
    T2DPolyDblCurve area;
    area.curves.emplace_back().points = {{100, 50}, {300, 50}, {300, 200}};
    area.curves[0].kinds.resize(3);
    for (const std::string way : {"update", "link", "embed", "open", "save", "archive", "turn"}) {
        SCOPED_TRACE(way);
        PutPhoto("a.png", 400, 300);
        Resource picture = Import("a.png", false);
        picture->GetBitmap(true);
        picture->SetClipArea(&area);
        Save({picture});
        PutPhoto("a.png", 800, 900);
        Run("touch -d tomorrow a.png");
        if (way == "update")
            EXPECT_TRUE(picture->UpdateLinked());
        else if (way == "link" || way == "embed")
            EXPECT_TRUE(picture->Create(Name("a.png"), way == "embed", nullptr));
        else
            picture = Open().at(0);
        if (way == "save")
            picture = Reopened(picture);
        if (way == "archive")
            picture = Unarchive<BitmapResource>(
                Archived([&](CArchive& archive) { archive.WriteObject(picture.get()); }));
        if (way == "turn") {
            picture->ExifRotateLeft();
            picture->ExifRotateRight();
        }
        EXPECT_EQ(picture->GetOriginalSize(), CSize(800, 900));
        const T2DPolyDblCurve* const held   = picture->GetClipArea(); // by a host that draws through it
        const T2DPolyDblCurve        before = *held;
        for (int i = 0; i < 2; ++i) {
            ASSERT_TRUE(picture->GetBitmap(true) && picture->GetClipArea());
            EXPECT_EQ(picture->GetClipArea()->curves.at(0).GetBBox(), T2DDblRect(200, 600, 150, 600));
            picture->Unload();
        }
        EXPECT_TRUE(*held == before);
        picture->Attach(Photo(40, 30).get(), true); // another picture
        EXPECT_EQ(picture->GetClipArea()->curves.at(0).GetBBox(), T2DDblRect(200, 600, 150, 600));
    }
}

TEST_F(Links, OpeningADocumentReadsNoCroppedPicture) {
    PutPhoto("a.png");
    const Resource        picture = Import("a.png", false);
    const T2DPolyDblCurve area;
    picture->SetClipArea(&area);
    Save({picture});

    const int  watch   = inotify_init1(IN_NONBLOCK);
    const auto wasRead = [watch] {
        inotify_event event;
        return read(watch, &event, sizeof event) > 0;
    };
    ASSERT_GE(inotify_add_watch(watch, ToUtf8(Name("a.png")).c_str(), IN_OPEN), 0);
    const Resource opened = Open().at(0);
    EXPECT_TRUE(opened->GetClipArea() && !wasRead());
    EXPECT_TRUE(opened->GetBitmap(true) && wasRead());
    close(watch);
}

TEST_F(Links, ADamagedPictureLeavesQuietModeToTheHost) {
    Run("echo damaged > a.png");
    const auto damaged = MakePtr<BitmapResource>();
    damaged->LinkFile(Name("a.png"));
    FilterManager::SetQuietMode(true);
    Draw(*damaged);
    EXPECT_TRUE(FilterManager::IsQuietMode());
    filters.Load(Name("a.png"));
    EXPECT_FALSE(FilterManager::IsQuietMode());
}

TEST_F(Links, WizardFoldersComeInTheirOrder) {
    TCRegistry& settings = TCAppRegistry::Instance().GetRegistry(2);
    settings.Set("W", "plain", u"p");
    for (const auto& [key, order] : {std::pair("W\\late", -1), {"W\\same", 500}, {"W\\early", 7}})
        settings.Set(key, "Order", order);
    CStringArray names, folders;
    DocResource::GetWizardImagesDirectoryList(u"W", &names, &folders);
    EXPECT_THAT(names, ElementsAre(u"early", u"plain", u"same", u"late"));
    EXPECT_THAT(folders, ElementsAre(u"", u"p", u"", u""));
}

TEST_F(Links, ARewrittenFileIsReadAgainAndAMissingOneKeepsThePicture) {
    const Setting caches(BitmapResource::s_bSupportMicroCache, true);
    PutPhoto("a.png");
    const Resource picture = Import("a.png", false);
    EXPECT_FALSE(picture->IsAllocated());
    picture->GetBitmap(true);
    EXPECT_FALSE(picture->NeedUpdate());
    Save({picture});
    EXPECT_EQ(Open().at(0)->GetBitmap(false)->Size(), CSize(64, 48));

    PutPhoto("a.png", 200, 300);
    Run("touch -d tomorrow a.png");
    EXPECT_EQ(Open().at(0)->GetOriginalSize(), CSize(200, 300));
    EXPECT_EQ(Open().at(0)->GetBitmap(false)->Size(), CSize(200, 300));
    EXPECT_TRUE(picture->NeedUpdate() && picture->UpdateLinked() && !picture->NeedUpdate());
    EXPECT_EQ(picture->GetOriginalSize(), CSize(200, 300));

    Run("mv a.png away");
    picture->SetSubSamplingIndex(2, true, false, false);
    picture->SetSubSamplingIndex(1, true, false, false);
    EXPECT_EQ(picture->GetSubSamplingIndex(), 2);
    EXPECT_EQ(picture->GetSize(), CSize(50, 75));

    std::vector<unsigned> messages;
    const Setting         user(Host().ask,
                               [&](const CString&, int, unsigned id) { return messages.emplace_back(id); });
    CFileException        source, target;
    EXPECT_FALSE(picture->CopyResourceTo(Name("copy")));
    EXPECT_FALSE(picture->CopyResourceTo(Name("copy"), &source, &target));
    EXPECT_THAT(messages, ElementsAre(442, 443));
    EXPECT_EQ(source.m_cause, CFileException::fileNotFound);
    EXPECT_EQ(target.m_cause, CFileException::genericException);

    std::string log;
    {
        const Setting logging(Host().log, [&](std::string_view line) { log.append(line) += "|"; });
        EXPECT_FALSE(picture->UpdateLinked() || picture->ConvertToEmbedded() ||
                     picture->ConvertResourceTo(Name("b.png"), FormatId::Png, 0));
    }
    const std::string lost = "[^|]*/a.png is not imported: there is no such file[|]";
    EXPECT_THAT(log, testing::MatchesRegex(lost + lost + "[^|]*/b.png is not saved: [^|]*/a.png[|]"));
    Run("mv away a.png");
    EXPECT_TRUE(picture->GetBitmap(true));
    EXPECT_TRUE(picture->ConvertToEmbedded() && picture->IsEmbedded());
    EXPECT_EQ(BytesOf(*picture), Get("a.png"));
}

TEST_F(Links, AChangeWithinTheSameSecondIsOne) {
    struct Picture : BitmapResource {
        std::function<void()> whileRead;
        bool                  LoadResource(tagImportInfo* info) override {
            const bool loaded = BitmapResource::LoadResource(info);
            if (whileRead)
                std::exchange(whileRead, nullptr)();
            return loaded;
        }
    };
    const auto goOnWriting = [&] { Run("touch -r a.png date; echo >> a.png; touch -r date a.png"); };
    PutPhoto("a.png");
    const auto picture = MakePtr<Picture>();
    picture->LinkFile(Name("a.png"));
    EXPECT_TRUE(picture->GetBitmap(true) && !picture->NeedUpdate());
    goOnWriting();
    EXPECT_TRUE(picture->NeedUpdate());
    picture->whileRead = goOnWriting;
    EXPECT_TRUE(picture->UpdateLinked() && picture->NeedUpdate());
    EXPECT_TRUE(picture->UpdateLinked() && !picture->NeedUpdate());
    goOnWriting();
    EXPECT_TRUE(picture->LinkFile(Name("a.png")) && picture->LoadResource(nullptr) && !picture->NeedUpdate());
}

TEST_F(Links, DistributingKeepsNamesakesApart) {
    Run("mkdir x y");
    PutPhoto("x/a.png", 20, 20);
    PutPhoto("y/a.png", 30, 30);
    Save(
        {Import("x/a.png", false), Import("y/a.png", false), Import("y/a.png", false)},
        [&](Session& session) { session.distributePath = session.relativePath = Name("out"); },
        "out/doc.zip");
    EXPECT_EQ(Run("rm -r x y; mv out sent; LC_ALL=C ls sent"), "a (2).png\na.png\ndoc.zip\n");
    const auto opened = Open({}, "sent/doc.zip");
    EXPECT_EQ(opened.at(0)->GetSize().cx, 20);
    EXPECT_EQ(opened.at(2)->GetSize().cx, 30);
}

TEST_F(Links, PackedLinksComeBackAsBytesOrAsFiles) {
    PutPhoto("a.png");
    const auto file = Get("a.png");
    Save(
        {Import("a.png", false)}, [](Session& session) { session.saveMode = Session::EmbedLinked; },
        "embedded.zip");
    Save({Import("a.png", false)}, [](Session& session) { session.saveMode = Session::PackLinked; });
    Run("rm a.png; mkdir base; touch base/a.png");
    EXPECT_EQ(BytesOf(*Open({}, "embedded.zip").at(0)), file);

    const auto unpacks = [&](const char* folder) {
        return [=, this](Session& session) {
            session.loadMode = Session::UnpackLinked;
            session.basePath = Name(folder);
        };
    };
    const Resource kept = Open(unpacks("no such folder")).at(0);
    EXPECT_TRUE(kept->IsEmbedded());
    Save({kept}); // as a link with its bytes again
    const Resource unpacked = Open(unpacks("base")).at(0);
    EXPECT_TRUE(unpacked->IsLinked() && !unpacked->HasOriginal());
    EXPECT_EQ(unpacked->GetFileName().GetTitle(), u"a (2).png");
    EXPECT_EQ(BytesOf(*unpacked), file);
}

TEST_F(Links, HostileLinksNeitherHangNorLeakNorPlantFiles) {
    Run("echo my private words > secret.png; mkfifo pipe.png; mkdir out base");
    const auto packs = [&](Session& session) {
        session.saveMode       = Session::PackLinked | Session::EmbedLinked;
        session.distributePath = Name("out");
    };
    for (const char* kind : {"BitmapResource", "DocResource", "MetafileResource", "EPSResource"})
        for (const CString& name : {Name("secret.png"), Name("pipe.png"), CString(u"/dev/zero")}) {
            const auto link =
                FromXml<DocResource>(FormatA(R"(<a _class="%s" Embedded="0" FileName="%s"/>)", kind, name));
            link->AttachToManager(&document);
            link->GetPreview({8, 8}, false);
            link->DescribeType();
            link->GetExifTags();
            EXPECT_FALSE(link->DelayLoad());
            Save({link->Clone()}, packs);
            EXPECT_EQ(Run("ls out; unzip -Z1 doc.zip"), "document\nresources\n");
            EXPECT_TRUE(Open<DocResource>().at(0)->IsLinked());
        }
    Run("zip -q letter.tmf secret.png");
    for (const char* kind : {"BitmapResource", "EPSResource", "TMetaFileResource"})
        for (const CString& name : {Name("secret.png"), Name("letter.tmf")}) {
            const auto hollow =
                FromXml<DocResource>(FormatA(R"(<a _class="%s" FileName="%s"/>)", kind, name));
            CFileException unread, unwritten;
            EXPECT_FALSE(hollow->RepairEmbedded() || hollow->UpdateLinked() || hollow->ConvertToEmbedded());
            hollow->SetEmbedding(false);
            EXPECT_FALSE(hollow->CopyResourceTo(Name("out/copy"), &unread, &unwritten) ||
                         hollow->HasOriginal());
        }
    const auto own = MakePtr<DocResource>();
    own->LinkFile(Name("secret.png"));
    Save({own}, packs);
    EXPECT_EQ(Run("ls out; unzip -p doc.zip 'data/*'"), "secret.png\nmy private words\n");

    for (const char* name :
         {".profile", "x.desktop", "../../up.png", "..\\.hid_x000A_den.png", "C:..", "a:b:.c.wmf"})
        FromXml(FormatA(R"(<a _class="BitmapResource" Embedded="0" FileName="%s" Data="=QUJD"/>)", name),
                [&](Session& session) {
            session.loadMode = Session::UnpackLinked;
            session.basePath = Name("base");
        });
    EXPECT_EQ(Run("LC_ALL=C ls -A base; find base -type f -perm /111"),
              "b_.c.wmf\nhidden.png\npicture (2).bin\npicture.bin\nup.png\nx.bin\n");
}

TEST_F(Links, CopiesAreEqualAndEachDeletesItsOwnFile) {
    PutPhoto("a.png");
    Resource   picture = Import("a.png", true);
    const auto deep    = boost::static_pointer_cast<BitmapResource>(picture->DeepClone());
    EXPECT_TRUE(*deep == *picture);
    EXPECT_NE(deep->GetBitmap(true), picture->GetBitmap(true));
    EXPECT_EQ(deep->GetBitmapChecksum(), picture->GetBitmapChecksum());
    deep->SetModifiedTime(5);
    EXPECT_TRUE(*deep != *picture && deep->IsEqual(*picture, TCIsEqualFlag::IgnoreData));
    EXPECT_FALSE(DocResource(*picture) == *picture);

    picture->SetDeleteFileOnDestruct(true);
    auto             clone = picture->Clone();
    const TCFileName copy  = clone->GetFileName();
    picture                = nullptr;
    EXPECT_TRUE(copy.Exists() && !TCFileName(Name("a.png")).Exists());
    clone = nullptr;
    EXPECT_FALSE(copy.Exists());
}

TEST_F(Links, AnExportCacheServesWhileItsFileIsUnchanged) {
    PutPhoto("cached.png", 40, 30);
    auto cache = std::make_unique<CExportCacheData>();
    cache->SetCachePath(Name(""));
    cache->SetFileName(CString(u"cached"));
    cache->SetExtension(u"png");
    cache->SetFileModifiedTime();
    EXPECT_FALSE(cache->GetCacheValid());
    cache->SetCheckSum(7);
    SetLowLevel(3);
    BitmapResource picture;
    EXPECT_TRUE(picture.LoadFromExportCache(cache.get()));
    EXPECT_EQ(picture.GetSubSamplingIndex(), 2);
    cache->SetBitwiseStatus(4);
    EXPECT_TRUE(cache->GetCacheValid() && !cache->CanImportImageFromCache());

    const auto      session = Session::Create();
    IClassProperty* node    = session->CreateProperty(nullptr);
    cache->GetProperties(node);
    {
        CExportCacheData read;
        read.SetCachePath(Name(""));
        read.SetProperties(node);
        EXPECT_TRUE(read.GetBitwiseStatus(4) && !read.FileNeedsUpdating());
        node->AddAttribute("FileName", "../x");
        read.SetProperties(node);
        EXPECT_TRUE(read.GetFileName().IsEmpty());
    }
    Run("touch -c -d yesterday cached.png; test -e cached.png");
    EXPECT_FALSE(cache->GetCacheValid());
    cache.reset();
    Run("test ! -e cached.png");
}

TEST_F(Links, MetafilesAreLinkedOrKeptAsPictures) {
    Run("printf '#FIG 3.2\\nLandscape\\nCenter\\nInches\\nA4\\n100\\nSingle\\n-2\\n1200 2\\n"
        "1 3 0 1 0 4 50 -1 20 0 1 0 600 600 500 500 600 600 1100 600\\n' | fig2dev -L emf > a.emf");
    const auto linked   = MakePtr<EnhMetafileResource>(&document),
               embedded = MakePtr<EnhMetafileResource>(&document);
    ASSERT_TRUE(linked->LinkFile(Name("a.emf")) && embedded->EmbedFile(Name("a.emf"), nullptr));
    const auto preview = linked->GetPreview({40, 40}, false);
    EXPECT_EQ(ColoursOf(*preview)[20 * 40 + 20], TovixPixels::Pack<TovixPixels::Colour32>(255, 0, 0, 255));

    Save({linked, embedded});
    Run("echo damaged > a.emf");
    EXPECT_FALSE(embedded->UpdateLinked());
    const auto opened = Open<MetafileResource>();
    EXPECT_EQ(opened.at(0)->GetBBox(), CRect(0, 0, 1000, 1000));
    for (const CPtr<DocResource>& kept : Resources{
             opened.at(1), embedded->Clone(),
             Unarchive<DocResource>(Archived([&](CArchive& out) { out.WriteObject(embedded.get()); }))}) {
        EXPECT_EQ(Distance(kept->GetPreview({40, 40}, false), preview), 0);
        EXPECT_EQ(kept->GetRuntimeClass(), &EnhMetafileResource::classInfo);
    }
    EXPECT_TRUE(embedded->CopyResourceTo(Name("b.emf")));
    EXPECT_TRUE(EnhMetafileResource().Create(Get("b.emf")));
}

TEST_F(Links, ACopiedMetafileKeepsItsSize) {
    constexpr CRect box(0, 0, 100, 200);
    CMetafile       drawing;
    auto            dc = drawing.CreateDCW(box, 1000, {}, {}, true);
    dc->Polygon(std::array{box.TopLeft(), CPoint(100, 100), box.BottomRight()}.data(), 3);
    ASSERT_TRUE(drawing.CloseDC(std::move(dc)) && drawing.ToDisk(Name("a.wmf"), 1));

    MetafileResource embedded, copy;
    ASSERT_TRUE(embedded.EmbedFile(Name("a.wmf"), nullptr) && embedded.CopyResourceTo(Name("b.wmf")));
    ASSERT_TRUE(copy.LinkFile(Name("b.wmf")));
    EXPECT_EQ(copy.GetBBox(), box);

    Run("dd if=a.wmf of=bare.wmf bs=1 skip=22"); // without the header that has its size
    MetafileResource bare;
    ASSERT_TRUE(bare.LinkFile(Name("bare.wmf")));
    EXPECT_EQ(2 * bare.GetBBox().Width(), bare.GetBBox().Height());
}

} // namespace
} // namespace test
