#include "src/photoeditor/LumvexResource.h"

#include "platform/base/Host.h"
#include "platform/base/TextIds.h"
#include "platform/objects/Archive.h"
#include "src/filters/FilterManager.h"
#include "src/photoeditor/FlatPicture.h"
#include "src/photoeditor/LumvexServer.h"

#include <unistd.h>

namespace TovixGDI {

TOVIX_CLASS_IMPL(LumvexResource, &BitmapResource::classInfo, 1)

namespace {

// The link is the main thread's, and no other can ask the user.
bool IsCorrectLumvexInstalled() {
    LumvexServer& server = *LumvexServer::Instance();
    if (gettid() != getpid() || !server.Connect())
        return false;
    server.Disconnect();
    return true;
}

} // namespace

LumvexResource::LumvexResource(CGDIResourceManager* owner, bool attach) : BitmapResource(owner, false) {
    if (attach)
        Register();
}

LumvexResource::LumvexResource(CGDIResourceManager* owner, CBitmap* picture, const RawData& file)
    : BitmapResource(owner, picture, file, nullptr, false) {
    Register();
}

LumvexResource::LumvexResource(const LumvexResource& other) : LumvexResource() { *this = other; }
LumvexResource::~LumvexResource() { MemoryManager::GetInstance().Detach(this); }

LumvexResource& LumvexResource::operator=(const BitmapResource& other) {
    const auto* const same = dynamic_cast<const LumvexResource*>(&other);
    BitmapResource::  operator=(other);
    userCancelled = same && same->userCancelled;
    return *this;
}

// On failure nothing changes.
bool LumvexResource::Take(const RawData& document) {
    if (!document)
        return false;
    const RawData older = ExtractFlatStream(document->GetBytes());
    const Bitmap  picture =
        DecodeFlat(older ? older : ExtractMember(document->GetBytes(), flattenedMember), FormatId::Png);
    if (!picture)
        return false;

    const Change change(*this);
    if (embedded)
        SetResourceData(document);
    if (Rotation turn = Rotation::Upright; MakeImportInfo(nullptr).GetOverrideExifRotate(turn))
        picture->ExifRotate(turn);
    picture->SetContainerFormat(FormatId::Lumvex);
    SetFormat(FormatId::Lumvex);
    ForgetFile();
    CacheVitalInfo(nullptr, picture.get());
    streamed = false;
    Install(picture, 0);
    return true;
}

bool LumvexResource::LoadFile() { return Take(Kernel::RefRawData::Load(fileName)); }
bool LumvexResource::LoadEmbedded() { return Take(original.GetBlock()); }

bool LumvexResource::LoadBitmapFromBuffer(Bytes document) {
    return Take(Kernel::MakePtr<Kernel::RefRawData>(document.data(), document.size()));
}

bool LumvexResource::GetInfoFromBuffer(Bytes document, ImageInfo& image) {
    return ProbeFlat(ExtractFlatStream(document), image);
}

bool LumvexResource::EmbedFile(const TCFileName& file) {
    userCancelled = false;
    ForgetFile(file);
    FreeResource();
    embedded = true;
    SetFileName(file);
    UpdateLastModifiedTime();
    return LoadFile() || (OfferConversion() && LoadFile());
}

bool LumvexResource::LinkFile(const TCFileName& file) {
    userCancelled = false;
    if (!BitmapResource::LinkFile(file) || !(LoadFile() || OfferConversion()))
        return false;
    UpdateLastModifiedTime();
    return true;
}

bool LumvexResource::UpdateLinked() {
    userCancelled = false;
    ForgetFile(fileName);
    if (IsLinked())
        FreeResource();
    if (!LoadFile() && !(OfferConversion() && LoadFile()))
        return false;
    UpdateLastModifiedTime();
    return true;
}

bool LumvexResource::OfferConversion() {
    constexpr int yesNoQuestion = 0x24, error = 0x10;
    if (FilterManager::IsQuietMode() || !fileName.IsRegularFile() || !IsCorrectLumvexInstalled())
        return false;
    if (AfxMessageBox(LoadLocalisedString(TextId::ConvertLumvex), yesNoQuestion, TextId::ConvertLumvex) ==
        IDYES) {
        if (SaveResourceAsNewFormat())
            return true;
        AfxMessageBox(LoadLocalisedString(TextId::LumvexNotConverted), error, TextId::LumvexNotConverted);
    }
    userCancelled = true;
    return false;
}

// A document that the user has open stays open.
bool LumvexResource::SaveResourceAsNewFormat() const {
    LumvexServer& server = *LumvexServer::Instance();
    if (!server.Connect())
        return false;
    const LumvexServer::Document open  = server.IsDocumentOpen(fileName);
    const LumvexServer::Document own   = open ? nullptr : server.OpenDocument(fileName, false);
    const bool                   saved = server.SaveDocument(open ? open : own);
    if (own)
        server.CloseDocument(own);
    server.Disconnect();
    return saved;
}

CArchive& operator>>(CArchive& archive, LumvexResource*& resource) {
    resource = archive.ReadShared<LumvexResource>().get();
    return archive;
}

} // namespace TovixGDI
