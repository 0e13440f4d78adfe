#include "platform/codecs/JxrLibrary.h"

#include "platform/codecs/Output.h"

#include <algorithm>
#include <memory>

#include <JXRGlue.h>
#undef min
#undef max

namespace TovixIMG::jxr {

namespace {

struct Road {
    const GUID* stored;
    const GUID* converted; // null: decoded as it is
    Pixels      pixels;
};

// The first road to a kind of pixels is the one on which it is written.
const Road roads[] = {
    {&GUID_PKPixelFormat8bppGray, nullptr, Pixels::Grey8},
    {&GUID_PKPixelFormat16bppGray, nullptr, Pixels::Grey16},
    {&GUID_PKPixelFormat24bppBGR, nullptr, Pixels::Bgr24},
    {&GUID_PKPixelFormat24bppRGB, nullptr, Pixels::Rgb24},
    {&GUID_PKPixelFormat32bppBGRA, nullptr, Pixels::Bgr32},
    {&GUID_PKPixelFormat32bppRGBA, nullptr, Pixels::Rgb32},
    {&GUID_PKPixelFormat48bppRGB, nullptr, Pixels::Rgb48},
    {&GUID_PKPixelFormat64bppRGBA, nullptr, Pixels::Rgb64},
    {&GUID_PKPixelFormat32bppCMYK, nullptr, Pixels::Cmyk32},
    {&GUID_PKPixelFormat40bppCMYKAlpha, nullptr, Pixels::Cmyka40},
    {&GUID_PKPixelFormat32bppPBGRA, nullptr, Pixels::Bgr32},
    {&GUID_PKPixelFormat32bppPRGBA, nullptr, Pixels::Rgb32},
    {&GUID_PKPixelFormat64bppPRGBA, nullptr, Pixels::Rgb64},
    {&GUID_PKPixelFormatBlackWhite, &GUID_PKPixelFormat8bppGray, Pixels::Grey8},
    {&GUID_PKPixelFormat16bppGrayFixedPoint, &GUID_PKPixelFormat8bppGray, Pixels::Grey8},
    {&GUID_PKPixelFormat32bppGrayFixedPoint, &GUID_PKPixelFormat8bppGray, Pixels::Grey8},
    {&GUID_PKPixelFormat16bppGrayHalf, &GUID_PKPixelFormat8bppGray, Pixels::Grey8},
    {&GUID_PKPixelFormat32bppGrayFloat, &GUID_PKPixelFormat8bppGray, Pixels::Grey8},
    {&GUID_PKPixelFormat32bppBGR, &GUID_PKPixelFormat24bppBGR, Pixels::Bgr24},
    {&GUID_PKPixelFormat32bppRGB, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat16bppRGB555, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat16bppRGB565, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat32bppRGB101010, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat32bppRGBE, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat48bppRGBFixedPoint, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat64bppRGBFixedPoint, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat96bppRGBFixedPoint, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat128bppRGBFixedPoint, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat48bppRGBHalf, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat64bppRGBHalf, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat128bppRGBFloat, &GUID_PKPixelFormat24bppRGB, Pixels::Rgb24},
    {&GUID_PKPixelFormat64bppRGBAFixedPoint, &GUID_PKPixelFormat32bppRGBA, Pixels::Rgb32},
    {&GUID_PKPixelFormat128bppRGBAFixedPoint, &GUID_PKPixelFormat32bppRGBA, Pixels::Rgb32},
    {&GUID_PKPixelFormat64bppRGBAHalf, &GUID_PKPixelFormat32bppRGBA, Pixels::Rgb32},
    {&GUID_PKPixelFormat128bppRGBAFloat, &GUID_PKPixelFormat32bppRGBA, Pixels::Rgb32},
    {&GUID_PKPixelFormat64bppCMYK, nullptr, Pixels::Cmyk64},
    {&GUID_PKPixelFormat80bppCMYKAlpha, nullptr, Pixels::Cmyka80},
};

constexpr int noAlpha = 0, planarAlpha = 2;

const Road* FindRoad(const void* pixelFormat) {
    const auto found = std::ranges::find_if(
        roads, [&](const Road& road) { return !memcmp(road.stored, pixelFormat, sizeof(GUID)); });
    return found == std::end(roads) ? nullptr : found;
}

PKPixelInfo Describe(const GUID* pixelFormat) {
    PKPixelInfo info{pixelFormat};
    PixelFormatLookup(&info, LOOKUP_FORWARD);
    return info;
}

int AlphaModeOf(const Road& road) {
    return Describe(road.stored).grBit & PK_pixfmtHasAlpha ? planarAlpha : noAlpha;
}

class OutputStream : public WMPStream {
public:
    OutputStream() : WMPStream() {
        Close = [](WMPStream**) -> ERR { return WMP_errSuccess; };
        Write = [](WMPStream* stream, const void* bytes, size_t count) -> ERR {
            return Of(stream).Write(bytes, count) ? WMP_errSuccess : WMP_errOutOfMemory;
        };
        SetPos = [](WMPStream* stream, size_t position) -> ERR {
            Of(stream).position = position;
            return WMP_errSuccess;
        };
        GetPos = [](WMPStream* stream, size_t* position) -> ERR {
            *position = Of(stream).position;
            return WMP_errSuccess;
        };
    }

    Output output;

private:
    static Output& Of(WMPStream* stream) { return static_cast<OutputStream*>(stream)->output; }
};

} // namespace

std::optional<Decoding> FindDecoding(std::span<const uint8_t> pixelFormat) {
    const Road* road = pixelFormat.size() == sizeof(GUID) ? FindRoad(pixelFormat.data()) : nullptr;
    if (!road)
        return {};
    const PKPixelInfo stored = Describe(road->stored);
    const U32 bits = std::max(stored.cbitUnit, road->converted ? Describe(road->converted).cbitUnit : 0);
    return Decoding{road->pixels, int(bits / 8), (stored.grBit & PK_pixfmtPreMul) != 0};
}

bool Decode(std::span<const uint8_t> file, int width, int height, int halvings, const Rows& rows) {
    WMPStream*     stream;
    PKImageDecode* decoder;
    if (Failed(CreateWS_Memory(&stream, const_cast<uint8_t*>(file.data()), file.size())) ||
        Failed(PKImageDecode_Create_WMP(&decoder)) || Failed(decoder->Initialize(decoder, stream)))
        return false;

    // The coded picture has a header of its own, which need not agree with the container.
    const Road*   road  = FindRoad(&decoder->guidPixFormat);
    CWMImageInfo& image = decoder->WMP.wmiI;
    if (!road || road->pixels != rows.pixels || image.cWidth != size_t(width) ||
        image.cHeight != size_t(height))
        return false;

    image.oOrientation = O_NONE;
    if (halvings) {
        image.cThumbnailWidth = image.cROIWidth = rows.width;
        image.cThumbnailHeight = image.cROIHeight = rows.height;
    }
    decoder->WMP.wmiSCP.uAlphaMode = AlphaModeOf(*road);

    const PKRect whole{0, 0, rows.width, rows.height};
    if (!road->converted)
        return !Failed(decoder->Copy(decoder, &whole, rows.bits, U32(rows.pitch)));
    PKFormatConverter* converter;
    return !Failed(PKCodecFactory_CreateFormatConverter(&converter)) &&
           !Failed(converter->Initialize(converter, decoder, nullptr, *road->converted)) &&
           !Failed(converter->Copy(converter, &whole, rows.bits, U32(rows.pitch)));
}

std::vector<uint8_t> Encode(const Rows& rows, const Settings& settings) {
    const Road& road = *std::ranges::find(roads, rows.pixels, &Road::pixels);

    const auto parameters        = std::make_unique<CWMIStrCodecParam>();
    const auto model             = Describe(road.stored).cfColorFormat;
    parameters->cfColorFormat    = model == CF_RGB ? YUV_444 : model;
    parameters->bdBitDepth       = BD_LONG;
    parameters->olOverlap        = OL_ONE;
    parameters->uAlphaMode       = AlphaModeOf(road);
    parameters->uiDefaultQPIndex = settings.quantiser;

    OutputStream   stream;
    PKImageEncode* encoder;
    if (Failed(PKImageEncode_Create_WMP(&encoder)))
        return {};
    const bool begun = !Failed(encoder->Initialize(encoder, &stream, parameters.get(), sizeof *parameters));
    encoder->WMP.wmiSCP_Alpha.uiDefaultQPIndex = 1; // what is opaque stays so
    encoder->WMP.oOrientation                  = ORIENTATION(settings.orientation);

    const bool written =
        begun && !Failed(encoder->SetPixelFormat(encoder, *road.stored)) &&
        !Failed(encoder->SetSize(encoder, rows.width, rows.height)) &&
        !Failed(encoder->SetResolution(encoder, settings.xResolution, settings.yResolution)) &&
        (settings.profile.empty() ||
         !Failed(encoder->SetColorContext(encoder, settings.profile.data(), U32(settings.profile.size())))) &&
        !Failed(encoder->WritePixels(encoder, rows.height, rows.bits, U32(rows.pitch)));
    encoder->pStream = &stream; // which releasing closes, even after a failed start
    encoder->Release(&encoder);
    return written && !stream.output.failed ? std::move(stream.output.bytes) : std::vector<uint8_t>();
}

} // namespace TovixIMG::jxr
