// The stops of one gradient, and the processing by which they become a device's colours.
#pragma once

#include "src/fills/FillDrawing.h"
#include "src/fills/gradients/ColourIntPair.h"

class TCInterpolater;

namespace TovixGDI {

class CGradientFill;

// What asks for the first or the last stop of an empty list gets transparent black.
class ColourIntPairs : public std::vector<CColourIntPair> {
public:
    ColourIntPairs Clone() const; // the stops and the shade, no other processing
    ColourIntPairs CloneGDI() const;
    void           MakeGDISafe();

    // Stops

    int  Add(const CColourIntPair&);            // sorts, and answers where it went
    int  Find(int value, const CColour*) const; // -1: none
    void Move(int index, int value);
    void Delete(int index);
    void Sort(); // equal positions keep their order
    void Reverse();
    void Accept(CColourVisitor*);
    void Accept(CColourReplaceVisitor*);

    // Processing. All but the recolour is borrowed.

    void SetAttributes(const CFillAttributes&);
    void SetAttributes(const Kernel::CPtr<const CFillAttributes>&); // null changes nothing
    void SetReColour(const CColour*);
    void SetShade(int percent) { shade = percent; }
    void SetDrawMode(const CDrawMode* mode) { drawMode = mode; }
    void SetColourTransform(const CGDIColourTransform* transform) { colourTransform = transform; }
    void SetColourAttributes(const CColourAttributes* attributes) { colourAttributes = attributes; }

    const CColour*             GetReColour() const { return recolour.get(); }
    bool                       ReColour() const { return recolour != nullptr; }
    int                        GetShade() const { return shade; }
    bool                       Shade() const { return shade != 0; }
    const CDrawMode*           DrawMode() const { return drawMode; }
    const CGDIColourTransform* ColourTransform() const { return colourTransform; }
    const CColourAttributes*   ColourAttributes() const { return colourAttributes; }

    // Processed colours as words, named from the lowest byte

    DWORD GetProcessedColour(bool cmyk, const CColour*) const; // KYMC or RGB
    DWORD GetRGB(int index) const;
    DWORD GetBGR(int index) const;
    DWORD GetKYMC(int index) const;
    DWORD GetCMYK(int index) const;
    DWORD GetRGBA(int index) const;
    BYTE  GetAlpha(int index) const;

    DWORD GetFrontRGB() const { return GetRGB(0); }
    DWORD GetFrontBGR() const { return GetBGR(0); }
    DWORD GetFrontKYMC() const { return GetKYMC(0); }
    DWORD GetFrontCMYK() const { return GetCMYK(0); }
    DWORD GetBackRGB() const { return GetRGB(Last()); }
    DWORD GetBackBGR() const { return GetBGR(Last()); }
    DWORD GetBackKYMC() const { return GetKYMC(Last()); }
    DWORD GetBackCMYK() const { return GetCMYK(Last()); }

    // Lookups. The last colour stands at the very end, wherever its stop does.

    Kernel::CPtr<CGradientFill> GetRGBGradientFill(bool withAlpha) const;
    Kernel::CPtr<CGradientFill> GetKYMCGradientFill() const;
    Kernel::CPtr<CGradientFill> GetAlphaGradientFill() const;

    // Between which two stops a place from 0 to 1 lies, and how much of the second one's colour is there
    struct Place {
        int    from = 0, to = 0;
        double share = 0;
    };
    Place FindPlace(double) const;

    std::unique_ptr<CColour> MakeColourForValue(int value) const; // null for an empty list
    int                      GetGreyLevels() const;

    void SetTween(const ColourIntPairs&, const ColourIntPairs&, const TCInterpolater*);

    // Comparison and persistence see the stops only.

    DWORD GetHash() const;
    bool  IsEqual(const ColourIntPairs&, TCIsEqualFlag::Type) const;
    bool  operator==(const ColourIntPairs& other) const { return IsEqual(other, TCIsEqualFlag::Normal); }

    void SerializeHelper(CArchive&);
    bool GetProperties(IClassProperty*) const;
    bool SetProperties(IClassProperty*);

private:
    int  Last() const { return int(size()) - 1; }
    bool Has(int index) const { return size_t(index) < size(); }
    bool IsProcessed() const;

    template <class Value>
    Kernel::CPtr<CGradientFill> MakeGradient(Value valueOfStop) const;
    template <class Between>
    std::unique_ptr<CColour> ColourAt(int value, Between) const;
    std::unique_ptr<CColour> MakeColour(int value) const;

    const CDrawMode*               drawMode = nullptr;
    std::shared_ptr<const CColour> recolour; // never changed, so copies share it
    int                            shade            = 0;
    const CGDIColourTransform*     colourTransform  = nullptr;
    const CColourAttributes*       colourAttributes = nullptr;
};

} // namespace TovixGDI
