// Separations: a page is printed once for each ink, through a mode that turns every colour into the amount of
// that ink. In RGB it shows as a grey, black for full ink; in inks, all four hold it. The registration colour
// prints on every plate. Of draw modes only the last one pushed counts: for a negative of one plate, draw the
// plate on a bitmap, and that through a CDrawModeInvert.
#pragma once

#include "platform/objects/EnumNames.h"
#include "platform/objects/FieldsFwd.h"
#include "src/colour/DrawModes.h"

#include <array>

namespace TovixGDI {

class CDrawModeSep : public CDrawMode {
    TOVIX_CLASS(CDrawModeSep)
public:
    std::unique_ptr<CDrawMode> Clone() const override = 0;

    // What overprints is not drawn on this plate, so that what lies beneath it stays. So an ink is given to
    // all plates but its own, which would lose it.
    void AddOverPrintColour(const CColour*);
    void AddOverPrintProcess(int ink);             // 0 to 3: solid cyan, magenta, yellow or black
    void SetOverPrint(bool on) { overPrint = on; } // this plate's own ink does, and needs no trap

    bool IsOverPrint(bool, const CColour*) const override { return overPrint; }
    bool CanDrawColour(BYTE red, BYTE green, BYTE blue, const CColour*) const override;
    bool CanDrawColour(const CColour&) const override;

    // The halftone screen: degrees, lines to the inch (0: the printer's own), and the spot function's name
    virtual bool GetScreenInfo(double* angle, double* resolution, CString* dotProcedure) const;

    // PostScript for the start and the end of each page
    virtual std::string PsPageHeader() const = 0;
    virtual std::string PsPageFooter() const = 0;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    enum Reference { SolidBlack, RgbBlack, MonoBlack, PureBlack, SolidCyan, SolidMagenta, SolidYellow };

    explicit CDrawModeSep(double angle = 0, double resolution = 0);
    CDrawModeSep(const CDrawModeSep&);

    bool        Is(const CColour&, Reference) const;
    bool        IsSolidInk(const CColour&, int ink) const; // whatever its tint
    bool        IsProcessInk(const CColour&, int ink) const;
    std::string GetScreenLine() const;

private:
    static const TovixFields::List<CDrawModeSep>& Fields();

    ColourList          overPrintColours;
    double              angle, resolution;
    std::string         dotProcedure;
    std::array<bool, 4> inkOverPrints{};
    bool                overPrint = false;
    ColourList          references;
};

class CDrawModeSepCMYK : public CDrawModeSep {
    TOVIX_CLASS(CDrawModeSepCMYK)
public:
    enum SepColour : int { SepCyan, SepMagenta, SepYellow, SepBlack }; // any other counts as black

    explicit CDrawModeSepCMYK(SepColour = SepCyan, double angle = 0, double resolution = 0);
    CDrawModeSepCMYK(const CDrawModeSepCMYK&);

    std::unique_ptr<CDrawMode> Clone() const override;

    SepColour GetSepColour() const { return plate; }
    void      AddExcludedColour(const CColour*); // a spot colour, which else prints as the inks it looks like

    const ColourList& GetExcludedColours() const { return excludedColours; }

    bool IsOverPrint(bool, const CColour*) const override;

    // With a transform into inks, the pixels of pictures are separated by it as colours are.
    void  Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour* recolour,
                  const CColour* colour, int shade) const override;
    void  Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                  const CColour* recolour, const CColour* colour, int shade) const override;
    DWORD Process(const CColour&, const CGDIColourTransform*) const override;

    // A pixel that looks like an excluded colour is left out only of what was blended from the page's
    // colours: that colour's own plate takes nothing of a picture.
    void Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const override;
    void ProcessBlended(CBitmap*, const CGDIColourTransform*) const override;

    // Of a CCMYKBitmap. The plate has a byte a pixel, the amount of ink, and no alpha.
    bool                  CanSeparate() const override { return true; }
    bool                  CanSeparate(const CBitmap*) const override;
    Kernel::CPtr<CBitmap> Separate(const CBitmap*) const override;
    const CDrawMode*      GetBlendingMode() const override { return &allInks; }
    BYTE                  GetInk(DWORD kymc) const override { return BYTE(kymc >> (24 - 8 * GetInkIndex())); }

    std::string PsPageHeader() const override;
    std::string PsPageFooter() const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    // Leaves out what the plate does, and changes nothing else.
    class AllInks : public CDrawMode {
    public:
        explicit AllInks(const CDrawModeSepCMYK& plate) : plate(plate) {}

        std::unique_ptr<CDrawMode> Clone() const override { return plate.Clone(); }

        bool CanDrawColour(BYTE red, BYTE green, BYTE blue, const CColour* colour) const override {
            return plate.CanDrawColour(red, green, blue, colour);
        }
        bool CanDrawColour(const CColour& colour) const override { return plate.CanDrawColour(colour); }

        using CDrawMode::Process;
        void Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour* recolour,
                     const CColour* colour, int shade) const override;
        void Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                     const CColour* recolour, const CColour* colour, int shade) const override;
        void Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const override;

    private:
        const CDrawModeSepCMYK& plate;
    };

    bool IsKnownPlate() const { return plate >= SepCyan && plate <= SepBlack; }
    int  GetInkIndex() const { return IsKnownPlate() ? plate : SepBlack; }

    template <class... Channels>
    bool IsExcluded(const CColour* recolour, const CColour* colour, Channels...) const;

    void ProcessPixels(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const;

    SepColour  plate;
    ColourList excludedColours;
    AllInks    allInks{*this};
};

// Has the ink of the colour's tint. Colour attributes lighten only what is recoloured in that colour, and a
// tint or a shade below 0 adds no ink: it darkens the proof alone.
class CDrawModeSepSpot : public CDrawModeSep {
    TOVIX_CLASS(CDrawModeSepSpot)
public:
    explicit CDrawModeSepSpot(const CColour&, double angle = 0, double resolution = 0);
    CDrawModeSepSpot(const CDrawModeSepSpot&);

    std::unique_ptr<CDrawMode> Clone() const override;

    const CColour* GetColour() const { return spot.get(); }
    bool           IsSpot() const override { return true; }
    bool           IsPlateOf(const CColour& recolour) const override;

    // Such a plate takes the pictures too. A job that also prints process inks, which have them already, lets
    // a class of its own answer false.
    virtual bool IsBlackSpot() const;

    void  Process(BYTE* red, BYTE* green, BYTE* blue, const CGDIColourTransform*, const CColour* recolour,
                  const CColour* colour, int shade) const override;
    void  Process(BYTE* cyan, BYTE* magenta, BYTE* yellow, BYTE* black, const CGDIColourTransform*,
                  const CColour* recolour, const CColour* colour, int shade) const override;
    DWORD Process(const CColour&, const CGDIColourTransform*) const override;
    void  Process(CBitmap*, const CGDIColourTransform*, const CColour* recolour) const override;
    void  ProcessBlended(CBitmap*, const CGDIColourTransform*) const override;

    std::string PsPageHeader() const override;
    std::string PsPageFooter() const override;

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    CDrawModeSepSpot();

    template <class... Channels>
    void FindShade(const CColour& recolour, int& amount, Channels...) const;

    std::unique_ptr<CColour> spot;
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::CDrawModeSepCMYK::SepColour> {
    static constexpr const char* c_names[] = {"SepCyan", "SepMagenta", "SepYellow", "SepBlack", ""};
};
