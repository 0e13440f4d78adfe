// The ways out of the sample. They throw when something fails, and leave no file then.
#pragma once

#include "Pages.h"

#include <TovixGDI/Printing.h>

namespace sheet {

CPtr<CBitmap> DrawIntoBitmap(CRenderer&, RC_ColourOrder = RC_ColourOrder::Bgr); // Cmyk: in the press's inks

void WriteScreenPdf(const std::string& path); // with bookmarks, links, a layer and a form field
void WritePressPdf(const std::string& path);  // PDF/X-1a, with bleed and the spot colour

TCPrinter MakePrinter(); // of A3, to the very edge

void WritePostScript(const std::string& path);
void WritePlates(const std::string& path, int page); // cyan, magenta, yellow, black and the spot colour

std::vector<BYTE> MakeWindowsMetafile(CRenderer&); // a placeable one

// Each page for four seconds, pixel for pixel; the script runs whenever one appears.
void WriteMovie(const std::string& path, int firstPage = 1, int lastPage = pageCount,
                const CString& script = {});

} // namespace sheet
