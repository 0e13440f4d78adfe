// From file to file through the filter manager, on one thread, beside programs that do the same. Both sides
// are measured in processor time, and a program's start is taken off.

#include "TovixGDI/Filters.h"
#include "TovixGDI/Host.h"
#include "bench/support/Measure.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"

#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

using namespace TovixGDI;

namespace {

template <class Work>
double ProcessorTime(int whose, Work work) {
    const auto now = [&] {
        rusage usage;
        getrusage(whose, &usage);
        return (usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1e3 +
               (usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e3;
    };
    double best = 1e300;
    for (int run = 0; run < 3; ++run) {
        const double start = now();
        if (!work())
            throw std::runtime_error("a job failed");
        best = std::min(best, now() - start);
    }
    return best;
}

bool Run(const std::string& command) { return std::system((command + " >/dev/null").c_str()) == 0; }

struct Peer {
    std::string name, idle;

    double Time(const std::string& command) const {
        return ProcessorTime(RUSAGE_CHILDREN, [&] { return Run(command); }) -
               ProcessorTime(RUSAGE_CHILDREN, [&] { return Run(idle); });
    }
};

template <class Ours>
void Compare(const std::string& what, Ours ours, const Peer& peer, const std::string& command) {
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, 1);
    bench::Report(what, ProcessorTime(RUSAGE_SELF, ours), peer.name, peer.Time(command));
}

struct IntoSrgb : IColourManager {
    bool                                    IsCMYKDocument() const override { return false; }
    Kernel::CPtr<const CGDIColourTransform> GetWorkingTransform(bool, const CString&) const override {
        return {};
    }
    HPROFILE GetWorkingRGBProfile() const override { return icm::Srgb(); }
};

void MakeFiles(FilterManager& filters) {
    CLtBitmap large(CSize(6000, 4000), 24), small(CSize(3000, 2000), 24);
    Kernel::CopyPixels(large, test::Photograph(6000, 4000));
    Kernel::CopyPixels(small, test::Photograph(3000, 2000));
    for (const char16_t* name : {u"large.png", u"large.tif"})
        filters.Save(&large, name);
    filters.Save(&large, u"large.jpg", -1, 16);
    filters.Save(&small, u"small.tif");
    filters.Save(&small, u"small.jp2", -1, 6, true);
    Run("convert large.jpg -profile /usr/share/color/icc/colord/AdobeRGB1998.icc tagged.jpg");
    Run("convert small.tif -compress RLE -write small.psd -write small.tga -write small.pcx small.sun");
}

void Measure(FilterManager& filters) {
    const Peer vips{"libvips", "vips black x.v 1 1"}, magick{"ImageMagick", "convert xc: null:"},
        openJpeg{"opj_decompress", "true"};

    for (const std::string name : {"large.jpg", "large.png"})
        Compare(
            "preview of 256 from " + name,
            [&] {
                Filter::Previews previews;
                filters.GetPreview(FromUtf8(name), previews, {256, 256});
                return !previews.empty();
            },
            vips, "vipsthumbnail -s 256 -o x.v " + name);

    IntoSrgb   colours;
    const auto toJpeg = [&](const CString& name, IColourManager* manager) {
        tagImportInfo wanted;
        wanted.SetColourManager(manager);
        return filters.Save(filters.Load(name, GUID(), true, &wanted).get(), u"x.jpg", -1, 26);
    };
    Compare(
        "TIFF to JPEG", [&] { return toJpeg(u"large.tif", nullptr); }, vips, "vips copy large.tif x.jpg");
    Compare(
        "JPEG through its profile to JPEG", [&] { return toJpeg(u"tagged.jpg", &colours); }, vips,
        "vips icc_transform tagged.jpg x.jpg srgb --embedded");

    Compare(
        "6 megapixels to a dithered GIF",
        [&] {
            const auto    picture = filters.Load(u"small.tif");
            tagExportInfo settings;
            filters.DefaultExportSettings(settings, FormatId::Gif, picture.get(), -1, 0, true);
            settings.SetDither(DitherMode::FloydSteinberg);
            return filters.Save(picture.get(), u"x.gif", FormatId::Gif, &settings);
        },
        magick, "convert small.tif x.gif");

    for (const std::string name : {"small.psd", "small.tga", "small.pcx", "small.sun"})
        Compare(
            "load 6 megapixels: " + name, [&] { return bool(filters.Load(FromUtf8(name))); }, magick,
            "convert " + name + "[0] null:");
    for (const int level : {0, 3})
        Compare(
            FormatA("load 6 megapixels of JPEG 2000 at level %d", level),
            [&] { return bool(filters.Load(u"small.jp2", GUID(), true, level)); }, openJpeg,
            FormatA("opj_decompress -quiet -i small.jp2 -r %d -o x.raw", level));
}

} // namespace

int main() {
    std::string folder = std::filesystem::temp_directory_path() / "filters-XXXXXX";
    if (!mkdtemp(folder.data()) || chdir(folder.c_str()))
        return 1;
    setenv("VIPS_CONCURRENCY", "1", true);
    setenv("MAGICK_THREAD_LIMIT", "1", true);

    test::Filters filters;
    MakeFiles(filters);
    Measure(filters);
    std::filesystem::remove_all(folder);
}
