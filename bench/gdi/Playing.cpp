/*
 * Compares playing a recorded metafile of 100,000 triangles with drawing the same triangles
 * straight into a bitmap. DrawTriangles feeds both sides, and the recording is finished before the
 * clock starts. Discarding accepts each callback and does nothing, which leaves only the cost of
 * playing.
 */
#include "bench/support/Measure.h"

#include <TovixGDI/DeviceContexts.h>

#include <random>

namespace {

struct Discarding : TovixDC::Sink {
    bool Shape(const TovixDC::State&, const T2DPolyDblCurve&, bool, bool) override { return true; }
    bool Text(const TovixDC::State&, const TovixDC::TextRun&) override { return true; }
    bool Picture(const TovixDC::State&, const TovixDC::Image&) override { return true; }
};

void DrawTriangles(CDC& dc) {
    // A fixed seed on each call gives the recording and the bitmap equal triangles.
    std::mt19937 random(1);
    for (int i = 0; i < 100000; ++i) {
        // The largest corner is 1899 + 20 by 939 + 20, just inside 1920 x 960.
        const CPoint at(random() % 1900, random() % 940);
        const CPoint corners[] = {at, at + CSize(20, 3), at + CSize(7, 20)};
        dc.Polygon(corners, 3);
    }
}

} // namespace

int main() {
    const CRect page(0, 0, 1920, 960);
    const auto  recording = TovixDC::RecordEmf({0, 0, 50800, 25400});
    DrawTriangles(*recording);
    const HENHMETAFILE file = TovixDC::FinishEmf(*recording);

    Discarding nowhere;
    CDC        pixels(TovixPixels::PixelStore::Make(page.right, page.bottom, TovixPixels::Layout::Bgr32));
    bench::Compare(
        "playing 100,000 records", [&] { TovixDC::Play(file, page, nowhere); }, "rasterising them",
        [&] { DrawTriangles(pixels); });
}
