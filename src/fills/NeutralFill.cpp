/*
 * Swaps the greys of a fill for InkGrey colours where the blend mode asks for it. The work is done
 * by a visitor on a clone, so the caller's fill stays as it was.
 */
#include "src/fills/NeutralFill.h"

#include "src/colour/ColourVisitor.h"

namespace TovixGDI {

Kernel::CPtr<CFill> MakeNeutralInInks(const CFill& fill, Fill::BlendMode mode, BurntPaper paper) {
    struct GreyReplacer : CColourReplaceVisitor {
        void Replace(std::unique_ptr<CColour>& colour) override {
            // Past this test the three channels are equal, so red alone gives the level.
            if (!colour || colour->IsCMYKPreferred() || colour->IsSpotColour() || !colour->IsGray())
                return;
            const BYTE level = RedOf(colour->GetRGB());
            GreyRule   rule  = GetGreyRule(mode, level, paper);
            if (rule == GreyRule::BlackInk && mode == Fill::ColorBurn && !staysBlack)
                rule = GreyRule::Burning;
            if (rule != GreyRule::BlackInk)
                colour = std::make_unique<InkGrey>(level, rule, colour->GetAlpha());
        }

        Fill::BlendMode mode;
        BurntPaper      paper;
        bool            staysBlack;
    };

    constexpr BYTE middle   = 128;
    // A middle grey is the probe for the whole mode: if it stays in black ink, the fill is not
    // even cloned.
    const bool     takesAll = GetGreyRule(mode, middle, paper) != GreyRule::BlackInk;
    if (!takesAll || fill.IsNone() || fill.GetType() == Fill::Other || fill.GetFillType() == Fill::Bitmap)
        return nullptr; // pictures and meshes see to it themselves
    const auto   neutral = fill.CloneWithAdjustments();
    GreyReplacer replacer;
    replacer.mode       = mode;
    replacer.paper      = paper;
    // Spares solid fills the change to Burning, unless the paper depends on the reader.
    replacer.staysBlack = fill.IsSolid() && paper != BurntPaper::DependsOnReader;
    neutral->Accept(&replacer);
    return neutral;
}

} // namespace TovixGDI
