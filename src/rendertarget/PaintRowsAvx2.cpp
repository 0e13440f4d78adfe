/*
 * Compiles the loops for AVX2 and publishes their table to GetPaintRows.
 */
#include "src/rendertarget/PaintRowLoops.h"

namespace TovixGDI {

const PaintRows paintRowsAvx2 = paintRows;

} // namespace TovixGDI
