/*
 * Tests how files are written, replaced, read, named and copied, on a real folder that is new for
 * each test of the fixture. The main promise is that a save either replaces the old file whole or
 * leaves it as it was, with no stray file beside it. Full disks are imitated by a limit on the
 * file size. The last test works on names alone and touches no disk.
 */
#include "platform/objects/File.h"
#include "platform/base/Host.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <sys/resource.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

constexpr unsigned create = CFile::modeWrite | CFile::modeCreate;

struct Files : testing::Test {
    const test::TempFolder folder;
    const TCFileName       name = folder.Name("photo.tga");

    void SetUp() override { ASSERT_TRUE(name.Save("old", 3)); }

    // Lists the folder with hidden files too, so a temporary file left behind would show up ahead
    // of the text of photo.tga.
    std::string Contents() const {
        return test::Run("cd " + folder.Path() + "; ls -A; cat photo.tga").output;
    }
};

} // namespace

TEST_F(Files, AWriteThatThrowsLeavesTheOldFileAndNothingBesideIt) {
    // The throw leaves the block without a call to Close, so the destructor has to drop the new
    // text and not put it in place.
    EXPECT_ANY_THROW({
        CFile file(name, create);
        file.Write("new", 3);
        throw 1;
    });
    EXPECT_EQ(Contents(), "photo.tga\nold");
}

TEST_F(Files, AFullDiskLeavesTheOldFile) {
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit small{10, usual.rlim_max};
    // Passing the limit raises this signal, which would end the process. Ignored, it lets the
    // write fail with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    CFile file(name, create);

    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_THROW(file.Write("more than there is room for", 27), CFileException);
    // With the usual limit back there is room again, so Close can fail here just because the
    // earlier write did.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_THROW(file.Close(), CFileException);
    EXPECT_EQ(Contents(), "photo.tga\nold");
}

TEST_F(Files, InAFolderThatTakesNoNewFilesTheOldOneOutlastsAFullDisk) {
    // Runs in the child process of EXPECT_EXIT, since giving up root cannot be undone. The exit
    // code tells the step that went wrong: 1 for the change of user, 2 for a Close that succeeded,
    // 3 for a changed folder, 4 for the last save, and 0 if all went well.
    const auto save = [&] {
        fs::permissions(folder.Path("photo.tga"), fs::perms(0666));
        fs::permissions(folder.Path(), fs::perms(0555));
        signal(SIGXFSZ, SIG_IGN);
        // Root may create files whatever the folder's permissions say, so it has to be given up
        // for the 0555 above to count.
        if (geteuid() == 0 && setuid(65534) != 0)
            return 1;
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlimit small{10, limit.rlim_max};
        CFile        file(name, create);
        // Must succeed, as the limit is lowered after it. The failure is meant to come in Close,
        // when the old file is being overwritten for want of a new one beside it.
        file.Write("more than there is room for", 27);
        setrlimit(RLIMIT_FSIZE, &small);
        try {
            file.Close();
            return 2;
        } catch (const CFileException&) {
        }
        setrlimit(RLIMIT_FSIZE, &limit);
        return Contents() != "photo.tga\nold" ? 3 : TCFileName(name).Save("ne", 2) ? 0 : 4;
    };
    EXPECT_EXIT(_exit(save()), testing::ExitedWithCode(0), "");
    // The child changed the folder on disk, so the parent has to make it writable again before
    // anything in it can be removed.
    fs::permissions(folder.Path(), fs::perms(0700));
    // Two bytes replace three, so a file that was not cut short would read "ned".
    EXPECT_EQ(Contents(), "photo.tga\nne");
}

TEST_F(Files, ReplacingFollowsLinksAndKeepsTheMode) {
    fs::permissions(folder.Path("photo.tga"), fs::perms(0640));
    fs::create_symlink("photo.tga", folder.Path("link"));
    // The reader is opened before the replacement and later still measures 3 bytes: the writer
    // made a new file and did not write into the one that is open.
    CFile reader(name, CFile::modeRead), writer(folder.Name("link"), create | CFile::modeNoTruncate);
    writer.Seek(0, SEEK_END);
    writer.Write("er\r\ntwo", 7);
    writer.Close();

    EXPECT_EQ(Contents(), "link\nphoto.tga\nolder\r\ntwo");
    EXPECT_EQ(fs::status(folder.Path("photo.tga")).permissions(), fs::perms(0640));
    EXPECT_EQ(reader.GetLength(), 3u);

    ASSERT_TRUE(reader.Open(name, CFile::modeRead));
    CString line;
    for (const char16_t* expected : {u"older", u"two"})
        EXPECT_TRUE(reader.ReadString(line) && line == expected);
    EXPECT_FALSE(reader.ReadString(line));
}

TEST_F(Files, FailuresNameTheirCause) {
    // Nobody writes to this pipe, so a plain open for reading would wait for ever instead of
    // failing.
    ASSERT_EQ(mkfifo(folder.Path("pipe").c_str(), 0600), 0);
    const std::tuple<CString, unsigned, int> cases[] = {
        {folder.Name("pipe"), CFile::modeRead, CFileException::accessDenied},
        {u"/dev/zero", CFile::modeRead, CFileException::accessDenied},
        {folder.Name("none"), CFile::modeRead, CFileException::fileNotFound},
        {folder.Name("none/a"), create, CFileException::badPath},
        {folder.Name(), CFile::modeRead, CFileException::accessDenied},
        {folder.Name(), create, CFileException::accessDenied}};
    for (const auto& [path, mode, cause] : cases) {
        CFileException error;
        EXPECT_FALSE(CFile().Open(path, mode, &error));
        EXPECT_EQ(error.m_cause, cause) << ToUtf8(path);
    }

    std::string log;
    Host().log = [&](std::string_view text) { log += text; };
    EXPECT_FALSE(TCFileName(u"/dev/full").Save("a", 1));
    // The callback refers to the local log and must be gone before that is.
    Host().log = nullptr;
    EXPECT_EQ(log, "A file is not written: disk full: /dev/full");
}

TEST_F(Files, UniqueNamesAreTakenAtOnce) {
    TCFileName other = name;
    other.SetToUnique(folder.Name());
    EXPECT_EQ(other.GetTitle(), u"photo (2).tga");
    // The copy may not overwrite, and fails because SetToUnique has already created the file to
    // claim its name.
    EXPECT_FALSE(TCFileName::CopyFile(name, other, true));
    EXPECT_TRUE(TCFileName::CopyFile(name, other, false) && name.Append(other));
    // The copy and the appended file have 3 bytes each.
    EXPECT_EQ(other.GetSize(), 6);
}

TEST(FileNames, ComeApartAndTogetherWithEitherSlash) {
    const TCFileName name(u"C:\\my.pics\\photo.v2.tga");
    EXPECT_EQ((CStringArray{name.GetPath(), name.GetTitle(), name.GetName(), name.GetExt()}),
              (CStringArray{u"C:\\my.pics\\", u"photo.v2.tga", u"photo.v2", u"tga"}));
    // The dot belongs to the folder, so it starts no extension.
    EXPECT_EQ(TCFileName(u"/my.pics/photo").GetExt(), u"");

    // Rows are folder, file and relative path, and are checked in both directions. A file on
    // another drive or at a web address has no relative form and stays whole.
    const CString cases[][3] = {{u"/home/a/docs/", u"/home/a/pics/b.png", u"../pics/b.png"},
                                {u"C:\\Docs", u"C:\\Docs\\b.png", u"b.png"},
                                {u"C:\\docs", u"D:\\b.png", u"D:\\b.png"},
                                {u"/docs", u"http://host/b.png", u"http://host/b.png"}};
    for (const auto& [folder, file, relative] : cases) {
        EXPECT_EQ(ToUtf8(TCFileName::GetRelativePath(folder, file)), ToUtf8(relative));
        EXPECT_EQ(ToUtf8(TCFileName::ResolveRelativePath(folder, relative)), ToUtf8(file));
    }
}
