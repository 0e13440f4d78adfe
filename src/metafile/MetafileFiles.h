// Own metafiles as files: a zip with the tree "document", its pictures, "thumb.png" and perhaps "Metadata".
// Failure is an answer of false or null, and a write that fails leaves what was there.
#pragma once

#include "platform/base/Resources.h"
#include "src/metafile/TMetaFile.h"

#include <optional>

class CFile;
struct STGMEDIUM;

namespace TovixGDI {

struct ImageInfo;

bool ExportMetafile(const TMetaFile*, CFile*);
bool ExportMetafile(const TMetaFile*, const CString& path);
bool ExportMetafile(const TMetaFile*, Kernel::CPtr<Kernel::RefRawData>&);
bool ExportMetafile(const TMetaFile*, STGMEDIUM*); // as a block of global memory

// Any zip is read; one without a document gives an empty picture. What was lost on the way the log tells, and
// HasDamage of the answer; of a null it tells the cause.
std::unique_ptr<TMetaFile> ImportMetafile(CFile*);
std::unique_ptr<TMetaFile> ImportMetafile(const CString& path);
std::unique_ptr<TMetaFile> ImportMetafile(std::span<const BYTE>);
std::unique_ptr<TMetaFile> ImportMetafile(HINSTANCE, const ResourceName&, const CString& type);

// Its box and resolution without its records, which may be far larger than the file. Null: the file is no own
// metafile.
std::unique_ptr<TMetaFile> ImportMetafileHead(const CString& path);

const char16_t* GetTMetafileClipboardName();

// At the document's own resolution. None when that is not between 1 and 72000.
std::optional<CSize> GetPixelSize(const TMetaFile&);

// The same with resolution and depth; the bodies stand in src/filters.
bool GetInfoFromMetafile(const TMetaFile*, ImageInfo&);
bool GetInfoFromMetafile(const CString& path, ImageInfo&);

// At that size, with alpha. Pictures in inks need a transform, as on any page in RGB.
Kernel::CPtr<CBitmap> ImportMetafileAsBitmap(const CString& path, const CGDIColourTransform* = nullptr);
Kernel::CPtr<CBitmap> ImportMetafileAsBitmap(std::span<const BYTE>, const CGDIColourTransform* = nullptr);

Kernel::CPtr<CBitmap> GetThumbnailFromMetafile(const CString& path); // the stored one, at most 240 x 320

// As large as fits into the size without distortion. The order Cmyk gives inks, Grey 8 bits, all others RGB.
Kernel::CPtr<CBitmap> PlayTMetaFileToBitmap(const TMetaFile*, const CSize&, Kernel::ColourOrder::Type,
                                            bool unused, bool withAlpha, const CColourMapper* = nullptr,
                                            const CGDIColourTransform* = nullptr);

void ScaleSizeToFit(CSize&, const CSize& box, bool enlarge);

// Setting leaves all else in the file as it is, and refuses a zip that holds no document.
std::unique_ptr<ImageMetaData::XmpMetaData> TMFGetMetaData(const CString& path);
bool TMFSetMetaData(const CString& path, const ImageMetaData::XmpMetaData*);

} // namespace TovixGDI
