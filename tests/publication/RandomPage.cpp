#include "tests/publication/RandomPage.h"

#include "examples/sheet/Brushes.h"
#include "examples/sheet/Press.h"
#include "tests/support/LineKinds.h"

#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/WinMetafiles.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <random>

namespace test {

using namespace sheet;

namespace {

constexpr int      objectCount = 4, point = RandomPage::point;
constexpr COLORREF keyColour = RGB(255, 0, 255);

// Smooth but for one corner, which shows how it lies and has the key colour
CPtr<CBitmap> MakePicture(const std::string& layout) {
    constexpr int width = 96, height = 80;
    if (layout == "two colours") {
        const auto    stripes   = MakePtr<CLtBitmap>(width, height, 1, Kernel::ColourOrder::Bgr);
        const RGBQUAD palette[] = {pixels::ToQuad(0), pixels::ToQuad(white)};
        stripes->SetPalette(palette, 2, 0);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width / 8; ++x)
                stripes->GetView().Row(y)[x] = x < y / 16 * 2 ? 255 : 0;
        return stripes;
    }
    const bool    inks = layout.starts_with("inks"), alpha = layout.ends_with("alpha");
    const int     bytes = layout == "grey" || layout.starts_with("palette") ? 1 : 3 + inks + alpha;
    CPtr<CBitmap> picture;
    if (inks) {
        picture = MakePtr<CCMYKBitmap>(width, height, 8 * bytes);
    } else {
        const auto colours =
            MakePtr<CLtBitmap>(width, height, 8 * bytes,
                               layout == "grey" ? Kernel::ColourOrder::Grey : Kernel::ColourOrder::Bgr);
        RGBQUAD palette[256];
        for (int i = 0; i < 256; ++i)
            palette[i] = pixels::ToQuad(i == 255 ? keyColour : RGB(i, 255 - i, 160));
        if (layout.starts_with("palette"))
            colours->SetPalette(palette, 256, 0);
        picture = colours;
    }
    const pixels::View view = picture->GetView();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            BYTE levels[] = {BYTE(x + y), BYTE(3 * y), BYTE(240 - 2 * x), 20, 0};
            if (x < 40 && y < 30)
                levels[0] = levels[2] = 255, levels[1] = 0;
            if (alpha)
                levels[bytes - 1] = BYTE(std::clamp(340 - 4 * x, 0, 255));
            std::copy_n(levels, bytes, view.Row(y) + x * bytes);
        }
    picture->SetTransparent(alpha);
    if (layout.ends_with("key"))
        picture->SetTransparentColour(bytes == 1 ? PALETTEINDEX(255) : keyColour);
    return picture;
}

std::shared_ptr<CMetafile> MakeClipArt() {
    const auto art = std::make_shared<CMetafile>();
    auto       dc  = art->CreateDCW({0, 0, 4000, 4000}, 1440, {}, {}, true);
    CPen       outline(PS_SOLID, 150, ink);
    CBrush     first(gold), second(teal);
    dc->SelectObject(&outline);
    dc->SelectObject(&first);
    dc->Draw(gdi::MakeRoundBox(CRect(200, 200, 3000, 2600), {1200, 1200}), true, true);
    dc->SelectObject(&second);
    dc->Draw(gdi::MakeBox(CRect(1500, 1800, 3800, 3800)), true, true);
    Require(art->CloseDC(std::move(dc)), "the clip art could not be recorded");
    return art;
}

} // namespace

class RandomPage::Object {
public:
    Object(RandomPage& page, int seed, int number, const Names& leftOut)
        : page(page), seed(seed), number(number), leftOut(leftOut) {
        if (!Has("object", 100))
            return;
        const CPoint corner(Between(15, 85) * point, Between(15, 85) * point);
        box = CRect(corner, CSize(Between(60, 100) * point, Between(60, 100) * point));
        AddSurroundings();
        holdsTheRest = Has("holds the rest", 25);
        AddPaint();
        ChooseCall();
    }

    // What is pushed for it; what `rest` draws comes inside its surroundings.
    void Draw(CRenderContext& context, const std::function<void()>& rest) const {
        if (!call)
            return;
        for (const Step& step : surroundings)
            step.push(context);
        {
            const CBrushSession filling(&context, *brush);
            const CPenSession   stroking(&context, *pen);
            const CEdgeSession  edging(&context, *edge);
            const int           previous = context.SetPolyFillMode(fillMode);
            call(context);
            context.SetPolyFillMode(previous);
        }
        if (holdsTheRest)
            rest();
        for (auto step = surroundings.rbegin(); step != surroundings.rend(); ++step)
            step->pop(context);
    }

    bool holdsTheRest = false;

private:
    using Action = std::function<void(CRenderContext&)>;
    struct Step {
        Action push, pop;
    };

    // ---- Chance

    void StartAt(const std::string& trait) {
        const std::string text = FormatA("%d %d %s", seed, number, trait);
        std::seed_seq     start(text.begin(), text.end());
        random.seed(start);
    }

    int    Between(int least, int most) { return least + int(random() % (most - least + 1)); }
    CPoint At(double x, double y) const { return PointIn(box, x, y); }

    // Empty: the object does not have the trait.
    std::string Choose(const std::string& trait, int percent, const std::vector<std::string>& kinds) {
        StartAt(trait);
        if (seed > 1000 && percent < 25) // for searching: what is rare meets more often
            percent *= 3;
        const bool        has  = Between(1, 100) <= percent;
        const std::string kind = kinds[random() % kinds.size()], own = FormatA("%d %s", number, trait);
        if (!has || leftOut.contains(trait) || leftOut.contains(own) || leftOut.contains(trait + "=" + kind))
            return {};
        page.traits.push_back(own + "=" + kind);
        return kind;
    }

    bool Has(const std::string& trait, int percent) { return !Choose(trait, percent, {"yes"}).empty(); }

    // ---- Paint

    std::shared_ptr<CColour> MakeColour(const std::string& of) {
        const std::string kind = Choose(of + " colour", 30, {"ink", "spot", "tint", "alpha"});
        const BYTE        a = random(), b = random(), c = random() % 200;
        if (kind == "ink")
            return std::make_shared<CCMYKColour>(MakeKymc(a, c, b, c / 4));
        if (kind == "spot")
            return std::make_shared<CCMYKColour>(MakeSpotColour());
        const auto colour = std::make_shared<CRGBColour>(RGB(a, c, b));
        if (kind == "tint")
            colour->SetTint(40);
        if (kind == "alpha")
            colour->SetAlpha(140);
        return colour;
    }

    CPtr<CBitmap> ChoosePicture(const std::string& of) {
        return MakePicture(Choose(of + " layout", 80,
                                  {"grey", "palette", "palette key", "two colours", "colour key",
                                   "colour alpha", "inks", "inks alpha"}));
    }

    template <class Fill, class Transparency>
    CPtr<CFill> MakeGradient(const CColour* first, int stops, std::initializer_list<CPoint> controls) {
        const CPtr<Fill> fill = first ? MakePtr<Fill>() : CPtr<Fill>(MakePtr<Transparency>());
        if (first) {
            fill->Clear();
            fill->Add(*first, 0);
            for (int i = 1; i < stops; ++i)
                fill->Add(CRGBColour(random() & white), GradientEnd * i / (stops - 1));
        }
        fill->SetControls(T2DArrayPoint(controls.begin(), int(controls.size())));
        return fill;
    }

    // Without a colour, a transparency
    CPtr<CFill> MakeShapedFill(const std::string& kind, const std::string& of, const CColour* colour) {
        const CPoint centre = At(0.45, 0.55);
        if (kind == "linear" || kind == "stripes")
            return MakeGradient<CFillLinear, CTransparencyLinear>(colour, kind == "linear" ? 2 : 3,
                                                                  {At(0.1, 0.2), At(0.9, 0.7)});
        if (kind == "radial")
            return MakeGradient<CFillRadial, CTransparencyRadial>(
                colour, 2, {centre, centre - CSize(0, 40 * point), centre + CSize(40 * point, 0)});
        if (kind == "ellipse")
            return MakeGradient<CFillEllipse, CTransparencyEllipse>(colour, 3,
                                                                    {centre, At(.4, .2), At(1, .3)});
        if (kind == "conical")
            return MakeGradient<CFillConical, CTransparencyConical>(colour, 3, {centre, At(1, 0)});
        if (kind == "square")
            return MakeGradient<CFillSquare, CTransparencySquare>(colour, 2,
                                                                  {centre, At(1, .55), At(.45, 0)});
        if (kind == "three")
            return MakeGradient<CFillThreeColour, CTransparencyThreePoint>(colour, 3,
                                                                           {At(0, 1), At(1, 1), At(.5, 0)});
        if (kind == "four")
            return MakeGradient<CFillFourColour, CTransparencyFourPoint>(
                colour, 4, {At(0, 1), At(1, 1), At(0, 0), At(1, 0)});
        if (kind == "plasma")
            return MakeGradient<CFillFractal, CTransparencyFractal>(colour, 2,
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
        else
            fill->SetControlsForNonTiling(box);
        return fill;
    }

    CPtr<CFill> MakeFill(const std::string& of, int percent) {
        const auto        colour = MakeColour(of);
        const std::string kind =
            Choose(of + " fill", percent,
                   {"none", "linear", "linear", "stripes", "radial", "ellipse", "conical", "square", "three",
                    "four", "plasma", "mesh", "picture", "tiles"});
        const CPtr<CFill> fill = kind.empty()     ? CPtr<CFill>(MakePtr<CFillSolid>(*colour))
                                 : kind == "none" ? CPtr<CFill>(MakePtr<CFillNone>())
                                                  : MakeShapedFill(kind, of, colour.get());
        if (fill->GetType() > Fill::Solid) {
            const std::string change = Choose(of + " change", 30, {"shade", "recolour", "alpha", "repeat"});
            if (change == "shade")
                fill->SetShade(45);
            else if (change == "recolour")
                fill->SetReColour(colour.get());
            else if (change == "alpha")
                fill->SetAlpha(150);
            else if (const auto linear = dynamic_cast<CFillLinear*>(fill.get()); linear && change == "repeat")
                linear->SetRepeat(true);
        }
        if (const auto blend = Choose(of + " blend", percent / 4, {"channels", "channels", "whole", "erase"});
            !blend.empty())
            fill->SetBlendMode(blend == "erase"   ? Fill::Erase
                               : blend == "whole" ? Fill::BlendMode(Between(Fill::Hue, Fill::Luminosity))
                                                  : Fill::BlendMode(Between(Fill::Darken, Fill::Exclusion)));
        return fill;
    }

    CPtr<const CFill> MakeTransparency(const std::string& of, int percent) {
        if (!Has(of + " transparency", percent))
            return CTransparency::GetNull();
        const std::string kind = Choose(of + " fading", 50,
                                        {"linear", "radial", "ellipse", "conical", "square", "three", "four",
                                         "plasma", "picture", "tiles"});
        return kind.empty() ? CPtr<CFill>(MakePtr<CTransparencyFlat>(BYTE(Between(80, 180))))
                            : MakeShapedFill(kind, of + " fading", nullptr);
    }

    static CPtr<CLineStyleStroke> MakeStroke(const CPtr<CStroke_Brush>& kind, double width) {
        const auto stroke = MakePtr<CLineStyleStroke>(width);
        stroke->GetStroke().SetBrush(kind.get());
        stroke->SetSeed(7);
        return stroke;
    }

    CPtr<CLineStyle> MakeLineStyle() {
        const double      width = Between(3, 9) * point;
        const std::string kind  = Choose(
             "line", 55, {"dashed", "nib", "double", "pressure", "ink", "spray", "rope", "vector", "CAD"});
        CPtr<CLineStyle> style = MakePtr<CLineStyleSolid>(width);
        if (kind == "dashed") {
            style = MakePtr<CLineStyleDashed>(width, 300, 200);
        } else if (kind == "nib") {
            style = MakePtr<CLineStyleCalligraphic>(width);
        } else if (kind == "double") {
            style->SetMultiStyle(CLineStyle::Multi_ThickInner);
        } else if (kind == "pressure") {
            style = MakeSwellingLine(2 * width);
        } else if (kind == "ink") {
            style = MakeInkStroke(2 * width);
        } else if (kind == "spray") {
            style = MakeInkStroke<CStroke_SprayBrush>(2 * width);
        } else if (kind == "rope") {
            static const auto& rope = *new auto(MakeRope());
            style                   = MakeStroke(rope, 2 * width);
        } else if (kind == "vector") {
            style = MakeStroke(MakePtr<CStroke_Brush>(), 2 * width);
        } else if (kind == "CAD") {
            const auto pattern = MakePtr<CLineStyleCAD>();
            pattern->AddDash(2);
            pattern->AddSpace(1);
            pattern->SetWidth(width);
            style = pattern;
        }
        if (Has("line ends", 35)) {
            style->SetFinishLineEnd(LineEnd::Type(Between(LineEnd::None + 1, LineEnd::RocketHead)));
            style->SetIsInternalEnds(random() % 2);
        }
        if (Has("line corners", 50)) {
            style->SetJoinStyle(random() % 2 ? CLineStyle::Join_Rounded : CLineStyle::Join_Beveled);
            style->SetLineCap(random() % 2 ? CLineStyle::Round : CLineStyle::Extended);
        }
        if (Has("line outside", 12))
            style->SetAlignOuter();
        style->SetDrawnBeforeFill(Has("line first", 15));
        return style;
    }

    void AddPaint() {
        brush    = MakePtr<CGDIBrush>(MakeFill("brush", 50).get(), MakeTransparency("brush", 30).get());
        fillMode = Has("winding", 40) ? WINDING : ALTERNATE;
        if (Has("pen", 55)) {
            const auto style = MakeLineStyle();
            pen = MakePtr<CGDIPen>(MakeFill("pen", 25).get(), MakeTransparency("pen", 20).get(), style.get());
        }
        if (Has("edge", 4))
            edge = MakePtr<CGDIPen>(CFill::GetNull(), MakeInkStroke(10 * point).get());
    }

    // ---- Shapes

    T2DPolyPolygon MakeStar() const {
        T2DArrayPoint corners;
        for (const CPoint corner : {At(.5, 0), At(.85, 1), At(0, .35), At(1, .35), At(.15, 1), At(.5, 0)})
            corners.push_back(corner);
        return corners;
    }

    T2DPolyCurve MakeRing() const { // both ways round are the same, so the hole is the fill mode's
        T2DPolyCurve ring;
        for (const double share : {0.5, 0.2}) {
            T2DCurve oval;
            oval.AppendEllipse(T2DDblSize(box.Width() * share, box.Height() * share), 0, 36000, At(.5, .5),
                               true);
            ring.Add(oval);
        }
        return ring;
    }

    void ChooseCall() {
        const std::string kind =
            Choose("call", 92,
                   {"ellipse", "pie", "star", "ring", "wave", "lines", "outline", "text", "text", "picture",
                    "picture", "picture", "polygon", "wmf", "own", "border"});
        CRect rect = box;
        if (kind == "picture" || kind == "wmf" || kind == "ellipse" || kind.empty()) {
            const std::string odd = Choose("box", 20, {"mirrored", "upside down", "flat", "vast"});
            if (odd == "mirrored")
                std::swap(rect.left, rect.right);
            else if (odd == "upside down")
                std::swap(rect.top, rect.bottom);
            else if (odd == "flat")
                rect.bottom = rect.top;
            else if (odd == "vast")
                rect.right += 400 * point;
        }
        if (kind == "ellipse" || kind == "pie") {
            call = [=](auto& on) { on.Ellipse(rect, 3000, kind == "pie" ? 27000 : 36000); };
        } else if (kind == "star") {
            call = [star = MakeStar()](auto& on) { on.PolyPolygon(star); };
        } else if (kind == "polygon") {
            call = [star = MakeStar()](auto& on) { on.Polygon(star.points); };
        } else if (kind == "ring") {
            call = [ring = MakeRing()](auto& on) { on.PolyCurve(ring); };
        } else if (kind == "outline") {
            T2DPolyPolyCurve outline;
            outline.Add(MakePtr<T2DPolyCurve>(MakeRing()));
            outline.Add(MakePtr<T2DPolyCurve>());
            outline.curves.back()->AddRect(CRect(At(0.6, 0.6), At(1, 1)));
            call = [=](auto& on) { on.DrawOutline(outline); };
        } else if (kind == "wave") {
            T2DCurve wave;
            wave.StartCurve(At(0, 0.7));
            wave.AddCubic(At(0.4, -0.5), At(0.6, 1.5), At(1, 0.3));
            call = [=, filled = !Has("open and unfilled", 60)](auto& on) {
                const bool previous = on.SetFillUnclosedCurves(filled);
                on.Curve(wave);
                on.SetFillUnclosedCurves(previous);
            };
        } else if (kind == "lines") {
            T2DArrayPoint points;
            for (const CPoint corner : {At(0, 0), At(.9, .2), At(.5, .6), At(0, .5), At(.9, 1)})
                points.push_back(corner);
            call = [=](auto& on) { on.PolyPolyline(points, {3, 2}); };
        } else if (kind == "text") {
            CGDIFont font     = MakeFont(u"Liberation Sans", box.Height() * 3 / 5, true);
            font.lfUnderline  = Has("underline", 40);
            font.lfEscapement = font.lfOrientation = Has("escapement", 30) ? 250 : 0;
            call                                   = [=, at = At(0, 0.7)](auto& on) {
                const CFontSession lettering(&on, font);
                on.TextOutW(at, u"Ago");
            };
        } else if (kind == "picture") {
            call = [=, picture = ChoosePicture("picture"), shade = Has("shade", 15) ? 45 : 0,
                    byBrush = Has("recoloured by the brush", 15)](auto& on) {
                on.PushShade(shade);
                on.SetRCFlag(RC_Flags::RecolourBitmaps, byBrush);
                on.DrawBitmap(picture.get(), rect);
                on.SetRCFlag(RC_Flags::RecolourBitmaps, false);
                on.PopShade();
            };
        } else if (kind == "wmf") {
            call = [=, art = MakeClipArt()](auto& on) { on.PlayMetaFile(art.get(), rect); };
        } else if (kind == "own") {
            TovixMetaFileRC recorder;
            {
                const CBrushSession filling(&recorder, *brush);
                const CPenSession   stroking(&recorder, *pen);
                recorder.PolyPolygon(MakeStar());
                recorder.Ellipse(CRect(At(.5, .5), At(1, 1)));
            }
            call = [=, file = std::shared_ptr(recorder.DetachMetaFile())](auto& on) {
                file->Play(&on, rect);
            };
        } else if (kind == "border") {
            call = [=](auto& on) {
                static const Moulding& moulding = *new Moulding;
                on.DrawTiledBorder(moulding, rect, Moulding::sides, 24 * point, nullptr,
                                   BorderFlags::AllSides);
            };
        } else {
            call = [=](auto& on) { on.Rectangle(rect); };
        }
    }

    // ---- Surroundings

    void AddTransform(const std::string& trait, int percent) {
        const std::string kind = Choose(
            trait, percent, {"turn", "quarter", "mirror", "skew", "stretch", "shrink", "away", "collapse"});
        if (kind.empty())
            return;
        const T2DLtGeneral change = kind == "turn"      ? T2DLtGeneral(T2DLtRotate(Between(500, 35500)))
                                    : kind == "quarter" ? T2DLtGeneral(T2DLtRotate(9000 * Between(1, 3)))
                                    : kind == "skew"    ? T2DLtGeneral(T2DLtShearX(0.5))
                                    : kind == "stretch" ? T2DLtScale(1.3, 0.6)
                                    : kind == "shrink"  ? T2DLtScale(0.6)
                                    : kind == "away" ? T2DLtGeneral(T2DLtTranslate(-70 * point, 90 * point))
                                    : kind == "collapse" ? T2DLtScale(1, 0)
                                    : random() % 2       ? T2DLtScale(-1, 1)
                                                         : T2DLtScale(1, -1);
        const CPoint       centre = At(0.5, 0.5);
        const T2DLtGeneral about =
            T2DLtTranslate(-centre.x, -centre.y) + change + T2DLtTranslate(centre.x, centre.y);
        surroundings.push_back(
            {[=](auto& on) { on.PushWorldTransform(about); }, [](auto& on) { on.PopWorldTransform(); }});
    }

    void AddClip(const std::string& trait, int percent) {
        const std::string kind = Choose(trait, percent, {"box", "star", "ring", "pixels"});
        if (kind.empty())
            return;
        const CRect part(At(0.15, 0.1), At(0.8, 0.75));
        if (kind == "pixels") {
            const auto clips = std::make_shared<std::deque<CClip>>(); // of the contexts that are drawn on
            surroundings.push_back({[=](auto& on) {
                                        on.PushClip(
                                            &clips->emplace_back(on.GetViewTransform().ApplyToMaxRect(part)));
                                    },
                                    [=](auto& on) { on.PopClip(), clips->pop_back(); }});
            return;
        }
        const int  mode   = Has(trait + " winding", 40) ? WINDING : ALTERNATE;
        const auto ragged = Has(trait + " ragged", 12) ? MakeInkStroke(10 * point) : nullptr;
        styles.push_back(ragged);
        const ClipParameters how(ragged.get(), Has(trait + " soft", 25) ? 10 * point : 0, mode);
        Action               push = [=, ring = MakeRing()](auto& on) { on.PushClipCurveArea(ring, &how); };
        if (kind != "ring")
            push = [=, area = kind == "star" ? MakeStar() : T2DPolyPolygon(part)](auto& on) {
                on.PushClipArea(&area.points, &area.counts, &how);
            };
        surroundings.push_back({push, [](auto& on) { on.PopClipArea(); }});
    }

    void AddSurroundings() {
        if (Has("layer", 10))
            surroundings.push_back(
                {[](auto& on) { on.BeginLayer(u"Layer", true, true); }, [](auto& on) { on.EndLayer(); }});
        if (Has("group", 8)) {
            const RenderContextLayer group{.opacity = 150};
            surroundings.push_back({[=](auto& on) { on.PushLayer(group); }, [](auto& on) { on.PopLayer(); }});
        }
        AddClip("outer clip", 15);
        AddTransform("outer transform", 40);
        if (Has("warp", 22)) {
            const auto mesh   = MakePtr<CWarpMesh>();
            CRect      around = box;
            around.InflateRect(15 * point, 15 * point);
            mesh->SetSrcBBox(around);
            mesh->SetFromT2DEnvelopeStyle(Between(0, 7));
            mesh->SetWarpFill(Has("warp of fills", 60));
            mesh->SetWarpLine(Has("warp of lines", 40));
            surroundings.push_back(
                {[=](auto& on) { on.PushMesh(mesh.get()); }, [](auto& on) { on.PopMesh(); }});
        }
        AddTransform("inner transform", 20);
        AddClip("inner clip", 15);
        if (Has("recolour", 8))
            surroundings.push_back(
                {[colour = MakeColour("recolour")](auto& on) { on.PushReColour(colour.get()); },
                 [](auto& on) { on.PopReColour(); }});
        if (Has("brightness", 5))
            surroundings.push_back(
                {[change = CColourAttributes(30, 20)](auto& on) { on.PushColourAttributes(&change); },
                 [](auto& on) { on.PopColourAttributes(); }});
        if (Has("key", 6)) {
            CTransparencyAttributes key;
            key.SetTransparencyColour(keyColour);
            surroundings.push_back({[=](auto& on) { on.PushTransparencyAttributes(&key); },
                                    [](auto& on) { on.PopTransparencyAttributes(); }});
        }
        if (Has("paper", 4)) {
            const auto texture = MakePtr<CFillBitmap>();
            texture->SetBitmapForFill(MakePicture("grey"));
            texture->SetDefaultControls(box);
            texture->SetShade(255);
            surroundings.push_back({[=](auto& on) { on.PushPaperTexture(texture.get(), 0); },
                                    [](auto& on) { on.PopPaperTexture(); }});
        }
    }

    RandomPage&  page;
    const int    seed, number;
    const Names  leftOut;
    std::mt19937 random;

    CRect                         box;
    std::vector<Step>             surroundings;
    std::vector<CPtr<CLineStyle>> styles; // that they borrow
    CPtr<const CGDIBrush>         brush;
    CPtr<const CGDIPen>           pen = CGDIPen::GetNull(), edge = CGDIPen::GetNull();
    int                           fillMode = ALTERNATE;
    Action                        call;
};

RandomPage::RandomPage(int seed, const Names& leftOut) {
    for (int number = 0; number < objectCount; ++number)
        objects.push_back(std::make_unique<Object>(*this, seed, number, leftOut));
}

RandomPage::~RandomPage() = default;

void RandomPage::Render(CRenderContext* context) {
    // Outputs disagree on whether bare paper is white or nothing, which only blend modes can tell.
    if (std::ranges::any_of(traits, [](auto& trait) { return trait.find("blend") != trait.npos; }))
        FillBox(*context, paper, RGB(230, 200, 150));
    DrawFrom(0, *context);
}

void RandomPage::DrawFrom(size_t first, CRenderContext& context) const {
    for (size_t i = first; i < objects.size() && !context.AbortDraw(); ++i) {
        objects[i]->Draw(context, [&] { DrawFrom(i + 1, context); });
        if (objects[i]->holdsTheRest)
            return;
    }
}

} // namespace test
