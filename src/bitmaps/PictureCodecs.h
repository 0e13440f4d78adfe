#pragma once

#include "platform/codecs/ContainerFormat.h"
#include "platform/objects/RawData.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

class CLtBitmap;

namespace ContainerFormat = TovixIMG::ContainerFormat;

// What bitmaps need of picture files. Those of platform/codecs serve until another is registered.
// Used by many threads.
class IPictureCodecs {
public:
    virtual ~IPictureCodecs() = default;

    // With palette, transparency, resolution and container format. The bytes decide what they are; the
    // format is a hint, and may be null. Null: not a picture.
    virtual Kernel::CPtr<CBitmap> Load(std::span<const BYTE> file, const GUID& format,
                                       int subsampling = 0) const = 0;

    // At that depth (-1: the bitmap's own) where the format has it. Compression: on the format's scale (PNG 0
    // to 9, JPEG and HD Photo up to 100, TIFF none, LZW, PackBits), or 10000 for the most, 10001 the least,
    // 10002 the format's default, 10003 none. Null: the format is unknown or cannot hold it.
    virtual Kernel::CPtr<Kernel::RefRawData> Save(const CBitmap&, const GUID& format, int compression,
                                                  int bitsPerPixel = -1) const = 0;

    virtual bool        CanSubsample(const GUID& format) const    = 0; // load at a reduced size
    virtual std::string GetExtension(const GUID& format) const    = 0; // "png"; empty: unknown
    virtual GUID        GetFormat(const CString& extension) const = 0;

    static const IPictureCodecs& BuiltIn();
    static const IPictureCodecs& Current();
    static void                  Register(const IPictureCodecs*); // not owned; null: the built-in ones
};

// The bitmap itself when it is of that class, else a copy that knows where it came from. Null: that failed.
Kernel::CPtr<CLtBitmap> AsLtBitmap(const Kernel::CPtr<CBitmap>&);

// Does a file of that format hold the bitmap's palette, its greys as such and its 16 bits a channel, as far
// as it has any? One of few colours would come back with the noise of a JPEG. Yes for formats that are not
// known here.
bool KeepsShades(const CBitmap&, const GUID& format);

// A CLtBitmap's record in an archive. The oldest has the older filters' number for its format.
struct ArchivedPicture {
    std::vector<BYTE>  file; // empty: no picture
    std::optional<int> formatNumber;
};

ArchivedPicture ReadArchivedPicture(CArchive&);

} // namespace TovixGDI
