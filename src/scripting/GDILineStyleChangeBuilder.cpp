/*
 * Builds a change to a line style as a style object plus a mask of the attributes that count, and
 * writes such a change as script lines. Setters go through Change, which raises their bits and
 * hands out the style to write to. Clearing only lowers bits: the value stays in the style but no
 * longer counts. Copies of a handle share one body, so a setter on one shows in the others, and
 * only Clone parts them. GenerateScript needs no builder: it takes a style and a mask, and turns
 * each argument into text.
 */
#include "src/scripting/GDILineStyleChangeBuilder.h"

#include "src/lines/LineStyleCalligraphic.h"
#include "src/lines/LineStyleDashed.h"
#include "src/lines/LineStyleNone.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/PressureProfile.h"
#include "src/scripting/EnumSequences.h"
#include "src/strokes/LineStyleStroke.h"

#include <strings.h>

#include <algorithm>

namespace TovixGDI {
namespace {

using namespace TovixRegression;
using Builder = GDILineStyleChangeBuilder;

// Null: there is no such kind.
const CRuntimeClass* GetClassOf(LineStyle::Style kind) {
    // The place in the table is the value of the kind, so the order must follow LineStyle::Style.
    const CRuntimeClass* const classes[] = {nullptr,
                                            CLineStyleSolid::GetThisClass(),
                                            CLineStyleCalligraphic::GetThisClass(),
                                            CLineStyleDashed::GetThisClass(),
                                            CLineStyleStroke::GetThisClass(),
                                            CLineStyleNone::GetThisClass()};
    // A negative kind becomes huge in the cast and gives null, like one past the end.
    return size_t(kind) < std::size(classes) ? classes[kind] : nullptr;
}

// The kind must be one that GetClassOf knows, as its answer is used unchecked. Create passes the
// default solid, and SetLineStyle tests first.
Kernel::CPtr<CLineStyle> MakeStyle(LineStyle::Style kind) {
    return static_cast<CLineStyle*>(GetClassOf(kind)->CreateObject());
}

bool Read(const Resource& resource, const char* rootName, IPropHandler& object) {
    return resource.GetType() == Resource::propertyTree &&
           strcasecmp(resource.GetRootName().c_str(), rootName) == 0 && resource.ReadInto(object);
}

// ---- Arguments as scripts write them. Empty: it cannot be written.

std::string Spell(double number) { return std::isfinite(number) ? FormatA("%f", number) : ""; }
std::string Spell(bool flag) { return flag ? "true" : "false"; }
// The label already has its table in front, as in "LineStyle.Round". A value outside the sequence
// gives the empty text, which drops the line.
std::string Spell(EnumSequence names, int value) {
    return value >= 0 && value < names.GetCount() ? names.GetLabel(value) : "";
}

// Writes the keyword, not the sequence's label, so scripts need constants under the keywords too;
// OpenBindings adds three of them.
std::string Spell(LineEnd::Type end) {
    return end >= 0 && end < LineEnd::typeCount
               ? std::string("LineEnd.") + Kernel::EnumTraits<LineEnd::Type>::c_names[end]
               : "";
}

std::string SpellKind(const CLineStyle& style) {
    // IsKindOf also accepts derived classes, so the order matters: solid, the lowest kind, is
    // tried last.
    for (int kind = LineStyle::Style_None; kind > LineStyle::Style_Undefined; --kind)
        if (style.IsKindOf(GetClassOf(LineStyle::Style(kind))))
            return Spell(LineStyle::EnumSequenceStyle(), kind);
    return "";
}

std::string SpellDashes(const CWordArray& lengths) {
    // SetDashSpacings would refuse these lengths on playback, so the call is not written at all.
    if (lengths.size() < 2 || std::ranges::count(lengths, 0))
        return "";
    std::string list;
    for (const WORD length : lengths)
        list += (list.empty() ? "" : ",") + std::to_string(length);
    // The count comes first, as the script function expects: lengths 4 and 2 give "2, {4,2}".
    return std::to_string(lengths.size()) + ", {" + list + "}";
}

// The name is the host's, and may hold anything.
std::string Record(RecordTarget& target, const char* rootName, const IPropHandler& object) {
    // The tree gets the root name that Read asks for when the script is played back.
    const auto session = TCClassPropertySession::Create(rootName);
    if (!object.GetProperties(session->CreateProperty(rootName)))
        return "";
    const auto name =
        target.RecordResource(Resource::propertyTree, rootName, session->WriteProperties(rootName));
    if (!name)
        return "";
    std::string quoted;
    // Lua reads up to three decimal digits after a backslash. With fewer, a digit that follows
    // would join the escape: a line feed and then "5" must become \0105, not \105.
    for (const BYTE letter : *name)
        quoted += letter < ' ' || letter == '"' || letter == '\\' ? FormatA("\\%03d", int(letter))
                                                                  : std::string(1, char(letter));
    return "app:GetResource(\"" + quoted + "\")";
}

} // namespace

Builder Builder::Create(LineStyle::Style kind) try {
    Builder builder;
    builder.body        = Kernel::MakePtr<GDILineStyleChangeBuilderImpl>();
    // Starts as solid with an empty mask. SetLineStyle then swaps the kind, or returns early for
    // an unknown one, which leaves solid without its bit.
    builder.body->style = MakeStyle(builder.body->kind);
    builder.SetLineStyle(kind);
    return builder;
} catch (const std::bad_alloc&) {
    return {};
}

Builder Builder::Clone() const {
    Builder copy;
    if (body) {
        // This copies the kind, the mask and the pointer. Until the next line both bodies hold the
        // same style, and without that line changes to the copy would reach the original.
        copy.body        = Kernel::MakePtr<GDILineStyleChangeBuilderImpl>(*body);
        copy.body->style = body->style->Clone();
    }
    return copy;
}

// The pointer is borrowed from the body, and SetLineStyle with another kind replaces the style
// behind it.
const CLineStyle* Builder::GetLineStyle(DWORD& mask) const {
    mask = body ? body->mask : 0;
    return body ? body->style.get() : nullptr;
}

CLineStyle& Builder::Change(DWORD bits) {
    // Lets the plain setters run on an empty handle without a test of their own. One for each
    // thread, so that threads do not write to the same object.
    thread_local CLineStyleSolid ignored;
    if (!body)
        return ignored;
    body->mask |= bits;
    return *body->style;
}

void Builder::Clear(DWORD bits) {
    if (body)
        body->mask &= ~bits;
}

void Builder::SetLineStyle(LineStyle::Style kind) {
    // Undefined means that the kind is not part of the change. The style object stays, and the
    // next test returns because Undefined has no class.
    if (kind == LineStyle::Style_Undefined)
        ClearLineStyle();
    if (!body || !GetClassOf(kind))
        return;
    if (kind != body->kind) {
        const Kernel::CPtr<CLineStyle> style = MakeStyle(kind);
        // Only attributes in the mask move over; the others take the new style's defaults. The
        // kind is left out because the new object already has its own. The old style is read here,
        // so it may be replaced only afterwards.
        style->SetMasked(*body->style, body->mask & ~CLineStyle::Mask_Kind);
        body->style = style;
        body->kind  = kind;
    }
    // Also for the same kind: asking a new builder for solid changes no object, but must count as
    // a change.
    Change(CLineStyle::Mask_Kind);
}

void Builder::SetInnerOuterWidth(double inner, double outer) {
    // One bit stands for both widths, so they are set, cleared and written together.
    CLineStyle& style = Change(CLineStyle::Mask_WidthScalars);
    style.SetInnerWidthScalar(inner);
    style.SetOuterWidthScalar(outer);
}

bool Builder::SetDashSpacings(int count, const int* values) {
    // All tests come before Change, so a refused call leaves the mask alone. The upper limit is
    // what a WORD can hold.
    if (!Is(LineStyle::Style_Dashed) || !values || count < 2 ||
        std::any_of(values, values + count, [](int length) { return length < 1 || length > 0xFFFF; }))
        return false;
    static_cast<CLineStyleDashed&>(Change(CLineStyle::Mask_Pattern))
        .SetSegmentSpacing(CWordArray(values, values + count));
    return true;
}

void Builder::SetNibAngle(const TCAngle& angle) {
    // Dash lengths and nib angle share Mask_Pattern, and the kind tells which is meant. The test
    // also makes the cast valid, as an empty handle has no kind.
    if (Is(LineStyle::Style_Calligraphic))
        static_cast<CLineStyleCalligraphic&>(Change(CLineStyle::Mask_Pattern)).SetNibAngle(angle);
}

void Builder::SetPressureProfile(const Resource& resource) {
    if (CPressureProfile profile; Is(LineStyle::Style_Solid) && Read(resource, profileRoot, profile))
        Change(CLineStyle::Mask_KindData).SetPressureProfile(&profile);
}

void Builder::SetStroke(int seed, double flow, bool outer, bool inner, const Resource& profileTree,
                        const Resource& brushTree) {
    CPressureProfile profile;
    const auto       brush = Kernel::MakePtr<CStroke_Brush>();
    // Both resources are read before Change, so if either fails, neither the style nor the mask is
    // touched.
    if (!Is(LineStyle::Style_Stroke) || !Read(profileTree, profileRoot, profile) ||
        !Read(brushTree, brushRoot, *brush))
        return;
    auto& style = static_cast<CLineStyleStroke&>(Change(CLineStyle::Mask_KindData));
    style.SetSeed(seed);
    style.SetFlow(flow);
    style.SetAddOuter(outer);
    style.SetAddInner(inner);
    style.SetPressureProfile(&profile);
    style.GetStroke().SetBrush(brush.get());
}

bool Builder::GenerateScript(RecordTarget& target, const char* name, const CLineStyle& style, DWORD mask,
                             int indent, std::string& out) {
    // Writes a line only if its bit is set and no argument is empty. With indent 1, name "b" and
    // width 2.5 it appends a tab and "b:SetWidth( 2.500000 );".
    const auto write = [&](DWORD bit, const char* setter, const std::vector<std::string>& arguments) {
        if (!(mask & bit) || std::ranges::count(arguments, ""))
            return;
        out += std::string(std::max(indent, 0), '\t') + (name ? name : "") + ":Set" + setter + "( ";
        // The last argument is known by its address, as an earlier one may have the same text.
        for (const std::string& argument : arguments)
            out += argument + (&argument == &arguments.back() ? " );\r\n" : ", ");
    };
    using Style = CLineStyle;
    // The kind goes first, because the setters for dashes, angle, profile and stroke do nothing on
    // a builder of another kind.
    write(Style::Mask_Kind, "LineStyle", {SpellKind(style)});
    write(Style::Mask_Width, "Width", {Spell(style.GetWidth())});
    write(Style::Mask_Join, "JoinStyle", {Spell(LineStyle::EnumSequenceJoinStyle(), style.GetJoinStyle())});
    write(Style::Mask_MiterLimit, "Miter", {Spell(style.GetMiter())});
    write(Style::Mask_DrawnBeforeFill, "DrawnBeforeFill", {Spell(style.IsDrawnBeforeFill() != 0)});
    write(Style::Mask_Scalable, "Scalable", {Spell(style.IsScalable())});
    write(Style::Mask_MultiStyle, "MultiStyle",
          {Spell(LineStyle::EnumSequenceMultiStyle(), style.GetMultiStyle())});
    write(Style::Mask_InternalEnds, "IsInternalEnds", {Spell(style.IsInternalEnds())});
    write(Style::Mask_LineCap, "LineCap", {Spell(LineStyle::EnumSequenceLineCap(), style.GetLineCap())});
    write(Style::Mask_EndScale, "EndScale", {Spell(style.GetEndScale())});
    write(Style::Mask_StartLineEnd, "StartLineEnd", {Spell(style.GetStartLineEnd())});
    write(Style::Mask_FinishLineEnd, "FinishLineEnd", {Spell(style.GetFinishLineEnd())});
    write(Style::Mask_Offset, "Offset", {Spell(style.GetOffset())});
    write(Style::Mask_WidthScalars, "InnerOuterWidth",
          {Spell(style.GetInnerWidthScalar()), Spell(style.GetOuterWidthScalar())});

    if (const auto* nib = dynamic_cast<const CLineStyleCalligraphic*>(&style))
        write(Style::Mask_Pattern, "PenAngle", {FormatA("_TCAngleDeg100(%d)", nib->GetNibAngle().Get())});
    if (const auto* dashed = dynamic_cast<const CLineStyleDashed*>(&style))
        write(Style::Mask_Pattern, "DashSpacings", {SpellDashes(dashed->GetSegmentSpacing())});

    const CPressureProfile* const profile = style.GetPressureProfile();
    // Record hands resources to the host while the arguments are built, before write can look at a
    // bit. So the bit is tested here, and write then gets the whole mask, which cannot be zero.
    if (!(mask & Style::Mask_KindData) || !profile)
        return true;
    if (style.IsSolid())
        write(mask, "PressureProfile", {Record(target, profileRoot, *profile)});
    if (const auto* stroke = dynamic_cast<const CLineStyleStroke*>(&style);
        stroke && stroke->GetStroke().GetBrush())
        write(mask, "Stroke",
              {std::to_string(stroke->GetSeed()), Spell(stroke->GetFlow()), Spell(stroke->ShouldAddOuter()),
               Spell(stroke->ShouldAddInner()), Record(target, profileRoot, *profile),
               Record(target, brushRoot, *stroke->GetStroke().GetBrush())});
    return true;
}

} // namespace TovixGDI
