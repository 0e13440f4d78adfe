/*
 * Gives tests a temporary folder, paths to fixtures and pictures, whole-file reading and writing,
 * and a way to run shell commands. File errors are thrown, whereas a failed command is reported in
 * its Outcome.
 */
#include "tests/support/Files.h"

#include "platform/base/Text.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>

namespace test {

TempFolder::TempFolder() : folder(std::filesystem::temp_directory_path() / "tovix-test-XXXXXX") {
    // mkdtemp replaces the six X in the string itself, so folder holds the real name from here on.
    if (!mkdtemp(folder.data()))
        throw std::runtime_error("cannot make " + folder);
}

TempFolder::~TempFolder() {
    // With an error code remove_all does not throw for file system errors, which a destructor must
    // not let out.
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
}

std::string TempFolder::Path(const std::string& name) const { return folder + "/" + name; }
CString     TempFolder::Name(const std::string& name) const { return FromUtf8(Path(name)); }

std::string Fixture(const std::string& pathBelowTests) { return TESTS_DIR "/" + pathBelowTests; }

std::string PicturePath(const std::string& name) {
    std::filesystem::create_directories(PICTURES_DIR);
    return PICTURES_DIR "/" + name;
}

std::vector<BYTE> ReadFile(const std::string& path) {
    std::vector<BYTE> bytes(std::filesystem::file_size(path));
    if (!std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(bytes.data()), bytes.size()))
        throw std::runtime_error("cannot read " + path);
    return bytes;
}

void WriteFile(const std::string& path, std::span<const BYTE> bytes) {
    if (!std::ofstream(path, std::ios::binary)
             .write(reinterpret_cast<const char*>(bytes.data()), bytes.size()))
        throw std::runtime_error("cannot write " + path);
}

Outcome Run(const std::string& command) {
    // The parentheses make the redirection cover each part of a command joined by && and not just
    // its last.
    FILE* pipe = popen(("(" + command + ") 2>&1").c_str(), "r");
    if (!pipe)
        return {-1, {}};
    std::string output;
    char        buffer[4096];
    while (const size_t count = fread(buffer, 1, sizeof buffer, pipe))
        output.append(buffer, count);
    const int status = pclose(pipe);
    // A command ended by a signal has no exit status and gives -1, as a failed popen does.
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, output};
}

} // namespace test
