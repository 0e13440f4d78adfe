/*
 * Checks the archive format by writing objects into memory with test::Archived and reading the
 * bytes back through Load, which turns an archive exception into its cause. Fill owns its colour
 * and Link shares its successor, so the two cover different kinds of pointer; Frame, from the
 * examples, provides nested graphs. The first tests fix the exact bytes, object identity and file
 * position, the later ones require that loops, wrong classes, overlong chains and damaged bytes
 * are refused.
 */
#include "platform/base/Host.h"
#include "platform/objects/File.h"
#include "platform/objects/Persist.h"
#include "tests/objects/Examples.h"
#include "tests/support/Archives.h"
#include "tests/support/Files.h"

#include <gmock/gmock.h>

namespace {

class Fill : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(Fill)
public:
    std::unique_ptr<Col> colour;

    void Serialize(CArchive& archive) override {
        // Both branches must handle the same items in the same order, as the bytes carry no field
        // names.
        if (archive.IsStoring())
            archive.WriteOwned(colour.get());
        else
            colour = archive.ReadOwned<Col>();
    }
};

TOVIX_CLASS_IMPL(Fill, nullptr, 10)

// Lies in pointer records
class Link : public CObject, public Kernel::CRefCount {
    TOVIX_CLASS(Link)
public:
    Kernel::CPtr<Link> next;

    void Serialize(CArchive& archive) override {
        if (archive.IsStoring())
            Persist::WritePointer(archive, next.get());
        else
            next = Persist::ReadShared<Link>(archive);
    }
};

TOVIX_CLASS_IMPL(Link, nullptr, 1)

// 0, or the cause of the exception
template <class Reader>
int Load(const std::vector<BYTE>& bytes, Reader read) try {
    // The handler belongs to the whole function, so archive and file are already destroyed when it
    // runs. Exceptions of other types pass through and fail the calling test.
    CMemFile file(bytes.data(), bytes.size());
    CArchive archive(&file, CArchive::load);
    read(archive);
    return 0;
} catch (const CArchiveException& error) {
    return error.m_cause;
}

void ReadFrame(CArchive& archive) { archive.ReadShared<Frame>(); }

} // namespace

TEST(Archive, HasTheBytesOfTheClassLibrary) {
    // Classes and objects share one numbering: class Fill is 1 and the object 2. Writing it again
    // therefore adds just 2, 0, and the null pointer adds 0, 0. The colour 0x112233 lies with its
    // lowest byte first.
    const std::vector<BYTE> expected = {0xFF, 0xFF, 10, 0,    4,    0,    'F', 'i',  'l',  'l',  0xFF, 0xFF,
                                        10,   0,    3,  0,    'C',  'o',  'l', 0x33, 0x22, 0x11, 0,    2,
                                        0,    0,    0,  0xFF, 0xFE, 0xFF, 2,   'A',  0,    0xF1, 0};
    const auto              fill     = Kernel::MakePtr<Fill>();
    fill->colour                     = std::make_unique<Col>(0x112233);
    EXPECT_EQ(expected, test::Archived([&](CArchive& archive) {
                  for (const Fill* object : {fill.get(), fill.get(), static_cast<Fill*>(nullptr)})
                      archive.WriteObject(object);
                  archive << CString(u"A\u00f1");
              }));
    EXPECT_EQ(0, Load(expected, [](CArchive& archive) {
                  const auto first = archive.ReadShared<Fill>();
                  EXPECT_EQ(first->colour->rgb, 0x112233u);
                  EXPECT_EQ(archive.ReadShared<Fill>(), first);
                  EXPECT_EQ(archive.ReadShared<Fill>(), nullptr);
                  CString text;
                  archive >> text;
                  EXPECT_EQ(text, u"A\u00f1");
                  EXPECT_EQ(archive.Left(), 0u);
              }));
}

// What each holds stands at the same address.
TEST(Archive, LocalsMayFollowEachOther) {
    const auto bytes = test::Archived([](CArchive& archive) {
        for (const DWORD rgb : {1, 2}) {
            // Each pass destroys its Fill, so the next may stand at the same address. An archive
            // that knew objects by address alone would store the second as a reference to the
            // first, and 1 would be read twice.
            Fill fill;
            fill.colour = std::make_unique<Col>(rgb);
            archive.WriteObject(&fill);
        }
    });
    EXPECT_EQ(0, Load(bytes, [](CArchive& archive) {
                  EXPECT_EQ(archive.ReadShared<Fill>()->colour->rgb, 1u);
                  EXPECT_EQ(archive.ReadShared<Fill>()->colour->rgb, 2u);
              }));
}

TEST(Archive, KeepsTextsOfEveryLengthForm) {
    // The lengths lie around the limits where the count grows from one byte to a word and then to
    // a double word. 0xFFFE cannot be a word count, because 0xFF, 0xFE, 0xFF introduces a wide
    // text.
    for (const size_t length : {0, 254, 255, 0xFFFD, 0xFFFE, 0xFFFF, 70000}) {
        const auto bytes = test::Archived([&](CArchive& archive) {
            archive << CString(length, u'\u4e2d');
            archive.WriteNarrow(std::string(length, '\x80'));
        });
        CString    wide, narrow;
        ASSERT_EQ(0, Load(bytes, [&](CArchive& archive) { archive >> wide >> narrow; }));
        // The narrow byte 0x80 comes back as the euro sign, its meaning in code page 1252.
        // Comparing inside EXPECT_TRUE keeps a failure from printing the long texts.
        EXPECT_TRUE(wide == CString(length, u'\u4e2d') && narrow == CString(length, u'\u20ac')) << length;
    }
}

TEST(Archive, SharesObjectsBeyondTheShortNumbers) {
    Frame many;
    // Every frame takes a number, so 40000 of them pass 0x7FFF, the most that fits beside the
    // class bit in a word.
    for (int i = 0; i < 40000; ++i)
        many.inner.push_back(Kernel::MakePtr<Frame>());
    many.inner.push_back(MakeExample()); // brings its class Col late
    many.inner.push_back(many.inner.back());

    Kernel::CPtr<Frame> read;
    ASSERT_EQ(0, Load(test::Archived([&](CArchive& archive) { archive.WriteObject(&many); }),
                      [&](CArchive& archive) { read = archive.ReadShared<Frame>(); }));
    EXPECT_TRUE(*read == many);
    // Equal contents would not be enough: the second entry was written as a reference and must
    // lead to the same object.
    EXPECT_EQ(read->inner[40000], read->inner[40001]);
}

TEST(Archive, LeavesTheFileWhereItStands) {
    CMemFile file("abcdef", 6);
    WORD     first;
    // The temporary archive ends with this statement. It may have read ahead, so its destructor
    // has to set the file back to just behind the 2 bytes taken.
    CArchive(&file, CArchive::load) >> first;
    EXPECT_EQ(file.GetPosition(), 2u);
}

TEST(Archive, TheLogTellsThatItsFileWasClosedBeforeIt) {
    const test::TempFolder folder;
    std::string            log;
    Host().log = [&](std::string_view text) { log += text; };
    {
        CFile    file(folder.Name("document"), CFile::modeCreate | CFile::modeWrite);
        CArchive archive(&file, CArchive::store);
        archive << DWORD(1);
        // The value still waits in the archive's buffer. The archive is destroyed after this,
        // finds its file closed and can only log the loss.
        file.Close();
    }
    Host().log = nullptr;
    EXPECT_THAT(log, testing::StartsWith("The end of an archive was not written: "));
}

TEST(Archive, HostileGraphsAreRefused) {
    const auto looped = Kernel::MakePtr<Frame>();
    looped->inner     = {looped};
    EXPECT_EQ(CArchiveException::badIndex,
              Load(test::Archived([&](CArchive& archive) { archive.WriteObject(looped.get()); }), ReadFrame));
    // Breaks the loop, as a frame that holds a reference to itself would never be freed.
    looped->inner.clear();

    const Col  colour;
    const auto twice = test::Archived([&](CArchive& archive) {
        archive.WriteObject(&colour);
        archive.WriteObject(&colour);
    });
    EXPECT_EQ(CArchiveException::badClass, Load(twice, ReadFrame));
    // The second record refers back to the first object, which already has its one owner.
    EXPECT_EQ(CArchiveException::badIndex, Load(twice, [](CArchive& archive) {
                  archive.ReadOwned<Col>();
                  archive.ReadOwned<Col>();
              }));

    auto deep = Kernel::MakePtr<Frame>();
    for (int depth = 2; depth <= 128; ++depth) {
        const auto outer = Kernel::MakePtr<Frame>();
        // The old chain moves into outer, which becomes the new deep, so depth is the number of
        // nested frames.
        outer->inner     = {std::exchange(deep, outer)};
        ASSERT_EQ(
            0, Load(test::Archived([&](CArchive& archive) { archive.WriteObject(deep.get()); }), ReadFrame));
    }
}

// Freeing a long chain would overflow the stack, also when each link was written by itself.
TEST(Archive, HostileChainsCountTheirDepthThroughReferences) {
    constexpr size_t                 deepest = 128;
    std::vector<Kernel::CPtr<Frame>> frames(deepest + 1);
    std::vector<Kernel::CPtr<Link>>  links(deepest + 1);
    for (size_t i = 0; i <= deepest; ++i) {
        frames[i]        = Kernel::MakePtr<Frame>();
        links[i]         = Kernel::MakePtr<Link>();
        // Entry i heads a chain of i + 1 frames, which makes the last one 129 deep, one more than
        // allowed.
        frames[i]->inner = {i ? frames[i - 1] : nullptr};
        links[i]->next   = i ? links[i - 1] : nullptr;
    }
    const auto check = [&](auto write, auto read) {
        const auto store = [&](size_t first, size_t end) {
            return test::Archived([&](CArchive& archive) {
                for (size_t i = first; i < end; ++i)
                    write(archive, i);
            });
        };
        const auto load = [&](const std::vector<BYTE>& bytes) {
            return Load(bytes, [&](CArchive& archive) {
                while (archive.Left())
                    read(archive);
            });
        };
        // Not nested, the links are written one by one from the innermost, each referring to the
        // one before; nested, the outermost brings the whole chain along. Both ways 128 must pass
        // and 129 must throw.
        for (const bool nested : {false, true}) {
            EXPECT_EQ(load(store(nested ? deepest - 1 : 0, deepest)), 0);
            EXPECT_THROW(store(nested ? deepest : 0, deepest + 1), CArchiveException);
        }

        // One link more than the writer allows: its numbers go on as those of the last two did.
        std::vector<BYTE> bytes = store(0, deepest);
        const size_t      each  = bytes.size() - store(0, deepest - 1).size();
        // Continues each byte by the step between the last two records: 10 and 12 give 14, while 3
        // and 3 stay 3. This needs records of equal size and no carry from one byte into the next.
        for (size_t i = 0; i < each; ++i)
            bytes.push_back(BYTE(2 * bytes[bytes.size() - each] - bytes[bytes.size() - 2 * each]));
        EXPECT_EQ(load(bytes), CArchiveException::genericException);
    };
    check([&](CArchive& archive, size_t i) { archive.WriteObject(frames[i].get()); }, ReadFrame);
    check([&](CArchive& archive, size_t i) { Persist::WritePointer(archive, links[i].get()); },
          Persist::ReadShared<Link>);
}

TEST(Archive, HostileBytesEndInAnExceptionAtWorst) {
    const auto example = MakeExample();
    example->name      = u"A";
    const auto good    = test::Archived([&](CArchive& archive) { archive.WriteObject(example.get()); });
    ASSERT_EQ(0, Load(good, ReadFrame));
    for (size_t at = 0; at < good.size(); ++at) {
        // Every shorter piece, the empty one included, must report the end of the file and nothing
        // else.
        ASSERT_EQ(CArchiveException::endOfFile, Load({good.begin(), good.begin() + at}, ReadFrame));
        std::vector<BYTE> changed = good;
        for (int value = 0; value < 256; ++value) {
            changed[at] = BYTE(value);
            // The cause does not matter here, as a changed byte may still be valid; only an
            // exception of another type would fail the test.
            Load(changed, ReadFrame);
        }
    }
}
