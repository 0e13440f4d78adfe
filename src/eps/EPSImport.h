// Importing EPS and PostScript files, which Ghostscript runs in a child (see platform/postscript)
#pragma once

#include "src/filters/Filter.h"
#include "src/metafile/TMetaFile.h"

namespace TovixGDI {

// The first page as a drawing. The import info gives the colour order (inks or RGB) and the resolution, which
// is that of the thinnest lines. With a profile and a colour manager the colours are converted into the
// working space. Null: nothing was drawn.
//
// Its box is that of its marks, with the whole cells of letters and without the ends of lines: documents have
// frames that were made from it. So that the page itself fills a frame, give the drawing the page's size, in
// the points of EPSData's box: GetRecords().SetBounds(CRect(0, -1000 * height, 1000 * width, 0)).
std::unique_ptr<TMetaFile> ImportEPS(std::span<const BYTE>  file, const Filter::tagImportInfo*,
                                     const Filter::RawData& profile);
std::unique_ptr<TMetaFile> ImportEPS(const CString&         path, const Filter::tagImportInfo*,
                                     const Filter::RawData& profile);

// The page that the file's box tells, else the drawing, as a bitmap with alpha at that resolution; at a lower
// one where a side would exceed 3072 pixels
Kernel::CPtr<CBitmap> ImportEPS(const CString& path, const Filter::tagImportInfo*);
Kernel::CPtr<CBitmap> ImportEPSAsBitmap(std::span<const BYTE>  file, const Filter::tagImportInfo*,
                                        const Filter::RawData& profile);

} // namespace TovixGDI
