// From file to file through the filter manager, on one thread, beside programs that do the same. Both sides
// are measured in processor time, and a program's start is taken off.

#include "TovixGDI/Filters.h"
#include "TovixGDI/Host.h"
#include "bench/support/Programs.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"

using namespace TovixGDI;

namespace {

using bench::Peer;
using bench::Run;

// Gives the filters a working RGB profile of sRGB and an empty working transform. Measure hands it
// over in the import settings for tagged.jpg, so that the load has a profile to convert to.
struct IntoSrgb : IColourManager {
    bool                                    IsCMYKDocument() const override { return false; }
    Kernel::CPtr<const CGDIColourTransform> GetWorkingTransform(bool, const CString&) const override {
        return {};
    }
    HPROFILE GetWorkingRGBProfile() const override { return TovixICM::Srgb(); }
};

// Writes the input for every measurement, so it must run before Measure. The order inside matters
// too: the two commands at the end read large.jpg and small.tif, which the filter manager has to
// save first.
void MakeFiles(FilterManager& filters) {
    // 6000 x 4000 is 24 megapixels and 3000 x 2000 is 6, the figure in the labels of Measure.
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
    // The loaded picture is a temporary that lives until Save returns, so the bare pointer to it
    // stays valid through the whole conversion.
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
        // The defaults come first, so that they cannot overwrite the dither chosen after them.
        filters.DefaultExportSettings(settings, FormatId::Gif, picture.get(), -1, 0, true);
        settings.SetDither(DitherMode::FloydSteinberg);
        return filters.Save(picture.get(), u"x.gif", FormatId::Gif, &settings);
        },
        magick, "convert small.tif x.gif");

    // In ImageMagick [0] picks the first image of a file. A PSD can hold several, and without it
    // each layer would be converted as well.
    for (const std::string name : {"small.psd", "small.tga", "small.pcx", "small.sun"})
        Compare(
            "load 6 megapixels: " + name, [&] { return bool(filters.Load(FromUtf8(name))); }, magick,
            "convert " + name + "[0] null:");
    // For opj_decompress each level halves both sides: at 3 the picture of 3000 x 2000 comes out
    // as 375 x 250, at 0 in full.
    for (const int level : {0, 3})
        Compare(
            FormatA("load 6 megapixels of JPEG 2000 at level %d", level),
            [&] { return bool(filters.Load(u"small.jp2", GUID(), true, level)); }, openJpeg,
            FormatA("opj_decompress -quiet -i small.jp2 -r %d -o x.raw", level));
}

} // namespace

int main() {
    // Made first and so destroyed last, after the filter manager.
    const bench::WorkingFolder folder;
    test::Filters              filters;
    MakeFiles(filters);
    Measure(filters);
}
