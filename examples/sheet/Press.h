// The colour management of the sheet: colours are those of a screen, inks those of an offset press.
#pragma once

#include "Frame.h"

#include <TovixGDI/Colours.h>

namespace sheet {

enum class Destination { Screen, Press };

CPtr<CGDIColourTransform> MakeColourTransform(Destination); // shared by all who ask

CCMYKColour MakeSpotColour(); // the fifth ink

struct ColourManager : IColourManager {
    bool IsCMYKDocument() const override { return false; }

    CPtr<const CGDIColourTransform> GetWorkingTransform(bool cmyk, const CString&) const override {
        return MakeColourTransform(cmyk ? Destination::Press : Destination::Screen);
    }
};

} // namespace sheet
