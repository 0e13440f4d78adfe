// What scripts do with clips, and ask of the user
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/swf/BuiltIns.h"
#include "platform/swf/Native.h"

#include <chrono>
#include <ctime>

namespace TovixSWF {
namespace {

Value WithMembers(Clip* clip, Call call, const Value& members) {
    if (Object* const source = clip ? members.As() : nullptr)
        for (const Value& name : call.machine.ListNames(*source))
            call.machine.Set(*clip, *call.machine.ToText(name),
                             call.machine.Get(members, *call.machine.ToText(name)));
    return clip;
}

void InstallClips(Interpreter& machine) {
    DefineClass(machine, u"MovieClip", *machine.prototypes.clip, [](Call) { return Value(); });
    const auto method = MethodsOf<Clip>(machine, *machine.prototypes.clip);
    for (const auto& [name, step, plays] : std::initializer_list<std::tuple<Word, int, bool>>{
             {u"play", 0, true}, {u"stop", 0, false}, {u"nextFrame", 1, false}, {u"prevFrame", -1, false}})
        method(name, [step = step, plays = plays](Clip& clip, Call) {
            return clip.Goto(clip.GetFrame() + step, plays), Value();
        });
    for (const bool plays : {true, false})
        method(plays ? u"gotoAndPlay" : u"gotoAndStop",
               [plays](Clip& clip, Call c) { return c.machine.Goto(clip, c[0], plays), Value(); });

    const auto depth = [](Call c, size_t index) {
        return SaturatedSum(c.machine.ToInt32(c[index]), Clip::FirstDepth);
    };
    method(u"attachMovie", [=](Clip& clip, Call c) {
        const SharedText exported = TextOf(c, c[0]);
        return exported->empty()
                   ? Value()
                   : WithMembers(clip.Attach(*exported, *TextOf(c, c[1]), depth(c, 2)), c, c[3]);
    });
    method(u"createEmptyMovieClip",
           [=](Clip& clip, Call c) { return clip.Attach({}, *TextOf(c, c[0]), depth(c, 1)); });
    method(u"duplicateMovieClip", [=](Clip& clip, Call c) {
        return WithMembers(clip.Duplicate(*TextOf(c, c[0]), depth(c, 1)), c, c[2]);
    });
    method(u"removeMovieClip", [](Clip& clip, Call) { return clip.Remove(), Value(); });
    method(u"getDepth", [](Clip& clip, Call) { return double(clip.GetDepth() - Clip::FirstDepth); });
    method(u"getNextHighestDepth",
           [](Clip& clip, Call) { return double(clip.GetFreeDepth() - Clip::FirstDepth); });
    method(u"swapDepths", [=](Clip& clip, Call c) {
        const Clip* const other = c[0].As<Clip>();
        if (!other || other->GetParent() == clip.GetParent())
            clip.SwapDepth(other ? other->GetDepth() : depth(c, 0));
        return Value();
    });
    method(u"setMask", [](Clip& clip, Call c) { // a mask that is not found changes nothing
        Clip* const mask  = c[0].IsNothing() ? nullptr : c.machine.FindClip(c[0]);
        const bool  known = mask || (c[0].IsNothing() && !c.arguments.empty());
        if (known)
            clip.SetMask(mask);
        return known;
    });
}

// ---- Places

T2DDblPoint TakePoint(Call call, const Value& from) {
    const double x = call.machine.ToNumber(call.machine.Get(from, u"x"));
    return {x * TwipsPerPixel, call.machine.ToNumber(call.machine.Get(from, u"y")) * TwipsPerPixel};
}

std::optional<T2DDblRect> BoundsOnStage(Clip* clip) {
    return clip ? clip->GetBounds(clip->GetToStage()) : std::nullopt;
}

bool Hits(Clip& clip, Call call) {
    if (call.arguments.size() < 2) {
        const auto own    = BoundsOnStage(&clip);
        const auto theirs = BoundsOnStage(call[0].IsNothing() ? nullptr : call.machine.FindClip(call[0]));
        return own && theirs && own->left <= theirs->right && theirs->left <= own->right &&
               own->top <= theirs->bottom && theirs->top <= own->bottom;
    }
    const double x = call.Number(0) * TwipsPerPixel, y = call.Number(1) * TwipsPerPixel;
    if (!std::isfinite(x) || !std::isfinite(y))
        return false;
    if (call.machine.ToTruth(call[2]))
        return clip.Covers({x, y});
    const auto box = BoundsOnStage(&clip);
    return box && box->left <= x && x <= box->right && box->top <= y && y <= box->bottom;
}

void InstallPlaces(Interpreter& machine) {
    const auto method = MethodsOf<Clip>(machine, *machine.prototypes.clip);
    method(u"hitTest", Hits);
    method(u"getBounds", [](Clip& clip, Call c) -> Value {
        const Clip* const  other = c[0].IsNothing() ? &clip : c.machine.FindClip(c[0]);
        const T2DLtGeneral to    = other ? other->GetToStage() : T2DLtGeneral();
        if (!other || !to.HasInverse())
            return {};
        constexpr double nowhere = (1 << 27) - 1; // where other players have what is empty
        const T2DDblRect box =
            clip.GetBounds(other == &clip ? T2DLtGeneral() : clip.GetToStage() + to.GetInverse())
                .value_or(T2DDblRect(nowhere, nowhere, nowhere, nowhere));
        Object* const answer = c.machine.MakeObject();
        for (const auto& [name, side] :
             {std::pair{u"xMin", box.left}, {u"xMax", box.right}, {u"yMin", box.top}, {u"yMax", box.bottom}})
            c.machine.Set(*answer, name, side / TwipsPerPixel);
        return answer;
    });
    for (const bool outward : {true, false})
        method(outward ? u"localToGlobal" : u"globalToLocal", [outward](Clip& clip, Call c) {
            const T2DLtGeneral toStage = clip.GetToStage();
            if (c[0].As() && toStage.HasInverse()) {
                const T2DDblPoint place =
                    (outward ? toStage : toStage.GetInverse()).ApplyTo(TakePoint(c, c[0]));
                c.machine.Set(*c[0].As(), u"x", place.x / TwipsPerPixel);
                c.machine.Set(*c[0].As(), u"y", place.y / TwipsPerPixel);
            }
            return Value();
        });
    method(u"startDrag", [](Clip& clip, Call c) {
        c.machine.StartDrag(clip, c.machine.ToTruth(c[0]), c.arguments.subspan(!c.arguments.empty()));
        return Value();
    });
    method(u"stopDrag", [](Clip&, Call c) { return c.machine.StopDrag(), Value(); });
}

// ---- The user

void InstallUser(Interpreter& machine) {
    for (const Word name : {u"Key", u"Mouse"}) {
        Object* const object = machine.MakeObject();
        machine.Set(*machine.global, name, object, true);
        machine.Set(*object, u"_listeners", machine.MakeArray(), true);
        for (const bool adds : {true, false})
            Define(machine, *object, adds ? u"addListener" : u"removeListener", [object, adds](Call c) {
                Array* const list = c.machine.Get(object, u"_listeners").As<Array>();
                if (!list || !c[0].As())
                    return false;
                c.machine.Spend(list->items.size() / 8);
                const bool known = std::erase(list->items, c[0]) > 0;
                if (adds) {
                    c.machine.Resize(*list, list->items.size() + 1);
                    list->items.back() = c[0];
                }
                return adds || known;
            });
    }
    Object& keys = *machine.Get(machine.global, u"Key").As();
    for (const auto& [name, code] : std::initializer_list<std::pair<Word, double>>{{u"BACKSPACE", 8},
                                                                                   {u"TAB", 9},
                                                                                   {u"ENTER", 13},
                                                                                   {u"SHIFT", 16},
                                                                                   {u"CONTROL", 17},
                                                                                   {u"CAPSLOCK", 20},
                                                                                   {u"ESCAPE", 27},
                                                                                   {u"SPACE", 32},
                                                                                   {u"PGUP", 33},
                                                                                   {u"PGDN", 34},
                                                                                   {u"END", 35},
                                                                                   {u"HOME", 36},
                                                                                   {u"LEFT", 37},
                                                                                   {u"UP", 38},
                                                                                   {u"RIGHT", 39},
                                                                                   {u"DOWN", 40},
                                                                                   {u"INSERT", 45},
                                                                                   {u"DELETEKEY", 46}})
        machine.Set(keys, name, code, true);
    Define(machine, keys, u"isDown",
           [](Call c) { return c.machine.keysDown.contains(c.machine.ToInt32(c[0])); });
    Define(machine, keys, u"getCode", [](Call c) { return double(c.machine.lastKey); });
    Define(machine, keys, u"getAscii", [](Call c) { return double(c.machine.lastLetter); });
}

// ---- Colours, as a channel x per cent + offset

int16_t ToChannel(double number) {
    constexpr double turn = 1 << 16; // larger numbers start anew, as in all players
    return std::isfinite(number) ? int16_t(int32_t(std::fmod(number, turn))) : 0;
}

void InstallColours(Interpreter& machine) {
    static constexpr std::pair<Word, Word> channels[] = {
        {u"ra", u"rb"}, {u"ga", u"gb"}, {u"ba", u"bb"}, {u"aa", u"ab"}};
    Object* const prototype = machine.MakeObject();
    DefineClass(machine, u"Color", *prototype, [](Call c) {
        if (c.constructs)
            c.machine.Set(*c.self.As(), u"target", c[0], true);
        return Value();
    });
    // The clip is looked for at each call. An empty path names none, though elsewhere it is the script's own.
    const auto method = [&](Word name, Value (*act)(Clip&, ColourTransform, Call)) {
        Define(machine, *prototype, name, [act](Call c) {
            const Value target = c.machine.Get(c.self, u"target");
            Clip* const clip =
                target.IsNothing() || TextOf(c, target)->empty() ? nullptr : c.machine.FindClip(target);
            return clip ? act(*clip, clip->GetColours(), c) : Value();
        });
    };
    method(u"setRGB", [](Clip& clip, ColourTransform colours, Call c) {
        const int32_t rgb = c.machine.ToInt32(c[0]);
        for (const int i : {0, 1, 2}) {
            colours.multiply[i] = 0;
            colours.add[i]      = BYTE(rgb >> (16 - 8 * i));
        }
        return clip.SetColours(colours), Value();
    });
    method(u"getRGB", [](Clip&, ColourTransform colours, Call) -> Value {
        const auto& [r, g, b, a] = colours.add;
        return double((r & 255) << 16 | (g & 255) << 8 | (b & 255));
    });
    method(u"setTransform", [](Clip& clip, ColourTransform colours, Call c) {
        Object* const given = c[0].As();
        for (size_t i = 0; given && i < std::size(channels); ++i) {
            if (const auto share = c.machine.FindOwn(*given, channels[i].first))
                colours.multiply[i] = ToChannel(c.machine.ToNumber(*share) * 256 / 100);
            if (const auto offset = c.machine.FindOwn(*given, channels[i].second))
                colours.add[i] = ToChannel(c.machine.ToNumber(*offset));
        }
        return clip.SetColours(colours), Value();
    });
    method(u"getTransform", [](Clip&, ColourTransform colours, Call c) -> Value {
        Object* const answer = c.machine.MakeObject();
        for (size_t i = 0; i < std::size(channels); ++i) {
            c.machine.Set(*answer, channels[i].first, colours.multiply[i] * 100. / 256);
            c.machine.Set(*answer, channels[i].second, double(colours.add[i]));
        }
        return answer;
    });
}

// ---- Text fields

constexpr Word alignments[] = {u"left", u"right", u"center", u"justify"}; // in the order of the records

constexpr std::pair<Word, int TextField::*> lengths[] = {{u"size", &TextField::height},
                                                         {u"leftMargin", &TextField::leftMargin},
                                                         {u"rightMargin", &TextField::rightMargin},
                                                         {u"indent", &TextField::indent},
                                                         {u"leading", &TextField::leading}};

// What the format does not say stays.
TextField Styled(TextField field, Call call, const Value& format) {
    const auto take = [&](Word name, auto set) {
        if (const Value value = call.machine.Get(format, name); !value.IsNothing())
            set(value);
    };
    take(u"font", [&](const Value& value) { field.face = ToUtf8(*TextOf(call, value)); });
    take(u"bold", [&](const Value& value) { field.bold = call.machine.ToTruth(value); });
    take(u"italic", [&](const Value& value) { field.italic = call.machine.ToTruth(value); });
    take(u"underline", [&](const Value& value) { field.underlined = call.machine.ToTruth(value); });
    take(u"align", [&](const Value& value) {
        const auto found = std::ranges::find(alignments, Word(*call.machine.ToText(value)));
        if (found != std::end(alignments))
            field.align = TextField::Align(found - alignments);
    });
    for (const auto& [name, length] : lengths)
        take(name, [&, length = length](const Value& value) {
            field.*length = std::clamp(ToTwips(call.machine.ToNumber(value)), -65535, 65535);
        });
    return field;
}

// Without what only the movie's font knows
Value FormatOf(const TextField& field, Call call) {
    Object* const answer = call.machine.MakeObject();
    const auto    set    = [&](Word name, Value value) { call.machine.Set(*answer, name, std::move(value)); };
    if (!field.face.empty())
        set(u"font", call.machine.MakeText(FromUtf8(field.face)));
    if (field.bold)
        set(u"bold", *field.bold);
    if (field.italic)
        set(u"italic", *field.italic);
    set(u"underline", field.underlined);
    set(u"align", call.machine.MakeText(CString(alignments[field.align])));
    for (const auto& [name, length] : lengths)
        set(name, double(field.*length) / TwipsPerPixel);
    return answer;
}

void InstallFields(Interpreter& machine) {
    static constexpr Word parts[] = {u"font",        u"size",   u"color",  u"bold",  u"italic",
                                     u"underline",   u"url",    u"target", u"align", u"leftMargin",
                                     u"rightMargin", u"indent", u"leading"};
    DefineClass(machine, u"TextFormat", *machine.MakeObject(), [](Call c) {
        for (size_t i = 0; c.constructs && i < std::min(c.arguments.size(), std::size(parts)); ++i)
            c.machine.Set(*c.self.As(), parts[i], c[i]);
        return Value();
    });
    const auto method = MethodsOf<Clip>(machine, *machine.prototypes.clip);
    method(u"createTextField", [](Clip& clip, Call c) -> Value {
        const SharedText name  = TextOf(c, c[0]);
        const int        depth = SaturatedSum(c.machine.ToInt32(c[1]), Clip::FirstDepth);
        const int        x = ToTwips(c.Number(2)), y = ToTwips(c.Number(3));
        const CSize      size(std::max(ToTwips(c.Number(4)), 0), std::max(ToTwips(c.Number(5)), 0));
        Clip* const      field =
            clip.MakeField({.bounds = CRect(CPoint(), size), .face = "Times New Roman"}, *name, depth);
        if (field) {
            field->SetProperty(Property::X, double(x) / TwipsPerPixel);
            field->SetProperty(Property::Y, double(y) / TwipsPerPixel);
        }
        return field;
    });
    for (const Word name :
         {u"setTextFormat", u"setNewTextFormat"}) // of a part of the text: that is passed over
        method(name, [](Clip& clip, Call c) {
            if (clip.GetField() && c[0].As()) {
                clip.SetField(Styled(*clip.GetField(), c, c[0]));
                if (const Value colour = c.machine.Get(c[0], u"color"); !colour.IsNothing())
                    c.machine.Set(clip, u"textColor", c.machine.ToNumber(colour));
            }
            return Value();
        });
    for (const Word name : {u"getTextFormat", u"getNewTextFormat"})
        method(name,
               [](Clip& clip, Call c) { return clip.GetField() ? FormatOf(*clip.GetField(), c) : Value(); });
    method(u"removeTextField", [](Clip& clip, Call) { return clip.Remove(), Value(); });
}

// ---- Time

void InstallTime(Interpreter& machine) {
    Object& global = *machine.global;
    for (const bool repeats : {true, false})
        Define(machine, global, repeats ? u"setInterval" : u"setTimeout", [repeats](Call c) -> Value {
            const size_t at = c[0].As<Callable>() ? 1 : 2; // of the period
            if (!c[0].As() || c.arguments.size() <= at)
                return {};
            std::vector<Value> call(c.arguments.begin(), c.arguments.end());
            call.erase(call.begin() + at);
            return double(c.machine.StartTimer(std::move(call), c.Number(at), repeats));
        });
    for (const Word name : {u"clearInterval", u"clearTimeout"})
        Define(machine, global, name,
               [](Call c) { return c.machine.StopTimer(c.machine.ToInt32(c[0])), Value(); });

    // In the time of this place. A date holds the milliseconds since 1970.
    Object* const dates = machine.MakeObject();
    DefineClass(machine, u"Date", *dates, [](Call c) -> Value {
        if (!c.constructs)
            return {};
        double parts[] = {1970, 0, 1, 0, 0, 0, 0}; // from the year on
        for (size_t i = 0; i < std::min(c.arguments.size(), std::size(parts)); ++i)
            parts[i] = c.Number(i);
        double now = parts[0];
        if (c.arguments.empty()) {
            now = double(std::chrono::duration_cast<std::chrono::milliseconds>(
                             std::chrono::system_clock::now().time_since_epoch())
                             .count());
        } else if (c.arguments.size() > 1) {
            tm local{.tm_sec   = ToInt(parts[5]),
                     .tm_min   = ToInt(parts[4]),
                     .tm_hour  = ToInt(parts[3]),
                     .tm_mday  = ToInt(parts[2]),
                     .tm_mon   = ToInt(parts[1]),
                     .tm_year  = SaturatedDifference(ToInt(parts[0]), parts[0] < 100 ? 0 : 1900),
                     .tm_isdst = -1};
            now = double(mktime(&local)) * 1000 + parts[6];
        }
        c.self.As()->primitive = now;
        return {};
    });
    const auto method = [&](Word name, Value (*part)(const tm&, double, Call)) {
        Define(machine, *dates, name, [part](Call c) -> Value {
            const double now = c.self.As() ? c.machine.ToNumber(c.self.As()->primitive) : NAN;
            if (!(std::abs(now) < 1e15))
                return NAN;
            const time_t seconds = time_t(std::floor(now / 1000));
            tm           local{};
            localtime_r(&seconds, &local);
            return part(local, now, c);
        });
    };
    method(u"toString", [](const tm& t, double, Call c) {
        char text[64];
        return c.machine.MakeText(
            CString(text, text + strftime(text, sizeof text, "%a %b %d %H:%M:%S GMT%z %Y", &t)));
    });
    method(u"getTime", [](const tm&, double now, Call) -> Value { return now; });
    method(u"getMilliseconds",
           [](const tm&, double now, Call) -> Value { return now - std::floor(now / 1000) * 1000; });
    method(u"getSeconds", [](const tm& t, double, Call) -> Value { return double(t.tm_sec); });
    method(u"getMinutes", [](const tm& t, double, Call) -> Value { return double(t.tm_min); });
    method(u"getHours", [](const tm& t, double, Call) -> Value { return double(t.tm_hour); });
    method(u"getDay", [](const tm& t, double, Call) -> Value { return double(t.tm_wday); });
    method(u"getDate", [](const tm& t, double, Call) -> Value { return double(t.tm_mday); });
    method(u"getMonth", [](const tm& t, double, Call) -> Value { return double(t.tm_mon); });
    method(u"getFullYear", [](const tm& t, double, Call) -> Value { return t.tm_year + 1900.; });
    method(u"getTimezoneOffset", [](const tm& t, double, Call) -> Value { return -t.tm_gmtoff / 60.; });
}

// A movie goes on without these, and the log tells once that it asked.
void InstallMissing(Interpreter& machine) {
    const auto define = [&](Object& owner, Word name, Word told = {}) {
        Define(machine, owner, name, [told = CString(told.empty() ? name : told)](Call c) {
            c.machine.TellMissing(told);
            return Value();
        });
    };
    for (const Word name : {u"LoadVars", u"LocalConnection", u"MovieClipLoader", u"NetConnection",
                            u"NetStream", u"SharedObject", u"Sound", u"XML", u"XMLSocket"})
        define(*machine.global, name);
    for (const Word name : {u"addProperty", u"watch"})
        define(*machine.prototypes.object, name);
    define(*machine.Get(machine.global, u"Object").As(), u"registerClass", u"Object.registerClass");
    Object* const flash = machine.Get(machine.global, u"flash").As();
    for (const Word name : {u"ColorTransform", u"Point", u"Rectangle", u"Transform"})
        define(*machine.Get(flash, u"geom").As(), name, u"flash.geom");
    Object* const display = machine.MakeObject();
    machine.Set(*flash, u"display", display, true);
    define(*display, u"BitmapData");
}

} // namespace

void InstallStage(Interpreter& machine) {
    InstallClips(machine);
    InstallPlaces(machine);
    InstallUser(machine);
    InstallColours(machine);
    InstallFields(machine);
    InstallTime(machine);
    InstallMissing(machine);
}

} // namespace TovixSWF
