// Brush files of both kinds, and what is loaded from them when it is first asked for
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/FFStorage.h"
#include "platform/objects/PropertyArchives.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/strokes/StoredForms.h"
#include "src/strokes/StrokeBrush.h"
#include "src/strokes/StrokeTextureMipMapVector.h"
#include "src/strokes/StrokeVectorDesc.h"

#include <filesystem>

namespace TovixGDI {
namespace {

// Both names are levels of the property tree in a brush file: Save puts the brush node under the
// root, and BrushFile looks for it in the same place, so files stay readable only while the two
// agree.
constexpr const char *rootKey = "Root", *brushKey = "Brush";

constexpr DWORD reading = TCFFStorage::modeRead;

// Carries the wish to leave out textures along with the tree. SkipsTextures gets it back from a
// node's session, so no reading method needs another parameter.
class BrushSession : public TCClassPropertySession {
public:
    bool skipTextures = false;
};

// A brush file that is open for reading
class BrushFile {
public:
    // The node stays null if the file is no archive, has no root or has no brush in it; callers
    // have to test for that before they read.
    explicit BrushFile(const TCFileName& name, bool withTextures = true) {
        session->skipTextures = !withTextures;
        if (!archive.OpenIfArchive(name))
            return;
        if (const IClassProperty* root = GetFromXMLInArchive(*session, rootKey, archive))
            node = root->GetChild(brushKey);
    }

    IClassProperty* GetBrushNode() const { return node; } // null: it is no such file

private:
    // The node is a bare pointer into the session's tree, so a BrushFile has to stay in scope for
    // as long as its node is read. The session is declared after the archive and is therefore let
    // go first.
    TCCompressionArchive       archive;
    Kernel::CPtr<BrushSession> session = Kernel::MakePtr<BrushSession>();
    IClassProperty*            node    = nullptr;
};

} // namespace

bool CStroke_Brush::SkipsTextures(const IClassProperty* node) {
    // A node from another kind of session, such as a whole document, fails the cast and yields
    // false, so its textures are not skipped.
    const auto* const session = dynamic_cast<const BrushSession*>(node->GetSession());
    return session && session->skipTextures;
}

bool CStroke_Brush::IsNetworkName(const TCFileName& name) {
    const CString& text = name;
    // Counts leading slashes of either kind: "//host/a" gives 2 and is a network name, "/home/a"
    // gives 1 and "C:/a" gives 0. Text of slashes alone gives npos, which also passes; the size
    // test keeps an empty name and a single slash from doing so.
    return name.IsUrl() || (text.size() >= 2 && text.find_first_not_of(u"/\\") >= 2);
}

// Documents name these files. A pipe or a device would never end, and a server would learn who is reading.
bool CStroke_Brush::IsLocalFile(const TCFileName& name) {
    std::error_code ignored;
    // The order matters: a network name is turned down before the file system is asked about it.
    // With the error code, a failed query counts as false instead of throwing.
    return !name.IsEmpty() && !IsNetworkName(name) &&
           std::filesystem::is_regular_file(TCSafeAnsiFilenameRead(name), ignored);
}

// ---- The container with a property tree

Kernel::CPtr<CStroke_Brush> CStroke_Brush::Load(const TCFileName& name, bool withTextures) {
    const BrushFile             file(name, withTextures);
    Kernel::CPtr<CStroke_Brush> brush;
    if (file.GetBrushNode())
        CP_LoadObject(file.GetBrushNode(), nullptr, brush);
    return brush;
}

bool CStroke_Brush::LoadTextures(IClassProperty* node, bool useProxy) {
    // A node that is given is read directly, without touching any file. Otherwise the name is
    // tested before it is opened, and the opened file stays alive until its node has been read.
    if (node)
        return ReadTextures(node);
    if (!IsLocalFile(GetFileName(useProxy)))
        return false;
    const BrushFile file(GetFileName(useProxy));
    return file.GetBrushNode() && ReadTextures(file.GetBrushNode());
}

bool CStroke_Brush::LoadPreview(IClassProperty* node, bool useProxy) {
    if (!node) {
        if (!IsLocalFile(GetFileName(useProxy)))
            return false;
        const BrushFile file(GetFileName(useProxy));
        return file.GetBrushNode() && LoadPreview(file.GetBrushNode(), useProxy);
    }
    // The result tells only whether a preview was read. After a failure GeneratePreview may still
    // draw one, so false does not mean that the brush has none.
    const bool read = CP_LoadObject(node, "Preview", preview);
    GeneratePreview();
    EnsurePreviewAlphaSet();
    return read;
}

bool CStroke_Brush::Save(const TCFileName& name, bool withTextures, bool withPreview) {
    TCCompressionArchive archive;
    if (name.IsEmpty() || !archive.NewArchive())
        return false;
    // This comes before anything is written, since the textures may have to be read from the file
    // that SaveArchive replaces.
    if (withTextures)
        FetchBeforeSaving();

    const auto session = TCClassPropertySession::Create(brushKey);
    session->SetMarshall(&archive);
    IClassProperty* const node = session->CreateProperty(rootKey)->AddProperty(brushKey);
    node->AddAttribute(IClassProperty::CLASS_TAG, GetOutputRuntimeClassName());
    // Each step runs only if those before it succeeded, so SaveArchive is not reached after a
    // failure. GetProperties already writes what the brush holds; SaveTextures therefore accepts
    // an existing "Textures" child, and a preview in hand is not saved a second time.
    return GetProperties(node) && (!withTextures || SaveTextures(node)) &&
           (!withPreview || preview || SavePreview(node)) && SaveAsXMLToArchive(*session, archive) &&
           archive.SaveArchive(name);
}

bool CStroke_Brush::SaveTextures(IClassProperty* node) {
    return node && (node->GetChild("Textures") || WriteTextures(node));
}

bool CStroke_Brush::SavePreview(IClassProperty* node) {
    if (!node)
        return false;
    GeneratePreview();
    return CP_SaveObject(node, "Preview", preview);
}

bool CStroke_Brush::StoreProxy(const CString& sourceFolder, const CString& proxyFolder, const CString& name) {
    TCFileName source, proxy;
    source.Set(sourceFolder, name);
    proxy.Set(proxyFolder, name);

    // The names are changed before saving because they are stored with the brush: the proxy has no
    // file name of its own, and its proxy name points to the source. The former names are kept in
    // case saving fails.
    const TCFileName formerName  = std::exchange(fileName, {}),
                     formerProxy = std::exchange(proxyFileName, source);
    // Copies the list, not the bitmaps, which both lists hold by count.
    Textures   held              = textures;
    bool       saved             = false;
    const auto restore           = [&] {
        textures = std::move(held);
        if (!saved) {
            fileName      = formerName;
            proxyFileName = formerProxy;
        }
    };
    try {
        // The preview has to be drawn while the textures are still there. Then the list is
        // emptied, for Save writes any textures that it finds even when none are asked for.
        GeneratePreview();
        textures.clear();
        saved = Save(proxy, false, true);
    } catch (...) {
        // The textures come back on every way out, but the former names only when nothing was
        // saved. After a success the brush goes on with the source as its proxy name.
        restore();
        throw;
    }
    restore();
    return saved;
}

// ---- The compound file

bool CStroke_Brush::SerializeFile(DWORD mode) {
    const bool reads = mode & reading;
    // Reading needs an existing local file, while writing needs only a name, as the file may not
    // exist yet.
    if (reads ? !IsLocalFile(fileName) : fileName.IsEmpty())
        return false;
    // Has to precede Open, which may be about to replace the file that holds the textures.
    if (!reads)
        FetchBeforeSaving();

    TCFFStorage storage;
    if (!storage.Open(fileName, mode & reading) || !SerializeMisc(storage, mode))
        return false;
    // Reading stops after the identity, repeat areas and proxy name; textures, preview and vector
    // description are fetched when first asked for. Writing stores all the streams and commits
    // only if each one succeeded.
    return reads || (SerializePreview(storage, mode) && SerializeTextures(storage, mode) &&
                     SerializeVectorDesc(storage, mode) && storage.Commit());
}

bool CStroke_Brush::SerializeStream(TCFFStorage& storage, const char* name, DWORD mode,
                                    const std::function<void(CArchive&)>& exchange) try {
    const bool reads = mode & reading;
    // When writing, this is an empty buffer that is present, so the test below fails only for a
    // stream that could not be read.
    const auto bytes = reads ? storage.ReadStream(name) : std::vector<BYTE>();
    if (!bytes)
        return false;
    CMemFile file(bytes->data(), bytes->size());
    CArchive archive(&file, reads ? CArchive::load : CArchive::store);
    exchange(archive);
    // Closing flushes what the archive still buffers; without it, Detach could hand over an
    // incomplete stream.
    archive.Close();
    return reads || storage.WriteStream(name, file.Detach());
} catch (const CException&) {
    return false;
}

bool CStroke_Brush::SerializeStream(Kernel::CPtr<CBitmap>& bitmap, TCFFStorage& storage, const char* name,
                                    DWORD mode) {
    return SerializeStream(storage, name, mode, [&](CArchive& archive) { SerializeShared(archive, bitmap); });
}

bool CStroke_Brush::SerializeMisc(TCFFStorage& storage, DWORD mode) {
    return SerializeStream(storage, "CStroke_BrushData", mode, [&](CArchive& archive) {
        // Reading goes into copies, which are taken over only once all of them have been read, so
        // a damaged stream leaves the brush as it was. The order of the calls below is the layout
        // of the stream and has to stay the same for both directions.
        TCCryptoObject     identity  = *this;
        CStrokeRepeatAreas areas     = repeatAreas;
        CString            proxyName = proxyFileName;
        TCFF::SerializeSchema(archive, 0, 1);
        identity.Serialize(archive);
        areas.Serialize(archive);
        TCFF::Serialize(archive, proxyName);
        if (archive.IsStoring())
            return;

        // Names the base class so that only the identity is assigned, not the whole brush.
        TCCryptoObject::operator=(identity);
        repeatAreas   = areas;
        proxyFileName = proxyName;
        if (manager)
            manager->Register(this); // under its new identity
    });
}

bool CStroke_Brush::SerializeTextures(TCFFStorage& storage, DWORD mode) {
    // With textures A, B and C only A is written; without any, a null is.
    Kernel::CPtr<CBitmap> first = textures.empty() ? nullptr : textures.front();
    if (!SerializeStream(first, storage, textureStream, mode))
        return false;
    if (mode & reading)
        TakeTextures(first ? Textures{first} : Textures());
    return true;
}

bool CStroke_Brush::SerializePreview(TCFFStorage& storage, DWORD mode) {
    if (!(mode & reading))
        GeneratePreview();
    const bool done = SerializeStream(preview, storage, "CStroke_BrushPreview", mode);
    if (mode & reading)
        EnsurePreviewAlphaSet();
    return done;
}

bool CStroke_Brush::SerializeVectorDesc(TCFFStorage& storage, DWORD mode) {
    if (!(mode & reading))
        GetVectorDesc();
    return SerializeStream(storage, "CStroke_BrushVectorDesc", mode,
                           [&](CArchive& archive) { SerializeShared(archive, vectorDesc); });
}

// ---- When it is first asked for

// A blank brush of the same kind does the reading, so that no other thread sees it half done.
Kernel::CPtr<CStroke_Brush> CStroke_Brush::CreateReader() const {
    // Creating the object by its runtime class lets a derived brush use its own loading methods.
    // If that gives no brush, a plain one does the reading.
    Kernel::CPtr<CStroke_Brush> reader = dynamic_cast<CStroke_Brush*>(GetRuntimeClass()->CreateObject());
    if (!reader)
        reader = Kernel::MakePtr<CStroke_Brush>();
    // The reader gets no proxy name, so whichever name it is asked for leads to this one file.
    reader->fileName = GetFileName(true);
    return reader;
}

// The textures may lie in the very file that is about to be replaced. One that is yet to be made is not
// missing.
void CStroke_Brush::FetchBeforeSaving() const {
    if (const TCFileName& name = GetFileName(true); !IsLocalFile(name)) {
        const TCRecursiveLock lock(lazyLock);
        // Records the very state that FetchTextures is about to work out for a missing file, so
        // that it returns early and traces no warning.
        withoutTextures = {name, 0, std::nullopt};
    }
    GetTexture(-1, -1);
}

void CStroke_Brush::FetchTextures() const {
    const TCFileName& name = GetFileName(true);
    if (name.IsEmpty())
        return;
    const bool      isThere = IsLocalFile(name);
    const FileState state   = isThere ? FileState{name, name.GetFileLength(), name.GetModifiedTimeStamp()}
                                      : FileState{name, 0, std::nullopt};
    TCRecursiveLock lock(lazyLock);
    // The last attempt on a file with this name, size and time gave nothing, so it is not repeated
    // for every stroke. If the file then grows from 4000 to 5000 bytes, the states differ and it
    // is tried again.
    if (withoutTextures == state)
        return;
    if (!isThere) {
        withoutTextures = state;
        lock.unlock();
        TCTraceError("A brush is drawn without textures, for it has no local file of this name: " +
                     ToUtf8(CString(name)));
        return;
    }
    // Reading and scaling run unlocked so that other threads need not wait. Two threads may
    // therefore read the same file at once.
    lock.unlock();

    const auto reader = CreateReader();
    if (TCFFStorage storage; storage.Open(name, reading))
        reader->SerializeTextures(storage, reading);
    else
        reader->LoadTextures(true);
    // Done on the reader, so that textures and smaller copies appear to other threads together.
    reader->CreateMipMaps();

    lock.lock();
    if (reader->textures.empty()) {
        // Only an empty list counts as a failure. If another thread has stored its textures
        // meanwhile, those stay and this result is dropped, since pointers to them may already be
        // in use.
        withoutTextures = state;
    } else if (textures.empty()) {
        textures = std::move(reader->textures);
        unread   = std::move(reader->unread);
        mipMaps  = std::move(reader->mipMaps);
    }
}

void CStroke_Brush::FetchPreview() const {
    const TCFileName& name = GetFileName(true);
    // Returns without drawing either, so the preview of such a brush stays null.
    if (IsNetworkName(name))
        return;
    if (IsLocalFile(name)) {
        const auto reader = CreateReader();
        if (TCFFStorage storage; storage.Open(name, reading))
            reader->SerializePreview(storage, reading);
        else if (const BrushFile file(name); file.GetBrushNode())
            CP_LoadObject(file.GetBrushNode(), "Preview", reader->preview);
        reader->EnsurePreviewAlphaSet();
        KeepPreview(reader->preview);
    }
    // Draws only if there is still no preview, whether the file was missing or had none.
    GeneratePreview();
}

const CStrokeVectorDesc* CStroke_Brush::GetVectorDesc() const {
    TCRecursiveLock lock(lazyLock);
    if (vectorDesc)
        return vectorDesc.get();
    lock.unlock();

    const auto reader = CreateReader();
    if (TCFFStorage storage; IsLocalFile(reader->fileName) && storage.Open(reader->fileName, reading))
        reader->SerializeVectorDesc(storage, reading);

    lock.lock();
    // Looks again, for another thread may have been faster; its description is kept because
    // callers may hold the bare pointer. A file without one leads to the default.
    if (!vectorDesc)
        vectorDesc = reader->vectorDesc ? reader->vectorDesc : CStrokeVectorDesc::CreateDefault();
    return vectorDesc.get();
}

} // namespace TovixGDI
