// EPS and PostScript files: importing them as drawings or bitmaps, their structure and previews, and the
// resources that documents keep them in. Importing needs Ghostscript, which runs as a child.
#pragma once

#include "platform/postscript/Interpreter.h"
#include "src/eps/EPSData.h"
#include "src/eps/EPSDriver.h"
#include "src/eps/EPSImport.h"
#include "src/eps/FilterEPS.h"
#include "src/resources/EPSResource.h"
#include "src/resources/TMetaFileResource.h"
