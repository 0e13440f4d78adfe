#include "platform/common/Registry.h"

#include "platform/base/Host.h"
#include "platform/base/Verify.h"
#include "platform/objects/File.h"
#include "platform/objects/RawData.h"
#include "platform/objects/Variant.h"
#include "platform/objects/Xml.h"

#include <fcntl.h>
#include <filesystem>
#include <map>
#include <mutex>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

// <settings><tree name="0"><key name="Preferences"><value name="Zoom" data="100"/></key></tree></settings>

namespace {

std::string GetDefaultPath() {
    std::filesystem::path folder;
    if (const char* own = getenv("XDG_CONFIG_HOME"); own && *own == '/')
        folder = own;
    else if (const char* home = getenv("HOME"); home && *home == '/')
        folder = std::filesystem::path(home) / ".config";
    else if (const passwd* user = getpwuid(getuid()))
        folder = std::filesystem::path(user->pw_dir) / ".config";
    else
        return {};
    const CString product = TCFileName(Host().productName).GetTitle();
    return folder / (product.empty() ? "TovixGDI" : ToUtf8(product)) / "settings.xml";
}

// What changes when the file is replaced
using Stamp = std::tuple<ino_t, off_t, time_t, long>;

Stamp GetStamp(const std::string& path) {
    struct stat file;
    if (stat(path.c_str(), &file) != 0 || !S_ISREG(file.st_mode))
        return {};
    return {file.st_ino, file.st_size, file.st_mtim.tv_sec, file.st_mtim.tv_nsec};
}

CString Read(pugi::xml_node node, const char* attribute) {
    std::string_view stored = node.attribute(attribute).value();
    CString          text;
    GetValue(stored, text);
    return text;
}

pugi::xml_node FindChild(pugi::xml_node parent, const char* tag, const CString& name, bool create) {
    for (const pugi::xml_node child : parent.children(tag))
        if (CompareNoCase(Read(child, "name"), name) == 0)
            return child;
    if (!create)
        return {};
    const std::string stored = EscapeForXml(name, false);
    pugi::xml_node    child  = Made(parent.append_child(tag));
    SetAttribute(child, "name", stored.c_str());
    return child;
}

void CreateFolderOf(const std::string& path) {
    std::error_code ignored;
    create_directories(std::filesystem::path(path).parent_path(), ignored);
}

// Keeps other hosts from changing the settings. It is the user's comfort, not a condition: where it cannot be
// had within a second, because the folder is read-only or its holder has stopped, all goes on without it.
class HostsLock {
public:
    ~HostsLock() { Release(); }

    explicit operator bool() const { return file >= 0; }

    void Take(const std::string& settings) {
        constexpr auto pause = std::chrono::milliseconds(2);
        constexpr int  most  = 500;
        CreateFolderOf(settings);
        const std::string path = settings + ".lock";
        if ((file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600)) < 0)
            return;
        int tries = 1;
        while (flock(file, LOCK_EX | LOCK_NB) != 0) {
            if (errno != EWOULDBLOCK || tries++ == (patient ? most : 1)) {
                patient = false; // a stopped host costs a second once, not at each value
                close(std::exchange(file, -1));
                return;
            }
            std::this_thread::sleep_for(pause);
        }
        patient = true;
    }

    void Release() {
        if (file < 0)
            return;
        flock(file, LOCK_UN); // also for a child process that has the descriptor
        close(std::exchange(file, -1));
    }

private:
    int  file    = -1;
    bool patient = true;
};

} // namespace

struct TCRegistry::Store {
    std::recursive_mutex       lock;
    std::optional<std::string> path; // none: the default one, which is not asked for before it is needed
    pugi::xml_document         document;
    Stamp                      stamp;
    HostsLock                  hosts; // from a batch's first reading to its writing
    int                        batches   = 0;
    bool                       changed   = false;
    bool                       unwritten = false; // some values last only as long as the process
    bool unread = false; // the file is there and could not be read, so it must not be written over
    Kernel::CPtr<Kernel::RefRawData> damaged; // the file, as long as it has not been written over
    std::map<int, TCRegistry>        trees;

    const std::string& GetPath() { return path ? *path : path.emplace(GetDefaultPath()); }

    void SetFile(const CString& name) {
        const std::lock_guard guard(lock);
        path   = TCSafeAnsiFilenameRead(name);
        stamp  = {};
        unread = unwritten = false;
        damaged            = nullptr;
        document.reset();
    }

    TCRegistry& GetTree(int kind) {
        const std::lock_guard guard(lock);
        return trees.try_emplace(kind, *this, kind).first->second;
    }

    void Refresh() {
        bool mayHaveChanged = unread;
        if (batches > 0 && !hosts && !changed && !GetPath().empty()) {
            hosts.Take(*path);
            mayHaveChanged |= hosts && !unwritten; // a stamp can be equal by chance
        }
        const Stamp now = GetStamp(GetPath());
        if ((now == stamp && !mayHaveChanged) || changed)
            return;
        const auto bytes = now == Stamp() ? nullptr : Kernel::RefRawData::Load(FromUtf8(*path));
        unread = now != Stamp() && !bytes; // for want of descriptors, say: the next call tries again
        if (unread)
            return;

        pugi::xml_document read;
        if (bytes) {
            const pugi::xml_parse_result parsed = read.load_buffer(bytes->GetData(), bytes->GetSize());
            if (parsed.status == pugi::status_out_of_memory)
                throw std::bad_alloc();
            if (!parsed)
                read.reset();
        }
        damaged   = bytes && bytes->GetSize() && !read.child("settings") ? bytes : nullptr;
        document  = std::move(read);
        stamp     = now;
        unwritten = false;
    }

    pugi::xml_node FindKey(int kind, const char* section, bool create) {
        Refresh();
        pugi::xml_node key = document.child("settings");
        if (!key && create) {
            document.reset();
            key = document.append_child("settings");
        }
        key = FindChild(key, "tree", Format(u"%d", kind), create);
        for (const CString& name : Tokenize(FromUtf8(section ? section : ""), u"\\"))
            key = FindChild(key, "key", name, create);
        return key;
    }

    // Under a name that is still free
    void KeepDamaged() {
        if (!damaged)
            return;
        std::string name = *path + ".damaged";
        for (int number = 2; std::filesystem::exists(name); ++number)
            name = FormatA("%s.damaged%d", *path, number);
        CFile file(FromUtf8(name), CFile::modeCreate | CFile::modeWrite);
        file.Write(damaged->GetData(), damaged->GetSize());
        file.Close();
        damaged = nullptr;
        TCTraceError("The settings were damaged, and begin anew. The old ones are kept in " + name);
    }

    void Save() {
        if (!std::exchange(changed, false) || GetPath().empty())
            return;
        try {
            if (unread)
                throw CFileException(CFileException::accessDenied);
            const std::string xml = ToXml(document, pugi::format_default);
            CreateFolderOf(*path);
            KeepDamaged();
            CFile file(FromUtf8(*path), CFile::modeCreate | CFile::modeWrite);
            file.Write(xml.data(), xml.size());
            file.Close();
            stamp = hosts ? GetStamp(*path) : Stamp(); // else another's may stand there already
        } catch (const std::exception&) {
            unwritten = true;
            TCTraceError("The settings could not be written to " + *path);
        }
    }
};

TCRegistry::Batch::Batch(TCRegistry& registry) : store(registry.store) {
    store.lock.lock();
    ++store.batches;
}

TCRegistry::Batch::~Batch() {
    if (--store.batches == 0) {
        store.Save();
        store.hosts.Release();
    }
    store.lock.unlock();
}

bool TCRegistry::Get(const char* section, const char* name, CString& text) const {
    const std::lock_guard guard(store.lock);
    const pugi::xml_node  value =
        FindChild(store.FindKey(kind, section, false), "value", FromUtf8(name ? name : ""), false);
    if (value)
        text = Read(value, "data");
    return value;
}

bool TCRegistry::Get(const char* section, const char* name, int& number) const {
    CString text;
    Get(section, name, text);
    const std::string narrow = ToUtf8(text);
    std::string_view  digits = narrow;
    return GetValue(digits, number);
}

int TCRegistry::GetInt(const char* section, const char* name, int fallback) const {
    Get(section, name, fallback);
    return fallback;
}

bool TCRegistry::GetBool(const char* section, const char* name, bool fallback) const {
    return GetInt(section, name, fallback) != 0;
}

void TCRegistry::Set(const char* section, const char* name, const CString& text) {
    const Batch    batch(*this);
    pugi::xml_node value =
        FindChild(store.FindKey(kind, section, true), "value", FromUtf8(name ? name : ""), true);
    if (value.attribute("data") && Read(value, "data") == text)
        return;
    SetAttribute(value, "data", EscapeForXml(text, false).c_str());
    store.changed = true;
}

void TCRegistry::Set(const char* section, const char* name, int number) {
    Set(section, name, Format(u"%d", number));
}

void TCRegistry::SetBool(const char* section, const char* name, bool on) { Set(section, name, int(on)); }

bool TCRegistry::GetValueNameList(const char* section, CStringArray* names, CStringArray* values) const {
    const std::lock_guard guard(store.lock);
    const pugi::xml_node  key = store.FindKey(kind, section, false);
    for (const pugi::xml_node value : key.children("value")) {
        if (names)
            names->push_back(Read(value, "name"));
        if (values)
            values->push_back(Read(value, "data"));
    }
    return key;
}

CStringArray TCRegistry::GetSubKeys(const char* section) const {
    const std::lock_guard guard(store.lock);
    CStringArray          names;
    for (const pugi::xml_node key : store.FindKey(kind, section, false).children("key"))
        names.push_back(Read(key, "name"));
    return names;
}

TCAppRegistry::TCAppRegistry()
    : current(std::make_unique<TCRegistry::Store>()), previous(std::make_unique<TCRegistry::Store>()) {
    previous->SetFile({});
}

TCAppRegistry::~TCAppRegistry() = default;

TCAppRegistry& TCAppRegistry::Instance() {
    static TCAppRegistry instance;
    return instance;
}

TCRegistry& TCAppRegistry::GetRegistry(int kind) { return current->GetTree(kind); }
TCRegistry& TCAppRegistry::GetPreviousRegistry(int kind) { return previous->GetTree(kind); }
void        TCAppRegistry::SetFile(const CString& name) { current->SetFile(name); }
void        TCAppRegistry::SetPreviousFile(const CString& name) { previous->SetFile(name); }

CString TCAppRegistry::GetFile() const {
    const std::lock_guard guard(current->lock);
    return FromUtf8(current->GetPath());
}
