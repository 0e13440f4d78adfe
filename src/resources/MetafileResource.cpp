/*
 * Keeps a metafile picture that is loaded when first needed. Box, data size and preview go through
 * GetMetafile, which runs DelayLoad; reading from a file or from bytes fills a fresh object from
 * CreatePicture, and Take installs it and marks the resource as loaded. EnhMetafileResource
 * differs in the object that CreatePicture makes and in a schema of its own in archives.
 */
#include "src/resources/MetafileResource.h"

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/devices/BitmapRC.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(MetafileResource, &DocResource::classInfo, 1)
TOVIX_CLASS_IMPL(EnhMetafileResource, &MetafileResource::classInfo, 1)

using Picture = std::unique_ptr<CGDIMetafile>;

MetafileResource& MetafileResource::operator=(const DocResource& other) {
    // The type of same selects the other overload, which clones the picture. From any other kind
    // of resource only the base part is copied, and delayLoad makes the next use fetch the picture
    // anew.
    if (const auto* const same = dynamic_cast<const MetafileResource*>(&other))
        return *this = *same;
    DocResource::operator=(other);
    picture   = nullptr;
    allocated = false;
    delayLoad = true;
    return *this;
}

MetafileResource& MetafileResource::operator=(const MetafileResource& other) {
    DocResource::operator=(other);
    // A resource is the sole owner of its picture, so the copy gets a clone.
    if (this != &other)
        picture = other.picture ? other.picture->Clone() : nullptr;
    return *this;
}

bool MetafileResource::Load(int, const char*) { return embedded = true; }

void MetafileResource::Attach(Picture given) {
    // Take leaves the old picture alone when given null; clearing it first makes Attach(nullptr)
    // remove it.
    picture = nullptr;
    Take(std::move(given));
}

bool MetafileResource::Take(Picture given) {
    if (!given)
        return false;
    picture   = std::move(given);
    allocated = true;
    delayLoad = false;
    return true;
}

Picture MetafileResource::CreatePicture() const { return std::make_unique<CMetafile>(); }
Picture EnhMetafileResource::CreatePicture() const { return std::make_unique<CEnhMetafile>(); }

bool MetafileResource::LoadResource(tagImportInfo*) {
    // The file is read into a separate object, so a failed read does not spoil the picture that is
    // there.
    if (Picture read = CreatePicture(); fileName.IsRegularFile() && read->FromDisk(fileName))
        return Take(std::move(read));
    // Only a link without its original bytes gives up its picture when the file can't be read. An
    // embedded one stays, as it may exist nowhere else.
    if (IsLinked() && !HasOriginal())
        FreeResource();
    return false;
}

bool MetafileResource::LoadResourceFromBuffer(Bytes file, tagImportInfo*) {
    Picture read = CreatePicture();
    return read->FromMemory(file) && Take(std::move(read));
}

bool MetafileResource::FreeResource() {
    picture = nullptr;
    return DocResource::FreeResource();
}

const CGDIMetafile* MetafileResource::GetMetafile() const {
    // Even the const getter may load and so change the resource; callers must not take it for a
    // plain read.
    return const_cast<MetafileResource*>(this)->GetMetafile();
}

CGDIMetafile* MetafileResource::GetMetafile() {
    DelayLoad();
    return picture.get();
}

CRect MetafileResource::GetBBox() const {
    const CRect box = GetMetafile() ? picture->GetBBox() : CRect();
    // A box that is flat in one direction is replaced too: 200 by 0 becomes 1000 by 1000. Negative
    // extents pass, as only zero is tested.
    return box.Width() != 0 && box.Height() != 0 ? box : CRect(0, 0, 1000, 1000);
}

size_t MetafileResource::GetDataSize() const { return GetMetafile() ? picture->GetDataSize() : 0; }

Kernel::CPtr<CLtBitmap> MetafileResource::GetPreview(const CSize& size, bool) {
    CBitmapRC context;
    if (!context.Create(size, CBitmapRC::Depth32))
        return nullptr;
    // Without a picture the preview is a bitmap with nothing played into it; null means only that
    // the context could not be made.
    if (GetMetafile())
        context.PlayMetaFile(picture.get(), CRect(CPoint(), size), fileName);
    return context.DetachLtBitmap();
}

// An embedded picture is what the document has, whatever has become of its file.
bool MetafileResource::CopyResourceTo(const CString& destination, CFileException* sourceError,
                                      CFileException* destinationError) const {
    // The base copies the file itself when the original bytes are held, when a link is valid, or
    // when no picture is loaded but the file is there. In the remaining cases the loaded picture
    // is written out, and without one the copy fails.
    if (HasOriginal() || (IsLinked() && ValidateLink(fileName)) || (!picture && ValidateLink(fileName)))
        return DocResource::CopyResourceTo(destination, sourceError, destinationError);
    TCFileName(TCFileName(destination).GetPath()).CreateFolder();
    const int option = picture && picture->IsBBoxValid() ? CMetafile::WithPlaceableHeader : 0;
    return picture && picture->ToDisk(destination, option); // without that header it would have no size
}

void MetafileResource::Serialize(CArchive& archive) {
    const int version = TCFF::SerializeSchema(archive, 0, 2);
    DocResource::Serialize(archive);
    // The base part must be read first, since it settles embedded. Archives before version 2 hold
    // a picture for links as well; later ones only for embedded resources.
    const bool hasPicture = version < 2 || embedded;
    // Attach, not Take, so that loading an archive without a picture also removes an earlier one.
    if (archive.IsLoading())
        Attach(hasPicture ? archive.ReadOwned<CGDIMetafile>() : nullptr);
    else if (hasPicture)
        archive.WriteOwned(picture.get());
}

void EnhMetafileResource::Serialize(CArchive& archive) {
    // This schema stands before that of the base class, and existing archives depend on the order.
    TCFF::SerializeSchema(archive, 0, 2);
    MetafileResource::Serialize(archive);
}

bool MetafileResource::GetProperties(IClassProperty* node) const {
    // A linked resource writes no picture, only what the base class saves.
    return DocResource::GetProperties(node) && (IsLinked() || CP_SaveObject(node, "Metafile", picture));
}

bool MetafileResource::SetProperties(IClassProperty* node) {
    if (!DocResource::SetProperties(node))
        return false;
    // A missing or unreadable picture is no failure: the present one stays and the result is still
    // true.
    if (Picture read; embedded && CP_LoadObject(node, "Metafile", read))
        Take(std::move(read));
    return true;
}

CArchive& operator>>(CArchive& archive, MetafileResource*& resource) {
    resource = archive.ReadShared<MetafileResource>().get();
    return archive;
}

} // namespace TovixGDI
