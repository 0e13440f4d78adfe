#include "platform/swf/BuiltIns.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/swf/Native.h"
#include "platform/swf/Scanner.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cwctype>
#include <list>
#include <locale.h>
#include <numbers>

namespace TovixSWF {
namespace {

Value Unwrapped(const Value& value) {
    return value.As() && !value.As()->primitive.IsUndefined() ? value.As()->primitive : value;
}

Value Wrapped(Call call, Value primitive) {
    if (call.constructs)
        call.self.As()->primitive = primitive;
    return primitive;
}

// An argument as a place from 0 to `size`; negative ones count from the end, or are 0.
size_t Position(Call call, size_t index, size_t size, size_t otherwise, bool fromEnd = true) {
    if (call[index].IsUndefined())
        return otherwise;
    const int64_t place = ToInt(call.Number(index));
    return std::clamp<int64_t>(place < 0 && fromEnd ? place + int64_t(size) : place, 0, int64_t(size));
}

void InstallObjects(Interpreter& machine) {
    Object& objects = *machine.prototypes.object;
    DefineClass(machine, u"Object", objects,
                [](Call c) { return c[0].As() ? c[0] : c.machine.MakeObject(); });
    Define(machine, objects, u"valueOf", [](Call c) { return Unwrapped(c.self); });
    Define(machine, objects, u"toString", [](Call c) -> Value {
        if (const Value plain = Unwrapped(c.self); !plain.As() || plain.As<Clip>())
            return c.machine.ToText(plain);
        return c.machine.MakeText(c.self.As<Callable>() ? u"[type Function]" : u"[object Object]");
    });
    MethodsOf<Object>(machine, objects)(u"hasOwnProperty", [](Object& self, Call c) {
        return c.machine.FindOwn(self, *c.machine.ToText(c[0])).has_value();
    });

    Object& functions = *machine.prototypes.function;
    DefineClass(machine, u"Function", functions, [](Call c) { return c[0]; });
    Define(machine, functions, u"call",
           [](Call c) { return c.machine.Call(c.self, c[0], c.arguments.subspan(!c.arguments.empty())); });
    Define(machine, functions, u"apply", [](Call c) {
        // The copy is counted, and stays whatever the function does to the original.
        const Array* const list = c[1].As<Array>();
        return c.machine.Call(c.self, c[0],
                              c.machine.MakeArray(list ? list->items : std::vector<Value>())->items);
    });
}

Value JoinItems(Array& array, Call call, Word separator) {
    CString text;
    for (size_t i = 0; i < array.items.size(); ++i) {
        text.append(i ? separator : u"").append(*TextOf(call, Value(array.items[i])));
        call.machine.Spend(1 + separator.size() / 8);
    }
    return call.machine.MakeText(std::move(text));
}

// Answers what was taken out.
std::vector<Value> Splice(Array& array, Call call, size_t at, size_t count, std::span<const Value> added) {
    std::vector<Value>& items = array.items;
    at                        = std::min(at, items.size());
    count                     = std::min(count, items.size() - at);
    call.machine.Spend((items.size() - at) / 16 + added.size());
    std::vector<Value> taken(items.begin() + at, items.begin() + at + count);
    items.erase(items.begin() + at, items.begin() + at + count);
    call.machine.Resize(array, items.size() + added.size());
    std::shift_right(items.begin() + at, items.end(), added.size());
    std::ranges::copy(added, items.begin() + at);
    return taken;
}

// By a rule of the script's own, or by the member of its items that it names
Value Sort(Array& array, Call call, bool byMember) {
    enum { IgnoreCase = 1, Descending = 2, Numeric = 16 };
    Interpreter&     machine = call.machine;
    const bool       ownRule = !byMember && call[0].As<Callable>();
    const int        options = machine.ToInt32(call[ownRule || byMember]);
    const SharedText member  = byMember ? TextOf(call, call[0]) : nullptr;
    const auto       after   = [&](const Value& first, const Value& second) {
        machine.Spend();
        const Value a = byMember ? machine.Get(first, *member) : first,
                    b = byMember ? machine.Get(second, *member) : second;
        if (const Value both[] = {a, b}; ownRule)
            return machine.ToNumber(machine.Call(call[0], {}, both)) > 0;
        if (options & Numeric)
            return machine.ToNumber(a) > machine.ToNumber(b);
        const SharedText x = TextOf(call, a), y = TextOf(call, b);
        return (options & IgnoreCase ? CompareNoCase(*x, *y) : x->compare(*y)) > 0;
    };
    // A list is sorted safely, however the rule contradicts itself or changes the array.
    machine.Spend(array.items.size());
    std::list<Value> sorted(array.items.begin(), array.items.end());
    sorted.sort(
        [&](const Value& a, const Value& b) { return options & Descending ? after(a, b) : after(b, a); });
    array.items.assign(sorted.begin(), sorted.end());
    return &array;
}

void InstallArrays(Interpreter& machine) {
    Object* const type = DefineClass(machine, u"Array", *machine.prototypes.array, [](Call c) {
        if (c.arguments.size() != 1 || !c[0].Is<double>())
            return c.machine.MakeArray({c.arguments.begin(), c.arguments.end()});
        Array* const array = c.machine.MakeArray();
        c.machine.Resize(*array, std::max(c.machine.ToInt32(c[0]), 0));
        return array;
    });
    machine.Set(*type, u"CASEINSENSITIVE", 1., true);
    machine.Set(*type, u"DESCENDING", 2., true);
    machine.Set(*type, u"NUMERIC", 16., true);

    const auto method = MethodsOf<Array>(machine, *machine.prototypes.array);
    const auto first  = [](const std::vector<Value>& taken) { return taken.empty() ? Value() : taken[0]; };
    method(u"push",
           [](Array& a, Call c) { return Splice(a, c, SIZE_MAX, 0, c.arguments), double(a.items.size()); });
    method(u"unshift",
           [](Array& a, Call c) { return Splice(a, c, 0, 0, c.arguments), double(a.items.size()); });
    method(u"pop", [=](Array& a, Call c) { return first(Splice(a, c, a.items.size() - 1, 1, {})); });
    method(u"shift", [=](Array& a, Call c) { return first(Splice(a, c, 0, 1, {})); });
    method(u"splice", [](Array& a, Call c) {
        const size_t size = a.items.size(), at = Position(c, 0, size, size),
                     count = Position(c, 1, size, size, false);
        return c.machine.MakeArray(
            Splice(a, c, at, count, c.arguments.subspan(std::min<size_t>(c.arguments.size(), 2))));
    });
    method(u"slice", [](Array& a, Call c) {
        const size_t size = a.items.size(), from = Position(c, 0, size, 0),
                     wanted = Position(c, 1, size, size);
        const size_t to = std::min(wanted, a.items.size()); // working out an argument may have shortened it
        return c.machine.MakeArray({a.items.begin() + std::min(from, to), a.items.begin() + to});
    });
    method(u"concat", [](Array& a, Call c) {
        Array* const all = c.machine.MakeArray(a.items);
        for (const Value& more : c.arguments)
            Splice(*all, c, SIZE_MAX, 0,
                   more.As<Array>() ? std::span<const Value>(more.As<Array>()->items) : std::span(&more, 1));
        return all;
    });
    method(u"reverse", [](Array& a, Call c) {
        c.machine.Spend(a.items.size() / 4);
        std::ranges::reverse(a.items);
        return &a;
    });
    method(u"join",
           [](Array& a, Call c) { return JoinItems(a, c, c[0].IsUndefined() ? u"," : *TextOf(c, c[0])); });
    method(u"toString", [](Array& a, Call c) { return JoinItems(a, c, u","); });
    method(u"sort", [](Array& a, Call c) { return Sort(a, c, false); });
    method(u"sortOn", [](Array& a, Call c) { return Sort(a, c, true); });
}

Value Part(Call call, Word text, size_t from, size_t to) {
    return call.machine.MakeText(CString(text.substr(from, to > from ? to - from : 0)));
}

// The slowest search compares all of it at every place.
SharedText Sought(Call call, Word text) {
    SharedText sought = TextOf(call, call[0]);
    call.machine.Spend(text.size() * (1 + sought->size() / 8) / 64);
    return sought;
}

Value Split(Word text, Call call) {
    const SharedText   separator = Sought(call, text);
    const size_t       most      = Position(call, 1, INT32_MAX, INT32_MAX, false);
    std::vector<Value> parts;
    for (size_t at = 0; at < text.size() + !separator->empty() && parts.size() < most; call.machine.Spend()) {
        const size_t end = call[0].IsUndefined() ? text.size()
                           : separator->empty()  ? at + 1
                                                 : std::min(text.find(*separator, at), text.size());
        parts.push_back(Part(call, text, at, end));
        at = end + separator->size();
    }
    return call.machine.MakeArray(std::move(parts));
}

Value InCase(Word text, Call call, wint_t (*change)(wint_t, locale_t)) {
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    static const locale_t letters = unicode ? unicode : newlocale(LC_CTYPE_MASK, "C", nullptr);
    call.machine.Spend(text.size() / 8);
    CString changed(text);
    for (char16_t& c : changed)
        c = char16_t(change(c, letters));
    return call.machine.MakeText(std::move(changed));
}

void InstallTexts(Interpreter& machine) {
    Object* const type = DefineClass(machine, u"String", *machine.prototypes.text, [](Call c) {
        return Wrapped(c, c.arguments.empty() ? c.machine.MakeText(u"") : c.machine.ToText(c[0]));
    });
    Define(machine, *type, u"fromCharCode", [](Call c) {
        CString text;
        for (const Value& code : c.arguments)
            text += char16_t(c.machine.ToInt32(code));
        return c.machine.MakeText(std::move(text));
    });

    const auto method = [&](Word name, Value (*function)(Word, Call)) {
        Define(machine, *machine.prototypes.text, name, [function](Call c) {
            const SharedText text =
                c.self.Is<SharedText>() ? std::get<SharedText>(c.self) : c.machine.ToText(c.self);
            return function(*text, c);
        });
    };
    method(u"charAt", [](Word t, Call c) {
        const size_t at = ToInt(c.Number(0));
        return at < t.size() ? Part(c, t, at, at + 1) : Part(c, t, 0, 0);
    });
    method(u"charCodeAt", [](Word t, Call c) -> Value {
        const size_t at = ToInt(c.Number(0));
        return at < t.size() ? double(t[at]) : NAN;
    });
    method(u"indexOf", [](Word t, Call c) -> Value {
        return double(ptrdiff_t(t.find(*Sought(c, t), Position(c, 1, t.size(), 0, false))));
    });
    method(u"lastIndexOf", [](Word t, Call c) -> Value {
        return double(ptrdiff_t(t.rfind(*Sought(c, t), Position(c, 1, t.size(), t.size(), false))));
    });
    method(u"slice", [](Word t, Call c) {
        return Part(c, t, Position(c, 0, t.size(), 0), Position(c, 1, t.size(), t.size()));
    });
    method(u"substring", [](Word t, Call c) {
        const size_t a = Position(c, 0, t.size(), 0, false), b = Position(c, 1, t.size(), t.size(), false);
        return Part(c, t, std::min(a, b), std::max(a, b));
    });
    method(u"substr", [](Word t, Call c) {
        const size_t from = Position(c, 0, t.size(), 0);
        return Part(c, t, from, from + Position(c, 1, t.size(), t.size(), false));
    });
    method(u"concat", [](Word t, Call c) {
        CString all(t);
        for (const Value& more : c.arguments)
            all += *TextOf(c, more);
        return c.machine.MakeText(std::move(all));
    });
    method(u"split", Split);
    method(u"toLowerCase", [](Word t, Call c) { return InCase(t, c, towlower_l); });
    method(u"toUpperCase", [](Word t, Call c) { return InCase(t, c, towupper_l); });
}

// The number at the front of a text
Value Parse(Call call, bool whole) {
    const SharedText source = TextOf(call, call[0]);
    Word             text   = *source;
    while (!text.empty() && IsBlank(text[0]))
        text.remove_prefix(1);
    const double sign = text.starts_with(u'-') ? -1 : 1;
    text.remove_prefix(sign < 0 || text.starts_with(u'+'));
    if (!whole)
        return sign * TakeDecimal(text);
    int radix = call.machine.ToInt32(call[1]);
    if ((radix == 0 || radix == 16) && (text.starts_with(u"0x") || text.starts_with(u"0X"))) {
        text.remove_prefix(2);
        radix = 16;
    } else if (radix == 0) {
        radix = text.starts_with(u'0') && text.find_first_not_of(u"01234567") == text.npos ? 8 : 10;
    }
    return radix < 2 || radix > 36 ? NAN : sign * TakeDigits(text, radix);
}

void InstallNumbers(Interpreter& machine) {
    Object& global = *machine.global;
    DefineClass(machine, u"Boolean", *machine.prototypes.truth,
                [](Call c) { return Wrapped(c, c.machine.ToTruth(c[0])); });
    Object* const type = DefineClass(machine, u"Number", *machine.prototypes.number, [](Call c) {
        return Wrapped(c, c.arguments.empty() ? 0 : c.Number(0));
    });
    Define(machine, *machine.prototypes.number, u"toString", [](Call c) {
        const double number = c.machine.ToNumber(c.self);
        const int    radix  = c.machine.ToInt32(c[0]);
        char         digits[40];
        if (radix < 2 || radix > 36 || radix == 10)
            return c.machine.MakeText(NumberText(number));
        return c.machine.MakeText(
            CString(digits, std::to_chars(digits, digits + 40, c.machine.ToInt32(number), radix).ptr));
    });
    Define(machine, global, u"parseInt", [](Call c) { return Parse(c, true); });
    Define(machine, global, u"parseFloat", [](Call c) { return Parse(c, false); });
    Define(machine, global, u"escape", [](Call c) {
        CString escaped;
        for (const BYTE byte : ToUtf8(*TextOf(c, c[0])))
            escaped += std::isalnum(byte) ? CString(1, byte) : Format(u"%%%02X", byte);
        return c.machine.MakeText(std::move(escaped));
    });
    Define(machine, global, u"unescape", [](Call c) {
        std::string plain = ToUtf8(*TextOf(c, c[0]));
        for (size_t at = 0; (at = plain.find('%', at)) != plain.npos; ++at)
            if (BYTE byte; std::from_chars(plain.data() + at + 1,
                                           plain.data() + std::min(at + 3, plain.size()), byte, 16)
                               .ptr == plain.data() + at + 3)
                plain.replace(at, 3, 1, char(byte));
        return c.machine.MakeText(FromUtf8(plain));
    });
    Define(machine, global, u"isNaN", [](Call c) { return std::isnan(c.Number(0)); });
    Define(machine, global, u"isFinite", [](Call c) { return std::isfinite(c.Number(0)); });

    Object* const math = machine.MakeObject();
    machine.Set(global, u"Math", math, true);
    using Limits = std::numeric_limits<double>;
    using namespace std::numbers;
    for (const auto& [owner, name, number] :
         std::initializer_list<std::tuple<Object*, Word, double>>{{&global, u"NaN", NAN},
                                                                  {&global, u"Infinity", INFINITY},
                                                                  {type, u"NaN", NAN},
                                                                  {type, u"POSITIVE_INFINITY", INFINITY},
                                                                  {type, u"NEGATIVE_INFINITY", -INFINITY},
                                                                  {type, u"MAX_VALUE", Limits::max()},
                                                                  {type, u"MIN_VALUE", Limits::denorm_min()},
                                                                  {math, u"PI", pi},
                                                                  {math, u"E", e},
                                                                  {math, u"LN2", ln2},
                                                                  {math, u"LN10", ln10},
                                                                  {math, u"LOG2E", log2e},
                                                                  {math, u"LOG10E", log10e},
                                                                  {math, u"SQRT2", sqrt2},
                                                                  {math, u"SQRT1_2", sqrt2 / 2}})
        machine.Set(*owner, name, number, true);
    for (const auto& entry : std::initializer_list<std::pair<Word, double (*)(double)>>{{u"abs", fabs},
                                                                                        {u"acos", acos},
                                                                                        {u"asin", asin},
                                                                                        {u"atan", atan},
                                                                                        {u"ceil", ceil},
                                                                                        {u"cos", cos},
                                                                                        {u"exp", exp},
                                                                                        {u"floor", floor},
                                                                                        {u"log", log},
                                                                                        {u"sin", sin},
                                                                                        {u"sqrt", sqrt},
                                                                                        {u"tan", tan}})
        Define(machine, *math, entry.first,
               [function = entry.second](Call c) { return function(c.Number(0)); });
    Define(machine, *math, u"round", [](Call c) { return std::floor(c.Number(0) + 0.5); });
    Define(machine, *math, u"atan2", [](Call c) { return std::atan2(c.Number(0), c.Number(1)); });
    Define(machine, *math, u"pow", [](Call c) { return std::pow(c.Number(0), c.Number(1)); });
    Define(machine, *math, u"random", [](Call c) { return c.machine.Random(); });
    for (const double sign : {1, -1})
        Define(machine, *math, sign > 0 ? u"max" : u"min", [sign](Call c) { // of two only
            const double a = c.Number(0), b = c.Number(1);
            return c.arguments.empty()      ? -sign * INFINITY
                   : std::isunordered(a, b) ? NAN
                   : sign * a > sign * b    ? a
                                            : b;
        });
}

// ---- Drawing

CPoint PointOf(Call call, size_t index) {
    const int x = ToTwips(call.Number(index));
    return {x, ToTwips(call.Number(index + 1))};
}

// Per cent, and all where it is missing
Colour ColourOf(Call call, const Value& rgb, const Value& alpha) {
    const int32_t colour = call.machine.ToInt32(rgb);
    return {BYTE(colour >> 16), BYTE(colour >> 8), BYTE(colour),
            alpha.IsUndefined() ? BYTE(255) : Clamp<BYTE>(call.machine.ToNumber(alpha) * 255 / 100 + 0.5)};
}

// From a gradient's square to twips. Matrices come as a box, as a to d with tx and ty, or as nine numbers for
// a square of one pixel.
T2DLtGeneral GradientMatrix(Call call, const Value& matrix) {
    constexpr double across = 2. * Fill::GradientReach / TwipsPerPixel;
    const auto       get    = [&](Word name) {
        const double number = call.machine.ToNumber(call.machine.Get(matrix, name));
        return std::isfinite(number) ? number : 0;
    };
    if (*call.machine.ToText(call.machine.Get(matrix, u"matrixType")) == u"box") {
        const double width = get(u"w"), height = get(u"h"), turn = get(u"r");
        return T2DLtGeneral(std::cos(turn) * width / across, -std::sin(turn) * width / across,
                            ToTwips(get(u"x") + width / 2), std::sin(turn) * height / across,
                            std::cos(turn) * height / across, ToTwips(get(u"y") + height / 2));
    }
    if (!call.machine.Get(matrix, u"i").IsUndefined())
        return {get(u"a") / across, get(u"d") / across, double(ToTwips(get(u"g"))),
                get(u"b") / across, get(u"e") / across, double(ToTwips(get(u"h")))};
    return {get(u"a"), get(u"c"), double(ToTwips(get(u"tx"))),
            get(u"b"), get(u"d"), double(ToTwips(get(u"ty")))};
}

// None: the call is passed over, as other players do.
std::optional<Fill> GradientOf(Call call) {
    constexpr size_t   mostStops = 15, mostArguments = 8;
    const Array *const colours = call[1].As<Array>(), *alphas = call[2].As<Array>(),
                       *ratios = call[3].As<Array>();
    const SharedText kind      = call.machine.ToText(call[0]);
    if (!colours || !alphas || !ratios || !call[4].As() || call.arguments.size() > mostArguments ||
        colours->items.size() != alphas->items.size() || colours->items.size() != ratios->items.size() ||
        (*kind != u"linear" && *kind != u"radial"))
        return {};
    // Working out a number may change the lists.
    const std::vector<Value> lists[] = {colours->items, alphas->items, ratios->items};
    const size_t             count   = std::min(lists[0].size(), mostStops);
    Fill                     fill;
    fill.kind = *kind == u"radial" ? Fill::Radial : Fill::Linear;
    for (size_t i = 0; i < count; ++i) {
        const int32_t place = call.machine.ToInt32(lists[2][i]);
        if (place != BYTE(place))
            return {};
        fill.stops.push_back({BYTE(place), ColourOf(call, lists[0][i], lists[1][i])});
    }
    fill.matrix             = GradientMatrix(call, call[4]);
    const SharedText spread = call.machine.ToText(call[5]);
    fill.spread = *spread == u"reflect" ? Fill::Reflect : *spread == u"repeat" ? Fill::Repeat : Fill::Pad;
    fill.linear = *call.machine.ToText(call[6]) == u"linearRGB";
    if (const double focus = call.Number(7); fill.kind == Fill::Radial && std::abs(focus) > 0) {
        fill.kind  = Fill::Focal;
        fill.focus = std::clamp(focus, -1., 1.);
    }
    return fill;
}

std::optional<Line> LineOf(Call call) {
    if (call[0].IsUndefined())
        return {};
    const SharedText cap = call.machine.ToText(call[5]), join = call.machine.ToText(call[6]);
    return Line{.width  = std::clamp(ToTwips(call.Number(0)), 0, 255 * TwipsPerPixel),
                .colour = ColourOf(call, call[1], call[2]),
                .cap    = *cap == u"none"     ? Line::NoCap
                          : *cap == u"square" ? Line::SquareCap
                                              : Line::RoundCap,
                .join   = *join == u"bevel"   ? Line::BevelJoin
                          : *join == u"miter" ? Line::MitreJoin
                                              : Line::RoundJoin,
                .mitre  = call[7].IsUndefined() ? 3 : std::clamp(call.Number(7), 1., 255.)};
}

// As scripts place gradients: x' = a x + c y + tx, y' = b x + d y + ty
struct Matrix {
    static constexpr Word Names[] = {u"a", u"b", u"c", u"d", u"tx", u"ty"};

    static Matrix Of(Object& object, Call call) {
        Matrix matrix;
        for (size_t i = 0; i < std::size(Names); ++i)
            matrix.entries[i] = call.machine.ToNumber(call.machine.Get(&object, Names[i]));
        return matrix;
    }
    static Matrix Box(double width, double height, double turn, double x, double y) {
        return {{std::cos(turn) * width, std::sin(turn) * height, -std::sin(turn) * width,
                 std::cos(turn) * height, x, y}};
    }
    Value Store(Object& object, Call call) const {
        for (size_t i = 0; i < std::size(Names); ++i)
            call.machine.Set(object, Names[i], entries[i]);
        return {};
    }
    Matrix Then(const Matrix& next) const {
        const auto& [a, b, c, d, x, y] = entries;
        const auto& [e, f, g, h, u, v] = next.entries;
        return {{a * e + b * g, a * f + b * h, c * e + d * g, c * f + d * h, x * e + y * g + u,
                 x * f + y * h + v}};
    }

    double entries[std::size(Names)] = {1, 0, 0, 1, 0, 0};
};

void InstallMatrices(Interpreter& machine) {
    Object *const flash = machine.MakeObject(), *const geometry = machine.MakeObject();
    machine.Set(*machine.global, u"flash", flash, true);
    machine.Set(*flash, u"geom", geometry, true);

    Object* const prototype = machine.MakeObject();
    const auto    method    = MethodsOf<Object>(machine, *prototype);
    const auto optional = [](Call c, size_t index) { return c[index].IsUndefined() ? 0 : c.Number(index); };
    DefineClass(
        machine, u"Matrix", *prototype,
        [](Call c) {
        Matrix matrix;
        for (size_t i = 0; i < std::min(c.arguments.size(), std::size(Matrix::Names)); ++i)
            matrix.entries[i] = c.Number(i);
        return c.constructs ? matrix.Store(*c.self.As(), c) : Value();
        },
        geometry);
    method(u"identity", [](Object& m, Call c) { return Matrix().Store(m, c); });
    method(u"createBox", [=](Object& m, Call c) {
        return Matrix::Box(c.Number(0), c.Number(1), optional(c, 2), optional(c, 3), optional(c, 4))
            .Store(m, c);
    });
    method(u"createGradientBox", [=](Object& m, Call c) {
        constexpr double across = 2. * Fill::GradientReach / TwipsPerPixel;
        const double     width = c.Number(0), height = c.Number(1);
        return Matrix::Box(width / across, height / across, optional(c, 2), optional(c, 3) + width / 2,
                           optional(c, 4) + height / 2)
            .Store(m, c);
    });
    method(u"concat", [](Object& m, Call c) {
        return c[0].As() ? Matrix::Of(m, c).Then(Matrix::Of(*c[0].As(), c)).Store(m, c) : Value();
    });
    method(u"rotate", [](Object& m, Call c) {
        return Matrix::Of(m, c).Then(Matrix::Box(1, 1, c.Number(0), 0, 0)).Store(m, c);
    });
    method(u"scale", [](Object& m, Call c) {
        return Matrix::Of(m, c).Then(Matrix::Box(c.Number(0), c.Number(1), 0, 0, 0)).Store(m, c);
    });
    method(u"translate", [](Object& m, Call c) {
        return Matrix::Of(m, c).Then(Matrix::Box(1, 1, 0, c.Number(0), c.Number(1))).Store(m, c);
    });
}

void InstallDrawing(Interpreter& machine) {
    const auto method = [&](Word name, void (*draw)(Sketch&, Call)) {
        MethodsOf<Clip>(machine, *machine.prototypes.clip)(name, [draw](Clip& clip, Call c) {
            Sketch&      sketch = clip.Draw();
            const size_t before = sketch.GetBytes();
            draw(sketch, c);
            c.machine.Spend(4, sketch.GetBytes() - std::min(before, sketch.GetBytes()));
            return Value();
        });
    };
    method(u"clear", [](Sketch& s, Call) { s = {}, s.changed = true; });
    method(u"moveTo", [](Sketch& s, Call c) { s.MoveTo(PointOf(c, 0)); });
    method(u"lineTo", [](Sketch& s, Call c) {
        const CPoint to = PointOf(c, 0);
        s.Add({to, to});
    });
    method(u"curveTo", [](Sketch& s, Call c) {
        const CPoint control = PointOf(c, 0);
        s.Add({control, PointOf(c, 2), true});
    });
    method(u"beginFill", [](Sketch& s, Call c) {
        s.Fill(c[0].IsUndefined() ? std::nullopt : std::optional(Fill{.colour = ColourOf(c, c[0], c[1])}));
    });
    method(u"beginGradientFill", [](Sketch& s, Call c) {
        if (std::optional<Fill> gradient = GradientOf(c); gradient || c[0].IsUndefined())
            s.Fill(std::move(gradient));
    });
    method(u"endFill", [](Sketch& s, Call) { s.Fill({}); });
    method(u"lineStyle", [](Sketch& s, Call c) { s.SetLine(LineOf(c)); });
    method(u"lineGradientStyle", [](Sketch& s, Call c) {
        std::optional<Line> line = s.GetLine();
        if (std::optional<Fill> gradient = GradientOf(c); gradient && line) {
            line->fill = std::move(gradient);
            s.SetLine(std::move(line));
        }
    });
}

} // namespace

void InstallBuiltIns(Interpreter& machine) {
    auto& all  = machine.prototypes;
    all.object = machine.MakeObject();
    for (Object** object :
         {&machine.global, &all.function, &all.array, &all.text, &all.number, &all.truth, &all.clip})
        *object = machine.MakeObject();
    machine.Set(*machine.global, u"_global", machine.global, true);
    InstallObjects(machine);
    InstallArrays(machine);
    InstallTexts(machine);
    InstallNumbers(machine);
    InstallDrawing(machine);
    InstallMatrices(machine);
    InstallStage(machine);
}

} // namespace TovixSWF
