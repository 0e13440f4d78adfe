// Importing EPS and PostScript files, which Ghostscript runs in a child (see platform/postscript)
#pragma once

#include "platform/postscript/Device.h"
#include "src/filters/Filter.h"
#include "src/metafile/TMetaFile.h"

namespace TovixGDI {

// The first page as a drawing. Its box is that of its marks, with the whole cells of letters: FitPage makes
// it the page. The import info gives the colour order (inks or RGB) and the resolution, a pixel of which is
// the thinnest line: 0.75 points at the usual 96 dpi, so drawings for paper need SetDpi({600, 600}). With a
// profile and a colour manager the colours are converted into the working space.
//
// Spot colours stay so, under their names, also in mixtures, pictures and gradients. The log names those that
// do not: of pictures that mix them with other inks, and of gradients in patterns and meshes.
//
// What overprints replaces its own inks and leaves the others. A drawing has no overprinting: it holds what
// this makes of the colours beneath, in pieces where these differ. Pictures and gradients cannot be taken
// apart so: what should replace some of their inks is multiplied with them, and a picture in process inks
// hides them, which the log tells. Process inks with nothing beneath them in the file hide what the host has
// drawn there.
//
// What names no space of its own is in the working spaces of the colour manager, as the colours of brushes
// are: so the file's inks look like theirs.
//
// Only level text in the standard fonts stays text, which can be searched in PDF. Any other becomes outlines.
//
// Null: nothing was drawn. The log tells why.
std::unique_ptr<TMetaFile> ImportEPS(std::span<const BYTE>  file, const Filter::tagImportInfo*,
                                     const Filter::RawData& profile);
std::unique_ptr<TMetaFile> ImportEPS(const CString&         path, const Filter::tagImportInfo*,
                                     const Filter::RawData& profile);

void FitPage(TMetaFile&, std::span<const BYTE> file); // if the file tells a box, as most do

// The page that the file's box tells, else the drawing, as a bitmap with alpha at that resolution; at a lower
// one where a side would exceed 3072 pixels
Kernel::CPtr<CBitmap> ImportEPS(const CString& path, const Filter::tagImportInfo*);
Kernel::CPtr<CBitmap> ImportEPSAsBitmap(std::span<const BYTE>  file, const Filter::tagImportInfo*,
                                        const Filter::RawData& profile);

// The same for a caller who converts the bitmap himself, from sRGB
Kernel::CPtr<CBitmap> ImportEPSAsSrgbBitmap(std::span<const BYTE> file, const Filter::tagImportInfo*);
PSDVSPACES            GetSrgbAndWorkingInks(const IColourManager*);

} // namespace TovixGDI
