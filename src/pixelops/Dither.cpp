#include "src/pixelops/Dither.h"

#include "platform/base/Verify.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/pixelops/ErrorDiffusion.h"

namespace TovixGDI {

using namespace TovixPixels;

namespace {

// Each channel goes to a multiple of 4, whatever the target holds: up where its two low bits exceed the
// threshold. Of an 8 x 8 Bayer matrix those two bits see only the 2 x 2 pattern.
template <class Colour>
void StepOrdered(Colour* colours, int count, int x, int y) {
    constexpr unsigned thresholds[2][2] = {{0, 2}, {3, 1}};
    constexpr int      lowBits          = sizeof(Colour) * 2 - 8;
    const unsigned     even = thresholds[y & 1][0], odd = thresholds[y & 1][1];
    for (int i = 0; i < count; ++i) {
        const unsigned raise = 3 - ((x + i) & 1 ? odd : even);
        const auto     step  = [&](int channel) {
            return std::min(((Channel(colours[i], channel) >> lowBits) + raise) & ~3u, 255u) << lowBits;
        };
        colours[i] = Pack<Colour>(step(0), step(1), step(2), Channel(colours[i], 3));
    }
}

bool DitherOrdered(const View& to, const View& from) {
    return WithWorkingColour(
        to, from, [&]<class Colour>(Colour) { return ColourPass<Colour>(to, from, StepOrdered<Colour>); });
}

} // namespace

bool DitherPixels(const View& to, const View& from, DitherMode mode, bool aroundHoles) {
    if (!TC_VERIFY(mode >= DitherMode::None && mode <= DitherMode::FloydSteinberg))
        return false;
    const Model model     = Describe(to.layout).model;
    const bool  unchanged = (model == Model::Palette || model == Model::Cmyk) && HaveSameStoredForm(to, from);
    if (mode == DitherMode::Ordered && !unchanged)
        return DitherOrdered(to, from);
    if (mode == DitherMode::FloydSteinberg && !unchanged && (model == Model::Palette || model == Model::Grey))
        return DiffuseErrors(to, from, aroundHoles);
    return Kernel::ConvertPixels(to, from);
}

} // namespace TovixGDI
