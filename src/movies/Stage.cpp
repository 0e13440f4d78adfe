/*
 * Plays a movie frame by frame, passes the mouse and keys on to its instances and scripts, and
 * paints the result. A frame or an input first reaches the tree of instances, and then RunTasks
 * works off the scripts queued in the shared Performance. Hover keeps track of the instance under
 * the mouse, while pressed holds the one that the button went down on. Draw walks the tree with a
 * Painter, which pays for its work out of a budget; once that is spent the movie freezes, and a
 * frozen one takes no more frames or input.
 */
#include "src/movies/Stage.h"

#include "src/rendertarget/BitmapRenderTarget.h"

#include <algorithm>

namespace TovixGDI::player {

// The root is created from performance, so performance has to stay declared before root in the
// class.
Stage::Stage(TovixSWF::Movie movie)
    : performance(std::move(movie)), root(Instance::CreateRoot(performance)) {}

// ---- Frames

void Stage::RunTasks() {
    while (!IsFrozen() && !(performance.urgentTasks.empty() && performance.tasks.empty())) {
        // The queue is chosen anew for each task, so an urgent one that a script adds runs before
        // the ordinary ones still waiting.
        auto& queue = performance.urgentTasks.empty() ? performance.tasks : performance.urgentTasks;
        // A copy, taken off the queue before it runs, because the script may add tasks to the same
        // queue.
        const Performance::Task task = queue.front();
        queue.pop_front();
        if (task.handler.empty())
            performance.machine.Run(task.code, *task.clip);
        else
            performance.machine.RunHandler(*task.clip, task.handler);
    }
    for (Instance* const field : performance.fields)
        if (!IsFrozen())
            field->UpdateField();
    if (!IsFrozen()) {
        // The allowance is filled up only here, after tasks and fields are done, so one round of
        // scripts has to live on it as a whole. A movie that froze on the way gets no more.
        performance.workLeft = performance.allowance;
        performance.machine.Refresh({root, hovered, pressed});
    }
}

void Stage::Advance() {
    if (IsFrozen())
        return;
    root->Advance();
    GetMachine().RunTimers();
    RunTasks();
    // What lies under a still mouse may have moved or gone, so it is looked up again once the
    // scripts have run. The second RunTasks runs what Hover's notices have queued, within the same
    // frame.
    if (mouse && performance.changed && !IsFrozen()) {
        Hover();
        RunTasks();
    }
}

// ---- The mouse and the keys

void Stage::Hover() {
    // Needs a known mouse position; the callers see to that.
    Instance* const now = root->visible ? root->Pick(*mouse, {}) : nullptr;
    Instance* const old = std::exchange(hovered, now);
    if (now == old)
        return;
    // While the button is down, only the pressed instance hears of the mouse, as it leaves or
    // comes back. Others get no roll over or roll out, though hovered does change; PressMouse
    // makes up for it on release.
    if (mouseIsDown) {
        if (pressed && (pressed == now || pressed == old)) {
            pressed->Notify(pressed == now ? TovixSWF::ClipDragOver : TovixSWF::ClipDragOut);
            pressed->SetButtonState(pressed == now ? TovixSWF::Button::Down : TovixSWF::Button::Over);
        }
        return;
    }
    if (old) {
        old->Notify(TovixSWF::ClipRollOut);
        old->SetButtonState(TovixSWF::Button::Up);
    }
    if (now) {
        now->Notify(TovixSWF::ClipRollOver);
        now->SetButtonState(TovixSWF::Button::Over);
    }
}

void Stage::MoveMouse(T2DDblPoint point) {
    if (IsFrozen())
        return;
    mouse = point;
    GetMachine().MoveMouse(point);
    root->NotifyAll(TovixSWF::ClipMouseMove);
    GetMachine().Tell(u"Mouse", u"onMouseMove");
    Hover();
    RunTasks();
}

void Stage::PressMouse(bool down) {
    // Repeats are dropped: a second down without an up between them changes nothing.
    if (IsFrozen() || std::exchange(mouseIsDown, down) == down)
        return;
    root->NotifyAll(down ? TovixSWF::ClipMouseDown : TovixSWF::ClipMouseUp);
    GetMachine().Tell(u"Mouse", down ? u"onMouseDown" : u"onMouseUp");
    // On the way down, pressed becomes what lies under the mouse, perhaps nothing. On the way up
    // it is cleared, and held is the instance that now has to be told, according to whether the
    // mouse is still over it.
    Instance* const held = std::exchange(pressed, down ? hovered : nullptr);
    if (pressed) {
        pressed->Notify(TovixSWF::ClipPress);
        pressed->SetButtonState(TovixSWF::Button::Down);
    } else if (held) {
        held->Notify(held == hovered ? TovixSWF::ClipRelease : TovixSWF::ClipReleaseOutside);
        held->SetButtonState(held == hovered ? TovixSWF::Button::Over : TovixSWF::Button::Up);
    }
    if (!down && held != hovered && mouse) {
        // With the button pressed on A and let go over B, A has had its release outside, but B was
        // passed over in silence. Clearing hovered makes Hover see B as new and send it the roll
        // over.
        hovered = nullptr; // what lies there has not heard of the mouse yet
        Hover();
    }
    RunTasks();
}

void Stage::PressKey(bool down, int code) {
    if (IsFrozen())
        return;
    GetMachine().PressKey(down, code);
    root->NotifyAll(down ? TovixSWF::ClipKeyDown : TovixSWF::ClipKeyUp);
    GetMachine().Tell(u"Key", down ? u"onKeyDown" : u"onKeyUp");
    // Comes after the key down notices, and only for a key with a code.
    if (down && code)
        root->NotifyAll(TovixSWF::ClipKeyPress, code);
    RunTasks();
}

// ---- Drawing

class Stage::Painter {
public:
    Painter(Stage& stage, BitmapRenderTarget& target, const T2DLtGeneral& toPixels)
        : stage(stage), target(target), toPixels(toPixels), canvas(target.GetDeviceClipRect()) {}

    void Draw(Instance& instance, const T2DLtGeneral& outward, const TovixSWF::ColourTransform& outer) {
        const T2DLtGeneral              all     = instance.matrix + outward;
        const TovixSWF::ColourTransform colours = instance.colours + outer;
        // Alpha is multiplied and then added to, so with neither part above 0 nothing can show. A
        // mask is not drawn itself; it takes effect through PushMask.
        if (!instance.visible || instance.IsMask() || (colours.multiply[3] <= 0 && colours.add[3] <= 0))
            return;
        Instance* const mask = instance.GetMask();
        // The mask hangs elsewhere in the tree, so it is placed by its own surroundings and not by
        // those of this instance.
        if (mask)
            PushMask(*mask, mask->GetOutward() + toPixels);
        DrawBlended(instance, all, colours);
        if (mask)
            PopMask();
    }

    // A node costs 1, and so do 64 pixels. A few bytes can ask for a large shape very many times.
    int64_t workLeft = 40'000'000;

private:
    static constexpr double MaskUnits  = 64;      // in a pixel
    static constexpr double Farthest   = 1 << 23; // pixels
    static constexpr int    MostMasks  = 64;
    static constexpr int    MostGroups = 16; // each is as large as the picture

    void DrawBlended(Instance& instance, const T2DLtGeneral& all, TovixSWF::ColourTransform colours) {
        if (instance.blend <= TovixSWF::Blend::Plain)
            return DrawContent(instance, all, colours);
        constexpr int ofGroup = 500;
        // These two work on the whole picture of their holder, not just where the instance lies,
        // so their group covers the canvas. For 320 by 240 pixels a group costs 500 + 76800 / 16 =
        // 5300.
        const bool    reachesUp =
            instance.blend == TovixSWF::Blend::Alpha || instance.blend == TovixSWF::Blend::Erase;
        const CRect area = reachesUp ? canvas : GetArea(instance, all);
        workLeft -= ofGroup + int64_t(area.Width()) * area.Height() / 16;
        if (workLeft < 0 || area.IsRectEmpty() ||
            (reachesUp && !groups)) // both change the picture of what holds them
            return;
        const auto push = [&](Fill::BlendMode mode, bool isolated) {
            target.PushTransparencyGroup(area, {.blendMode = mode, .isolated = isolated});
            // The group is pushed even beyond the limit, so that the loop at the end pops as many
            // as were pushed. The spent budget keeps content from being drawn into it.
            if (++groups > MostGroups)
                workLeft = -1;
        };
        const int before = groups;
        if (instance.blend == TovixSWF::Blend::Subtract) {
            // Darken inside this group leaves the lesser of backdrop and instance, and the
            // difference takes that off the backdrop. 200 under 50 gives 200 - 50 = 150; 200 under
            // 230 gives 200 - 200 = 0, never less.
            push(Fill::Difference, false); // from the lesser of both
        } else if (instance.blend == TovixSWF::Blend::Alpha) {
            // The filled canvas loses the instance through the inner erasing group, and what is
            // left erases the backdrop. Where the instance has an alpha of a quarter, three
            // quarters are erased and a quarter stays.
            push(Fill::Erase, true); // all but the instance
            target.SetViewTransform({});
            target.DrawRectangle(canvas, CGDIBrush::CreateSolidBrush(0, 255).get(), nullptr);
        } else if (instance.blend == TovixSWF::Blend::Invert) {
            // Turns every colour white and keeps the alpha, as 256 multiplies by one. The
            // difference from white then inverts: 200 becomes 55.
            colours = colours + TovixSWF::ColourTransform{{0, 0, 0, 256}, {255, 255, 255, 0}};
        }
        push(ModeOf(instance.blend), true);
        DrawContent(instance, all, colours);
        for (; groups > before; --groups)
            target.PopTransparencyGroup();
    }

    // For Subtract and Alpha this is the inner of their two groups; DrawBlended has pushed the
    // outer one already.
    static Fill::BlendMode ModeOf(TovixSWF::Blend blend) {
        switch (blend) {
        case TovixSWF::Blend::Multiply:
            return Fill::Multiply;
        case TovixSWF::Blend::Screen:
        case TovixSWF::Blend::Add: // the nearest there is
            return Fill::Screen;
        case TovixSWF::Blend::Lighten:
            return Fill::Lighten;
        case TovixSWF::Blend::Darken:
        case TovixSWF::Blend::Subtract:
            return Fill::Darken;
        case TovixSWF::Blend::Difference:
        case TovixSWF::Blend::Invert:
            return Fill::Difference;
        case TovixSWF::Blend::Alpha:
        case TovixSWF::Blend::Erase:
            return Fill::Erase;
        case TovixSWF::Blend::Overlay:
            return Fill::Overlay;
        case TovixSWF::Blend::HardLight:
            return Fill::HardLight;
        default:
            return Fill::Normal;
        }
    }

    void DrawContent(Instance& instance, const T2DLtGeneral& all, const TovixSWF::ColourTransform& colours) {
        const std::span<Figures::Piece> pieces = instance.GetPieces();
        // Making the pieces may itself have taken work, which is charged here before any is drawn.
        workLeft -= 16 * stage.performance.figures.TakeWork();
        for (Figures::Piece& piece : pieces)
            if (workLeft >= 0)
                Draw(piece, piece.toTwips + all, colours);

        std::vector<int> maskEnds;
        for (const auto& [depth, child] : instance.GetChildren()) {
            // A mask at depth 3 with a clipDepth of 7 holds for the children up to 7 and is popped
            // before the one at 8. This relies on children coming in order of depth.
            for (; !maskEnds.empty() && maskEnds.back() < depth; maskEnds.pop_back())
                PopMask();
            if (workLeft < 0)
                break;
            if (!child->clipDepth) {
                Draw(*child, all, colours);
            } else if (child->clipDepth > depth) {
                PushMask(*child, all);
                maskEnds.push_back(child->clipDepth);
            }
        }
        for (; !maskEnds.empty(); maskEnds.pop_back())
            PopMask();
    }

    // At least a pixel; 0 for a fill
    static double GetLineWidth(const Figures::Piece& piece, double scale) {
        // In the units of the piece: at 0.05 pixels to a unit, a line is at least 20 units wide.
        return piece.line ? std::max<double>(piece.line->width * Figures::UnitsPerTwip, 1 / scale) : 0;
    }

    // Of a line beyond the nodes, in pixels
    static double GetReach(const Figures::Piece& piece, const T2DLtGeneral& toPixels) {
        const double ofTip =
            piece.line && piece.line->join == TovixSWF::Line::MitreJoin ? piece.line->mitre : 1;
        // An estimate on the large side: it takes the full width, not half, and adds up the
        // matrix. A line of 20 units at a scale of 0.05 reaches 20 * (0.05 + 0.05) = 2 pixels.
        return GetLineWidth(piece, toPixels.ApplyTo(1.)) * std::max(ofTip, 1.) *
               (std::abs(toPixels.m11) + std::abs(toPixels.m12) + std::abs(toPixels.m21) +
                std::abs(toPixels.m22));
    }

    static T2DDblRect GetBox(const Figures::Piece& piece, const T2DLtGeneral& toPixels) {
        const double     reach = GetReach(piece, toPixels);
        const T2DDblRect box   = toPixels.ApplyToDRect(T2DDblRect(piece.box));
        // The rectangle takes left, right, top, bottom, in that order.
        return {box.left - reach, box.right + reach, box.top - reach, box.bottom + reach};
    }

    // All that shows of an instance
    CRect GetArea(Instance& instance, const T2DLtGeneral& all) {
        CRect area;
        for (const Figures::Piece& piece : instance.GetPieces())
            area.UnionRect(area, (GetBox(piece, piece.toTwips + all) & T2DDblRect(canvas)).RoundOut());
        workLeft -= 1 + int64_t(instance.GetPieces().size());
        // When the budget runs out the area is incomplete, but DrawBlended then returns without
        // using it.
        for (const auto& entry : instance.GetChildren())
            if (workLeft >= 0)
                area.UnionRect(area, GetArea(*entry.second, entry.second->matrix + all));
        return area;
    }

    // False: nothing of it can show.
    bool Charge(const Figures::Piece& piece, const T2DLtGeneral& toPixels) {
        const T2DDblRect box = GetBox(piece, toPixels), shown = box & T2DDblRect(canvas);
        const double     width = shown.right - shown.left, height = shown.bottom - shown.top;
        workLeft -= 4;
        // Written as a negated comparison so that a size that is not a number is turned away too.
        if (shown.IsEmpty() || !(box.right - box.left + box.bottom - box.top < Farthest))
            return false;
        // Each join of a line is as large as the line is wide, and a gradient works out its ramp anew.
        const double ofNode = 1 + (width + height) / 64 + (piece.line ? 4 + GetReach(piece, toPixels) : 0);
        // A shape with piece.fill, 10 nodes and 100 by 200 pixels showing has 1 + 300 / 64 = 5.69
        // for each node, and costs 80 + 56.9 + 20000 / 16, about 1386, besides the 4 above.
        workLeft -= int64_t((piece.fill ? 80 : 16) + double(piece.nodes) * ofNode +
                            width * height / (piece.fill ? 16 : 64));
        return workLeft >= 0;
    }

    void Draw(Figures::Piece& piece, const T2DLtGeneral& toPixels, const TovixSWF::ColourTransform& colours) {
        const double scale = toPixels.ApplyTo(1.), width = GetLineWidth(piece, scale);
        // A scale of 0 makes the least line width infinite; both tests keep such a piece from the
        // target.
        if (!Charge(piece, toPixels) || !(scale > 0 && width < 1 << 28))
            return;
        target.SetViewTransform(toPixels);
        target.SetPolygonFillMode(piece.winding ? RenderTargetFillMode::Winding
                                                : RenderTargetFillMode::Alternate);
        if (piece.line)
            target.DrawPolyCurve(piece.curves.get(), nullptr,
                                 stage.performance.figures.GetPen(piece, colours, width));
        else
            target.DrawPolyCurve(piece.curves.get(), stage.performance.figures.GetBrush(piece, colours),
                                 nullptr);
    }

    // Only fills mask.
    void Gather(Instance& instance, const T2DLtGeneral& outward,
                std::vector<std::pair<T2DPolyPolygon, bool>>& areas) {
        const T2DLtGeneral                    all    = instance.matrix + outward;
        const std::span<const Figures::Piece> pieces = instance.GetPieces();
        workLeft -= 16 * stage.performance.figures.TakeWork();
        for (const Figures::Piece& piece : pieces) {
            const T2DLtGeneral toPixels = piece.toTwips + all;
            if (--workLeft < 0 || piece.line || !Charge(piece, toPixels) ||
                (workLeft -= 16 * piece.nodes) < 0)
                continue;
            T2DPolyCurve curves;
            // A copy, since the transform would otherwise change the curves that the piece is
            // drawn with. The points end up in 64ths of a pixel.
            curves.curves = piece.curves->curves;
            curves.Transform(toPixels + T2DLtScale(MaskUnits));
            const CRect seen = T2DLtScale(MaskUnits).ApplyToMaxRect(canvas);
            curves.ExpandToDevice(&areas.emplace_back(T2DPolyPolygon(), piece.winding).first, MaskUnits / 8,
                                  0, &seen);
        }
        for (const auto& entry : instance.GetChildren())
            if (!entry.second->clipDepth)
                Gather(*entry.second, all, areas);
    }

    void PushMask(Instance& mask, const T2DLtGeneral& outward) {
        std::vector<std::pair<T2DPolyPolygon, bool>> areas;
        if (++masks > MostMasks)
            workLeft = -1;
        Gather(mask, outward, areas);
        T2DPolyPolygon all;
        for (auto& [area, winding] : areas) {
            // Several areas share the winding rule, where overlapping shapes of opposite direction
            // would cancel out, 1 - 1 = 0, and leave a hole. Turned the same way they add up to 2.
            // A single area keeps its own rule.
            if (areas.size() > 1 && (workLeft -= area.counts.size() * area.points.size() / 16) >= 0)
                area.Orient(1); // so that they add up
            all += area;
        }
        const bool winding = areas.size() != 1 || areas[0].second;
        // Takes the 64ths back to pixels. Draw sets its own transform for each piece, so this one
        // need not be undone.
        target.SetViewTransform(T2DLtScale(1 / MaskUnits));
        target.PushClipArea(all, {winding ? RenderTargetFillMode::Winding : RenderTargetFillMode::Alternate});
    }

    void PopMask() {
        --masks;
        target.PopClipArea();
    }

    Stage&              stage;
    BitmapRenderTarget& target;
    const T2DLtGeneral  toPixels; // from the stage
    const CRect         canvas;
    int                 masks = 0, groups = 0;
};

void Stage::Draw(BitmapRenderTarget& target, const T2DLtGeneral& toPixels) {
    Painter painter(*this, target, toPixels);
    painter.Draw(*root, toPixels, {});
    // Cleared even if the budget ran out: the picture stays as far as it got, and the movie
    // freezes.
    performance.changed = false;
    if (painter.workLeft < 0)
        performance.Freeze();
}

} // namespace TovixGDI::player
