#pragma once

#include "src/eps/EPSData.h"
#include "src/metafile/TMetaFile.h"
#include "src/resources/DocResource.h"

namespace TovixGDI {

// A drawing of a document, as the filter of its format makes it into an own metafile. One thread at a time.
class TMetaFileResource : public DocResource {
    TOVIX_CLASS(TMetaFileResource)

public:
    // Without a format, that of the file's extension is taken.
    explicit TMetaFileResource(const GUID& containerFormat = {}, CGDIResourceManager* owner = nullptr)
        : DocResource(owner), container(containerFormat) {}
    TMetaFileResource(const TMetaFileResource& other) : TMetaFileResource() {
        TMetaFileResource::operator=(other);
    }

    TMetaFileResource&         operator=(const DocResource&) override;
    virtual TMetaFileResource& operator=(const TMetaFileResource&);

    using DocResource::Create;
    bool         Create(const TCFileName&, bool embed, tagImportInfo*) override;
    virtual bool Load(int id, const CString& type); // only makes it embedded
    void         Attach(std::unique_ptr<TMetaFile>);

    // These load it. Null: it cannot be had; its box is then 1000 by 1000.
    const TMetaFile* GetMetafile() const;
    TMetaFile*       GetMetafile();
    CRect            GetBBox() const;
    size_t           GetDataSize() const override;

    // Before it is drawn: an EPS picture is imported again if it was made for less resolution or the other
    // colour model. What GetMetafile has answered may be gone then.
    virtual void ReloadForRC(int xDpi, int yDpi, bool cmyk) const;

    void RemapColours(ColourRemapper, void* context);

    // What it is

    Type        GetType() const override { return TMetaFileType; }
    const GUID& GetContainerFormat() const { return container; }
    bool        GetImageInfo(ImageInfo&) const; // as its filter tells it
    CString     DescribeFormat() const;
    CString     GetSizeInfoString() const { return {}; }
    bool        ValidateEmbedded() const override { return document || DocResource::ValidateEmbedded(); }

    CString DescribeICCProfile() const override;
    CString DescribeNormalization() const override;
    bool    IsNormalized() const override { return !ignoreProfile; }
    bool    CanNormalize() const override { return true; }
    bool    GetIgnoreICCProfile() const { return ignoreProfile; }
    void    SetIgnoreICCProfile(bool ignore) override { ignoreProfile = ignore; }

    // Of an EPS file

    const CRect&        GetEPSBbox() const { return eps.box; }
    DWORD               GetPostscriptOffset() const { return eps.postscriptOffset; }
    DWORD               GetPostscriptLength() const { return eps.postscriptLength; }
    bool                ShouldPreviewByDefault() const { return IsEps(); }
    const CGDIMetafile* GetPreviewMetafile() const { return IsEps() ? eps.metafile.get() : nullptr; }

    // Bitmaps with alpha that fit the size; at a resolution, 3072 by 2048. GetPreviewImage answers the
    // file's own preview where that is larger.
    Kernel::CPtr<CLtBitmap> GetPreview(const CSize&, bool) override;
    Kernel::CPtr<CBitmap>   GetPreviewImage(const CSize&) const;
    Kernel::CPtr<CBitmap>   GetPreviewImage(int resolution) const;

    bool LoadResource(tagImportInfo*) override;
    bool FreeResource() override;
    void Unload() override; // a drawing that is its only copy stays

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool LoadResourceFromBuffer(Bytes, tagImportInfo*) override;
    bool LoadEmbedded(tagImportInfo*) override;

private:
    bool          IsEps() const;
    tagImportInfo GetWishes(const tagImportInfo*) const;
    void          Identify(Bytes file);
    bool          Import(Bytes file, const tagImportInfo*);
    bool          Take(std::unique_ptr<TMetaFile>); // false for null, and the document stays
    void          FinishImport(TMetaFile&, Bytes file) const;

    Kernel::CPtr<CBitmap> DrawPreview(const CSize&) const;

    GUID                               container;
    EPSData                            eps;
    mutable std::unique_ptr<TMetaFile> document;
    bool                               ignoreProfile = false;
    bool                               fitsPage      = true; // an EPS file's, into the frame; else its marks
    mutable CString                    profileDescription;
};

CArchive& operator>>(CArchive&, TMetaFileResource*&);

} // namespace TovixGDI
