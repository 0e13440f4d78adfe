#include "tests/oldfilters/Tools.h"
#include "tests/support/Pictures.h"

namespace TovixGDI {
namespace {

using OlderFilters = WithFileFilters;

TEST_F(OlderFilters, AnOfficeSuiteDrawsDxfAndCgm) {
    for (const auto& [terminal, format] :
         {std::pair<std::string, GUID>("dxf", FormatId::Dxf), {"cgm", FormatId::Cgm}}) {
        shop.Run(Plot(terminal, "plot"));
        const auto loaded = Manager().Load(shop.Get("plot"), nullptr);
        ASSERT_TRUE(loaded) << terminal;
        Show(loaded->GetSourceView(), "rare-" + terminal);
        EXPECT_EQ(loaded->GetContainerFormat(), format);
        EXPECT_THAT(InkShare(*loaded), testing::AllOf(testing::Gt(0.005), testing::Lt(0.2)));
    }
}

TEST_F(OlderFilters, AVideoPlayerGetsTheFramesBack) {
    LeadBitmapList    frames;
    std::vector<BYTE> expected;
    for (unsigned seed = 1; seed <= 3; ++seed) {
        const View& view = frames.emplace_back(LeadBitmap{{Noise(Layout::Bgr24, 45, 37, seed)}}).view;
        expected.insert(expected.end(), view.bits, view.bits + view.pitch * view.height);
    }
    ASSERT_TRUE(CFilterLeadTools::ExportAsAVI(shop.Name("a.avi"), &frames, nullptr, nullptr));
    shop.Run("ffmpeg -nostdin -v error -i a.avi -f rawvideo -pix_fmt bgr24 frames");
    EXPECT_EQ(shop.Get("frames"), expected);
}

TEST_F(OlderFilters, AVideoPlayerReadsMotionJpeg) {
    LeadBitmapList frames;
    for (int i = 0; i < 5; ++i) { // of odd and even lengths
        const View& view = frames.emplace_back(LeadBitmap{{In(Layout::Bgr24, *photo)}}).view;
        const CRect bar(0, 0, 8 * i + 8, 8);
        Kernel::ClearImage(view, 0, &bar);
    }
    const User<AviCompressorDialog> user([](AviCompressorDialog& question) {
        question.selected = Lead::AviFile::MotionJpeg;
        question.quality  = 100;
        return true;
    });
    ASSERT_TRUE(CFilterLeadTools::ExportAsAVI(shop.Name("a.avi"), &frames, nullptr, nullptr));
    shop.Run("ffmpeg -nostdin -v error -xerror -i a.avi -start_number 0 %d.png");
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_LE(Difference(frames[i], {shop.See(std::to_string(i) + ".png", *photo)}), 5) << i;
}

} // namespace
} // namespace TovixGDI
