#pragma once

#include "src/resources/DocResource.h"
#include "src/winmetafile/GDIMetafile.h"

namespace TovixGDI {

// A Windows metafile of a document. An embedded one keeps the picture, not the bytes of its file.
class MetafileResource : public DocResource {
    TOVIX_CLASS(MetafileResource)

public:
    explicit MetafileResource(CGDIResourceManager* owner = nullptr) : DocResource(owner) {}
    MetafileResource(const MetafileResource& other) : MetafileResource() {
        MetafileResource::operator=(other);
    }

    MetafileResource&         operator=(const DocResource&) override;
    virtual MetafileResource& operator=(const MetafileResource&);

    using DocResource::Create;
    virtual bool Create(Bytes file) { return Create(file, nullptr); }
    virtual bool Load(int id, const char* type); // only makes it embedded
    void         Attach(std::unique_ptr<CGDIMetafile>);

    // These load it. Null: it cannot be had; its box is then 1000 by 1000.
    const CGDIMetafile*     GetMetafile() const;
    CGDIMetafile*           GetMetafile();
    CRect                   GetBBox() const;
    size_t                  GetDataSize() const override;
    Kernel::CPtr<CLtBitmap> GetPreview(const CSize&, bool allowTransparent) override;

    Type    GetType() const override { return WinMetafileType; }
    CString GetSizeInfoString() const { return {}; }
    bool    ValidateEmbedded() const override { return picture || DocResource::ValidateEmbedded(); }
    bool    CopyResourceTo(const CString& destination, CFileException* sourceError = nullptr,
                           CFileException* destinationError = nullptr) const override;

    bool LoadResource(tagImportInfo*) override;
    bool FreeResource() override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool LoadResourceFromBuffer(Bytes, tagImportInfo*) override;

    std::string WhyOtherKind() const override { return "it is no Windows metafile"; }

    virtual std::unique_ptr<CGDIMetafile> CreatePicture() const;

private:
    bool Take(std::unique_ptr<CGDIMetafile>); // false for null, and the picture stays

    std::unique_ptr<CGDIMetafile> picture;
};

// The same for an enhanced metafile
class EnhMetafileResource : public MetafileResource {
    TOVIX_CLASS(EnhMetafileResource)

public:
    using MetafileResource::MetafileResource;
    using MetafileResource::operator=;

    void Serialize(CArchive&) override;

protected:
    std::unique_ptr<CGDIMetafile> CreatePicture() const override;
};

CArchive& operator>>(CArchive&, MetafileResource*&);

} // namespace TovixGDI
