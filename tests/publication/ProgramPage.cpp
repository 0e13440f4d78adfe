/*
 * Turns the arguments of drawing calls into C++ source. A Write overload answers an expression;
 * where a plain expression will not do, it first sends declarations and setters through Line and
 * answers the variable's name, its address or its .get(). Nested values are written before the
 * line that uses them, so the text reads in an order that compiles. The overloads share the output
 * stream, the indent and one counter of names.
 */
#include "tests/publication/ProgramPage.h"

#include "tests/publication/Materials.h"

#include <TovixGDI/Colours.h>

#include <numeric>

namespace test {
namespace {

// The separator depends on what has been gathered so far, so an empty list gives an empty string
// and a call without arguments ends in "()".
std::string Join(const std::vector<std::string>& parts) {
    std::string all;
    for (const std::string& part : parts)
        all += (all.empty() ? "" : ", ") + part;
    return all;
}

} // namespace

// At the starting depth of 2 a line is indented by eight spaces.
void ProgramPage::Line(const std::string& line) { text << std::string(4 * depth, ' ') << line << '\n'; }

// The arguments are finished expressions. The variables they mention were declared while the list
// was being built, so this line comes after them.
void ProgramPage::Call(const char* name, const std::vector<std::string>& arguments) {
    Line("page." + std::string(name) + "(" + Join(arguments) + ");");
}

// One counter serves all stems, so no two variables share a name: after four names, stem "fill"
// gives "fill5". Type "auto" is declared const; other types stay changeable, since setters may
// follow. Without a value the variable is default-constructed, and without a type the name is only
// reserved.
std::string ProgramPage::Name(const std::string& type, const std::string& stem, const std::string& value) {
    const std::string name = stem + std::to_string(++names);
    if (!type.empty())
        Line((type == "auto" ? "const auto " : type + " ") + name + (value.empty() ? "" : " = " + value) +
             ";");
    return name;
}

// Nine significant digits are enough to bring back a float exactly. A whole number loses its
// point: 2.0 is written as 2.
std::string ProgramPage::Write(double value) { return FormatA("%.9g", value); }
std::string ProgramPage::Write(const char16_t* words) { return "u\"" + ToUtf8(words) + "\""; }

std::string ProgramPage::Write(const CPoint& point) { return FormatA("CPoint(%d, %d)", point.x, point.y); }

std::string ProgramPage::Write(const CRect& box) {
    return FormatA("CRect(%d, %d, %d, %d)", box.left, box.top, box.right, box.bottom);
}

std::string ProgramPage::Write(const T2DLtGeneral& by) {
    return FormatA("T2DLtGeneral(%.9g, %.9g, %.9g, %.9g, %.9g, %.9g)", by.m11, by.m12, by.m13, by.m21, by.m22,
                   by.m23);
}

// Braces alone, as in {3, 2}, so the place where it is used must supply the type.
std::string ProgramPage::Write(const std::vector<int>& counts) {
    std::vector<std::string> all;
    for (const int count : counts)
        all.push_back(std::to_string(count));
    return "{" + Join(all) + "}";
}

std::string ProgramPage::Write(const T2DArrayPoint& points) {
    std::vector<std::string> all;
    for (const CPoint& point : points)
        all.push_back(FormatA("{%d, %d}", point.x, point.y));
    return "Points({" + Join(all) + "})";
}

std::string ProgramPage::Write(const T2DPolyPolygon& shape) {
    return "T2DPolyPolygon(" + Write(shape.points) + ", " + Write(shape.counts) + ")";
}

// The loop header does not advance i; each branch does, by one for a start or a line and by three
// for a cubic. Five points holding a start, a line and a cubic take i through 0, 1, 2 and 5.
std::string ProgramPage::Write(const T2DCurve& curve) {
    const std::string name = Name("T2DCurve", "curve");
    for (size_t i = 0; i < curve.points.size();)
        if (i == 0)
            Line(name + ".StartCurve(" + Write(curve.points[i++]) + ");");
        else if (T2DNodeKind::StartsCubic(curve.kinds, i, curve.points.size())) {
            Line(name + ".AddCubic(" + Write(curve.points[i]) + ", " + Write(curve.points[i + 1]) + ", " +
                 Write(curve.points[i + 2]) + ");");
            i += 3;
        } else
            Line(name + ".AddLine(" + Write(curve.points[i++]) + ");");
    if (curve.IsClosed())
        Line(name + ".SetIsClosed(true);");
    return name;
}

// Write(curve) runs before its Add line is sent, so the lines of each curve stand just above the
// line that adds it.
std::string ProgramPage::Write(const T2DPolyCurve& curves) {
    const std::string name = Name("T2DPolyCurve", "curves");
    for (const T2DCurve& curve : curves.curves)
        Line(name + ".Add(" + Write(curve) + ");");
    return name;
}

std::string ProgramPage::Write(const T2DPolyPolyCurve& shapes) {
    const std::string name = Name("T2DPolyPolyCurve", "outline");
    for (const auto& curves : shapes.curves)
        Line(name + ".Add(MakePtr<T2DPolyCurve>(" + Write(*curves) + "));");
    return name;
}

// ---- Paint

std::string ProgramPage::Write(const CColour* colour) {
    if (!colour)
        return "nullptr";
    // Tint is written as a setter of its own below, so the ink and RGB values have to be the
    // untinted ones, or the tint would count twice.
    const DWORD       inks = colour->GetUntintedKYMC();
    // The order decides: a linked colour may answer the later questions too, but has to come out
    // as a palette colour.
    const std::string kind = colour->IsLinked()       ? "PaletteColour(&GetSpotColour())"
                             : colour->IsSpotColour() ? "CCMYKColour(sheet::MakeSpotColour())"
                             : colour->IsCMYKPreferred()
                                 ? FormatA("CCMYKColour(0x%08x)", inks)
                                 : FormatA("CRGBColour(0x%06x)", colour->GetUntintedRGB());
    // The kind is split at its first bracket: "CCMYKColour(0x000000ff)" becomes
    // std::make_unique<CCMYKColour>(0x000000ff).
    const std::string name =
        Name("auto", "colour",
             "std::make_unique<" + kind.substr(0, kind.find('(')) + ">" + kind.substr(kind.find('(')));
    if (colour->GetTint() != 0)
        Line(name + "->SetTint(" + Write(int(colour->GetTint())) + ");");
    if (colour->GetAlpha() != CColour::opaque)
        Line(name + "->SetAlpha(" + Write(int(colour->GetAlpha())) + ");");
    return name + ".get()";
}

// A transparency that does nothing is written as a null pointer, whereas an empty fill of another
// kind is still made by its class.
std::string ProgramPage::Write(const CFill* fill) {
    if (!fill || (fill->IsNone() && fill->IsTransparency()))
        return "nullptr";
    // A recipe, if one is found, is an expression that makes the whole fill. Without one the fill
    // is built from its class name and the setters below.
    const std::string kind = fill->GetRuntimeClass()->m_lpszClassName, recipe = FindRecipe(fill);
    if (const auto* const flat = dynamic_cast<const CTransparencyFlat*>(fill))
        return Name("auto", "fading",
                    "MakePtr<CTransparencyFlat>(BYTE(" + Write(int(flat->GetLevel())) + "))") +
               ".get()";
    if (const auto* const blend = dynamic_cast<const CFillTween*>(fill)) {
        // Two declarations fix the order in which the ends are written. As operands of one + their
        // order would be open, and with it the numbering of names.
        const std::string first = Write(blend->GetFirst()), last = Write(blend->GetSecond());
        return Name("auto", "blend",
                    "MakePtr<CFillTween>(MakePtr<TCInterpolater>(0, 0.5, 1).get(), " + first + ", " + last +
                        ")") +
               ".get()";
    }
    std::string made = recipe.empty() ? "MakePtr<" + kind + ">()" : recipe;
    if (const auto* const solid = dynamic_cast<const CFillSolid*>(fill))
        made = "MakePtr<CFillSolid>(*" + Write(solid->GetColour()) + ")";
    const std::string name = Name("auto", "fill", made);
    if (const auto* const picture = dynamic_cast<const CFillBitmap*>(fill))
        Line(name + "->SetBitmapForFill(" + FindRecipe(picture->GetBitmapForFill().get()) + ");");
    else if (const auto* const gradient = dynamic_cast<const CFillGradient*>(fill);
             gradient && !fill->IsTransparency() && recipe.empty()) {
        // Clear comes first, so that the gradient has just the stops written here.
        Line(name + "->Clear();");
        for (const CColourIntPair& stop : gradient->GetColourIntPairs())
            Line(name + "->Add(*" + Write(stop.GetColour()) + ", " + Write(stop.GetValue()) + ");");
    }
    // Controls are written only for a fill without a recipe, like the stops above.
    T2DArrayPoint controls;
    fill->GetControls(&controls);
    if (!controls.empty() && recipe.empty())
        Line(name + "->SetControls(" + Write(controls) + ");");
    if (const auto* const linear = dynamic_cast<const CFillLinear*>(fill); linear && linear->GetRepeat())
        Line(name + "->SetRepeat(true);");
    // From here on a setter is written only where the value differs from the one compared with,
    // which keeps the program short. These constants must therefore match what a newly made fill
    // has.
    if (fill->GetShade() != 0)
        Line(name + "->SetShade(" + Write(fill->GetShade()) + ");");
    if (fill->GetReColour())
        Line(name + "->SetReColour(" + Write(fill->GetReColour()) + ");");
    if (fill->GetAlpha() != 255)
        Line(name + "->SetAlpha(" + Write(int(fill->GetAlpha())) + ");");
    if (fill->GetBlendMode() != Fill::Normal)
        Line(name + "->SetBlendMode(Fill::BlendMode(" + Write(int(fill->GetBlendMode())) + "));");
    return name + ".get()";
}

std::string ProgramPage::Write(const CLineStyle* style) {
    if (!style || style->IsNone())
        return "nullptr";
    // The second string is the common start of the setters: "line4->Set" and "LineCap(" make one
    // call.
    const std::string name = Name("auto", "line", FindRecipe(style)), set = name + "->Set";
    if (style->GetMultiStyle() != CLineStyle::Multi_None)
        Line(set + "MultiStyle(CLineStyle::MultiStyle(" + Write(int(style->GetMultiStyle())) + "));");
    if (style->GetFinishLineEnd() != LineEnd::None)
        Line(set + "FinishLineEnd(LineEnd::Type(" + Write(int(style->GetFinishLineEnd())) + "));");
    if (style->IsInternalEnds())
        Line(set + "IsInternalEnds(true);");
    if (style->GetJoinStyle() != CLineStyle::Join_Direct)
        Line(set + "JoinStyle(CLineStyle::JoinStyle(" + Write(int(style->GetJoinStyle())) + "));");
    if (style->GetLineCap() != CLineStyle::Flat)
        Line(set + "LineCap(CLineStyle::LineCap(" + Write(int(style->GetLineCap())) + "));");
    // One test lets either alignment in; if both held, inner would be written.
    if (style->IsAlignInner() || style->IsAlignOuter())
        Line(set + (style->IsAlignInner() ? "AlignInner();" : "AlignOuter();"));
    if (style->IsDrawnBeforeFill())
        Line(set + "DrawnBeforeFill(true);");
    return name + ".get()";
}

// Fill and transparency may each be "nullptr"; the brush itself is dereferenced and must exist.
std::string ProgramPage::Write(const CGDIBrush* brush) {
    const std::string fill = Write(brush->GetFill()), transparency = Write(brush->GetTransparency());
    return Name("auto", "brush", "MakePtr<CGDIBrush>(" + fill + ", " + transparency + ")") + ".get()";
}

std::string ProgramPage::Write(const CGDIPen* pen) {
    // An empty pen still needs an expression, because pushing one over a visible pen is written
    // down.
    if (pen->IsNone())
        return "CGDIPen::GetNull()";
    const std::string fill = Write(pen->GetFill()), transparency = Write(pen->GetTransparency()),
                      line = Write(pen->GetLineStyle());
    return Name("auto", "pen", "MakePtr<CGDIPen>(" + fill + ", " + transparency + ", " + line + ")") +
           ".get()";
}

std::string ProgramPage::Write(const CGDIFont* font) {
    // The sign of the height is dropped, and the weight shrinks to a flag: 700 gives 1, 400 gives
    // 0.
    const std::string name =
        Name("auto", "font",
             FormatA("MakePtr<CGDIFont>(sheet::MakeFont(u\"%s\", %d, %d))", ToUtf8(CString(font->lfFaceName)),
                     std::abs(font->lfHeight), int(font->lfWeight > 400)));
    if (font->lfUnderline)
        Line(name + "->lfUnderline = true;");
    // The orientation is written as equal to the escapement, without being looked at itself.
    if (font->lfEscapement != 0)
        Line(name + "->lfEscapement = " + name + "->lfOrientation = " + Write(int(font->lfEscapement)) + ";");
    return name + ".get()";
}

std::string ProgramPage::Write(const CBitmap* picture) { return FindRecipe(picture) + ".get()"; }

// ---- Surroundings

std::string ProgramPage::Write(const CWarpMesh* mesh) {
    return Name("auto", "warp", FindRecipe(mesh)) + ".get()";
}

std::string ProgramPage::Write(const CClip* clip) {
    return "&" + Name("auto", "clip", "CClip(" + Write(clip->GetClipRegion()) + ")");
}

std::string ProgramPage::Write(const ClipParameters* how) {
    // The edge is written first, as its declaration must stand above the variable that names it.
    const std::string edge = Write(how->edge);
    return "&" + Name("auto", "how",
                      FormatA("ClipParameters(%s, %d, %s)", edge, how->feather,
                              how->fillMode == WINDING ? "WINDING" : "ALTERNATE"));
}

std::string ProgramPage::Write(const RenderContextLayer& layer) {
    return FormatA("RenderContextLayer{.opacity = %d, .knockout = %s, .isolatedBlending = %s}", layer.opacity,
                   Write(layer.knockout), Write(layer.isolatedBlending));
}

std::string ProgramPage::Write(const CFrameParams& frame) {
    const std::string name = Name("CFrameParams", "frame");
    Line(name + ".portal = " + Write(frame.portal) + ";");
    // Only the horizontal scale is kept, so the units have to be the same both ways.
    Line(name + ".logicalUnits = T2DLtScale(" + Write(frame.logicalUnits.GetX()) + ");");
    Line(name + ".cutoutCentre = " + Write(frame.cutoutCentre) + ";");
    return name;
}

std::string ProgramPage::Write(const CColourAttributes* change) {
    return "&" + Name("auto", "change",
                      FormatA("CColourAttributes(%d, %d)", change->GetBrightness(), change->GetContrast()));
}

std::string ProgramPage::Write(const CTransparencyAttributes* key) {
    // Declared by type instead of auto, since Name makes auto variables const and the next line
    // changes this one.
    const std::string name = Name("CTransparencyAttributes", "key");
    Line(name + FormatA(".SetTransparencyColour(0x%06x);", int(key->GetTransparencyColour())));
    return "&" + name;
}

} // namespace test
