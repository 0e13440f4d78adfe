/*
 * Decides which span function draws each combination of pixel format, backdrop mode, blend mode
 * and row, and with which rule. All tables for a kind of processor are made together at the first
 * request and kept in one vector. GetBlendSpanTable then finds a table by arithmetic on the enum
 * values, so the order in which they are made must match that sum.
 */
#include "src/rendertarget/blend/BlendSpanTable.h"

#include "platform/base/Processor.h"

#include <vector>

namespace TovixGDI {
namespace {

using spans::Row;
using spans::Weight;

// The roundings differ by a level at most, and pictures made with them are to stay as they are.
Weight WeightOf(bool cmyk, EBackdropMode::Type backdropMode, Fill::BlendMode mode, Row row) {
    const bool normal = mode == Fill::Normal;
    const bool erase  = mode == Fill::Erase;
    // Three factors meet here: alpha, mask and opacity. Normal and Erase divide their product
    // once; the other modes use a cover in which mask and opacity are already multiplied.
    if (row == Row::Masked)
        return normal || erase ? Weight::Triple : Weight::Rounded;
    if (cmyk && (erase || (normal && backdropMode == EBackdropMode::Plain)))
        return Weight::PlusOne;
    if (normal && row == Row::Solid && backdropMode == EBackdropMode::Knockout)
        return Weight::Truncated;
    return Weight::Rounded;
}

// Erase does not knock out, as it just lowers the alpha that is there.
spans::Rule RuleOf(bool cmyk, bool opaque, EBackdropMode::Type backdropMode, Fill::BlendMode mode, Row row) {
    const bool both = backdropMode == EBackdropMode::NonIsolatedKnockout;
    return {.row          = row,
            .weight       = WeightOf(cmyk, backdropMode, mode, row),
            .knocksOut    = mode != Fill::Erase && (both || backdropMode == EBackdropMode::Knockout),
            .overBackdrop = both || backdropMode == EBackdropMode::NonIsolated,
            .opaque       = opaque};
}

spans::Compositor CompositorOf(const spans::Compositors& compositors, EBackdropMode::Type backdropMode,
                               Fill::BlendMode mode, const spans::Rule& rule) {
    // A null compositor draws nothing. In Copy mode that holds for all but Normal rows of colours.
    if (backdropMode == EBackdropMode::Copy)
        return mode == Fill::Normal && rule.row == Row::Colours ? compositors.copy : nullptr;
    if (mode == Fill::Erase && rule.opaque)
        return nullptr;
    // Normal does not look at the backdrop, so non-isolated groups can take the short paths too.
    // Knocking out needs the general function.
    if (mode == Fill::Normal && !rule.knocksOut)
        return compositors.plainNormal[int(rule.row)];
    return compositors.modes[mode];
}

// For each pixel format: a table for each backdrop mode, then the opaque one
constexpr int opaqueTable    = EBackdropMode::Copy + 1;
constexpr int tablesOfFormat = opaqueTable + 1;

std::vector<BlendSpanTable> MakeTables(const spans::Compositors (&compositors)[2]) {
    std::vector<BlendSpanTable> tables;
    // RGBA comes first, since GetBlendSpanTable multiplies the pixel format by tablesOfFormat.
    for (const bool cmyk : {false, true})
        for (int table = 0; table < tablesOfFormat; ++table)
            tables.emplace_back(compositors[cmyk], cmyk, table == opaqueTable, EBackdropMode::Type(table));
    return tables;
}

const std::vector<BlendSpanTable>& Tables() {
#ifdef __x86_64__
    // Each static is made when its line is first reached, once even with several threads, so the
    // tables of the other kind are not built.
    if (UseAvx2()) {
        static const auto tables = MakeTables(spans::avx2Compositors);
        return tables;
    }
#endif
    static const auto tables = MakeTables(spans::portableCompositors);
    return tables;
}

} // namespace

BlendSpanTable::BlendSpanTable(const spans::Compositors& compositors, bool cmyk, bool opaque,
                               EBackdropMode::Type backdropMode) {
    // For the opaque table MakeTables passes a number beyond the last backdrop mode; it is
    // replaced before anything reads it.
    if (opaque)
        backdropMode = EBackdropMode::Plain;
    for (int mode = 0; mode < Fill::BlendFunctionCount; ++mode)
        for (int row = 0; row < spans::rowCount; ++row) {
            const spans::Rule rule = RuleOf(cmyk, opaque, backdropMode, Fill::BlendMode(mode), Row(row));
            modes[mode].cells[row] = {CompositorOf(compositors, backdropMode, Fill::BlendMode(mode), rule),
                                      rule};
        }
    // The short paths for inks are kept to Plain, the one mode in which Normal inks are weighed
    // with PlusOne.
    if (backdropMode == EBackdropMode::Plain || (backdropMode == EBackdropMode::NonIsolated && !cmyk)) {
        modes[Fill::Normal].shapeCompositor = compositors.plainNormalShape;
        modes[Fill::Normal].inkCompositor   = compositors.plainNormalInks;
    }
}

const BlendSpanTable* GetBlendSpanTable(BitmapRenderPixelFormat::Type pixelFormat,
                                        BitmapRenderBlendFormat::Type blendFormat,
                                        EBackdropMode::Type           backdropMode) {
    // Must come before the lookup, as another format would give an index outside the vector.
    if (pixelFormat != BitmapRenderPixelFormat::Rgba && pixelFormat != BitmapRenderPixelFormat::Cmyka)
        return nullptr;
    if (backdropMode < EBackdropMode::Plain || backdropMode > EBackdropMode::Copy)
        backdropMode = EBackdropMode::Plain;
    const int table = blendFormat == BitmapRenderBlendFormat::Alpha ? int(backdropMode) : opaqueTable;
    return &Tables()[pixelFormat * tablesOfFormat + table];
}

const BlendSpanTable& GetBlendSpanTableRGBA(EBackdropMode::Type backdropMode) {
    // Needs no check for null, which is the answer for other pixel formats alone.
    return *GetBlendSpanTable(BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Alpha, backdropMode);
}

const BlendSpanTable& GetBlendSpanTableCMYKA(EBackdropMode::Type backdropMode) {
    return *GetBlendSpanTable(BitmapRenderPixelFormat::Cmyka, BitmapRenderBlendFormat::Alpha, backdropMode);
}

} // namespace TovixGDI
