// Pages on paper and on the plates of a press: printers and their device contexts, the render context and the
// render-tree device that print, separations, and a document's print settings.
#pragma once

#include "platform/print/Printer.h"
#include "src/print/BitmapOutputHelper.h"
#include "src/print/DocPrintInfoBase.h"
#include "src/print/DrawModeSep.h"
#include "src/print/PrinterRenderTreeDevice.h"
#include "src/print/WindowsMetaFileRC.h"
