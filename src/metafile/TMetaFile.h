#pragma once

#include "platform/metadata/XmpMetaData.h"
#include "src/metafile/GroupRecord.h"

#include <atomic>

struct LOGFONTW;

namespace TovixGDI {

// A picture in the library's own metafile format: a tree of records, in units of 1/72000 inch.
// TovixMetaFileRC records one; MetafileFiles.h saves and loads it. Any number of threads may play one
// document.
class TMetaFile : public TCObject {
    TOVIX_CLASS(TMetaFile)
public:
    explicit TMetaFile(bool hostFlag = true) : flag(hostFlag) {}
    TMetaFile(const TMetaFile&);

    std::unique_ptr<TMetaFile> Clone() const; // by way of its file; null when that cannot be written

    TMRTransform&       GetRecords() { return root; }
    const TMRTransform& GetRecords() const { return root; }
    void                Reset() { root.Reset(); }
    void                OnRender() { root.CalculateBounds(); } // when all records have been added
    void                AddBitmap(const CBitmap* counted) { bitmaps.emplace_back(counted); }
    const BitmapList&   GetBitmaps() const { return bitmaps; }

    // What it was recorded for
    void SetDPI(int x, int y = 0) { dpi = {x, y ? y : x}; }
    int  GetXDPI() const { return dpi.cx; }
    int  GetYDPI() const { return dpi.cy; }
    bool GetFlag() const { return flag; } // the host's; the library only keeps it

    void                      SetColourOrder(Kernel::ColourOrder::Type order) { colourOrder = order; }
    Kernel::ColourOrder::Type GetColourOrder() const { return colourOrder; }

    CRect GetBBox() const; // never empty: without bounds it is (0, 0, 100000, 100000)
    CRect GetBBox(int resolution) const { return root.GetBBox(resolution); }

    // The bounds are stretched over the destination. The transparency is placed in the picture's own units.
    // Fill and mapper are not used: on a render context, its current colour mapper is. Each object fades by
    // itself, and shows what it hides. To fade the picture as a whole, play it on a render target in a
    // transparency group of that opacity.
    void Play(CRenderContext*, const CRect& destination, const CFill* = nullptr,
              const CFill* transparency = nullptr, const CColourMapper* = nullptr) const;
    void Play(IRenderTarget*, const CRect& destination, const CFill* = nullptr,
              const CFill* transparency = nullptr, const CColourMapper* = nullptr) const;

    // Of its file, which is written once to find out; 0 when that fails. Later records do not change it.
    DWORD GetDataSize() const;
    void  SetDataSize(DWORD bytes) { dataSize = bytes; }

    // Had the file that it was read from lost something, or did it hold what this version does not know? It
    // is missing here, so ask before you save over that file.
    bool HasDamage() const { return damaged; }
    void SetDamage(bool lost) { damaged = lost; }

    void SetMetadata(const ImageMetaData::XmpMetaData*); // keeps a copy; null: none
    const ImageMetaData::XmpMetaData* GetMetadata() const { return metadata.get(); }

    void FillMap(CColourMapper* mapper) const { root.FillMap(mapper); }
    void RemapColours(ColourRemapper remap, void* context) { root.RemapColours(remap, context); }

    // In the place of every picture, each stretched as the one before was: see TMRBitmap. For texts, ask
    // GetRecords().
    void SubstituteBitmap(const CLtBitmap* bitmap) { root.SubstituteBitmap(bitmap); }
    void GetFonts(std::vector<LOGFONTW>*) const {}

    bool GetProperties(IClassProperty*) const override; // all but the metadata
    bool SetProperties(IClassProperty*) override;

private:
    T2DLtGeneral GetPlacement(const CRect& destination) const;

    TMRTransform                                root;
    bool                                        flag, damaged = false;
    Kernel::ColourOrder::Type                   colourOrder = Kernel::ColourOrder::Bgr;
    CSize                                       dpi{96, 96};
    BitmapList                                  bitmaps;
    std::unique_ptr<ImageMetaData::XmpMetaData> metadata;
    mutable std::atomic<DWORD>                  dataSize = 0;
};

} // namespace TovixGDI
