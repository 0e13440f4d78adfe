/*
 * Tests the property tree and the field lists by saving graphs of frames as XML, with or without a
 * zip archive around it, and reading them back. SaveDocument and LoadDocument take the way through
 * an archive, Write and Read the way through plain text. In both, a session owns the named trees,
 * called forks, and an object may ask to be kept in a fork of its own. Later tests feed in damaged
 * or ill-formed input, which has to end in a null result and not in a crash or a wrong graph.
 */
#include "platform/base/Host.h"
#include "platform/base/Text.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/PropertyArchives.h"
#include "tests/objects/Examples.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"

#include <gmock/gmock.h>

using Kernel::CPtr;
using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

// Of one name: only the first can be read, and what is saved under another.
namespace host {
struct Note : TCObject {
    TOVIX_CLASS(Note)
};
TOVIX_CLASS_IMPL(Note, nullptr, 1)
} // namespace host
namespace other {
struct Note : TCObject {
    TOVIX_CLASS(Note)
};
TOVIX_CLASS_IMPL(Note, nullptr, 1)
} // namespace other
namespace archived {
struct Note : TCObject {
    TOVIX_CLASS(Note)
};
TOVIX_CLASS_IMPL(Note, nullptr, 1)
} // namespace archived
namespace renamed {
struct Note : TCObject {
    TOVIX_CLASS(Note)
    const char* GetOutputRuntimeClassName() const override { return "Remark"; }
};
TOVIX_CLASS_IMPL(Note, nullptr, 1)
} // namespace renamed

// The length is given because the data starts with a zero byte. The 13 bytes are four leading
// ones, the eight of the word with its space, and the closing null.
const Kernel::RefRawData block("\0\1\2\xFF picture", 13);

// Packs the frame and two equal blobs into an archive in memory and returns its bytes. The order
// matters: the session needs its archive before blobs are saved, and the forks are written before
// the archive is closed.
std::vector<BYTE> SaveDocument(const CPtr<Frame>& frame) {
    CMemFile             file;
    TCCompressionArchive archive;
    archive.NewArchive(&file);
    archive.AddFile("thumb.png", "thumb", 5);

    const auto      session = TCClassPropertySession::Create();
    IClassProperty* root    = session->GetFork("document", true);
    session->SetMarshall(&archive);
    EXPECT_TRUE(CP_SaveObject(root, "frame", frame));
    // The extension tries to climb out of the data folder. Both blobs hold the same bytes, and the
    // test that lists the archive finds one member for them, data/1.png.
    CP_SaveBlob(root, "first", &block, "../png");
    CP_SaveBlob(root, "second", &block, "png");
    // The two forks are the document and "resources", which the shared frame of MakeExample names
    // as its own.
    EXPECT_EQ(session->XMLSaveAllUsedForksToArchive(), 2);
    EXPECT_TRUE(archive.CloseArchive());
    return file.Detach();
}

// Undoes SaveDocument. The result is null if the archive, its trees or the second blob do not come
// back as they were, so a frame that is returned vouches for the blob as well.
CPtr<Frame> LoadDocument(const std::vector<BYTE>& bytes) {
    CMemFile             file(bytes.data(), bytes.size());
    TCCompressionArchive archive;
    const auto           session = TCClassPropertySession::Create();
    session->SetMarshall(&archive);
    if (!archive.OpenArchive(&file) || !session->XMLLoadAllForksFromArchive() ||
        !session->GetFork("document", false))
        return nullptr;
    CPtr<Frame> frame;
    CP_LoadObject(session->GetFork("document", false), "frame", frame);
    const auto blob = CP_LoadBlob(session->GetFork("document", false), "second");
    return blob && *blob == block ? frame : nullptr;
}

// Reads a frame from the root element itself, which is why no member name is passed and the
// element may have any name. It silences the log and leaves it so; a test that wants to see
// messages sets its own callback afterwards.
CPtr<Frame> Read(std::string_view xml) {
    Host().log          = [](std::string_view) {};
    const auto  session = TCClassPropertySession::Create();
    CPtr<Frame> frame;
    if (session->ReadProperties("document", xml))
        CP_LoadObject(session->GetFork("document", false), nullptr, frame);
    return frame;
}

// Returns the text of the document fork alone. A frame that names another fork is not spelt out in
// it.
std::string Write(const Frame& frame, bool withDefaults = false) {
    const auto session    = TCClassPropertySession::Create();
    session->saveDefaults = withDefaults;
    session->CreateProperty("document")->WriteObject("Frame", &frame);
    return session->WriteProperties("document");
}

} // namespace

TEST(PropertyTree, KeepsAGraphInAZipThatOtherProgramsRead) {
    const CPtr<Frame>       frame = MakeExample();
    const std::vector<BYTE> bytes = SaveDocument(frame);
    const CPtr<Frame>       read  = LoadDocument(bytes);
    ASSERT_TRUE(read);
    EXPECT_TRUE(*read == *frame);
    // The name is marked NotCompared, so the equality above says nothing about it.
    EXPECT_EQ(read->name, frame->name);
    // Both places must hold one and the same object, not two equal ones.
    EXPECT_EQ(read->inner[0], read->inner[2]);
    // Saving the same graph again gives the same bytes, so nothing like the time of saving may get
    // into the archive.
    EXPECT_EQ(SaveDocument(frame), bytes);

    const test::TempFolder folder;
    const std::string      zip = folder.Path("a.zip");
    test::WriteFile(zip, bytes);
    EXPECT_EQ(test::Run("unzip -t " + zip).status, 0);
    // The forks are listed ahead of thumb.png, although that was added before them.
    EXPECT_EQ(test::Run("unzip -Z1 " + zip).output, "document\nresources\ndata/1.png\nthumb.png\n");
    for (const char* fork : {" document", " resources"})
        EXPECT_EQ(test::Run("unzip -p " + zip + fork + " | xmllint --noout -").output, "");
}

TEST(PropertyTree, ForksOfAnyNameLieBesideTheMembersOfOtherPrograms) {
    // Writes four forks whose names hold a space, a dot, a slash and an umlaut, each with its own
    // name as an attribute, and puts the given members beside them.
    const auto save = [](const std::vector<std::pair<const char*, std::string>>& others) {
        CMemFile             file;
        TCCompressionArchive archive;
        archive.NewArchive(&file);
        const auto session = TCClassPropertySession::Create();
        for (const char* name : {"page 1", "page.1", "page/1", "Seite \u00fc"})
            session->CreateProperty(name)->AddAttribute("name", name);
        EXPECT_EQ(SaveAsXMLToArchive(*session, archive), true);
        for (const auto& [name, content] : others)
            archive.AddFile(name, content.data(), content.size());
        archive.CloseArchive();
        return file.Detach();
    };
    // Returns the name attribute of one fork. If the fork is not found, value stays as it was made
    // and the text is empty.
    const auto load = [](const std::vector<BYTE>& bytes, const char* fork) {
        CMemFile             file(bytes.data(), bytes.size());
        TCCompressionArchive archive;
        const auto           session = TCClassPropertySession::Create();
        CVariant             value;
        archive.OpenArchive(&file);
        if (const IClassProperty* root = GetFromXMLInArchive(*session, fork, archive))
            root->GetAttribute("name", value);
        return value.text;
    };
    // The element <x name='w'/> in UTF-16 with a byte order mark, low byte first. The s suffix
    // keeps the zero bytes, at which a plain literal would end.
    const std::string       wide = "\xFF\xFE<\0x\0 \0n\0a\0m\0e\0=\0'\0w\0'\0/\0>\0"s;
    const std::vector<BYTE> bytes =
        save({{"mimetype", "application/x-page"}, {"VERSION", ""}, {"wide", wide}});
    for (const char* name : {"page 1", "page.1", "page/1", "Seite \u00fc"})
        EXPECT_EQ(load(bytes, name), name);
    EXPECT_EQ(load(bytes, "wide"), "w");
    // A member that starts like XML but breaks off spoils the whole load, even for a fork that is
    // intact.
    EXPECT_EQ(load(save({{"broken", "\n <page"}}), "page 1"), "") << "a tree that is damaged";
}

TEST(PropertyTree, ASessionThatIsSavedAgainForgetsWhatNothingNames) {
    const auto session = TCClassPropertySession::Create();
    const auto outer = Kernel::MakePtr<Frame>(), first = Kernel::MakePtr<Frame>(),
               inner = Kernel::MakePtr<Frame>(), other = Kernel::MakePtr<Frame>();
    for (const auto& [frame, name] : {std::pair(first, u"first"), {inner, u"inner"}, {other, u"other"}}) {
        frame->name = name;
        frame->fork = "frames";
    }
    // The second frame can be reached through the first alone, so it has to vanish together with
    // it.
    first->inner    = {inner};
    const auto save = [&] {
        TCCompressionArchive archive;
        archive.NewArchive();
        // Has to be set for each save, because the archive lives no longer than this call.
        session->SetMarshall(&archive);
        session->CreateProperty("document")->WriteObject("Frame", outer.get());
        EXPECT_TRUE(session->XMLSaveAllUsedForksToArchive());
        const auto frames = archive.Extract("frames");
        return frames ? std::string(reinterpret_cast<const char*>(frames->GetData()), frames->GetSize()) : "";
    };
    // Written once and not again: this tree is what keeps the third frame in the "frames" fork
    // through both saves.
    session->CreateProperty("master")->WriteObject("Frame", other.get());
    outer->inner = {first};
    EXPECT_THAT(save(), testing::AllOf(HasSubstr("first"), HasSubstr("inner"), HasSubstr("other")));
    // Now no tree leads to the first frame. What the first save put into the fork for it and its
    // inner frame must not linger.
    outer->inner.clear();
    EXPECT_THAT(save(), testing::AllOf(Not(HasSubstr("first")), Not(HasSubstr("inner")), HasSubstr("other")));
}

TEST(PropertyTree, AmongManyMembersTheFirstOfEachNameIsFound) {
    const auto      session = TCClassPropertySession::Create();
    IClassProperty* root    = session->CreateProperty("a");
    const auto      add     = [&](int number, int value) {
        CP_SaveType(root->AddProperty(FormatA("m%d", number).c_str()), "value", value);
    };
    const auto find = [&](int number) {
        // Gives -1 for a member that is missing or has no readable value, a number that no member
        // is given.
        const IClassProperty* member = root->GetChild(FormatA("m%d", number).c_str());
        int                   value  = -1;
        return member && CP_LoadType(member, "value", value) ? value : -1;
    };
    for (int i = 0; i < 100; ++i)
        add(i, i);
    EXPECT_EQ(find(70), 70);
    // Asked before m100 exists, so that a miss which was remembered would show when it is added
    // and looked up again below.
    EXPECT_EQ(find(100), -1);
    // A second m70 with the value 1. The lookup must go on finding the first, with 70.
    add(70, 1);
    add(100, 2);
    EXPECT_EQ(find(70), 70);
    EXPECT_EQ(find(100), 2);
}

TEST(PropertyTree, KeepsBlobsInTheTextWithoutAnArchive) {
    const auto      session = TCClassPropertySession::Create();
    IClassProperty* root    = session->CreateProperty("a");
    // Without an archive the bytes become Base64 behind an equals sign. One byte needs two signs
    // of padding, two bytes need one, and an empty blob is the bare equals sign, which still loads
    // as a blob of no bytes.
    for (const auto& [text, expected] :
         {std::pair{"", "="}, {"f", "=Zg=="}, {"fo", "=Zm8="}, {"foobar", "=Zm9vYmFy"}}) {
        const Kernel::RefRawData bytes(text, strlen(text));
        CP_SaveBlob(root, "b", &bytes, "bin");
        EXPECT_EQ(session->WriteProperties("a"), std::string("<a b=\"") + expected + "\" />\n");
        EXPECT_TRUE(*CP_LoadBlob(root, "b") == bytes);
    }
    // The asterisk is not in the Base64 alphabet, so the whole blob is refused rather than read in
    // part.
    root->AddAttribute("b", "=Z*==");
    EXPECT_FALSE(CP_LoadBlob(root, "b"));
}

TEST(FieldList, LeavesDefaultsOutAndTakesThemForWhatIsMissingOrUnreadable) {
    Frame frame;
    EXPECT_EQ(Write(frame), "<document _class=\"Frame\" />\n");
    // The field is called "own name", and a space cannot stand in an XML name, so it is written as
    // its code, 0020.
    EXPECT_NE(Write(frame, true).find(R"(width="1000" corner="Sharp" place="0 0" own_x0020_name="")"),
              std::string::npos);
    // Each value fails for its own reason: -1 breaks the rule that width is at least 0, nan fails
    // the same comparison, Wavy is no name of a corner, and the places lack a number or have text
    // behind one. The fields then keep their defaults.
    for (const char* attributes : {"", "width='-1' corner='Wavy' place='7'", "width='nan' place='7 x'"}) {
        const CPtr<Frame> read = Read(std::string("<a _class='Frame' ") + attributes + "/>");
        EXPECT_TRUE(read && *read == frame) << attributes;
    }
}

TEST(FieldList, CopiesComparesAndTweens) {
    const CPtr<Frame> example = MakeExample();
    const auto&       list    = Frame::Fields();

    Frame copy;
    // Looks covers corner and colour, so these two are copied and the rest of the frame keeps its
    // defaults.
    list.CopyMasked(copy, *example, Frame::Looks);
    // Width matches too, though it was not copied: the example leaves it at 1000, as a new frame
    // does.
    EXPECT_TRUE(list.EqualMasked(copy, *example, Frame::Looks | Frame::Width));
    // The colour has one owner, so copying makes a new object and does not share the pointer.
    EXPECT_NE(copy.colour, example->colour);
    EXPECT_FALSE(copy == *example);

    list.Copy(copy, *example);
    // Within the tolerance of 1e-6, and the name is not compared, so the two still count as equal.
    copy.width += 1e-7;
    copy.name = u"other";
    EXPECT_TRUE(copy == *example);
    copy.colour->rgb = 1;
    EXPECT_FALSE(copy == *example);

    // Halfway between 1000 and 0.1 lies 500.05. The place runs from (-3, 72000) to (0, 0), and its
    // -1.5 becomes -1. The corner is not marked as Tweened and stays Round.
    list.Tween(copy, *example, *example->inner[0], 0.5);
    EXPECT_DOUBLE_EQ(copy.width, 500.05);
    EXPECT_EQ(copy.place, CPoint(-1, 36000));
    EXPECT_EQ(copy.corner, Corner::Round);
}

TEST(PropertyTree, HostileGraphsAreRefused) {
    // Wraps the items in an outer frame with the id 9, so an item that refers to 9 would hold its
    // own holder.
    const auto holding = [](const std::string& items) {
        return "<a _class='Frame' _id='9'><inner>" + items + "</inner></a>";
    };
    const std::string owner = "<item _class='Frame'><colour _class='Col' _id='1'/></item>";
    ASSERT_TRUE(Read(holding(owner)));
    // A reference may come before the element that it names.
    EXPECT_TRUE(Read(holding("<item _class='Frame' _ref='2'/><item _class='Frame' _id='2'/>")));

    // In turn: a colour claimed by a second owner, a frame inside itself, an id that nothing has,
    // a class that does not fit, and a class that is unknown. One bad item refuses the whole
    // graph.
    for (const std::string& items :
         {owner + "<item _class='Frame'><colour _class='Col' _ref='1'/></item>",
          std::string("<item _class='Frame' _ref='9'/>"), std::string("<item _class='Frame' _ref='5'/>"),
          std::string("<item _class='Col'/>"), std::string("<item _class='Nobody'/>")})
        EXPECT_FALSE(Read(holding(items))) << items;

    // Nested 100000 deep, which would exhaust the stack if each level took a call. With the
    // reference in front, the depth must also be survived while looking for an id that is nowhere.
    std::string deep;
    for (int i = 0; i < 100000; ++i)
        deep += "<item _class='Frame'><inner>";
    for (int i = 0; i < 100000; ++i)
        deep += "</inner></item>";
    EXPECT_FALSE(Read(holding("<item _class='Frame' _ref='2'/>" + deep)));
    EXPECT_FALSE(Read(holding(deep)));

    // Side by side, but each holds the one before
    std::string chain = "<item _class='Frame' _id='1002'/>";
    // The first item is at depth 2, below the outer frame. The item for depth 3 has the id 1003
    // and refers to 1002, and so on. The text stays flat, so the depth shows when references are
    // followed: 256 levels load and 257 do not.
    for (int depth = 3; depth <= 257; ++depth) {
        chain += "<item _class='Frame' _id='" + std::to_string(1000 + depth) +
                 "'><inner><item _class='Frame' _ref='" + std::to_string(999 + depth) + "'/></inner></item>";
        ASSERT_EQ(bool(Read(holding(chain))), depth <= 256);
    }
}

TEST(PropertyTree, HostileBytesFailTheLoadAtWorst) {
    const CPtr<Frame> frame = MakeExample();
    test::ForEachDamaged(SaveDocument(frame), 3000, [&](const std::vector<BYTE>& bytes) {
        Host().log = [](std::string_view) {};
        if (const CPtr<Frame> read = LoadDocument(bytes)) {
            EXPECT_TRUE(*read == *frame); // checksums let nothing else through
        }
    });

    // Without a fork of its own the shared frame is written into the document, so its text too
    // goes through the damage below.
    frame->inner[0]->fork = nullptr;
    const std::string xml = Write(*frame);
    ASSERT_TRUE(Read(xml));
    // Cuts the text at each position and puts all 256 values at each position. Many results are
    // still valid, so nothing is compared; Read just has to return.
    for (size_t at = 0; at < xml.size(); ++at) {
        Read(xml.substr(0, at));
        std::string changed = xml;
        for (int value = 0; value < 256; ++value) {
            changed[at] = char(value);
            Read(changed);
        }
    }
}

TEST(PropertyTree, AClassThatCannotBeReadIsLoggedOnce) {
    std::vector<std::string> log;
    Host().log         = [&](std::string_view text) { log.emplace_back(text); };
    const auto session = TCClassPropertySession::Create();
    const auto save = [&](auto note) { return CP_SaveObject(session->CreateProperty("page"), "note", note); };
    // Neither gives cause for a message: the first is the class that the name finds, the second is
    // saved as "Remark".
    EXPECT_TRUE(save(std::make_unique<host::Note>()) && save(std::make_unique<renamed::Note>()));
    EXPECT_TRUE(log.empty());
    // Saving succeeds both times although the object could not be read back, and the second time
    // adds no message.
    EXPECT_TRUE(save(std::make_unique<other::Note>()) && save(std::make_unique<other::Note>()));
    EXPECT_THAT(log, testing::ElementsAre(HasSubstr("TOVIX_CLASS_IMPL(app::Note, ...)")));

    // A class of its own, because other::Note has had its one message. The binary archive has to
    // report it as well, which makes two entries.
    const archived::Note note;
    test::Archived([&](CArchive& archive) { archive.WriteOwned(&note); });
    EXPECT_EQ(log.size(), 2);
    // The callback refers to the local log, so it may not stay behind.
    Host().log = nullptr;
}
