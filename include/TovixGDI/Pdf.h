// PDF files, for the press or for the screen. A page goes there through a CPdfRC, or as a render tree through
// a PDFRenderTreeVisitor; PDFDevice.h shows the calls around both, and HostCalls.h lists parameters and
// options.
#pragma once

#include "platform/common/Progress.h"
#include "platform/pdf/HostCalls.h"
#include "src/pdf/PDFDevice.h"
#include "src/pdf/PDFRenderTreeVisitor.h"
#include "src/pdf/PDFSettings.h"
#include "src/pdf/PdfRC.h"
#include "src/winmetafile/SummaryInformation.h"
