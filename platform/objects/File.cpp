#include "platform/objects/File.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <sys/sendfile.h>
#include <sys/stat.h>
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

// Also to a file that is not there yet
std::string FollowLinks(std::filesystem::path path) {
    std::error_code error;
    path = std::filesystem::absolute(path, error); // the working folder may change before Close
    for (int steps = 0; steps < 40 && is_symlink(path, error); ++steps)
        path = path.parent_path() / read_symlink(path, error);
    return path;
}

bool CopyContents(const std::string& from, int to) {
    const int source = open(from.c_str(), O_RDONLY | O_CLOEXEC);
    if (source < 0)
        return false;
    ssize_t count;
    do
        count = sendfile(to, source, nullptr, 1 << 30);
    while (count > 0 || (count < 0 && errno == EINTR));
    close(source);
    return count == 0 && lseek(to, 0, SEEK_SET) == 0;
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
    const std::string  beside =
        std::filesystem::path(target).replace_filename(FormatA(".tovix-%08x%08x", random(), random()));
    const int created = open(beside.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, replacing ? 0600 : 0666);
    if (created < 0)
        return -1;
    temporary = beside;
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

    int             flags = O_CLOEXEC | ((mode & accessBits) == modeWrite ? O_WRONLY
                                         : mode & accessBits              ? O_RDWR
                                                                          : O_RDONLY);
    std::error_code ignored;
    const auto      status = std::filesystem::status(target, ignored);
    const bool      create = (mode & modeCreate) && !target.empty(), keep = mode & modeNoTruncate;
    bool            inPlace = !create || is_other(status); // devices and pipes cannot be replaced
    if (!inPlace) {
        target     = FollowLinks(target);
        descriptor = OpenBeside();
        inPlace    = descriptor < 0 && (errno == EACCES || errno == EPERM); // the folder refuses new files
        flags |= O_CREAT | (keep ? 0 : O_TRUNC);
    }
    if (inPlace)
        descriptor = open(target.c_str(), flags, 0666);

    if (is_directory(status))
        errno = EISDIR;
    else if (descriptor >= 0 && (inPlace || !keep || !exists(status) || CopyContents(target, descriptor)))
        return true;
    if (error)
        *error = CFileException(create && errno == ENOENT ? CFileException::badPath : GetCause(errno), path);
    CFile::Abort();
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
