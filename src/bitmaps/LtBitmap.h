#pragma once

#include "platform/base/GlobalMemory.h"
#include "platform/base/Resources.h"
#include "platform/common/Values.h"
#include "src/bitmaps/Bitmap.h"

#include <atomic>
#include <mutex>
#include <optional>

class CPalette;

namespace TovixGDI {

class CDib;

// The main bitmap: any depth, rows padded to four bytes, a palette up to 8 bits a pixel, a resolution, a
// transparent colour, and a device context that draws into its pixels.
class CLtBitmap : public CBitmap {
    TOVIX_CLASS(CLtBitmap)

public:
    static constexpr int   DefaultCompression = 10002; // whatever the file format thinks best
    static constexpr DWORD PaintWithoutAlpha  = 1;     // a flag of StretchToDevice

    // All but the first throw when there is no memory. New pixels are not cleared.
    explicit CLtBitmap(bool allowHBitmap = true);
    CLtBitmap(int width, int height, int bitsPerPixel, Order, bool allowHBitmap = true);
    CLtBitmap(CSize, int bitsPerPixel, bool allowHBitmap = true);
    CLtBitmap(const CLtBitmap&, bool allowHBitmap = true);
    CLtBitmap(const Kernel::CBaseBitmap&, bool allowHBitmap);
    ~CLtBitmap() override;

    // Creation. A count of 0 means the whole palette; without colours it is a ramp of greys.

    bool Create(int width, int height, int bitsPerPixel, Order, Origin) override; // white
    bool Create(int width, int height, int bitsPerPixel, const BYTE* bits, const RGBQUAD* colours, int count,
                Order, Origin);
    bool CreateNoFill(int width, int height, int bitsPerPixel, Order, Origin) override;
    bool CreateNoFill(int width, int height, int bitsPerPixel, const RGBQUAD* colours, int count, Order,
                      Origin);
    bool CreateWithPalette(int width, int height, int bitsPerPixel, const RGBQUAD* colours, int count, Order,
                           Origin) override;
    bool CreateToSpec(const Kernel::CBaseBitmap* model);

    bool Create(HINSTANCE, const ResourceName&, const CString& type); // a picture file built into a module
    bool Create(const Kernel::CPtr<Kernel::RefRawData>& file, const GUID& format);

    bool CreateFromBaseBitmap(const Kernel::CBaseBitmap*) override;
    bool CreateFromBaseBitmap(const Kernel::CBaseBitmap*, bool allowHBitmap);
    bool CreateFromLtBitmap(const CLtBitmap*);
    bool CreateFromLtBitmap(const CLtBitmap*, bool allowHBitmap);
    bool CreateFromDib(const CDib*);
    bool CreateFromDib(const CDib*, bool allowHBitmap);
    bool CreateFromHglobal(HGLOBAL packedDib);
    bool CreateFromHBITMAP(const HBITMAP&, bool useBlt = false); // the copy is the same either way

    Kernel::CPtr<CBitmap>   CreateInstance() const override;
    Kernel::CPtr<CLtBitmap> Clone() const { return CloneAs<CLtBitmap>(); }

    using CBitmap::CopyBitsFrom;
    bool CopyBitsFrom(const CLtBitmap*); // of the same size and depth; the palette stays

    static void UpdateToSupportedBitmapDepth(int& bitsPerPixel); // 1, 4, 8, 24 or 32
    static int  AdjustBitmapDepth(int& bitsPerPixel, int low, int high);

    // Shape

    TovixPixels::View GetView() const override;

    int  GetBitsPerPixel() const override; // -1 when empty
    int  GetBytesPerLine() const;          // -1 when empty
    int  GetDataSize() const override;
    int  GetImageSize() const { return GetDataSize(); }
    int  Top() const { return 0; }
    bool IsValid() const { return Shape() != nullptr; }
    bool IsAllocated() const { return allocated; }
    void SetAllocated(bool value) { allocated = value; }
    void SetClippingUsingHandle();

    void SetResolution(int x, int y) override { resolution = CSize(x, y); }
    int  GetXResolution() const override { return resolution.cx; }
    int  GetYResolution() const override { return resolution.cy; }

    // Palettes

    RGBQUAD* GetPalette() const override; // always 2 ^ depth entries, of which GetPaletteSize are in use
    int      GetPaletteSize() const override;
    bool     HasPalette() const { return GetPaletteSize() > 0; }
    bool     RequiresPalette() const override;
    COLORREF GetPaletteColour(int index) const;
    bool     GetColourIndex(const COLORREF&, int& index) const;

    std::unique_ptr<CPalette> GetCPalette() const;

    bool SetPalette(const RGBQUAD* colours, int count, int first); // refused while there is a device context
    bool SetPalette(const CPalette*);
    void SetGreyScalePalette();
    void SetInverseGreyscalePalette();
    bool MakeSimpleGreyScale(bool invert); // green alone, of 8 bits; true: all was grey. See MakeGreyscale.
    void SwapColourOrder();

    // Dither modes: 0 none, 1 ordered, which makes each fourth pixel of white 252, 2 Floyd-Steinberg. From a
    // palette to a shorter one only with its colours; and the depth that it has already changes nothing: go
    // by way of 24 bits. What a transparent colour has cut out gets an entry of its own. Where none is left,
    // in colours that were given or of 1 bit, or there is alpha that the new depth cannot hold, it shows
    // again: ReturnSupported lays the picture onto a colour.
    bool SetColourDepth(int bitsPerPixel, const RGBQUAD* colours = nullptr, int ditherMode = 0) override;
    static int BuildQuantizedPalette(int bitsPerPixel, RGBQUAD* out, const CBitmap* source,
                                     COLORREF reservedColour = 0, bool reserve = false);

    // Transparency. IsTransparent looks at the pixels once and keeps its answer until a call sets the alpha.

    bool IsTransparent() const override;
    void SetTransparent(bool) override;
    void SetPalTransparent(bool);
    void SetTransparencyChecked(bool value) { transparencyKnown = value; }
    void NoteAlphaChange(); // by who keeps all of it in order: where it is 0 throughout, nothing shows
    bool HasAlphaChannel() const override { return GetBitsPerPixel() == 32; }

    // Or a PALETTEINDEX. Alpha goes before it: an opaque picture of 32 bits takes none, so give it 24 first.
    void SetTransparentColour(const COLORREF&) override;
    bool IsTransparentIndexed() const override { return hasTransparentColour; }
    bool GetTransparencyColour(COLORREF&) const override;
    bool GetTransparencyIndex(int&) const override;

    Kernel::CPtr<CLtBitmap> CreateMaskFromAlpha(int bitsPerPixel) const; // black: alpha 0; else white
    Kernel::CPtr<CLtBitmap> CreateMaskFromTransparencyIndex(int bitsPerPixel) const; // white: transparent

    // A copy of the alpha bytes of a transparent 32-bit bitmap, refreshed by every call; false drops it.
    const CBitmap* GetAlpha() const override;
    CBitmap*       GetAlpha(bool create) override;

    bool  SetAlpha(CBitmap*) override; // makes room for it: 32 bits, but 16 for greys without a palette
    bool  SetBitmapAlpha(const CLtBitmap*);
    bool  SetBitmapAlpha(const CMemoryBitmap*);
    bool  SetBitmapAlphaFade(const CLtBitmap* other, BYTE fade, const CRect* = nullptr); // a bitwise AND
    void  AlphaToTargetColour(COLORREF); // at 32 bits, but for inks; ReturnSupported does it for all
    void  Premultiply();
    void  Demultiply();
    DWORD GetAsRGBA(BYTE* out) const; // answers the bytes needed

    // Single pixels and runs

    DWORD GetColAtPixel(int x, int y) const override;

    int GetNextStartEnd(int x, int y, int& start, int& end) const override;
    int GetNextStartEndCol(int x, int y, int& start, int& end, COLORREF background) const override;
    int GetNextStartEndPal(int x, int y, int& start, int& end, int index1, int index2) const override;

    // Sizes and turns

    Kernel::CPtr<CLtBitmap> CreateResizedClone(int width, int height, ResampleOption::Type option) const {
        return ResizedCloneAs<CLtBitmap>(width, height, option);
    }
    Kernel::CPtr<CLtBitmap> GenerateThumbnail(CSize box, bool keepAlpha) const; // 32 bits, of the box's size

    bool Trim(const CRect&);
    bool Rotate(TCAngle); // clockwise, not smoothed; new corners are transparent if it can say so, else white
    int  GetStoredRotation() const { return storedRotation; }
    void SetStoredRotation(int hundredths) { storedRotation = hundredths; }

    // Device contexts

    // Cleared pixels for a header and its palette. There are no file mappings here: a section gives null.
    static HBITMAP CreateHBitmap(const BITMAPINFO&, BYTE*& bits);
    static HBITMAP CreateHBitmap(const BITMAPINFO&, void* section);

    bool GetAllowHBitmapCreation() const { return allowHBitmap; }
    CDC* GetBitmapDC(); // stays this bitmap's, and follows it when the pixels are replaced
    void ResetBitmapDC();
    void DeleteBitmapDC() override;

    using CBitmap::PaintToDevice;
    void PaintToDevice(CDC*, const CRect& to, const CRect& from) const;
    void StretchToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY, int fromWidth,
                         int fromHeight, DWORD flags) const override;
    void StretchBlendToDevice(CDC*, int x, int y, int width, int height, int fromX, int fromY, int fromWidth,
                              int fromHeight, BYTE opacity, bool ignoreAlpha) const override;

    HGLOBAL CreateAsDib(int bitsPerPixel = -1) const; // a packed DIB, laid onto white; the caller frees it
    HBITMAP CreateAsHBITMAP() const;                  // a copy

    // Keeping. The pixels travel as a picture file in the container format.

    void SetSerializeQuality(int value) { compression = value; }
    int  GetSerializeQuality() const { return compression; }
    bool CheckOriginalRequired() const override;
    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    Kernel::CPtr<CBaseBitmap> CloneBase() const override;
    Kernel::CPtr<CBitmap> CreateResizedCloneBase(int width, int height, ResampleOption::Type) const override;
    Kernel::CPtr<CBitmap> CreateChannelInstance() const override { return CreateInstance(); }

    bool    CreateLike(const CBitmap& model, int width, int height) override;
    HBITMAP ExchangeStore(HBITMAP) override;
    void    TransferFromTemp(Kernel::CPtr<CBitmap>) override;

private:
    Kernel::CPtr<CLtBitmap> Make(int width, int height, int bitsPerPixel, Order, Origin,
                                 const RGBQUAD* colours = nullptr) const; // null: refused
    CBitmap*                RefreshAlpha(bool wanted) const;
    bool                    MakeRoomForAlpha();
    std::optional<uint64_t> ChooseFiller(CLtBitmap& copy) const;
    bool                    RotateFreely(TCAngle anticlockwise);
    Kernel::CPtr<CBitmap>   CopyPart(const CRect&, CSize) const;
    void                    LayOnWhite();
    bool                    IsEntry(COLORREF key) const { return HasPalette() && key >> 24; }
    void                    MoveKeyInto(const CLtBitmap& deeper) const;
    std::optional<BYTE>     SetClearApart(const CLtBitmap& shallow) const;
    void                    CopyTransparency(const CLtBitmap&);
    void                    ForgetTransparency();
    bool                    TakeDecoded(const CBitmap*);
    bool                    Load(std::span<const BYTE> file, const GUID& format);

    bool  allowHBitmap;
    bool  allocated      = false;
    int   coloursUsed    = 0;
    int   storedRotation = 0;
    int   compression    = DefaultCompression;
    CSize resolution;

    // Several threads may draw from one bitmap, and any of them may be the first to ask.
    mutable std::atomic<bool> transparencyKnown    = false;
    mutable std::atomic<bool> transparent          = false;
    std::atomic<bool>         alphaIsInOrder       = false; // else 0 throughout means that nobody has set it
    bool                      hasTransparentColour = false;
    COLORREF                  transparentColour    = 0;

    mutable std::mutex              alphaLock;
    mutable Kernel::CPtr<CLtBitmap> alpha;

    std::unique_ptr<CDC> context;
};

} // namespace TovixGDI
