#include "src/scripting/EnumSequences.h"

#include "src/lines/LineStyle.h"
#include "src/pixelops/BlendMode.h"

namespace TovixGDI {
namespace {

using TovixRegression::EnumSequence;

class LabelRecManager : public TovixRegression::EnumSequenceGenerator {
public:
    LabelRecManager(const std::string& prefix, const std::vector<const char*>& names) {
        for (const char* name : names)
            records.push_back({int(records.size()), prefix + name});
    }

    int         GetCount() const override { return int(records.size()); }
    int         GetValue(int index) const override { return records.at(index).value; }
    const char* GetLabel(int index) const override { return records.at(index).label.c_str(); }

private:
    struct Record {
        int         value;
        std::string label;
    };

    std::vector<Record> records;
};

// Those of property trees, without the empty one that ends them
template <class Enum>
std::vector<const char*> GetKeywords() {
    const auto& names = Kernel::EnumTraits<Enum>::c_names;
    return {std::begin(names), std::end(names) - 1};
}

std::vector<const char*> GetLineEndNames() {
    auto names                     = GetKeywords<LineEnd::Type>();
    names[LineEnd::FinFilledArrow] = "FinFilledArrow";
    names[LineEnd::FinArrow]       = "FinArrow";
    names[LineEnd::LongFinArrow]   = "LongFinArrow";
    return names;
}

} // namespace

EnumSequence Fill::EnumSequenceBlendMode() {
    static constexpr const char* names[] = {"Normal",     "Darken",     "Multiply", "ColorBurn",  "Lighten",
                                            "Screen",     "ColorDodge", "Overlay",  "SoftLight",  "HardLight",
                                            "Difference", "Exclusion",  "Hue",      "Saturation", "Color",
                                            "Luminosity", "Erase"};
    static_assert(std::size(names) == BlendModeCount);
    static const LabelRecManager labels("Fill.Blend", {std::begin(names), std::end(names)});
    return EnumSequence(labels);
}

EnumSequence LineStyle::EnumSequenceStyle() {
    static const LabelRecManager labels("LineStyle.Style_",
                                        {"Undefined", "Solid", "Calligraphic", "Dashed", "Stroke", "None"});
    return EnumSequence(labels);
}

EnumSequence LineStyle::EnumSequenceJoinStyle() {
    static const LabelRecManager labels("LineStyle.Join_", GetKeywords<CLineStyle::JoinStyle>());
    return EnumSequence(labels);
}

EnumSequence LineStyle::EnumSequenceMultiStyle() {
    static const LabelRecManager labels("LineStyle.Multi_", GetKeywords<CLineStyle::MultiStyle>());
    return EnumSequence(labels);
}

EnumSequence LineStyle::EnumSequenceLineCap() {
    static const LabelRecManager labels("LineStyle.", GetKeywords<CLineStyle::LineCap>());
    return EnumSequence(labels);
}

EnumSequence LineEnd::EnumSequenceType() {
    static const LabelRecManager labels("LineEnd.", GetLineEndNames());
    return EnumSequence(labels);
}

} // namespace TovixGDI
