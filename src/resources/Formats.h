#pragma once

#include "platform/objects/FileName.h"
#include "src/filters/FilterManager.h"

// What resources ask of the published filter manager. Without one the answers are null or empty.

namespace TovixGDI {

Filter* FindImportFilter(const GUID& format);
Filter* FindImportFilter(const CString& extension);
CString GetFormatExtension(const GUID& format);

// The wanted format if it can be written and loses neither inks nor transparency; else PNG, or TIFF for inks
GUID GetHoldingFormat(const CBitmap&, const GUID& wanted);

// The profile goes along where the format has a place for it. Target size 0: any.
Filter::RawData EncodePicture(const CBitmap&, const GUID& format, int compression,
                              const Filter::RawData& profile = nullptr, int targetSize = 0);

// For a picture that is kept nowhere else: in the wanted format, unless that would change any pixel. It
// becomes the one that was taken.
Filter::RawData EncodeExactly(const CBitmap&, GUID& format, const Filter::RawData& profile = nullptr);

GUID GetBestFormat(const CBitmap&);   // the manager's choice, if it holds the bitmap
bool CanKeepFile(const GUID& format); // may an embedded picture be the bytes of such a file?

inline bool IsConverting(const tagImportInfo& info) {
    return info.GetColourManager() && !info.GetIgnoreICCProfile();
}

// The size of a streamed copy, and that which it is shown at
constexpr int streamedHalvings = 2;
inline CSize  Streamed(CSize size) { return {std::max(size.cx / 4, 1), std::max(size.cy / 4, 1)}; }
inline CSize  Unstreamed(CSize size) { return {Clamp<int>(4.0 * size.cx), Clamp<int>(4.0 * size.cy)}; }

bool IsPictureFile(const TCFileName&); // by its head: an import filter's, an EPS file's or a metafile's

} // namespace TovixGDI
