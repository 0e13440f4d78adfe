#pragma once

#include "platform/common/CryptoObject.h"
#include "platform/common/EventDispatcher.h"
#include "platform/common/Locks.h"
#include "platform/objects/FileName.h"
#include "src/bitmaps/Bitmap.h"
#include "src/strokes/StrokeBrushParams.h"
#include "src/strokes/StrokeRepeatAreas.h"

class TCFFStorage;

namespace TovixGDI {

class CLtBitmap;
class CRenderContext;
class CStrokeTextureMipMapVector;
class CStrokeVectorDesc;

// For hosts; it takes no part in drawing, and is never stored.
struct Stroke_Texture : IPropHandler {
    bool GetProperties(IClassProperty*) const override { return false; }
    bool SetProperties(IClassProperty*) override { return false; }

    int32_t values[4] = {};
    CString name;
};

// What a brush stroke lays along its path: textures or, without any, the shapes of a vector description.
//
// A texture's width runs along the stroke, and its top row lies on the outer side. The bytes of an 8-bit one
// are ink, whatever its palette, through which the pen paints: of a gradient its last colour. One in colour
// is drawn as it is with a pen whose fill is none; a solid pen gives it its hue.
//
// Textures and preview may stay in the brush's file until they are first asked for. Any number of threads may
// draw with one brush, but not while it is changed.
class CStroke_Brush : public TCCryptoObject, public TCEventDispatcher<> {
    TOVIX_CLASS(CStroke_Brush)
public:
    using Textures = std::vector<Kernel::CPtr<CBitmap>>;

    explicit CStroke_Brush(TCCryptoObjectManager* = nullptr);
    CStroke_Brush(const CStroke_Brush&) = delete;
    ~CStroke_Brush() override;

    // ---- Identity. Copies share the bitmaps, and have no file names.

    using TCCryptoObject::              operator=;
    virtual CStroke_Brush&              operator=(const CStroke_Brush&); // and joins the other's registry
    virtual Kernel::CPtr<CStroke_Brush> CloneGDI() const;                // in no registry
    virtual bool operator==(const CStroke_Brush& other) const { return GetID() == other.GetID(); }
    bool         operator!=(const CStroke_Brush& other) const { return !(*this == other); }

    CString                GetDisplayName() const { return GetLabel(); }
    TCCryptoObjectManager* GetManager() const { return manager; }
    void                   SetManager(TCCryptoObjectManager*);

    // ---- Textures, held by count. All changes but SetTexture drop the preview, the vector description and
    // the proxy file name.

    int GetTextureCount() const; // of those it holds now

    // The smallest copy that is at least `size` pixels high; below 0, the texture itself. An index below 0
    // means the first that there is: one that could not be read is null. Only the first form loads.
    CBitmap* GetTexture(int index, int size) const;
    CBitmap* GetTextureAt(int index, int size) const;
    bool     IsVector() const { return !GetTexture(-1, -1); }

    // A texture comes from MakePtr or new, never a local. These two turn a CLtBitmap that is neither of 8
    // bits nor 24- or 32-bit RGB into ink, in place.
    void AppendTexture(CBitmap*);
    void ReplaceTexture(int index, CBitmap*);
    void SetTexture(int index, const Kernel::CPtr<CLtBitmap>&);
    void RemoveTexture(int index);
    void RemoveAllTextures();
    void ReplaceTextures(Textures);

    void CreateMipMaps(); // unless there are some
    void ProcessMipMap(const Kernel::CPtr<CBitmap>&) const;

    // Mends the palettes of ink that were stored with a white last entry. False: it changed one.
    bool EnsureTexturesVisible();
    bool IsBrokenPalette(const RGBQUAD*) const;

    // Decodes again the bitmaps that came from these bytes.
    virtual bool HandleBlobChange(const Kernel::CPtr<Kernel::RefRawData>&);

    // ---- Its other parts

    const CStrokeVectorDesc* GetVectorDesc() const; // the default one, if it has none
    void                     SetVectorDesc(const CStrokeVectorDesc&);
    void                     GenerateDefaultVectorDesc() const { GetVectorDesc(); }

    const CStrokeBrushParams* GetParams() const { return params.get(); }
    CStrokeBrushParams*       GetParams() { return params.get(); }
    void                      SetParams(const CStrokeBrushParams*); // keeps a copy

    const CStrokeRepeatAreas& GetRepeatAreas() const { return repeatAreas; }
    CStrokeRepeatAreas&       GetRepeatAreas() { return repeatAreas; }

    // ---- The preview: a sample stroke, 210 by 40 pixels

    CBitmap*
    GetPreview(CSize* mustBeNull = nullptr) const; // read or drawn first; null for a brush on the network
    void SetPreview(const Kernel::CPtr<CLtBitmap>&);
    void ClearPreview() { preview = nullptr; }
    void ResetPreview() { ClearPreview(); }

    // These need a render context, so their bodies stand in src/devices.
    void GeneratePreview() const;                // unless there is one
    void DrawPreviewToRC(CRenderContext*) const; // into its device clip rectangle

    // ---- Brush files. What is missing is loaded from the proxy file name or, without one, from the file
    // name.

    const TCFileName& GetFileName(bool proxy) const;
    void              SetFileName(const TCFileName&, bool proxy);

    // Its file names are those stored in the file. Null: it cannot be read.
    static Kernel::CPtr<CStroke_Brush> Load(const TCFileName&, bool withTextures);

    // From a brush's node; without one, from the file
    virtual bool LoadTextures(bool useProxy) { return LoadTextures(nullptr, useProxy); }
    virtual bool LoadTextures(IClassProperty*, bool useProxy);
    virtual bool LoadPreview(bool useProxy) { return LoadPreview(nullptr, useProxy); }
    virtual bool LoadPreview(IClassProperty*, bool useProxy);

    // What it holds is always written; what is asked for is first loaded or drawn.
    virtual bool Save(const TCFileName&, bool withTextures, bool withPreview);
    virtual bool Save(bool withTextures, bool withPreview) {
        return Save(fileName, withTextures, withPreview);
    }
    virtual bool SaveTextures(IClassProperty*);
    virtual bool SavePreview(IClassProperty*);

    // Writes all but the textures into the proxy folder; from then on they are sought in the source folder.
    bool StoreProxy(const CString& sourceFolder, const CString& proxyFolder, const CString& name);

    // The older kind of file, a compound one under the file name. Mode 1 reads, 0 writes. A plain brush keeps
    // only its first texture there. False: the file, or the stream, is missing or damaged.
    virtual bool SerializeFile(DWORD mode);
    virtual bool SerializeMisc(TCFFStorage&, DWORD mode);
    virtual bool SerializeTextures(TCFFStorage&, DWORD mode);

    // A brush that has been read is in no registry.
    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    static constexpr const char* textureStream = "CStroke_BrushTexture";

    void AssignBrush(const CStroke_Brush&, TCCryptoObjectManager*);
    void EnsurePreviewAlphaSet() const;

    bool SerializePreview(TCFFStorage&, DWORD mode);
    bool SerializeVectorDesc(TCFFStorage&, DWORD mode);

    static bool SerializeStream(Kernel::CPtr<CBitmap>&, TCFFStorage&, const char* name, DWORD mode);
    static bool SerializeStream(TCFFStorage&, const char* name, DWORD mode,
                                const std::function<void(CArchive&)>&);

    const Textures& GetTextures() const { return textures; }
    void            TakeTextures(Textures); // without mip-maps; nothing else is dropped

private:
    // A file as it was when nothing could be loaded from it
    struct FileState {
        CString              name;
        uint64_t             size = 0;
        std::optional<CTime> changed;

        bool operator==(const FileState&) const = default;
    };

    static bool IsNetworkName(const TCFileName&);
    static bool IsLocalFile(const TCFileName&); // a regular one
    static bool SkipsTextures(const IClassProperty*);

    // The picture of a texture that could not be read, as the document has it. It is written back until the
    // host changes the textures.
    struct UnreadTexture {
        size_t                                       index;
        std::vector<std::pair<const char*, CString>> facts;
        Kernel::CPtr<Kernel::RefRawData>             file;
    };

    void CreateMipMaps(size_t index);
    void DropDerived();
    bool ReadTextures(IClassProperty*);
    bool WriteTextures(IClassProperty*) const;
    bool HasPreview() const;

    Kernel::CPtr<CStroke_Brush> CreateReader() const;
    void                        FetchTextures() const;
    void                        FetchBeforeSaving() const;
    void                        FetchPreview() const;
    void                        KeepPreview(Kernel::CPtr<CBitmap>) const;

    TCCryptoObjectManager*              manager = nullptr;
    CStrokeRepeatAreas                  repeatAreas;
    TCFileName                          fileName, proxyFileName;
    std::unique_ptr<CStrokeBrushParams> params;

    // What comes when it is first asked for, to any thread. It is made outside the lock.
    mutable TCCriticalSection                                        lazyLock;
    mutable Textures                                                 textures;
    mutable std::vector<UnreadTexture>                               unread;
    mutable std::vector<std::unique_ptr<CStrokeTextureMipMapVector>> mipMaps; // there may be fewer, and nulls
    mutable Kernel::CPtr<CBitmap>                                    preview;
    mutable Kernel::CPtr<CStrokeVectorDesc>                          vectorDesc;
    mutable std::optional<FileState>                                 withoutTextures;
};

// Throws at an object of another class. The brush lasts as long as the archive, unless it is held.
CArchive& operator>>(CArchive&, CStroke_Brush*&);

} // namespace TovixGDI
