// The actions of scripts
#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/swf/Actions.h"
#include "platform/swf/Bits.h"
#include "platform/swf/Interpreter.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace TovixSWF {
namespace {

using Word = std::u16string_view;
using Pool = std::shared_ptr<const std::vector<Value>>;

// What Function2 loads into registers, from 1 on and in this order
enum Preload {
    LoadThis      = 1,
    LoadArguments = 4,
    LoadSuper     = 0x10,
    LoadRoot      = 0x40,
    LoadParent    = 0x80,
    LoadGlobal    = 0x100
};

struct Thrown {}; // nothing catches it: the script ends

struct ScriptFunction : Callable {
    struct Parameter {
        size_t  slot; // 0: it is a variable
        CString name;
    };

    Value Invoke(const Invocation&) override;
    void  ListHeld(std::vector<Object*>& held) const override {
        held.insert(held.end(), scopes.begin(), scopes.end());
        held.push_back(home);
    }
    size_t GetBytes() const override { return 2 * Object::GetBytes() + 8 * scopes.size() + headBytes; }

    std::span<const BYTE>  body;
    std::vector<Parameter> parameters;
    std::vector<Object*>   scopes;
    Clip*                  home = nullptr;
    Pool                   pool;
    size_t                 registers = 0, headBytes = 0;
    int                    preloads = 0;
};

} // namespace

// One run of a script or of a function's body
class Execution {
public:
    Execution(Interpreter& machine, Clip& clip)
        : machine(machine), home(&clip), target(&clip), self(&clip), scopes{&clip}, locals(&clip) {}

    Execution(ScriptFunction& function, const Invocation& call)
        : machine(call.machine), home(function.home), target(home),
          self(call.self.IsNothing() ? home : call.self), scopes(function.scopes), pool(function.pool),
          registers(std::max<size_t>(function.registers + 1, 4)), callee(&function),
          arguments(call.arguments) {
        machine.Spend((scopes.size() + registers.size()) / 8 + function.parameters.size());
        if (machine.spareScopes.empty())
            machine.spareScopes.push_back(machine.Adopt(std::make_unique<Object>(), nullptr));
        scopes.push_back(locals = machine.spareScopes.back());
        machine.spareScopes.pop_back();

        size_t slot = 1;
        for (const Preload load : {LoadThis, LoadArguments, LoadSuper, LoadRoot, LoadParent, LoadGlobal})
            if (function.preloads & load)
                Keep(slot++, Preloaded(load));
        for (size_t i = 0; i < function.parameters.size(); ++i)
            if (const auto& parameter = function.parameters[i]; parameter.slot)
                Keep(parameter.slot, call[i]);
            else
                machine.Set(*locals, parameter.name, call[i]);
    }

    Value Run(std::span<const BYTE> code) {
        caller = std::exchange(machine.running, this);
        for (size_t at = 0; at < code.size() && code[at];) {
            while (!withs.empty() && (at < withs.back().first || at >= withs.back().second)) {
                withs.pop_back();
                scopes.pop_back();
            }
            BitReader    reader(code.subspan(at));
            const Action action = Action(reader.U8());
            BitReader    data(reader.Block(HasData(action) ? reader.U16() : 0));
            if (reader.IsBad())
                break;
            at = code.size() - reader.Left();
            machine.Spend(1 + data.Left() / 16);

            if (action == Action::Return)
                return Leave(Pop());
            if (action == Action::Jump || action == Action::JumpIf) {
                if (action == Action::Jump || machine.ToTruth(Pop()))
                    at += data.I16(); // before the start is beyond the end
            } else if (action == Action::Function || action == Action::Function2) {
                at += Define(data, code.subspan(at), action == Action::Function2);
            } else if (action == Action::With) {
                const size_t end = at + data.U16();
                if (Object* const object = Pop().As(); object && scopes.size() < MostScopes) {
                    scopes.push_back(object);
                    withs.emplace_back(at, end);
                } else {
                    at = end;
                }
            } else if (!Calculate(action) && !Steer(action, data)) {
                Do(action, data);
            }
        }
        return Leave({});
    }

    Clip* FindClip(const Value& path) {
        return path.Is<Object*>() ? path.As<Clip>() : FindPath(*machine.ToText(path)).As<Clip>();
    }

private:
    static constexpr size_t MostScopes = 512;

    // The scope of a call is used again, unless a function that was made in it still sees it.
    Value Leave(Value result) {
        machine.stack.resize(base);
        machine.running = caller;
        if (callee && !locals->captured) {
            while (!locals->members.empty())
                machine.Delete(*locals, CString(locals->members.begin()->first));
            locals->prototype = nullptr;
            machine.spareScopes.push_back(locals);
        }
        return result;
    }

    // ---- The stack

    void  Push(Value value) { machine.stack.push_back(std::move(value)); }
    void  PushTruth(bool truth) { Push(machine.version < 5 ? Value(double(truth)) : truth); }
    Value Top() const { return machine.stack.size() > base ? machine.stack.back() : Value(); }
    Value Pop() {
        if (machine.stack.size() == base)
            return {};
        Value value = std::move(machine.stack.back());
        machine.stack.pop_back();
        return value;
    }
    double     PopNumber() { return machine.ToNumber(Pop()); }
    SharedText PopText() { return machine.ToText(Pop()); }
    size_t     PopCount() {
            const size_t count = Clamp<size_t>(PopNumber());
            return std::min(count, machine.stack.size() - base);
    }

    std::vector<Value> PopList() {
        std::vector<Value> list(PopCount());
        std::ranges::generate(list, [&] { return Pop(); });
        return list;
    }

    void Keep(size_t slot, Value value) {
        if (slot < registers.size())
            registers[slot] = std::move(value);
    }

    CString ReadText(BitReader& data) const {
        return machine.version >= 6 ? FromUtf8(data.String()) : FromCodePage(data.String(), 1252);
    }

    Value ReadPushed(BitReader& data) {
        const auto from = [](const std::vector<Value>* list, size_t index) {
            return list && index < list->size() ? (*list)[index] : Value();
        };
        switch (Pushed(data.U8())) {
        case Pushed::Text:
            return machine.MakeText(ReadText(data));
        case Pushed::Float:
            return double(std::bit_cast<float>(data.U32()));
        case Pushed::Null:
            return nullptr;
        case Pushed::Register:
            return from(&registers, data.U8());
        case Pushed::Truth:
            return data.U8() != 0;
        case Pushed::Whole:
            return double(int32_t(data.U32()));
        case Pushed::Pool8:
            return from(pool.get(), data.U8());
        case Pushed::Pool16:
            return from(pool.get(), data.U16());
        case Pushed::Double: {
            const uint64_t high = data.U32();
            return std::bit_cast<double>(high << 32 | data.U32());
        }
        default:
            return {};
        }
    }

    // ---- Variables

    Value MakeArguments() {
        Array* const list = machine.MakeArray({arguments.begin(), arguments.end()});
        machine.Set(*list, u"callee", callee, true);
        return list;
    }

    Value Preloaded(Preload load) {
        switch (load) {
        case LoadThis:
            return self;
        case LoadArguments:
            return MakeArguments();
        case LoadSuper:
            machine.TellMissing(u"super");
            return machine.Get(machine.Get(self, u"__proto__"), u"__proto__");
        case LoadRoot:
            return home->GetRoot();
        case LoadParent:
            return home->GetParent();
        default:
            return machine.global;
        }
    }

    // The owner stays null where it is the scope of a call, which will be used again.
    Value FindName(Word name, Object** owner = nullptr) {
        if (machine.IsSameName(name, u"this"))
            return self;
        if (callee && name == u"arguments" && !locals->members.contains(name))
            machine.Set(*locals, name, MakeArguments());
        machine.Spend(scopes.size() / 4);
        for (auto scope = scopes.rbegin(); scope != scopes.rend(); ++scope)
            if (auto value = machine.Find(**scope, name)) {
                if (owner && (*scope)->prototype && ((*scope)->captured || *scope != locals))
                    *owner = *scope;
                return std::move(*value);
            }
        if (auto value = machine.Find(*machine.global, name))
            return std::move(*value);
        machine.TellUnknownName(name);
        return {};
    }

    // "a.b", "/a/b" and "../a"
    Value FindPath(Word path) {
        std::optional<Value> found;
        if (path.starts_with(u'/'))
            found = home->GetRoot();
        for (; !path.empty(); machine.Spend()) {
            const bool   up     = path.starts_with(u"..");
            const size_t length = up ? 2 : std::min(path.find_first_of(u"./:"), path.size());
            if (up)
                found = machine.Get(found.value_or(target), u"_parent");
            else if (length)
                found =
                    found ? machine.Get(*found, path.substr(0, length)) : FindName(path.substr(0, length));
            path.remove_prefix(std::max<size_t>(length, 1));
        }
        return found.value_or(target);
    }

    Value GetVariable(Word name, Object** owner = nullptr) {
        machine.Spend(name.size() / 8);
        return name.find_first_of(u"./:") == name.npos ? FindName(name, owner) : FindPath(name);
    }

    void SetVariable(Word name, Value value) {
        if (const size_t last = name.find_last_of(u"./:"); last != name.npos) {
            if (Object* const owner = FindPath(name.substr(0, last + (name[last] == '/'))).As())
                machine.Set(*owner, name.substr(last + 1), std::move(value));
            return;
        }
        machine.Spend(scopes.size() / 4);
        const auto owner = std::find_if(scopes.rbegin(), scopes.rend() - 1, [&](Object* scope) {
            return machine.Find(*scope, name).has_value();
        });
        machine.Set(**owner, name, std::move(value));
    }

    // Answers the length of the body.
    size_t Define(BitReader& data, std::span<const BYTE> rest, bool withRegisters) {
        auto function       = std::make_unique<ScriptFunction>();
        function->headBytes = 40 * data.Left();
        const CString name  = ReadText(data);
        const int     count = data.U16();
        if (withRegisters) {
            function->registers = data.U8();
            function->preloads  = data.U16();
        }
        for (int i = 0; i < count && !data.IsBad(); ++i)
            function->parameters.push_back({size_t(withRegisters ? data.U8() : 0), ReadText(data)});
        const size_t length = std::min<size_t>(data.U16(), rest.size());
        function->body      = rest.first(length);
        function->scopes    = scopes;
        function->home      = target;
        function->pool      = pool;
        locals->captured    = true;

        Object* const made      = machine.Adopt(std::move(function), machine.prototypes.function);
        Object* const prototype = machine.MakeObject();
        machine.Set(*prototype, u"constructor", made, true);
        machine.Set(*made, u"prototype", prototype, true);
        name.empty() ? Push(made) : machine.Set(*locals, name, made);
        return length;
    }

    // ---- The actions. False: it is none of this group.

    template <class Function>
    bool OnValues(Function function) {
        const Value right = Pop(), left = Pop();
        if constexpr (std::is_same_v<decltype(function(left, right)), bool>)
            PushTruth(function(left, right));
        else
            Push(function(left, right));
        return true;
    }
    template <class Function>
    bool OnNumbers(Function function) {
        return OnValues([&](const Value& left, const Value& right) {
            const double first = machine.ToNumber(left);
            return function(first, machine.ToNumber(right));
        });
    }
    template <class Function>
    bool OnBits(Function function) {
        return OnValues([&](const Value& left, const Value& right) {
            const int32_t first = machine.ToInt32(left);
            return double(function(first, machine.ToInt32(right)));
        });
    }

    Value Joined(const Value& left, const Value& right) {
        const SharedText first = machine.ToText(left), second = machine.ToText(right);
        CString          both;
        both.reserve(first->size() + second->size());
        return machine.MakeText(std::move(both.append(*first).append(*second)));
    }

    Value Sum(const Value& left, const Value& right) {
        const Value a = machine.ToPrimitive(left), b = machine.ToPrimitive(right);
        return a.Is<SharedText>() || b.Is<SharedText>() ? Joined(a, b)
                                                        : machine.ToNumber(a) + machine.ToNumber(b);
    }

    bool Calculate(Action action) {
        using enum Action;
        using V        = const Value&;
        Interpreter& m = machine;
        switch (action) {
        case AddNumbers:
            return OnNumbers(std::plus());
        case Subtract:
            return OnNumbers(std::minus());
        case Multiply:
            return OnNumbers(std::multiplies());
        case Divide:
            return OnNumbers(std::divides());
        case Modulo:
            return OnNumbers([](double a, double b) { return std::fmod(a, b); });
        case EqualNumbers:
            return OnNumbers(std::equal_to());
        case LessNumbers:
            return OnNumbers(std::less());
        case BitAnd:
            return OnBits(std::bit_and());
        case BitOr:
            return OnBits(std::bit_or());
        case BitXor:
            return OnBits(std::bit_xor());
        case ShiftLeft:
            return OnBits([](int32_t a, int32_t b) { return a << (b & 31); });
        case ShiftRight:
            return OnBits([](int32_t a, int32_t b) { return a >> (b & 31); });
        case ShiftUnsigned:
            return OnBits([](uint32_t a, int32_t b) { return a >> (b & 31); });
        case And:
            return OnValues([&](V a, V b) { return m.ToTruth(a) && m.ToTruth(b); });
        case Or:
            return OnValues([&](V a, V b) { return m.ToTruth(a) || m.ToTruth(b); });
        case EqualTexts:
            return OnValues([&](V a, V b) { return *m.ToText(a) == *m.ToText(b); });
        case Join:
            return OnValues([&](V a, V b) { return Joined(a, b); });
        case Add:
            return OnValues([&](V a, V b) { return Sum(a, b); });
        case Less:
            return OnValues([&](V a, V b) { return m.IsLess(a, b); });
        case Greater:
            return OnValues([&](V a, V b) { return m.IsLess(b, a); });
        case Equal:
            return OnValues([&](V a, V b) { return m.AreEqual(a, b); });
        case Identical:
            return OnValues([&](V a, V b) { return m.AreIdentical(a, b); });
        case InstanceOf:
            return OnValues([&](V a, V b) { return m.IsInstance(a, b); });
        case GetMember:
            return OnValues([&](V a, V b) { return m.Get(a, *m.ToText(b)); });
        case DeleteMember:
            return OnValues([&](V a, V b) { return a.As() && m.Delete(*a.As(), *m.ToText(b)); });
        default:
            return false;
        }
    }

    bool Steer(Action action, BitReader& data) {
        const auto retarget = [&](const Value& path) {
            scopes[0] = target = home;
            if (Clip* const clip = FindClip(path))
                scopes[0] = target = clip;
        };
        switch (action) {
        case Action::NextFrame:
            target->Goto(target->GetFrame() + 1, false);
            break;
        case Action::PrevFrame:
            target->Goto(target->GetFrame() - 1, false);
            break;
        case Action::Play:
        case Action::Stop:
            target->Goto(target->GetFrame(), action == Action::Play);
            break;
        case Action::GotoFrame:
            target->Goto(data.U16(), false);
            break;
        case Action::GotoLabel:
            machine.Goto(*target, machine.MakeText(ReadText(data)), false);
            break;
        case Action::GotoFrom: {
            Value frame = Pop();
            Clip* clip  = target;
            if (const SharedText text = frame.Is<SharedText>() ? machine.ToText(frame) : nullptr)
                if (const size_t colon = text->rfind(u':'); colon != CString::npos) {
                    clip  = FindPath(Word(*text).substr(0, colon)).As<Clip>();
                    frame = machine.MakeText(text->substr(colon + 1));
                }
            if (clip)
                machine.Goto(*clip, frame, data.U8() & 1);
            break;
        }
        case Action::SetTarget:
            retarget(machine.MakeText(ReadText(data)));
            break;
        case Action::SetTargetFrom:
            retarget(Pop());
            break;
        case Action::GetProperty: {
            const auto  property = Property(ToInt(PopNumber()));
            Clip* const clip     = FindClip(Pop());
            if (property == Property::DropTarget)
                machine.TellMissing(u"_droptarget");
            Push(clip ? clip->GetProperty(property) : Value());
            break;
        }
        case Action::SetProperty: {
            const Value value    = Pop();
            const auto  property = Property(ToInt(PopNumber()));
            if (Clip* const clip = FindClip(Pop()))
                clip->SetProperty(property, value);
            break;
        }
        case Action::CloneClip: {
            const int        depth = machine.ToInt32(Pop());
            const SharedText name  = PopText();
            if (Clip* const clip = FindClip(Pop()))
                clip->Duplicate(*name, depth);
            break;
        }
        case Action::StartDrag: {
            Clip* const        clip    = FindClip(Pop());
            const bool         centred = machine.ToTruth(Pop());
            std::vector<Value> box(machine.ToTruth(Pop()) ? 4 : 0);
            for (auto side = box.rbegin(); side != box.rend(); ++side)
                *side = Pop();
            if (clip)
                machine.StartDrag(*clip, centred, box);
            break;
        }
        case Action::StopDrag:
            machine.StopDrag();
            break;
        case Action::RemoveClip:
            if (Clip* const clip = FindClip(Pop()))
                clip->Remove();
            break;
        default:
            return false;
        }
        return true;
    }

    void Invoke(bool isMethod, bool constructs) {
        const Value name = Pop();
        Value       owner, function;
        if (!isMethod) {
            Object* scope = nullptr;
            function      = GetVariable(*machine.ToText(name), &scope);
            owner         = scope ? scope : target;
        } else if (const SharedText text = machine.ToText(name); name.IsUndefined() || text->empty()) {
            function = Pop();
        } else {
            owner    = Pop();
            function = machine.Get(owner, *text);
        }
        const std::vector<Value> list = PopList();
        Push(constructs ? machine.Construct(function, list) : machine.Call(function, owner, list));
    }

    void Do(Action action, BitReader& data) {
        switch (action) {
        case Action::Push:
            for (; data.Left(); machine.Spend(data.Left() > 0))
                Push(ReadPushed(data));
            return;
        case Action::Pool: {
            std::vector<Value> texts;
            for (int count = data.U16(); count > 0 && data.Left(); --count, machine.Spend())
                texts.push_back(machine.MakeText(ReadText(data)));
            pool = std::make_shared<std::vector<Value>>(std::move(texts));
            return;
        }
        case Action::Pop:
            return void(Pop());
        case Action::Duplicate:
            return Push(Top());
        case Action::Store:
            return Keep(data.U8(), Top());
        case Action::Swap: {
            const Value upper = Pop(), lower = Pop();
            Push(upper);
            return Push(lower);
        }
        case Action::Not:
            return PushTruth(!machine.ToTruth(Pop()));
        case Action::Increment:
            return Push(PopNumber() + 1);
        case Action::Decrement:
            return Push(PopNumber() - 1);
        case Action::ToInteger:
            return Push(double(machine.ToInt32(Pop())));
        case Action::ToNumber:
            return Push(PopNumber());
        case Action::ToText:
            return Push(PopText());
        case Action::TypeOf:
            return Push(machine.MakeText(machine.TypeOf(Pop())));
        case Action::Random:
            return Push(std::floor(machine.Random() * std::max(ToInt(PopNumber()), 0)));
        case Action::GetTimer:
            return Push(std::floor(machine.milliseconds + Interpreter::TimeSlack));
        case Action::GetVariable:
            return Push(GetVariable(*PopText()));
        case Action::SetVariable: {
            const Value value = Pop();
            return SetVariable(*PopText(), value);
        }
        case Action::DefineLocal: {
            const Value value = Pop();
            return machine.Set(*locals, *PopText(), value);
        }
        case Action::DeclareLocal:
            if (const SharedText name = PopText(); !machine.FindOwn(*locals, *name))
                machine.Set(*locals, *name, {});
            return;
        case Action::Delete: {
            const SharedText name = PopText();
            return Push(std::any_of(scopes.rbegin(), scopes.rend(), [&](Object* scope) {
                return machine.Spend(), machine.Delete(*scope, *name);
            }));
        }
        case Action::SetMember: {
            const Value      value = Pop();
            const SharedText name  = PopText();
            if (Object* const object = Pop().As())
                machine.Set(*object, *name, value);
            return;
        }
        case Action::MakeArray:
            return Push(machine.MakeArray(PopList()));
        case Action::MakeObject: {
            Object* const object = machine.MakeObject();
            for (size_t count = PopCount(); count > 0; --count) { // the last first, so loops meet it last
                const Value value = Pop();
                machine.Set(*object, *PopText(), value);
            }
            return Push(object);
        }
        case Action::Enumerate: {
            Object* const object = Pop().As();
            Push(nullptr);
            for (Value& name : object ? machine.ListNames(*object) : std::vector<Value>())
                Push(std::move(name));
            return;
        }
        case Action::Call:
            return Invoke(false, false);
        case Action::New:
            return Invoke(false, true);
        case Action::CallMethod:
            return Invoke(true, false);
        case Action::NewMethod:
            return Invoke(true, true);
        case Action::Throw:
            throw Thrown();
        case Action::GetUrlFrom: // it leads nowhere
            Pop();
            return void(Pop());
        case Action::Trace: {
            const Value      value = Pop();
            const SharedText text  = machine.ToText(value);
            if (machine.onTrace)
                machine.onTrace(value.IsUndefined() ? u"undefined" : *text);
            return;
        }
        default:
            return;
        }
    }

    Interpreter&                           machine;
    const size_t                           base = machine.stack.size();
    Clip *                                 home, *target;
    Value                                  self;
    std::vector<Object*>                   scopes; // the innermost last; the first is a clip
    std::vector<std::pair<size_t, size_t>> withs;  // the code that the last scopes hold for
    Object*                                locals = nullptr;
    Pool                                   pool;
    std::vector<Value>                     registers = std::vector<Value>(4);
    ScriptFunction*                        callee    = nullptr;
    Execution*                             caller    = nullptr;
    std::span<const Value>                 arguments;
};

Value ScriptFunction::Invoke(const Invocation& call) { return Execution(*this, call).Run(body); }

void Interpreter::Guard(const std::function<void()>& script) {
    if (stopped)
        return;
    try {
        Spend();
        script();
    } catch (const Thrown&) {
        actionsLeft -= 100 * (calls + 1); // unwinding is slow
    } catch (const Exhausted&) {
        stopped = true;
    }
    calls   = 0;
    running = nullptr;
    stack.clear();
}

Clip* Interpreter::FindClip(const Value& path) { return running ? running->FindClip(path) : path.As<Clip>(); }

void Interpreter::Run(std::span<const BYTE> code, Clip& clip) {
    Guard([&] { Execution(*this, clip).Run(code); });
}

} // namespace TovixSWF
