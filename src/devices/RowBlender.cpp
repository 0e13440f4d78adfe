/*
 * Reduces a blend rule to a few row functions, chosen once in the constructor, which Blend then
 * applies to each run. Up to three work in turn: the weigher puts the fill's alpha into the
 * covers, the kernel mixes fill and background by the blend mode, and the loop lays the result on
 * the destination. Without the first two the loop takes the whole run at once; otherwise
 * BlendInSteps goes through it in pieces. Erasing on an alpha plane bypasses them all and changes
 * nothing but alpha.
 */
#include "src/devices/RowBlender.h"

#include "platform/base/Processor.h"
#include "src/devices/RowLoopTable.h"
#include "src/pixelops/Lanes.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using lanes::Div255;
using lanes::Div255Sq;
using lanes::Floor255;

constexpr DWORD fourthByte = 0xFF000000;

const blendrows::LoopTable& Loops() {
#ifdef __x86_64__
    if (UseAvx2())
        return blendrows::avx2Loops;
#endif
    return blendrows::portableLoops;
}

// Erasing without an alpha plane paints the background, much as a colour is painted.
blendrows::Formula FormulaOf(const BlendRule& rule) {
    const bool erases = rule.mode == Fill::Erase;
    // Fill alpha, or a fill that varies, leads to the Step formulas; a plain colour and an erase
    // lead to the Sum ones. A solid colour with constant transparency thus gets SumOpacity, and
    // with fill alpha as well StepOpacity.
    if (rule.fillAlpha || (!rule.solid && !erases))
        return rule.transparency == TransparencyKind::None ? blendrows::Step : blendrows::StepOpacity;
    if (rule.transparency == TransparencyKind::None)
        return blendrows::Sum;
    if (rule.transparency == TransparencyKind::Constant)
        return blendrows::SumOpacity;
    return erases ? blendrows::SumMapOrStep : blendrows::SumMap;
}

// All factors and the result run from 0 to 255: cover 255 with opacity 128 and fill alpha 128
// gives 64. The branches divide at different points and so round differently; merging them could
// change pixels.
int EraseStrength(const BlendRule& rule, int cover, int opacity, int fillAlpha) {
    const bool mapped = rule.transparency == TransparencyKind::Map;
    if (!rule.fillAlpha)
        return mapped ? Floor255(opacity * cover) : Div255(opacity * cover);
    return mapped ? Div255Sq(fillAlpha * opacity * cover) : Floor255(fillAlpha * Floor255(opacity * cover));
}

void EraseAlpha(const BlendRule& rule, const BlendRun& run) {
    for (ptrdiff_t x = 0; x < run.length; ++x) {
        const int cover     = run.covers ? run.covers[x] : run.cover;
        const int opacity   = run.opacities ? run.opacities[x] : rule.opacity;
        // Without a plane of its own, the fill's alpha is the fourth byte of its pixels.
        const int fillAlpha = !rule.fillAlpha ? 255 : run.fillAlpha ? run.fillAlpha[x] : run.fill[4 * x + 3];
        const int strength  = EraseStrength(rule, cover, opacity, fillAlpha);
        // Strength 51 takes a fifth away: alpha 200 becomes 204 * 200 / 255 = 160.
        run.destinationAlpha[x] = BYTE(Div255((255 - strength) * run.destinationAlpha[x]));
    }
}

template <class Byte>
Byte* Advanced(Byte* pointer, ptrdiff_t bytes) {
    // An absent plane must stay null, since null is how the callers tell that it is absent.
    return pointer ? pointer + bytes : nullptr;
}

} // namespace

BlendRun BlendRun::Part(int first, int count) const {
    // Colours have four bytes a pixel and the other planes one: a part from pixel 512 starts 2048
    // bytes into the fill but 512 into the covers.
    const ptrdiff_t wide = 4 * ptrdiff_t(first);
    return {.length           = count,
            .destination      = Advanced(destination, wide),
            .destinationAlpha = Advanced(destinationAlpha, first),
            .background       = Advanced(background, wide),
            .alphaBackground  = Advanced(alphaBackground, first),
            .fill             = Advanced(fill, wide),
            .fillAlpha        = Advanced(fillAlpha, first),
            .opacities        = Advanced(opacities, first),
            .covers           = Advanced(covers, first),
            .cover            = cover,
            .nextRow          = nextRow};
}

RowBlender::RowBlender(const BlendRule& given) : rule(given) {
    rule.mode = Fill::ValidBlendFunction(rule.mode);
    // Only constant transparency uses this value. A leftover 0 under another kind would otherwise
    // end the constructor below and paint nothing.
    if (rule.transparency != TransparencyKind::Constant)
        rule.opacity = 255;

    const bool cmyk   = rule.model == TovixPixels::Model::Cmyk;
    const bool erases = rule.mode == Fill::Erase;
    // No loop is chosen, which Blend takes as nothing to do.
    if (rule.opacity == 0)
        return;

    // In inks the fourth byte is a colour itself, so it is marked as opaque only in light, and
    // only for paint without alpha of its own.
    const DWORD mark = rule.marksOpaque && !cmyk && !erases && !rule.fillAlpha ? fourthByte : 0;
    constants        = {.colour       = rule.colour,
                        .channels     = cmyk ? ~DWORD(0) : ~fourthByte,
                        .setWhenFull  = mark,
                        .setWhenMixed = mark,
                        .opacity      = rule.opacity,
                        .redFirst     = rule.model == TovixPixels::Model::Rgb,
                        .onPaper      = rule.onPaper};

    const blendrows::LoopTable& loops = Loops();
    weigher                           = rule.fillAlpha ? loops.weighByFillAlpha : nullptr;
    kernel                            = loops.kernels[cmyk][rule.mode];
    loop = rule.destinationAlpha ? loops.overAlpha[cmyk] : loops.withoutAlpha[FormulaOf(rule)];
    if (rule.solid && rule.mode == Fill::Normal && !rule.destinationAlpha &&
        rule.transparency != TransparencyKind::Map)
        spanLoop = rule.transparency == TransparencyKind::None ? loops.solid : loops.solidWithOpacity;
}

void RowBlender::Blend(const BlendRun& run) const {
    if (!loop)
        return;
    // An erase with neither an alpha plane nor a background matches no branch and leaves the run
    // as it is.
    if (rule.mode != Fill::Erase && !weigher && !kernel)
        loop(constants, run);
    else if (rule.mode == Fill::Erase && rule.destinationAlpha)
        EraseAlpha(rule, run);
    else if (rule.mode != Fill::Erase || run.background)
        BlendInSteps(run);
}

// Covers and paint are worked out first, in pieces that stay in the nearest cache.
void RowBlender::BlendInSteps(const BlendRun& run) const {
    constexpr int    pieceLength = 512;
    alignas(32) BYTE covers[pieceLength];
    alignas(32) BYTE blended[4 * pieceLength];

    // A run of 1200 pixels goes in pieces of 512, 512 and 176.
    for (int first = 0; first < run.length; first += pieceLength) {
        BlendRun piece = run.Part(first, std::min(pieceLength, run.length - first));
        // Weighing has to come before the kernel: the alpha may sit in the fill's fourth bytes,
        // and the kernel's output takes the fill's place.
        if (weigher) {
            weigher(piece, covers);
            piece.covers = covers;
        }
        if (kernel) {
            kernel(constants, piece, blended);
            piece.fill = blended;
        } else if (rule.mode == Fill::Erase) {
            piece.fill = piece.background;
        }
        loop(constants, piece);
    }
}

} // namespace TovixGDI
