// Scripts that mean the same in ECMAScript and in a movie of version 7 and up
#pragma once

namespace test {

// Pairs small scripts with the traces they must leave, so that one table can check a script engine
// against the language. Each source is a complete script that reports through trace(), and its
// results are listed in order with a bar after each. That is the form in which PlayedMovie gathers
// traces, so the two can be compared as texts. ScriptedMovie's default version, 8, is recent
// enough for the whole table.
struct ScriptCase {
    const char *name, *source;
    const char* traces; // each followed by a bar
};

// A new case must not depend on what engines may do differently; "names" sorts its keys before
// tracing them because their order may vary. Neighbouring literals are joined with nothing between
// them, so a split needs its own space or semicolon. An array is traced with commas and takes one
// bar. In "loops", the first loop adds 09, skips 1, adds 27 and breaks at 3, hence 0927. In
// "switch", f(3) does not match '3', enters at default and falls through, which gives dc, while
// f('3') gives c.
inline constexpr ScriptCase scriptCases[] = {
    {"arithmetic",
     "trace(1 + 2 * 3 - 4 / 8); trace(-7 % 3); trace(2 - -2); trace((1 + 2) * 3); trace(1 / -0); trace(10 - "
     "3 - 2)",
     "6.5|-1|4|9|-Infinity|5|"},
    {"numerals",
     "trace(0x1F); trace(017); trace(.5e1); trace(1e21); trace(4294967296); trace(0.00001); trace(1.5e-7); "
     "trace(0 / 0)",
     "31|15|5|1e+21|4294967296|0.00001|1.5e-7|NaN|"},
    {"bits",
     "trace(6 & 3 | 8 ^ 1); trace(~5); trace(1 << 31); trace(-16 >> 2); trace(-16 >>> 28); trace(4294967297 "
     "| 0)",
     "11|-6|-2147483648|-4|15|1|"},
    {"comparing",
     "trace([1 < 2, 2 <= 2, 3 >= 4, '10' < '9', '10' < 9, 1 == '1', 1 === '1', null == undefined, null === "
     "undefined,"
     " null == 0, 1 != 2, true == 1, {} == {}, 'a' !== 'a'])",
     "true,true,false,true,false,true,false,true,false,false,true,true,false,false|"},
    {"short circuits",
     "function say(x) { trace(x); return x } trace(say(0) || say('b') || say('c')); trace(say(1) && say(0) "
     "&& say(2));"
     "trace(0 ? 1 : '' ? 2 : 3); trace((say(4), 5)); trace(!'x'); trace(void say(6))",
     "0|b|b|1|0|0|3|4|5|false|6|undefined|"},
    {"assigning",
     "var a, b, o = {n: 1}, i = 0, l = [5, 6]; a = b = 3; a += b *= 2; trace(a + ' ' + b); trace(o.n++ + "
     "++o.n); l[i++] += 10;"
     "trace(l + ' ' + i); var s = '5'; trace(typeof s++); a <<= 1; a %= 7; trace(a); trace(o.m = 8); "
     "trace(l[1]--); trace(--l[1])",
     "9 6|4|15,6 1|number|4|8|6|4|"},
    {"types",
     "trace([typeof 1, typeof '', typeof true, typeof nothing, typeof {}, typeof [], typeof function () {}])",
     "number,string,boolean,undefined,object,object,function|"},
    {"loops",
     "var s = ''; for (var i = 0, j = 9; i < j; i++, j--) { if (i == 1) continue; if (i == 3) break; s += i "
     "+ '' + j } trace(s);"
     "do { i--; if (i) continue; s = 'end' } while (i > 0); trace(s); while (true) if (++i > 4) break; "
     "trace(i); for (;;) break",
     "0927|end|5|"},
    {"labels",
     "var s = ''; a: b: for (var i = 0; i < 3; i++) for (var j = 0; j < 3; j++) { if (j == 1) continue a; if "
     "(i == 2) break b; s += i }"
     "c: { s += 'x'; break c; s += 'y' } trace(s)",
     "01x|"},
    {"branches",
     "for (var i = 0; i < 4; i++) if (i == 0) trace('a'); else if (i == 1) trace('b'); else if (i == 2) ; "
     "else trace('d')",
     "a|b|d|"},
    {"switch",
     "function f(x) { var s = ''; switch (x) { case 1: s += 'a'; case 2: s += 'b'; break; default: s += 'd'; "
     "case '3': s += 'c' } return s }"
     "trace([f(1), f(2), f(3), f('3')]); for (var i = 0; i < 2; i++) { switch (i) { case 0: continue } "
     "trace(i) }",
     "ab,b,dc,c|1|"},
    {"names",
     "function P() { this.b = 2; this.c = 3 } P.prototype.a = 1; var o = new P, l = [], t = {}; delete o.c; "
     "for (t.k in o) l.push(t.k);"
     "trace(l.sort()); function first(x) { for (var k in x) for (var m in x) return 'r' } trace('<' + "
     "first(o) + '>');"
     "var n = 0; out: for (var k in [7, 8, 9]) for (var m in o) { n++; continue out } for (k in o) { for (m "
     "in o) break; n++ } trace(n);"
     "trace(['a' in o, 'b' in o, 'c' in o, o.hasOwnProperty('a'), 1 in [4, 5]])",
     "a,b|<r>|5|true,true,false,false,true|"},
    {"closures",
     "function counter() { var n = 0; return function () { return ++n } } var a = counter(), b = counter(); "
     "a(); trace(a() + ' ' + b());"
     "trace((function fac(n) { return n < 2 ? 1 : n * fac(n - 1) })(10)); trace(counter()())",
     "2 1|3628800|1|"},
    {"hoisting",
     "var v = 'outer'; trace(later()); function later() { v = 'inner'; var v; return inside(); function "
     "inside() { return v } } trace(v)",
     "inner|outer|"},
    {"calls",
     "function f(a, b) { return this.x + ':' + arguments.length + ':' + b } var o = {x: 1, f: f}; "
     "trace(o.f(7)); trace(o['f'](7, 8, 9));"
     "trace(f.call({x: 2}, 0, 3)); trace(f.apply({x: 4}, [5, 6])); function fib(n) { return n < 2 ? n : "
     "fib(n - 1) + fib(n - 2) } trace(fib(15))",
     "1:1:undefined|1:3:8|2:2:3|4:2:6|610|"},
    {"prototypes",
     "function A(n) { this.n = n } A.prototype.toString = function () { return 'A' + this.n }; var ns = {B: "
     "function () {}};"
     "ns.B.prototype = new A(4); var b = new ns.B(); trace(b.toString()); trace([b instanceof A, b "
     "instanceof Array, [] instanceof Object]);"
     "trace(new A(1).n); trace({valueOf: function () { return 6 }} * 7); trace({})",
     "A4|true,false,true|1|42|[object Object]|"},
    {"with",
     "var o = {p: 1, m: function () { return this.p }}, q = 2; with (o) { p = 5; q = 6; trace(m() + q) } "
     "trace(o.p + ' ' + o.q + ' ' + q)",
     "11|5 undefined 6|"},
    {"arrays",
     "var a = [3, 1, 2]; trace(a.push(10, 4)); trace(a.sort()); trace(a.sort(function (x, y) { return x - y "
     "}).join('-')); trace(a.pop() + a.shift());"
     "a.unshift(0); trace(a.reverse()); trace(a.splice(1, 2, 'x') + '/' + a); trace(a.concat([1, 2], "
     "3).slice(-4, -1)); a.length = 1; a[3] = 1;"
     "trace(a.length + ' ' + a[2] + ' ' + new Array(5).length + ' ' + new Array(1, 2) + ' ' + [1, , "
     "2].length)",
     "5|1,10,2,3,4|1-2-3-4-10|11|4,3,2,0|3,2/4,x,0|0,1,2|4 undefined 5 1,2 3|"},
    {"texts",
     R"(var s = "Hello, W\u00f6rld"; trace([s.length, s.charAt(1), s.charCodeAt(8), s.indexOf('l', 3), s.lastIndexOf('l'), s.indexOf('z')]);)"
     R"(trace([s.slice(-5, -1), s.substring(4, 1), s.substr(7, 2), s.toUpperCase(), 'A\x42\103'.toLowerCase(), 'it\'s'.concat(1, 2)]);)"
     "trace('a,b,,c'.split(',').length + ' ' + 'abc'.split('') + ' ' + String.fromCharCode(72, 105) + new "
     "String('xy').length)",
     "12,e,246,3,10,-1|Wörl,ell,Wö,HELLO, WÖRLD,abc,it's12|4 a,b,c Hi2|"},
    {"converting",
     "trace([1 + '2', '3' * '4', +'1e3', +'x', true + 1, String(12) + 1, Number('0x10'), Boolean(''), "
     "parseInt('12px'), parseInt('ff', 16),"
     " parseFloat(' -1.5e2x'), isNaN('a'), isFinite(1 / 0), (255).toString(16), 'u' + undefined + null])",
     "12,12,1000,NaN,2,121,16,false,12,255,-150,true,false,ff,uundefinednull|"},
    {"mathematics",
     "trace([Math.floor(-1.5), Math.ceil(1.2), Math.round(2.5), Math.abs(-3), Math.max(1, 2), Math.min(1, "
     "2), Math.pow(2, 10), Math.sqrt(81),"
     " Math.round(Math.atan2(1, 1) * 180 / Math.PI), Math.cos(0), Math.random() < 1])",
     "-2,2,3,3,2,1,1024,9,45,1,true|"},
    {"line ends",
     "var a = 1, b = 2 // no semicolons\na\n++b\n/* two\nlines */ trace(a + ' ' + b)\nfunction f() { "
     "return\n5 }\ntrace(f())",
     "1 3|undefined|"}};

} // namespace test
