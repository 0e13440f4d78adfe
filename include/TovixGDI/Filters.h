#pragma once

// Pictures in and out: a file as an upright bitmap, with its own profile or in the colours of a document,
// or as a preview; any bitmap in any format. GetImportExtensionList and GetExportExtensionList name the
// formats. The host derives one manager and publishes it.
//
//     struct Filters : TovixGDI::FilterManager {} filters;
//     TovixGDI::FilterManager::SetInstance(&filters);
//     if (const auto photo = filters.Load(u"photo.psd"))
//         filters.Save(photo.get(), u"photo.jp2");
//
// WMF and EMF are drawings, which MetafileResource and EnhMetafileResource read. Load and Import tell the log
// why they fail.
//
// Save writes no EXIF, copyright or caption. What a JPEG has in XMP can be carried over into another, by
// ImageMetaData::XmpMetaData (Resources.h).
//
// In GIF and BMP a grey picture has 256 greys, whatever depth is asked for: for fewer, save with settings.
//
// When saving with settings: of TIFF's compressions by index, 0 is none, 1 LZW and 2 PackBits. Among
// palettes, FloydSteinberg dithers so that one sees it; Ordered hardly does. A target file size is kept by HD
// Photo alone. The resolution that is written is the bitmap's.

#include "src/colour/ColourManager.h"
#include "src/filters/DialogTemplates.h"
#include "src/filters/FilterManager.h"
#include "src/filters/FormatFilters.h"
#include "src/filters/ProfileMismatchDlg.h"
#include "src/filters/RasterExportDialog.h"
#include "src/filters/Registration.h"
#include "src/filters/TMetaFileFilter.h"
#include "src/filters/WicFilter.h"
#include "src/metafile/TMetaFile.h"
#include "src/resources/DocResource.h"
