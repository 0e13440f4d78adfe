#include "platform/swf/Interpreter.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/swf/BuiltIns.h"
#include "platform/swf/Scanner.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <set>
#include <utility>

namespace TovixSWF {
namespace {

using Word = std::u16string_view;

constexpr int    MostPrototypes  = 256; // in a chain: it may be a ring
constexpr size_t LettersAnAction = 8;

constexpr Word PropertyNames[] = {u"_x",           u"_y",      u"_xscale",       u"_yscale", u"_currentframe",
                                  u"_totalframes", u"_alpha",  u"_visible",      u"_width",  u"_height",
                                  u"_rotation",    u"_target", u"_framesloaded", u"_name",   u"_xmouse",
                                  u"_ymouse"};

// The members of a text field
constexpr Word PlainText = u"text", MarkedText = u"htmlText";

CString Folded(Word name) {
    CString folded(name);
    for (char16_t& c : folded)
        c += c >= 'A' && c <= 'Z' ? 32 : 0;
    return folded;
}

std::optional<Property> FindProperty(Word name) {
    if (name.starts_with(u'_'))
        if (const auto found = std::ranges::find(PropertyNames, Folded(name));
            found != std::end(PropertyNames)) {
            const int index = int(found - PropertyNames), beyond = index - int(Property::Name) - 1;
            return Property(beyond < 0 ? index : int(Property::XMouse) + beyond);
        }
    return std::nullopt;
}

std::optional<size_t> IndexOf(Word name) {
    if (name.size() > 1 && name[0] == '0')
        return std::nullopt;
    const double index = TakeDigits(name, 10, 9);
    return name.empty() && index >= 0 ? std::optional(size_t(index)) : std::nullopt;
}

size_t MemberBytes(Word name) { return 192 + 4 * name.size(); }

double ReadNumber(Word text) {
    while (!text.empty() && IsBlank(text[0]))
        text.remove_prefix(1);
    const bool negative = text.starts_with(u'-');
    text.remove_prefix(negative || text.starts_with(u'+'));
    const bool hex = text.starts_with(u"0x") || text.starts_with(u"0X");
    text.remove_prefix(hex ? 2 : 0);
    const double number = hex ? TakeDigits(text, 16) : TakeDecimal(text);
    return !text.empty() ? NAN : negative ? -number : number;
}

} // namespace

CString NumberText(double number) {
    if (!std::isfinite(number))
        return std::isnan(number) ? u"NaN" : number < 0 ? u"-Infinity" : u"Infinity";
    char buffer[32];
    if (number == ToInt(number))
        return CString(buffer, std::to_chars(buffer, buffer + 32, ToInt(number)).ptr);

    *std::to_chars(buffer, buffer + 31, std::abs(number), std::chars_format::scientific, 14).ptr = 0;
    const int   exponent = std::atoi(buffer + 17); // d.dddddddddddddde+x
    std::string digits   = buffer[0] + std::string(buffer + 2, 14);
    digits.resize(digits.find_last_not_of('0') + 1);
    const bool   plain = exponent >= -5 && exponent < 15;
    const size_t whole = plain && exponent > 0 ? exponent + 1 : 1;
    if (plain && exponent < 0)
        digits.insert(0, -exponent, '0');
    if (digits.size() > whole)
        digits.insert(whole, ".");
    else
        digits.resize(whole, '0');
    if (!plain)
        digits += (exponent < 0 ? "e" : "e+") + std::to_string(exponent);
    return FromUtf8(number < 0 ? "-" + digits : digits);
}

void Array::ListHeld(std::vector<Object*>& held) const {
    for (const Value& item : items)
        if (item.Is<Object*>())
            held.push_back(item.As());
}

double Invocation::Number(size_t index) const { return machine.ToNumber((*this)[index]); }

Interpreter::Interpreter(int version) : version(version) { InstallBuiltIns(*this); }

// ---- Limits and memory

void Interpreter::Exhaust() { throw Exhausted(); }

void Interpreter::TellUnknownName(Word name) {
    for (const Word lacked : {u"super", u"transform", u"_droptarget"})
        if (IsSameName(name, lacked))
            TellMissing(CString(lacked));
}

void Interpreter::TellMissing(const CString& name) {
    if (missing.insert(name).second)
        TCTraceError(FormatA("A movie's script asks for '%s', which our player does not have", name));
}

void Interpreter::Spend(size_t actions, size_t bytes) {
    actionsLeft -= int64_t(actions);
    objectBytes += bytes;
    if (actionsLeft < 0 || objectBytes + textBytes + stack.size() * sizeof(Value) > MostBytes)
        Exhaust();
}

void Interpreter::Refresh(std::initializer_list<Object*> roots) {
    actionsLeft = MostActions;
    if (heap.size() > 2 * keptObjects + 1000 || objectBytes + textBytes > keptBytes + MostBytes / 16)
        Collect(roots);
}

void Interpreter::Collect(std::vector<Object*> open) {
    open.insert(open.end(),
                {global, prototypes.object, prototypes.function, prototypes.array, prototypes.text,
                 prototypes.number, prototypes.truth, prototypes.clip, drag.clip});
    for (const Timer& timer : timers)
        open.push_back(timer.call);
    objectBytes = 0;
    while (!open.empty()) {
        Object* const object = open.back();
        open.pop_back();
        if (!object || std::exchange(object->marked, true))
            continue;
        objectBytes += object->GetBytes();
        open.push_back(object->prototype);
        object->ListHeld(open);
        for (const auto& [key, member] : object->members) {
            objectBytes += MemberBytes(key);
            open.push_back(member.value.As());
        }
    }
    spareScopes.clear();
    std::erase_if(heap, [](const auto& object) { return !std::exchange(object->marked, false); });
    keptObjects = heap.size();
    keptBytes   = objectBytes + textBytes;
}

Value Interpreter::MakeText(CString text) {
    struct Counted {
        Counted(CString text, size_t& account) : text(std::move(text)), account(account) {
            account += Bytes();
        }
        ~Counted() { account -= Bytes(); }
        size_t Bytes() const { return 80 + 2 * text.capacity(); }

        const CString text;
        size_t&       account;
    };
    const auto counted = std::make_shared<Counted>(std::move(text), textBytes);
    Spend(counted->text.size() / 256); // a plain copy
    return SharedText(counted, &counted->text);
}

Object* Interpreter::MakeObject() { return Adopt(std::make_unique<Object>(), prototypes.object); }

Array* Interpreter::MakeArray(std::vector<Value> items) {
    Spend(items.size());
    auto array   = std::make_unique<Array>();
    array->items = std::move(items);
    return Adopt(std::move(array), prototypes.array);
}

void Interpreter::Resize(Array& array, size_t size) {
    std::vector<Value>& items = array.items;
    if (size > items.capacity()) {
        const size_t room = std::max(size, items.capacity() * 3 / 2);
        Spend(0, (room - items.capacity()) * sizeof(Value));
        items.reserve(room);
    }
    Spend(size > items.size() ? (size - items.size()) / 4 : 0);
    items.resize(size);
}

// ---- Conversions

bool Interpreter::ToTruth(const Value& value) {
    if (value.Is<SharedText>() && version >= 7)
        return !std::get<SharedText>(value)->empty();
    return value.Is<Object*>() || std::abs(ToNumber(value)) > 0;
}

double Interpreter::ToNumber(const Value& value) {
    if (value.Is<double>())
        return std::get<double>(value);
    if (value.Is<bool>())
        return std::get<bool>(value);
    if (value.IsNothing())
        return version >= 7 ? NAN : 0;
    if (value.Is<Object*>()) {
        const Value primitive = ToPrimitive(value);
        return primitive.Is<Object*>() ? NAN : ToNumber(primitive);
    }
    Spend(ToText(value)->size() / LettersAnAction);
    const double number = ReadNumber(*ToText(value));
    return version < 5 && std::isnan(number) ? 0 : number;
}

int32_t Interpreter::ToInt32(const Value& value) {
    const double number = ToNumber(value);
    return std::isfinite(number) ? int32_t(int64_t(std::fmod(number, 4294967296.))) : 0;
}

Value Interpreter::ToPrimitive(const Value& value) {
    if (!value.Is<Object*>() || value.As<Clip>())
        return value;
    return Call(Get(value, u"valueOf"), value);
}

CString Interpreter::PathOf(Clip& clip) {
    if (!clip.GetParent())
        return u"_level0";
    return PathOf(*clip.GetParent()).append(u".").append(*ToText(clip.GetProperty(Property::Name)));
}

SharedText Interpreter::ToText(const Value& value) {
    if (value.Is<SharedText>()) {
        Spend(std::get<SharedText>(value)->size() / 256);
        return std::get<SharedText>(value);
    }
    CString text;
    if (value.Is<double>())
        text = NumberText(std::get<double>(value));
    else if (value.Is<bool>())
        text = version < 5 ? NumberText(ToNumber(value)) : std::get<bool>(value) ? u"true" : u"false";
    else if (value.IsNothing())
        text = !value.IsUndefined() ? u"null" : version >= 7 ? u"undefined" : u"";
    else if (Clip* const clip = value.As<Clip>())
        text = PathOf(*clip);
    else if (const Value told = Call(Get(value, u"toString"), value); told.Is<SharedText>())
        return ToText(told);
    else
        text = u"[type Object]";
    return std::get<SharedText>(MakeText(std::move(text)));
}

CString Interpreter::TypeOf(const Value& value) const {
    constexpr Word names[] = {u"undefined", u"null", u"boolean", u"number", u"string", u"object"};
    return CString(value.As<Clip>()       ? u"movieclip"
                   : value.As<Callable>() ? u"function"
                                          : names[value.index()]);
}

bool Interpreter::AreIdentical(const Value& a, const Value& b) {
    return a.Is<SharedText>() && b.Is<SharedText>() ? *ToText(a) == *ToText(b) : a == b;
}

bool Interpreter::AreEqual(const Value& a, const Value& b) {
    if (a.IsNothing() || b.IsNothing())
        return a.IsNothing() && b.IsNothing();
    if (a.index() == b.index())
        return AreIdentical(a, b);
    if (!a.Is<Object*>() && !b.Is<Object*>())
        return ToNumber(a) == ToNumber(b);
    const Value x = ToPrimitive(a), y = ToPrimitive(b);
    return !x.Is<Object*>() && !y.Is<Object*>() && AreEqual(x, y);
}

Value Interpreter::IsLess(const Value& a, const Value& b) {
    const Value x = ToPrimitive(a), y = ToPrimitive(b);
    if (x.Is<SharedText>() && y.Is<SharedText>())
        return *ToText(x) < *ToText(y);
    const double left = ToNumber(x), right = ToNumber(y);
    return std::isunordered(left, right) ? Value() : left < right;
}

bool Interpreter::IsInstance(const Value& value, const Value& constructor) {
    const Object* const wanted = Get(constructor, u"prototype").As();
    const Object*       object = value.As();
    for (int i = 0; object && wanted && i < MostPrototypes; ++i)
        if (object = object->prototype; object == wanted)
            return true;
    return false;
}

// ---- Members

CString Interpreter::KeyOf(Word name) const { return version >= 7 ? CString(name) : Folded(name); }

bool Interpreter::IsSameName(Word a, Word b) const { return a.size() == b.size() && KeyOf(a) == KeyOf(b); }

std::optional<Value> Interpreter::FindOwn(Object& object, Word name) {
    Spend(name.size() / LettersAnAction);
    if (const auto found = version >= 7 ? object.members.find(name) : object.members.find(Folded(name));
        found != object.members.end())
        return found->second.value;
    if (name == u"__proto__")
        return object.prototype;
    if (object.primitive.Is<SharedText>() && IsSameName(name, u"length"))
        return double(ToText(object.primitive)->size());
    if (const auto* const array = dynamic_cast<Array*>(&object)) {
        if (const auto index = IndexOf(name); index && *index < array->items.size())
            return array->items[*index];
        if (IsSameName(name, u"length"))
            return double(array->items.size());
    } else if (auto* const clip = dynamic_cast<Clip*>(&object)) {
        if (const auto property = FindProperty(name))
            return clip->GetProperty(*property);
        if (const bool marked = IsSameName(name, MarkedText); marked || IsSameName(name, PlainText))
            if (SharedText text = clip->GetText(marked))
                return text;
        if (clip->GetField()) {
            if (IsSameName(name, u"length"))
                return double(clip->GetText(false)->size());
            if (const bool wide = IsSameName(name, u"textWidth"); wide || IsSameName(name, u"textHeight"))
                return std::round((wide ? clip->GetTextSize().cx : clip->GetTextSize().cy) / TwipsPerPixel);
        }
        if (IsSameName(name, u"_root") || IsSameName(name, u"_level0"))
            return clip->GetRoot();
        if (IsSameName(name, u"_parent"))
            return clip->GetParent();
        if (Clip* const child = clip->FindChild(name))
            return child;
    }
    return std::nullopt;
}

std::optional<Value> Interpreter::Find(Object& first, Word name) {
    Object* object = &first;
    for (int i = 0; object && i < MostPrototypes; ++i, object = object->prototype) {
        Spend(i > 2);
        if (auto value = FindOwn(*object, name))
            return value;
    }
    return std::nullopt;
}

Value Interpreter::Get(const Value& owner, Word name) {
    if (owner.Is<SharedText>() && IsSameName(name, u"length"))
        return double(std::get<SharedText>(owner)->size());
    Object* const        object = owner.Is<SharedText>() ? prototypes.text
                                  : owner.Is<double>()   ? prototypes.number
                                  : owner.Is<bool>()     ? prototypes.truth
                                                         : owner.As();
    std::optional<Value> found  = object ? Find(*object, name) : std::nullopt;
    if (!found && owner.As<Clip>())
        TellUnknownName(name);
    return found.value_or(Value());
}

void Interpreter::Set(Object& object, Word name, Value value, bool hidden) {
    Spend(name.size() / LettersAnAction);
    if (name == u"__proto__") {
        object.prototype = value.As();
        return;
    }
    if (auto* const array = dynamic_cast<Array*>(&object)) {
        if (const auto index = IndexOf(name)) {
            Resize(*array, std::max(*index + 1, array->items.size()));
            array->items[*index] = std::move(value);
            return;
        }
        if (IsSameName(name, u"length"))
            return Resize(*array, std::max(ToInt32(value), 0));
    } else if (auto* const clip = dynamic_cast<Clip*>(&object)) {
        if (const auto property = FindProperty(name))
            return clip->SetProperty(*property, value);
        if (const bool marked = IsSameName(name, MarkedText);
            (marked || IsSameName(name, PlainText)) && clip->GetText(true))
            return clip->SetText(ToText(value), marked);
    }
    const auto [entry, isNew] = object.members.try_emplace(KeyOf(name));
    if (isNew)
        entry->second = {CString(name), {}, ++lastOrder, hidden};
    entry->second.value = std::move(value);
    Spend(0, isNew ? MemberBytes(name) : 0);
}

bool Interpreter::Delete(Object& object, Word name) {
    Spend(name.size() / LettersAnAction);
    auto* const array = dynamic_cast<Array*>(&object);
    if (const auto index = IndexOf(name); array && index && *index < array->items.size()) {
        array->items[*index] = {};
        return true;
    }
    if (!object.members.erase(KeyOf(name)))
        return false;
    objectBytes -= MemberBytes(name);
    return true;
}

// The oldest first, and prototypes before their heirs: a loop takes them from the end.
std::vector<Value> Interpreter::ListNames(Object& first) {
    std::vector<Value> names;
    std::set<Word>     seen;
    const Object*      object = &first;
    for (int i = 0; object && i < MostPrototypes; ++i, object = object->prototype) {
        std::map<uint64_t, Word, std::greater<>> own;
        for (const auto& [key, member] : object->members) {
            Spend(1 + key.size() / LettersAnAction);
            if (seen.insert(key).second && !member.hidden)
                own[member.order] = member.name;
        }
        for (const auto& entry : own)
            names.push_back(MakeText(CString(entry.second)));
        if (const auto* const clip = dynamic_cast<const Clip*>(object))
            for (CString& child : clip->ListChildren())
                names.push_back(MakeText(std::move(child)));
        if (const auto* const array = dynamic_cast<const Array*>(object))
            for (size_t index = array->items.size(); index--; Spend())
                names.push_back(MakeText(NumberText(double(index))));
    }
    std::ranges::reverse(names);
    return names;
}

// ---- Calls

Value Interpreter::Call(const Value& function, const Value& self, std::span<const Value> arguments,
                        bool constructs) {
    Callable* const callable = function.As<Callable>();
    if (!callable)
        return {};
    Spend(4 + arguments.size());
    if (++calls > MostCalls)
        Exhaust();
    Value result = callable->Invoke({*this, self, arguments, constructs});
    --calls;
    return result;
}

Value Interpreter::Construct(const Value& function, std::span<const Value> arguments) {
    if (!function.As<Callable>())
        return {};
    Object* const object = Adopt(std::make_unique<Object>(), Get(function, u"prototype").As());
    const Value   result = Call(function, object, arguments, true);
    return result.Is<Object*>() ? result : object;
}

void Interpreter::Goto(Clip& clip, const Value& frame, bool plays) {
    Spend(frame.Is<SharedText>() ? ToText(frame)->size() / LettersAnAction : 0);
    const double number = frame.Is<double>() ? ToNumber(frame) : ReadNumber(*ToText(frame));
    if (number >= 1)
        clip.Goto(ToInt(number) - 1, plays);
    else if (const auto labelled = frame.Is<SharedText>() ? clip.FindLabel(*ToText(frame)) : std::nullopt)
        clip.Goto(*labelled, plays);
}

void Interpreter::RunHandler(Clip& clip, Word name) {
    Guard([&] { Call(Get(&clip, name), &clip); });
}

void Interpreter::SetVariable(Clip& clip, Word name, CString text) {
    Guard([&] { Set(clip, name, MakeText(std::move(text))); });
}

Object* Interpreter::FollowPath(Object& from, Word& path) {
    Value owner = &from;
    for (size_t end; (end = path.find_first_of(u".:/")) != Word::npos; path.remove_prefix(end + 1))
        if (end)
            owner = Get(owner, path.substr(0, end));
    return owner.As();
}

SharedText Interpreter::GetVariable(Clip& clip, Word path) {
    SharedText text;
    Guard([&] {
        Object* const owner = FollowPath(clip, path);
        const Value   value = Get(owner, path);
        if (!value.IsUndefined())
            text = ToText(value);
    });
    return text;
}

bool Interpreter::HasHandler(Clip& clip, Word name) const {
    const Object* object = &clip;
    for (int i = 0; object && i < 8; ++i, object = object->prototype) // asked of every clip in every frame
        if (const auto found = version >= 7 ? object->members.find(name) : object->members.find(Folded(name));
            found != object->members.end())
            return found->second.value.As<Callable>();
    return false;
}

// Only a plain value counts: another would run a script.
bool Interpreter::IsEnabled(const Clip& clip) const {
    const auto found = clip.members.find(KeyOf(u"enabled"));
    if (found == clip.members.end())
        return true;
    const Value& value = found->second.value;
    return !value.IsNothing() && value != Value(false) && value != Value(0.);
}

// ---- The user

void Interpreter::StartDrag(Clip& clip, bool centred, std::span<const Value> box) {
    constexpr double farthest = 1 << 30;
    double           sides[]  = {-farthest, -farthest, farthest, farthest};
    for (size_t i = 0; i < std::min(box.size(), std::size(sides)); ++i)
        if (const double side = ToNumber(box[i]) * TwipsPerPixel; std::abs(side) < farthest)
            sides[i] = side;
    const auto [left, top, right, bottom] = sides;
    drag                                  = {&clip,
                                             {},
                                             {std::min(left, right), std::max(left, right), std::min(top, bottom), std::max(top, bottom)}};
    if (centred)
        return MoveMouse(mouse);
    const T2DLtGeneral toStage = clip.GetParent() ? clip.GetParent()->GetToStage() : T2DLtGeneral();
    if (toStage.HasInverse()) {
        const T2DDblPoint hand = toStage.GetInverse().ApplyTo(mouse);
        drag.grip              = {ToNumber(clip.GetProperty(Property::X)) * TwipsPerPixel - hand.x,
                                  ToNumber(clip.GetProperty(Property::Y)) * TwipsPerPixel - hand.y};
    }
}

void Interpreter::MoveMouse(T2DDblPoint to) {
    mouse = to;
    const T2DLtGeneral toStage =
        drag.clip && drag.clip->GetParent() ? drag.clip->GetParent()->GetToStage() : T2DLtGeneral();
    if (!drag.clip || !toStage.HasInverse())
        return;
    const T2DDblPoint hand = toStage.GetInverse().ApplyTo(to);
    drag.clip->SetProperty(
        Property::X, std::clamp(hand.x + drag.grip.x, drag.limits.left, drag.limits.right) / TwipsPerPixel);
    drag.clip->SetProperty(
        Property::Y, std::clamp(hand.y + drag.grip.y, drag.limits.top, drag.limits.bottom) / TwipsPerPixel);
}

// Scripts are attached to the codes of letters and to a few numbers for other keys, but ask for the keys.
void Interpreter::PressKey(bool down, int code) {
    constexpr std::pair<int, int> others[] = {{1, 37},  {2, 39},  {3, 36},  {4, 35},  {5, 45}, {6, 46},
                                              {14, 38}, {15, 40}, {16, 33}, {17, 34}, {18, 9}, {19, 27}};
    int                           key      = code >= 'a' && code <= 'z' ? code - 32 : code;
    for (const auto& [attached, asked] : others)
        key = code == attached ? asked : key;
    if (!down) {
        keysDown.erase(key);
        return;
    }
    constexpr size_t mostKeys = 256;
    if (keysDown.size() < mostKeys)
        keysDown.insert(key);
    lastKey    = key;
    lastLetter = code >= ' ' || code == 8 || code == 13 ? code : 0;
}

int Interpreter::StartTimer(std::vector<Value> call, double period, bool repeats) {
    constexpr size_t mostTimers = 4096;
    if (timers.size() >= mostTimers)
        Exhaust();
    period = period > 0 ? period : 0;
    timers.push_back({++lastTimer, milliseconds + period, period, repeats, MakeArray(std::move(call))});
    return lastTimer;
}

void Interpreter::StopTimer(int number) {
    std::erase_if(timers, [&](const Timer& timer) { return timer.number == number; });
}

void Interpreter::RunTimers() {
    std::vector<Timer> due; // a copy, for calls start and stop others
    std::ranges::copy_if(timers, std::back_inserter(due),
                         [&](const Timer& timer) { return timer.due <= milliseconds + TimeSlack; });
    for (const Timer& timer : due) {
        const auto own = std::ranges::find(timers, timer.number, &Timer::number);
        if (own == timers.end())
            continue;
        own->due = std::max(own->due + own->period, milliseconds);
        if (!timer.repeats)
            timers.erase(own);
        Guard([&] {
            const std::vector<Value>& call     = timer.call->items;
            const bool                isMethod = !call[0].As<Callable>();
            Call(isMethod ? Get(call[0], *ToText(call[1])) : call[0], isMethod ? call[0] : Value(),
                 std::span(call).subspan(1 + isMethod));
        });
    }
}

void Interpreter::Tell(Word object, Word event) {
    Guard([&] {
        const Array* const list = Get(Get(global, object), u"_listeners").As<Array>();
        for (const Value& listener : list ? list->items : std::vector<Value>()) // a copy: they may leave
            Call(Get(listener, event), listener);
    });
}

} // namespace TovixSWF
