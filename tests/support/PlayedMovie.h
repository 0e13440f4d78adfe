// Small movies put together from records, and our player around them
#pragma once

#include "platform/base/Text.h"
#include "platform/swf/Compiler.h"
#include "src/movies/Stage.h"

#include <gtest/gtest.h>

namespace test {

inline TovixSWF::Bytes Compiled(const std::string& source) {
    TovixSWF::CompiledScript script = TovixSWF::Compile(FromUtf8(source));
    EXPECT_EQ(ToUtf8(script.messages), "") << source;
    return std::move(script.code);
}

// 100 pixels square, with one frame
inline TovixSWF::Movie ScriptedMovie(const std::string& source, int version = 8) {
    return {.version  = version,
            .stage    = CRect(0, 0, 2000, 2000),
            .rate     = 30,
            .timeline = {{{.scripts = {Compiled(source)}}}}};
}

// The first frame has been shown.
struct PlayedMovie : TovixGDI::player::Stage {
    explicit PlayedMovie(TovixSWF::Movie movie) : Stage(std::move(movie)) {
        GetMachine().onTrace = [this](const CString& text) { traces += ToUtf8(text) + "|"; };
        Advance();
    }

    std::string TakeTraces() { return std::exchange(traces, {}); }

    std::string traces;
};

} // namespace test
