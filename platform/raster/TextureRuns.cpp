#include "platform/base/Processor.h"
#include "platform/raster/TextureRunLoops.h"

const Texture::RunLoops& Texture::GetRunLoops() {
#ifdef __x86_64__
    if (UseAvx2())
        return GetRunLoopsAvx2();
#endif
    return runLoops;
}
