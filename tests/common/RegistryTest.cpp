/*
 * Tests the settings registry against a real file: how values are kept, how changes on disk are
 * followed, and how several threads or processes write together. The fixture points the shared
 * registry at a file in a temporary folder, and Reopen sets that file again so that later reads
 * show what reached the disk. Further tests cover texts protected with a key stored beside the
 * settings file, and the compression helper.
 */
#include "platform/common/Registry.h"
#include "platform/common/Compress.h"
#include "platform/common/ProtectedText.h"
#include "tests/support/Files.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using testing::ElementsAre;

namespace {

struct Registry : testing::Test {
    test::TempFolder folder;
    TCAppRegistry&   all      = TCAppRegistry::Instance();
    TCRegistry&      settings = all.GetRegistry(0);

    Registry() { Reopen(); }

    // The folder "new" does not exist at first, so the first Set has to create it.
    void Reopen() { all.SetFile(folder.Name("new/settings.xml")); }
    // Writes the file behind the registry's back, as another program would.
    void Replace(std::string_view xml) {
        std::filesystem::create_directory(folder.Path("new"));
        test::WriteFile(folder.Path("new/settings.xml"), std::vector<BYTE>(xml.begin(), xml.end()));
    }
};

TEST_F(Registry, KeepsValuesInTheirOrderWhateverTheCase) {
    // Holds quotes, markup, a line end, a tab, outer spaces and "_x0041_", which looks like an
    // escape and must come back as it stands.
    const CString odd = u" <\"Ω\">\n\t_x0041_ ";
    settings.Set("PDF\\Fonts", "Zapf", odd);
    settings.Set("pdf\\FONTS", "Größe", -7);
    settings.SetBool("PDF\\Arrows", "On", true);
    settings.Set("PDF\\Fonts", "GRÖßE", -8);
    Reopen();

    CStringArray names, values;
    EXPECT_TRUE(settings.GetValueNameList("Pdf\\fonts", &names, &values));
    // Setting a value again in another case, ß and umlauts included, changes its data but keeps
    // its first spelling and its place.
    EXPECT_THAT(names, ElementsAre(u"Zapf", u"Größe"));
    EXPECT_THAT(values, ElementsAre(odd, u"-8"));
    EXPECT_THAT(settings.GetSubKeys("PDF"), ElementsAre(u"Fonts", u"Arrows"));
    EXPECT_TRUE(settings.GetBool("PDF\\Arrows", "on", false));
    // A text that is no number gives the caller's default.
    EXPECT_EQ(settings.GetInt("PDF\\Fonts", "Zapf", 3), 3);
    EXPECT_FALSE(settings.GetValueNameList("PDF\\Other", &names, nullptr));
    // Another registry number is a separate tree in the same file, so the value is not found
    // there.
    EXPECT_EQ(all.GetRegistry(2).GetInt("PDF\\Fonts", "Größe", 5), 5);

    EXPECT_TRUE(all.GetPreviousRegistry(0).GetSubKeys("").empty());
    all.SetPreviousFile(all.GetFile());
    EXPECT_EQ(all.GetPreviousRegistry(0).GetInt("PDF\\Fonts", "Größe", 0), -8);
    // The registry outlives this test, so the previous file is taken away again.
    all.SetPreviousFile({});
}

TEST_F(Registry, FollowsItsFile) {
    settings.Set("A", "b", 1);
    Replace(R"(<settings><tree name="0"><key name="A"><value name="b" data="22"/></key></tree></settings>)");
    // The new value is seen without a Reopen.
    EXPECT_EQ(settings.GetInt("A", "b", 0), 22);
    Replace(R"(<settings><tree name="0"><key name="A"><value name="b" data="22"/></k)");
    // A file cut off in the middle counts as empty, not as the 22 read before, and can still be
    // set anew.
    EXPECT_EQ(settings.GetInt("A", "b", 0), 0);
    settings.Set("A", "b", 3);
    Reopen();
    EXPECT_EQ(settings.GetInt("A", "b", 0), 3);
}

TEST_F(Registry, ADamagedFileIsKeptBesideTheNewOne) {
    // One text is cut off and the other is well-formed but has the wrong root; both count as
    // damaged.
    for (const std::string damaged : {R"(<settings><tree name="0"><key na)", "<others/>"}) {
        Replace(damaged);
        EXPECT_EQ(settings.GetInt("A", "b", 7), 7);
        settings.Set("A", "b", 1);
        // A second write must not set aside the good file made by the first, so two rounds leave
        // two kept files and no third.
        settings.Set("A", "b", 2);
        Reopen();
        EXPECT_EQ(settings.GetInt("A", "b", 0), 2);
        const auto kept = test::ReadFile(
            folder.Path(damaged == "<others/>" ? "new/settings.xml.damaged2" : "new/settings.xml.damaged"));
        EXPECT_EQ(std::string(kept.begin(), kept.end()), damaged);
    }
    EXPECT_FALSE(std::filesystem::exists(folder.Path("new/settings.xml.damaged3")));
}

TEST_F(Registry, AFileThatCannotBeReadForAMomentIsNotWrittenOver) {
    settings.Set("A", "kept", 1);
    Reopen();
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit none{0, usual.rlim_max};
    {
        const TCRegistry::Batch batch(settings);
        // With a limit of 0 no file can be opened, though the settings file is there. Taking that
        // for an empty file would lose "kept" at the next write.
        setrlimit(RLIMIT_NOFILE, &none);
        settings.Set("A", "early", 2);
        // Raised again before the batch ends, so the end of the batch meets a file that can be
        // opened.
        setrlimit(RLIMIT_NOFILE, &usual);
    }
    settings.Set("A", "late", 3);
    Reopen();
    EXPECT_EQ(settings.GetInt("A", "kept", 0), 1);
    EXPECT_EQ(settings.GetInt("A", "late", 0), 3);
}

TEST_F(Registry, ThreadsLoseNoValue) {
    std::vector<std::jthread> writers;
    for (const char* section : {"a", "b", "c"})
        writers.emplace_back([=, this] {
            for (int i = 0; i < 4; ++i)
                settings.Set(section, std::to_string(i).c_str(), i);
        });
    // Destroying a jthread joins it, so all the writing is over before the file is opened again.
    writers.clear();
    Reopen();
    for (const char* section : {"a", "b", "c"})
        EXPECT_EQ(settings.GetInt(section, "3", 0), 3);
}

TEST_F(Registry, HostsLoseNothingOfEachOthers) {
    constexpr int values = 30;
    settings.Set("old", "kept", 1);
    std::vector<pid_t> hosts;
    for (const char* section : {"a", "b", "c"}) {
        hosts.push_back(fork());
        if (hosts.back() == 0) {
            for (int i = 0; i < values; ++i)
                settings.Set(section, std::to_string(i).c_str(), i);
            // Ends the forked copy at once, without the fixture's destructor, which would remove
            // the folder the others still use.
            _exit(0);
        }
    }
    for (const pid_t host : hosts)
        waitpid(host, nullptr, 0);
    for (const char* section : {"a", "b", "c"}) {
        CStringArray names;
        // Read without a Reopen, so the parent also has to notice what the other processes wrote.
        settings.GetValueNameList(section, &names, nullptr);
        EXPECT_EQ(names.size(), size_t(values)) << section;
    }
    EXPECT_EQ(settings.GetInt("old", "kept", 0), 1);
}

TEST_F(Registry, AHostThatHasStoppedHoldsNobodyUp) {
    // Makes the lock file, which the open below expects to exist.
    settings.Set("A", "b", 1);
    const int lock = open(folder.Path("new/settings.xml.lock").c_str(), O_RDWR);
    // A flock belongs to the opened file, so this one also blocks the registry within the same
    // process.
    ASSERT_EQ(flock(lock, LOCK_EX | LOCK_NB), 0);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 5; ++i)
        settings.Set("A", "b", 2 + i);
    // Five writes within three seconds means that the wait for the lock is bounded.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
    close(lock);
    Reopen();
    // The last of the five, 2 + 4, has reached the file although the lock was held throughout the
    // writes.
    EXPECT_EQ(settings.GetInt("A", "b", 0), 6);
}

TEST_F(Registry, ProtectedTextsOpenOnlyWithTheUsersKey) {
    const CString hidden = ProtectForUser(u"sésame");
    EXPECT_EQ(UnprotectForUser(hidden), u"sésame");
    // Protecting the same text twice gives different results, so protected texts cannot be
    // compared to find equal ones.
    EXPECT_NE(ProtectForUser(u"sésame"), hidden);
    // Text that was never protected passes through unchanged, while a cut one gives an empty
    // string.
    EXPECT_EQ(UnprotectForUser(u"older"), u"older");
    EXPECT_EQ(UnprotectForUser(hidden.substr(0, 20)), u"");
    EXPECT_EQ(std::filesystem::status(folder.Path("new/settings.xml.key")).permissions(),
              std::filesystem::perms(0600));

    // The key lies beside the settings file, so another file brings another key and the earlier
    // text no longer opens.
    all.SetFile(folder.Name("other.xml"));
    ProtectForUser(u"makes another key");
    EXPECT_EQ(UnprotectForUser(hidden), u"");
}

TEST(Deflate, IsReadByZlibAndKeepsToItsRoom) {
    std::vector<BYTE> plain(5000), back(plain.size());
    for (size_t i = 0; i < plain.size(); ++i)
        plain[i] = BYTE(i * i / 7);
    const std::vector<BYTE> packed = Deflate(plain);
    EXPECT_TRUE(TCCompressorZLib::Expand(back.data(), back.size(), packed.data(), packed.size()));
    EXPECT_EQ(back, plain);
    // One byte less room than the result needs gives an empty vector, not a cut stream.
    EXPECT_TRUE(Deflate(plain, 6, packed.size() - 1).empty());
    // Even empty input gives some bytes, so an empty result can be told apart as a failure.
    EXPECT_FALSE(Deflate({}).empty());
}

} // namespace
