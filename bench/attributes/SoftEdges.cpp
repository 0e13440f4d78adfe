// The masks of soft edges round 400 x 500 points at 300 dpi, beside OpenCV's blur of such a mask.
// The goal is 10 ms at 5 points.
#include "bench/support/Measure.h"
#include "platform/base/Text.h"
#include "platform/raster/Rasterizer.h"
#include "src/attributes/Feather.h"

#include <opencv2/imgproc.hpp>

using namespace TovixGDI;

// Times MakeFeatheredMask for a box and an oval at three widths of feather, and sets each time
// beside one cv::GaussianBlur over a solid mask of the same size. The blur is timed once per width
// and serves both outlines.
int main() {
    constexpr CRect area(0, 0, 1667, 2083);
    T2DArrayPoint   oval;
    oval.AppendEllipse(area, 100);
    cv::setNumThreads(1);
    const cv::Mat from(area.Height(), area.Width(), CV_8UC1, cv::Scalar(255));
    for (const int points : {5, 20, 80}) {
        // Whole pixels at 300 dpi: 5 points give 1500 / 72 = 20, 20 give 83 and 80 give 333.
        const int    feather = points * 300 / 72;
        cv::Mat      to;
        const double theirs = bench::Time([&] {
            // GaussianBlur takes only odd kernel sizes, so 20 becomes 21 while 83 stays.
            cv::GaussianBlur(from, to, {feather | 1, feather | 1}, feather / 4.);
        });
        for (const auto& [name, outline] :
             {std::pair("a box", T2DPolyPolygon(area)), {"an oval", T2DPolyPolygon(oval)}}) {
            const auto add = [&](Rasterizer& rasterizer, const CRect& clip, const T2DLtGeneral& toDevice) {
                rasterizer = Rasterizer(clip);
                rasterizer.Add(outline, toDevice);
            };
            bench::Report(FormatA("%d points round %s", points, name), bench::Time([&] {
                              MakeFeatheredMask(outline, add, {}, feather, CLineStyle::Join_Direct, area);
                          }),
                          "OpenCV", theirs);
        }
    }
}
