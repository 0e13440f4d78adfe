#include "src/bitmaps/PictureCodecs.h"

#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/objects/FileName.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"
#include "src/pixelops/Dither.h"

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
    if (format == ContainerFormat::Jpeg2000)
        return resolve(0, 0, 1000);
    return compression == 1 ? LibTiff::Lzw : compression == 2 ? LibTiff::PackBits : LibTiff::Uncompressed;
}

// Where the depth cannot be had, the bitmap keeps its own.
CPtr<CBitmap> AtDepth(const CPtr<CBitmap>& bitmap, int bitsPerPixel) {
    if (!bitmap || bitsPerPixel == -1 || bitsPerPixel == bitmap->GetBitsPerPixel())
        return bitmap;
    const CPtr<CLtBitmap> changed = AsLtBitmap(bitmap);
    if (changed)
        changed->SetColourDepth(bitsPerPixel, nullptr, int(DitherMode::FloydSteinberg));
    return changed;
}

class BuiltInCodecs : public IPictureCodecs {
public:
    CPtr<CBitmap> Load(std::span<const BYTE> file, const GUID& format, int subsampling) const override {
        const Codec* codec = Codec::Recognise(file);
        if (!codec)
            codec = Codec::Find(format);
        const auto bitmap = Kernel::MakePtr<CLtBitmap>();
        if (!codec || !TovixIMG::LoadBitmap(*codec, file, bitmap.get(), {.subsampling = subsampling}))
            return nullptr;
        bitmap->SetSubSampled(subsampling > 0);
        bitmap->SetContainerFormat(codec->GetFormat().id);
        return bitmap;
    }

    CPtr<Kernel::RefRawData> Save(const CBitmap& bitmap, const GUID& format, int compression,
                                  int bitsPerPixel) const override {
        if (bitsPerPixel != -1 && bitsPerPixel != bitmap.GetBitsPerPixel()) {
            const CPtr<CBitmap> changed = AtDepth(bitmap.Clone(), bitsPerPixel);
            return changed ? Save(*changed, format, compression, -1) : nullptr;
        }
        const Codec*            codec   = Codec::Find(format);
        const TovixIMG::Picture picture = TovixIMG::PictureOf(bitmap);
        if (!codec || !codec->CanHold(picture))
            return nullptr;
        return codec->Encode(picture, {.compression = ToCodecCompression(format, compression)});
    }

    bool CanSubsample(const GUID& format) const override { return Codec::Find(format); }

    std::string GetExtension(const GUID& format) const override {
        const Codec* codec = Codec::Find(format);
        return codec ? ToUtf8(Tokenize(codec->GetFormat().extensions, u",").front()) : std::string();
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

const IPictureCodecs& IPictureCodecs::BuiltIn() {
    static const BuiltInCodecs codecs;
    return codecs;
}

const IPictureCodecs& IPictureCodecs::Current() {
    const IPictureCodecs* codecs = registered;
    return codecs ? *codecs : BuiltIn();
}

void IPictureCodecs::Register(const IPictureCodecs* codecs) { registered = codecs; }

bool AddImageProperty(IClassProperty* node, const char* name, const CBitmap& bitmap, const GUID& format,
                      int compression, int bitsPerPixel, const IPictureCodecs& codecs) {
    const bool          streamed = node->GetSession()->streaming;
    const CSize         quarter(std::max(bitmap.Width() / 4, 1), std::max(bitmap.Height() / 4, 1));
    const CPtr<CBitmap> reduced =
        streamed ? CreateScaledCopy(bitmap, quarter, ResampleOption::Smooth) : nullptr;
    if (reduced) // it is enlarged again
        reduced->SetResolution(bitmap.GetXResolution(), bitmap.GetYResolution());
    const CBitmap* stored = streamed ? reduced.get() : &bitmap;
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
        const CSize resolution(bitmap->GetXResolution(), bitmap->GetYResolution());
        if (!bitmap->Resize(Clamp<int>(4.0 * bitmap->Width()), Clamp<int>(4.0 * bitmap->Height()),
                            ResampleOption::Smooth))
            return nullptr;
        bitmap->SetResolution(resolution.cx, resolution.cy);
    }
    return bitmap;
}

bool KeepsShades(const CBitmap& bitmap, const GUID& format) {
    const Codec* codec = Codec::Find(format);
    if (!codec || codec->GetFormat().layouts.empty())
        return true;
    const TovixIMG::Picture   picture = TovixIMG::PictureOf(bitmap);
    const TovixPixels::Layout own = picture.view.layout, stored = PlanExport(picture, codec->GetFormat(), {});
    const bool                indexed = IsPalette(own) && !IsGreyRamp(picture.view.palette);
    const bool                greyed  = Describe(own).model == TovixPixels::Model::Grey;
    return (!indexed || IsPalette(stored)) && (!IsWide(own) || IsWide(stored)) &&
           (!greyed || IsPalette(stored) || Describe(stored).model == TovixPixels::Model::Grey);
}

CPtr<CLtBitmap> AsLtBitmap(const CPtr<CBitmap>& bitmap) {
    if (const auto same = boost::dynamic_pointer_cast<CLtBitmap>(bitmap); same || !bitmap)
        return same;
    const auto copy = Kernel::MakePtr<CLtBitmap>();
    if (!copy->CreateFromBaseBitmap(bitmap.get()))
        return nullptr;
    copy->SetContainerFormat(bitmap->GetContainerFormat());
    copy->SetSubSampled(bitmap->IsSubSampled());
    copy->SetDamagedFile(bitmap->GetDamagedFile());
    copy->SetProfile(bitmap->GetProfile());
    return copy;
}

Kernel::CPtr<CBitmap> HalvePicture(const CBitmap& bitmap, int times) try {
    const auto copy = Kernel::MakePtr<CLtBitmap>();
    return TovixIMG::ReduceBitmap(bitmap, times, copy.get()) ? copy : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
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
