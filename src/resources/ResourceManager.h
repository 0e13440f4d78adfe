#pragma once

#include "platform/objects/Cloakroom.h"
#include "platform/objects/FileName.h"
#include "platform/objects/Living.h"
#include "src/filters/ImportInfo.h"

// The host's
struct CDocument {
    virtual ~CDocument() = default;

    virtual CString GetPathName() const = 0; // empty: it has not been saved yet
};

namespace TovixGDI {

class CColour;
class DocResource;

// What the resources of one document know of it. A host derives its own; resources that outlive it have none.
// They follow one that is moved, also into an undo step: AttachToManager brings them back. Move or end it
// only while none of them is drawn. Resources ask for the colour manager and search silently on whichever
// thread draws them.
class CGDIResourceManager : public Kernel::Mortal<CGDIResourceManager> {
public:
    using Remapper = CColour* (*)(const CColour*, void* user);

    explicit CGDIResourceManager(CDocument* owner = nullptr) : document(owner) {}
    CGDIResourceManager(const CGDIResourceManager&)                = default;
    CGDIResourceManager(CGDIResourceManager&&) noexcept            = default;
    CGDIResourceManager& operator=(const CGDIResourceManager&)     = default;
    CGDIResourceManager& operator=(CGDIResourceManager&&) noexcept = default;
    virtual ~CGDIResourceManager()                                 = default;

    CDocument* GetDocument() const { return document; }

    // The folder in which a linked file was last found, and the file that relative paths start from
    const TCFileName& GetLastPath() const { return lastPath; }
    void              SetLastPath(const CString& folder) { lastPath = folder; }
    const TCFileName& GetDocumentPath() const { return documentPath; }
    void              SetDocumentPath(const CString& file) { documentPath = file; }

    // With one, embedded files do not stay in memory.
    Kernel::CPtr<TCCloakroom> GetCloakroom() const { return cloakroom; }
    void                      SetCloakroom(Kernel::CPtr<TCCloakroom> room) { cloakroom = std::move(room); }

    // For the colours of the library's own metafiles. It answers a new colour, which is deleted, or null.
    void SetTMFRemapper(Remapper, void* user);
    void GetTMFRemapper(Remapper&, void*& user) const;

    virtual IColourManager*       GetColourManager() const { return nullptr; }
    virtual ProfileHandling::Type GetICCPolicy() const { return ProfileHandling::Transform; }

    // For a file that has moved. The first and the last ask the user, so a host must override them.
    virtual bool AskFindFile(const CString& name);
    virtual bool FindLinkedImageSilently(const TCFileName& /*file*/, TCFileName& /*found*/) { return false; }
    virtual bool FindLinkedImage(const TCFileName& file, TCFileName& found);

    // An import adds its resource, and a resource's destructor removes it.
    virtual bool AddResource(DocResource*) { return false; }
    virtual bool RemoveResource(DocResource*) { return false; }
    virtual bool FindResourceW(const DocResource*) { return false; }

private:
    CDocument*                document;
    TCFileName                lastPath, documentPath;
    Kernel::CPtr<TCCloakroom> cloakroom;
    Remapper                  remapper     = nullptr;
    void*                     remapperUser = nullptr;
};

} // namespace TovixGDI
