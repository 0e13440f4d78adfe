/*
 * Lists the installed ICC profiles by device class and colour space, and finds a file name by its
 * description or the reverse. The named queries pass a kind to EnumICC, which answers from the
 * lists it has kept or builds a new one. Lists are kept while the folders are watched; a change
 * empties the store and then passes on the notice. One mutex guards both the kept lists and the
 * watcher, as the change arrives on the watcher's thread.
 */
#include "src/colour/ColourProfileEnumerator.h"

#include "platform/base/Host.h"
#include "platform/base/ProcessEnd.h"
#include "platform/common/FileSystemWatcher.h"
#include "platform/objects/File.h"
#include "src/colour/ColourProfile.h"

namespace TovixGDI {

namespace {

constexpr DWORD any          = 0;
constexpr DWORD printerClass = TovixICM::Signature("prtr");
constexpr DWORD scannerClass = TovixICM::Signature("scnr");
constexpr DWORD monitorClass = TovixICM::Signature("mntr");
constexpr DWORD rgbSpace     = TovixICM::Signature("RGB ");
constexpr DWORD cmykSpace    = TovixICM::Signature("CMYK");

enum Column { Description, FileName };

// The pairs lie flat in the list, so 1 - given is the other column: a file name (1) found at index
// 5 answers the text at index 4. The first match wins where two profiles share a description, and
// a last entry without a partner is passed over.
CString OtherOfPair(const CStringArray& list, Column given, const CString& text) {
    for (size_t pair = 0; pair + 1 < list.size(); pair += 2)
        if (list[pair + given] == text)
            return list[pair + 1 - given];
    return {};
}

} // namespace

CColourProfileEnumerator::CColourProfileEnumerator() {
    Host(); // made first, so that it outlasts the watcher
}

CColourProfileEnumerator::~CColourProfileEnumerator() { StopMonitorICCDirectory(); }

CColourProfileEnumerator& CColourProfileEnumerator::Instance() {
    static CColourProfileEnumerator    instance;
    [[maybe_unused]] static const bool ends = AtProcessEnd([] { instance.StopMonitorICCDirectory(); });
    return instance;
}

bool CColourProfileEnumerator::EnumPrinters(CStringArray& list, bool cmykOnly) {
    return EnumICC({printerClass, cmykOnly ? cmykSpace : any}, list);
}

bool CColourProfileEnumerator::EnumScanner(CStringArray& list) { return EnumICC({scannerClass, any}, list); }
bool CColourProfileEnumerator::EnumMonitor(CStringArray& list) { return EnumICC({monitorClass, any}, list); }
bool CColourProfileEnumerator::EnumRGB(CStringArray& list) { return EnumICC({monitorClass, rgbSpace}, list); }
bool CColourProfileEnumerator::EnumCMYK(CStringArray& list) { return EnumICC({any, cmykSpace}, list); }

bool CColourProfileEnumerator::EnumICC(Kind kind, CStringArray& list) {
    // Held throughout: the notice of a change made meanwhile must find this list, to drop it.
    const std::lock_guard lock(mutex);
    if (const auto found = kept.find(kind); found != kept.end()) {
        list = found->second;
        return true;
    }
    list.clear();
    for (const CString& name : TovixICM::List(kind.first, kind.second)) {
        list.push_back(CColourProfile::GetSomeDescription(name));
        list.push_back(name);
    }
    // Without a running watch nothing would clear the store when a file changes, so the list is
    // not kept.
    if (watcher && watcher->IsWatching())
        kept[kind] = list;
    return true;
}

CStringArray CColourProfileEnumerator::WorkingSpaces() {
    CStringArray all, cmyk;
    // RGB comes first, so a description that both lists hold leads to the RGB profile. EnumRGB
    // asks for monitor profiles alone; an RGB profile of a printer or scanner is not found here.
    EnumRGB(all);
    EnumCMYK(cmyk);
    all.insert(all.end(), cmyk.begin(), cmyk.end());
    return all;
}

CString CColourProfileEnumerator::GetProfileFromDescription(const CStringArray& list,
                                                            const CString&      description) {
    return OtherOfPair(list, Description, description);
}

CString CColourProfileEnumerator::GetDescriptionFromProfile(const CStringArray& list, const CString& name) {
    return OtherOfPair(list, FileName, name);
}

CString CColourProfileEnumerator::GetProfileFromDescription(const CString& description) {
    return description.empty() ? CString() : GetProfileFromDescription(WorkingSpaces(), description);
}

CString CColourProfileEnumerator::GetDescriptionFromProfile(const CString& name) {
    return name.empty() ? CString() : GetDescriptionFromProfile(WorkingSpaces(), name);
}

bool CColourProfileEnumerator::StartMonitorICCDirectory(std::function<void()> notice) {
    const CStringArray folders = TovixICM::Folders();
    TCFileName(folders.front()).CreateFolder(); // what is not there cannot be watched
    auto       started  = std::make_unique<TCFileSystemWatcher>(folders, [this, notice = std::move(notice)] {
        {
            // The inner braces free the mutex before the notice runs, since a notice that asks for
            // a list at once would lock it again in EnumICC.
            const std::lock_guard lock(mutex);
            kept.clear();
        }
        if (notice && Host().post)
            Host().post(notice);
        else if (notice)
            notice();
    });
    const bool watching = started->IsWatching();
    // Also done when the watch was refused: the former watch ends and the lists kept under it are
    // dropped.
    SetWatcher(std::move(started));
    return watching;
}

void CColourProfileEnumerator::StopMonitorICCDirectory() { SetWatcher(nullptr); }

void CColourProfileEnumerator::SetWatcher(std::unique_ptr<TCFileSystemWatcher> other) {
    {
        const std::lock_guard lock(mutex);
        watcher.swap(other);
        kept.clear();
    }
    other.reset(); // outside the lock, for which its thread may be waiting
}

} // namespace TovixGDI
