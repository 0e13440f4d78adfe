// A picture of any layout, read in the format of a span.
#pragma once

#include "platform/pixels/View.h"
#include "src/fills/SpanSource.h"

namespace TovixGDI {

class TilePicture {
public:
    // One that is small beside the number of pixels that will be asked for is converted once.
    TilePicture(TovixPixels::View, SpanFormat, int64_t pixelsWanted);

    // Colours and alpha as in SpanSource::Generate; at most spanPiece scattered pixels at a time
    void ReadRun(int x, int y, int count, DWORD* colours, BYTE* alpha) const;
    void ReadInRow(const int32_t* xs, int y, int count, DWORD* colours, BYTE* alpha) const;
    void Gather(const int32_t* xs, const int32_t* ys, int count, DWORD* colours, BYTE* alpha) const;

private:
    bool IsReady() const;
    void ConvertWhole();
    void Finish(DWORD* rgba, int count, BYTE* levels) const;

    TovixPixels::View view;
    SpanFormat        format;
    bool              ready; // the stored pixels are those of a span
};

} // namespace TovixGDI
