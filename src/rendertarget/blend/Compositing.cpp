/*
 * Instantiates the portable span functions, RGBA before CMYKA as MakeTables expects.
 */
#include "src/rendertarget/blend/Compositing.h"

namespace TovixGDI::spans {

const Compositors portableCompositors[2] = {compositorsOf<Rgba>, compositorsOf<Cmyka>};

} // namespace TovixGDI::spans
