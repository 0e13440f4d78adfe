/*
 * Plays small scripts in throwaway movies and compares the text they trace with what is expected.
 * Source text goes through ScriptedMovie into PlayedMovie, while one test writes bytecode by hand
 * into the first frame, past the compiler. The compiler tests look only at the code, version and
 * messages that Compile returns. The last group feeds in damaged, endless or altered scripts,
 * using the table scriptCases also as material to damage.
 */
#include "tests/support/Scripts.h"
#include "platform/swf/Bits.h"
#include "tests/support/Damage.h"
#include "tests/support/PlayedMovie.h"

using namespace test;

namespace {

// Each traced text ends in '|'. The script has already run once the movie is constructed, so no
// frame is advanced here.
std::string Traces(const std::string& source, int version = 8) {
    return PlayedMovie(ScriptedMovie(source, version)).traces;
}

std::string Repeated(const std::string& text, int count) {
    std::string all;
    while (count--)
        all += text;
    return all;
}

TEST(Scripts, TraceWhatTheLanguageSays) {
    for (const ScriptCase& script : scriptCases)
        EXPECT_EQ(Traces(script.source), script.traces) << script.name;
}

TEST(Scripts, KnowWhatOnlyMoviesHave) {
    // The first trace is -2 because int cuts -3.7 to -3 and f adds 1. The uncaught throw ends the
    // script, so the last trace never shows.
    EXPECT_EQ(
        Traces(
            "var n:Number = int(-3.7); function f(a:flash.Thing):Void { return eval('n') + a } trace(f(1));"
            "_global.g = 1 / 3; trace(g); trace(random(1)); trace(this); trace(no.such.thing()); trace(1e15);"
            "getURL('file:' + n); fscommand('quit', n); startDrag(this); trace(eval('/:n')); throw 1; "
            "trace(2)"),
        "-2|0.333333333333333|0|_level0|undefined|1e+15|-3|");
    EXPECT_EQ(Traces("o = {a: 1, b: 2}; for (k in o) trace(k); o.c = 3; for (k in o) trace(k)"),
              "a|b|c|a|b|");
    EXPECT_EQ(
        Traces("trace(escape('a b/\\u00e9')); trace(unescape('%41%zz%C3%A9%4')); l = [{n: 'b'}, {n: 'a'}];"
               "l.sortOn('n'); trace(l[0].n); l.sortOn('n', Array.DESCENDING); trace(l[0].n)"),
        "a%20b%2F%C3%A9|A%zz\u00e9%4|a|b|");
    // Version 6 ignores the case of names, treats undefined as an empty text or as 0, and takes
    // 'word' as false because it is no number. Version 7 changes all four results.
    const std::string old =
        "var Name = 1; trace(NAME); trace('<' + nothing + '>'); trace(!'word'); trace(nothing + 1)";
    EXPECT_EQ(Traces(old, 6), "1|<>|true|1|");
    EXPECT_EQ(Traces(old, 7), "undefined|<undefined>|false|NaN|");
}

TEST(Scripts, RunFunctionsWithRegistersAndPools) {
    // pool "f", "_totalframes"; function f(r2) { return r2 * this._totalframes + r2 }; trace(f(21))
    const TovixSWF::Bytes body  = {0x96, 6, 0, 4, 2, 4, 1, 8, 1, 0x4E, 0x0C, 0x96, 2, 0, 4, 2, 0x0A, 0x3E};
    TovixSWF::Movie       movie = ScriptedMovie("");
    TovixSWF::BitWriter   code(movie.timeline.frames[0].scripts[0] = {});
    // The lengths are written by hand and must match what follows: 17 is 2 for the count, 2 for
    // "f" and 13 for "_totalframes", ending zeros included.
    code.U8(0x88).U16(17).U16(2).String("f").String("_totalframes");
    code.U8(0x8E).U16(12).String("f").U16(1).U8(3).U16(1).U8(2).String("x").U16(int(body.size())).Block(body);
    // The two payload bytes equal the code that traces at the end of the next line, so running
    // them instead of skipping them could add output.
    code.U8(0xF0).U16(2).U16(0x2626).U8(0x7F); // unknown ones
    code.U8(0x96).U16(12).U8(7).U32(21).U8(7).U32(1).U8(8).U8(0).U8(0x3D).U8(0x26);
    EXPECT_EQ(PlayedMovie(movie).traces, "42|");
}

TEST(Compiler, KeepsPlainTimelineCallsInVersion4) {
    // Frame 3 becomes the operand 2, as the code counts frames from 0, and a 6 follows only the
    // jump that plays on.
    const auto plain = TovixSWF::Compile(u"stop(); gotoAndPlay(3); gotoAndStop('a'); getURL('u', 'w')");
    EXPECT_EQ(plain.code,
              (TovixSWF::Bytes{7, 0x81, 2, 0, 2, 0, 6, 0x8C, 2, 0, 'a', 0, 0x83, 4, 0, 'u', 0, 'w', 0, 0}));
    EXPECT_EQ(plain.version, 4);
    EXPECT_EQ(TovixSWF::Compile(u"gotoAndPlay(n)").version, 5);
    EXPECT_EQ(TovixSWF::Compile(u"gotoAndPlay('é')").version, 6);
}

TEST(Compiler, NamesTheLineOfAnError) {
    // A "\r\n" counts as one line break. A loop around a function does not serve a break inside
    // it, and a labelled block gives continue no loop.
    const std::pair<std::string, const char*> cases[] = {
        {"stop();\r\nplay(;", "line 2: a value expected before ';'"},
        {"a = 1 b = 2", "line 1: ';' expected before 'b'"},
        {"\n\nclass A {}", "line 3: 'class' is not supported"},
        {"x = /a/", "line 1: regular expressions are not supported"},
        {"x = 'open\n'", "line 1: the text has no closing quote"},
        {"f() = 1", "line 1: this cannot be assigned to"},
        {"a: { while (1) continue a }", "line 1: there is nothing to continue"},
        {"while (1) f = function () { break }", "line 1: there is nothing to break"},
        {"trace()", "line 1: wrong number of arguments for 'trace'"},
        {"if (a) {", "line 1: '}' expected at the end"},
        {"x = '" + Repeated("a", 70000) + "'", "line 1: a block or a text is too long"},
        {"if (a) {" + Repeated("b = 1;", 3000) + "}", "line 1: a block or a text is too long"}};
    for (const auto& [source, message] : cases) {
        const auto script = TovixSWF::Compile(FromUtf8(source));
        EXPECT_EQ(ToUtf8(script.messages), message);
        EXPECT_TRUE(script.code.empty());
    }
}

TEST(HostileScripts, DeepAndDamagedSourcesAreAnswered) {
    for (const char* opening : {"(", "[", "{", "!", "new ", "a=", "if(1)", "function f(){", "a?b:", "l:"})
        EXPECT_EQ(ToUtf8(TovixSWF::Compile(FromUtf8(Repeated(opening, 50000))).messages),
                  "line 1: nested too deeply")
            << opening;
    for (const ScriptCase& script : scriptCases)
        ForEachDamaged(TovixSWF::Bytes(script.source, script.source + strlen(script.source)), 20,
                       [](const TovixSWF::Bytes& bytes) {
            const auto result = TovixSWF::Compile(CString(bytes.begin(), bytes.end()));
            // Exactly one of code and messages is empty, whatever the damage.
            EXPECT_EQ(result.code.empty(), !result.messages.empty());
        });
}

TEST(HostileScripts, EndlessOnesStop) {
    // Besides plain loops these use up the stack, memory, or time inside a single built-in call:
    // indexOf searches 2^20 characters each time. The missing 'after' shows that the script did
    // not resume.
    for (const char* source :
         {"for (;;);", "function f() { f() } f()", "s = 'a'; for (;;) s += s", "a = []; a[999999999] = 1",
          "a = []; a[0] = a; trace(a)", "for (;;) o = {next: o}",
          "s = 'a'; for (i = 0; i < 20; i++) s += s; for (;;) s.indexOf(s + 'b')",
          "a = new Array(100000); function f() { a.sort(f) } f()"}) {
        PlayedMovie played(ScriptedMovie(std::string(source) + "; trace('after')"));
        EXPECT_TRUE(played.IsFrozen()) << source;
        EXPECT_EQ(played.traces, "");
    }
    // These must end without freezing. The callbacks shrink the array while sort and slice work on
    // it; slice gives 1 element, not 4, because converting its argument has cut the array by then.
    EXPECT_EQ(Traces("o = {}; o.__proto__ = o; trace(o.x); a = [1, 2, 3, 4]; a.sort(function () { a.length = "
                     "0; return 1 });"
                     "trace(a.slice(0, {valueOf: function () { a.length = 1; return 4 }}).length)"),
              "undefined|1|");
}

TEST(HostileScripts, GarbageGoesAndWhatIsHeldStays) {
    // Each ring refers to itself, so counting references alone would never free it. Only the
    // closure holds kept, and n reaches 60 only if the same object survives every call.
    PlayedMovie played(ScriptedMovie("onEnterFrame = (function () { var kept = [{n: 0}]; return function () {"
                                     "var ring = {big: new Array(100000)}; ring.self = ring; if (++kept[0].n "
                                     "== 60) trace('alive') } })()"));
    for (int frame = 0; frame < 60; ++frame)
        played.Advance();
    EXPECT_EQ(played.traces, "alive|");
}

TEST(HostileScripts, ChangedCodeDoesNoHarm) {
    std::mt19937 random(1);
    for (const ScriptCase& script : scriptCases)
        for (int i = 0; i < 6; ++i) {
            TovixSWF::Movie  movie = ScriptedMovie(script.source);
            TovixSWF::Bytes& code  = movie.timeline.frames[0].scripts[0];
            // The fixed seed repeats the same changes on every run. Nothing is expected of the
            // traces: playing the movie only has to return.
            for (int changes = 0; changes < 2; ++changes)
                code[random() % code.size()] = BYTE(random());
            PlayedMovie played(std::move(movie));
        }
}

} // namespace
