#pragma once

#include "src/colour/Colour.h"

namespace TovixGDI {

class CBitmap;

// What one object has laid on a pixel
class CPickedColour {
public:
    CPickedColour(CColour* owned, BYTE opacity, BYTE coverage)
        : colour(owned), opacity(opacity), coverage(coverage) {}
    CPickedColour(const CPickedColour& other) { *this = other; }
    CPickedColour& operator=(const CPickedColour&);

    const CColour* GetColour() const { return colour.get(); } // may be null
    BYTE           GetOpacity() const { return opacity; }
    BYTE           GetCoverage() const { return coverage; }

private:
    std::unique_ptr<CColour> colour;
    BYTE                     opacity = 255, coverage = 255;
};

// The colours at one pixel, the lowest first
class CPickedColourStack {
public:
    CPickedColourStack() = default;
    CPickedColourStack(const CPickedColourStack& other) { *this = other; }
    CPickedColourStack& operator=(const CPickedColourStack&);

    void Add(CPickedColour* owned);
    void SetBackgroundColour(const CColour& colour) { background = colour.Clone(); }
    void Clear(); // the background too

    // Null: there is none of that index.
    int            GetSize() const { return int(layers.size()); }
    CPickedColour* GetAt(int index) { return size_t(index) < layers.size() ? layers[index].get() : nullptr; }
    const CPickedColour* GetAt(int index) const {
        return const_cast<CPickedColourStack*>(this)->GetAt(index);
    }

    // What is seen, over white paper. The first keeps a top colour that hides all others as it is, with its
    // name; otherwise it mixes in that colour's space.
    std::unique_ptr<CColour> GetBlended() const;
    std::unique_ptr<CColour> GetBlendedRGB() const;
    std::unique_ptr<CColour> GetBlendedCMYK() const;

private:
    DWORD Blend(CBitmap& onePixel, BYTE paper) const; // answers its bytes, the first lowest

    std::vector<std::unique_ptr<CPickedColour>> layers;
    std::unique_ptr<CColour>                    background;
};

} // namespace TovixGDI
