// A document, its manager and a folder with its pictures
#pragma once

#include "TovixGDI/Filters.h"
#include "TovixGDI/Host.h"
#include "TovixGDI/Resources.h"
#include "platform/common/Registry.h"
#include "platform/objects/Archive.h"
#include "platform/pixels/PixelServices.h"
#include "src/devices/BitmapRC.h"
#include "tests/support/Archives.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"
#include "tests/support/Workshop.h"

#include <gmock/gmock.h>

namespace test {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;
using Session   = TCClassPropertySession;
using Resource  = CPtr<BitmapResource>;
using Resources = std::vector<CPtr<DocResource>>;

// A value that is put back at the end of the scope
template <class T>
struct Setting {
    // Only the variable decides T, since type_identity_t takes the value out of the deduction; a
    // literal of another type is simply converted. The exchange stores the new value and hands
    // back the old one in a single step.
    Setting(T& variable, std::type_identity_t<T> value)
        : place(variable), before(std::exchange(variable, value)) {}
    ~Setting() { place = before; }

    T& place;
    T  before;
};

inline CPtr<CLtBitmap> Photo(int width, int height, int depth = 24) {
    const auto bitmap = MakePtr<CLtBitmap>(CSize(width, height), depth);
    Kernel::CopyPixels(*bitmap, Photograph(width, height));
    return bitmap;
}

inline std::vector<BYTE> BytesOf(const DocResource& resource) {
    const auto block = resource.GetResourceData();
    // A resource without data gives an empty vector, so tests can compare it without a check for
    // null.
    return block ? std::vector(block->GetData(), block->GetData() + block->GetSize()) : std::vector<BYTE>();
}

inline int Distance(const CPtr<const CBitmap>& a, const CPtr<const CBitmap>& b) {
    // Levels differ by 255 at most, so 256 marks bitmaps that are missing or differ in size, and
    // no tolerance can let it pass.
    return a && b && a->Size() == b->Size() ? Difference({a->GetSourceView()}, {b->GetSourceView()}) : 256;
}

inline CPtr<CBitmap> Draw(const BitmapResource& resource, CSize size = {120, 90}) {
    CBitmapRC context;
    context.Create(size, CBitmapRC::Depth32);
    // The ground is opaque white, so what the resource leaves transparent comes out as white in
    // the result.
    context.Clear(0xFFFFFFFF);
    context.DrawBitmapResource(&resource, CRect(CPoint(), size));
    return context.DetachBitmap();
}

template <class T>
CPtr<T> Unarchive(const std::vector<BYTE>& bytes) {
    CMemFile file(bytes.data(), bytes.size());
    return CArchive(&file, CArchive::load).ReadShared<T>();
}

// A fixture that gtest builds anew for each test, so no test sees the folder, filters or document
// of another. The Workshop base is complete before the constructor runs, which is why Name works
// there. Both bases have a Run, and the using declaration below picks the one that takes a shell
// command.
struct Studio : testing::Test, Workshop {
    struct Document : CDocument, CGDIResourceManager {
        // Bases are built in the order in which they are listed, so the CDocument part exists when
        // the manager receives the pointer.
        Document() : CGDIResourceManager(this) {}

        CString         GetPathName() const override { return GetDocumentPath(); }
        IColourManager* GetColourManager() const override { return colours; }

        // Stands in for a host's search: a test puts the answer into hostsFind, and an empty
        // string means that nothing was found.
        bool FindLinkedImageSilently(const TCFileName&, TCFileName& found) override {
            found = hostsFind;
            return !hostsFind.empty();
        }

        // Not owned. It stays null until a test sets it, and the test must keep the manager alive
        // as long as the document may ask for it.
        IColourManager* colours = nullptr;
        CString         hostsFind;
    };

    using Tuning = std::function<void(Session&)>;
    using Workshop::Run;

    Studio() {
        TCAppRegistry::Instance().SetFile(Name("settings.xml"));
        document.SetDocumentPath(Name("doc.zip"));
    }

    // The resolution manager is shared by the whole process, so a level set by one test would
    // otherwise last into the next.
    ~Studio() override { SetLowLevel(0); }

    static void SetLowLevel(int level) {
        BitmapResourceResolutionManager::GetInstance().SetLowResSubSamplingIndex(level);
    }

    void PutPhoto(const std::string& name, int width = 320, int height = 240) {
        // A failed ASSERT leaves only this function. The test is marked as failed but goes on
        // after the call.
        ASSERT_TRUE(filters.Save(Photo(width, height).get(), Name(name)));
    }

    Resource Import(const std::string& name, bool embed, const FilterManagerImportOptions& options = {}) {
        return boost::dynamic_pointer_cast<BitmapResource>(
            filters.Import(&document, Name(name), embed, {}, &options));
    }

    void Save(const Resources& resources, const Tuning& tune = {}, const std::string& name = "doc.zip") {
        TCCompressionArchive zip;
        const auto           session = Start(zip, tune);
        zip.NewArchive();
        ASSERT_TRUE(CP_SaveList(session->CreateProperty("document"), "pictures", resources));
        // The forks must be in the archive before it is written, and the && keeps a half-filled
        // archive from reaching the disk.
        ASSERT_TRUE(session->XMLSaveAllUsedForksToArchive() && zip.SaveArchive(Name(name)));
    }

    template <class T = BitmapResource>
    std::vector<CPtr<T>> Open(const Tuning& tune = {}, const std::string& name = "doc.zip") {
        TCCompressionArchive zip;
        const auto           session = Start(zip, tune);
        std::vector<CPtr<T>> resources;
        // Both the session and the document learn the new path before any fork is loaded, so a
        // file saved under another name is read with that name in place.
        session->documentPath = Name(name);
        document.SetDocumentPath(Name(name));
        if (zip.OpenArchive(Name(name)) && session->XMLLoadAllForksFromArchive() &&
            session->GetFork("document", false))
            CP_LoadList(session->GetFork("document", false), "pictures", resources);
        // Resources are attached once the whole list is read. The list may hold null entries,
        // which stay in it so that positions still match those saved.
        for (const auto& resource : resources)
            if (resource)
                resource->AttachToManager(&document);
        return resources;
    }

    Resource Reopened(const Resource& resource, const Tuning& tune = {}) {
        Save({resource}, tune);
        // With at, a document that opened without pictures throws and fails the test instead of
        // reading past the end.
        return Open(tune).at(0);
    }

    // One resource from a tree that somebody wrote by hand
    template <class T = BitmapResource>
    CPtr<T> FromXml(const std::string& xml, const Tuning& tune = {}) {
        const auto session = Session::Create();
        CPtr<T>    resource;
        if (tune)
            tune(*session);
        if (session->ReadProperties(nullptr, xml))
            CP_LoadObject(session->GetFork(nullptr, false), nullptr, resource);
        return resource;
    }

    Filters  filters;
    Document document;

private:
    // The tuning comes last, so a test can override the marshall and the cloakroom set here.
    // Callers declare the archive before the session, because the session is given its address and
    // must let go of it first.
    CPtr<Session> Start(TCCompressionArchive& zip, const Tuning& tune) {
        const auto session = Session::Create();
        session->SetMarshall(&zip);
        session->cloakroom = document.GetCloakroom();
        if (tune)
            tune(*session);
        return session;
    }
};

} // namespace test
