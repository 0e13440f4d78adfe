#include "src/bitmaps/PictureCodecs.h"

#include "platform/objects/FileName.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"

#include <atomic>

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;

namespace {

std::atomic<const IPictureCodecs*> registered = nullptr;

struct NoCodecs : IPictureCodecs {
    CPtr<CBitmap>            Load(std::span<const BYTE>, const GUID&) const override { return nullptr; }
    CPtr<Kernel::RefRawData> Save(const CBitmap&, const GUID&, int) const override { return nullptr; }
    bool                     CanSubsample(const GUID&) const override { return false; }
    std::string              GetExtension(const GUID&) const override { return {}; }
    GUID                     GetFormat(const CString&) const override { return {}; }
};

CPtr<const CBitmap> ExtractPart(const CBitmap& bitmap, int part) {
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

} // namespace

const IPictureCodecs& IPictureCodecs::Current() {
    static const NoCodecs none;
    const IPictureCodecs* codecs = registered;
    return codecs ? *codecs : none;
}

void IPictureCodecs::Register(const IPictureCodecs* codecs) { registered = codecs; }

bool AddImageProperty(IClassProperty* node, const char* name, const CBitmap& bitmap, const GUID& format,
                      int compression) {
    const IPictureCodecs& codecs = IPictureCodecs::Current();
    const auto            file   = codecs.Save(bitmap, format, compression);
    if (!file)
        return false;
    IClassProperty* image = node->AddProperty(name);
    CP_SaveType(image, "Format", format);
    CP_SaveBlob(image, "Image", file.get(), codecs.GetExtension(format).c_str());
    CP_SaveType(image, "bitDepth", bitmap.GetBitsPerPixel());
    CP_SaveType(image, "Width", bitmap.Width());
    CP_SaveType(image, "Height", bitmap.Height());
    return true;
}

CPtr<CBitmap> GetImageProperty(const IClassProperty* node, const char* name) {
    IClassProperty* image = node->GetChild(name);
    const auto      file  = image ? CP_LoadBlob(image, "Image") : nullptr;
    if (!file)
        return nullptr;
    GUID format;
    CP_LoadType(image, "Format", format);
    const CPtr<CBitmap> bitmap = IPictureCodecs::Current().Load({file->GetData(), file->GetSize()}, format);

    // A streamed picture was stored at a quarter of each side.
    bool streamed = false;
    if (bitmap && CP_LoadType(image, "Streamed", streamed) && streamed &&
        !bitmap->Resize(Clamp<int>(4.0 * bitmap->Width()), Clamp<int>(4.0 * bitmap->Height()),
                        ResampleOption::Smooth))
        return nullptr;
    return bitmap;
}

bool CBitmap::DebugSave(const CString& path, int part) const {
    const CPtr<const CBitmap> extracted = part == WholePicture ? nullptr : ExtractPart(*this, part);
    const CBitmap*            picture   = part == WholePicture ? this : extracted.get();
    if (!picture)
        return false;

    const CString extension = picture->IsCMYK() ? u"tif" : u"png";
    TCFileName    name      = path.empty() ? TCFileName::GetNewTempFileName(extension) : path;
    if (name.GetExt().empty())
        name.SetExt(extension);
    const IPictureCodecs& codecs = IPictureCodecs::Current();
    const auto file = codecs.Save(*picture, codecs.GetFormat(name.GetExt()), CLtBitmap::DefaultCompression);
    return file && name.Save(file->GetData(), file->GetSize());
}

} // namespace TovixGDI
