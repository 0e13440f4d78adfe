#include "platform/base/Shortage.h"
#include "platform/base/Text.h"
#include "platform/icm/Profile.h"
#include "platform/objects/File.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

namespace TovixICM {

namespace {

namespace fs = std::filesystem;

using Paths = std::vector<fs::path>;

CString NameOf(const fs::path& path) { return FromUtf8(path.native()); }

fs::path Environment(const char* variable, const fs::path& fallback) {
    const char* value = std::getenv(variable);
    return value && *value ? value : fallback;
}

fs::path UserFolder() {
    const fs::path home = Environment("HOME", "/nonexistent") / ".local/share";
    const fs::path data = Environment("XDG_DATA_HOME", home);
    return ((data.is_absolute() ? data : home) / "color/icc").lexically_normal();
}

Paths AllFolders() {
    Paths         folders{UserFolder()};
    const CString shared = NameOf(Environment("XDG_DATA_DIRS", "/usr/local/share:/usr/share"));
    for (const CString& data : Tokenize(shared, u":")) {
        const fs::path folder = (fs::path(ToUtf8(data)) / "color/icc").lexically_normal();
        if (folder.is_absolute() && std::ranges::find(folders, folder) == folders.end())
            folders.push_back(folder);
    }
    return folders;
}

// A folder's own files come before those of its subfolders, each by name, so that a name that occurs twice
// always means the same file. The depth is bounded because links may lead in a circle.
void GatherFiles(const fs::path& folder, Paths& files, int depthLeft = 4) {
    std::set<fs::path> own, subfolders;
    std::error_code    error, ignored;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (entry->is_regular_file(ignored))
            own.insert(entry->path());
        else if (depthLeft > 0 && entry->is_directory(ignored))
            subfolders.insert(entry->path());
    }
    ThrowIfShort(error.value());
    files.insert(files.end(), own.begin(), own.end());
    for (const fs::path& subfolder : subfolders)
        GatherFiles(subfolder, files, depthLeft - 1);
}

Paths FilesIn(const Paths& folders) {
    Paths files;
    for (const fs::path& folder : folders)
        GatherFiles(folder, files);
    return files;
}

// The name is only ever compared with the files that are there; it never reaches the system. Empty: not
// found.
fs::path Find(const CString& name, const Paths& folders) {
    const Paths files = FilesIn(folders);
    const bool  bare  = name.find(u'/') == CString::npos;
    fs::path    inOtherCase;
    for (const fs::path& file : files) {
        const CString candidate = NameOf(bare ? file.filename() : file);
        if (candidate == name)
            return file;
        if (inOtherCase.empty() && CompareNoCase(candidate, name) == 0)
            inOtherCase = file;
    }
    return inOtherCase;
}

HPROFILE OpenFile(const fs::path& path) {
    std::error_code error;
    const uintmax_t size = fs::file_size(path, error); // fails for all but regular files
    if (error || size > INT32_MAX)
        return nullptr;
    std::vector<BYTE> bytes(size);
    errno = 0;
    std::ifstream file(path, std::ios::binary);
    if (!file)
        ThrowIfShort(errno);
    if (!file.read(reinterpret_cast<char*>(bytes.data()), std::streamsize(size)))
        return nullptr;
    return OpenMemory(std::move(bytes));
}

bool HasProfileExtension(const fs::path& file) {
    const CString extension = MakeLower(NameOf(file.extension()));
    return extension == u".icc" || extension == u".icm";
}

} // namespace

HPROFILE Open(const CString& name) { return name.empty() ? nullptr : OpenFile(Find(name, AllFolders())); }

CStringArray List(DWORD deviceClass, DWORD space) {
    CStringArray       names;
    std::set<fs::path> seen;
    for (const fs::path& file : FilesIn(AllFolders())) {
        if (!HasProfileExtension(file) || !seen.insert(file.filename()).second)
            continue;
        const HPROFILE profile = OpenFile(file);
        if (profile && (!deviceClass || Class(profile) == deviceClass) && (!space || Space(profile) == space))
            names.push_back(NameOf(file.filename()));
    }
    return names;
}

CStringArray Folders() {
    CStringArray names;
    std::ranges::transform(AllFolders(), std::back_inserter(names), NameOf);
    return names;
}

bool Install(const CString& path) {
    const fs::path source  = TCSafeAnsiFilenameRead(path);
    const HPROFILE profile = OpenFile(source);
    if (!profile)
        return false;
    std::error_code ignored; // saving will tell
    fs::create_directories(UserFolder(), ignored);
    const TCFileName copy(NameOf(UserFolder() / source.filename()));
    return copy.Save(Bytes(profile).data(), Bytes(profile).size());
}

bool Uninstall(const CString& name) {
    const fs::path  file = Find(name, {UserFolder()});
    std::error_code error;
    // A link in the user's folder may lead to a folder that is somebody else's.
    const fs::path place =
        fs::canonical(file.parent_path(), error).lexically_relative(fs::canonical(UserFolder(), error));
    return !file.empty() && !place.empty() && *place.begin() != ".." && fs::remove(file, error);
}

} // namespace TovixICM
