#pragma once

#include "platform/objects/RawData.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

namespace ContainerFormat {

inline constexpr GUID Png{0x1B7CFAF4, 0x713F, 0x473C, {0xBB, 0xCD, 0x61, 0x37, 0x42, 0x5F, 0xAE, 0xAF}};
inline constexpr GUID Gif{0x1F8A5601, 0x7D4D, 0x4CBD, {0x9C, 0x82, 0x1B, 0xC8, 0xD4, 0xEE, 0xB9, 0xA5}};
inline constexpr GUID Tiff{0x163BCC30, 0xE2E9, 0x4F0B, {0x96, 0x1D, 0xA3, 0xE9, 0xFD, 0xB7, 0x88, 0xA3}};
inline constexpr GUID HdPhoto{0x57A37CAA, 0x367A, 0x4540, {0x91, 0x6B, 0xF1, 0x83, 0xC5, 0x09, 0x3A, 0x4B}};
inline constexpr GUID Psd{0x162B6503, 0x9B85, 0x4CE6, {0x92, 0x4F, 0x85, 0x62, 0x93, 0x98, 0x30, 0x23}};

} // namespace ContainerFormat

// What bitmaps need of picture files. The filter manager registers itself here. Used by many threads.
class IPictureCodecs {
public:
    virtual ~IPictureCodecs() = default;

    // With palette, transparency, resolution and container format. The bytes decide what they are; the
    // format is a hint, and may be null. Null: not a picture.
    virtual Kernel::CPtr<CBitmap> Load(std::span<const BYTE> file, const GUID& format) const = 0;

    // At the bitmap's own depth where the format has it. Compression: a quality up to 100, or 10000 for the
    // most, 10001 the least, 10002 the format's default. Null: the format is unknown or cannot hold it.
    virtual Kernel::CPtr<Kernel::RefRawData> Save(const CBitmap&, const GUID& format,
                                                  int compression) const = 0;

    virtual bool        CanSubsample(const GUID& format) const    = 0; // load at a reduced size
    virtual std::string GetExtension(const GUID& format) const    = 0; // "png"; empty: unknown
    virtual GUID        GetFormat(const CString& extension) const = 0;

    static const IPictureCodecs& Current();                       // with none registered, no format is known
    static void                  Register(const IPictureCodecs*); // not owned; null: none
};

// A bitmap as a child of a property tree: a picture file and what it holds
bool AddImageProperty(IClassProperty*, const char* name, const CBitmap&, const GUID& format, int compression);
Kernel::CPtr<CBitmap> GetImageProperty(const IClassProperty*, const char* name);

} // namespace TovixGDI
