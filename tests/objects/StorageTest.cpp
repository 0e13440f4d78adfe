/*
 * Tests three ways of keeping blocks of bytes: streams in a compound file, tickets in a cloakroom
 * and members of a zip archive. What they share is that nothing final appears on disk before a
 * commit or save, and that a failure leaves the old state usable. Large blocks may move from
 * memory to disk, and have to read the same from there. The signal and size limit calls imitate a
 * full disk.
 */
#include "platform/objects/Cloakroom.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/FFStorage.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <sys/resource.h>

namespace {

// Compound files keep streams below 4096 bytes apart from larger ones, so the two sizes cover both
// ways of storing.
const std::vector<BYTE> small{'a', 'b', 'c'}, large(70000, 7);

// Small is written twice, and the second, shorter content must win. The first step that fails ends
// the chain, so a storage with a missing stream is not committed.
bool Write(const CString& path) {
    TCFFStorage storage;
    return storage.Open(path, TCFFStorage::modeCreate) && storage.WriteStream("Small", large) &&
           storage.WriteStream("Small", small) && storage.WriteStream("Inner/Large", large) &&
           storage.WriteStream("Inner/Empty", {}) && storage.WriteStream("Zed", small) && storage.Commit();
}

TEST(Storage, StreamsComeBackHereAndInAnotherReader) {
    const test::TempFolder folder;
    ASSERT_TRUE(Write(folder.Name("a.doc")));
    // Reads the file with an independent library, so an error that writer and reader have in
    // common would be noticed.
    EXPECT_EQ(test::Run("/usr/bin/python3 -c \"import olefile; f = olefile.OleFileIO('" +
                        folder.Path("a.doc") +
                        "'); print(f.openstream('Small').read(), f.get_size('Inner/Large'))\"")
                  .output,
              "b'abc' 70000\n");

    TCFFStorage storage;
    ASSERT_TRUE(storage.Open(folder.Name("a.doc"), TCFFStorage::modeRead));
    EXPECT_EQ(storage.ReadStream("Zed"), small);
    EXPECT_EQ(storage.ReadStream("Inner/Large"), large);
    // A stream without bytes gives an empty vector, unlike the names below, which give no vector
    // at all.
    EXPECT_EQ(storage.ReadStream("Inner/Empty"), std::vector<BYTE>());
    // A folder, a name that is not there, a path that leads through a stream, and the empty name:
    // none of them is a stream.
    for (const char* none : {"Inner", "Missing", "Small/Below", ""})
        EXPECT_FALSE(storage.ReadStream(none)) << none;
    EXPECT_FALSE(storage.WriteStream("More", small));
}

TEST(Storage, NothingIsWrittenBeforeTheCommit) {
    const test::TempFolder folder;
    test::WriteFile(folder.Path("old"), small);
    TCFFStorage storage;
    ASSERT_TRUE(storage.Open(folder.Name("old"), TCFFStorage::modeCreate));
    EXPECT_TRUE(storage.WriteStream("A", large));
    // Its 37 characters are more than the 31 that a compound file has room for.
    EXPECT_FALSE(storage.WriteStream("A name that is longer than any may be", small));
    // Closed without Commit, so the three bytes from before must still be there.
    storage.Close();
    EXPECT_EQ(test::ReadFile(folder.Path("old")), small);
    EXPECT_FALSE(TCFFStorage::IsStorageFile(folder.Name("old")));
    EXPECT_FALSE(Write(folder.Name("no/such/folder")));
}

TEST(Storage, HostileFilesAreRefusedOrRead) {
    const test::TempFolder folder;
    ASSERT_TRUE(Write(folder.Name("a.doc")));
    // Whether the storage opens does not matter. But a damaged length or a chain of sectors that
    // runs in a circle must not yield more bytes than the file has.
    test::ForEachDamaged(test::ReadFile(folder.Path("a.doc")), 300, [](const std::vector<BYTE>& bytes) {
        TCFFStorage storage;
        storage.Open(bytes);
        for (const char* name : {"Small", "Inner/Large"})
            EXPECT_LE(storage.ReadStream(name).value_or(std::vector<BYTE>()).size(), bytes.size());
    });
}

TEST(Cloakroom, LargeBlocksLeaveMemoryAndNoFileBehind) {
    const test::TempFolder        folder;
    Kernel::RefRawData            block(large.data(), large.size());
    // Declared outside the block so that it outlives the room; its data must stay readable when
    // the room is gone.
    Kernel::CPtr<Kernel::ITicket> copy;
    {
        TCCloakroom room(folder.Name());
        const auto  ticket = room.Store(&block, u"png");
        ASSERT_TRUE(ticket && (copy = room.Copy(ticket.get())));
        EXPECT_EQ(copy->GetData(), ticket->GetData());
    }
    EXPECT_TRUE(*copy->GetData() == block && copy->GetName() == u"png");
    // Nothing is counted as held in memory, yet the comparison above could read the bytes and the
    // folder shows no file.
    EXPECT_EQ(copy->GetData()->Measure(), 0u);
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));

    EXPECT_FALSE(TCCloakroom(folder.Name("none")).Store(&block, u"png") ||
                 block.FlushToDisk(folder.Name("none")));
    EXPECT_TRUE(block.FlushToDisk(folder.Name()) && !block.CanDispose());
    EXPECT_TRUE(std::ranges::equal(block.GetBytes(), large));
}

TEST(Container, LargeBlocksWaitOnTheDiskAndAFullOneFailsTheSave) {
    const test::TempFolder folder;
    const CString          path      = folder.Name("a.zip");
    // Makes 9 MiB of one value, so blocks that get mixed up would not compare equal.
    const auto             makeBlock = [](BYTE value) {
        return Kernel::MakePtr<Kernel::RefRawData>(std::vector<BYTE>(9 << 20, value));
    };
    signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit full{10, usual.rlim_max};
    // The first round leaves a good a.zip, which the second tries to replace while no file may
    // grow beyond 10 bytes.
    for (const bool isFull : {false, true}) {
        TCCompressionArchive archive;
        archive.NewArchive();
        setrlimit(RLIMIT_FSIZE, isFull ? &full : &usual);
        for (const auto& [name, value] : {std::pair("data/1.dat", 1), {"data/2.dat", 2}, {"data/3.dat", 3}})
            EXPECT_TRUE(archive.AddFile(name, *makeBlock(BYTE(value))));
        const bool isSaved = archive.SaveArchive(path);
        // The limit holds for the whole process, so it is lifted before anything else is checked.
        setrlimit(RLIMIT_FSIZE, &usual);
        EXPECT_EQ(isSaved, !isFull);
        // After a good save the block has left memory. After a failed one it must still be there,
        // or the second attempt below would have nothing to write.
        EXPECT_EQ(archive.Extract("data/1.dat")->Measure() == 0, isSaved);
        EXPECT_TRUE(archive.SaveArchive(path));
        ASSERT_TRUE(archive.OpenArchive(path));
        for (const auto& [name, value] : {std::pair("data/1.dat", 1), {"data/3.dat", 3}})
            EXPECT_TRUE(*archive.Extract(name) == *makeBlock(BYTE(value)));
    }
}

} // namespace
