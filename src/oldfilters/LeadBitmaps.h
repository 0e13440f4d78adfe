#pragma once

#include "platform/lead/Lead.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/filters/ImportInfo.h"

// Between the handles of the older filters, their files, and the library's bitmaps. A depth of -1 is the
// picture's own; formats are Lead::FormatNumbers.

namespace TovixGDI {

// With 1, 4, 8, 24 or 32 bits. Unless the GUID is null the file must be of that format. The import info has
// no say.
Kernel::CPtr<CBitmap> LTLoadImage(const CString& path, int bitsPerPixel, const GUID&,
                                  tagImportInfo* = nullptr);
Kernel::CPtr<CBitmap> LTLoadImageMemory(Lead::Bytes, int bitsPerPixel, const GUID&, tagImportInfo* = nullptr);

// The file's folder is created. Progress is told in per cent.
bool LTSaveImage(const LeadBitmap&, const CString& path, int format, int bitsPerPixel, int qualityFactor,
                 const std::function<void(int)>& progress = {});
bool LTSaveImage(const LeadBitmap&, Lead::RawData& file, int format, int bitsPerPixel, int qualityFactor);

namespace ColourResFlag {
enum : unsigned { OptimisedPalette = 2, GivenPalette = 16, ErrorDiffusion = 0x10000, Ordered = 0x70000 };
}

// Into another depth; without a destination in place. An optimised palette has so many colours (0: all that
// the depth has), and is left in the given one, if there is one. Answers Lead::Done, or 0.
int FixedColorResBitmap(LeadBitmap& source, LeadBitmap* destination, int bitsPerPixel, unsigned flags,
                        std::span<RGBQUAD> palette = {}, int colours = 0);

// Copies. Above 8 bits a transparent colour becomes alpha. A frame that is not at the origin gives a
// CAnimFrame.
bool                    LTCreateBitmapFromHandle(const LeadBitmap&, CLtBitmap&);
Kernel::CPtr<CLtBitmap> LTCreateBitmapFromHandle(const LeadBitmap&);

bool LTCreateHandleFromBitmap(LeadBitmap&, const CLtBitmap&); // over the bitmap's own pixels

GUID GetGUIDFromLTType(int format);  // null: none
int  GetLTTypeFromGUID(const GUID&); // -1: none

// A bitmap as older documents hold it. They throw what the archive throws.
bool                  SerializeGetInfoLTBitmap(CArchive&, ImageInfo&);
Kernel::CPtr<CBitmap> SerializeLoadLTBitmap(CArchive&);

} // namespace TovixGDI
