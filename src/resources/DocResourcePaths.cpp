#include "platform/common/Registry.h"
#include "src/resources/DocResource.h"

#include <algorithm>

// DocResource: its file's names, and the search for a file that has moved

namespace TovixGDI {

namespace {

constexpr int applicationSettings = 2;

// Where the document lies, or is to lie: a host may have no CDocument, and tell only its path.
TCFileName FindDocument(const CDocument* document, const CGDIResourceManager* manager) {
    const CString saved = document ? document->GetPathName() : CString();
    return saved.empty() && manager ? manager->GetDocumentPath() : TCFileName(saved);
}

TCFileName InFolder(const CString& folder, const TCFileName& file) {
    TCFileName joined;
    joined.Set(folder, file.GetTitle());
    return joined;
}

} // namespace

void DocResource::SetFileName(const CString& name) {
    UpdateFileName(name);
    originalPath = fileName;
}

void DocResource::UpdateFileName(const CString& name) {
    namedByDocument = namedByDocument && name == CString(fileName);
    fileName        = name;
    relativePath    = GetRelativePath();
    versionRead     = 0;
}

// Others may be reading a name that stays.
void DocResource::FollowFile(const CString& found) {
    const TCRecursiveLock lock(loadLock);
    if (found == CString(fileName))
        return;
    const bool byDocument = namedByDocument;
    SetFileName(found);
    namedByDocument = byDocument;
    versionRead     = fileName.GetVersion();
}

CString DocResource::GetRelativePath() const {
    if (!manager || manager->GetDocumentPath().IsEmpty() || fileName.IsEmpty())
        return {};
    return TCFileName::GetRelativePath(manager->GetDocumentPath().GetPath(), fileName);
}

TCFileName DocResource::GetResolvedRelativePath(const CString& base) const {
    const TCFileName      from = base.empty() ? FindDocument(GetDocument(), manager) : TCFileName(base);
    const TCRecursiveLock lock(loadLock);
    if (from.IsEmpty() || relativePath.IsEmpty() || !relativePath.IsRelative())
        return {};
    return TCFileName::ResolveRelativePath(from.GetPath(), relativePath);
}

CString DocResource::GetPreferredFileExtension() const {
    const CString extension = fileName.GetExt();
    return extension.empty() ? u"bin" : extension;
}

bool DocResource::ValidateLink(const TCFileName& file) const {
    return file.IsRegularFile() || GetResolvedRelativePath().IsRegularFile();
}

bool DocResource::ValidateLink(bool evenIfEmbedded) const {
    return (embedded && !evenIfEmbedded) || ValidateLink(fileName);
}

TCFileName DocResource::CopyFileName() const {
    const TCRecursiveLock lock(loadLock);
    return fileName;
}

TCFileName DocResource::GetVerifiedFilePath() const {
    for (const TCFileName& known : {CopyFileName(), GetResolvedRelativePath()})
        if (known.IsRegularFile())
            return known;
    TCFileName folder = manager ? manager->GetLastPath() : TCFileName();
    return LocateResourcePath(folder, false);
}

CString DocResource::LocateResourcePath(TCFileName& searchFolder, bool ask) const {
    const TCFileName lost = CopyFileName(), document = FindDocument(GetDocument(), manager);
    if (!document.IsEmpty())
        for (const TCFileName& candidate :
             {InFolder(document.GetPath(), lost),
              searchFolder.IsEmpty() ? TCFileName() : InFolder(searchFolder, lost),
              GetResolvedRelativePath()})
            if (candidate.IsRegularFile())
                return candidate;
    if (TCFileName found = lost; LocateInWizardImages(found))
        return found;

    TCFileName found;
    if (!manager || !((manager->FindLinkedImageSilently(lost, found) && found.IsRegularFile()) ||
                      (ask && manager->FindLinkedImage(lost, found) && found.IsRegularFile())))
        return {};
    searchFolder = found.GetPath();
    return found;
}

bool DocResource::LocateResource(TCFileName& searchFolder, bool ask) {
    const CString found = LocateResourcePath(searchFolder, ask);
    if (found.empty())
        return false;
    const TCRecursiveLock lock(loadLock);
    FollowFile(found);
    return LoadResource(nullptr);
}

bool DocResource::LocateInWizardImages(TCFileName& file) {
    CStringArray names, folders;
    GetWizardImagesDirectoryList(u"Directories\\WizardImagesDir", &names, &folders);
    for (size_t i = 0; i < names.size(); ++i)
        if (const TCFileName candidate = folders[i] + file.GetTitle();
            CompareNoCase(names[i].substr(0, 4), u"Path") == 0 && candidate.IsRegularFile()) {
            file = candidate;
            return true;
        }
    return false;
}

void DocResource::GetWizardImagesDirectoryList(const CString& key, CStringArray* names,
                                               CStringArray* folders) {
    TCAppRegistry& settings = TCAppRegistry::Instance();
    GetWizardImagesDirectoryList(&settings.GetRegistry(applicationSettings), key, names, folders);
    GetWizardImagesDirectoryList(&settings.GetPreviousRegistry(applicationSettings), key, names, folders);
}

void DocResource::GetWizardImagesDirectoryList(const TCRegistry* registry, const CString& key,
                                               CStringArray* names, CStringArray* folders) {
    if (!registry || !names || !folders)
        return;
    struct Entry {
        CString  name, folder;
        unsigned order;
    };
    constexpr int      usualOrder = 500;
    const std::string  section    = ToUtf8(key);
    std::vector<Entry> entries;

    CStringArray valueNames, values;
    registry->GetValueNameList(section.c_str(), &valueNames, &values);
    for (size_t i = 0; i < values.size(); ++i)
        entries.push_back({valueNames[i], values[i], usualOrder});
    for (const CString& name : registry->GetSubKeys(section.c_str())) {
        const std::string below = section + '\\' + ToUtf8(name);
        entries.push_back({name, {}, unsigned(registry->GetInt(below.c_str(), "Order", usualOrder))});
        registry->Get(below.c_str(), "Path", entries.back().folder);
    }

    std::ranges::stable_sort(entries, {}, &Entry::order);
    for (const Entry& entry : entries) {
        names->push_back(entry.name);
        folders->push_back(entry.folder);
    }
}

} // namespace TovixGDI
