/*
 * Compares pictures by what is seen of them and runs shell commands in a temporary folder to get a
 * second opinion from ImageMagick. Difference turns both pictures into lists of levels and returns
 * the greatest gap. SeeAll builds one long command from all its sights, passes it to Run, and
 * reads the raw files that this leaves back into views shaped like the models.
 */
#include "tests/support/Workshop.h"

#include "platform/pixels/PixelServices.h"
#include "tests/support/Pixels.h"

#include <gtest/gtest.h>

namespace test {

using TovixPixels::Layout;
using TovixPixels::View;

namespace {

using Levels = std::array<int, 5>; // alpha last

// Gives four colour levels and alpha for each pixel. Without inks the fourth level stays 0. A
// pixel with alpha 0, or one that matches the key colour, gives five zeros, so colours hidden
// under full transparency never count as a difference.
std::vector<Levels> LevelsOf(const TovixIMG::Picture& picture, bool asInks) {
    const auto          colours = ColoursOf(picture.view);
    const Words         words   = WordsOf(picture.view);
    std::vector<Levels> all(colours.size());
    for (size_t i = 0; i < colours.size(); ++i) {
        const DWORD colour = asInks ? DWORD(words[i]) : colours[i] & 0xFFFFFF;
        const int   alpha  = colour == picture.keyColour ? 0 : TovixPixels::Channel(colours[i], 3);
        for (int channel = 0; channel < 4 && alpha; ++channel)
            all[i][channel] = TovixPixels::Channel(colour, channel);
        all[i].back() = alpha;
    }
    return all;
}

} // namespace

View In(Layout layout, const View& view) {
    const View copy = Blank(layout, view.width, view.height);
    Kernel::CopyPixels(copy, view);
    return copy;
}

int Difference(const TovixIMG::Picture& a, const TovixIMG::Picture& b) {
    if (a.view.IsEmpty() || a.view.width != b.view.width || a.view.height != b.view.height)
        return 256;
    // If only one picture has inks, both are compared as RGB, since ink levels and RGB levels
    // can't be set against each other.
    const bool inks  = IsInk(a.view.layout) && IsInk(b.view.layout);
    const auto first = LevelsOf(a, inks), second = LevelsOf(b, inks);
    int        most = 0;
    for (size_t i = 0; i < first.size(); ++i)
        for (size_t channel = 0; channel < first[i].size(); ++channel)
            most = std::max(most, std::abs(first[i][channel] - second[i][channel]));
    return most;
}

// ImageMagick needs a second to prepare for dithering, and its threads only wait for each other.
std::string Workshop::Run(const std::string& command) const {
    // Inside the function, "command" reaches the real program; without it convert would call
    // itself for ever.
    const std::string setting =
        "export MAGICK_THREAD_LIMIT=1; convert() { command convert +dither \"$@\"; }; ";
    const Outcome outcome = test::Run("(" + setting + "cd " + folder.Path() + " && " + command + ")");
    EXPECT_EQ(outcome.status, 0) << command << "\n" << outcome.output;
    return outcome.output;
}

void Workshop::Put(const std::string& name, std::span<const BYTE> bytes) const {
    WriteFile(folder.Path(name), bytes);
}
std::vector<BYTE> Workshop::Get(const std::string& name) const { return ReadFile(folder.Path(name)); }

// HD Photo goes through TIFF.
std::vector<View> Workshop::SeeAll(const std::vector<Sight>& sights) const {
    std::string before, command = "convert -quiet ";
    // Each sight is copied here, so the added ".tif" changes the command but not the caller's
    // list.
    for (int number = 0; auto [name, model] : sights) {
        if (name.ends_with(".wdp")) {
            before += "JxrDecApp -i " + name + " -o " + name + ".tif && ";
            name += ".tif";
        }
        // Each picture is deleted from ImageMagick's list once written, so that the next output
        // holds one picture only. The closing "xc: null:" gives the command something to end with.
        command += name + " -alpha set -depth 8 -write " + (IsInk(model.layout) ? "cmyka" : "rgba") +
                   ":seen" + std::to_string(number++) + " +delete +depth ";
    }
    Run(before + command + "xc: null:");

    std::vector<View> views;
    for (const auto& [name, model] : sights) {
        const View view =
            Blank(IsInk(model.layout) ? Layout::Cmyka40 : Layout::Rgb32, model.width, model.height);
        const auto bytes = Get("seen" + std::to_string(views.size()));
        // Raw files carry no size, so the byte count is the only check. A mismatch gives an empty
        // view, for which Difference returns 256.
        const bool fits  = std::ssize(bytes) == view.pitch * view.height;
        std::copy_n(bytes.begin(), fits ? bytes.size() : 0, view.bits);
        views.push_back(fits ? view : View());
    }
    return views;
}

} // namespace test
