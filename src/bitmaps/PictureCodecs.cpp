/*
 * Loads and saves pictures with the codecs of the platform, and keeps the pointer to a set that
 * may replace them. Current answers the registered set, or the built-in one while there is none.
 * Beside these stand two helpers: one brings any bitmap into the class CLtBitmap, the other
 * compares a bitmap's layout with the one a format would store.
 */
#include "src/bitmaps/PictureCodecs.h"

#include "platform/base/Text.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/Palettes.h"

#include <algorithm>
#include <atomic>

namespace TovixGDI {

using Kernel::CPtr;
using TovixIMG::Codec;

namespace {

std::atomic<const IPictureCodecs*> registered = nullptr;

// The codes that stand for a compression in any format
enum Preset : int { Most = 10000, Least, Default, NoCompression };

// From the scale that documents store to the codec's own
int ToCodecCompression(const GUID& format, int compression) {
    // Most needs no case of its own: 10000 lies above each upper limit and is clamped to it.
    const auto resolve = [&](int least, int usual, int most) {
        return compression == Default                                 ? usual
               : compression == Least || compression == NoCompression ? least
                                                                      : std::clamp(compression, least, most);
    };
    using TovixIMG::LibTiff;
    if (format == ContainerFormat::Png)
        return resolve(0, 1, 9);
    // The codec counts quality, the opposite of compression: 1 becomes 100, and 100 or Most
    // becomes 1.
    if (format == ContainerFormat::Jpeg)
        return 101 - resolve(1, 1, 100);
    if (format == ContainerFormat::HdPhoto)
        return resolve(0, 30, 1000);
    if (format == ContainerFormat::Jpeg2000)
        return resolve(0, 0, 1000);
    return compression == 1 ? LibTiff::Lzw : compression == 2 ? LibTiff::PackBits : LibTiff::Uncompressed;
}

// Has no state, so one object can serve all threads.
class BuiltInCodecs : public IPictureCodecs {
public:
    CPtr<CBitmap> Load(std::span<const BYTE> file, const GUID& format, int subsampling) const override {
        const Codec* codec = Codec::Recognise(file);
        // The hint counts only when the bytes are not recognised, so a file under the wrong format
        // still loads.
        if (!codec)
            codec = Codec::Find(format);
        const auto bitmap = Kernel::MakePtr<CLtBitmap>();
        if (!codec || !TovixIMG::LoadBitmap(*codec, file, bitmap.get(), {.subsampling = subsampling}))
            return nullptr;
        bitmap->SetSubSampled(subsampling > 0);
        // The format of the codec that was used, which may differ from the hint.
        bitmap->SetContainerFormat(codec->GetFormat().id);
        return bitmap;
    }

    CPtr<Kernel::RefRawData> Save(const CBitmap& bitmap, const GUID& format, int compression,
                                  int bitsPerPixel) const override {
        if (bitsPerPixel != -1 && bitsPerPixel != bitmap.GetBitsPerPixel()) {
            // The depth is changed on a clone, as the caller's bitmap must stay as it is. Passing
            // -1 ends the recursion after one step, even if the copy had a depth other than the
            // one asked for.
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
        // The extensions are one list with commas; the first is the answer.
        return codec ? ToUtf8(Tokenize(codec->GetFormat().extensions, u",").front()) : std::string();
    }

    GUID GetFormat(const CString& extension) const override {
        const Codec* codec = Codec::FindByExtension(extension);
        return codec ? codec->GetFormat().id : GUID();
    }
};

} // namespace

const IPictureCodecs& IPictureCodecs::BuiltIn() {
    static const BuiltInCodecs codecs;
    return codecs;
}

const IPictureCodecs& IPictureCodecs::Current() {
    // Read once into a local: with two reads, another thread could register null between the test
    // and the use. A caller may still hold the reference after a later Register, so a replaced set
    // has to live on until then.
    const IPictureCodecs* codecs = registered;
    return codecs ? *codecs : BuiltIn();
}

void IPictureCodecs::Register(const IPictureCodecs* codecs) { registered = codecs; }

CPtr<CLtBitmap> AsLtBitmap(const CPtr<CBitmap>& bitmap) {
    // A null bitmap leaves here too, as a null result.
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

bool KeepsShades(const CBitmap& bitmap, const GUID& format) {
    const Codec* codec = Codec::Find(format);
    // A codec that names no layouts gives nothing to compare with, and counts like an unknown
    // format.
    if (!codec || codec->GetFormat().layouts.empty())
        return true;
    const TovixIMG::Picture   picture = TovixIMG::PictureOf(bitmap);
    const TovixPixels::Layout own = picture.view.layout, stored = PlanExport(picture, codec->GetFormat(), {});
    // In a full grey ramp each index is its own shade, so nothing is lost without the palette.
    const bool                indexed = IsPalette(own) && !IsGreyRamp(picture.view.palette);
    const bool                greyed  = Describe(own).model == TovixPixels::Model::Grey;
    // Each property matters only if the bitmap has it. Greys of 16 bits planned as greys of 8 fail
    // the second test alone; a coloured palette planned as 24-bit colour fails the first.
    return (!indexed || IsPalette(stored)) && (!IsWide(own) || IsWide(stored)) &&
           (!greyed || IsPalette(stored) || Describe(stored).model == TovixPixels::Model::Grey);
}

} // namespace TovixGDI
