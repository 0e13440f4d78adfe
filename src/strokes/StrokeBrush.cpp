// A brush's identity, its parts and its stored forms
#include "src/strokes/StrokeBrush.h"

#include "platform/base/Verify.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/strokes/StoredForms.h"
#include "src/strokes/StrokeTextureMipMapVector.h"
#include "src/strokes/StrokeVectorDesc.h"

namespace TovixGDI {
namespace {

constexpr int previewCompression = 9;

// Two keys differ only in case: "image" is the child node of a list item, "Image" the blob inside
// it.
constexpr const char *textureList = "Textures", *textureImage = "image", *textureFile = "Image";
constexpr const char* textureFacts[] = {"Format", "bitDepth", "Width", "Height", "Streamed"};

std::vector<IClassProperty*> GetTextureItems(const IClassProperty& brush) {
    const IClassProperty* const list = brush.GetChild(textureList);
    return list ? list->GetChildren(IClassProperty::ITEM_TAG) : std::vector<IClassProperty*>();
}

// The name goes through a CString that starts with the present value.
void LoadName(const IClassProperty* node, const char* key, TCFileName& name) {
    CString text = name;
    CP_LoadTypeDefault(node, key, text);
    name = text;
}

} // namespace

TOVIX_CLASS_IMPL(CStroke_Brush, nullptr, 10)

CStroke_Brush::CStroke_Brush(TCCryptoObjectManager* registry) { SetManager(registry); }

// Leaves the registry, which would otherwise keep a pointer to a destroyed brush.
CStroke_Brush::~CStroke_Brush() { SetManager(nullptr); }

// A brush is in one registry at most, and leaves the old before it joins the new. Code that
// replaces the brush's identity first calls this with null, because registries find brushes by it.
void CStroke_Brush::SetManager(TCCryptoObjectManager* registry) {
    if (registry == manager)
        return;
    if (manager)
        manager->Unregister(this);
    manager = registry;
    if (manager)
        manager->Register(this);
}

CStroke_Brush& CStroke_Brush::operator=(const CStroke_Brush& other) {
    // Assigned to itself, a brush would lose its file names and mip maps, which AssignBrush clears
    // before it copies.
    if (this != &other)
        AssignBrush(other, other.manager);
    return *this;
}

Kernel::CPtr<CStroke_Brush> CStroke_Brush::CloneGDI() const {
    const auto clone = Kernel::MakePtr<CStroke_Brush>();
    clone->AssignBrush(*this, nullptr);
    return clone;
}

// Textures, preview and vector description are shared with the other brush, while parameters and
// mip maps are copied. File names are not taken over but emptied. The brush joins the given
// registry last, when it is complete.
void CStroke_Brush::AssignBrush(const CStroke_Brush& other, TCCryptoObjectManager* registry) {
    SetManager(nullptr);
    TCCryptoObject::operator=(other);
    repeatAreas = other.repeatAreas;
    fileName = proxyFileName = {};
    SetParams(other.GetParams());

    // Guards the parts of the other brush that may be made on demand, even while it is const.
    TCRecursiveLock lock(other.lazyLock);
    textures   = other.textures;
    unread     = other.unread;
    preview    = other.preview;
    vectorDesc = other.vectorDesc;
    mipMaps.clear();
    for (const auto& chain : other.mipMaps)
        mipMaps.push_back(chain ? std::make_unique<CStrokeTextureMipMapVector>(*chain) : nullptr);
    // Released before the registry is called, so that the registry is not entered with the other
    // brush locked.
    lock.unlock();
    SetManager(registry);
}

// ---- Parts

void CStroke_Brush::SetVectorDesc(const CStrokeVectorDesc& description) {
    // A new object replaces the old one, so brushes that share the former description keep it
    // unchanged.
    vectorDesc = Kernel::MakePtr<CStrokeVectorDesc>(description);
}

void CStroke_Brush::SetParams(const CStrokeBrushParams* given) {
    if (given != params.get())
        params = given ? std::make_unique<CStrokeBrushParams>(*given) : nullptr;
}

// Without a proxy name, a request for it gets the main name.
const TCFileName& CStroke_Brush::GetFileName(bool proxy) const {
    return proxy && !proxyFileName.IsEmpty() ? proxyFileName : fileName;
}

void CStroke_Brush::SetFileName(const TCFileName& name, bool proxy) {
    (proxy ? proxyFileName : fileName) = name;
}

CBitmap* CStroke_Brush::GetPreview(CSize* size) const {
    TC_VERIFY(!size);
    // The lock is not held over the fetch, so two threads may both make a preview; KeepPreview
    // settles which one stays. The pointer returned is not counted for the caller.
    if (!HasPreview())
        FetchPreview();
    const TCRecursiveLock lock(lazyLock);
    return preview.get();
}

void CStroke_Brush::SetPreview(const Kernel::CPtr<CLtBitmap>& bitmap) { preview = bitmap; }

bool CStroke_Brush::HasPreview() const {
    const TCRecursiveLock lock(lazyLock);
    return preview != nullptr;
}

// Of two threads that made one, the first wins.
void CStroke_Brush::KeepPreview(Kernel::CPtr<CBitmap> bitmap) const {
    const TCRecursiveLock lock(lazyLock);
    if (!preview)
        preview = std::move(bitmap);
}

void CStroke_Brush::EnsurePreviewAlphaSet() const {
    // CMYK is left out because its fourth channel is black ink, not alpha.
    if (preview && preview->GetBitsPerPixel() == 32 && !preview->IsCMYK())
        preview->SetAlphaToValue(255);
}

// ---- Stored forms

void SerializeShared(CArchive& archive, Kernel::CPtr<CBitmap>& bitmap) {
    if (archive.IsLoading())
        bitmap = archive.ReadShared<CBitmap>();
    else if (const auto* const dib = dynamic_cast<const CDib*>(bitmap.get()))
        archive.WriteObject(dib->GetStoredForm().get());
    else
        archive.WriteObject(bitmap.get());
}

void CStroke_Brush::Serialize(CArchive& archive) {
    const TCRecursiveLock lock(lazyLock);
    if (archive.IsLoading()) {
        // Loading replaces the identity, so the brush leaves its registry first and stays outside
        // until SetManager is called again.
        SetManager(nullptr);
        mipMaps.clear();
    }
    TCCryptoObject::Serialize(archive);
    const int schema = TCFF::SerializeSchema(archive, 0, 3);
    repeatAreas.Serialize(archive);
    if (archive.IsStoring()) {
        archive << CString(fileName) << CString(proxyFileName);
    } else {
        CString name, proxyName;
        archive >> name >> proxyName;
        fileName      = name;
        // The proxy name is read to reach what follows, but not kept.
        proxyFileName = {};
    }
    SerializeShared(archive, preview);

    if (schema >= 3) {
        SerializeSharedList(archive, textures);
    } else {
        // Before schema 3 there was a single texture. If it was null, the list ends up empty
        // instead of holding a null.
        textures = {archive.ReadShared<CBitmap>()};
        std::erase(textures, nullptr);
    }
    if (schema >= 2)
        SerializeShared(archive, vectorDesc);
    else
        vectorDesc = nullptr;
    if (archive.IsLoading()) {
        EnsurePreviewAlphaSet();
        // Archives hold no mip maps, so they are made from the textures just read. Property trees
        // do store them.
        CreateMipMaps();
    }
}

bool CStroke_Brush::GetProperties(IClassProperty* node) const {
    const TCRecursiveLock lock(lazyLock);
    if (!TCCryptoObject::GetProperties(node) || !repeatAreas.GetProperties(node->AddProperty("RepeatAreas")))
        return false;
    CP_SaveTypeDefault<CString>(node, "FileName", fileName);
    CP_SaveTypeDefault<CString>(node, "ProxyFileName", proxyFileName);
    // Must precede the saving of the preview, which it affects.
    if (auto* const picture = dynamic_cast<CLtBitmap*>(preview.get()))
        picture->SetSerializeQuality(previewCompression);
    // Stops at the first part that fails. Where textures are skipped, their mip maps are too.
    return CP_SaveObject(node, "Vector", vectorDesc) && CP_SaveObject(node, "Preview", preview) &&
           CP_SaveObject(node, "Params", params) && WriteTextures(node) &&
           (SkipsTextures(node) || CP_SaveList(node, "MipMaps", mipMaps));
}

bool CStroke_Brush::SetProperties(IClassProperty* node) {
    // The brush stays unregistered afterwards, also on failure; whoever loads it has to call
    // SetManager.
    SetManager(nullptr);
    if (!TCCryptoObject::SetProperties(node))
        return false;
    if (IClassProperty* areas = node->GetChild("RepeatAreas"))
        repeatAreas.SetProperties(areas);
    LoadName(node, "FileName", fileName);
    LoadName(node, "ProxyFileName", proxyFileName);
    CP_LoadObject(node, "Vector", vectorDesc);
    CP_LoadObject(node, "Preview", preview);
    CP_LoadObject(node, "Params", params);
    if (!SkipsTextures(node))
        ReadTextures(node);
    EnsurePreviewAlphaSet();
    return true;
}

// A texture that could not be read leaves a null in its place, and its file is kept as it was,
// with the facts stored beside it. WriteTextures can then put it back, so that loading and saving
// does not lose it.
bool CStroke_Brush::ReadTextures(IClassProperty* node) {
    const bool read = CP_LoadList(node, textureList, textures);
    unread.clear();
    const auto items = GetTextureItems(*node);
    for (size_t i = 0; !read && i < textures.size(); ++i) {
        // Relies on textures and items running in step, one place for each.
        IClassProperty* const image   = textures[i] ? nullptr : items[i]->GetChild(textureImage);
        bool                  damaged = false;
        const auto            file    = image ? CP_LoadBlob(image, textureFile, &damaged) : nullptr;
        if (!file)
            continue;
        unread.push_back({i, {}, file});
        for (const char* const fact : textureFacts)
            if (CString text; CP_LoadType(image, fact, text))
                unread.back().facts.emplace_back(fact, text);
    }
    mipMaps.clear();
    // Stored mip maps are taken only if the textures are visible.
    if (EnsureTexturesVisible())
        CP_LoadList(node, "MipMaps", mipMaps);
    return read;
}

bool CStroke_Brush::WriteTextures(IClassProperty* node) const {
    if (!CP_SaveList(node, textureList, textures))
        return false;
    const auto items = GetTextureItems(*node);
    for (const UnreadTexture& texture : unread) {
        // An unread file is dropped if its place is gone or has since been given a texture.
        if (texture.index >= textures.size() || textures[texture.index])
            continue;
        IClassProperty* const item = items[texture.index];
        // The list wrote this place as a null, so class, facts and file are added to make it an
        // image again.
        CP_SaveType(item, IClassProperty::CLASS_TAG, CLtBitmap().GetOutputRuntimeClassName());
        IClassProperty* const image = item->AddProperty(textureImage);
        for (const auto& [fact, text] : texture.facts)
            CP_SaveType(image, fact, text);
        CP_SaveBlob(image, textureFile, texture.file.get(), nullptr);
    }
    return true;
}

CArchive& operator>>(CArchive& archive, CStroke_Brush*& brush) {
    brush = archive.ReadShared<CStroke_Brush>().get();
    return archive;
}

} // namespace TovixGDI
