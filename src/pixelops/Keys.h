// Passes that compare the stored pixels of a source with a key. All walk the area common to both bitmaps;
// false means that nothing was written.
//
// A "colour" is first brought into the bitmap's stored form (TovixPixels::GetStoredForm), alpha byte
// included; a "value" is a stored word as it stands.
#pragma once

#include "platform/base/Rect.h"
#include "platform/pixels/View.h"

namespace TovixGDI {

struct KeyMaskParams {
    DWORD    key;
    COLORREF colourIfKey, colourOther;
};

bool MaskFromKeyColour(const TovixPixels::View& mask, const TovixPixels::View& source, const KeyMaskParams&);
bool MaskFromKeyValue(const TovixPixels::View& mask, const TovixPixels::View& source, const KeyMaskParams&);

struct ReplaceKeyParams {
    COLORREF key;
    DWORD    replacement; // a colour or a value, as the function's name says
};

// The target takes the replacement where the source holds the key, and stays as it is elsewhere.
bool ReplaceKeyColour(const TovixPixels::View& to, const TovixPixels::View& source, const ReplaceKeyParams&);
bool ReplaceKeyValue(const TovixPixels::View& to, const TovixPixels::View& source, const ReplaceKeyParams&);

struct KeyAlphaParams {
    uint64_t     key; // a value
    const CRect* rect = nullptr;
};

// White with alpha 0 where the source holds the key; elsewhere the colour stays and alpha becomes full.
bool SetAlphaFromKeyColour(const TovixPixels::View& to, const TovixPixels::View& source,
                           const KeyAlphaParams&);

} // namespace TovixGDI
