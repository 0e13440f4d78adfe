/*
 * Publishes the row loops built in this source file as portableLoops.
 */
#include "src/devices/RowLoops.h"

namespace TovixGDI::blendrows {

const LoopTable portableLoops = loopTable;

} // namespace TovixGDI::blendrows
