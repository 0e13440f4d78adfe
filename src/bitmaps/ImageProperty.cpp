/*
 * Writes a bitmap into a property tree as an encoded picture, with its format, depth and size
 * beside it, and reads it back. A streaming session stores a quarter of each side and marks it
 * Streamed; reading then enlarges by four. Such a size returns only roughly: 10 pixels are stored
 * as 2 and read as 8.
 */
#include "src/bitmaps/ImageProperty.h"

#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/Copies.h"

namespace TovixGDI {

using Kernel::CPtr;

bool AddImageProperty(IClassProperty* node, const char* name, const CBitmap& bitmap, const GUID& format,
                      int compression, int bitsPerPixel, const IPictureCodecs& codecs) {
    const bool          streamed = node->GetSession()->streaming;
    // A side under 4 pixels would shrink to 0, so 1 is the least.
    const CSize         quarter(std::max(bitmap.Width() / 4, 1), std::max(bitmap.Height() / 4, 1));
    const CPtr<CBitmap> reduced =
        streamed ? CreateScaledCopy(bitmap, quarter, ResampleOption::Smooth) : nullptr;
    if (reduced) // it is enlarged again
        reduced->SetResolution(bitmap.GetXResolution(), bitmap.GetYResolution());
    const CBitmap* stored = streamed ? reduced.get() : &bitmap;
    // Encoding comes before AddProperty, so that a failure leaves no half-written child in the
    // node.
    const auto     file   = stored ? codecs.Save(*stored, format, compression, bitsPerPixel) : nullptr;
    if (!file)
        return false;
    IClassProperty* image = node->AddProperty(name);
    CP_SaveType(image, "Format", format);
    CP_SaveBlob(image, "Image", file.get(), codecs.GetExtension(format).c_str());
    CP_SaveType(image, "bitDepth", bitsPerPixel);
    CP_SaveType(image, "Width", stored->Width());
    CP_SaveType(image, "Height", stored->Height());
    if (streamed)
        CP_SaveType(image, "Streamed", true);
    return true;
}

CPtr<CBitmap> GetImageProperty(const IClassProperty* node, const char* name, int subsampling,
                               const IPictureCodecs& codecs) {
    IClassProperty* image = node->GetChild(name);
    const auto      file  = image ? CP_LoadBlob(image, "Image") : nullptr;
    // A missing child or blob gives a quiet null, while one that cannot be decoded is also
    // reported to the tree.
    if (!file)
        return nullptr;
    GUID format;
    int  bitsPerPixel = -1;
    CP_LoadType(image, "Format", format);
    CP_LoadType(image, "bitDepth", bitsPerPixel);
    const CPtr<CBitmap> bitmap =
        AtDepth(codecs.Load({file->GetData(), file->GetSize()}, format, subsampling), bitsPerPixel);
    if (!bitmap)
        image->OnReadFailed("Image");

    bool streamed = false;
    if (bitmap && CP_LoadType(image, "Streamed", streamed) && streamed) {
        // Taken before the resize and set again after it, so that enlarging does not change the
        // stored resolution.
        const CSize resolution(bitmap->GetXResolution(), bitmap->GetYResolution());
        if (!bitmap->Resize(Clamp<int>(4.0 * bitmap->Width()), Clamp<int>(4.0 * bitmap->Height()),
                            ResampleOption::Smooth))
            return nullptr;
        bitmap->SetResolution(resolution.cx, resolution.cy);
    }
    return bitmap;
}

} // namespace TovixGDI
