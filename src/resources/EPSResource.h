#pragma once

#include "src/eps/EPSData.h"
#include "src/resources/DocResource.h"

namespace TovixGDI {

// An EPS file of a document that is never run: its bytes go to PostScript printers, and the preview that it
// carries is shown.
class EPSResource : public DocResource {
    TOVIX_CLASS(EPSResource)

public:
    explicit EPSResource(CGDIResourceManager* owner = nullptr) : DocResource(owner) {}
    EPSResource(const EPSResource& other) : EPSResource() { EPSResource::operator=(other); }

    EPSResource&         operator=(const DocResource&) override;
    virtual EPSResource& operator=(const EPSResource&);

    // Reads where the PostScript lies, and the box from its head comments. False: there is no box.
    bool Verify() { return Verify(fileName); }
    bool Verify(const TCFileName&);

    const CRect& GetEPSBbox() const { return data.box; } // in points; top is the lower edge
    DWORD        GetPostscriptOffset() const { return data.postscriptOffset; }
    DWORD        GetPostscriptLength() const { return data.postscriptLength; }

    // The preview is one of the two; a file without a binary header has none.
    bool       CreatePreview();
    CLtBitmap* GetBitmap() const { return data.bitmap.get(); }
    CMetafile* GetMetafile() const { return data.metafile.get(); }
    void       Attach(CLtBitmap* counted) { data.bitmap = counted; }
    void       Attach(std::unique_ptr<CMetafile> picture) { data.metafile = std::move(picture); }

    using DocResource::Create;
    bool Create(const TCFileName&, bool embed, tagImportInfo*) override;
    bool LocateResource(TCFileName& searchFolder, bool ask) override;
    bool LoadResource(tagImportInfo*) override { return EmbedOriginal(); }
    bool FreeResource() override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool LoadEmbedded(tagImportInfo*) override { return true; } // the bytes are all there is to it

private:
    void DropPreviews();
    void RenewPreviews();

    EPSData data;
};

CArchive& operator>>(CArchive&, EPSResource*&);

} // namespace TovixGDI
