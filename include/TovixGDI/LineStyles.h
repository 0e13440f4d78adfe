#pragma once

// Line styles say how outlines are drawn: solid or double, dashed, with a nib, as a chain of objects, or as
// the pattern of a technical drawing; with joins, caps and line ends. Give one to a pen, or run its Generate
// into a visitor to measure a line (CBBoxLineVisitor) or to get its shape (COutlineLineVisitor).

#include "src/lines/BBoxLineVisitor.h"
#include "src/lines/DrawingLineVisitor.h"
#include "src/lines/LineEndFactory.h"
#include "src/lines/LineStyleCAD.h"
#include "src/lines/LineStyleCalligraphic.h"
#include "src/lines/LineStyleChain.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleNone.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/OutlineGenerator.h"
#include "src/lines/OutlineLineVisitor.h"
#include "src/lines/PressureProfile.h"
