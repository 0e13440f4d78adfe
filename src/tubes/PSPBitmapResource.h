#pragma once

#include "platform/objects/FieldsFwd.h"
#include "src/resources/BitmapResource.h"

#include <array>

namespace TovixGDI {

// A picture that is cut into tiles whenever it is loaded: the cells of a tube to paint with, or the nine
// pieces of a border. Without edge widths, a stored grid or a tube's own, it is cut 3 by 3. The tiles are of
// full size, and stay when the picture is reduced or unloaded.
class PSPBitmapResource : public BitmapResource, public IPictureTube {
    TOVIX_CLASS(PSPBitmapResource)

public:
    explicit PSPBitmapResource(CGDIResourceManager* = nullptr);
    PSPBitmapResource(CGDIResourceManager*, CBitmap*, const RawData& file);
    PSPBitmapResource(const PSPBitmapResource&);
    ~PSPBitmapResource() override;

    using BitmapResource::     operator=;
    PSPBitmapResource&         operator=(const BitmapResource&) override;
    virtual PSPBitmapResource& operator=(const PSPBitmapResource&);
    bool                       operator==(const DocResource&) const override;

    // A border of that bitmap, which is shared from now on (never a local). Without widths, each is a third.
    virtual bool CreateFromBitmap(CBitmap*, WORD left, WORD right, WORD top, WORD bottom);
    virtual bool CreateFromBitmap(CBitmap*);
    const WORD*  GetEdgeWidths() const; // those four; null: it is cut by a grid

    // In reading order. A tile lasts until the picture is another.
    unsigned       GetNumberOfTiles() const override;
    const CBitmap* GetBitmapTileAtIndex(unsigned) const override;
    CSize          GetOriginalSize() const override { return BitmapResource::GetOriginalSize(); }

    // To paint: generate an index (-1: there is no choice), select it, and get that tile.
    int  GenerateBitmapSelectionIndex() const override;
    void SetBitmapSelectionIndex(int) const override;

    using BitmapResource::GetBitmap;                       // with an argument: the whole picture
    virtual Kernel::CPtr<const CBitmap> GetBitmap() const; // without tiles, that too
    virtual Bitmap                      GetBitmap();

    bool         LoadResource(tagImportInfo*) override;
    virtual bool LoadEmbedded() { return LoadEmbedded(nullptr); }

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool LoadEmbedded(tagImportInfo*) override;
    bool LoadBitmapFromBuffer(Bytes, tagImportInfo*) override;

private:
    using Edges = std::array<WORD, 4>;

    struct Cutting {
        int   tubeMode = 0;
        bool  byEdges  = false;
        Edges edges{};
        WORD  columns = 0, rows = 0;

        bool operator==(const Cutting&) const = default;

        static const TovixFields::List<Cutting>& Fields();
    };

    static const TovixFields::List<PSPBitmapResource>& Fields();

    void LoadTiles() const;
    bool Cut(const CString* path); // of the file that was loaded; null: from memory

    Cutting             cutting;
    std::vector<Bitmap> tiles;
    mutable int         currentIndex = -1, lastIndex = -1;
    mutable TCRandom    random{1};
};

CArchive& operator>>(CArchive&, PSPBitmapResource*&);

} // namespace TovixGDI
