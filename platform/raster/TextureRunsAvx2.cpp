#include "platform/raster/TextureRunLoops.h"

const Texture::RunLoops& Texture::GetRunLoopsAvx2() { return runLoops; }
