// Importing EPS and PostScript files, which Ghostscript runs in a child (see platform/postscript)
#pragma once

#include "src/filters/Filter.h"
#include "src/metafile/TMetaFile.h"

namespace TovixGDI {

// The first page as a drawing, whose box is the page that the file's box tells, else that of its marks. The
// import info gives the colour order (inks or RGB) and the resolution, which is that of the thinnest lines.
// With a profile and a colour manager the colours are converted into the working space.
//
// Spot colours stay so, under their names, also in mixtures, pictures and gradients. The log names those that
// do not: of pictures that mix them with other inks, and of gradients in patterns and meshes. What overprints
// is multiplied with what lies beneath it; process inks are only where that is a spot colour, or where the
// file sets the mode in which an ink of 0 leaves the others alone. Pictures in process inks overprint only
// where nothing but spot colours lies beneath; elsewhere the log tells it.
//
// Spot colours of pictures are recolouring, which render targets pass over: there they are greys.
//
// Null: nothing was drawn.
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
