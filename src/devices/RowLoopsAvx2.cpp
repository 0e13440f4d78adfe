#include "src/devices/RowLoops.h"

namespace TovixGDI::rows {

const LoopTable avx2Loops = loopTable;

} // namespace TovixGDI::rows
