/*
 * Publishes the row loops built in this source file as avx2Loops.
 */
#include "src/devices/RowLoops.h"

namespace TovixGDI::blendrows {

const LoopTable avx2Loops = loopTable;

} // namespace TovixGDI::blendrows
