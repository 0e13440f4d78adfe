/*
 * Exercises import, linking, conversion and automation of photo editor documents without the
 * editor itself. A substitute is installed through PhotoEditor().create; the server calls its
 * members by name, and the substitute records the commands, may rewrite the file on a save, and
 * notifies the sink that was registered with it. Sample documents in a newer and an older form are
 * built by zip and gsf. The server is one object for the whole process, so every test has to leave
 * it without a connection or document.
 */
#include "TovixGDI/PhotoEditor.h"

#include "platform/objects/FFStorage.h"
#include "src/oldfilters/FileFilter.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/SummaryInformation.h"
#include "tests/support/Damage.h"
#include "tests/support/Studio.h"

namespace test {
namespace {

using testing::ElementsAre;
using Object = CPtr<IDispatch>;

// In place of the editor: application, list of documents and each document are objects of this class.
struct Substitute {
    // Each object counts itself in the substitute, which lets a test prove that no reference has
    // been left behind. It also refers back to the substitute, so it must not outlive it.
    struct Thing : IDispatch {
        Thing(Substitute& owner, CString name = {}) : editor(owner), path(std::move(name)) {
            ++editor.things;
        }
        ~Thing() override { --editor.things; }

        Value Invoke(std::string_view member, Kind, std::span<const Value> given) override {
            // This comes first, so a member that fails is neither carried out nor recorded.
            if (member == editor.failing)
                throw std::runtime_error("the editor fails");
            if (member == "Documents")
                return Object(new Thing(editor));
            // The list keeps one reference to the new document and the caller gets another. The
            // first argument must be a string, or std::get throws.
            if (member == "Open")
                return editor.open.emplace_back(new Thing(editor, std::get<CString>(given[0])));
            if (member == "Count")
                return int32_t(editor.open.size());
            if (member == "_NewEnum")
                return editor.open;
            if (member == "PathName")
                return path;
            // Members answered above do not reach this line: the record holds commands such as
            // Save and Close, but not Open.
            editor.calls.emplace_back(member);
            // The file is rewritten before the sink hears of the save, so whoever reacts to the
            // event finds the new content.
            if (member == "Save" && editor.onSave)
                editor.onSave();
            // This drops only the list's reference. The lines below still use the object, so the
            // caller must be holding one of its own.
            if (member == "Close")
                std::erase(editor.open, this);
            if (const Value flag = int32_t(7); sink && (member == "Save" || member == "Close"))
                sink->Invoke("On" + std::string(member), Method, {&flag, 1});
            return true;
        }

        // The sink is also kept in the substitute, so a test can raise an event after the document
        // has unadvised it. The 5 is the cookie that Unadvise has to bring back.
        int  Advise(Object given) override { return sink = editor.lastSink = given, 5; }
        void Unadvise(int cookie) override { sink = cookie == 5 ? nullptr : sink; }

        Substitute& editor;
        CString     path;
        Object      sink;
    };

    Substitute() {
        PhotoEditor().create = [this] { return Object(new Thing(*this)); };
    }

    // The hook goes first, so no further object can be made; then the server and the substitute
    // give up their references. A count other than zero means that somebody still holds an object.
    ~Substitute() {
        PhotoEditor() = {};
        LumvexServer::Instance()->AbandonDocument(nullptr);
        open.clear();
        lastSink = nullptr;
        EXPECT_EQ(things, 0);
    }

    int                      things = 0;
    std::string              failing;
    std::vector<std::string> calls;
    std::vector<Object>      open;
    Object                   lastSink;
    std::function<void()>    onSave;
};

struct Editing : Studio {
    // By zip
    void PutNewer(const std::string& name, int width) {
        // The two pictures differ in size on purpose, so a test can tell which of them was read.
        PutPhoto("flattened.png", width, 30);
        PutPhoto("preview.jpg", 8, 6);
        // The old archive is removed first, since zip would otherwise update it.
        Run("echo '<a/>' > document; rm -f " + name + "; zip -q " + name +
            " document flattened.png preview.jpg");
    }

    // By gsf
    void PutOlder(const std::string& name, int width) {
        // The stream begins with a schema number, and the serialized picture follows.
        Put("Flat", Archived([&](CArchive& out) {
                TCFF::SerializeSchema(out, 0, 1);
                Photo(width, 30)->Serialize(out);
            }));
        Run("gsf createole " + name + " Flat");
    }

    LumvexServer& server = *LumvexServer::Instance();
};

TEST_F(Editing, BothFormsImportAndComeBackFromADocument) {
    PutNewer("new.LVX", 40);
    PutOlder("old.lvx", 40);
    for (const char* name : {"new.LVX", "old.lvx"})
        for (const CPtr<DocResource>& imported :
             {filters.Import(&document, Name(name), false), filters.Import(&document, Name(name), true),
              filters.Import(&document, Get(name), GUID())}) {
            SCOPED_TRACE(name);
            ASSERT_TRUE(imported);
            Save({imported});
            const auto opened = Open<LumvexResource>().at(0);
            EXPECT_EQ(opened->GetFormat(), FormatId::Lumvex);
            EXPECT_EQ(opened->GetOriginalSize(), CSize(40, 30));
            EXPECT_EQ(Distance(opened->GetBitmap(true), Photo(40, 30)), 0);
            // The document's own bytes must survive the saving unchanged, not just the picture
            // drawn from them.
            EXPECT_EQ(BytesOf(*opened), Get(name));
            const LumvexResource copy(*opened);
            // The copy goes through an archive of its own, which shows that it carries the content
            // with it.
            EXPECT_EQ(Distance(Unarchive<LumvexResource>(Archived([&](CArchive& out) {
                                   out.WriteObject(&copy);
                               }))->GetBitmap(true),
                               Photo(40, 30)),
                      0);
            opened->ExifRotateRight();
            EXPECT_EQ(opened->GetSize(), CSize(30, 40));
            // Only a resource with a file name can be updated from it. Either way the rotation
            // must remain: 40 by 30 stays turned to 30 by 40.
            EXPECT_EQ(opened->UpdateLinked(), !opened->GetFileName().IsEmpty());
            EXPECT_EQ(opened->GetSize(), CSize(30, 40));
        }

    // The answer is the small picture stored in the archive, not the large one reduced to fit 99
    // by 99.
    EXPECT_EQ(BitmapResource::GetPreview(Name("new.LVX"), {99, 99}, false)->Size(), CSize(8, 6));
    EXPECT_FALSE(BitmapResource::GetPreview(Name("old.lvx"), {99, 99}, false));
    auto thumbnail = std::make_unique<CDiBitmap>();
    thumbnail->FromHGlobal(Photo(12, 9)->CreateAsDib(), false);
    CSummaryInformation summary;
    summary.SetThumbNail(std::move(thumbnail));
    TCFFStorage storage;
    // This storage holds summary information and no picture. It therefore has a preview, but
    // importing it fails further down.
    ASSERT_TRUE(storage.Open(Name("shown.lvx"), TCFFStorage::modeCreate) && summary.WriteToStorage(storage) &&
                storage.Commit());
    EXPECT_EQ(Distance(BitmapResource::GetPreview(Name("shown.lvx"), {99, 99}, false), Photo(12, 9)), 0);

    CFileFilter::Imported picture;
    const auto            older = CFileFilter::NewFilter(u"Editor", u"S,,lvx,1,0,R");
    EXPECT_EQ(older->FileImport(Name("old.lvx"), picture, nullptr, nullptr), FileFilterResult::Done);
    EXPECT_TRUE(picture->IsKindOf(&CLumvexBitmap::classInfo) && picture->HasContent());
    EXPECT_EQ(older->FileImport(Name("shown.lvx"), picture, nullptr, nullptr), FileFilterResult::Failed);
}

TEST_F(Editing, ALinkedDocumentIsOpenedSavedAndClosedTwice) {
    // The callbacks are passed without captures, so what they touch must be static; both are set
    // anew on each run.
    static LumvexResource* picture;
    static int             closings;
    PutNewer("a.lvx", 40);
    LumvexResource linked;
    picture  = &linked;
    closings = 0;
    ASSERT_TRUE(linked.LinkFile(Name("a.lvx")));
    T2DPolyDblCurve crop;
    // The clip covers 8 to 16 of a width of 40. Once the picture is 55 wide it must cover 8 * 55 /
    // 40 = 11 to 16 * 55 / 40 = 22, with the height of 30 unchanged.
    crop.curves.emplace_back().points = {{8, 0}, {16, 30}};
    crop.curves[0].kinds.resize(2);
    linked.SetClipArea(&crop);

    Substitute editor;
    editor.onSave = [&] { PutNewer("a.lvx", 55); };
    std::vector<std::function<void()>> posted;
    // Posted work is collected instead of run, so the test decides when an event takes effect.
    const Setting                      loop(Host().post, [&](auto work) { posted.push_back(work); });
    server.SetClosedCallback(1, [](intptr_t context, COleDynamicDispatchDriver* closed, int flag) {
        // The substitute sends 7 as its flag, so the context must be 2: the one given with the
        // saved callback below, which replaces the 1 given here.
        EXPECT_EQ(context * flag, 14);
        EXPECT_GT(closed->GetRefCount(), 0);
        ++closings;
    });
    server.SetSavedCallback(2, [](intptr_t, COleDynamicDispatchDriver*, int) { picture->UpdateLinked(); });

    ASSERT_TRUE(server.Connect());
    auto opened = server.OpenDocument(Name("a.lvx"), true);
    // Giving up the connection must not close the document, which is still counted and found by
    // its path.
    server.Disconnect();
    EXPECT_EQ(server.GetOpenDocumentCount(), 1);
    EXPECT_EQ(server.GetDocumentPathName(server.IsDocumentOpen(Name("a.lvx"))), Name("a.lvx"));
    EXPECT_FALSE(server.IsDocumentOpen(Name("A.lvx")));
    EXPECT_TRUE(server.Show(true) && server.SetTitle(opened, u"Lake") && server.SaveDocument(opened));
    // The save has already made the file 55 wide, but the event still waits in the posted work.
    EXPECT_EQ(linked.GetSize().cx, 40);
    posted.back()();
    EXPECT_EQ(linked.GetSize().cx, 55);
    EXPECT_EQ(linked.GetClipArea()->curves.at(0).GetBBox(), T2DDblRect(11, 22, 0, 30));
    EXPECT_FALSE(linked.NeedUpdate());

    EXPECT_TRUE(server.CloseDocument(std::move(opened)));
    // A second notice for the same document, raised on the sink that the substitute kept; the
    // callback must be reached for it too.
    static_cast<LumvexEventSink&>(*editor.lastSink).OnClose(7);
    editor.lastSink = nullptr;
    posted.back()();
    EXPECT_EQ(closings, 2);
    EXPECT_EQ(editor.things, 0);
    EXPECT_THAT(editor.calls, ElementsAre("Show", "Title", "Save", "Close"));
}

TEST_F(Editing, AConnectionThatFailsHalfWayIsNone) {
    // No substitute is installed yet, so there is nothing to connect to, and the calls that follow
    // must simply fail.
    EXPECT_FALSE(server.Connect());
    EXPECT_FALSE(server.Show(true) || server.OpenDocument(u"a", false) || server.SaveDocument(nullptr));
    server.Disconnect();

    Substitute editor;
    editor.failing = "Documents";
    // The application object has been made by the time its list of documents fails. The second
    // attempt shows that the half-made connection is not taken for a whole one, and the count that
    // the object was released.
    EXPECT_FALSE(server.Connect() || server.Connect());
    EXPECT_EQ(editor.things, 0);
    editor.failing = "Open";
    EXPECT_TRUE(server.Connect());
    EXPECT_FALSE(server.OpenDocument(u"a", false));
    server.Disconnect();

    // The path is configured in quotation marks, as a command line needs them, and is answered
    // without.
    PhotoEditor().path = u"\"/opt/photo editor\"";
    PhotoEditor().icon = [](int size) { return Photo(size, size); };
    EXPECT_EQ(server.GetFullPathToServer(), u"/opt/photo editor");
    EXPECT_EQ(server.LoadIconFromServer(16)->Width(), 16);
    EXPECT_FALSE(server.LoadIconFromServer(32));
}

TEST_F(Editing, ADocumentThatIsTooOldIsConvertedWhenTheUserAgrees) {
    std::vector<unsigned> messages;
    int                   answer = IDNO;
    // The handler reads the answer when it is called, so changing the variable changes what the
    // user says from then on.
    const Setting         user(Host().ask,
                               [&](const CString&, int, unsigned id) { return messages.push_back(id), answer; });
    Run("echo too old > a.lvx");
    LumvexResource picture;
    // Without an editor a conversion is impossible, so the load fails and does not count as
    // cancelled by the user.
    EXPECT_FALSE(picture.EmbedFile(Name("a.lvx")) || picture.GetUserCancelled());

    Substitute editor;
    EXPECT_TRUE(!picture.EmbedFile(Name("a.lvx")) && picture.GetUserCancelled());
    answer         = IDYES;
    editor.failing = "Save";
    EXPECT_TRUE(!picture.LinkFile(Name("a.lvx")) && picture.GetUserCancelled());
    // Message 18 comes once for the refusal and once for the consent; 19 follows the Save that
    // failed.
    EXPECT_THAT(messages, ElementsAre(18, 18, 19));

    editor.failing.clear();
    editor.onSave = [&] { PutOlder("a.lvx", 40); };
    EXPECT_TRUE(picture.EmbedFile(Name("a.lvx")) && !picture.GetUserCancelled());
    // The first Close belongs to the attempt whose Save threw: the document is closed even then.
    // The other two are the successful conversion.
    EXPECT_THAT(editor.calls, ElementsAre("Close", "Save", "Close"));
    const auto bytes = Get("a.lvx");

    // One that the user has open stays open; and a save that brings nothing loses nothing.
    Run("echo too old > a.lvx");
    editor.onSave = {};
    // The document is put into the editor's list beforehand, so the server finds it open. That the
    // last command is Save and not Close shows that it was left so.
    editor.open.push_back(new Substitute::Thing(editor, Name("a.lvx")));
    EXPECT_FALSE(picture.UpdateLinked());
    EXPECT_EQ(editor.calls.back(), "Save");
    EXPECT_EQ(BytesOf(picture), bytes);
}

// Else every drawing of the page would ask.
TEST_F(Editing, NobodyIsAskedWhenADamagedDocumentIsDrawnOrLoadedQuietly) {
    int           questions = 0;
    const Setting user(Host().ask, [&](const CString&, int, unsigned) { return ++questions, IDNO; });
    Substitute    editor;
    PutOlder("a.lvx", 40);
    LumvexResource linked;
    ASSERT_TRUE(linked.LinkFile(Name("a.lvx")));
    // Without its bitmap the resource has to read the file again when it is next drawn, and that
    // file is now too old.
    linked.Unload();
    Run("echo too old > a.lvx");
    for (int drawing = 0; drawing < 2; ++drawing)
        EXPECT_FALSE(linked.GetBitmap(true));
    EXPECT_FALSE(filters.Load(Name("a.lvx"), GUID(), true));
    EXPECT_EQ(questions, 0);
    // Updating and embedding are explicit requests, so each of them asks exactly once.
    EXPECT_FALSE(linked.UpdateLinked());
    EXPECT_EQ(questions, 1);
    BitmapResource embedded;
    EXPECT_FALSE(embedded.EmbedFile(Name("a.lvx"), nullptr));
    EXPECT_EQ(questions, 2);
}

// Nothing is expected of the results, since a damaged file may still be readable; the test passes
// when every call returns.
TEST_F(Editing, HostileDocumentsAreRefusedOrRead) {
    PutNewer("new.lvx", 4);
    PutOlder("old.lvx", 4);
    FilterLumvex filter;
    for (const char* name : {"new.lvx", "old.lvx"})
        ForEachDamaged(Get(name), 500, [&](const std::vector<BYTE>& bytes) {
            ImageInfo image;
            filter.GetInfo(bytes, image, nullptr, nullptr);
            LumvexResource().LoadBitmapFromBuffer(bytes);
        });
}

} // namespace
} // namespace test
