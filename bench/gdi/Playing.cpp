#include "bench/support/Measure.h"

#include <TovixGDI/DeviceContexts.h>

#include <random>

namespace {

struct Discarding : gdi::Sink {
    bool Shape(const gdi::State&, const T2DPolyDblCurve&, bool, bool) override { return true; }
    bool Text(const gdi::State&, const gdi::TextRun&) override { return true; }
    bool Picture(const gdi::State&, const gdi::Image&) override { return true; }
};

void DrawTriangles(CDC& dc) {
    std::mt19937 random(1);
    for (int i = 0; i < 100000; ++i) {
        const CPoint at(random() % 1900, random() % 940);
        const CPoint corners[] = {at, at + CSize(20, 3), at + CSize(7, 20)};
        dc.Polygon(corners, 3);
    }
}

} // namespace

int main() {
    const CRect page(0, 0, 1920, 960);
    const auto  recording = gdi::RecordEmf({0, 0, 50800, 25400});
    DrawTriangles(*recording);
    const HENHMETAFILE file = gdi::FinishEmf(*recording);

    Discarding nowhere;
    CDC        pixels(pixels::PixelStore::Make(page.right, page.bottom, pixels::Layout::Bgr32));
    bench::Compare(
        "playing 100,000 records", [&] { gdi::Play(file, page, nowhere); }, "rasterising them",
        [&] { DrawTriangles(pixels); });
}
