/*
 * Turns named choices into the colours, fills, transparencies, lines, brushes and pens that a
 * random page is drawn with. MakeBrush and MakePen stand on top; both go through MakeFill and
 * MakeTransparency, which meet in MakeShapedFill, and that hands the gradients to MakeGradient and
 * the pictures to ChoosePicture. The text in "of" grows on the way down, so a choice deep inside
 * has a name of its own, such as "pen fading handles". Numbers are also drawn straight from
 * random(), so a draw that is added, dropped or moved changes what later ones give for the same
 * seed.
 */
#include "tests/publication/RandomPaint.h"

#include "tests/colour/Samples.h"

namespace test {

// An empty kind, like "tint" and "alpha", ends at the RGB colour at the bottom.
std::shared_ptr<CColour> RandomPaint::MakeColour(const std::string& of) {
    const std::string kind =
        Choose(of + " colour", 35, {"ink", "spot", "tint", "alpha", "swatch", "swatch tint"});
    // Drawn before the kind is looked at, so each kind uses up three numbers, even "spot", which
    // needs none. As c stays below 200 and becomes the green part, the RGB colour is never pure
    // white.
    const BYTE a = random(), b = random(), c = random() % 200;
    if (kind == "ink")
        return std::make_shared<CCMYKColour>(MakeKymc(a, c, b, c / 4));
    if (kind == "spot")
        return GetSpotColour().Clone();
    // Takes both swatch kinds: "swatch tint" passes 50, "swatch" passes 0.
    if (kind.starts_with("swatch"))
        return std::make_shared<PaletteColour>(&GetSpotColour(), kind.ends_with("tint") ? 50 : 0);
    const auto colour = std::make_shared<CRGBColour>(RGB(a, c, b));
    if (kind == "tint")
        colour->SetTint(40);
    if (kind == "alpha")
        colour->SetAlpha(140);
    return colour;
}

// The size is chosen in a statement of its own because C++ leaves open in which order the
// arguments of one call are worked out. Without a size the scale is 1.
CPtr<CBitmap> RandomPaint::ChoosePicture(const std::string& of) {
    const std::string size = Choose(of + " size", 25, {"large", "small"});
    return MakePicture(Choose(of + " layout", 80,
                              {"grey", "palette", "palette key", "two colours", "colour key", "colour alpha",
                               "inks", "inks alpha", "16 bits", "48 bits"}),
                       size == "large"   ? 8
                       : size == "small" ? 0.25
                                         : 1);
}

// With a first colour this makes a Fill and gives it its stops. Without one it makes a
// Transparency, keeps the stops that came with it and ignores the number asked for; only the
// handles are set.
template <class Fill, class Transparency>
CPtr<CFill> RandomPaint::MakeGradient(const std::string& of, const CColour* first, int stops,
                                      std::initializer_list<CPoint> controls) {
    const CPtr<Fill> fill = first ? MakePtr<Fill>() : CPtr<Fill>(MakePtr<Transparency>());
    if (first) {
        const std::string end = Choose(of + " end", 20, {"tint", "clear"});
        fill->Clear();
        fill->Add(*first, 0);
        // Stop 0 is the given colour, and the last stop lands exactly on GradientEnd: three stops
        // lie at 0, half way and the end.
        for (int i = 1; i < stops; ++i) {
            // The random colour is drawn even where a copy of the first colour replaces it, so the
            // ending does not shift later draws.
            std::unique_ptr<CColour> colour = std::make_unique<CRGBColour>(random() & white);
            if (!end.empty())
                colour = first->Clone();
            // Divides by stops, not stops - 1, so the tint stays below 100: 50 for the second of
            // two stops, 33 and 66 with three.
            if (end == "tint")
                colour->SetTint(100 * i / stops);
            // Falls from opaque to fully clear at the last stop: with four stops the alpha goes
            // 255, 170, 85, 0.
            if (end == "clear")
                colour->SetAlpha(255 - 255 * i / (stops - 1));
            fill->Add(*colour, GradientEnd * i / (stops - 1));
        }
        if (stops < 4 && Has(of + " late stop", 12)) // which hides the last one, or most of it
            fill->Add(CRGBColour(random() & white), GradientEnd);
    }
    T2DArrayPoint     handles(controls.begin(), int(controls.size()));
    const std::string odd = Choose(of + " handles", 8, {"at one place", "far apart"});
    // The first handle comes out unchanged either way, so the others can be reckoned from it while
    // the array is being overwritten. Far apart, handles at (100, 100) and (110, 120) become (100,
    // 100) and (500, 900).
    for (CPoint& handle : handles)
        if (odd == "at one place")
            handle = handles[0];
        else if (odd == "far apart")
            handle = handles[0] + CSize(40 * (handle.x - handles[0].x), 40 * (handle.y - handles[0].y));
    fill->SetControls(handles);
    return fill;
}

// Without a colour, a transparency
CPtr<CFill> RandomPaint::MakeShapedFill(const std::string& kind, const std::string& of,
                                        const CColour* colour) {
    const CPoint centre = At(0.45, 0.55);
    if (kind == "linear" || kind == "stripes")
        return MakeGradient<CFillLinear, CTransparencyLinear>(of, colour, kind == "linear" ? 2 : 3,
                                                              {At(0.1, 0.2), At(0.9, 0.7)});
    // Both outer handles are 40 points from the centre and at right angles, which keeps this a
    // circle; the ellipse below has uneven ones.
    if (kind == "radial")
        return MakeGradient<CFillRadial, CTransparencyRadial>(
            of, colour, 2, {centre, centre - CSize(0, 40 * point), centre + CSize(40 * point, 0)});
    if (kind == "ellipse")
        return MakeGradient<CFillEllipse, CTransparencyEllipse>(of, colour, 3,
                                                                {centre, At(.4, .2), At(1, .3)});
    if (kind == "conical")
        return MakeGradient<CFillConical, CTransparencyConical>(of, colour, 3, {centre, At(1, 0)});
    if (kind == "square")
        return MakeGradient<CFillSquare, CTransparencySquare>(of, colour, 2,
                                                              {centre, At(1, .55), At(.45, 0)});
    if (kind == "three")
        return MakeGradient<CFillThreeColour, CTransparencyThreePoint>(of, colour, 3,
                                                                       {At(0, 1), At(1, 1), At(.5, 0)});
    if (kind == "four")
        return MakeGradient<CFillFourColour, CTransparencyFourPoint>(
            of, colour, 4, {At(0, 1), At(1, 1), At(0, 0), At(1, 0)});
    if (kind == "plasma")
        return MakeGradient<CFillFractal, CTransparencyFractal>(of, colour, 2,
                                                                {centre, At(2, .5), At(.5, -1)});
    // The colour is not looked at here, so this is a fill even when a transparency is asked for.
    // MakeTransparency must therefore not offer "mesh".
    if (kind == "mesh") {
        std::vector<COLORREF> colours(9);
        for (COLORREF& junction : colours)
            junction = random() & white;
        return MakeMeshFill(box, colours);
    }
    // Whatever kind was not caught above becomes a picture, so a misspelt kind shows up as one
    // that covers the box.
    const CPtr<CFillBitmap> fill =
        colour ? MakePtr<CFillBitmap>() : CPtr<CFillBitmap>(MakePtr<CTransparencyBitmap>());
    fill->SetBitmapForFill(ChoosePicture(of));
    fill->SetSmoothDraw(Has(of + " smooth", 50)); // a context goes by its own setting
    if (kind == "tiles")
        fill->SetControlsForTiling(centre, At(0.8, 0.65), At(0.5, 0.2));
    else if (kind == "inset picture")
        fill->SetControlsForNonTiling(CRect(At(0.2, 0.2), At(0.8, 0.7)));
    else
        fill->SetControlsForNonTiling(box);
    return fill;
}

CPtr<CFill> RandomPaint::MakeFill(const std::string& of, int percent) {
    // Returns before any fill, change or blend is chosen; only the colour still varies.
    if (warped && IsLeftOut("bent gradients"))
        return MakePtr<CFillSolid>(*MakeColour(of));
    const auto        colour = MakeColour(of);
    const std::string kind =
        Choose(of + " fill", percent,
               {"none", "linear", "linear", "stripes", "radial", "ellipse", "conical", "square", "three",
                "four", "plasma", "mesh", "picture", "inset picture", "tiles"});
    // No choice means a solid fill.
    CPtr<CFill> fill = kind.empty()     ? CPtr<CFill>(MakePtr<CFillSolid>(*colour))
                       : kind == "none" ? CPtr<CFill>(MakePtr<CFillNone>())
                                        : MakeShapedFill(kind, of, colour.get());
    if (fill->GetType() > Fill::Solid) {
        // "recolour" uses the colour that a gradient already starts from. "repeat" does something
        // for a linear fill only; the cast gives null for others and they stay as they are.
        const std::string change =
            Choose(of + " change", 35, {"shade", "recolour", "brightness", "alpha", "repeat"});
        if (change == "shade")
            fill->SetShade(45);
        else if (change == "recolour")
            fill->SetReColour(colour.get());
        else if (change == "alpha")
            fill->SetAlpha(150);
        else if (change == "brightness") {
            const CColourAttributes brighter(30, 20);
            fill->SetColourAttributes(&brighter);
        } else if (const auto linear = dynamic_cast<CFillLinear*>(fill.get()); linear && change == "repeat")
            linear->SetRepeat(true);
    }
    // Whole-number division: 50 percent gives 6 here and 12 for the blend mode below, 25 gives 3
    // and 6.
    if (Has(of + " blended", percent / 8)) { // as between the first and the last object of a blend
        const std::string  last    = of + " last";
        const auto         other   = MakeColour(last);
        // Made once, shared by all calls and never destroyed, so it plays no part in the clean-up
        // at exit.
        static const auto& halfWay = *new const CPtr<TCInterpolater>(MakePtr<TCInterpolater>(0, 0.5, 1));
        const std::string  shape   = Choose(last + " fill", 70, {"linear", "radial", "picture", "three"});
        const CPtr<CFill>  towards = shape.empty() ? CPtr<CFill>(MakePtr<CFillSolid>(*other))
                                                   : MakeShapedFill(shape, last, other.get());
        fill                       = fill->MakeTween(towards.get(), halfWay.get());
    }
    // Has to follow the blending above, which puts another object into fill. The ranges rest on
    // the order of the enumerators: a mode inserted between Darken and Exclusion would be drawn
    // too. On a layered page "erase" turns into Normal.
    if (const auto blend = Choose(of + " blend", percent / 4, {"channels", "channels", "whole", "erase"});
        !blend.empty())
        fill->SetBlendMode(blend == "erase"   ? layered ? Fill::Normal : Fill::Erase
                           : blend == "whole" ? Fill::BlendMode(Between(Fill::Hue, Fill::Luminosity))
                                              : Fill::BlendMode(Between(Fill::Darken, Fill::Exclusion)));
    // Some roads burn white and dodge black, which a lone ink often is; others cannot.
    if (fill->GetBlendMode() == Fill::ColorDodge)
        fill->SetBlendMode(Fill::Lighten);
    // Asks the fill, not the choice, so a mode that was on it before is replaced as well.
    if (fill->GetBlendMode() == Fill::ColorBurn)
        fill->SetBlendMode(Fill::Darken);
    return fill;
}

CPtr<const CFill> RandomPaint::MakeTransparency(const std::string& of, int percent) {
    if ((warped && IsLeftOut("bent gradients")) || !Has(of + " transparency", percent))
        return CTransparency::GetNull();
    // The added " fading" keeps these choices apart from those of the fill: "brush fading handles"
    // beside "brush handles".
    const std::string kind = Choose(
        of + " fading", 50,
        {"linear", "radial", "ellipse", "conical", "square", "three", "four", "plasma", "picture", "tiles"});
    // The null colour is what makes MakeShapedFill build a transparency.
    return kind.empty() ? CPtr<CFill>(MakePtr<CTransparencyFlat>(BYTE(Between(80, 180))))
                        : MakeShapedFill(kind, of + " fading", nullptr);
}

CPtr<CLineStyle> RandomPaint::MakeLineStyle() {
    const std::string size  = Choose("line width", 40, {"hair", "thin", "wide"});
    // Without a named size the line is 3 to 9 points wide.
    const double      width = (size == "hair"   ? 0.3
                               : size == "thin" ? 1
                               : size == "wide" ? 40
                                                : Between(3, 9)) *
                         point;
    const std::string      kind  = Choose("line", 60,
                                          {"dashed", "nib", "pressure", "ink", "spray", "rope", "leaves", "feather",
                                           "vector", "CAD", "dotted CAD"});
    const std::string      rare  = Choose("rarer line", 10, {"chain", "lettered CAD"});
    // Stripes win over a rarer line, and that over the common kind: "rope" and "chain" together
    // give a chain.
    const CPtr<CLineStyle> style = MakeLine(Has("striped line", 8) ? "striped"
                                            : rare.empty()         ? kind
                                                                   : rare,
                                            width);
    if (size != "wide" && Has("line in two", 12)) // wider than its shape, the inner one is a tangle
        style->SetMultiStyle(
            CLineStyle::MultiStyle(Between(CLineStyle::Multi_ThickInner, CLineStyle::Multi_ThinInnerOuter)));
    if (Has("line ends", 35)) {
        // Starts one past None, so that having line ends means that something is there.
        style->SetFinishLineEnd(LineEnd::Type(Between(LineEnd::None + 1, LineEnd::typeCount - 1)));
        style->SetIsInternalEnds(random() % 2);
    }
    if (Has("line corners", 50)) {
        style->SetJoinStyle(random() % 2 ? CLineStyle::Join_Rounded : CLineStyle::Join_Beveled);
        style->SetLineCap(random() % 2 ? CLineStyle::Round : CLineStyle::Extended);
    }
    if (const std::string side = Choose("line aside", 15, {"inner", "outer"}); side == "inner")
        style->SetAlignInner();
    else if (side == "outer")
        style->SetAlignOuter();
    if (Has("slanting ends", 12)) {
        CLineStyle::Taper pulls;
        for (double& pull : pulls)
            pull = Between(0, 12) * point;
        style->SetTaper(pulls.data());
    }
    style->SetDrawnBeforeFill(Has("line first", 15));
    return style;
}

// The temporary fill and transparency live until the end of this statement, long enough for the
// constructor that gets bare pointers to them.
CPtr<const CGDIBrush> RandomPaint::MakeBrush() {
    return MakePtr<CGDIBrush>(MakeFill("brush", 50).get(), MakeTransparency("brush", 30).get());
}

CPtr<const CGDIPen> RandomPaint::MakePen() {
    // Without a pen no line style is made, so none of the line choices come up.
    if (!Has("pen", 60))
        return CGDIPen::GetNull();
    const auto style = MakeLineStyle();
    return MakePtr<CGDIPen>(MakeFill("pen", 25).get(), MakeTransparency("pen", 20).get(), style.get());
}

} // namespace test
