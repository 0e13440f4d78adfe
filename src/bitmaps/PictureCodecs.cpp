#include "src/bitmaps/PictureCodecs.h"

#include "platform/codecs/Libraries.h"
#include "platform/objects/FileName.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"

#include <atomic>

namespace TovixGDI {

using namespace Kernel::ColourOrder;
using Kernel::CPtr;
using TovixIMG::Codec;

namespace {

std::atomic<const IPictureCodecs*> registered = nullptr;

// The codes that stand for a compression in any format
enum Preset : int { Most = 10000, Least, Default, NoCompression };

// From the scale that documents store to the codec's own
int ToCodecCompression(const GUID& format, int compression) {
    const auto resolve = [&](int least, int usual, int most) {
        return compression == Default                                 ? usual
               : compression == Least || compression == NoCompression ? least
                                                                      : std::clamp(compression, least, most);
    };
    using TovixIMG::LibTiff;
    if (format == ContainerFormat::Png)
        return resolve(0, 1, 9);
    if (format == ContainerFormat::Jpeg)
        return 101 - resolve(1, 1, 100);
    if (format == ContainerFormat::HdPhoto)
        return resolve(0, 30, 1000);
    return compression == 1 ? LibTiff::Lzw : compression == 2 ? LibTiff::PackBits : LibTiff::Uncompressed;
}

class BuiltInCodecs : public IPictureCodecs {
public:
    CPtr<CBitmap> Load(std::span<const BYTE> file, const GUID& format) const override {
        const Codec* codec = Codec::Recognise(file);
        if (!codec)
            codec = Codec::Find(format);
        const auto bitmap = Kernel::MakePtr<CLtBitmap>();
        if (!codec || !TovixIMG::LoadBitmap(*codec, file, bitmap.get(), {}))
            return nullptr;
        bitmap->SetContainerFormat(codec->GetFormat().id);
        return bitmap;
    }

    CPtr<Kernel::RefRawData> Save(const CBitmap& bitmap, const GUID& format, int compression) const override {
        const Codec*            codec   = Codec::Find(format);
        const TovixIMG::Picture picture = TovixIMG::PictureOf(bitmap);
        if (!codec || !codec->CanHold(picture))
            return nullptr;
        return codec->Encode(picture, {.compression = ToCodecCompression(format, compression)});
    }

    bool CanSubsample(const GUID& format) const override { return Codec::Find(format); }

    std::string GetExtension(const GUID& format) const override {
        const Codec* codec = Codec::Find(format);
        return codec ? std::string(codec->GetFormat().extensions.front()) : std::string();
    }

    GUID GetFormat(const CString& extension) const override {
        const Codec* codec = Codec::FindByExtension(extension);
        return codec ? codec->GetFormat().id : GUID();
    }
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
    static const BuiltInCodecs builtIn;
    const IPictureCodecs*      codecs = registered;
    return codecs ? *codecs : builtIn;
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
