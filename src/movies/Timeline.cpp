/*
 * Plays the timelines of a movie as a tree of instances. Advance steps an instance after its
 * children; ShowFrame sums up the changes between two frames per depth, then removes, moves and
 * places children to match. Frame scripts and event handlers are not run here but queued in the
 * performance, which also holds the work allowance, the limits and the changed flag that the
 * instances share. Instances belong to the script machine, and the lists of children are plain
 * pointers that ListHeld reports to it. A clip or button that has just been placed needs one
 * Advance before it shows anything.
 */
#include "src/movies/Timeline.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"

#include <algorithm>
#include <numbers>

namespace TovixGDI::player {
namespace {

using TovixSWF::Property;

constexpr int    InstanceWork = 8;
constexpr double Degree       = std::numbers::pi / 180;

// In the order of the clip events
constexpr struct {
    // Empty: Notify looks for no method.
    std::u16string_view handler;
    // From 0 on, Notify skips a disabled instance, and TakesMouse looks for handlers of the event.
    int                 buttonEvent = -1;
} Events[TovixSWF::ClipEventCount] = {{}, // the keys reach no methods
                                      {},
                                      {u"onMouseUp"},
                                      {u"onMouseDown"},
                                      {u"onMouseMove"},
                                      {u"onUnload"},
                                      {u"onEnterFrame"},
                                      {u"onLoad"},
                                      {u"onDragOver", TovixSWF::ButtonDragOver},
                                      {u"onRollOut", TovixSWF::ButtonRollOut},
                                      {u"onRollOver", TovixSWF::ButtonRollOver},
                                      {u"onReleaseOutside", TovixSWF::ButtonReleaseOutside},
                                      {u"onRelease", TovixSWF::ButtonRelease},
                                      {u"onPress", TovixSWF::ButtonPress},
                                      {},
                                      {},
                                      {},
                                      {},
                                      {u"onDragOut", TovixSWF::ButtonDragOut}};

// For clips without a character. It has one frame, so that such a clip gets its first step like
// any other and scripts can fill it.
const TovixSWF::Sprite EmptySprite{std::vector<TovixSWF::Frame>(1)};

// Counts a frame as ShowFrame charges for it: one, and one more for each change.
int64_t CountChanges(const TovixSWF::Sprite& sprite) {
    int64_t count = 0;
    for (const TovixSWF::Frame& frame : sprite.frames)
        count += 1 + frame.changes.size();
    return count;
}

} // namespace

Performance::Performance(TovixSWF::Movie played) : movie(std::move(played)), machine(movie.version) {
    // A main timeline of 100 frames with 5 changes each counts 600, and so adds 1200 to the base.
    workLeft = allowance = 4'000'000 + 2 * CountChanges(movie.timeline); // going back plays them again

    TovixSWF::Object* const stage = machine.MakeObject();
    machine.Set(*stage, u"width", double(movie.stage.Width()) / TovixSWF::TwipsPerPixel);
    machine.Set(*stage, u"height", double(movie.stage.Height()) / TovixSWF::TwipsPerPixel);
    machine.Set(*machine.global, u"Stage", stage, true);
}

// What some frames in a row make of one depth
struct Instance::Plan {
    // Holds only what the frames gave. Move leaves the rest of an instance as it is.
    TovixSWF::Place        place;            // without scripts
    const TovixSWF::Place* origin = nullptr; // null: the instance that is there is moved, or goes
    bool                   empty  = false;

    // Tests whether a member is given, not its value: a visible of false is taken over too.
    void Take(const TovixSWF::Place& from) {
        const auto take = [&](auto member) {
            if (from.*member)
                place.*member = from.*member;
        };
        take(&TovixSWF::Place::id);
        take(&TovixSWF::Place::clipDepth);
        take(&TovixSWF::Place::matrix);
        take(&TovixSWF::Place::colours);
        take(&TovixSWF::Place::name);
        take(&TovixSWF::Place::ratio);
        take(&TovixSWF::Place::blend);
        take(&TovixSWF::Place::visible);
    }
};

Instance::Instance(Performance& performance, Instance* parent, int id)
    : id(id), performance(performance), parent(parent), level(parent ? parent->level + 1 : 0),
      sprite(!parent                       ? &performance.movie.timeline
             : id == TovixSWF::NoCharacter ? &EmptySprite
                                           : performance.movie.Find<TovixSWF::Sprite>(id)),
      button(performance.movie.Find<TovixSWF::Button>(id)),
      field(performance.movie.Find<TovixSWF::TextField>(id)) {
    ++performance.instances;
    if (field) {
        // A null text stands for the one in the record, until GetText or a variable brings
        // another.
        wording = {nullptr, field->markup, field->look};
        performance.fields.insert(this);
    }
}

Instance::~Instance() {
    --performance.instances;
    performance.fields.erase(this);
    // While the record still exists, as the figures know it by its address.
    performance.figures.Forget(ownField.get());
    performance.letters -= std::ssize(name);
}

Instance* Instance::CreateRoot(Performance& performance) {
    return performance.machine.Adopt(std::make_unique<Instance>(performance, nullptr, -1),
                                     performance.machine.prototypes.clip);
}

void Instance::ListHeld(std::vector<Object*>& held) const {
    held.insert(held.end(), {parent, mask, masked});
    for (const Children* list : {&children, &hitParts})
        for (const auto& entry : *list)
            held.push_back(entry.second);
}

// ---- Children

Instance* Instance::Place(Children& list, int depth, const TovixSWF::Place& place) {
    // Too many instances stop the whole performance, while too deep a nesting or a spent allowance
    // only costs this child. Callers must expect null, and must give an id, which is read
    // unchecked.
    if (performance.instances >= Performance::MostInstances)
        performance.Freeze();
    if (level >= Performance::MostNesting || !performance.Spend(InstanceWork))
        return nullptr;
    TovixSWF::Interpreter& machine = performance.machine;
    Instance* const        child =
        machine.Adopt(std::make_unique<Instance>(performance, this, *place.id), machine.prototypes.clip);
    // The parts of a hit area only mark where a button can be hit. Neither they nor anything
    // inside them may queue scripts.
    child->silent = silent || &list == &hitParts;
    child->depth  = depth;
    child->Move(place);
    performance.changed = true;
    // Whatever was listed at this depth is overwritten without an unload event, so callers clear
    // the depth first.
    return list[depth]  = child;
}

// Serves both new instances and those that a later frame moves. Equal values leave the changed
// flag alone, so a frame that repeats a placement does not ask for a new picture.
void Instance::Move(const TovixSWF::Place& place) {
    const auto take = [&](auto& own, const auto& given) {
        if (given && !(own == *given)) {
            own                 = *given;
            performance.changed = true;
        }
    };
    const TovixSWF::Movie& movie = performance.movie;
    // Only characters without a state of their own, such as shapes, can be exchanged in place.
    // Clips, buttons and fields were set up for their character in the constructor.
    if (place.id && !sprite && !button && !field && !movie.Find<TovixSWF::Sprite>(*place.id) &&
        !movie.Find<TovixSWF::Button>(*place.id) && !movie.Find<TovixSWF::TextField>(*place.id))
        take(id, place.id);
    // Once a script has set the pose or the colours, the timeline no longer moves or colours the
    // instance.
    if (!pose) {
        take(matrix, place.matrix);
        take(colours, place.colours);
    }
    if (!wasMasked)
        take(clipDepth, place.clipDepth);
    take(blend, place.blend);
    take(ratio, place.ratio);
    take(visible, place.visible);
    // A clip or button takes its name from the timeline only before its first step; later frames
    // do not undo a renaming by script.
    if (place.name && frame < 0 && !buttonState && performance.Spend(place.name->size() / 4))
        Rename(FromUtf8(*place.name));
}

void Instance::Unlist() {
    if (!parent || name.empty())
        return;
    // Several children may share a key, so the own entry has to be looked for among them. The name
    // must still be the one that was listed.
    const auto [first, last] = parent->named.equal_range(performance.machine.KeyOf(name));
    const auto own =
        std::find_if(first, last, [&](auto& entry) { return !performance.Spend(1) || entry.second == this; });
    if (own != last)
        parent->named.erase(own);
}

void Instance::Rename(CString newName) {
    // The letters of all names share one limit. From "ball" to "balloon" the growth is 3; a
    // shorter name gives letters back. Beyond the limit the performance freezes and the old name
    // stays.
    const int64_t growth = std::ssize(newName) - std::ssize(name);
    if (performance.letters + growth > Performance::MostLetters)
        return performance.Freeze();
    performance.letters += growth;
    // Before the name changes, since the old entry is found by the old name.
    Unlist();
    name = std::move(newName);
    // Shapes keep a name too, but scripts cannot find them by it. A removed instance is not listed
    // again.
    if (parent && !removed && (sprite || button || field) && !name.empty())
        parent->named.emplace(performance.machine.KeyOf(name), this);
}

TovixSWF::Clip* Instance::FindChild(std::u16string_view wanted) const {
    if (named.empty())
        return nullptr;
    // Both sides go through KeyOf, so the machine decides which spellings are the same name. Of
    // several children with one key the first in the list is found.
    const CString key   = performance.machine.KeyOf(wanted);
    const auto    found = named.lower_bound(key);
    return found != named.end() && found->first == key ? found->second : nullptr;
}

// In the order of the keys, not of the depths, and a name that two children share comes twice.
// When the allowance runs out, the remaining names are left out.
std::vector<CString> Instance::ListChildren() const {
    std::vector<CString> names;
    for (const auto& entry : named)
        if (performance.Spend(1 + entry.second->name.size() / 64))
            names.push_back(entry.second->name);
    return names;
}

// Children queue their unload events before their parent does. The mark comes last, because Notify
// ignores an instance that is already removed.
void Instance::Leave() {
    for (const auto& entry : children)
        entry.second->Leave();
    Notify(TovixSWF::ClipUnload);
    removed = true;
}

void Instance::Remove(Children::iterator child) {
    child->second->Unlist(); // it keeps its name, for which its last script may ask
    child->second->Leave();
    // This only takes the child off the list: the object itself stays with the machine, and the
    // tasks that Leave has queued still point to it. The iterator is of no use afterwards.
    children.erase(child);
    performance.changed = true;
}

// ---- What scripts make

Instance* Instance::Make(const TovixSWF::Place& place, const CString& newName, int at,
                         const TovixSWF::Place* model) {
    // Scripts may go 1,048,576 depths beyond the first of their own. Depths below FirstDepth,
    // which the timeline uses, are open to them too.
    constexpr int lastDepth = FirstDepth + (1 << 20);
    if (!sprite || removed || at < 0 || at > lastDepth || !performance.Spend(newName.size() / 4))
        return nullptr;
    // The old instance must go properly first, or it would lose its place in the list without an
    // unload event.
    if (const auto old = children.find(at); old != children.end())
        Remove(old);
    Instance* const child = Place(children, at, place);
    if (child) {
        // The placement whose event scripts the child is to run; null if it has none. It must be
        // set before the first Advance, which queues the first of them.
        child->origin = model;
        child->Rename(newName);
    }
    return child;
}

TovixSWF::Clip* Instance::Attach(const CString& exported, const CString& newName, int at) {
    // Without an exported name the result is an empty clip. A name that is unknown, or belongs to
    // something other than a sprite, gives null.
    TovixSWF::Place place{.id = TovixSWF::NoCharacter};
    if (!exported.empty()) {
        const auto found = performance.movie.exports.find(ToUtf8(exported));
        if (found == performance.movie.exports.end() ||
            !performance.movie.Find<TovixSWF::Sprite>(found->second))
            return nullptr;
        place.id = found->second;
    }
    Instance* const child = Make(place, newName, at, nullptr);
    // The first frame is shown at once, so the script that asked can already reach the children in
    // it.
    if (child)
        child->Advance();
    return child;
}

TovixSWF::Clip* Instance::Duplicate(const CString& newName, int at) {
    // At its own depth the copy would first remove its model. The root has no parent to hold a
    // copy.
    if (!parent || !sprite || removed || at == depth)
        return nullptr;
    Instance* const child =
        parent->Make({.id = id, .matrix = matrix, .colours = colours, .blend = blend}, newName, at, origin);
    if (!child)
        return nullptr;
    // Only now: with a pose already set, Move would have refused the matrix and the colours given
    // above. From here on the timeline leaves the copy alone if it left the model alone.
    child->pose = pose;
    if (drawing) {
        child->Draw() = drawing->sketch;
        performance.machine.Spend(0, child->GetBytes());
        // Only the sketch was copied. Without the mark GetPieces would return the copy's pieces,
        // which have not been made yet.
        child->drawing->sketch.changed = true;
    }
    child->Advance();
    return child;
}

TovixSWF::Clip* Instance::MakeField(TovixSWF::TextField record, const CString& newName, int at) {
    Instance* const child = Make({.id = TovixSWF::NoCharacter}, newName, at, nullptr);
    if (child) {
        // Make needs the empty sprite, since Rename lists only clips, buttons and fields. From
        // here on it is a field, without frames and thus without a first step.
        child->sprite = nullptr;
        // Before the wording, which takes its look from the new record.
        child->SetField(std::move(record));
        child->wording = {nullptr, false, child->field->look};
    }
    return child;
}

void Instance::Remove() {
    // Only what lies at FirstDepth or above can be removed by itself; the rest belongs to the
    // timeline. The search relies on depth being the key in the parent's list, which SwapDepth
    // maintains.
    if (parent && !removed && depth >= FirstDepth)
        parent->Remove(parent->children.find(depth));
}

int Instance::GetFreeDepth() const {
    // With children at 3 and at FirstDepth + 4 this is FirstDepth + 5; with one at 3 alone it is
    // FirstDepth.
    return children.empty() ? FirstDepth : std::max(children.rbegin()->first + 1, FirstDepth);
}

void Instance::SwapDepth(int to) {
    if (!parent || removed || to < 0)
        return;
    // Makes an empty entry if the depth is free. If the depth is already its own, other is this
    // very instance, and the next lines put it back where it was.
    Instance* const other = std::exchange(parent->children[to], this);
    if (other)
        parent->children[other->depth = depth] = other;
    else
        parent->children.erase(depth);
    depth               = to;
    performance.changed = true;
}

// Mask and masked always point at each other, one to one. A new pair therefore first parts this
// from its old mask, and the new mask from the instance it served before. Null just takes the mask
// away.
void Instance::SetMask(Clip* clip) {
    if (clip == this)
        return;
    if (mask)
        mask->masked = nullptr;
    mask = static_cast<Instance*>(clip);
    if (mask) {
        if (mask->masked)
            mask->masked->mask = nullptr;
        mask->masked = this;
        clipDepth    = 0;
        // Stays set even after the mask is gone, so that Move does not bring back the clip depth
        // of the timeline.
        wasMasked    = true;
    }
    performance.changed = true;
}

TovixSWF::Sketch& Instance::Draw() {
    if (!drawing)
        drawing = std::make_unique<Drawing>();
    // Set for each call, since what the caller does with the sketch is not seen here.
    performance.changed = true;
    return drawing->sketch;
}

std::span<Figures::Piece> Instance::GetPieces() {
    // A field still as the movie has it shares its figures with others of its id. One with a
    // record, text or look of its own has to be laid out for itself.
    if (field && (ownField || wording.text || wording.look != field->look))
        return performance.figures.GetField(*field, wording).pieces;
    if (!drawing || field)
        return performance.figures.Get(id, ratio);
    // The sketch is turned into a shape only after a change; until the next one the same pieces
    // are returned.
    if (std::exchange(drawing->sketch.changed, false)) {
        drawing->shape  = drawing->sketch.Finish();
        drawing->pieces = Figures::MakePieces(drawing->shape);
    }
    return drawing->pieces;
}

T2DLtGeneral Instance::GetOutward() const {
    T2DLtGeneral outward;
    // From the inside out, without the own matrix. For the root the result changes nothing.
    for (const Instance* outer = parent; outer; outer = outer->parent)
        outward += outer->matrix;
    return outward;
}

// ---- Text fields

// What the field of a variable shows is the variable.
TovixSWF::SharedText Instance::GetText(bool markup) {
    if (!field)
        return nullptr;
    TovixSWF::Interpreter& machine = performance.machine;
    if (!wording.text)
        wording.text = std::get<TovixSWF::SharedText>(machine.MakeText(FromUtf8(field->text)));
    if (markup || !wording.markup)
        return wording.text;
    // The plain text is made anew for each call, and the wording keeps its tags.
    machine.Spend(std::min(wording.text->size(), FieldText::MostLetters));
    return std::get<TovixSWF::SharedText>(machine.MakeText(FieldText::WithoutTags(*wording.text)));
}

void Instance::SetText(const TovixSWF::SharedText& text, bool markup) {
    performance.machine.Spend(text->size() / 8);
    // Compares with the old wording, so it has to come before the two assignments.
    performance.changed |= !wording.text || *wording.text != *text || wording.markup != markup;
    wording.text   = text;
    wording.markup = markup;
    // The variable must get the text too, or the next UpdateField would bring back its old value.
    if (field->variable.empty() || !parent)
        return;
    const CString       name  = FromUtf8(field->variable);
    // A view into name, which has to live until Set is done.
    std::u16string_view path  = name;
    Object* const       owner = performance.machine.FollowPath(*parent, path);
    const auto* const   clip  = dynamic_cast<const Instance*>(owner);
    if (owner && !(clip && clip->field)) // which may be this one
        performance.machine.Set(*owner, path, text);
}

void Instance::SetField(TovixSWF::TextField changed) {
    performance.machine.Spend(4 + changed.text.size() / 64, sizeof changed + changed.text.size());
    // The figures know the old record by its address, which is freed on the next line.
    performance.figures.Forget(ownField.get());
    // The record in the movie is shared by the instances of that character, so a changed one is
    // kept here.
    ownField = std::make_unique<TovixSWF::TextField>(std::move(changed));
    field    = ownField.get();
    performance.fields.insert(this);
    performance.changed = true;
}

// As it will be shown: its members may have changed since the last frame.
const Figures::Worded& Instance::LayOut() {
    // Static, because the caller gets a reference.
    static const Figures::Worded nothing;
    if (performance.IsFrozen())
        return nothing;
    Figures::Wording now        = wording;
    now.look                    = ReadLook();
    const Figures::Worded& laid = performance.figures.GetField(*field, now);
    // The cost is known only after the layout, so it is charged afterwards.
    performance.Spend(16 + performance.figures.TakeWork());
    return laid;
}

T2DDblSize Instance::GetTextSize() {
    const T2DDblRect lines = field ? LayOut().lines : T2DDblRect(0, 0, 0, 0);
    return {lines.right - lines.left, lines.bottom - lines.top};
}

// Counts only what this instance owns. Records and shapes of the movie are shared, and left out.
size_t Instance::GetBytes() const {
    return (drawing ? drawing->sketch.GetBytes() : 0) +
           (ownField ? sizeof *ownField + ownField->text.size() : 0);
}

// Only plain values count: others would run scripts.
TovixSWF::TextField::Look Instance::ReadLook() const {
    TovixSWF::TextField::Look look   = field->look;
    const auto                member = [&](std::u16string_view name) {
        const auto found = members.find(performance.machine.KeyOf(name));
        return found == members.end() ? TovixSWF::Value() : found->second.value;
    };
    const auto readColour = [&](std::u16string_view name, TovixSWF::Colour& colour) {
        const TovixSWF::Value value = member(name);
        if (const double* const number = std::get_if<double>(&value)) {
            // 16744448 is 0xFF8000, and gives red 255, green 128 and blue 0. The alpha stays as it
            // was.
            const int rgb = ToInt(*number);
            colour        = {BYTE(rgb >> 16), BYTE(rgb >> 8), BYTE(rgb), colour.a};
        }
    };
    const auto readSwitch = [&](std::u16string_view name, bool now) {
        const TovixSWF::Value value = member(name);
        // autoSize may be a text or a truth value: any text but "none" switches it on. Other
        // types, and a missing member, leave the switch as it is.
        if (const auto* const text = std::get_if<TovixSWF::SharedText>(&value))
            return **text != u"none"; // of autoSize
        const bool* const truth = std::get_if<bool>(&value);
        return truth ? *truth : now;
    };
    const auto readBox = [&](std::u16string_view name, std::u16string_view colourName,
                             TovixSWF::Colour colour, std::optional<TovixSWF::Colour>& box) {
        const bool shown = readSwitch(name, box.has_value());
        readColour(colourName, colour);
        box = shown ? std::optional(colour) : std::nullopt;
    };
    readColour(u"textColor", look.colour);
    readBox(u"border", u"borderColor", {}, look.border);
    readBox(u"background", u"backgroundColor", {255, 255, 255}, look.ground);
    look.wraps = readSwitch(u"wordWrap", look.wraps);
    look.grows = readSwitch(u"autoSize", look.grows);
    return look;
}

void Instance::UpdateField() {
    if (!parent || removed || !performance.Spend(1))
        return;
    Figures::Wording now = wording;
    if (!members.empty() && performance.Spend(16))
        now.look = ReadLook();
    // The parent is asked for the variable. The pointers are compared before the letters, so a
    // variable that still holds the same text costs little.
    if (!field->variable.empty() && performance.Spend(8 + field->variable.size()))
        if (auto value = performance.machine.GetVariable(*parent, FromUtf8(field->variable));
            value && value != now.text && performance.Spend(value->size() / 64) &&
            !(now.text && *now.text == *value)) {
            now.text   = std::move(value);
            // A script may have set the text with the other kind of markup; a text from the
            // variable is read as the record says.
            now.markup = field->markup;
        }
    performance.changed |= now != wording;
    wording = std::move(now);
}

// ---- Frames

// Instances that come and go between the two frames are never made. Going back starts from the first frame,
// and keeps the instances that the same placement made.
void Instance::ShowFrame(int wanted) {
    // From frame 2 to 5 the changes of 3, 4 and 5 are played; from 5 to 2 those of 0, 1 and 2.
    const bool          back = wanted < frame;
    std::map<int, Plan> plans;
    for (int at = back ? 0 : frame + 1; at <= wanted; ++at) {
        // Up to the line that sets the frame only the plans have changed, so giving up here leaves
        // the old frame whole.
        if (!performance.Spend(1 + sprite->frames[at].changes.size()))
            return;
        for (const auto& change : sprite->frames[at].changes) {
            const int depth           = std::visit([](const auto& any) { return any.depth; }, change);
            const auto [entry, isNew] = plans.try_emplace(depth);
            Plan& plan                = entry->second;
            // Going forward, a depth starts with the child that is there now. Going back, it
            // starts empty, as before the first frame.
            if (isNew)
                plan.empty = back || !children.contains(depth);
            const auto* const place = std::get_if<TovixSWF::Place>(&change);
            if (!place)
                plan = {.empty = true};
            else if (place->name && !performance.Spend(place->name->size() / 64))
                return;
            else if (plan.empty && place->id && !place->move)
                (plan = {{.ratio     = 0,
                          .clipDepth = 0,
                          .matrix    = T2DLtGeneral(),
                          .colours   = TovixSWF::ColourTransform(),
                          .blend     = TovixSWF::Blend::Plain},
                         place})
                    .Take(*place);
            else if (!plan.empty && place->move)
                plan.Take(*place);
        }
    }
    frame = wanted;

    // Children of the timeline that no frame up to the wanted one mentions must go as well. What
    // scripts made at FirstDepth or above stays.
    if (back)
        for (const auto& entry : children)
            if (entry.first < FirstDepth)
                plans.try_emplace(entry.first, Plan{.empty = true});
    // A pass of its own, so that unload events are queued before anything from the new instances.
    // The origin is compared by address: the same character placed by another record is a new
    // instance.
    for (const auto& [depth, plan] : plans)
        if (const auto old = children.find(depth);
            old != children.end() && (plan.empty || (plan.origin && plan.origin != old->second->origin)))
            Remove(old);
    for (const auto& [depth, plan] : plans) {
        if (const auto kept = children.find(depth); kept != children.end()) {
            kept->second->Move(plan.place);
        } else if (Instance* const child = plan.origin ? Place(children, depth, plan.place) : nullptr) {
            // Before Advance, whose events look for their scripts in the origin.
            child->origin = plan.origin;
            child->Advance();
        }
    }
    // After the children, so that the scripts of their first frames are queued ahead of the
    // scripts of this frame.
    QueueScripts();
}

void Instance::QueueScripts() {
    const TovixSWF::Frame& shown = sprite->frames[frame];
    if (silent || !performance.Spend(shown.initScripts.size() + shown.scripts.size()))
        return;
    // These are queued only once per sprite in a performance, however often the frame is shown,
    // and go into the urgent queue.
    for (const TovixSWF::InitScript& script : shown.initScripts)
        if (performance.initialised.insert(script.sprite).second)
            performance.urgentTasks.push_back({this, script.code});
    for (const TovixSWF::Bytes& script : shown.scripts)
        performance.tasks.push_back({this, script});
}

// The first step of an instance brings it to life.
void Instance::Advance() {
    if (!performance.Spend(1))
        return;
    // Highest depth first, and before this instance changes its own frame, so children that the
    // new frame places do not take two steps at once.
    for (auto child = children.rbegin(); child != children.rend(); ++child)
        child->second->Advance();
    // No state yet means that this is the first step. The hit parts go into a list of their own
    // under running numbers, apart from the children that are shown.
    if (button && !buttonState) {
        for (const TovixSWF::Button::Part& part : button->parts)
            if (performance.Spend(1) && part.states & TovixSWF::Button::Hit && !silent)
                if (Instance* const hit =
                        Place(hitParts, int(hitParts.size()), {.id = part.id, .matrix = part.matrix}))
                    hit->Advance();
        SetButtonState(TovixSWF::Button::Up);
    }
    if (!sprite || sprite->frames.empty())
        return;
    // The first step queues the three birth events before the scripts of frame 0, and no enter
    // event.
    if (frame < 0) {
        for (const auto event : {TovixSWF::ClipInitialize, TovixSWF::ClipConstruct, TovixSWF::ClipLoad})
            Notify(event);
        return ShowFrame(0);
    }
    Notify(TovixSWF::ClipEnterFrame);
    // In a clip of 12 frames, 11 is followed by (11 + 1) % 12 = 0, which ShowFrame treats as going
    // back. A clip of one frame does not run its scripts again.
    if (playing && CountFrames() > 1)
        ShowFrame((frame + 1) % CountFrames());
}

void Instance::Goto(int wanted, bool plays) {
    playing = plays;
    // Frames count from 0, and a target outside goes to the nearest end: 40 in a clip of 12 frames
    // becomes 11. Going to the current frame only sets whether it plays, and its scripts do not
    // run again. Before the first step there is no frame to leave.
    if (sprite && frame >= 0 && !removed && std::clamp(wanted, 0, CountFrames() - 1) != frame)
        ShowFrame(std::clamp(wanted, 0, CountFrames() - 1));
}

std::optional<int> Instance::FindLabel(const CString& label) const {
    const std::string wanted = ToUtf8(label);
    // Only the letters A to Z ignore case: "Start" finds "START", while other letters must match
    // exactly. An empty label finds nothing, or it would match the first frame without one.
    const auto        lower  = [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; };
    for (int at = 0; sprite && at < CountFrames() && !wanted.empty(); ++at) {
        const std::string& own = sprite->frames[at].label;
        if (!performance.Spend(1 + own.size() / 32))
            break;
        if (std::ranges::equal(own, wanted, {}, lower, lower))
            return at;
    }
    return std::nullopt;
}

// ---- Events

void Instance::SetButtonState(TovixSWF::Button::State state) {
    const int before = buttonState;
    // A disabled button falls back to its resting look, whatever state was asked for.
    if (button && !performance.machine.IsEnabled(*this))
        state = TovixSWF::Button::Up;
    if (!button || removed || before == state || !performance.Spend(button->parts.size()))
        return;
    buttonState = state;
    // Parts that appear in both states are kept, and go on playing. The old ones go in a pass of
    // their own, because a new part may use the same depth.
    for (const TovixSWF::Button::Part& part : button->parts)
        if (const auto old = children.find(part.depth);
            part.states & before && !(part.states & state) && old != children.end())
            Remove(old);
    for (const TovixSWF::Button::Part& part : button->parts)
        if (part.states & state && !children.contains(part.depth))
            if (Instance* const child = Place(
                    children, part.depth, {.id = part.id, .matrix = part.matrix, .colours = part.colours}))
                child->Advance();
}

bool Instance::TakesMouse() {
    for (int event = 0; sprite && parent && event < TovixSWF::ClipEventCount; ++event) {
        const auto runs = [&](const TovixSWF::EventScript& script) {
            // A spent allowance counts as a match, which ends the search at once.
            return !performance.Spend(1) || script.RunsOn(event);
        };
        if (Events[event].buttonEvent >= 0 && ((origin && std::ranges::any_of(origin->scripts, runs)) ||
                                               performance.machine.HasHandler(*this, Events[event].handler)))
            return true;
    }
    // A button takes the mouse even without handlers, a clip only with one of the above.
    return button;
}

void Instance::Notify(TovixSWF::ClipEvent event, int key) {
    if (silent || removed)
        return;
    const auto& [handler, buttonEvent] = Events[event];
    if (buttonEvent >= 0 && !performance.machine.IsEnabled(*this))
        return;
    // Both of these go to the urgent queue, apart from the load event and the frame scripts.
    auto& tasks = event == TovixSWF::ClipInitialize || event == TovixSWF::ClipConstruct
                      ? performance.urgentTasks
                      : performance.tasks;
    if (button && (buttonEvent >= 0 || event == TovixSWF::ClipKeyPress) &&
        performance.Spend(button->scripts.size())) {
        // The scripts of a button run on its parent, unlike those of a clip, which run on the clip
        // itself.
        for (const TovixSWF::EventScript& script : button->scripts)
            if (buttonEvent >= 0 ? script.RunsOn(buttonEvent) : script.key == key)
                tasks.push_back({parent, script.code});
    } else if (sprite && origin && performance.Spend(origin->scripts.size())) {
        for (const TovixSWF::EventScript& script : origin->scripts)
            if (script.RunsOn(event) && (event != TovixSWF::ClipKeyPress || script.key == key))
                tasks.push_back({this, script.code});
    }
    // A method follows the scripts of the same event, and is queued only if it exists by now.
    // Buttons have methods for the button events alone.
    if (!handler.empty() && (sprite || (button && buttonEvent >= 0)) &&
        performance.machine.HasHandler(*this, handler))
        tasks.push_back({this, {}, handler});
}

void Instance::NotifyAll(TovixSWF::ClipEvent event, int key) {
    // The same order as in Advance: highest depth first, and the instance itself after its
    // children.
    for (auto child = children.rbegin(); child != children.rend(); ++child)
        child->second->NotifyAll(event, key);
    Notify(event, key);
}

// ---- Properties

void Instance::AddBounds(const T2DLtGeneral& all, std::optional<T2DDblRect>& bounds) {
    if (!performance.Spend(1))
        return;
    std::optional<CRect> box;
    if (const auto* const shape = performance.movie.Find<TovixSWF::Shape>(id))
        box = shape->bounds;
    else if (const auto* const tween = performance.movie.Find<TovixSWF::ShapeTween>(id))
        box = tween->GetBounds(ratio);
    else if (const auto* const text = performance.movie.Find<TovixSWF::Text>(id))
        box = text->bounds;
    else if (field)
        box = ReadLook().grows ? LayOut().box : field->bounds;
    else if (drawing && drawing->sketch.GetBytes())
        box = drawing->sketch.GetBounds();
    if (box) {
        const T2DDblRect own = all.ApplyToDRect(T2DDblRect(*box));
        // The first box starts from itself. Joined to an empty one, a box from 100 to 200 would
        // reach from 0 to 200.
        bounds               = bounds.value_or(own) |= own;
    }
    // Invisible children count too. Each matrix is put before the one that leads outward.
    for (const auto& entry : children)
        entry.second->AddBounds(entry.second->matrix + all, bounds);
}

std::optional<T2DDblRect> Instance::GetBounds(const T2DLtGeneral& fromOwn) {
    std::optional<T2DDblRect> bounds;
    AddBounds(fromOwn, bounds);
    return bounds;
}

double Instance::GetExtent(bool across) {
    // The own matrix is applied, so the size is that seen in the parent. It is rounded to whole
    // twips, then turned into pixels.
    const std::optional<T2DDblRect> bounds = GetBounds(matrix);
    return bounds ? std::round(across ? bounds->right - bounds->left : bounds->bottom - bounds->top) /
                        TovixSWF::TwipsPerPixel
                  : 0;
}

Instance::Pose Instance::GetPose() const {
    // A pose that was set is preferred, because a matrix cannot tell everything: an x scale of -1
    // without a turn reads as a scale of 1 turned by 180 degrees, and a scale of 0 loses its
    // angle.
    const double turn = std::atan2(matrix.m21, matrix.m11);
    return pose.value_or(Pose{std::hypot(matrix.m11, matrix.m21), std::hypot(matrix.m12, matrix.m22), turn,
                              std::atan2(-matrix.m12, matrix.m22) - turn});
}

TovixSWF::Value Instance::GetProperty(Property property) {
    switch (property) {
    case Property::X:
        return matrix.m13 / TovixSWF::TwipsPerPixel;
    case Property::Y:
        return matrix.m23 / TovixSWF::TwipsPerPixel;
    case Property::XScale:
        return GetPose().xScale * 100;
    case Property::YScale:
        return GetPose().yScale * 100;
    case Property::Rotation:
        // Adding zero turns -0 into 0, which would otherwise show in a text.
        return GetPose().turn / Degree + 0.;
    case Property::CurrentFrame:
        return double(GetFrame() + 1);
    case Property::TotalFrames:
    case Property::FramesLoaded:
        return double(CountFrames());
    case Property::Alpha:
        // 256 is opaque, so 128 reads as 50.
        return colours.multiply[3] * 100. / 256;
    case Property::Visible:
        return visible;
    case Property::Width:
        return GetExtent(true);
    case Property::Height:
        return GetExtent(false);
    case Property::Name:
        return performance.machine.MakeText(name);
    case Property::XMouse:
    case Property::YMouse: {
        const T2DLtGeneral toStage = GetToStage();
        // An instance scaled down to nothing has no inverse, and reports the mouse at 0.
        const T2DDblPoint  own =
            toStage.HasInverse() ? toStage.GetInverse().ApplyTo(performance.machine.mouse) : T2DDblPoint();
        return (property == Property::XMouse ? own.x : own.y) / TovixSWF::TwipsPerPixel;
    }
    default:
        return {};
    }
}

void Instance::SetColours(const TovixSWF::ColourTransform& changed) {
    // Having a pose, even an unchanged one, is what keeps the timeline from setting the colours
    // again in Move.
    pose = GetPose();
    performance.changed |= !(colours == changed);
    colours = changed;
}

void Instance::SetProperty(Property property, const TovixSWF::Value& value) {
    TovixSWF::Interpreter& machine = performance.machine;
    if (property == Property::Name) {
        const TovixSWF::SharedText text = machine.ToText(value);
        machine.Spend(text->size() / 8, 4 * text->size());
        return Rename(*text);
    }
    // Nothing, or what does not convert to a finite number, leaves the property as it is.
    const double number = value.IsNothing() ? NAN : machine.ToNumber(value);
    if (!std::isfinite(number))
        return;
    const auto before = std::tuple(matrix, colours, visible);
    Pose       now    = GetPose();
    switch (property) {
    case Property::X:
        matrix.m13 = RoundHalfUp(number * TovixSWF::TwipsPerPixel);
        break;
    case Property::Y:
        matrix.m23 = RoundHalfUp(number * TovixSWF::TwipsPerPixel);
        break;
    case Property::XScale:
        now.xScale = number / 100;
        break;
    case Property::YScale:
        now.yScale = number / 100;
        break;
    case Property::Rotation:
        // Brought to the range from -180 to 180: 270 becomes -90, and 450 becomes 90.
        now.turn = std::remainder(number, 360) * Degree;
        break;
    case Property::Alpha:
        colours.multiply[3] = Clamp<int16_t>(number * 256 / 100);
        break;
    case Property::Visible:
        visible = number != 0;
        break;
    case Property::Width:
    case Property::Height:
        // At 40 pixels wide, asking for 100 multiplies the x scale by 2.5. Without an extent there
        // is nothing to scale, and no division by zero.
        if (const double extent = GetExtent(property == Property::Width); extent > 0)
            (property == Property::Width ? now.xScale : now.yScale) *= number / extent;
        break;
    default:
        // Properties that can only be read end here, before the pose is fixed.
        return;
    }
    if (property != Property::Visible) {
        pose   = now;
        // The reverse of GetPose: an x scale of 2 turned by 90 degrees gives m11 = 0 and m21 = 2.
        // The position is no part of the pose and is carried over, including one set just above.
        matrix = {now.xScale * std::cos(now.turn), -now.yScale * std::sin(now.turn + now.skew), matrix.m13,
                  now.xScale * std::sin(now.turn), now.yScale * std::cos(now.turn + now.skew),  matrix.m23};
    }
    performance.changed |= before != std::tuple(matrix, colours, visible);
}

} // namespace TovixGDI::player
