/*
 * Hands the carried bitmap on as a CLtBitmap, after copying a CMYK one into RGB, and gives out no
 * Lead handles.
 */
#include "src/oldfilters/LtBitmapFile.h"

#include "platform/base/Verify.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/colour/ColourChain.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CLtBitmapFile, CGDIMetafile::GetThisClass(), 0)
TOVIX_CLASS_IMPL(CAnimFrame, CLtBitmap::GetThisClass(), 0)

Kernel::CPtr<CLtBitmap> CLtBitmapFile::GetLtBitmap() const {
    // The null test comes first, so AsLtBitmap also receives a missing bitmap.
    return bitmap && bitmap->IsCMYK() ? CopyInRGB(*bitmap) : AsLtBitmap(bitmap);
}

LeadBitmap* CLtBitmapFile::GetBitmapHandle() const {
    TC_VERIFY(false);
    return nullptr;
}

LeadBitmap CLtBitmapFile::DetachBitmapHandle() {
    TC_VERIFY(false);
    return {};
}

} // namespace TovixGDI
