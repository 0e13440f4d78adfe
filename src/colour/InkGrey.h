// Greys of light that are not to be black ink alone, as CColour makes them
#pragma once

#include "src/colour/RGBColour.h"
#include "src/pixelops/BlendMode.h"

#include <array>

namespace TovixGDI {

enum class GreyRule : BYTE {
    BlackInk,  // alone
    Mixed,     // as the profile mixes it: beside colours, into which it is to fade
    AllInks,   // 255 less the level in each
    HardLight, // which takes half of all inks as nothing
    Burning,   // black: just short of what would cover paper in colours, and all of the black ink
};

// Inks are blended each for itself. Black ink alone has none of the others, which is white to a blend mode:
// black under Screen would bleach what lies beneath. So what a mode leaves alone in light, it is given in all
// inks. On targets and in PDF pure black that burns covers paper too, and stays black ink. Only some readers
// see it so: there solid black is Burning, as it is everywhere at the end of a fade.
enum class BurntPaper : BYTE { Stays, TurnsBlack, DependsOnReader };

GreyRule GetGreyRule(Fill::BlendMode, BYTE level, BurntPaper);

class InkGrey final : public CRGBColour {
public:
    InkGrey(BYTE level, GreyRule greyRule, short opacity)
        : CRGBColour(level * 0x010101u, {}, 0, opacity), rule(greyRule) {}

    std::unique_ptr<CColour> Clone() const override { return std::make_unique<InkGrey>(*this); }

protected:
    DWORD _GetKYMC(const CGDIColourTransform*) const override;

private:
    GreyRule rule;
};

// For each level of a grey picture a CMYK word
using GreyInks = std::array<DWORD, 256>;

GreyInks GetInksOfGreyPicture(Fill::BlendMode, BurntPaper); // those of black ink keep the levels
GreyInks GetInksOfGreyColours(Fill::BlendMode, const CGDIColourTransform*);

} // namespace TovixGDI
