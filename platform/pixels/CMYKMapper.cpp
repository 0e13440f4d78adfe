#include "platform/pixels/CMYKMapper.h"

#include <algorithm>
#include <atomic>

namespace Kernel {

namespace {

class PlainMapper final : public CMYKMapper {
public:
    DWORD RgbToKymc(DWORD rgb) const override { return PlainRgbToKymc(rgb); }
    DWORD KymcToRgb(DWORD kymc) const override { return PlainKymcToRgb(kymc); }
    DWORD CMYKToRgb(BYTE c, BYTE m, BYTE y, BYTE k) const override {
        return PlainKymcToRgb(PackKymc(c, m, y, k));
    }
    void SetAccurateBlack(bool) override {}
    bool IsAccurateBlack() const override { return true; }

    void RgbToKymc(const DWORD* rgb, DWORD* kymc, int count) const override {
        PlainRgbToKymc(rgb, kymc, count);
    }
    void KymcToRgb(const DWORD* kymc, DWORD* rgb, int count) const override {
        PlainKymcToRgb(kymc, rgb, count);
    }
};

std::atomic<const CMYKMapper*> registered;

} // namespace

const CMYKMapper& CMYKMapper::Current() {
    static const PlainMapper plain;
    const CMYKMapper*        mapper = registered.load(std::memory_order_acquire);
    return mapper ? *mapper : plain;
}

void CMYKMapper::Register(CMYKMapper* mapper) { registered.store(mapper, std::memory_order_release); }

// Black for what all channels lack, and the complements of the rest, with magenta cut by half where there is
// cyan and yellow by 30 % where there is magenta: real inks are not pure.
DWORD PlainRgbToKymc(DWORD rgb) {
    constexpr double unit = 0.00392156862745098;
    const int        red = rgb & 255, green = rgb >> 8 & 255, blue = rgb >> 16 & 255;
    const int        white   = std::max(red, std::max(green, blue));
    const int        cyan    = white - red;
    const int        magenta = white - green + int((white - green) * unit * (cyan * unit) * -127.5);
    const int        yellow  = white - blue + int((white - blue) * unit * (unit * magenta) * -76.5);
    return PackKymc(cyan, magenta, yellow, 255 - white);
}

DWORD PlainKymcToRgb(DWORD kymc) {
    const auto light = [&](int shift) {
        return 255 - std::min<int>((kymc >> shift & 255) + (kymc & 255), 255);
    };
    return RGB(light(24), light(16), light(8));
}

void PlainRgbToKymc(const DWORD* rgb, DWORD* kymc, int count) {
    for (int i = 0; i < count; ++i)
        kymc[i] = PlainRgbToKymc(rgb[i]);
}

void PlainKymcToRgb(const DWORD* kymc, DWORD* rgb, int count) {
    for (int i = 0; i < count; ++i)
        rgb[i] = PlainKymcToRgb(kymc[i]);
}

} // namespace Kernel
