#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/JxrLibrary.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Quarantine.h"
#include "platform/codecs/Streams.h"
#include "platform/pixels/PixelServices.h"

#include <climits>

// jxrlib trusts its input: a changed byte can make it fail an assertion or leave its buffers. So the
// container is read here, and only a quarantined process lets jxrlib see the file.

namespace TovixIMG {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr std::string_view signature = "II\xBC";
// In the order of jxr::Pixels
constexpr Layout layouts[] = {Layout::Grey8, Layout::Grey16, Layout::Bgr24, Layout::Rgb24,  Layout::Bgr32,
                              Layout::Rgb32, Layout::Rgb48,  Layout::Rgb64, Layout::Cmyk32, Layout::Cmyka40};

// In the order of the container's numbers: 1 mirrors top and bottom, 2 left and right, 4 turns right before.
constexpr Orientation orientations[] = {
    Orientation::Upright,   Orientation::MirrorVertically, Orientation::MirrorHorizontally,
    Orientation::TurnHalf,  Orientation::TurnRight,        Orientation::Transverse,
    Orientation::Transpose, Orientation::TurnLeft};

enum Tag : WORD {
    Profile        = 0x8773,
    PixelFormat    = 0xBC01,
    Transformation = 0xBC02,
    Width          = 0xBC80,
    Height,
    XResolution,
    YResolution,
    ImageOffset = 0xBCC0,
    ImageBytes,
    AlphaOffset,
    AlphaBytes
};

constexpr int usualCompression = 30;

Layout LayoutOf(jxr::Pixels pixels) {
    return pixels == jxr::Pixels::Cmyk64    ? Layout::Cmyk32
           : pixels == jxr::Pixels::Cmyka80 ? Layout::Cmyka40
                                            : layouts[int(pixels)];
}

// No layout has inks of 16 bits.
void NarrowInPlace(const View& view) {
    for (int y = 0; y < view.height; ++y)
        for (int64_t i = 0; i < RowBytes(view.layout, view.width); ++i)
            view.Row(y)[i] = BYTE(reinterpret_cast<const WORD*>(view.Row(y))[i] >> 8);
}

class HdPhotoReader : public Reader {
public:
    explicit HdPhotoReader(Bytes bytes) : file(bytes), tags(bytes) {}

    bool ReadHeader(Header& header) override {
        decoding = jxr::FindDecoding(tags.GetBytes(PixelFormat));
        if (!StartsWith(file, signature) || !decoding)
            return false;
        header.width = width = Clamp<int>(tags.GetWhole(Width).value_or(0));
        header.height = height = Clamp<int>(tags.GetWhole(Height).value_or(0));
        header.layout          = LayoutOf(decoding->pixels);
        header.xResolution     = tags.GetReal(XResolution);
        header.yResolution     = tags.GetReal(YResolution);
        header.orientation =
            orientations[tags.GetWhole(Transformation).value_or(0) % std::size(orientations)];

        const Bytes profile = tags.GetBytes(Profile);
        header.profile.assign(profile.begin(), profile.end());
        return true;
    }

    std::string GetLoss() const override { return tags.IsWhole() ? "" : damagedPart; }

    // The coding has true reductions to a quarter and a sixteenth; for other sizes jxrlib only drops pixels.
    // Its reductions of inks are off by a quarter of their range, and those of alpha need not stay opaque.
    int Reduce(int wanted) override {
        const Layout layout = LayoutOf(decoding->pixels);
        if (std::min(width, height) >= 2 * macroblock && !IsInk(layout) && !Describe(layout).alpha)
            halvings = std::min(wanted, 4) / 2 * 2;
        return halvings;
    }

    bool ReadPixels(const View& view) override {
        const auto    padded = [](int64_t side) { return (side + macroblock - 1) / macroblock * macroblock; };
        const int64_t pitch  = padded(view.width) * decoding->workingBytes;
        if (!IsComplete() || pitch > UINT_MAX / padded(view.height))
            return false;

        // Many times what the slowest real file takes
        const double seconds = 1 + 2e-6 * double(padded(width) * padded(height));
        const auto   block   = RunQuarantined(pitch * padded(view.height), seconds, [&](BYTE* bits) {
            return jxr::Decode(file, width, height, halvings,
                                   {decoding->pixels, view.width, view.height, bits, size_t(pitch)});
        });
        if (!block)
            return false;

        const View decoded{view.layout, view.width, view.height, block.get(), pitch};
        if (decoding->pixels >= jxr::Pixels::Cmyk64)
            NarrowInPlace(decoded);
        Kernel::CopyPixels(view, decoded);
        if (decoding->premultiplied)
            Demultiply(view);
        return true;
    }

private:
    static constexpr int macroblock = 16;

    // jxrlib would decode what is missing as noise. Its own encoder counts the bytes of alpha from the file's
    // start.
    bool IsComplete() const {
        const auto    number = [&](Tag tag) { return int64_t(tags.GetWhole(tag).value_or(0)); };
        const int64_t size   = std::ssize(file);
        return number(ImageOffset) > 0 && number(ImageOffset) + number(ImageBytes) <= size &&
               (number(AlphaOffset) + number(AlphaBytes) <= size ||
                (number(AlphaOffset) < size && number(AlphaBytes) == size));
    }

    Bytes                        file;
    Directory                    tags;
    std::optional<jxr::Decoding> decoding;
    int                          width = 0, height = 0, halvings = 0;
};

class HdPhotoCodec : public Codec {
public:
    HdPhotoCodec() : Codec({ContainerFormat::HdPhoto, u"wdp,hdp", LibHDP::s_ExportCaps, layouts}) {}

private:
    bool HasSignature(Bytes file) const override { return StartsWith(file, signature); }

    bool HeadTellsAll(Bytes head, Bytes) const override { return Directory(head).IsWhole(); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportLib::ImportOptions&) const override {
        return std::make_unique<HdPhotoReader>(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ImportLib::ExportOptions& options) const override {
        View view = picture.view;
        if (view.pitch < 0) {
            view = NewPixels(view);
            if (!Kernel::CopyPixels(view, picture.view))
                return {};
        }

        // The quantiser's step doubles every sixteen numbers; at 80 little detail is left.
        const int     compression = options.compression < 0 ? usualCompression : options.compression;
        const auto    resolution  = [](int dotsPerInch) { return dotsPerInch > 0 ? float(dotsPerInch) : 96; };
        jxr::Settings settings{std::min(1 + RoundHalfUp(0.8 * std::min(compression, 1000)), 255),
                               int(std::ranges::find(orientations, options.rotation) - orientations),
                               resolution(picture.xResolution), resolution(picture.yResolution)};
        if (options.profile)
            settings.profile = Bytes(options.profile->GetData(), options.profile->GetSize());

        const auto pixels = jxr::Pixels(std::ranges::find(layouts, view.layout) - layouts);
        return jxr::Encode({pixels, view.width, view.height, view.bits, size_t(view.pitch)}, settings);
    }
};

} // namespace

const Codec& LibHDP::GetCodec() {
    static const HdPhotoCodec codec;
    return codec;
}

} // namespace TovixIMG
