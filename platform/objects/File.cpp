#include "platform/objects/File.h"

#include "platform/base/Verify.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <random>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>
#include <utility>

namespace {

constexpr unsigned accessBits = CFile::modeWrite | CFile::modeReadWrite;

int GetCause(int error) {
    switch (error) {
    case ENOENT:
        return CFileException::fileNotFound;
    case ENOTDIR:
    case ENAMETOOLONG:
    case ELOOP:
        return CFileException::badPath;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
    case EBADF:
        return CFileException::accessDenied;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
        return CFileException::diskFull;
    default:
        return CFileException::genericException;
    }
}

std::string GetFolder(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

// Also to a file that is not there yet. Names are joined as texts: the standard library's paths do not
// survive a failed allocation.
std::string FollowLinks(std::string path) {
    char other[PATH_MAX];
    if (!path.starts_with('/') && getcwd(other, sizeof other)) // the working folder may change before Close
        path = other + ('/' + path);
    ssize_t length;
    for (int steps = 0; steps < 40 && (length = readlink(path.c_str(), other, sizeof other)) > 0; ++steps)
        path = (other[0] == '/' ? "" : GetFolder(path)).append(other, length);
    return path;
}

// Without waiting for a pipe's writer; to a regular file that flag means nothing. -1 and errno: refused.
int OpenRegular(const std::string& path) {
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY);
    if (struct stat status; file < 0 || (fstat(file, &status) == 0 && S_ISREG(status.st_mode)))
        return file;
    close(file);
    errno = EACCES;
    return -1;
}

bool CopyContents(int from, int to) {
    off_t   done = 0;
    ssize_t count;
    do
        count = sendfile(to, from, &done, 1 << 30);
    while (count > 0 || (count < 0 && errno == EINTR));
    return count == 0;
}

bool CopyContents(const std::string& from, int to) {
    const int source = open(from.c_str(), O_RDONLY | O_CLOEXEC);
    if (source < 0)
        return false;
    const bool copied = CopyContents(source, to);
    close(source);
    return copied && lseek(to, 0, SEEK_SET) == 0;
}

// The room is taken before the first old byte is touched.
bool Overwrite(int from, int to) {
    struct stat fresh, old;
    if (fstat(from, &fresh) != 0 || fstat(to, &old) != 0)
        return false;
    if (const int error = fresh.st_size ? posix_fallocate(to, 0, fresh.st_size) : 0) {
        std::ignore = ftruncate(to, old.st_size);
        errno       = error;
        return false;
    }
    return CopyContents(from, to) && ftruncate(to, fresh.st_size) == 0 && fdatasync(to) == 0;
}

} // namespace

CFile::CFile() = default;

CFile::CFile(const CString& path, unsigned mode) {
    CFileException error;
    if (!CFile::Open(path, mode, &error))
        throw error;
}

CFile::~CFile() {
    try {
        if (std::uncaught_exceptions() <= exceptionsAtOpen)
            CFile::Close();
    } catch (const std::exception&) {
    }
    CFile::Abort();
}

int CFile::OpenBeside() {
    struct stat old;
    const bool  replacing = stat(target.c_str(), &old) == 0;
    if (replacing && (!S_ISREG(old.st_mode) || access(target.c_str(), W_OK) != 0)) {
        errno = EACCES;
        return -1;
    }
    std::random_device random;
    std::string        beside = GetFolder(target) + FormatA(".tovix-%08x%08x", random(), random());
    const int created = open(beside.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, replacing ? 0600 : 0666);
    if (created < 0)
        return -1;
    temporary = std::move(beside);
    if (replacing) {
        std::ignore = fchown(created, old.st_uid, old.st_gid); // as far as we may
        fchmod(created, old.st_mode & 0777);
    }
    return created;
}

bool CFile::Open(const CString& path, unsigned mode, CFileException* error) {
    CFile::Close();
    name             = path;
    target           = TCSafeAnsiFilenameRead(path);
    exceptionsAtOpen = std::uncaught_exceptions();

    struct stat status;
    const bool  exists = stat(target.c_str(), &status) == 0, create = (mode & modeCreate) && !target.empty();
    if (exists && S_ISDIR(status.st_mode)) {
        errno = EISDIR;
    } else if (!create && !(mode & accessBits)) {
        errno = EACCES; // a device is not even opened: that alone may set it going
        if ((!exists || S_ISREG(status.st_mode)) && (descriptor = OpenRegular(target)) >= 0)
            return true;
    } else if (!create || (exists && !S_ISREG(status.st_mode))) { // devices and pipes cannot be replaced
        const int access = (mode & accessBits) == modeWrite ? O_WRONLY
                           : mode & accessBits              ? O_RDWR
                                                            : O_RDONLY;
        if ((descriptor = open(target.c_str(), O_CLOEXEC | access)) >= 0)
            return true;
    } else {
        target     = FollowLinks(target);
        descriptor = OpenBeside();
        if (descriptor < 0 && exists && (errno == EACCES || errno == EPERM)) { // the folder refuses new files
            overwritten = open(target.c_str(), O_WRONLY | O_CLOEXEC);
            descriptor  = overwritten < 0 ? -1 : memfd_create("tovix", MFD_CLOEXEC);
        }
        if (descriptor >= 0 && (!(mode & modeNoTruncate) || !exists || CopyContents(target, descriptor)))
            return true;
    }
    const int cause = create && errno == ENOENT ? CFileException::badPath : GetCause(errno);
    CFile::Abort();
    if (error)
        *error = CFileException(cause, path);
    return false;
}

void CFile::Fail() const { throw CFileException(GetCause(errno), name); }

void CFile::Flush() {
    if (descriptor >= 0 && temporary.empty() && fdatasync(descriptor) != 0 && errno != EINVAL &&
        errno != EROFS)
        Fail();
}

void CFile::Close() {
    if (descriptor < 0)
        return;
    errno         = EIO;
    bool complete = !failed;
    if (complete && !temporary.empty() && access(target.c_str(), F_OK) == 0)
        complete = fdatasync(descriptor) == 0; // else a power cut could leave neither the old nor the new
    if (complete && overwritten >= 0)
        complete = Overwrite(descriptor, overwritten) && close(std::exchange(overwritten, -1)) == 0;
    complete = complete && close(std::exchange(descriptor, -1)) == 0 &&
               (temporary.empty() || rename(temporary.c_str(), target.c_str()) == 0);
    if (!complete) {
        const int cause = GetCause(errno);
        CFile::Abort();
        throw CFileException(cause, name);
    }
    temporary.clear();
}

void CFile::Abort() {
    if (descriptor >= 0)
        close(std::exchange(descriptor, -1));
    if (overwritten >= 0)
        close(std::exchange(overwritten, -1));
    if (!temporary.empty())
        unlink(std::exchange(temporary, {}).c_str());
    failed = false;
}

size_t CFile::Read(void* to, size_t size) {
    size_t done = 0;
    while (done < size) {
        const ssize_t count = read(descriptor, static_cast<BYTE*>(to) + done, size - done);
        if (count == 0)
            break;
        if (count < 0 && errno != EINTR)
            Fail();
        done += std::max<ssize_t>(count, 0);
    }
    return done;
}

void CFile::Write(const void* from, size_t size) {
    for (size_t done = 0; done < size;) {
        const ssize_t count = write(descriptor, static_cast<const BYTE*>(from) + done, size - done);
        if (count < 0 && errno != EINTR) {
            failed = true;
            Fail();
        }
        done += std::max<ssize_t>(count, 0);
    }
}

uint64_t CFile::Seek(int64_t offset, int whence) {
    const off_t position = lseek(descriptor, offset, whence);
    if (position < 0)
        Fail();
    return position;
}

uint64_t CFile::GetPosition() const {
    const off_t position = lseek(descriptor, 0, SEEK_CUR);
    if (position < 0)
        Fail();
    return position;
}

uint64_t CFile::GetLength() const {
    struct stat status;
    if (fstat(descriptor, &status) != 0)
        Fail();
    return status.st_size;
}

void CFile::SetLength(uint64_t length) {
    if (ftruncate(descriptor, off_t(length)) != 0) {
        failed = true;
        Fail();
    }
}

bool CFile::ReadString(CString& line) {
    std::string text;
    char        piece[256];
    while (const size_t count = Read(piece, sizeof piece)) {
        const char*  end  = std::find(piece, piece + count, '\n');
        const size_t used = std::min<size_t>(end - piece + 1, count);
        text.append(piece, used);
        if (text.ends_with('\n')) {
            Seek(int64_t(used) - int64_t(count), SEEK_CUR);
            break;
        }
    }
    const bool found = !text.empty();
    for (const char ending : {'\n', '\r'})
        if (text.ends_with(ending))
            text.pop_back();
    line = FromUtf8(text);
    return found;
}

CString CFile::GetFilePath() const { return name; }

void CFile::Remove(const CString& path) {
    if (unlink(TCSafeAnsiFilenameRead(path).c_str()) != 0)
        throw CFileException(GetCause(errno), path);
}

bool TellUnsaved(const std::exception& error) {
    TCTraceError(FormatA("A file is not written: %s", error.what()));
    return false;
}

CMemFile::CMemFile(unsigned) {}

CMemFile::CMemFile(const void* data, size_t size, unsigned)
    : bytes(static_cast<const BYTE*>(data), static_cast<const BYTE*>(data) + size) {}

std::vector<BYTE> CMemFile::Detach() {
    position = 0;
    return std::exchange(bytes, {});
}

void CMemFile::Abort() { Detach(); }

size_t CMemFile::Read(void* to, size_t size) {
    const size_t count = position < bytes.size() ? std::min(size, bytes.size() - position) : 0;
    if (count)
        std::memcpy(to, bytes.data() + position, count);
    position += count;
    return count;
}

void CMemFile::Write(const void* from, size_t size) {
    if (!size)
        return;
    if (position + size > bytes.size())
        SetLength(position + size);
    std::memcpy(bytes.data() + position, from, size);
    position += size;
}

uint64_t CMemFile::Seek(int64_t offset, int whence) {
    int64_t wanted = whence == SEEK_CUR ? position : whence == SEEK_END ? bytes.size() : 0;
    if (__builtin_add_overflow(wanted, offset, &wanted) || wanted < 0)
        throw CFileException(CFileException::genericException);
    return position = wanted;
}

void CMemFile::SetLength(uint64_t length) { bytes.resize(length); }
