// 24 megapixels through a profile, beside lcms2's own tables on as many threads

#include "bench/support/BareLcms.h"
#include "bench/support/Measure.h"
#include "platform/icm/Transform.h"
#include "platform/pixels/PixelStore.h"

namespace {

using TovixPixels::Layout;

// One end of a conversion. The layout and the engine's format must describe the same bytes, as
// with Bgr24 and TYPE_BGR_8, because both sides read and write the same bitmaps.
struct Side {
    HPROFILE        profile;
    Layout          layout;
    cmsUInt32Number engineFormat;

    BMFORMAT Format() const { return Kernel::GetBitmapFormat(GetFormat(layout)); }
};

// Both transforms are made before the timing, so only the conversion of pixels counts.
void Compare(const std::string& what, const Side& from, const Side& to) {
    const TovixPixels::View source = *TovixPixels::PixelStore::Make(6000, 4000, from.layout);
    const TovixPixels::View target = *TovixPixels::PixelStore::Make(6000, 4000, to.layout);
    bench::FillLikePhotograph(source);

    const HTRANSFORM ours =
        TovixICM::Make(from.profile, to.profile, nullptr, LCS_GM_IMAGES, USE_RELATIVE_COLORIMETRIC);
    const bench::BareLcms theirs(from.profile, from.engineFormat, to.profile, to.engineFormat);
    // On a machine with one processor both rounds run with one thread.
    for (const int threads : {1, Kernel::GetNumberOfCPUsWithAffinity()})
        bench::Compare(
            what + ", threads: " + std::to_string(threads),
            [&] {
            // Ours takes the source first, while theirs takes the target first.
            TovixICM::Bitmap(ours, source.bits, from.Format(), source.width, source.height, source.pitch,
                             target.bits, to.Format(), target.pitch);
            },
            "lcms2", [&] { theirs(target, source); }, threads);
}

} // namespace

int main() {
    const Side screen{TovixICM::Srgb(), Layout::Bgr32, TYPE_BGRA_8};
    const Side wide{TovixICM::Open(u"WideGamutRGB.icc"), Layout::Bgr24, TYPE_BGR_8};
    // Shares the profile of the line before, so that against wide it differs only in how the
    // pixels are stored.
    const Side deep{wide.profile, Layout::Rgb48, TYPE_RGB_16};
    const Side press{TovixICM::DefaultCmyk(), Layout::Cmyk32, TYPE_CMYK_8};

    Compare("RGB to RGB", wide, screen);
    Compare("RGB to CMYK", screen, press);
    Compare("CMYK to RGB", press, screen);
    Compare("RGB of 16 bits to CMYK", deep, press);
}
