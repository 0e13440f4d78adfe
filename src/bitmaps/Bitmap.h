#pragma once

#include "platform/codecs/Orientation.h"
#include "platform/icm/Profile.h"
#include "platform/pixels/BaseBitmap.h"
#include "platform/raster/Resample.h"

#include <concepts>
#include <optional>

class CDC;
struct T2DDblSize;

namespace Kernel {
class RefRawData;
}

namespace TovixGDI {

class CGDIColourTransform;
class CMemoryBitmap;

// The base of every bitmap of the library: one pixel store, and all that is done the same way for every
// kind. Rows and points count from the top of the picture, whichever row comes first in memory.
class CBitmap : public Kernel::CBaseBitmap {
public:
    using Order  = Kernel::ColourOrder::Type;
    using Origin = Kernel::BitmapOrigin::Type;

    ~CBitmap() override;
    CBitmap& operator=(const CBitmap&) = delete;

    // Creation. Depth 0 means 8. A refusal (no pixels, more than 2 GB, a depth that no layout has, no
    // memory) leaves the bitmap empty.

    using CBaseBitmap::Create;
    bool Create(const CString&, int) { return true; } // kept for older hosts: it has never done anything

    virtual bool CreateNoFill(int width, int height, int bitsPerPixel, Order, Origin) = 0;
    virtual bool CreateFromBaseBitmap(const Kernel::CBaseBitmap*); // false: a CDib makes no copies

    virtual Kernel::CPtr<CBitmap> CreateInstance() const; // an empty bitmap of the same class
    Kernel::CPtr<CBitmap>         Clone() const { return CloneAs<CBitmap>(); }

    // Shape

    TovixPixels::View GetView() const override;
    TovixPixels::View GetSourceView() const; // for drawing from: first settles whether the alpha counts

    int    Width() const override;
    int    Height() const override;
    int    GetBitsPerPixel() const override;
    int    GetScanlinePadding() const override;
    Origin GetBitmapOrigin() const override;
    CSize  GetSize() const { return Size(); }
    int    GetWidthBytes() const; // of a stored row, with its padding

    virtual int GetDataSize() const { return 0; }
    size_t      Measure() const override { return GetDataSize(); }

    Order        GetColourOrder() const override { return colourOrder; }
    virtual void SetColourOrder(Order);
    bool         IsRGB() const { return GetColourOrder() == Kernel::ColourOrder::Rgb; }
    bool         IsBGR() const { return GetColourOrder() == Kernel::ColourOrder::Bgr; }
    bool         IsCMYK() const { return GetColourOrder() == Kernel::ColourOrder::Cmyk; }
    bool         IsKYMC() const { return GetColourOrder() == Kernel::ColourOrder::Kymc; }
    virtual bool IsMono() const; // grey, with or without alpha

    const BYTE* GetBitmapBitsPtr() const; // the top left pixel of the clip rectangle
    BYTE*       GetBitsPtr();
    int         GetScanlineOffset() const; // from the end of a row of the clip rectangle to its next row

    void GetBitmapInfo(BITMAPINFO*) const; // the header of a DIB of this shape

    // Turned bitmaps exchange their resolutions. Resize keeps them, and resized clones their size on paper.
    virtual int GetSafeXResolution() const; // 96 when there is none
    virtual int GetSafeYResolution() const;
    virtual T2DDblSize
                 GetDotsPerInch() const; // with fractions, where a class keeps them; 0 when there are none
    virtual void SetDotsPerInch(const T2DDblSize&);

    // Palettes. Only a CLtBitmap changes its depth: make one of greys first (its CreateFromBaseBitmap).

    virtual bool RequiresPalette() const { return false; }
    virtual bool SetColourDepth(int bitsPerPixel, const RGBQUAD* colours = nullptr, int ditherMode = 0);
    bool         HasSamePalette(const CBitmap*) const;
    bool         IsGrayscalePalette() const;
    static void  GetGrayscalePalette(RGBQUAD*, int count);
    static void  GetInverseGrayscalePalette(RGBQUAD*, int count);

    // Transparency. An alpha bitmap stays the property of the bitmap that answers it.

    virtual bool IsTransparentIndexed() const { return false; }
    virtual bool HasAlphaChannel() const;

    virtual const CBitmap* GetAlpha() const { return nullptr; }
    virtual CBitmap*       GetAlpha(bool /*create*/) { return nullptr; }
    virtual bool           SetAlpha(CBitmap*) { return false; }
    const CBitmap*         GetAlphaChannel() const { return GetAlpha(); }
    CBitmap*               GetAlphaChannel(bool create) { return GetAlpha(create); }
    void                   SetAlphaToValue(BYTE);

    // Single pixels and runs. A run search answers its start, or -1.

    virtual BYTE  GetAlphaAtPixel(int x, int y) const;
    virtual DWORD GetColAtPixel(int, int) const { return 0; }

    virtual int GetNextStartEnd(int x, int y, int& start, int& end) const;
    virtual int GetNextStartEndCol(int x, int y, int& start, int& end, COLORREF background) const;
    virtual int GetNextStartEndPal(int x, int y, int& start, int& end, int index1, int index2) const;

    // Areas. Of the colour word, its three lowest bytes (for inks all four) go into a pixel as they stand,
    // the lowest first. It holds no alpha: where pixels have one, it becomes 0 if `transparent`, else 255.
    // Any other comes from SetAlphaToValue.

    bool ClearBitmapBits(const CRect*, DWORD colour, bool transparent); // inside the clip rectangle
    bool ClearBitmapBitsRGB(const CRect&, DWORD colour, bool transparent);
    bool ClearBitmapBitsCMYK(const CRect&, DWORD colour, bool transparent);
    bool ScrollBitmapBits(int dx, int dy); // from 8 bits a pixel on

    // Stored values, of bitmaps of one depth and, but for the second, one colour order. Between different
    // palettes the numbers of the entries mean other colours: BitBlt is for pictures.
    bool CopyBitsFrom(const CBitmap* source, const CRect& to, const CRect& from);
    bool CopyBitsFrom(const CBitmap* source, const CRect& from); // of exactly this bitmap's size

    // Channels, counted as they lie in a pixel

    Kernel::CPtr<CBitmap> GetChannel(int channel) const;
    void                  SetChannel(int channel, const Kernel::CBaseBitmap* source);

    // Of 24 bits a pixel or more, or of the colour order Grey; else null.
    Kernel::CPtr<CMemoryBitmap> CreateLuminanceBitmap(bool invert) const;

    // Mirrors, turns and sizes. Black and white scans lose thin lines when they are made smaller here;
    // FilterManager::ResizeBitmap keeps them.

    void FlipV();
    void FlipH();
    void RotateRight180();
    bool RotateLeft90();
    bool RotateRight90();
    void ExifRotate(TovixIMG::Orientation);

    virtual bool          Resize(int width, int height, ResampleOption::Type);
    Kernel::CPtr<CBitmap> CreateResizedClone(int width, int height, ResampleOption::Type) const;

    // Colour conversions into this bitmap. They need the transforms, so their bodies stand in src/colour
    // and nothing in this folder calls them.

    void Convert(const CGDIColourTransform*, const CBitmap* source, const CRect* = nullptr);
    void ConvertFrom16Bit(const CBitmap* source, const CRect* = nullptr);
    void ConvertPalette(const CGDIColourTransform*, const CBitmap* source, const CRect* = nullptr);
    void ConvertCMYKA(const CGDIColourTransform*, const CBitmap* source, const CRect* = nullptr);
    void ConvertBGRA(const CGDIColourTransform*, const CBitmap* source, const CRect* = nullptr);
    void TargetAsBGRA(const CGDIColourTransform*);
    void TargetAsCMYKA(const CGDIColourTransform*);

    virtual const LOGCOLORSPACEW* GetLogicalColourSpace() const { return nullptr; }

    // Device contexts. Bitmaps that live in plain memory paint nothing.

    virtual void PaintToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY) const;
    void         PaintToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY, int fromWidth,
                               int fromHeight) const;
    virtual void StretchToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY,
                                 int fromWidth, int fromHeight, DWORD flags) const;
    virtual void StretchBlendToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY,
                                      int fromWidth, int fromHeight, BYTE opacity, bool ignoreAlpha) const;
    void         BlendToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY, BYTE opacity,
                               bool ignoreAlpha) const;
    virtual void DeleteBitmapDC() {}

    virtual HBITMAP GetHBITMAP() const; // the pixels themselves, not a copy; null when empty

    // Where the picture came from

    const GUID&               GetContainerFormat() const { return containerFormat; }
    void                      SetContainerFormat(const GUID& format) { containerFormat = format; }
    const Kernel::RefRawData* GetOriginalBlobAddress() const { return originalBlob; }
    void                      SetOriginalBlobAddress(const Kernel::RefRawData* blob) { originalBlob = blob; }
    bool                      IsSubSampled() const { return subSampled; }
    void                      SetSubSampled(bool value) { subSampled = value; }
    virtual bool              CheckOriginalRequired() const { return false; }

    // The name, perhaps empty, of a file that is cut off or damaged, so that it lacks pixels; none: it is
    // whole
    const std::optional<CString>& GetDamagedFile() const { return damagedFile; }
    void                          SetDamagedFile(const std::optional<CString>& name) { damagedFile = name; }

    // The colours that the pixels have now, for files that are made of them; null: not known. On a page all
    // pixels are in the document's working space.
    const HPROFILE& GetProfile() const { return profile; }
    void            SetProfile(HPROFILE space) { profile = std::move(space); }

    // Comparing and keeping

    virtual bool  operator==(const CBitmap&) const; // their container formats too
    bool          operator!=(const CBitmap& other) const { return !(*this == other); }
    virtual DWORD GetChecksum() const;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    // Writes a picture file to look at: a channel from 0 on, or one of these.
    enum DebugPart { WholePicture = -1, AlphaOnly = -2, ColourOnly = -3 };
    bool DebugSave(const CString& path, int part = WholePicture) const;

protected:
    CBitmap();
    CBitmap(const CBitmap&); // everything but the pixels

    // New pixels, not cleared, and a clip rectangle around them
    bool Allocate(int width, int height, int bitsPerPixel, Order, Origin, int rowAlignment,
                  std::span<const RGBQUAD> palette = {});
    void Adopt(HBITMAP, Order);
    void CopyDescription(const CBitmap&); // what the copy constructor copies
    void CopyResolution(const Kernel::CBaseBitmap&);

    void SaveProfile(IClassProperty*) const;
    void LoadProfile(IClassProperty*);

    virtual TovixPixels::Layout ChooseLayout(int bitsPerPixel,
                                             Order) const; // of the store, as a device sees it

    // Every change of the store goes through here. Answers the old one.
    virtual HBITMAP ExchangeStore(HBITMAP);

    // For its measures and palette only: the pixels may be swapped out. Null when empty.
    TovixPixels::PixelStore* Shape() const { return store.get(); }

    virtual void     TransferFromTemp(Kernel::CPtr<CBitmap>); // exchanges the pixels
    virtual CBitmap* GetPlane() const { return nullptr; }     // separate alpha, which turns with the pixels

    virtual Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height,
                                                         ResampleOption::Type) const = 0;
    virtual Kernel::CPtr<CBitmap> CreateChannelInstance() const;

    Kernel::CPtr<CBitmap> CreateBlank(int width, int height) const; // same class, layout and palette
    virtual bool          CreateLike(const CBitmap& model, int width, int height);
    void                  Resample(const CBitmap* source, ResampleOption::Type);

    // Part of a plain DIB, counted from its top. It goes in one piece: printers here take any size.
    void PrintStretchToDevice(CDC*, const BITMAPINFO*, const BYTE* bits, int x, int y, int width, int height,
                              int fromX, int fromY, int fromWidth, int fromHeight) const;

    // The area's pixels all become these bytes.
    void FillBytes(const CRect&, const BYTE* pixel);

    // For constructors: an empty size gives an empty bitmap, any other failure throws.
    static void RequirePixels(bool created, int width, int height);

    template <class T>
    Kernel::CPtr<T> CloneAs() const {
        return boost::static_pointer_cast<T>(CloneBase());
    }

    template <class T>
    Kernel::CPtr<T> ResizedCloneAs(int width, int height, ResampleOption::Type option) const {
        return boost::dynamic_pointer_cast<T>(CBitmap::CreateResizedClone(width, height, option));
    }

private:
    Kernel::CPtr<CBitmap> CreateTurned(bool clockwise) const; // without the plane
    bool                  TurnQuarter(bool clockwise);

    HBITMAP                   store;
    Order                     colourOrder = Kernel::ColourOrder::Bgr;
    bool                      subSampled  = false;
    GUID                      containerFormat;
    std::optional<CString>    damagedFile;
    const Kernel::RefRawData* originalBlob = nullptr; // not owned
    HPROFILE                  profile;
};

// Throws when the archive holds an object of another class there. The bitmap lasts as long as the archive,
// unless the caller holds it by a CPtr.
template <std::derived_from<CArchive> Archive, std::derived_from<CBitmap> Kind>
Archive& operator>>(Archive& archive, Kind*& bitmap) {
    bitmap = archive.template ReadShared<Kind>().get();
    return archive;
}

} // namespace TovixGDI
