// The simple draw modes. Those that print one plate stand with the printers.
#pragma once

#include "src/colour/Colour.h"
#include "src/colour/DrawMode.h"

#include <mutex>

namespace TovixGDI {

// Does the colour print on the plate of the other one? Of spot colours the names tell, whatever they look
// like; one without a name has the text of its value. A plate's colour that is none is told by its value.
bool PrintsAs(const CColour&, const CColour& ofPlate);

class CDrawModeNone : public CDrawMode {
    TOVIX_CLASS(CDrawModeNone)
public:
    std::unique_ptr<CDrawMode> Clone() const override;

    bool IsNone() const override { return true; }

    using CDrawMode::Process;
    void Process(CBitmap*, const CGDIColourTransform*, const CColour*) const override {}
};

// A negative. Of inks, all four are inverted.
class CDrawModeInvert : public CDrawMode {
    TOVIX_CLASS(CDrawModeInvert)
public:
    std::unique_ptr<CDrawMode> Clone() const override;
    const CDrawMode*           GetBlendingMode() const override { return nullptr; }

    using CDrawMode::Process;
    void  Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour*,
                  const CColour*, int) const override;
    void  Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                  const CColour*, const CColour*, int) const override;
    DWORD Process(const CColour&, const CGDIColourTransform*) const override;
};

// Of the page where nothing is drawn: black on a negative
COLORREF    GetPaperColour(const CDrawMode*);
inline bool IsNegative(const CDrawMode* mode) { return GetPaperColour(mode) != 0xFFFFFF; }

// Greys; of inks, black alone
class CDrawModeMono : public CDrawMode {
    TOVIX_CLASS(CDrawModeMono)
public:
    CDrawModeMono();

    std::unique_ptr<CDrawMode> Clone() const override;
    const CDrawMode*           GetBlendingMode() const override { return nullptr; }

    void  Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour*,
                  const CColour*, int) const override;
    void  Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                  const CColour*, const CColour*, int) const override;
    DWORD Process(const CColour&, const CGDIColourTransform*) const override;
    void  Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const override;
};

// Changes nothing, and lists the colours that pass, but for the registration colour. Any number of threads
// may draw through it; ask it when they have finished.
class CDrawModeColourCount : public CDrawMode {
    TOVIX_CLASS(CDrawModeColourCount)
public:
    CDrawModeColourCount() = default;
    CDrawModeColourCount(const CDrawModeColourCount&);

    std::unique_ptr<CDrawMode> Clone() const override;

    void FindDarkest(bool on) { findDarkest = on; } // an entry keeps its least tint, not its first

    int                      UsedColours() const { return int(colours.size()); }
    std::unique_ptr<CColour> GetUsedCol(int index) const;   // a copy; null beyond the last, throws below 0
    bool UnknownColsUsed() const { return unknownColours; } // those of pictures and of PostScript

    using CDrawMode::Process;
    void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour* recolour,
                 const CColour* colour, int) const override;
    void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                 const CColour* recolour, const CColour* colour, int) const override;
    void Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    void Count(const CColour* recolour, const CColour* colour) const;

    mutable std::vector<std::unique_ptr<CColour>> colours; // null where a stored one could not be read
    mutable bool                                  unknownColours = false;
    bool                                          findDarkest    = false;
    mutable std::mutex                            counting;
};

// The lists of colours that modes keep. An entry that cannot be read stays as it was, null when it is new.
using ColourList = std::vector<std::unique_ptr<CColour>>;

// Saving and loading answer true, as the stored forms of fields do.
ColourList CloneColours(const ColourList&);
bool       SaveColours(IClassProperty*, const char* key, const ColourList&);
bool       LoadColours(IClassProperty*, const char* key, ColourList&);

// Throws when the archive holds an object of another class there. The caller owns the mode.
template <std::derived_from<CArchive> Archive, std::derived_from<CDrawMode> Kind>
Archive& operator>>(Archive& archive, Kind*& mode) {
    mode = archive.template ReadOwned<Kind>().release();
    return archive;
}

} // namespace TovixGDI
