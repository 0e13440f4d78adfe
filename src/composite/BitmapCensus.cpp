#include "src/composite/BitmapCensus.h"

#include "platform/pixels/ColourRows.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/Bitmap.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int      slotBits = 10;
constexpr uint64_t noKey    = ~uint64_t(0);

template <class Word, class Read>
bool Collect(const TovixPixels::View& view, const CRect& area, Read read, DWORD bits, ColourCensus& census) {
    Word     words[TovixPixels::runLength];
    uint64_t last = noKey;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left, count; x < area.right; x += count) {
            count = std::min(TovixPixels::runLength, area.right - x);
            read(view, x, y, count, words);
            for (int i = 0; i < count; ++i)
                if (const DWORD key = DWORD(words[i]) & bits; key != std::exchange(last, key))
                    if (!census.Add(key))
                        return false;
        }
    return true;
}

} // namespace

ColourCensus::ColourCensus(int most) : limit(std::max(most, 0)), recent(1 << slotBits, noKey) {}

bool ColourCensus::Add(DWORD key) {
    uint64_t& slot = recent[DWORD(key * 2654435761u) >> (32 - slotBits)];
    if (std::exchange(slot, key) == key)
        return true;
    const auto place = std::ranges::lower_bound(keys, key);
    if (place != keys.end() && *place == key)
        return true;
    keys.insert(place, key);
    return keys.size() <= limit;
}

bool CollectBitmapColours(const CBitmap* bitmap, ColourCensus& census) {
    const TovixPixels::View view = bitmap ? bitmap->GetView() : TovixPixels::View();
    if (view.IsEmpty())
        return true;
    const CRect area = Intersection(bitmap->GetClipRect(), CRect(0, 0, view.width, view.height));
    if (TovixPixels::IsInk(view.layout))
        return Collect<uint64_t>(view, area, TovixPixels::GetStoredRows(view.layout).read, 0xFFFFFFFF,
                                 census);

    // Five and six bits are not stretched to eight, so that white in 16 bits is not taken for pure white.
    const bool packed =
        view.layout == TovixPixels::Layout::Rgb16 || view.layout == TovixPixels::Layout::Bgr16;
    return Collect<TovixPixels::Colour32>(view, area,
                                          TovixPixels::GetColourRows<TovixPixels::Colour32>(view.layout).read,
                                          packed ? 0xF8FCF8 : 0xFFFFFF, census);
}

} // namespace TovixGDI
