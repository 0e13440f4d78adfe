#include "platform/pixels/FormatKinds.h"

#include "platform/pixels/View.h"

#include <algorithm>

namespace Kernel {

using namespace SupportedFormat;
using TovixPixels::Layout;

namespace {

bool Shares(Type formats, Type kind) { return DWORD(formats) & DWORD(kind); }

} // namespace

bool HasPalette(Type formats) { return Shares(formats, Pal4 | Pal8); }
bool IsMONO(Type formats) { return Shares(formats, Grey8 | Grey16 | GreyA16 | GreyA32); }
bool IsCMYK(Type formats) { return Shares(formats, Cmyk32 | Cmyka40); }

int BitsPerPixel(Type formats) {
    int most = 0;
    for (int number = 1; number < std::ssize(TovixPixels::layoutInfos); ++number)
        if (GetFormat(Layout(number)) & formats)
            most = std::max<int>(most, TovixPixels::layoutInfos[number].bitsPerPixel);
    return most;
}

Type NearestNonAlphaFormat(Type format) {
    constexpr std::pair<Type, Type> pairs[] = {{Rgb32, Rgb24},   {Bgr32, Bgr24},    {Cmyka40, Cmyk32},
                                               {GreyA16, Grey8}, {GreyA32, Grey16}, {Rgb64, Rgb48},
                                               {Bgr64, Bgr48}};
    const auto                      found   = std::ranges::find(pairs, format, &std::pair<Type, Type>::first);
    return found == std::end(pairs) ? format : found->second;
}

Type GetTypeFromBitsPerPixel(int bitsPerPixel, ColourOrder::Type order) {
    for (const ColourOrder::Type tried : {order, ColourOrder::Bgr, ColourOrder::Cmyk})
        if (const Layout layout = TovixPixels::GetLayout(bitsPerPixel, tried); layout != Layout::None)
            return GetFormat(layout);
    return None;
}

} // namespace Kernel
