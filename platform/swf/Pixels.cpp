#include "platform/swf/Pixels.h"

#include "platform/codecs/Libraries.h"
#include "platform/common/Compress.h"
#include "platform/pixels/ColourRows.h"

#include <algorithm>

namespace TovixSWF {

namespace {

std::optional<Bytes> Expand(const Bytes& packed, size_t size) {
    constexpr size_t bestRatio = 1032; // of zlib
    if (size / bestRatio > packed.size())
        return {};
    Bytes bytes(size);
    if (!TCCompressorZLib::Expand(bytes.data(), size, packed.data(), packed.size()))
        return {};
    return bytes;
}

// Tables and picture may each stand between markers of their own, and old writers start with an end marker.
Bytes JoinJpeg(const Bytes& data) {
    constexpr BYTE stray[] = {0xFF, 0xD9, 0xFF, 0xD8}, scan = 0xDA;
    if (data.size() < 4 || data[0] != 0xFF || (data[1] != stray[1] && data[1] != stray[3]))
        return data;
    Bytes  joined = {0xFF, 0xD8};
    size_t at     = 0;
    while (at + 4 <= data.size() && data[at] == 0xFF && data[at + 1] != scan) {
        const bool   bare = data[at + 1] == stray[1] || data[at + 1] == stray[3];
        const size_t end  = std::min(data.size(), at + 2 + (bare ? 0 : data[at + 2] << 8 | data[at + 3]));
        if (!bare)
            joined.insert(joined.end(), data.begin() + at, data.begin() + end);
        at = end;
    }
    joined.insert(joined.end(), data.begin() + at, data.end());
    return joined;
}

// From version 8 on it may be a PNG or a GIF as well.
std::optional<Pixels> UnpackJpeg(const Bitmap& bitmap, int64_t mostPixels) {
    using namespace TovixIMG;
    const TovixSWF::Bytes file = JoinJpeg(bitmap.data);
    for (const Codec* codec : {&LibJPEG::GetCodec(), &LibPNG::GetCodec(), &LibGif::GetCodec()}) {
        const auto info = codec->Probe(file);
        if (!info || int64_t(info->width) * info->height > mostPixels)
            continue;
        const auto picture = codec->Decode(file);
        if (!picture)
            break;
        Pixels pixels = ReadPixels(*picture);
        if (const auto plane = Expand(bitmap.alphaPlane, pixels.bgra.size() / 4)) {
            for (size_t i = 0; i < plane->size(); ++i)
                pixels.bgra[4 * i + 3] = (*plane)[i];
            Unpremultiply(pixels);
        }
        return pixels;
    }
    return {};
}

template <class Change>
void ChangeColours(Pixels& pixels, Change change) {
    for (BYTE *pixel = pixels.bgra.data(), *end = pixel + pixels.bgra.size(); pixel < end; pixel += 4)
        for (int i = 0; pixel[3] != 255 && i < 3; ++i)
            pixel[i] = BYTE(change(pixel[i], pixel[3]));
}

} // namespace

std::optional<Pixels> Unpack(const Bitmap& bitmap, int64_t mostPixels) {
    if (bitmap.form == Bitmap::Jpeg)
        return UnpackJpeg(bitmap, mostPixels);
    const auto [width, height] = SIZE(bitmap.size);
    if (width <= 0 || height <= 0 || int64_t(width) * height > mostPixels)
        return {};
    const int    each  = bitmap.form == Bitmap::Palette ? 1 : bitmap.form == Bitmap::Rgb15 ? 2 : 4;
    const int    entry = 3 + bitmap.hasAlpha;
    const size_t table = size_t(bitmap.colours) * entry, pitch = (size_t(width) * each + 3) / 4 * 4;
    const auto   bytes = Expand(bitmap.data, table + pitch * height);
    if (!bytes)
        return {};

    const auto colourAt = [&](const BYTE* from) -> Colour {
        if (bitmap.form == Bitmap::Rgb32)
            return {from[1], from[2], from[3], bitmap.hasAlpha ? from[0] : BYTE(255)};
        if (bitmap.form == Bitmap::Rgb15) {
            const auto level = [&](int shift) {
                return BYTE(((from[0] << 8 | from[1]) >> shift & 31) * 255 / 31);
            };
            return {level(10), level(5), level(0)};
        }
        if (*from >= bitmap.colours)
            return {0, 0, 0, 0};
        from = bytes->data() + *from * entry;
        return {from[0], from[1], from[2], bitmap.hasAlpha ? from[3] : BYTE(255)};
    };
    Pixels pixels{bitmap.size, Bytes(size_t(width) * height * 4)};
    BYTE*  to = pixels.bgra.data();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const Colour colour = colourAt(bytes->data() + table + y * pitch + x * each);
            to = std::ranges::copy(std::array{colour.b, colour.g, colour.r, colour.a}, to).out;
        }
    Unpremultiply(pixels);
    return pixels;
}

Pixels ReadPixels(const TovixIMG::Picture& picture) {
    const TovixPixels::View& view = picture.view;
    if (view.IsEmpty())
        return {};
    Pixels read{{view.width, view.height}, Bytes(size_t(view.width) * view.height * 4)};
    std::vector<TovixPixels::Colour32> row(view.width);
    BYTE*                              to = read.bgra.data();
    for (int y = 0; y < view.height; ++y) {
        TovixPixels::ReadAsSeen(view, 0, y, view.width, row.data());
        for (const TovixPixels::Colour32 colour : row) {
            for (const int channel : {2, 1, 0})
                *to++ = BYTE(TovixPixels::Channel(colour, channel));
            *to++ = picture.keyColour == (colour & 0xFFFFFF) ? 0 : BYTE(TovixPixels::Channel(colour, 3));
        }
    }
    return read;
}

void Premultiply(Pixels& pixels) {
    ChangeColours(pixels, [](int level, int alpha) { return (level * alpha + 127) / 255; });
}

void Unpremultiply(Pixels& pixels) {
    ChangeColours(pixels, [](int level, int alpha) {
        return alpha ? std::min(255, (level * 255 + alpha / 2) / alpha) : 0;
    });
}

// The picture and its alpha apart
static std::optional<Bitmap> PackJpeg(Pixels& pixels, int quality) {
    TovixPixels::View view{TovixPixels::Layout::Bgr32, pixels.size.cx, pixels.size.cy, pixels.bgra.data(),
                           ptrdiff_t(pixels.size.cx) * 4};
    view.alphaCounts = false;
    const auto file  = TovixIMG::LibJPEG::GetCodec().Encode({view}, {.compression = std::min(quality, 100)});
    if (!file)
        return {};
    Bitmap bitmap{.form = Bitmap::Jpeg, .hasAlpha = false, .size = pixels.size};
    bitmap.data.assign(file->GetData(), file->GetData() + file->GetSize());
    Bytes alpha(pixels.bgra.size() / 4);
    for (size_t i = 0; i < alpha.size(); ++i)
        alpha[i] = pixels.bgra[4 * i + 3];
    bitmap.hasAlpha = std::ranges::any_of(alpha, [](BYTE level) { return level != 255; });
    if (bitmap.hasAlpha)
        bitmap.alphaPlane = Deflate(alpha);
    return bitmap;
}

Bitmap Pack(Pixels pixels, int quality) {
    Premultiply(pixels);
    std::optional<Bitmap> jpeg = quality > 0 ? PackJpeg(pixels, quality) : std::nullopt;
    for (auto pixel = pixels.bgra.begin(); pixel != pixels.bgra.end(); pixel += 4)
        std::reverse(pixel, pixel + 4);
    Bitmap bitmap;
    bitmap.size = pixels.size;
    bitmap.data = Deflate(pixels.bgra);
    return jpeg && jpeg->data.size() + jpeg->alphaPlane.size() < bitmap.data.size() ? *jpeg : bitmap;
}

} // namespace TovixSWF
