/*
 * Writes a bitmap, or one part of it, to a picture file for debugging. DebugSave has ExtractPart
 * copy the wanted part into a new bitmap, then encodes that through the current picture codecs and
 * saves the bytes.
 */
#include "platform/objects/FileName.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/PictureCodecs.h"

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

// From 0 upwards the part is a channel number. Among the negative values AlphaOnly gives the alpha
// as grey, and any other gives the colours without alpha. Null if the copy fails.
static CPtr<const CBitmap> ExtractPart(const CBitmap& bitmap, int part) {
    if (part >= 0)
        return bitmap.GetChannel(part);

    const int width = bitmap.Width(), height = bitmap.Height();
    if (part == CBitmap::AlphaOnly) {
        const auto alpha = Kernel::MakePtr<CLtBitmap>(width, height, 8, Grey);
        return Kernel::StripAlpha(*alpha, bitmap) ? alpha : nullptr;
    }
    CPtr<CBitmap> colours;
    if (bitmap.IsCMYK())
        colours = Kernel::MakePtr<CCMYKBitmap>(width, height, 32);
    else
        colours = Kernel::MakePtr<CLtBitmap>(width, height, 24, Bgr);
    return Kernel::CopyPixels(*colours, bitmap) ? colours : nullptr;
}

bool CBitmap::DebugSave(const CString& path, int part) const {
    const CPtr<const CBitmap> extracted = part == WholePicture ? nullptr : ExtractPart(*this, part);
    const CBitmap*            picture   = part == WholePicture ? this : extracted.get();
    if (!picture)
        return false;

    // PNG has no CMYK, so such pictures go to TIFF.
    const CString extension = picture->IsCMYK() ? u"tif" : u"png";
    // An empty path means a new temporary file. An extension given by the caller stays and chooses
    // the format.
    TCFileName    name      = path.empty() ? TCFileName::GetNewTempFileName(extension) : path;
    if (name.GetExt().empty())
        name.SetExt(extension);
    const IPictureCodecs& codecs = IPictureCodecs::Current();
    const auto file = codecs.Save(*picture, codecs.GetFormat(name.GetExt()), CLtBitmap::DefaultCompression);
    return file && name.Save(file->GetData(), file->GetSize());
}

} // namespace TovixGDI
