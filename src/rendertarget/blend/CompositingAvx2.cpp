/*
 * Fills avx2Compositors in the order of BitmapRenderPixelFormat: Rgba is 0, Cmyka 1.
 */
#include "src/rendertarget/blend/Compositing.h"

namespace TovixGDI::spans {

const Compositors avx2Compositors[2] = {compositorsOf<Rgba>, compositorsOf<Cmyka>};

} // namespace TovixGDI::spans
