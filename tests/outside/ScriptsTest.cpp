// The table that our interpreter is held to, in an engine for the language and, compiled, in another player
#include "tests/support/Scripts.h"
#include "platform/swf/Writer.h"
#include "tests/support/PlayedMovie.h"
#include "tests/support/Ruffle.h"

using namespace test;

namespace {

TEST(ScriptTable, TracesAlikeInNode) {
    const TempFolder folder;
    for (const ScriptCase& script : scriptCases) {
        const std::string source =
            std::string("function trace(x) { process.stdout.write(String(x) + '|') }\n") + script.source;
        WriteFile(folder.Path("script.js"), TovixSWF::Bytes(source.begin(), source.end()));
        EXPECT_EQ(test::Run("node '" + folder.Path("script.js") + "'").output, script.traces) << script.name;
    }
}

// One movie: each script has a sprite, and so its variables, to itself.
TEST(ScriptTable, TracesAlikeInRuffle) {
    TovixSWF::Movie movie = ScriptedMovie("");
    for (int id = 1; const ScriptCase& script : scriptCases) {
        movie.characters[id] =
            TovixSWF::Sprite{{{.scripts = {Compiled(std::string(script.source) + "\ntrace('next')")}}}};
        movie.timeline.frames.push_back({.changes = {TovixSWF::Place{.depth = id, .id = id}}});
        ++id;
    }
    movie.timeline.frames.push_back({.scripts = {Compiled("stop(); trace('done')")}});

    const std::vector<Shown> shown = PlayInRuffle({{TovixSWF::Write(movie).value()}});
    std::vector<std::string> traces(1);
    for (const std::string& line : shown[0].traces)
        line == "next" ? void(traces.emplace_back()) : void(traces.back() += line + "|");
    ASSERT_EQ(traces.size(), std::size(scriptCases) + 1);
    for (size_t i = 0; i < std::size(scriptCases); ++i)
        EXPECT_EQ(traces[i], scriptCases[i].traces) << scriptCases[i].name;
}

} // namespace
