// An animated GIF, a converter's load, and what the rare formats cost a file that is none of theirs

#include "TovixGDI/FileFilters.h"
#include "bench/support/Programs.h"
#include "platform/codecs/Conversion.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"

using namespace TovixGDI;
using namespace bench;

namespace {

void MeasureAnimation() {
    // Wide enough for the last window, which runs from 392 to 1032.
    const TovixPixels::View scene = test::Photograph(640 + 49 * 8, 480);
    LeadBitmapList          frames;
    for (int i = 0; i < 50; ++i) {
        // Moves 8 pixels to the right with each frame, so the frames share most of the scene but
        // not its place.
        const CRect window(8 * i, 0, 8 * i + 640, 480);
        frames.push_back({{TovixIMG::NewPixels({TovixPixels::Layout::Bgr24, 640, 480})}});
        Kernel::CopyPixels(frames.back().view, scene, &window);
        // The peer reads its frames from files. Two digits keep frame*.bmp in order, as frame10
        // would otherwise come before frame2.
        LTSaveImage(frames.back(), Format(u"frame%02d.bmp", i), Lead::Bmp, -1, 0);
    }
    CExportOptions options;
    options.optimisedPalette = 1;
    options.dither           = 2;
    Compare(
        "animated GIF: 50 frames of 640 x 480, one palette",
        [&] {
        // The exporter gets a pointer it may write through, so each pass starts from a new copy of
        // the list.
        LeadBitmapList converted = frames;
        return CFilterLeadTools::ExportAsAnimatedGIF(u"ours.gif", &converted, nullptr, &options);
        },
        Peer{"ImageMagick", "convert xc: null:"}, "convert frame*.bmp +remap theirs.gif");
}

// By the clock, since most of the work is a child's. The last conversion is kept, so each file is a new one.
void MeasureConverter(FilterManager& filters) {
    Run("gnuplot -e 'set terminal hpgl; set output \"plot.hgl\"; plot sin(x), cos(x)'");
    const auto        plot = Kernel::RefRawData::Load(u"plot.hgl");
    std::vector<BYTE> file(plot->GetData(), plot->GetData() + plot->GetSize());
    Compare(
        "load an HP-GL plot",
        [&] {
        // An extra semicolon ends an empty instruction, so the bytes differ from those of the last
        // pass while the plot stays the same.
        file.push_back(';');
        filters.Load(file, nullptr);
        },
        "hp2xx", [] { Run("hp2xx -q -m png -d 96 -c 1234567 -f plot.png plot.hgl"); });
}

void MeasureRefusal(FilterManager& filters) {
    // One mebibyte of the same letter, so that a filter which reads far before refusing shows up
    // in the time.
    const std::vector<BYTE> text(1 << 20, 'x');
    Report("all rare filters refuse a file", Time([&] {
               ImageInfo image;
               for (const auto& filter : filters.GetFilters(Filter::ImportFilter))
                   if (filter->IsFilterLeadTools())
                       filter->GetInfo(text, image, nullptr, nullptr);
           }),
           "the goal", 0.1);
}

} // namespace

int main() {
    // Declared first, so it is there before the plot and the frames are written and goes after the
    // filters.
    const WorkingFolder folder;
    test::Filters       filters;
    MeasureRefusal(filters);
    MeasureConverter(filters);
    MeasureAnimation();
}
