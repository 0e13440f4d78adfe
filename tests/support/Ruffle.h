// Movies in Ruffle, a player that nobody here wrote, inside a browser. For tests/outside.
#pragma once

#include "platform/codecs/Codec.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

namespace test {

// Ruffle runs in real time, so a movie should trace a word when it has got somewhere. The steps are
// "wait WORD" (for a trace that is just that), "move X Y", "down", "up" and "key NAME".
struct Showing {
    std::vector<BYTE>        movie;
    std::vector<std::string> steps = {"wait done"};
    CSize                    size  = {100, 100}; // of the player, in pixels

    // "canvas" is quick, but takes the premultiplied pixels of bitmaps for straight ones, and so shows the
    // translucent ones too dark. "wgpu-webgl" does not; "webgl" knows no blend modes.
    std::string renderer = "canvas";
};

struct Shown {
    std::vector<std::string> traces;
    TovixPixels::View        picture; // after the last step
};

// One browser for all. A warning of the player, or a word that never comes, fails the test.
inline std::vector<Shown> PlayInRuffle(const std::vector<Showing>& showings) {
    const TempFolder folder;
    for (int number = 0; const Showing& showing : showings) {
        std::string steps =
            showing.renderer + "\n" + std::to_string(showing.size.cx) + " " + std::to_string(showing.size.cy);
        for (const std::string& step : showing.steps)
            steps += "\n" + step;
        const std::string name = folder.Path(std::to_string(number++));
        WriteFile(name + ".swf", showing.movie);
        WriteFile(name + ".steps", std::vector<BYTE>(steps.begin(), steps.end()));
    }
    const Outcome outcome =
        Run("NODE_PATH='" + PicturePath("../npm/node_modules") + "' node '" + Fixture("outside/ruffle.js") +
            "' '" + folder.Path() + "' " + std::to_string(showings.size()));
    EXPECT_EQ(outcome.status, 0) << outcome.output;

    std::vector<Shown> all(showings.size());
    for (int number = 0; Shown & shown : all) {
        const std::string  name   = folder.Path(std::to_string(number++));
        const auto         traces = ReadFile(name + ".traces"), png = ReadFile(name + ".png");
        std::istringstream lines(std::string(traces.begin(), traces.end()));
        for (std::string line; std::getline(lines, line, '\0');)
            shown.traces.push_back(line);
        if (const TovixIMG::Codec* codec = TovixIMG::Codec::Recognise(png))
            shown.picture = codec->Decode(png).value().view;
    }
    return all;
}

} // namespace test
