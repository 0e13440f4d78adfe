/*
 * Compares the stored words of a source with a key and writes a mask, a replacement or an alpha
 * into the target. Colours are encoded once before the pass, so that the loop compares and copies
 * whole words. A key takes the source's form and a written word the target's, as the two layouts
 * may differ.
 */
#include "src/pixelops/Keys.h"

#include "platform/pixels/PixelRows.h"
#include "src/pixelops/WorkingArea.h"

namespace TovixGDI {

using namespace TovixPixels;

namespace {

bool Mask(const View& mask, const View& source, uint64_t key, const KeyMaskParams& params) {
    const uint64_t ifKey = GetStoredForm(mask, params.colourIfKey);
    const uint64_t other = GetStoredForm(mask, params.colourOther);
    return StoredPass(mask, source, [=](uint64_t, uint64_t word) { return word == key ? ifKey : other; });
}

// The replacement must already be in the target's form, while the key is still a colour.
bool Replace(const View& to, const View& source, COLORREF keyColour, uint64_t replacement) {
    const uint64_t key = GetStoredForm(source, keyColour);
    return StoredPass(to, source,
                      [=](uint64_t old, uint64_t word) { return word == key ? replacement : old; });
}

} // namespace

bool MaskFromKeyColour(const View& mask, const View& source, const KeyMaskParams& params) {
    return Mask(mask, source, GetStoredForm(source, params.key), params);
}

bool MaskFromKeyValue(const View& mask, const View& source, const KeyMaskParams& params) {
    return Mask(mask, source, params.key, params);
}

bool ReplaceKeyColour(const View& to, const View& source, const ReplaceKeyParams& params) {
    return Replace(to, source, params.key, GetStoredForm(to, params.replacement));
}

// Only the replacement is a stored value here; the key is encoded as in ReplaceKeyColour.
bool ReplaceKeyValue(const View& to, const View& source, const ReplaceKeyParams& params) {
    return Replace(to, source, params.key, params.replacement);
}

bool SetAlphaFromKeyColour(const View& to, const View& source, const KeyAlphaParams& params) {
    return WithWorkingColour(to, source, [&]<class Colour>(Colour) {
        const uint64_t alpha  = GetStoredRows(to.layout).alpha;
        // All bits but alpha are set, which is white with alpha 0.
        const uint64_t hole   = Encode(to, Colour(~alphaBits<Colour>));
        const uint64_t opaque = Encode(to, alphaBits<Colour>) & alpha;
        const CRect    rect   = GetWorkingRect(to, params.rect);
        // One rectangle serves both bitmaps, so a pixel is judged by the source pixel at its own
        // position.
        return StoredPass(to, source, CommonArea(to, source, &rect, &rect),
                          [=, key = params.key](uint64_t old, uint64_t word) {
            // With alpha in the top byte, an old 80112233 becomes FF112233 where the key is not
            // met.
            return word == key ? hole : (old & ~alpha) | opaque;
        });
    });
}

} // namespace TovixGDI
