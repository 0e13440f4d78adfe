/*
 * Chooses the AVX2 loops where UseAvx2 allows them, otherwise the plain ones.
 */
#include "platform/base/Processor.h"
#include "src/fills/SpanRowLoops.h"

namespace TovixGDI {

const SpanRows& GetSpanRows() {
#ifdef __x86_64__
    if (UseAvx2())
        return spanRowsAvx2;
#endif
    return plainLoops;
}

} // namespace TovixGDI
