#include "platform/objects/FileName.h"

#include "platform/objects/Archive.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr std::u16string_view slashes = u"/\\";

bool IsSlash(char16_t letter) { return slashes.find(letter) != slashes.npos; }
bool IsLetter(char16_t letter) { return (letter | 0x20) >= 'a' && (letter | 0x20) <= 'z'; }
bool HasDrive(std::u16string_view path) { return path.size() >= 2 && IsLetter(path[0]) && path[1] == ':'; }

size_t FindTitle(const CString& path) {
    const size_t slash = path.find_last_of(slashes);
    return slash != path.npos ? slash + 1 : HasDrive(path) ? 2 : 0;
}

// The dot before the extension, else the end
size_t FindDot(const CString& path) {
    const size_t dot = path.rfind('.');
    return dot != path.npos && dot >= FindTitle(path) ? dot : path.size();
}

CString WithDot(const CString& extension) {
    return extension.empty() || extension[0] == '.' ? extension : u'.' + extension;
}

// The kind of slash that a path uses already
char16_t GetSlash(const CString& path) {
    const size_t first = path.find_first_of(slashes);
    return first != path.npos ? path[first] : HasDrive(path) ? '\\' : '/';
}

// A path without its "." and, as far as they lead back, its ".."
struct Steps {
    CString      root; // drive and leading slashes
    CStringArray names;

    explicit Steps(const CString& path)
        : root(path.substr(0, path.find_first_not_of(slashes, HasDrive(path) ? 2 : 0))) {
        for (CString& name : Tokenize(path.substr(root.size()), slashes)) {
            if (name == u".." && !names.empty() && names.back() != u"..")
                names.pop_back();
            else if (name != u"." && (name != u".." || root.empty()))
                names.push_back(std::move(name));
        }
    }

    CString Join(char16_t slash) const {
        CString path = root;
        for (size_t i = 0; i < names.size(); ++i)
            path += i ? slash + names[i] : names[i];
        return path;
    }
};

std::optional<struct stat> GetStatus(const CString& name) {
    struct stat status;
    if (stat(TCSafeAnsiFilenameRead(name).c_str(), &status) != 0)
        return {};
    return status;
}

// The first of the names that is free, taken in one step so that nobody else can come between
template <class Namer>
CString CreateUnique(Namer getName) {
    for (int attempt = 1; attempt < 100000; ++attempt) {
        const CString name = getName(attempt);
        const int     file =
            open(TCSafeAnsiFilenameRead(name).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (file >= 0) {
            close(file);
            return name;
        }
        if (errno != EEXIST)
            break;
    }
    return {};
}

CString CreateTemporary(const CString& stem, const CString& extension) {
    if (extension.find_first_of(slashes) != extension.npos)
        return {};
    std::random_device random;
    return CreateUnique([&](int) {
        return Format(u"%s%s-%08x%s", TCFileName::GetTempPathName(true), stem, random(), WithDot(extension));
    });
}

bool CopyBytes(const CString& from, const CString& to, bool append) try {
    CFile source(from, CFile::modeRead);
    CFile target(to, CFile::modeWrite | CFile::modeCreate | (append ? CFile::modeNoTruncate : 0u));
    if (append)
        target.Seek(0, SEEK_END);
    std::vector<BYTE> piece(1 << 16);
    while (const size_t count = source.Read(piece.data(), piece.size()))
        target.Write(piece.data(), count);
    target.Close();
    return true;
} catch (const CFileException&) {
    return false;
}

} // namespace

CString TCFileName::GetName() const { return name.substr(0, FindDot(name)).substr(FindTitle(name)); }
CString TCFileName::GetTitle() const { return name.substr(FindTitle(name)); }
CString TCFileName::GetExt() const { return name.substr(std::min(FindDot(name) + 1, name.size())); }

CString TCFileName::GetPath(bool withSlash) const {
    const size_t end = FindTitle(name);
    return name.substr(0, end - (!withSlash && end > 1 && IsSlash(name[end - 1])));
}

void TCFileName::SetExt(const CString& extension) {
    name = name.substr(0, FindDot(name)) + WithDot(extension);
}

void TCFileName::Set(const CString& folder, const CString& stem, const CString& extension) {
    const bool closed = folder.empty() || IsSlash(folder.back());
    name              = (closed ? folder : folder + GetSlash(folder)) + stem + WithDot(extension);
}

bool TCFileName::IsEmpty() const { return name.empty(); }
bool TCFileName::IsRelative() const { return !IsSlash(name[0]) && !HasDrive(name) && !IsUrl(); }

bool TCFileName::IsUrl() const {
    const size_t end = name.find(u"://");
    return end != name.npos && end > 1 && std::all_of(name.begin(), name.begin() + end, IsLetter);
}

bool TCFileName::Exists() const { return GetStatus(name).has_value(); }

bool TCFileName::IsRegularFile() const {
    const auto status = GetStatus(name);
    return status && S_ISREG(status->st_mode);
}

bool TCFileName::IsWriteable() const {
    const CString place = Exists() ? name : GetPath() + u".";
    return !name.empty() && access(TCSafeAnsiFilenameRead(place).c_str(), W_OK) == 0;
}

uint64_t TCFileName::GetFileLength() const {
    const auto status = GetStatus(name);
    return status ? status->st_size : 0;
}

int TCFileName::GetSize() const { return Clamp<int>(GetFileLength()); }

std::optional<CTime> TCFileName::GetModifiedTimeStamp() const {
    const auto status = GetStatus(name);
    return status ? std::optional<CTime>(status->st_mtime) : std::nullopt;
}

// Writes that follow each other closely may have one time, but the file grows.
uint64_t TCFileName::GetVersion() const {
    const auto status = GetStatus(name);
    return status ? status->st_mtim.tv_sec * 1'000'000'000ull + status->st_mtim.tv_nsec + status->st_size : 0;
}

bool TCFileName::Save(const void* data, size_t size) const try {
    CFile file(name, CFile::modeWrite | CFile::modeCreate);
    file.Write(data, size);
    file.Close();
    return true;
} catch (const CFileException& error) {
    return TellUnsaved(error);
}

bool TCFileName::Append(const CString& to) const { return CopyBytes(name, to, true); }
bool TCFileName::DeleteFile() const { return unlink(TCSafeAnsiFilenameRead(name).c_str()) == 0; }

bool TCFileName::CreateFolder() const {
    std::error_code error;
    std::filesystem::create_directories(TCSafeAnsiFilenameRead(name), error);
    return !error;
}

bool TCFileName::CopyFile(const CString& from, const CString& to, bool failIfExists) {
    return !(failIfExists && GetStatus(to)) && CopyBytes(from, to, false);
}

bool TCFileName::LoadLegacyClass(const CString& path, CObject& object) try {
    CFile    file(path, CFile::modeRead);
    CArchive archive(&file, CArchive::load);
    object.Serialize(archive);
    return true;
} catch (const std::exception&) {
    return false;
}

CString TCFileName::GetUnique(const CString& extension) const {
    return CreateTemporary(GetName(), extension);
}
CString TCFileName::GetNewTempFileName(const CString& extension) {
    return CreateTemporary(u"tovix", extension);
}
CString TCFileName::GetTempPathName(bool) { return u"/tmp/"; }

void TCFileName::SetToUnique(const CString& folder) {
    name = CreateUnique([&](int attempt) {
        TCFileName candidate;
        candidate.Set(folder, attempt == 1 ? GetName() : Format(u"%s (%d)", GetName(), attempt), GetExt());
        return candidate.name;
    });
}

CString TCFileName::GetRelativePath(const CString& folder, const CString& file) {
    const Steps from(folder), to(file);
    const bool  anyCase = HasDrive(folder);
    const auto  same    = [anyCase](const CString& a, const CString& b) {
        return anyCase ? !CompareNoCase(a, b) : a == b;
    };
    if (TCFileName(file).IsUrl() || from.root.size() != to.root.size() ||
        (anyCase && !same(from.root.substr(0, 2), to.root.substr(0, 2))))
        return file;

    const auto [back, onward] = std::ranges::mismatch(from.names, to.names, same);
    Steps way(u"");
    way.names.assign(from.names.end() - back, u"..");
    way.names.insert(way.names.end(), onward, to.names.end());
    return way.Join(GetSlash(file));
}

CString TCFileName::ResolveRelativePath(const CString& folder, const CString& relative) {
    if (!TCFileName(relative).IsRelative())
        return relative;
    TCFileName whole;
    whole.Set(folder, relative);
    return whole.IsUrl() ? whole.name : Steps(whole).Join(GetSlash(whole));
}
