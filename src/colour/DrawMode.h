#pragma once

#include "platform/objects/Object.h"
#include "platform/objects/RefCount.h"
#include "src/pixelops/BlendMode.h"

#include <atomic>
#include <memory>

namespace TovixGDI {

class CBitmap;
class CColour;
class CGDIColourTransform;

// The last filter before a device: grey, negative, one plate of a separation. This base lets everything pass.
// All threads that draw through a render context share its mode. Transforms and colour pointers may be null.
class CDrawMode : public TCObject {
    TOVIX_CLASS(CDrawMode)
public:
    CDrawMode();
    CDrawMode(const CDrawMode&);
    CDrawMode& operator=(const CDrawMode&) = delete;

    virtual std::unique_ptr<CDrawMode> Clone() const;

    const CString& GetName() const { return name; }           // for the user
    const CString& GetPrintName() const { return printName; } // short, of what is printed

    // Such a plate takes what is recoloured in its own colour by lightness alone, whatever that colour looks
    // like: a varnish looks like nothing. These colours and pictures do not pass Process.
    virtual bool IsPlateOf(const CColour& /*recolour*/) const { return false; }

    // While PostScript is drawn, the colours that pass are not those that will print.
    void SetDrawingPostscript(bool drawing) const { drawingPostscript = drawing; }

    virtual bool IsNone() const { return false; }
    virtual bool IsSpot() const { return false; }
    virtual bool IsOverPrint(bool, const CColour*) const { return false; }
    virtual bool CanDrawColour(BYTE /*red*/, BYTE /*green*/, BYTE /*blue*/, const CColour*) const {
        return true;
    }
    virtual bool CanDrawColour(const CColour&) const { return true; }
    virtual bool CanDrawText(const CColour& colour) const { return CanDrawColour(colour); }

    // Change the channels in place. They are those of the colour, or of a pixel when that is null, and have
    // been recoloured and shaded already.
    virtual void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*,
                         const CColour* recolour, const CColour* colour, int shade) const;
    virtual void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                         const CColour* recolour, const CColour* colour, int shade) const;

    virtual DWORD Process(const CColour&, const CGDIColourTransform*) const; // an RGB word

    // Every pixel goes through one of the channel forms; of a picture with a palette, every entry.
    virtual void Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const;
    virtual void ProcessBlended(CBitmap*, const CGDIColourTransform*) const;

    // Modes that take a plate straight out of a picture. The first question is about the mode, whatever it is
    // to print; the second, whether that bitmap has the inks to take it from.
    virtual bool                  CanSeparate() const { return false; }
    virtual bool                  CanSeparate(const CBitmap*) const { return false; }
    virtual Kernel::CPtr<CBitmap> Separate(const CBitmap*) const;

    // What is blended before it is printed is drawn through this mode (null: through none), and then
    // finished: a process plate is taken out of all inks, and a negative is made of the finished picture.
    virtual const CDrawMode* GetBlendingMode() const { return this; }

    // The plate's own of inks that have passed the blending mode, for modes that separate
    virtual BYTE GetInk(DWORD kymc) const { return BYTE(kymc); }

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool IsDrawingPostscript() const { return drawingPostscript; }

    CString name;
    CString printName;

private:
    mutable std::atomic<bool> drawingPostscript = false;
};

// Does it print one ink? It may be null.
inline bool IsPlate(const CDrawMode* mode) { return mode && (mode->CanSeparate() || mode->IsSpot()); }

// Does the mode draw the colour under a pushed shade? Black that this lightens is no full black.
bool CanDrawShaded(const CDrawMode&, const CColour&, int shade, bool text = false);

// Is it what a plate of its own colour prints? Both may be null.
inline bool IsForItsPlate(const CDrawMode* mode, const CColour* recolour) {
    return mode && recolour && mode->IsPlateOf(*recolour);
}

// A negative needs another mode for the same effect. As in PDF, the plate of a spot colour knows only modes
// that look at one ink, and that leave paper white: with difference, everything would print. Null: no change.
Fill::BlendMode GetBlendModeThrough(const CDrawMode*, Fill::BlendMode);

// Does that mode look at the other inks too? Then a reader who is given a process plate alone cannot blend
// it. The draw mode may be null.
bool BlendsOtherPlates(const CDrawMode*, Fill::BlendMode);

} // namespace TovixGDI
