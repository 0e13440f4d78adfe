#include "platform/postscript/DeviceLink.h"

#include <cstring>

namespace TovixPostScript {

void DeviceLink::StartPage() {
    Send(Open, &caps);
    Send(Page, PSDVPAGE());
}

// The system's default profile for inks is Ghostscript's own.
void DeviceLink::Convert(const BYTE* from, int components, int count, BYTE* to) const {
    const int wanted = IsInks() ? 4 : 3;
    if (components == wanted) {
        std::memcpy(to, from, size_t(count) * wanted);
        return;
    }
    bool profiled = false;
    if (components != 1) {
        if (!fromOtherModel) {
            const auto& [ownRgb, ownInks] = config.spaces;
            const HPROFILE rgb            = ownRgb ? ownRgb : TovixICM::Srgb();
            const HPROFILE inks           = ownInks ? ownInks : TovixICM::DefaultCmyk();
            fromOtherModel = TovixICM::Make(IsInks() ? rgb : inks, IsInks() ? inks : rgb, nullptr,
                                            LCS_GM_GRAPHICS, NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
        }
        const auto format = [](int channels) { return channels == 4 ? BM_KYMCQUADS : BM_BGRTRIPLETS; };
        profiled = fromOtherModel && TovixICM::Bitmap(fromOtherModel, from, format(components), count, 1, 0,
                                                      to, format(wanted), 0);
    }

    for (const BYTE* end = from + size_t(count) * components; from < end; from += components, to += wanted) {
        const bool grey = components == 1;
        if (profiled && !grey)
            continue;
        const int black = grey              ? 255 - from[0]
                          : components == 3 ? 255 - std::max({from[0], from[1], from[2]})
                                            : from[3];
        for (int i = 0; i < 3; ++i)
            to[i] = BYTE(IsInks() ? grey ? 0 : 255 - from[i] - black
                         : grey   ? from[0]
                                  : std::max(0, 255 - from[i] - black));
        if (IsInks())
            to[3] = BYTE(black);
    }
}

PSDVCOLOUR DeviceLink::Convert(std::span<const double> components) const {
    BYTE from[4] = {}, to[4] = {};
    std::ranges::transform(components, from, [](double value) { return Clamp<BYTE>(value * 255 + 0.5); });
    const bool neutral = components.size() == 3 && from[0] == from[1] && from[1] == from[2];
    Convert(from, neutral ? 1 : int(components.size()), 1, to);
    return {to[0], to[1], to[2], to[3]};
}

} // namespace TovixPostScript
