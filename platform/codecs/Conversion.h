#pragma once

#include "platform/codecs/Codec.h"

// Between the pixels that a file has and those that a caller has or wants

namespace TovixIMG {

// The same colours with alpha, and without
TovixPixels::Layout WithAlpha(TovixPixels::Layout);
TovixPixels::Layout WithoutAlpha(TovixPixels::Layout);

// So many rows of a view, from the top one given
TovixPixels::View RowsOf(TovixPixels::View, int top, int count);

// How long a palette must be so that no pixel, nor the transparent index, points beyond it
int CountEntries(const TovixPixels::View&);

void Demultiply(const TovixPixels::View&); // undoes the product of the colours with their alpha

// Most programs that store a fourth byte leave it 0 and mean nothing by it: such a picture becomes opaque.
void MendUnusedAlpha(const TovixPixels::View&);

// A target with alpha gets the transparency as it is seen, that of a key colour too.
void CopyAsSeen(const TovixPixels::View& to, const Picture& from);

ImportLib::Info DescribePicture(const Picture&); // its size, resolution and kind of pixels

// What the options make of a picture, without pixels. Its size is that of the full picture, halved so often.
Picture PlanImport(const Picture& stored, const ImportLib::ImportOptions&, int halvings);

// Fills the planned picture from one that is 2 ^ halvings times as large, or a little larger.
void Import(const TovixPixels::View& to, const Picture& from, int halvings, const ImportLib::ImportOptions&);

// The layout in which a format writes the picture, and the picture in it. The view is empty without memory.
TovixPixels::Layout PlanExport(const Picture&, const Codec::Format&, const ImportLib::ExportOptions&);
Picture             Export(const Picture&, const Codec::Format&, const ImportLib::ExportOptions&);

} // namespace TovixIMG
