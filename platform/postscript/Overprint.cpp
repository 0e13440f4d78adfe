// What overprints replaces its own inks and leaves the others. A driver can only hide all of them, or
// multiply: so it is told what is right for the colours beneath a shape. Where neither is, the inks that stay
// are laid again within the shape.
#include "platform/postscript/Painter.h"

#include <ranges>

namespace TovixPostScript {
namespace {

bool Prints(const Paint& paint, std::string_view ink) {
    return (paint.colour.ink && paint.colour.ink->name == ink) ||
           (paint.inks &&
            std::ranges::any_of(*paint.inks, [&](const InkTints& tints) { return tints.ink.name == ink; }));
}

// Multiplied with itself, it stays as it is.
bool IsSolid(const PSDVCOLOUR& colour) {
    return colour.ink ? colour.percent == 100
                      : std::ranges::all_of(colour, [](WORD part) { return part == 0 || part == 255; });
}

bool IsSame(const PSDVCOLOUR& a, const PSDVCOLOUR& b) {
    return a.ink && b.ink ? a.ink->name == b.ink->name && a.percent == b.percent
                          : !a.ink && !b.ink && std::ranges::equal(a, b);
}

bool Contains(const ClipPath* clip, const ClipPath* wanted) {
    while (clip && clip != wanted)
        clip = clip->outer.get();
    return clip == wanted;
}

} // namespace

CRect Painter::CutToClip(CRect box) const {
    if (sentClip)
        box.IntersectRect(box, sentClip->common);
    return box;
}

void Painter::Keep(Laid shape, const std::vector<PSDVCOLOUR>& others) {
    shape.box  = CutToClip(shape.box);
    shape.clip = sentClip;
    shape.covers &= !sentClip || sentClip->isBox;
    laid.push_back(std::move(shape));
    for (const PSDVCOLOUR& colour : others) {
        laid.push_back(laid.back());
        laid.back().colour = colour;
    }
}

void Painter::KeepLetter(const Path& path, bool evenOdd) {
    if (keepsLaid)
        Keep({.box = path.GetBox(), .colour = marks.back().sentAs, .path = path, .evenOdd = evenOdd});
}

// Down to what hides all that lies beneath it
Painter::Ground Painter::FindGround(const CRect& given) {
    const CRect box = CutToClip(given);
    Ground      ground;
    for (const Laid& shape : std::views::reverse(laid)) {
        CRect common;
        if (--looksLeft < 0)
            break;
        if (!common.IntersectRect(shape.box, box))
            continue;
        ground.push_back(&shape);
        if (shape.covers && common == box && !shape.colour.overprints)
            break;
    }
    std::ranges::reverse(ground);
    return ground;
}

bool Painter::IsBlank(const PSDVCOLOUR& colour) const {
    return colour.ink ? colour.percent == 0 : std::ranges::equal(colour, blank);
}

PSDVCOLOUR Painter::GetRest(PSDVCOLOUR beneath, const Paint& over) const {
    PSDVCOLOUR nothing = blank;
    nothing.overprints = beneath.overprints;
    if (beneath.ink)
        return !beneath.ink->everyPlate && Prints(over, beneath.ink->name) ? nothing : beneath;
    if (!over.overprintsProcess)
        return nothing;
    for (int i = 0; i < 4 && device.IsInks(); ++i)
        if (over.inks ? Prints(over, processInks[i]) : !over.colour.ink && over.colour[i] > 0)
            beneath[i] = 0;
    return beneath;
}

Painter::Effect Painter::GetEffect(const Paint& over, const Ground& ground) const {
    if (over.colour.ink && over.colour.ink->everyPlate)
        return Effect::Hides;
    bool hides = false, leaves = false;
    for (const Laid* const shape : ground) {
        const PSDVCOLOUR rest = GetRest(shape->colour, over);
        leaves |= !IsBlank(rest);
        hides |= !IsSame(rest, shape->colour) && !IsBlank(shape->colour) &&
                 !(IsSolid(over.colour) && IsSame(over.colour, shape->colour));
    }
    return hides && leaves                                ? Effect::Both
           : leaves || (!hides && over.overprintsProcess) ? Effect::Adds
                                                          : Effect::Hides;
}

// Whether a shape that overprints is to be multiplied with what now lies beneath it. Nothing: neither is
// right, since it lies on pictures, or on too much.
std::optional<bool> Painter::Settle(const Path& path, bool evenOdd, const Paint& paint) {
    const Ground ground = FindGround(path.GetBox());
    const Effect effect = GetEffect(paint, ground);
    return effect == Effect::Both ? LayRestAgain(path, evenOdd, paint, ground)
                                  : std::optional(effect == Effect::Adds);
}

bool Painter::LayPicture(const GraphicsState& state, const PSDVINK* ink) {
    Path edge;
    edge.AddBox({0, 1, 0, 1}, state.toDevice);
    Paint paint{.overprintsProcess = ink != nullptr};
    paint.colour            = device.IsInks() ? PSDVCOLOUR{255, 255, 255, 255} : PSDVCOLOUR{};
    paint.colour.ink        = ink;
    paint.colour.overprints = state.overprints;
    if (state.overprints) {
        const std::optional<bool> settled = Settle(edge, false, paint);
        paint.colour.overprints           = settled.value_or(ink != nullptr);
        hidesInks |= !settled && !ink;
    }
    Keep({edge.GetBox(), state.toDevice.m12 == 0 && state.toDevice.m21 == 0, paint.colour, edge, false,
          false});
    return paint.colour.overprints;
}

std::optional<bool> Painter::LayRestAgain(const Path& path, bool evenOdd, const Paint& over,
                                          const Ground& ground) {
    int64_t points = 0;
    for (const Laid* const shape : ground) {
        points += int64_t(shape->path.points.size() + path.points.size());
        if (!shape->isFlat && !IsBlank(GetRest(shape->colour, over)))
            return {};
    }
    if (points > againLeft)
        return {};
    againLeft -= points;

    const GraphicsState outside{.clip = sentClip};
    GraphicsState       inside;
    const ClipPath*     insideOf  = nullptr;
    const CRect         box       = CutToClip(path.GetBox());
    const auto          coversAll = [&](const Laid& shape) {
        CRect common;
        return shape.covers && common.IntersectRect(shape.box, box) && common == box;
    };
    const auto lay = [&](Paint paint) {
        paint.isSettled = true;
        if (Prepare(outside, box))
            SendArea(path, evenOdd, paint);
    };

    // What multiplies needs a ground without the old inks. The first colour that fills the shape can be it,
    // and has cleaner edges than white beneath that colour.
    bool isDue = !(coversAll(*ground.front()) && !ground.front()->colour.overprints) &&
                 std::ranges::any_of(ground, [](const Laid* shape) { return shape->colour.overprints; });
    for (const Laid* const shape : ground) {
        Paint      rest{.colour = GetRest(shape->colour, over), .isSettled = true};
        const bool fills = coversAll(*shape);
        if (IsBlank(rest.colour) && (rest.colour.overprints || fills)) {
            isDue |= !rest.colour.overprints;
            continue;
        }
        if (fills) {
            rest.colour.overprints &= !isDue;
            isDue = false;
            lay(rest);
            continue;
        }
        if (std::exchange(isDue, false))
            lay({blank});
        if (!inside.clip || insideOf != shape->clip.get()) {
            inside.clip = shape->clip;
            insideOf    = shape->clip.get();
            for (const ClipPath* clip = outside.clip.get(); clip; clip = clip->outer.get())
                if (!Contains(insideOf, clip))
                    Clip(inside, clip->path, clip->evenOdd);
            Clip(inside, path, evenOdd);
        }
        if (shape->line) {
            GraphicsState line = *shape->line;
            line.clip          = inside.clip;
            line.stroke        = rest;
            Stroke(line, shape->path);
        } else if (Prepare(inside, shape->box)) {
            SendArea(shape->path, shape->evenOdd, rest);
        }
    }
    Prepare(outside, box);
    return !isDue;
}

} // namespace TovixPostScript
