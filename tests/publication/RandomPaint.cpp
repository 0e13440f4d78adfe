#include "tests/publication/RandomPaint.h"

#include "examples/sheet/Brushes.h"
#include "examples/sheet/Press.h"
#include "tests/colour/Samples.h"
#include "tests/support/LineKinds.h"

#include "platform/pixels/PixelServices.h"

#include <TovixGDI/Meshes.h>

#include <algorithm>
#include <map>

namespace test {
namespace {

CPtr<CLtBitmap> MakeColours(int width, int height, double scale) {
    const auto         colours = MakePtr<CLtBitmap>(CSize(width, height), 32);
    const pixels::View view    = colours->GetView();
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) {
            const int  x = int(column / scale), y = int(row / scale);
            const bool inCorner = x < 40 && y < 30;
            const BYTE levels[] = {BYTE(inCorner ? 255 : x + y), BYTE(inCorner ? 0 : 3 * y),
                                   BYTE(inCorner ? 255 : 240 - 2 * x), BYTE(std::clamp(340 - 4 * x, 0, 255))};
            std::copy_n(levels, 4, view.Row(row) + 4 * column);
        }
    return colours;
}

CPtr<CStroke_Brush> MakeBrushOf(const std::string& kind) {
    return kind == "rope" ? MakeRope() : kind == "leaves" ? MakeLeaves() : MakeFeather();
}

CPtr<CLineStyleStroke> MakeStroke(const CPtr<CStroke_Brush>& kind, double width) {
    const auto stroke = MakePtr<CLineStyleStroke>(width);
    stroke->GetStroke().SetBrush(kind.get());
    stroke->SetSeed(7);
    return stroke;
}

const CColour& GetSpotColour() {
    static const auto& spot = *new const CCMYKColour(MakeSpotColour());
    return spot;
}

} // namespace

CPtr<CBitmap> MakePicture(const std::string& layout, double scale) {
    const int  width = int(96 * scale), height = int(80 * scale);
    const bool inks = layout.starts_with("inks"), alpha = layout.ends_with("alpha");
    if (layout == "two colours") {
        const auto    stripes   = MakePtr<CLtBitmap>(width, height, 1, Kernel::ColourOrder::Bgr);
        const RGBQUAD palette[] = {pixels::ToQuad(0), pixels::ToQuad(white)};
        stripes->SetPalette(palette, 2, 0);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width / 8; ++x)
                stripes->GetView().Row(y)[x] = x < int(y / scale) / 16 * 2 * scale ? 255 : 0;
        return stripes;
    }
    const auto    colours = MakeColours(width, height, scale);
    CPtr<CBitmap> picture = colours;
    if (inks) {
        picture                 = MakePtr<CCMYKBitmap>(width, height, alpha ? 40 : 32);
        const pixels::View from = colours->GetView(), to = picture->GetView();
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                BYTE* const       pixel  = to.Row(y) + x * (alpha ? 5 : 4);
                const BYTE* const colour = from.Row(y) + 4 * x;
                std::copy_n(colour, 3, pixel);
                pixel[3] = 20;
                if (alpha)
                    pixel[4] = colour[3];
            }
    } else if (!alpha) {
        static const std::map<std::string, int> depths = {
            {"grey", 8}, {"palette", 8}, {"palette key", 8}, {"16 bits", 16}, {"48 bits", 48}};
        const auto depth = depths.find(layout);
        const int  bits  = depth == depths.end() ? 24 : depth->second;
        const auto other = MakePtr<CLtBitmap>(
            width, height, bits, layout == "grey" ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr);
        if (layout.starts_with("palette")) {
            RGBQUAD palette[256];
            for (int i = 0; i < 256; ++i)
                palette[i] = pixels::ToQuad(i == 255 ? keyColour : RGB(i, 255 - i, 160));
            other->SetPalette(palette, 256, 0);
        }
        if (bits == 8)
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x)
                    other->GetView().Row(y)[x] = colours->GetView().Row(y)[4 * x];
        else
            Kernel::CopyPixels(*other, *colours);
        picture = other;
    }
    picture->SetTransparent(alpha);
    if (layout.ends_with("key"))
        picture->SetTransparentColour(layout == "palette key" ? PALETTEINDEX(255) : keyColour);
    return picture;
}

std::shared_ptr<CColour> RandomPaint::MakeColour(const std::string& of) {
    const std::string kind =
        Choose(of + " colour", 35, {"ink", "spot", "tint", "alpha", "swatch", "swatch tint"});
    const BYTE a = random(), b = random(), c = random() % 200;
    if (kind == "ink")
        return std::make_shared<CCMYKColour>(MakeKymc(a, c, b, c / 4));
    if (kind == "spot")
        return GetSpotColour().Clone();
    if (kind.starts_with("swatch"))
        return std::make_shared<PaletteColour>(&GetSpotColour(), kind.ends_with("tint") ? 50 : 0);
    const auto colour = std::make_shared<CRGBColour>(RGB(a, c, b));
    if (kind == "tint")
        colour->SetTint(40);
    if (kind == "alpha")
        colour->SetAlpha(140);
    return colour;
}

CPtr<CBitmap> RandomPaint::ChoosePicture(const std::string& of) {
    const std::string size = Choose(of + " size", 25, {"large", "small"});
    return MakePicture(Choose(of + " layout", 80,
                              {"grey", "palette", "palette key", "two colours", "colour key", "colour alpha",
                               "inks", "inks alpha", "16 bits", "48 bits"}),
                       size == "large"   ? 8
                       : size == "small" ? 0.25
                                         : 1);
}

template <class Fill, class Transparency>
CPtr<CFill> RandomPaint::MakeGradient(const std::string& of, const CColour* first, int stops,
                                      std::initializer_list<CPoint> controls) {
    const CPtr<Fill> fill = first ? MakePtr<Fill>() : CPtr<Fill>(MakePtr<Transparency>());
    if (first) {
        const std::string end = Choose(of + " end", 20, {"tint", "clear"});
        fill->Clear();
        fill->Add(*first, 0);
        for (int i = 1; i < stops; ++i) {
            std::unique_ptr<CColour> colour = std::make_unique<CRGBColour>(random() & white);
            if (!end.empty())
                colour = first->Clone();
            if (end == "tint")
                colour->SetTint(100 * i / stops);
            if (end == "clear")
                colour->SetAlpha(255 - 255 * i / (stops - 1));
            fill->Add(*colour, GradientEnd * i / (stops - 1));
        }
    }
    T2DArrayPoint     handles(controls.begin(), int(controls.size()));
    const std::string odd = Choose(of + " handles", 8, {"at one place", "far apart"});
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
    if (kind == "mesh") {
        CFillBitmapMesh net;
        net.Create(2, 2);
        net.SetRect(box);
        for (T2DMesh_Node* junction : net.GetJunctions())
            net.SetNodeColour(junction, CRGBColour(random() & white));
        const auto fill = MakePtr<CFillDiscreteMesh>();
        fill->SetMesh(&net);
        return fill;
    }
    const CPtr<CFillBitmap> fill =
        colour ? MakePtr<CFillBitmap>() : CPtr<CFillBitmap>(MakePtr<CTransparencyBitmap>());
    fill->SetBitmapForFill(ChoosePicture(of));
    if (kind == "tiles")
        fill->SetControlsForTiling(centre, At(0.8, 0.65), At(0.5, 0.2));
    else if (kind == "inset picture")
        fill->SetControlsForNonTiling(CRect(At(0.2, 0.2), At(0.8, 0.7)));
    else
        fill->SetControlsForNonTiling(box);
    return fill;
}

CPtr<CFill> RandomPaint::MakeFill(const std::string& of, int percent) {
    const auto        colour = MakeColour(of);
    const std::string kind =
        Choose(of + " fill", percent,
               {"none", "linear", "linear", "stripes", "radial", "ellipse", "conical", "square", "three",
                "four", "plasma", "mesh", "picture", "inset picture", "tiles"});
    const CPtr<CFill> fill = kind.empty()     ? CPtr<CFill>(MakePtr<CFillSolid>(*colour))
                             : kind == "none" ? CPtr<CFill>(MakePtr<CFillNone>())
                                              : MakeShapedFill(kind, of, colour.get());
    if (fill->GetType() > Fill::Solid) {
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
    if (const auto blend = Choose(of + " blend", percent / 4, {"channels", "channels", "whole", "erase"});
        !blend.empty())
        fill->SetBlendMode(blend == "erase"   ? Fill::Erase
                           : blend == "whole" ? Fill::BlendMode(Between(Fill::Hue, Fill::Luminosity))
                                              : Fill::BlendMode(Between(Fill::Darken, Fill::Exclusion)));
    return fill;
}

CPtr<const CFill> RandomPaint::MakeTransparency(const std::string& of, int percent) {
    if (!Has(of + " transparency", percent))
        return CTransparency::GetNull();
    const std::string kind = Choose(
        of + " fading", 50,
        {"linear", "radial", "ellipse", "conical", "square", "three", "four", "plasma", "picture", "tiles"});
    return kind.empty() ? CPtr<CFill>(MakePtr<CTransparencyFlat>(BYTE(Between(80, 180))))
                        : MakeShapedFill(kind, of + " fading", nullptr);
}

CPtr<CLineStyle> RandomPaint::MakeLineStyle() {
    const std::string size  = Choose("line width", 40, {"hair", "thin", "wide"});
    const double      width = (size == "hair"   ? 0.3
                               : size == "thin" ? 1
                               : size == "wide" ? 40
                                                : Between(3, 9)) *
                         point;
    const std::string kind  = Choose("line", 60,
                                     {"dashed", "nib", "pressure", "ink", "spray", "rope", "leaves", "feather",
                                      "vector", "CAD", "dotted CAD"});
    CPtr<CLineStyle>  style = MakePtr<CLineStyleSolid>(width);
    if (kind == "dashed") {
        style = MakePtr<CLineStyleDashed>(width, 300, 200);
    } else if (kind == "nib") {
        style = MakePtr<CLineStyleCalligraphic>(width);
    } else if (kind == "pressure") {
        style = MakeSwellingLine(2 * width);
    } else if (kind == "ink") {
        style = MakeInkStroke(2 * width);
    } else if (kind == "spray") {
        style = MakeInkStroke<CStroke_SprayBrush>(2 * width);
    } else if (kind == "rope" || kind == "leaves" || kind == "feather") {
        static auto& made = *new std::map<std::string, CPtr<CStroke_Brush>>;
        if (!made[kind])
            made[kind] = MakeBrushOf(kind);
        style = MakeStroke(made[kind], 2 * width);
    } else if (kind == "vector") {
        style = MakeStroke(MakePtr<CStroke_Brush>(), 2 * width);
    } else if (kind.ends_with("CAD")) {
        const auto pattern = MakePtr<CLineStyleCAD>();
        pattern->AddDash(2);
        pattern->AddSpace(1);
        if (kind == "dotted CAD") {
            pattern->AddDot();
            pattern->AddSpace(1);
        }
        pattern->SetWidth(width);
        style = pattern;
    }
    if (Has("line in two", 12))
        style->SetMultiStyle(
            CLineStyle::MultiStyle(Between(CLineStyle::Multi_ThickInner, CLineStyle::Multi_ThinInnerOuter)));
    if (Has("line ends", 35)) {
        style->SetFinishLineEnd(LineEnd::Type(Between(LineEnd::None + 1, LineEnd::RocketHead)));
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
    style->SetDrawnBeforeFill(Has("line first", 15));
    return style;
}

CPtr<const CGDIBrush> RandomPaint::MakeBrush() {
    return MakePtr<CGDIBrush>(MakeFill("brush", 50).get(), MakeTransparency("brush", 30).get());
}

CPtr<const CGDIPen> RandomPaint::MakePen() {
    if (!Has("pen", 60))
        return CGDIPen::GetNull();
    const auto style = MakeLineStyle();
    return MakePtr<CGDIPen>(MakeFill("pen", 25).get(), MakeTransparency("pen", 20).get(), style.get());
}

} // namespace test
