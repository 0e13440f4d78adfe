/*
 * Builds a page of four objects from a seed and plays it on a render context, a target page or a
 * program. The random choices are made in the constructors and kept as actions, so that drawing
 * repeats the same calls on each of the three. An object brings surroundings, such as transforms,
 * clips and warps, that are pushed before its call and popped in reverse after it. It may hold the
 * objects after it inside them, and what it draws depends on what already surrounds it.
 */
#include "tests/publication/RandomPage.h"

#include "examples/sheet/Brushes.h"
#include "tests/publication/ProgramPage.h"
#include "tests/publication/RandomPaint.h"
#include "tests/support/LineKinds.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/Screens.h>
#include <TovixGDI/WinMetafiles.h>

#include <algorithm>
#include <deque>
#include <functional>

namespace test {
namespace {

constexpr int objectCount = 4, point = Page::point;

// What a host does to its page
class Action {
public:
    Action() = default;
    // A generic lambda cannot be kept as such, so it is stored once for each of the three types it
    // may draw on. Each holds its own copy of the captures; state that must be shared needs a
    // shared pointer.
    template <class Calls>
    Action(Calls calls) : onContext(calls), onTarget(calls), written(calls) {}

    void operator()(CRenderContext& on) const { onContext(on); }
    void operator()(TargetPage& on) const { onTarget(on); }
    void operator()(ProgramPage& on) const { written(on); }

    // The three functions are set together, so asking one is enough.
    explicit operator bool() const { return bool(onContext); }

private:
    std::function<void(CRenderContext&)> onContext;
    std::function<void(TargetPage&)>     onTarget;
    std::function<void(ProgramPage&)>    written;
};

// Starts with the null objects, not null pointers, so that unchosen paint can be pushed like any
// other.
struct Paint {
    CPtr<const CGDIBrush> brush = CGDIBrush::GetNull();
    CPtr<const CGDIPen>   pen = CGDIPen::GetNull(), edge = CGDIPen::GetNull();
};

template <class On>
void Push(On& on, const Paint& paint) {
    on.PushBrush(paint.brush.get());
    on.PushPen(paint.pen.get());
    on.PushEdge(paint.edge.get());
}

// Takes off in the reverse order of Push.
template <class On>
void PopPaint(On& on) {
    on.PopEdge();
    on.PopPen();
    on.PopBrush();
}

} // namespace

// What is pushed around an object, or around all of them
class RandomPage::Surroundings : protected RandomPaint {
public:
    using RandomPaint::RandomPaint;

    // What lies around the whole page, drawn as number 0. It counts as holding the rest, so that a
    // warp may span the paper, but not as outermost, which rules out a blend background and a
    // transform that is set. The box comes first, because the surroundings are measured by it.
    Surroundings(int seed, const Names& leftOut, std::vector<std::string>& traits)
        : RandomPaint(seed, 0, leftOut, traits) {
        box          = CRect(10 * point, 20 * point, 180 * point, 190 * point);
        holdsTheRest = true;
        AddSurroundings(false);
        paint.brush = MakeBrush();
        paint.pen   = MakePen();
    }

    bool HoldsTheRest() const { return holdsTheRest; }
    bool IsWarped() const { return warped; }
    bool IsLayered() const { return layered; }
    bool LeavesFills() const { return leavesFills; }

    // Paint goes on after the steps and comes off before them, so pushes and pops nest properly.
    template <class On, class Inside>
    void DrawInside(On& on, Inside inside) const {
        for (const Step& step : steps)
            step.push(on);
        Push(on, paint);
        inside();
        PopPaint(on);
        for (auto step = steps.rbegin(); step != steps.rend(); ++step)
            step->pop(on);
    }

protected:
    // The pop must undo just what the push did, since steps are unwound one by one.
    struct Step {
        Action push, pop;
    };

    void AddTransform(const std::string& trait, int percent, bool sets = false) {
        const std::string kind = Choose(
            trait, percent, {"turn", "quarter", "mirror", "skew", "stretch", "shrink", "away", "collapse"});
        if (kind.empty())
            return;
        const int          away   = (warped ? 10 : 80) * point; // far from its warp all collapses
        // Angles are in hundredths of a degree: a turn lies between 5 and 355 degrees, a quarter
        // is 90, 180 or 270. What is left at the end is the mirror, whose axis is drawn by lot.
        const T2DLtGeneral change = kind == "turn"       ? T2DLtGeneral(T2DLtRotate(Between(500, 35500)))
                                    : kind == "quarter"  ? T2DLtGeneral(T2DLtRotate(9000 * Between(1, 3)))
                                    : kind == "skew"     ? T2DLtGeneral(T2DLtShearX(0.5))
                                    : kind == "stretch"  ? T2DLtScale(1.3, 0.6)
                                    : kind == "shrink"   ? T2DLtScale(0.6)
                                    : kind == "away"     ? T2DLtGeneral(T2DLtTranslate(-away, away))
                                    : kind == "collapse" ? T2DLtScale(1, 0)
                                    : random() % 2       ? T2DLtScale(-1, 1)
                                                         : T2DLtScale(1, -1);
        // Bitmaps have the edges of pictures on whole pixels, which counts where they are long.
        CPoint centre = At(0.5, 0.5);
        // Integer division cuts the centre down to a whole point, so 2.6 points become 2. This is
        // done only for a box wider than the paper.
        if (box.Width() > paper.Width())
            centre = {centre.x / point * point, centre.y / point * point};
        // Moves the centre to the origin, changes, and moves it back, so that the box is changed
        // in place.
        const T2DLtGeneral about =
            T2DLtTranslate(-centre.x, -centre.y) + change + T2DLtTranslate(centre.x, centre.y);
        // Setting replaces whatever transform was there, and its pop sets the identity. It is
        // therefore allowed only for the first transform of an outermost object, which has no
        // other around it.
        if (sets && Has(trait + " set", 30))
            steps.push_back({[=](auto& on) { on.SetWorldTransform(about); },
                             [](auto& on) { on.SetWorldTransform(T2DLtGeneral()); }});
        else
            steps.push_back(
                {[=](auto& on) { on.PushWorldTransform(about); }, [](auto& on) { on.PopWorldTransform(); }});
    }

    // Of a context they narrow each other, of a target they add up.
    void AddPixelClip(const std::string& trait) {
        if (!Has(trait, 4))
            return;
        // A context is given the address of a clip, and a deque keeps the addresses of its
        // elements when one is added at the end. The shared pointer lets the push and the pop,
        // which are separate lambdas, reach the same clips.
        const auto clips = std::make_shared<std::deque<CClip>>(); // of the contexts that are drawn on
        // The clip is made while drawing, as its region depends on the view transform of what is
        // drawn on. It is removed only after PopClip.
        steps.push_back({[=, part = CRect(At(0.15, 0.1), At(0.8, 0.75))](auto& on) {
            on.PushClip(&clips->emplace_back(on.GetViewTransform().ApplyToMaxRect(part)));
                         },
                         [=](auto& on) { on.PopClip(), clips->pop_back(); }});
    }

    void AddClip(const std::string& trait, int percent) {
        const std::string kind =
            Choose(trait, percent, {"box", "star", "ring", "disc", "letters", "off the page", "nothing"});
        if (kind.empty())
            return;
        const CRect part(At(0.15, 0.1), At(0.8, 0.75));
        const int   mode   = Has(trait + " winding", 40) ? WINDING : ALTERNATE;
        const auto  ragged = Has(trait + " ragged", 12) ? MakeInkStroke(10 * point) : nullptr;
        // The parameters below get a bare pointer to the ragged style, so it is kept here for as
        // long as the steps may be played.
        styles.push_back(ragged);
        const ClipParameters how(ragged.get(), Has(trait + " soft", 25) ? 10 * point : 0, mode);
        const Action         pop = [](auto& on) { on.PopClipArea(); };
        if (kind == "ring" || kind == "disc" || kind == "letters") {
            T2DPolyCurve area = kind == "letters" ? MakeLetters(part) : MakeRing();
            // The smaller oval is the last of the ring; without it the larger one is a full disc.
            if (kind == "disc")
                area.curves.pop_back();
            // The parameters are captured by value, so the address passed on is that of the
            // lambda's own copy. The same holds for the polygons below.
            steps.push_back({[=](auto& on) { on.PushClipCurveArea(area, &how); }, pop});
            return;
        }
        const CRect          away(part.TopLeft() + CSize(300 * point, 0), part.Size());
        // "nothing" is a polygon without points, "box" is the part itself, and what remains is the
        // box moved 300 points to the right.
        const T2DPolyPolygon shape = kind == "star"      ? MakeStar()
                                     : kind == "nothing" ? T2DPolyPolygon()
                                                         : T2DPolyPolygon(kind == "box" ? part : away);
        steps.push_back({[=](auto& on) { on.PushClipArea(&shape.points, &shape.counts, &how); }, pop});
    }

    // The order of the blocks is the order of nesting: what is added first lies outermost. A
    // transform and a clip stand on either side of the warp, so both orders of combining them are
    // drawn.
    void AddSurroundings(bool outermost) {
        if (Has("layer", 10)) {
            layered = true;
            steps.push_back(
                {[](auto& on) { on.BeginLayer(u"Layer", true, true); }, [](auto& on) { on.EndLayer(); }});
        }
        if (outermost && holdsTheRest && Has("blend background", 20)) // a context has only one
            steps.push_back({[](auto& on) { on.PushBlendBackground(CRect()); },
                             [](auto& on) { on.PopBlendBackground(false); }});
        AddPixelClip(outermost ? "pixel clip" : "nested pixel clip");
        AddTransform("outer transform", 40, outermost);
        if (Has("group", 8)) {
            // Without a kind, the group has only its opacity.
            const std::string        kind = Choose("group kind", 40, {"knockout", "isolated", "both"});
            const RenderContextLayer group{.opacity          = 150,
                                           .knockout         = kind == "knockout" || kind == "both",
                                           .isolatedBlending = kind == "isolated" || kind == "both"};
            steps.push_back({[=](auto& on) { on.PushLayer(group); }, [](auto& on) { on.PopLayer(); }});
        }
        AddClip(warped ? "warped clip" : "outer clip", 15);
        const bool warps = Has("warp", 22);
        // Up to here `warped` told only of a warp further out; from here on it counts this one
        // too, so the inner clip and transform are chosen for warped ground.
        warped |= warps;
        if (warps) {
            // A warp that will hold other objects has to reach over the whole paper; one for a
            // single object needs only its box. Either way a margin of 15 points is added.
            CRect around =
                holdsTheRest && box.Width() < paper.Width() ? paper : box; // what lies beyond collapses
            around.InflateRect(15 * point, 15 * point);
            const int  envelope = Between(0, 7);
            // Fills stay unbent by chance, or whenever bent ones are left out.
            const bool ofFills  = !Has("unbent fills", 40) && !IsLeftOut("bent fills");
            const auto mesh     = MakeWarp(around, envelope, ofFills, Has("warp of lines", 40));
            // Stays true once any warp around leaves fills, for the border in ChooseCall to look
            // at.
            leavesFills |= !ofFills;
            steps.push_back({[=](auto& on) { on.PushMesh(mesh.get()); }, [](auto& on) { on.PopMesh(); }});
        }
        AddTransform("inner transform", 20);
        AddClip(warped ? "warped clip" : "inner clip", 15);
        if (Has("recolour", 8))
            steps.push_back({[colour = MakeColour("recolour")](auto& on) { on.PushReColour(colour.get()); },
                             [](auto& on) { on.PopReColour(); }});
        if (Has("brightness", 5))
            steps.push_back(
                {[change = CColourAttributes(30, 20)](auto& on) { on.PushColourAttributes(&change); },
                 [](auto& on) { on.PopColourAttributes(); }});
        if (Has("key", 6)) {
            CTransparencyAttributes key;
            key.SetTransparencyColour(keyColour);
            steps.push_back({[=](auto& on) { on.PushTransparencyAttributes(&key); },
                             [](auto& on) { on.PopTransparencyAttributes(); }});
        }
        if (Has("paper", 4)) {
            // The texture is owned by the lambda that pushes it, whose captures keep it as long as
            // the step.
            const auto texture = MakePtr<CFillBitmap>();
            texture->SetBitmapForFill(ChoosePicture("paper"));
            texture->SetDefaultControls(box);
            texture->SetShade(Has("paper as it comes", 50) ? 0 : 255);
            steps.push_back({[=](auto& on) { on.PushPaperTexture(texture.get(), 0); },
                             [](auto& on) { on.PopPaperTexture(); }});
        }
    }

    // The five lines cross each other, so the middle is a hole with ALTERNATE and filled with
    // WINDING. The last corner repeats the first.
    T2DPolyPolygon MakeStar() const {
        T2DArrayPoint corners;
        for (const CPoint corner : {At(.5, 0), At(.85, 1), At(0, .35), At(1, .35), At(.15, 1), At(.5, 0)})
            corners.push_back(corner);
        return corners;
    }

    T2DPolyCurve MakeRing() const { // both ways round are the same, so the hole is the fill mode's
        T2DPolyCurve ring;
        // The larger oval must come first, as the disc in AddClip is made by dropping the last
        // one.
        for (const double share : {0.5, 0.2}) {
            T2DCurve oval;
            oval.AppendEllipse(T2DDblSize(box.Width() * share, box.Height() * share), 0, 36000, At(.5, .5),
                               true);
            ring.Add(oval);
        }
        return ring;
    }

    bool                          holdsTheRest = false; // what comes later is drawn inside
    bool                          leavesFills  = false; // one of its warps does
    // Pushed from first to last, popped from last to first.
    std::vector<Step>             steps;
    std::vector<CPtr<CLineStyle>> styles; // that they borrow
    Paint                         paint;
};

class RandomPage::Object : public Surroundings {
public:
    // Borrows: it may be drawn with what was pushed before the page was rendered.
    Object(int seed, int number, const Names& leftOut, std::vector<std::string>& traits, bool outermost,
           bool borrows, const Surroundings* outer)
        : Surroundings(seed, number, leftOut, traits) {
        // Taken over from the holder before anything is chosen, because the transforms, clips and
        // calls below depend on them.
        warped      = outer && outer->IsWarped();
        layered     = outer && outer->IsLayered();
        leavesFills = outer && outer->LeavesFills();
        // If the answer is no, the call stays empty and Draw returns at once. It does not hold the
        // rest either, so the later objects are still drawn.
        if (!Has("object", 100))
            return;
        // With a corner at 85 points at most and a side of up to 100, a box ends at 185 points or
        // before.
        const CPoint corner(Between(15, 85) * point, Between(15, 85) * point);
        box = CRect(corner, CSize(Between(60, 100) * point, Between(60, 100) * point));
        // Grows to the right and downwards only, so the top left corner stays on the page. Under a
        // warp from outside it is not done.
        if (!warped && Has("hangs off the page", 5))
            box.InflateRect(0, 0, 4000 * point, 4000 * point);
        holdsTheRest = Has("holds the rest", 25);
        AddSurroundings(outermost);
        // What is borrowed may be a gradient.
        ownPaint = !borrows || !Has("borrowed paint", 50) || (warped && IsLeftOut("bent gradients"));
        // Without paint of its own the object pushes none, and its call is drawn with what is
        // already there.
        if (ownPaint) {
            paint.brush = MakeBrush();
            paint.pen   = MakePen();
            if (Has("edge", 4))
                paint.edge = MakePtr<CGDIPen>(CFill::GetNull(), MakeInkStroke(10 * point).get());
        }
        fillMode = Has("winding", 40) ? WINDING : ALTERNATE;
        // Comes after the paint, since text looks at the width of the pen and a recorded drawing
        // captures the paint.
        ChooseCall();
        // RubOut wraps the chosen call, so it must follow ChooseCall.
        if (outermost && !holdsTheRest && !layered && Has("rubber blend", 8)) // in a background of its own
            RubOut();
    }

    // What `rest` draws comes inside its surroundings.
    template <class On>
    void Draw(On& on, const std::function<void()>& rest) const {
        if (!call)
            return;
        for (const Step& step : steps)
            step.push(on);
        // Puts the former fill mode back, so that it does not reach the objects drawn afterwards.
        const auto drawOwn = [&] {
            const int previous = on.SetPolyFillMode(fillMode);
            call(on);
            on.SetPolyFillMode(previous);
        };
        if (ownPaint)
            Push(on, paint);
        drawOwn();
        if (ownPaint)
            PopPaint(on);
        // The object's own paint is off by now but its steps are still on: later objects share its
        // transforms, clips and warps, not its brush and pens.
        if (holdsTheRest)
            rest();
        for (auto step = steps.rbegin(); step != steps.rend(); ++step)
            step->pop(on);
    }

private:
    // A part of what the call draws, with a soft edge
    void RubOut() {
        CFillSolid eraser;
        eraser.SetBlendMode(Fill::Erase);
        const Paint          rubber{MakePtr<CGDIBrush>(&eraser, nullptr)};
        const T2DPolyPolygon area(CRect(At(0.3, 0.2), At(1.2, 0.8)));
        // The old call is captured by value before it is replaced; calling the member instead
        // would make the action call itself without end. The box is copied by name too, since a
        // plain mention would capture `this`.
        call = [=, draw = call, soft = ClipParameters(nullptr, 15 * point, ALTERNATE), all = box](auto& on) {
            on.PushBlendBackground(CRect());
            draw(on);
            // The area reaches from 0.3 to 1.2 of the width, past the right side, so the soft edge
            // crosses the drawing on the left while the right side is well inside.
            on.PushClipArea(&area.points, &area.counts, &soft);
            Push(on, rubber);
            on.Rectangle(all);
            PopPaint(on);
            on.PopClipArea();
            on.PopBlendBackground(false);
        };
    }

    void ChooseCall() {
        // Names given twice or three times are there to come up more often. If no kind is chosen,
        // a rectangle is drawn at the end.
        const std::string kind = Choose(
            "call", 92, {"ellipse", "pie",     "star",          "ring",    "wave",    "lines",   "line",
                         "outline", "text",    "text",          "picture", "picture", "picture", "polygon",
                         "corners", "corners", "empty polygon", "wmf",     "own",     "border"});
        // The kind is still chosen, and decides whether the frame may get one of the odd boxes
        // below.
        const bool isFramed = Has("tiled frame", 6); // in place of that call
        CRect      rect     = box;
        if (kind == "picture" || kind == "wmf" || kind == "ellipse" || kind.empty()) {
            // Swapped sides give a box of negative width or height, "flat" one of no height, and
            // "vast" one that is 400 points wider.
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
        if (isFramed) {
            CFrameParams frame;
            frame.portal       = CRect(30, 25, 66, 55);
            frame.logicalUnits = T2DLtScale(2 * point / 3.); // half a pixel is wherever a reader has it
            frame.cutoutCentre = Has("hollow frame", 50);
            // The picture is chosen here and captured, not while drawing, so that each target gets
            // the same one.
            call               = [=, picture = ChoosePicture("framed")](auto& on) {
                on.DrawTiledFrame(picture.get(), rect, CString(), frame);
            };
        } else if (kind == "ellipse" || kind == "pie") {
            call = [=](auto& on) { on.Ellipse(rect, 3000, kind == "pie" ? 27000 : 36000); };
        } else if (kind == "star") {
            call = [star = MakeStar()](auto& on) { on.PolyPolygon(star); };
        } else if (kind == "polygon") {
            call = [star = MakeStar()](auto& on) { on.Polygon(star.points); };
        } else if (kind == "empty polygon") {
            call = [](auto& on) { on.Polygon(T2DArrayPoint()); };
        } else if (kind == "corners") { // the first one is not repeated
            T2DArrayPoint corners;
            for (const CPoint corner : {At(0, .1), At(.9, 0), At(1, .8), At(.5, 1), At(.1, .9)})
                corners.push_back(corner);
            // Keeps the first three to five corners of the list.
            corners.resize(Between(3, 5));
            // The same corners go out either as a polygon or as the only part of a poly-polygon,
            // with their number as its single count.
            call = [=, several = Has("several", 40)](auto& on) {
                if (several)
                    on.PolyPolygon(T2DPolyPolygon(corners, {int(corners.size())}));
                else
                    on.Polygon(corners);
            };
        } else if (kind == "ring") {
            call = [ring = MakeRing()](auto& on) { on.PolyCurve(ring); };
        } else if (kind == "outline") {
            T2DPolyPolyCurve outline;
            outline.Add(MakePtr<T2DPolyCurve>(MakeRing()));
            outline.Add(MakePtr<T2DPolyCurve>());
            // The second curve was added empty and gets its rectangle here, through the outline.
            outline.curves.back()->AddRect(CRect(At(0.6, 0.6), At(1, 1)));
            call = [=](auto& on) { on.DrawOutline(outline); };
        } else if (kind == "wave") {
            T2DCurve wave;
            // Either way the cubic starts at (0, 0.7); with the corner, a straight line leads up
            // to that point.
            if (Has("corner beside a curve", 50)) {
                wave.StartCurve(At(0.8, 1));
                wave.AddLine(At(0, 0.7));
            } else {
                wave.StartCurve(At(0, 0.7));
            }
            // The control points lie half a box above and below, so that the curve swings both
            // ways.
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
            // The counts divide the five points into one line through three and one through two.
            call = [=](auto& on) { on.PolyPolyline(points, CArray<int>{3, 2}); };
        } else if (kind == "line") {
            call = [from = At(0, .2), to = At(.9, .8)](auto& on) { on.LineTo(from, to); };
        } else if (kind == "text") {
            // The letters are three fifths of the box high: 60 points for a box of 100.
            CGDIFont font     = MakeFont(u"Liberation Sans", box.Height() * 3 / 5, true);
            font.lfUnderline  = Has("underline", 40);
            // Font angles are in tenths of a degree, so 250 leans the text by 25 degrees. Both
            // fields are kept equal.
            font.lfEscapement = font.lfOrientation = Has("escapement", 30) ? 250 : 0;
            const std::string script = Choose("script", 25, {"Hebrew", "mixed"}); // from right to left
            // In PDF the line of a letter may lie over the next one, and Ghostscript lacks the tip that a
            // very wide line has at the sharp corner in an A.
            const bool    wide  = paint.pen && paint.pen->GetLineStyle()->GetWidth() >= 40 * point;
            // A script goes before the width of the pen; only without one does a wide pen shorten
            // the word.
            const CString words = script == "Hebrew"  ? u"שלום"
                                  : script == "mixed" ? u"A של"
                                  : wide              ? u"g"
                                                      : u"Ago";
            call                = [=, at = At(0, 0.7)](auto& on) {
                on.PushFont(&font);
                on.TextOutW(at, words);
                on.PopFont();
            };
        } else if (kind == "picture") {
            // Shade and flag are set for each picture, also when they are 0 and false, and the
            // flag is switched off again afterwards.
            call = [=, picture = ChoosePicture("picture"), shade = Has("shade", 15) ? 45 : 0,
                    byBrush = Has("recoloured by the brush", 15)](auto& on) {
                on.PushShade(shade);
                on.SetRCFlag(RC_Flags::RecolourBitmaps, byBrush);
                on.DrawBitmap(picture.get(), rect);
                on.SetRCFlag(RC_Flags::RecolourBitmaps, false);
                on.PopShade();
            };
        } else if (kind == "wmf") {
            call = [=, art = MakeClipArt(), whole = Has("in one piece", 30)](auto& on) {
                // The former mode is restored, so that a later metafile does not inherit it.
                const RC_PicMode previous = on.SetPicMode(whole ? RC_PicMode::Whole : RC_PicMode::Records);
                on.PlayMetaFile(art.get(), rect);
                on.SetPicMode(previous);
            };
        } else if (kind == "own") {
            // The paint is copied into the action and pushed again on the recorder, inside the
            // recording.
            call = [=, own = paint, star = MakeStar(), part = CRect(At(.5, .5), At(1, 1))](auto& on) {
                PlayRecorded(on, rect, [&](auto& recorder) {
                    Push(recorder, own);
                    recorder.PolyPolygon(star);
                    recorder.Ellipse(part);
                    PopPaint(recorder);
                });
            };
        } else if (kind == "border" && !(leavesFills && IsLeftOut("moved border"))) {
            // Where a warp leaves fills unbent and "moved border" is left out, this branch is
            // passed over and the rectangle below is drawn.
            call = [=](auto& on) {
                on.DrawTiledBorder(GetMoulding(), rect, Moulding::sides, 24 * point, nullptr,
                                   BorderFlags::AllSides);
            };
        } else {
            call = [=](auto& on) { on.Rectangle(rect); };
        }
    }

    bool   ownPaint = true;
    int    fillMode = ALTERNATE;
    // Empty if the object was left out; Draw tests it.
    Action call;
};

// Chooses the surroundings first, then the objects in order, since each must know the nearest one
// before it that holds the rest. An object copies what it needs from that holder, so the pointer
// is used only during construction.
RandomPage::RandomPage(int seed, Names without) : leftOut(std::move(without)) {
    struct : Chance {
        using Chance::Chance, Chance::Has;
    } chance(seed, 0, leftOut, traits);
    if (chance.Has("pushed before", 30))
        around = std::make_unique<Surroundings>(seed, leftOut, traits);
    // Splits the page after the second object: the first part has objects 0 and 1, the second 2
    // and 3.
    if (chance.Has("in two goes", 15))
        firstOfSecondPart = 2;
    const Surroundings* outer = around.get();
    // Numbers start at 1, as 0 stands for the page as a whole.
    for (int number = 1; number <= objectCount; ++number) {
        objects.push_back(
            std::make_unique<Object>(seed, number, leftOut, traits, !outer, around != nullptr, outer));
        if (objects.back()->HoldsTheRest())
            outer = objects.back().get();
    }
    // Names are matched by their parts, so "group" also finds a trait that merely contains it.
    hasGroups = HasTrait("group") || HasTrait("clip soft") || HasTrait("=tiles") || HasTrait("paper");
    if (HasTrait("blend")) { // a second part would lie on paper of its own
        around.reset();
        // With 0 the first part is empty and the second runs over all objects, which makes a
        // single part.
        firstOfSecondPart = 0;
    }
}

// Defined here, where Surroundings and Object are complete, as the owning pointers need that to
// delete them.
RandomPage::~RandomPage() = default;

bool RandomPage::HasTrait(const std::string& name) const {
    return std::ranges::any_of(traits, [&](auto& trait) { return trait.find(name) != trait.npos; });
}

template <class On>
void RandomPage::DrawWhole(On& on) const {
    // Each part that is not empty is rendered by itself. Surroundings from before the page stay
    // pushed across both parts.
    const auto render = [&] {
        for (const auto& [first, end] :
             {std::pair(size_t(0), firstOfSecondPart), std::pair(firstOfSecondPart, objects.size())})
            if (first < end)
                RenderPart(on, [&](auto& part) { DrawBetween(first, end, part); });
    };
    if (around)
        around->DrawInside(on, render);
    else
        render();
}

void RandomPage::RenderOn(CRenderContext& context) { DrawWhole(context); }
void RandomPage::Draw(TargetPage& target) { DrawWhole(target); }
void RandomPage::Write(ProgramPage& program) const { DrawWhole(program); }

// Draws the objects from `first` up to `end`, nesting where one holds the rest. If the second of
// four does, the first is drawn alone, and the third and fourth are drawn from within the second.
// The limit applies inside as well, so a holder never draws objects of the next part.
template <class On>
void RandomPage::DrawBetween(size_t first, size_t end, On& on) const {
    // A named std::function, because the lambda has to call itself.
    const std::function<void(size_t)> drawFrom = [&](size_t i) {
        for (; i < end && !on.AbortDraw(); ++i) {
            objects[i]->Draw(on, [&] { drawFrom(i + 1); });
            // The later objects were drawn inside this one already; going on would draw them
            // twice.
            if (objects[i]->HoldsTheRest())
                return;
        }
    };
    drawFrom(first);
}

} // namespace test
