/*
 * Puts bytes into a temporary file and reads them back. Write creates the file and gives its path
 * to a SwapFile, whose destructor deletes it; Read opens it anew at each call and decodes in the
 * caller's buffer.
 */
#include "src/bitmaps/SwapFile.h"

#include "platform/base/Text.h"
#include "platform/objects/File.h"
#include "platform/objects/FileName.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <random>

namespace TovixGDI {

namespace {

using Stream = std::unique_ptr<FILE, int (*)(FILE*)>;

// Its own inverse. It hides nothing: it keeps a stray file from being taken for a picture.
BYTE Encode(BYTE value) { return value ^ 0xA5; }

Stream Open(const std::string& path, int flags, const char* mode) {
    // A symbolic link in place of the file is refused, and programs started meanwhile do not
    // inherit the descriptor.
    const int descriptor = open(path.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, 0600);
    Stream    stream(descriptor < 0 ? nullptr : fdopen(descriptor, mode), fclose);
    // Without a stream nothing else would close the descriptor.
    if (descriptor >= 0 && !stream)
        close(descriptor);
    return stream;
}

std::string MakeName() {
    std::random_device random;
    char               name[32];
    std::snprintf(name, sizeof name, "%x%08x.dat", random() | 1, random());
    return name;
}

} // namespace

std::unique_ptr<SwapFile> SwapFile::Write(const CString& folder, std::span<const BYTE> bytes) {
    const std::string path   = TCSafeAnsiFilenameRead(folder) + "/" + MakeName();
    // O_EXCL fails if the name is taken. The object is made only after that, or its destructor
    // would delete a file that belongs to others.
    Stream            stream = Open(path, O_WRONLY | O_CREAT | O_EXCL, "wb");
    if (!stream)
        return nullptr;
    auto file = std::make_unique<SwapFile>(path);

    BYTE encoded[32768];
    while (!bytes.empty()) {
        const size_t count = std::min(bytes.size(), sizeof encoded);
        std::transform(bytes.begin(), bytes.begin() + count, encoded, Encode);
        // Leaving early destroys the object too, and with it the unfinished file.
        if (fwrite(encoded, 1, count, stream.get()) != count)
            return nullptr;
        bytes = bytes.subspan(count);
    }
    // Buffered bytes may reach the disk only now, so closing can fail as well; release prevents a
    // second close.
    return fclose(stream.release()) == 0 ? std::move(file) : nullptr;
}

SwapFile::~SwapFile() { unlink(path.c_str()); }

void SwapFile::Read(std::span<BYTE> bytes) const {
    const Stream stream = Open(path, O_RDONLY, "rb");
    if (!stream)
        throw CFileException(CFileException::fileNotFound, FromUtf8(path));
    if (fread(bytes.data(), 1, bytes.size(), stream.get()) != bytes.size())
        throw CFileException(CFileException::genericException, FromUtf8(path));
    std::ranges::transform(bytes, bytes.begin(), Encode);
}

} // namespace TovixGDI
