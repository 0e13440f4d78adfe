#include "src/devices/RowLoops.h"

namespace TovixGDI::rows {

const LoopTable portableLoops = loopTable;

} // namespace TovixGDI::rows
