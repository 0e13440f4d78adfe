/*
 * Chooses at run time the row loops that the processor can execute.
 */
#include "platform/base/Processor.h"
#include "src/rendertarget/PaintRowLoops.h"

namespace TovixGDI {

const PaintRows& GetPaintRows() {
#ifdef __x86_64__
    if (UseAvx2())
        return paintRowsAvx2;
#endif
    return paintRows;
}

} // namespace TovixGDI
