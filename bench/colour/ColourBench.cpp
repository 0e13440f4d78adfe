// Colour management as a document meets it: whole bitmaps and single colours, beside bare lcms2

#include "bench/support/BareLcms.h"
#include "bench/support/Measure.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/GDIColourTransform.h"
#include "src/colour/RGBColour.h"

using namespace TovixGDI;

namespace {

// Times our colour transforms against lcms2 called directly, for two conversions of whole bitmaps
// and for a million single colours. Each of our transforms has a bare twin set up for the same
// direction. The inks that the first comparison writes are the source of the second, so their
// order matters.
void CompareConversion(const std::string& what, CBitmap& to, const CBitmap& from,
                       const CGDIColourTransform& ours, const bench::BareLcms& theirs) {
    bench::Compare(
        what, [&] { to.Convert(&ours, &from); }, "lcms2", [&] { theirs(to, from); },
        Kernel::GetNumberOfCPUsWithAffinity());
}

} // namespace

int main() {
    CGDIColourTransform toPress, toScreen;
    toPress.SetDestinationProfile(u"default_cmyk.icc", true);
    toScreen.SetLogColSpaceCmyk(u"default_cmyk.icc");
    toScreen.SetDestinationProfile(u"sRGB.icc", false);
    const bench::BareLcms bareToPress(TovixICM::Srgb(), TYPE_BGR_8, TovixICM::DefaultCmyk(), TYPE_CMYK_8);
    const bench::BareLcms bareToScreen(TovixICM::DefaultCmyk(), TYPE_CMYK_8, TovixICM::Open(u"sRGB.icc"),
                                       TYPE_BGRA_8);

    CLtBitmap   photograph(6000, 4000, 24, Kernel::ColourOrder::Bgr);
    CLtBitmap   screen(6000, 4000, 32, Kernel::ColourOrder::Bgr);
    CCMYKBitmap inks(6000, 4000, 32);
    bench::FillLikePhotograph(photograph);
    CompareConversion("Convert, 24 megapixels to the press", inks, photograph, toPress, bareToPress);
    CompareConversion("Convert, 24 megapixels of inks to the screen", screen, inks, toScreen, bareToScreen);

    DWORD                   word = 0;
    // A view of one pixel over the bytes of word, so that lcms2 converts it in place. Three bytes
    // are read as BGR and four written as CMYK, which just fills the DWORD.
    const TovixPixels::View pixel{.layout = TovixPixels::Layout::Bgr24,
                                  .width  = 1,
                                  .height = 1,
                                  .bits   = reinterpret_cast<BYTE*>(&word)};
    const auto              million = [&](auto convert) {
        // word is captured by reference because the converters read and overwrite it. convert is
        // copied, since the returned closure outlives the parameter.
        return [&word, convert] {
            for (DWORD i = 0; i < 1000000; ++i) {
                // Set anew each time, as convert has overwritten it. The steps of 16 end at
                // 15,999,984, still below 2^24, so each call gets a different 24-bit colour.
                word = i * 16;
                convert();
            }
        };
    };
    bench::Compare("A million single colours to the press",
                   million([&] { word = CRGBColour(word).GetKYMC(&toPress); }), "lcms2",
                   million([&] { bareToPress(pixel, pixel); }));
}
