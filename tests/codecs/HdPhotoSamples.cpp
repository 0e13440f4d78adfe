#include "tests/codecs/HdPhotoSamples.h"

#include <JXRGlue.h>

std::vector<uint8_t> MakeFlatHdPhoto(uint8_t format, const std::vector<uint16_t>& pixel, int side) {
    std::vector<uint16_t> rows;
    for (int i = 0; i < side * side; ++i)
        rows.insert(rows.end(), pixel.begin(), pixel.end());

    GUID id     = GUID_PKPixelFormatDontCare;
    id.Data4[7] = format;
    PKPixelInfo info{&id};
    PixelFormatLookup(&info, LOOKUP_FORWARD);

    CWMIStrCodecParam parameters{};
    parameters.cfColorFormat    = info.cfColorFormat >= CF_RGB ? YUV_444 : info.cfColorFormat;
    parameters.bdBitDepth       = BD_LONG;
    parameters.uiDefaultQPIndex = 1;
    parameters.uAlphaMode       = info.grBit & PK_pixfmtHasAlpha ? 2 : 0;

    std::vector<uint8_t> file(1 << 16);
    WMPStream*           stream;
    PKImageEncode*       encoder;
    CreateWS_Memory(&stream, file.data(), file.size());
    PKImageEncode_Create_WMP(&encoder);
    encoder->Initialize(encoder, stream, &parameters, sizeof parameters);
    encoder->SetPixelFormat(encoder, id);
    encoder->SetSize(encoder, side, side);
    encoder->WritePixels(encoder, side, reinterpret_cast<U8*>(rows.data()), U32(side * pixel.size() * 2));
    file.resize(parameters.uAlphaMode ? encoder->WMP.nOffAlpha + encoder->WMP.nCbAlpha
                                      : encoder->WMP.nOffImage + encoder->WMP.nCbImage);
    encoder->Release(&encoder);
    return file;
}
