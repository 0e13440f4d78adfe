#pragma once

#include "src/colour/CMYKColour.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/RGBColour.h"

// What happens to a colour or a picture on its way to a device, in this order: colour management, brightness
// and contrast, recolouring, shade, draw mode. A shade runs from -100 (black) to 100 (white).

namespace TovixGDI {

class CBitmap;
class CDrawMode;

// Brightness and contrast. The bitmap forms change the clip rectangle and leave alpha alone. Like shades,
// they do nothing to palettes, greys and 16-bit channels: render contexts take those through colours first.
class CColourAttributesHelper {
public:
    explicit CColourAttributesHelper(const CColourAttributes&); // for single values
    CColourAttributesHelper(CBitmap*, int newBrightness, int newContrast);

    BYTE ApplyChannel(BYTE level) const;
    BYTE ApplyInk(BYTE ink) const;

    void Apply() const;     // whichever of the two fits the bitmap
    void ApplyRGB() const;  // its bytes are light
    void ApplyCMYK() const; // its bytes are ink

private:
    CBitmap* bitmap = nullptr;
    int      brightness;
    int      contrast;
};

// Shades the clip rectangle of a bitmap of 24 bits or more with 8-bit channels; others are left alone.
class CShadeHelper {
public:
    CShadeHelper(CBitmap* target, int percent) : bitmap(target), shade(percent) {}

    void Apply() const;

private:
    CBitmap* bitmap;
    int      shade;
};

void ShadeRGB(int shade, BYTE* red, BYTE* green, BYTE* blue);
void ShadeKYMC(int shade, BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black);

// The shade that leaves as much of full ink as all of these do. The attributes may be null.
int GetShadeOfFullInk(const CColourAttributes*, int shade);

// The channels take the hue of the colour.
void ReColourRGB(const CColour&, const CGDIColourTransform*, BYTE* red, BYTE* green, BYTE* blue);
void ReColourKYMC(const CColour&, const CGDIColourTransform*, BYTE* cyan, BYTE* magenta, BYTE* yellow,
                  BYTE* black);

// The whole chain. Every pointer may be null. The results are opaque, and have neither name nor tint.
std::unique_ptr<CRGBColour>  CreateProcessedRGBColour(const CColourAttributes*, const CColour&,
                                                      const CColour* recolour, const CDrawMode*, int shade,
                                                      const CGDIColourTransform*);
std::unique_ptr<CCMYKColour> CreateProcessedCMYKColour(const CColourAttributes*, const CColour&,
                                                       const CColour* recolour, const CDrawMode*, int shade,
                                                       const CGDIColourTransform*);

// The same as a KYMC or an RGB word
DWORD GetProcessedColourValue(const CColourAttributes*, const CGDIColourTransform*, bool cmyk, const CColour&,
                              const CColour* recolour, const CDrawMode*, int shade);

} // namespace TovixGDI
