/*
 * Converts pixels between layouts and settles their transparency, either by comparing them with a
 * key or by mixing them with a background. The key way converts first, then reads the source again
 * to set the target's alpha, and last fills what the source did not cover. The background way
 * picks its arithmetic by the layouts: on stored inks, on wide colours or on 8-bit ones.
 */
#include "src/pixelops/Conversion.h"

#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/pixelops/WorkingArea.h"

namespace TovixGDI {

using namespace TovixPixels;

namespace {

// Black with alpha 0, right of and below the area
void FillRest(const View& to, const Area& area) {
    // An empty area counts as 0 by 0, so the second rectangle below covers the whole target. The
    // first ends at the area's height, so the two never overlap.
    const int  width = area.IsEmpty() ? 0 : area.width, height = area.IsEmpty() ? 0 : area.height;
    const auto fill = [filler = Encode(to, Colour32(0))](uint64_t) { return filler; };
    for (const CRect& rest : {CRect(width, 0, to.width, height), CRect(0, height, to.width, to.height)})
        ChangeStored(to, &rest, fill);
}

// The key is compared with the source's colours, since the target's may have changed in
// conversion. Of the target's words only the alpha bits are replaced.
void SetKeyAlpha(const View& to, const View& from, const Area& area, DWORD key) {
    const StoredRows& rows   = GetStoredRows(to.layout);
    const uint64_t    opaque = WithWorkingColour(
           to, from, [&]<class Colour>(Colour) { return Encode(to, alphaBits<Colour>) & rows.alpha; });
    ForRuns(to, area, [&](const View&, const Area& run) {
        Colour32 colours[runLength];
        uint64_t words[runLength];
        GetColourRows<Colour32>(from.layout).read(from, run.fromX, run.fromY, run.width, colours);
        rows.read(to, run.toX, run.toY, run.width, words);
        for (int i = 0; i < run.width; ++i)
            words[i] = (words[i] & ~rows.alpha) | (colours[i] == key ? 0 : opaque);
        rows.write(to, run.toX, run.toY, run.width, words);
    });
}

// All four channels; the remainder is dropped.
template <class Colour>
Colour LayOver(Colour colour, unsigned alpha, Colour ground) {
    // The two weights add up to full, so the sum stays within full * full. In 8 bits, 200 with
    // alpha 128 over 100 gives (25600 + 12700) / 255 = 150.
    constexpr unsigned full = fullChannel<Colour>;
    const auto         mix  = [&](int i) {
        return (Channel(colour, i) * alpha + Channel(ground, i) * (full - alpha)) / full;
    };
    return Pack<Colour>(mix(0), mix(1), mix(2), mix(3));
}

template <class Colour>
bool FlattenColours(const View& to, const View& from, Colour ground) {
    const auto flatten = [ground](Colour* colours, int count, int, int) {
        for (int i = 0; i < count; ++i) { // most pixels are opaque or clear
            const unsigned alpha = Channel(colours[i], 3);
            if (alpha != fullChannel<Colour>)
                colours[i] = (alpha ? LayOver(colours[i], alpha, ground) : ground) | alphaBits<Colour>;
        }
    };
    return ColourPass<Colour>(to, from, CommonArea(to, from), flatten, ReadAsSeen<Colour>);
}

// Inks are mixed as inks: a way through RGB would change even the opaque ones.
bool FlattenInks(const View& to, const View& from, COLORREF background) {
    const auto ground = DWORD(Encode(to, background));
    // Without an alpha that counts, 255 is used, and LayOver then returns the inks exactly as they
    // were.
    const bool graded = from.alphaCounts && Describe(from.layout).alpha;
    return StoredPass(to, from, [=](uint64_t, uint64_t word) {
        return LayOver(DWORD(word), graded ? unsigned(word >> 32) : 255, ground) | uint64_t(255) << 32;
    });
}

} // namespace

bool ConvertWithColourKey(const View& to, const View& from, const ColourKeyParams& params) {
    if (to.layout == Layout::None || from.layout == Layout::None)
        return false;
    const CRect rect = GetWorkingRect(from, params.rect);
    const Area  area = CommonArea(to, from, &rect);
    // The alpha pass must come second, as it changes words that the conversion has written. A
    // target without alpha needs none.
    if (Kernel::ConvertPixels(to, from, &rect) && Describe(to.layout).alpha)
        SetKeyAlpha(to, from, area, params.key);
    FillRest(to, area);
    return true;
}

bool ConvertOverBackground(const View& to, const View& from, COLORREF background) {
    if (to.layout == Layout::None || from.layout == Layout::None)
        return false;
    // Inks stay inks only if both sides hold them and the alpha, if there is one, lies in the
    // pixel itself, where FlattenInks finds it. Wide arithmetic likewise needs two wide sides; all
    // else is mixed in 8 bits.
    if (IsInk(to.layout) && IsInk(from.layout) && (!from.alpha || from.layout == Layout::Cmyk32A8))
        FlattenInks(to, from, background);
    else if (IsWide(to.layout) && IsWide(from.layout))
        FlattenColours(to, from, Widen(background));
    else
        FlattenColours(to, from, Colour32(background));

    if (IsWide(to.layout) && !IsWide(from.layout)) { // a widened 255 is not yet opaque
        const CRect area(0, 0, from.width, from.height);
        Kernel::SetAlpha(to, 255, &area);
    }
    return true;
}

} // namespace TovixGDI
