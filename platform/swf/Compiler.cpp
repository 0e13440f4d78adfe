#include "platform/swf/Compiler.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/swf/Actions.h"
#include "platform/swf/Bits.h"
#include "platform/swf/Scanner.h"
#include "platform/swf/ScriptValue.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <set>

// One pass. Jumps are relative, so the code of an expression can be kept aside and put where it is needed.
namespace TovixSWF {
namespace {

using enum Action;
using Word = std::u16string_view;

constexpr int MostNesting = 200;

struct TooLong {};

// Actions in a row. Registers 0 and 1 are used only between two actions that run no other script.
class Code {
public:
    size_t Size() const { return bytes.size(); }
    Bytes  TakeBytes() { return std::move(bytes); }

    Code& operator<<(const Code& more) {
        BitWriter(bytes).Block(more.bytes);
        return *this;
    }
    Code& operator<<(Action action) {
        bytes.push_back(BYTE(action));
        return *this;
    }
    Code& Put(Action action, const Bytes& data) {
        BitWriter(bytes).U8(int(action)).U16(Checked(data.size())).Block(data);
        return *this;
    }
    Code& PutTexts(Action action, std::initializer_list<Word> texts) {
        Bytes data;
        for (const Word text : texts)
            BitWriter(data).String(ToUtf8(text));
        return Put(action, data);
    }

    Code& Keep(BYTE number) { return Put(Store, {number}); }
    Code& PushKept(BYTE number) { return Put(Push, {BYTE(Pushed::Register), number}); }
    Code& PushNull() { return Put(Push, {BYTE(Pushed::Null)}); }
    Code& PushUndefined() { return Put(Push, {BYTE(Pushed::Undefined)}); }
    Code& PushTruth(bool truth) { return Put(Push, {BYTE(Pushed::Truth), truth}); }
    Code& PushText(Word text) {
        Bytes data;
        BitWriter(data).U8(int(Pushed::Text)).String(ToUtf8(text));
        return Put(Push, data);
    }
    Code& PushNumber(double number) {
        const auto bits = std::bit_cast<uint64_t>(number);
        Bytes      data;
        if (bits == std::bit_cast<uint64_t>(double(ToInt(number))))
            BitWriter(data).U8(int(Pushed::Whole)).U32(uint32_t(ToInt(number)));
        else
            BitWriter(data).U8(int(Pushed::Double)).U32(uint32_t(bits >> 32)).U32(uint32_t(bits));
        return Put(Push, data);
    }

    // Answers what Aim takes.
    size_t Leave(Action jump) { return Put(jump, {0, 0}).Size(); }
    void   Aim(size_t jump) { Aim(jump, Size()); }
    void   Aim(size_t jump, size_t target) {
          const ptrdiff_t distance = ptrdiff_t(target) - ptrdiff_t(jump);
          if (distance != int16_t(distance))
            throw TooLong();
        Patch(jump, int(distance));
    }
    void JumpBack(Action jump, size_t target) { Aim(Leave(jump), target); }
    void EndBody(size_t start) { Patch(start, Checked(Size() - start)); }

private:
    static int Checked(size_t length) { return length <= 0xFFFF ? int(length) : throw TooLong(); }

    void Patch(size_t end, int value) {
        bytes[end - 2] = BYTE(value);
        bytes[end - 1] = BYTE(value >> 8);
    }

    Bytes bytes;
};

// An expression, before it is known whether it is read, written, called or dropped
struct Term {
    enum Kind {
        Stacked,
        Variable, // `key` pushes its name
        Member,   // `code` pushes the object and `key` the name
        Kept,     // leaves its value in register 0
        Void,     // leaves nothing
        Timeline  // likewise, and runs in version 4
    };

    Code                   code;
    Kind                   kind = Stacked;
    Code                   key;
    CString                name; // of a variable
    std::optional<double>  number;
    std::optional<CString> text;

    bool IsPlace() const { return kind == Variable || kind == Member; }
};

Code Read(Term term) {
    if (term.IsPlace())
        term.code << term.key << (term.kind == Term::Member ? GetMember : GetVariable);
    else if (term.kind == Term::Kept)
        term.code.PushKept(0);
    else if (term.kind != Term::Stacked)
        term.code.PushUndefined();
    return std::move(term.code);
}

Code Drop(Term term) {
    if (term.IsPlace() || term.kind == Term::Stacked)
        return std::move(Read(std::move(term)) << Pop);
    return std::move(term.code);
}

// Pushes the place, then `change`, which leaves the new value and keeps the result in register 0. With
// `reads` it finds the old value on the stack.
Term Write(Term place, bool reads, const Code& change) {
    Code& code = place.code << place.key;
    if (reads && place.kind == Term::Member)
        ((code.Keep(1) << Swap).Keep(0) << Swap).PushKept(0).PushKept(1) << GetMember;
    else if (reads)
        code << Duplicate << GetVariable;
    code << change << (place.kind == Term::Member ? SetMember : SetVariable);
    return {std::move(code), Term::Kept};
}

Term NumberTerm(double number) { return {.code = Code().PushNumber(number), .number = number}; }
Term VariableTerm(const CString& name) { return {{}, Term::Variable, Code().PushText(name), name}; }

Code PushList(std::vector<Term> items) {
    Code code;
    for (auto item = items.rbegin(); item != items.rend(); ++item)
        code << Read(std::move(*item));
    return std::move(code.PushNumber(double(items.size())));
}

struct Operator {
    Word   sign;
    int    rank;
    Action action;
    bool   negated = false, assigns = false;
};

constexpr Operator Operators[] = {{u"||", 1, Or},
                                  {u"&&", 2, And},
                                  {u"|", 3, BitOr, false, true},
                                  {u"^", 4, BitXor, false, true},
                                  {u"&", 5, BitAnd, false, true},
                                  {u"==", 6, Equal},
                                  {u"!=", 6, Equal, true},
                                  {u"===", 6, Identical},
                                  {u"!==", 6, Identical, true},
                                  {u"<", 7, Less},
                                  {u">", 7, Greater},
                                  {u"<=", 7, Greater, true},
                                  {u">=", 7, Less, true},
                                  {u"instanceof", 7, InstanceOf},
                                  {u"in", 7, Enumerate},
                                  {u"<<", 8, ShiftLeft, false, true},
                                  {u">>", 8, ShiftRight, false, true},
                                  {u">>>", 8, ShiftUnsigned, false, true},
                                  {u"+", 9, Add, false, true},
                                  {u"-", 9, Subtract, false, true},
                                  {u"*", 10, Multiply, false, true},
                                  {u"/", 10, Divide, false, true},
                                  {u"%", 10, Modulo, false, true}};

// Functions that do not exist at run time, and are one action
struct Command {
    Word       name;
    size_t     arguments;
    Action     action;
    Term::Kind result;
};

constexpr Command Commands[] = {{u"play", 0, Play, Term::Timeline},
                                {u"stop", 0, Stop, Term::Timeline},
                                {u"nextFrame", 0, NextFrame, Term::Timeline},
                                {u"prevFrame", 0, PrevFrame, Term::Timeline},
                                {u"stopAllSounds", 0, StopSounds, Term::Timeline},
                                {u"stopDrag", 0, StopDrag, Term::Timeline},
                                {u"trace", 1, Trace, Term::Void},
                                {u"random", 1, Random, Term::Stacked},
                                {u"getTimer", 0, GetTimer, Term::Stacked},
                                {u"int", 1, ToInteger, Term::Stacked},
                                {u"eval", 1, GetVariable, Term::Stacked},
                                {u"removeMovieClip", 1, RemoveClip, Term::Void}};

constexpr Word ClipCommands[] = {u"startDrag", u"loadMovie", u"unloadMovie"};

// No action asks whether an object has a name: this walks its prototypes.
void PutIn(Code& code) {
    (code.Keep(0) << Pop).Keep(1) << Pop;
    const size_t again = code.Size();
    code.PushTruth(false).PushKept(0).PushNull() << Equal;
    const size_t missing = code.Leave(JumpIf);
    (code << Pop).PushKept(1).PushNumber(1).PushKept(0).PushText(u"hasOwnProperty")
        << CallMethod << Duplicate;
    const size_t found = code.Leave(JumpIf);
    ((code << Pop).PushKept(0).PushText(u"__proto__") << GetMember).Keep(0) << Pop;
    code.JumpBack(Jump, again);
    code.Aim(missing);
    code.Aim(found);
}

class Compiler {
public:
    explicit Compiler(Word source) : scanner(source) {}

    CompiledScript Run() try {
        Advance();
        while (token.kind != Token::End)
            Statement();
        return {(body.head << body.code << End).TakeBytes(), version};
    } catch (const SourceError& error) {
        return {.messages = Format(u"line %d: %s", error.line, error.text)};
    } catch (const TooLong&) {
        return {.messages = Format(u"line %d: a block or a text is too long", lastLine)};
    }

private:
    // A statement that `break` or `continue` can name
    struct Exit {
        enum Kind { Labelled, Switch, Loop, NameLoop }; // the last has its names on the stack

        Kind                kind;
        CString             label;
        size_t              end = 0; // of a label: the number of the token after its colon
        std::vector<size_t> breaks, continues;
    };

    // Of the script, or of a function
    struct Body {
        Code              head, code; // declarations go first
        std::vector<Exit> exits;
        std::set<CString> variables;
        bool              isFunction = false;
    };

    struct Deeper {
        explicit Deeper(Compiler& compiler) : depth(compiler.depth) {
            if (++depth > MostNesting)
                compiler.Fail(u"nested too deeply");
        }
        ~Deeper() { --depth; }

        int& depth;
    };

    // Tokens

    [[noreturn]] void Fail(CString text) const { throw SourceError{token.line, std::move(text)}; }
    [[noreturn]] void Expected(Word what) const {
        if (token.Is(u"class") || token.Is(u"import") || token.Is(u"try"))
            Fail(Format(u"'%s' is not supported", token.text));
        Fail(token.kind == Token::End ? Format(u"%s expected at the end", what)
                                      : Format(u"%s expected before '%s'", what, token.text.substr(0, 40)));
    }

    Token Advance() {
        if (std::ranges::any_of(token.text, [](char16_t c) { return c > 127; }))
            Needs(6);
        lastLine = token.line;
        ++tokenCount;
        return std::exchange(token, scanner.Next());
    }
    bool Accept(Word word) { return token.Is(word) && (Advance(), true); }
    void Expect(Word word) {
        if (!Accept(word))
            Expected(Format(u"'%s'", word));
    }
    CString ExpectName(bool orKeyword = false) {
        if (token.kind != Token::Name && !(orKeyword && token.kind == Token::Keyword))
            Expected(u"a name");
        return Advance().text;
    }
    void SkipType() {
        if (Accept(u":") && !Accept(u"*"))
            do
                ExpectName(true);
            while (Accept(u"."));
    }
    bool AtStatementEnd() const {
        return token.Is(u";") || token.Is(u"}") || token.kind == Token::End || token.startsLine;
    }
    void EndStatement() {
        if (!AtStatementEnd())
            Expected(u"';'");
        Accept(u";");
    }
    void Needs(int least) { version = std::max(version, least); }

    // Expressions. In the head of a `for`, `in` is no operator.

    Term Expression(bool withIn = true) {
        Term term = Assignment(withIn);
        while (Accept(u",")) {
            Code code = Drop(std::move(term));
            term      = {std::move(code << Read(Assignment(withIn)))};
        }
        return term;
    }

    Term Place(Term term) const {
        if (!term.IsPlace())
            Fail(u"this cannot be assigned to");
        return term;
    }

    Term Assignment(bool withIn = true) {
        const Deeper deeper(*this);
        Term         term = Binary(1, withIn);
        if (Accept(u"?")) {
            Code         code = Read(std::move(term));
            const size_t no   = (code << Not).Leave(JumpIf);
            const size_t end  = (code << Read(Assignment())).Leave(Jump);
            Expect(u":");
            code.Aim(no);
            (code << Read(Assignment(withIn))).Aim(end);
            return {std::move(code)};
        }
        if (token.kind != Token::Sign || !token.text.ends_with(u'='))
            return term;
        const CString sign = Advance().text;
        term               = Place(std::move(term));
        Code value         = Read(Assignment(withIn));
        for (const Operator& op : Operators)
            if (op.assigns && op.sign == Word(sign).substr(0, sign.size() - 1))
                value << op.action;
        return Write(std::move(term), sign.size() > 1, value.Keep(0));
    }

    Term Binary(int leastRank, bool withIn) {
        for (Term left = Unary();;) {
            const auto op = std::ranges::find_if(Operators, [&](auto& one) { return token.Is(one.sign); });
            if (op == std::end(Operators) || op->rank < leastRank || (!withIn && op->action == Enumerate))
                return left;
            Advance();
            Code code = Read(std::move(left));
            if (op->action == And || op->action == Or) {
                code << Duplicate;
                const size_t decided = (op->action == And ? code << Not : code).Leave(JumpIf);
                (code << Pop << Read(Binary(op->rank + 1, withIn))).Aim(decided);
            } else if (op->action == Enumerate) {
                PutIn(code << Read(Binary(op->rank + 1, withIn)));
                Needs(6);
            } else {
                code << Read(Binary(op->rank + 1, withIn)) << op->action;
            }
            left = {std::move(op->negated ? code << Not : code)};
        }
    }

    Term Unary() {
        constexpr Word prefixes[] = {u"++", u"--", u"-", u"+", u"!", u"~", u"typeof", u"void", u"delete"};
        if (std::ranges::none_of(prefixes, [&](Word sign) { return token.Is(sign); })) {
            Term term = Chain(true);
            if (token.startsLine || (!token.Is(u"++") && !token.Is(u"--")))
                return term;
            const Action step = Advance().Is(u"++") ? Increment : Decrement;
            return Write(Place(std::move(term)), true, (Code() << ToNumber).Keep(0) << step);
        }

        const Deeper  deeper(*this);
        const CString sign = Advance().text;
        Term          term = Unary();
        if (sign == u"++" || sign == u"--")
            return Write(Place(std::move(term)), true,
                         (Code() << (sign == u"++" ? Increment : Decrement)).Keep(0));
        if (sign == u"void")
            return {Drop(std::move(term)), Term::Void};
        if (sign == u"delete" && term.IsPlace())
            return {term.code << term.key << (term.kind == Term::Member ? DeleteMember : Delete)};
        if (sign == u"delete")
            return {Drop(std::move(term)).PushTruth(true)};
        if (sign == u"-" && term.number)
            return NumberTerm(-*term.number);
        Code code = Read(std::move(term));
        if (sign == u"-" || sign == u"~")
            return {code.PushNumber(-1) << (sign == u"-" ? Multiply : BitXor)};
        return {code << (sign == u"+" ? ToNumber : sign == u"!" ? Not : TypeOf)};
    }

    // Members and calls
    Term Chain(bool withCalls) {
        Term term = Accept(u"new") ? Construction() : Primary();
        for (;;) {
            if (Accept(u".")) {
                term = {Read(std::move(term)), Term::Member, Code().PushText(ExpectName(true))};
            } else if (Accept(u"[")) {
                term = {Read(std::move(term)), Term::Member, Read(Expression())};
                Expect(u"]");
            } else if (withCalls && token.Is(u"(")) {
                std::vector<Term>   arguments = Arguments();
                std::optional<Term> command   = BuiltIn(term.name, arguments);
                term =
                    command ? std::move(*command) : Invocation(std::move(term), std::move(arguments), false);
            } else {
                return term;
            }
        }
    }

    Term Construction() {
        const Deeper deeper(*this);
        Term         callee = Chain(false);
        return Invocation(std::move(callee), token.Is(u"(") ? Arguments() : std::vector<Term>(), true);
    }

    std::vector<Term> Arguments() {
        std::vector<Term> arguments;
        Expect(u"(");
        if (!token.Is(u")"))
            do
                arguments.push_back(Assignment());
            while (Accept(u","));
        Expect(u")");
        return arguments;
    }

    static Term Invocation(Term callee, std::vector<Term> arguments, bool constructs) {
        if (callee.code.Size() > 0x20000) // each link of a chain copies those before it
            throw TooLong();
        Code code = PushList(std::move(arguments));
        if (callee.kind == Term::Variable)
            return {code << callee.key << (constructs ? New : Call)};
        if (callee.kind == Term::Member)
            code << callee.code << callee.key;
        else
            (code << Read(std::move(callee))).PushUndefined();
        return {std::move(code << (constructs ? NewMethod : CallMethod))};
    }

    std::optional<Term> BuiltIn(const CString& name, std::vector<Term>& arguments) const {
        const auto takes = [&](size_t least, size_t most) {
            if (arguments.size() < least || arguments.size() > most)
                throw SourceError{lastLine, Format(u"wrong number of arguments for '%s'", name)};
        };
        if (const auto command = std::ranges::find(Commands, name, &Command::name);
            command != std::end(Commands)) {
            takes(command->arguments, command->arguments);
            return Term{(arguments.empty() ? Code() : Read(std::move(arguments[0]))) << command->action,
                        command->result};
        }
        if (name == u"gotoAndPlay" || name == u"gotoAndStop") {
            takes(1, 2); // a movie has one scene
            return Goto(std::move(arguments.back()), name == u"gotoAndPlay");
        }
        if (name == u"getURL" || name == u"fscommand") {
            takes(1, name == u"getURL" ? 3 : 2);
            if (arguments.size() == 1)
                arguments.push_back({.code = Code().PushText(u""), .text = u""});
            return Address(name == u"getURL" ? u"" : u"FSCommand:", arguments[0], arguments[1]);
        }
        if (name == u"duplicateMovieClip") {
            takes(3, 3);
            Code code = Read(std::move(arguments[0]));
            code << Read(std::move(arguments[1])) << Read(std::move(arguments[2]));
            return Term{code.PushNumber(Clip::FirstDepth) << AddNumbers << CloneClip, Term::Void};
        }
        if (!std::ranges::count(ClipCommands, name))
            return std::nullopt;
        takes(1, 6);
        const auto at =
            arguments.begin() + (name == u"loadMovie" && arguments.size() > 1); // after the address
        const bool named = at->text.has_value();
        Code       clip  = Read(std::move(*at));
        arguments.erase(at);
        return Invocation({named ? clip << GetVariable : clip, Term::Member, Code().PushText(name)},
                          std::move(arguments), false);
    }

    static Term Goto(Term frame, bool plays) {
        Code code;
        if (const int index = ToInt(frame.number.value_or(0)); index >= 1 && index <= 0xFFFF)
            code.Put(GotoFrame, {BYTE(index - 1), BYTE((index - 1) >> 8)});
        else if (frame.text && frame.text->find_first_not_of(u"0123456789") != CString::npos)
            code.PutTexts(GotoLabel, {*frame.text});
        else
            return {Read(std::move(frame)).Put(GotoFrom, {plays}), Term::Void};
        return {plays ? code << Play : code, Term::Timeline};
    }

    static Term Address(const CString& prefix, const Term& address, const Term& window) {
        if (address.text && window.text)
            return {Code().PutTexts(GetUrl, {prefix + *address.text, *window.text}), Term::Timeline};
        Code code = prefix.empty() ? Read(address) : Code().PushText(prefix) << Read(address) << Join;
        return {(code << Read(window)).Put(GetUrlFrom, {0}), Term::Void};
    }

    Term Primary() {
        if (token.kind == Token::Name)
            return VariableTerm(Advance().text);
        if (token.kind == Token::Numeral)
            return NumberTerm(Advance().number);
        if (token.kind == Token::Quoted)
            return {.code = Code().PushText(token.text), .text = Advance().text};
        if (token.Is(u"true") || token.Is(u"false"))
            return {Code().PushTruth(Advance().Is(u"true"))};
        if (Accept(u"this"))
            return {Read(VariableTerm(u"this"))};
        if (Accept(u"null"))
            return {Code().PushNull()};
        if (Accept(u"undefined"))
            return {Code().PushUndefined()};
        if (Accept(u"function"))
            return {FunctionBody(u"", token.kind == Token::Name ? Advance().text : u"")};
        if (Accept(u"["))
            return ArrayLiteral();
        if (Accept(u"{"))
            return ObjectLiteral();
        if (token.Is(u"/") || token.Is(u"/="))
            Fail(u"regular expressions are not supported");
        if (!token.Is(u"("))
            Expected(u"a value");
        return Bracketed();
    }

    Term Bracketed() {
        Expect(u"(");
        Term term = Expression();
        Expect(u")");
        return term;
    }

    Term ArrayLiteral() {
        std::vector<Term> items;
        while (!Accept(u"]")) {
            items.push_back(token.Is(u",") ? Term{.kind = Term::Void} : Assignment());
            if (!token.Is(u"]"))
                Expect(u",");
        }
        return {PushList(std::move(items)) << MakeArray};
    }

    Term ObjectLiteral() {
        Code code;
        int  count = 0;
        for (; !Accept(u"}"); ++count) {
            if (token.kind == Token::Numeral)
                code.PushNumber(Advance().number) << ToText;
            else
                code.PushText(token.kind == Token::Quoted ? Advance().text : ExpectName(true));
            Expect(u":");
            code << Read(Assignment());
            if (!token.Is(u"}"))
                Expect(u",");
        }
        return {code.PushNumber(count) << MakeObject};
    }

    // Without `name` it is pushed; by `innerName` only the function itself knows it.
    Code FunctionBody(const CString& name, const CString& innerName) {
        std::vector<CString> parameters;
        Expect(u"(");
        if (!token.Is(u")"))
            do {
                parameters.push_back(ExpectName());
                SkipType();
            } while (Accept(u","));
        Expect(u")");
        SkipType();

        Body outer =
            std::exchange(body, {.variables = {parameters.begin(), parameters.end()}, .isFunction = true});
        if (!innerName.empty() && body.variables.insert(innerName).second)
            (body.head.PushText(innerName).PushText(u"arguments") << GetVariable).PushText(u"callee")
                << GetMember << DefineLocal;
        Block();
        const Body inner = std::exchange(body, std::move(outer));

        Bytes data;
        BitWriter(data).String(ToUtf8(name)).U16(int(parameters.size()));
        for (const CString& parameter : parameters)
            BitWriter(data).String(ToUtf8(parameter));
        BitWriter(data).U16(0);
        Code         code;
        const size_t start = code.Put(Function, data).Size();
        (code << inner.head << inner.code).EndBody(start);
        return code;
    }

    // Statements

    void Block() {
        Expect(u"{");
        while (token.kind != Token::End && !token.Is(u"}"))
            Statement();
        Expect(u"}");
    }

    void Statement() {
        static constexpr std::pair<Word, void (Compiler::*)()> statements[] = {
            {u"var", &Compiler::VarStatement},       {u"function", &Compiler::Declaration},
            {u"if", &Compiler::IfStatement},         {u"while", &Compiler::WhileStatement},
            {u"do", &Compiler::DoStatement},         {u"for", &Compiler::ForStatement},
            {u"switch", &Compiler::SwitchStatement}, {u"with", &Compiler::WithStatement},
            {u"break", &Compiler::BreakStatement},   {u"continue", &Compiler::ContinueStatement},
            {u"return", &Compiler::ReturnStatement}, {u"throw", &Compiler::ThrowStatement}};

        const Deeper deeper(*this);
        if (Accept(u";"))
            return;
        if (token.Is(u"{"))
            return Block();
        // Labels that stand right before a loop are that loop's.
        const bool loops = token.Is(u"for") || token.Is(u"while") || token.Is(u"do");
        const bool names = token.kind == Token::Name && Scanner(scanner).Next().Is(u":");
        for (auto exit = body.exits.rbegin(); exit != body.exits.rend() && exit->end == tokenCount; ++exit)
            exit->end = names ? tokenCount + 2 : loops ? OfLoop : 0;
        if (names)
            return LabelledStatement();
        for (const auto& [word, compile] : statements)
            if (Accept(word)) {
                Needs(5);
                return (this->*compile)();
            }
        Term term = Expression();
        Needs(term.kind == Term::Timeline ? 4 : 5);
        body.code << Drop(std::move(term));
        EndStatement();
    }

    void Declaration() {
        const CString name     = ExpectName();
        const Code    function = FunctionBody(name, u"");
        body.variables.insert(name);
        body.head << function;
    }

    // Answers the last name.
    CString Variables(bool withIn) {
        for (;;) {
            const CString name = ExpectName();
            SkipType();
            const bool hasValue = Accept(u"=");
            if ((body.isFunction || !hasValue) && body.variables.insert(name).second)
                body.head.PushText(name) << DeclareLocal;
            if (hasValue) {
                const Code value = Read(Assignment(withIn));
                body.code.PushText(name) << value << DefineLocal;
            }
            if (!Accept(u","))
                return name;
        }
    }

    void VarStatement() {
        Variables(true);
        EndStatement();
    }

    size_t LeaveUnless(Term condition) {
        return (body.code << Read(std::move(condition)) << Not).Leave(JumpIf);
    }

    void IfStatement() {
        std::vector<size_t> ends;
        for (bool more = true; more;) {
            const size_t no = LeaveUnless(Bracketed());
            Statement();
            const bool hasElse = Accept(u"else");
            if (hasElse)
                ends.push_back(body.code.Leave(Jump));
            body.code.Aim(no);
            more = hasElse && Accept(u"if");
            if (hasElse && !more)
                Statement();
        }
        AimAll(ends);
    }

    void AimAll(const std::vector<size_t>& jumps) {
        for (const size_t jump : jumps)
            body.code.Aim(jump);
    }

    void CloseExit() {
        AimAll(body.exits.back().breaks);
        body.exits.pop_back();
    }

    void LoopBody(Exit::Kind kind) {
        body.exits.push_back({kind});
        Statement();
        AimAll(body.exits.back().continues);
    }

    void Loop(std::optional<Term> condition, const Code& step) {
        const size_t        again = body.code.Size();
        std::vector<size_t> ends;
        if (condition)
            ends.push_back(LeaveUnless(std::move(*condition)));
        LoopBody(Exit::Loop);
        (body.code << step).JumpBack(Jump, again);
        AimAll(ends);
        CloseExit();
    }

    void WhileStatement() { Loop(Bracketed(), {}); }

    void DoStatement() {
        const size_t again = body.code.Size();
        LoopBody(Exit::Loop);
        Expect(u"while");
        const Code condition = Read(Bracketed());
        (body.code << condition).JumpBack(JumpIf, again);
        CloseExit();
        Accept(u";");
    }

    void ForStatement() {
        Expect(u"(");
        const bool declares = Accept(u"var");
        if (declares || !token.Is(u";")) {
            Term first = declares ? VariableTerm(Variables(false)) : Expression(false);
            if (Accept(u"in"))
                return NameLoop(Place(std::move(first)));
            if (!declares)
                body.code << Drop(std::move(first));
        }
        Expect(u";");
        std::optional<Term> condition;
        if (!token.Is(u";"))
            condition = Expression();
        Expect(u";");
        const Code step = token.Is(u")") ? Code() : Drop(Expression());
        Expect(u")");
        Loop(std::move(condition), step);
    }

    void NameLoop(const Term& place) {
        const Code object = Read(Expression());
        Expect(u")");
        Code&        code  = body.code;
        const size_t again = (code << object << Enumerate).Size();
        const size_t done  = ((code << Duplicate).PushNull() << Equal).Leave(JumpIf);
        if (place.kind == Term::Member)
            code << place.code << Swap << place.key << Swap << SetMember;
        else
            code << place.key << Swap << SetVariable;
        LoopBody(Exit::NameLoop);
        code.JumpBack(Jump, again);
        code.Aim(done);
        code << Pop;
        CloseExit();
    }

    // The value stays on the stack from test to test, and is gone when a case runs.
    void SwitchStatement() {
        const Code value = Read(Bracketed());
        Expect(u"{");
        Code&                 code     = body.code;
        size_t                nextTest = (code << value).Leave(Jump);
        std::optional<size_t> otherwise;
        body.exits.push_back({Exit::Switch});
        while (!Accept(u"}")) {
            if (!otherwise && Accept(u"default")) {
                otherwise = code.Size();
            } else {
                Expect(u"case");
                const Code   label = Read(Expression());
                const size_t falls = code.Leave(Jump);
                code.Aim(nextTest);
                nextTest = (code << Duplicate << label << Identical << Not).Leave(JumpIf);
                (code << Pop).Aim(falls);
            }
            Expect(u":");
            while (!token.Is(u"case") && !token.Is(u"default") && !token.Is(u"}"))
                Statement();
        }
        body.exits.back().breaks.push_back(code.Leave(Jump));
        code.Aim(nextTest);
        code << Pop;
        if (otherwise)
            code.JumpBack(Jump, *otherwise);
        CloseExit();
    }

    void WithStatement() {
        const Code   object = Read(Bracketed());
        const size_t start  = (body.code << object).Put(With, {0, 0}).Size();
        Statement();
        body.code.EndBody(start);
    }

    void LabelledStatement() {
        const CString label = Advance().text;
        Expect(u":");
        Needs(5);
        body.exits.push_back({Exit::Labelled, label, tokenCount});
        Statement();
        CloseExit();
    }

    // Takes the names of the loops from this exit on off the stack.
    void Drain(size_t first) {
        for (size_t i = first; i < body.exits.size(); ++i)
            if (body.exits[i].kind == Exit::NameLoop) {
                const size_t again = body.code.Size();
                (body.code.PushNull() << Equal << Not).JumpBack(JumpIf, again);
            }
    }

    void Escape(bool continues) {
        const CString label = AtStatementEnd() ? u"" : ExpectName();
        const auto    fits  = [&](const Exit& exit) {
            if (!label.empty())
                return exit.label == label && (!continues || exit.end == OfLoop);
            return exit.kind >= (continues ? Exit::Loop : Exit::Switch);
        };
        const auto found = std::find_if(body.exits.rbegin(), body.exits.rend(), fits);
        if (found == body.exits.rend())
            throw SourceError{lastLine,
                              continues ? u"there is nothing to continue" : u"there is nothing to break"};
        size_t index = body.exits.rend() - found - 1;
        while (continues && body.exits[index].kind == Exit::Labelled)
            ++index;
        Drain(index + continues);
        (continues ? body.exits[index].continues : body.exits[index].breaks).push_back(body.code.Leave(Jump));
        EndStatement();
    }

    void BreakStatement() { Escape(false); }
    void ContinueStatement() { Escape(true); }

    void Finish(const Code& value, Action action) {
        Drain(0);
        body.code << value << action;
        EndStatement();
    }

    void ReturnStatement() { Finish(AtStatementEnd() ? Code().PushUndefined() : Read(Expression()), Return); }
    void ThrowStatement() { Finish(Read(Expression()), Throw); }

    static constexpr size_t OfLoop = SIZE_MAX; // as the end of a label

    Scanner scanner;
    Token   token;
    size_t  tokenCount = 0;
    int     lastLine = 1, depth = 0, version = 4;
    Body    body;
};

} // namespace

CompiledScript Compile(std::u16string_view source) { return Compiler(source).Run(); }

} // namespace TovixSWF
