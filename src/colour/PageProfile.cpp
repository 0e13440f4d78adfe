#include "src/colour/PageProfile.h"

#include "platform/base/PerThread.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/GDIColourTransform.h"

#include <cstdlib>

namespace TovixGDI {
namespace {

// By its colours, for there are many such profiles
bool ShowsAsSrgb(const HPROFILE& profile) {
    if (TovixICM::HaveSameBytes(profile, TovixICM::Srgb()))
        return true;
    constexpr int  most = 2 * 257, count = 27;
    constexpr WORD levels[]        = {0, 0x8000, 0xFFFF};
    WORD           given[count][4] = {}, shown[count][4] = {};
    for (int i = 0; i < count; ++i)
        for (int channel = 0, rest = i; channel < 3; ++channel, rest /= 3)
            given[i][channel] = levels[rest % 3];
    const HTRANSFORM toSrgb =
        TovixICM::Make(profile, TovixICM::Srgb(), nullptr, LCS_GM_GRAPHICS, NORMAL_MODE);
    if (!TovixICM::Colours(toSrgb, given, count, COLOR_RGB, shown, COLOR_RGB))
        return false;
    for (int i = 0; i < count; ++i)
        for (int channel = 0; channel < 3; ++channel)
            if (std::abs(shown[i][channel] - given[i][channel]) > most)
                return false;
    return true;
}

// Files without a profile are taken for sRGB, and small web pictures would grow.
HPROFILE UnlessSrgb(const HPROFILE& profile) {
    auto& last = PerThread<std::pair<HPROFILE, bool>>(); // pages are asked for often
    if (last.first != profile)
        last = {profile, ShowsAsSrgb(profile)};
    return last.second ? nullptr : profile;
}

// Null: the colours are as the document has them, and nobody knows what that is.
HPROFILE GetProfileOfPage(const CGDIColourTransform& transform, bool inks) {
    const CGDIColourTransform& way   = transform.For(inks);
    const auto                 light = way.GetTransform(false, nullptr);
    const HTRANSFORM&          steps = light->GetHTransform();
    if (TovixICM::Joins(steps, COLOR_RGB, inks ? COLOR_CMYK : COLOR_RGB))
        return inks ? TovixICM::GetDestination(steps) : UnlessSrgb(TovixICM::GetDestination(steps));
    const bool stays = !inks && way.DestIsBGR() && !steps &&
                       TovixICM::FileNameOf(light->GetLogColSpace()) == light->GetDestinationFilename();
    const HPROFILE own = stays ? light->GetDestinationProfile() : nullptr;
    return own ? UnlessSrgb(own) : nullptr;
}

} // namespace

void PageProfile::Note(CBitmap& page, const CGDIColourTransform* transform) {
    const bool hasColours = page.IsCMYK() || page.IsBGR() || page.IsRGB();
    if (!transform || !hasColours || (page.GetProfile() && page.GetProfile() != noted))
        return;
    noted = GetProfileOfPage(*transform, page.IsCMYK());
    page.SetProfile(noted);
}

} // namespace TovixGDI
