#include "platform/codecs/Conversion.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "platform/pixels/PixelStore.h"

namespace TovixIMG {

using namespace TovixPixels;

View NewPixels(const View& shape) {
    const HBITMAP store = PixelStore::Make(shape.width, shape.height, shape.layout, false, shape.palette);
    return store ? store->GetView() : View();
}

Layout WithAlpha(Layout layout) {
    if (IsInk(layout))
        return Layout::Cmyka40;
    if (Describe(layout).model == Model::Grey)
        return IsWide(layout) ? Layout::GreyA32 : Layout::GreyA16;
    if (Describe(layout).alpha)
        return layout;
    return IsWide(layout) ? Layout::Bgr64 : Layout::Bgr32;
}

Layout WithoutAlpha(Layout layout) {
    if (!Describe(layout).alpha)
        return layout;
    if (IsInk(layout))
        return Layout::Cmyk32;
    if (Describe(layout).model == Model::Grey)
        return IsWide(layout) ? Layout::Grey16 : Layout::Grey8;
    return IsWide(layout) ? Layout::Bgr48 : Layout::Bgr24;
}

View RowsOf(View view, int top, int count) {
    view.bits = view.Row(top);
    if (view.alpha)
        view.alpha = view.AlphaRow(top);
    view.height = count;
    return view;
}

int CountEntries(const View& view) {
    if (!IsPalette(view.layout))
        return 0;
    const int most  = 1 << Describe(view.layout).bitsPerPixel;
    int       count = std::max(int(view.UsablePalette().size()), view.transparentIndex + 1);
    ScanStored(view, [&](auto indices) {
        count = std::max(count, int(std::ranges::max(indices)) + 1);
        return count < most;
    });
    return std::min(count, most);
}

void Demultiply(const View& view) {
    const int      bits    = Describe(view.layout).bitsPerChannel;
    const int      alphaAt = Describe(view.layout).bitsPerPixel - bits;
    const uint64_t full    = (1 << bits) - 1;
    ChangeStored(view, nullptr, [&](uint64_t word) {
        const uint64_t alpha  = word >> alphaAt;
        uint64_t       result = alpha << alphaAt;
        for (int at = 0; at < alphaAt && alpha; at += bits)
            result |= std::min(((word >> at & full) * full + alpha / 2) / alpha, full) << at;
        return result;
    });
}

void MendUnusedAlpha(const View& view) {
    if (Describe(view.layout).alpha && view.bits[3] == 0 && !Kernel::IsAlphaTransparent(view))
        Kernel::SetAlpha(view, 255);
}

void CopyAsSeen(const View& to, const Picture& from) {
    if (!from.keyColour || !Describe(to.layout).alpha) {
        Kernel::CopyPixels(to, from.view);
        if (Describe(from.view.layout).alpha && Describe(to.layout).alpha && !from.view.alphaCounts)
            Kernel::SetAlpha(to, 255);
        return;
    }
    WithWorkingColour(to, from.view, [&]<class Colour>(Colour) {
        return ColourPass<Colour>(to, from.view, [&](Colour* colours, int count, int, int) {
            for (Colour& colour : std::span(colours, count))
                if ((sizeof colour == sizeof(Colour64) ? Narrow(colour) : colour) != *from.keyColour)
                    colour |= alphaBits<Colour>;
        });
    });
}

} // namespace TovixIMG
