// Exported movies in an independent player

#include "tests/support/Movies.h"

#include "tests/support/Pictures.h"
#include "tests/support/Ruffle.h"

#include <gmock/gmock.h>

using namespace test;
using testing::Contains;
using testing::ElementsAre;

namespace {

// The index is the number of the event in CScriptOptions::FlashEvent, so the order must follow
// that enum, and Event_Count may not exceed the 19 names. The first seven are the events that the
// button is tested with.
constexpr const char* eventNames[] = {"Press",      "Release",    "ReleaseOutside", "RollOut",   "RollOver",
                                      "DragOver",   "DragOut",    "KeyPress",       "KeyUp",     "KeyDown",
                                      "EnterFrame", "MouseUp",    "MouseDown",      "MouseMove", "Load",
                                      "Unload",     "Initialize", "Construct",      "Data"};

// Gives the first count events a script that traces the event's own name.
MotionTransform TracingEvents(int count) {
    MotionTransform motion;
    for (int event = 0; event < count; ++event)
        motion.scriptOptions.SetSourceForEvent(CScriptOptions::FlashEvent(event),
                                               Format(u"trace('%s');", eventNames[event]), 'a');
    return motion;
}

// The object is the upper left quarter.
const std::vector<std::string> mouseTour = {"wait done",  "move 80 80", "move 20 20",  "down",       "up",
                                            "down",       "move 80 80", "move 20 20",  "move 80 80", "up",
                                            "move 20 20", "move 80 80", "wait RollOut"};

// Keeps the order and the repeats of the first seven events, and drops others such as MouseMove
// that come in between.
std::vector<std::string> OfButtons(std::vector<std::string> traces) {
    std::erase_if(traces,
                  [](const std::string& word) { return !std::count(eventNames, eventNames + 7, word); });
    return traces;
}

TEST(Ruffle, ShowsATweenedPage) {
    const Shown shown = PlayInRuffle({{tweened::Export(), {"wait done"}, tweened::size}}).front();
    Show(shown.picture, "ruffle-tweened");
    tweened::ExpectPicture(shown.picture);
}

TEST(Ruffle, FiresEveryEventOfClipsAndButtons) {
    MovieExport     clip;
    MotionTransform motion = TracingEvents(CScriptOptions::Event_Count);
    // The key z leads to the third page, which has no boxes, so that the clip is unloaded. The key
    // a still traces KeyPress.
    motion.scriptOptions.SetSourceForEvent(CScriptOptions::Event_KeyPress, u"_root.gotoAndStop(3);", 'z');
    MotionTransform loading; // Data comes when something has been loaded into a clip.
    loading.scriptOptions.SetSourceForEvent(CScriptOptions::Event_Load, u"this.loadVariables('0.swf');", 0);
    loading.scriptOptions.SetSourceForEvent(CScriptOptions::Event_Data, u"trace('Data');", 0);
    for (const bool last : {false, true}) {
        clip.Box(0, motion);
        // This strip begins at x = 90, out of the way of the mouse tour.
        clip.Box(1, loading, InPixels(90, 0, 100, 10));
        last ? clip.ShowLast() : clip.Show();
    }
    clip.context.SetFrameActions({});
    clip.Show();
    std::vector<std::string> steps = mouseTour;
    steps.insert(steps.end(), {"wait Data", "key a", "key z", "wait Unload"});

    MovieExport button;
    button.context.SetButtonDrawing(true);
    button.Object(0, TracingEvents(7), [&](CRenderContext& on) {
        // The four drawings of a button in the order of SWF: up, over, down, and the area that
        // reacts to the mouse.
        for (const COLORREF colour : {RGB(0, 200, 0), RGB(200, 0, 0), RGB(0, 0, 200), RGB(0, 0, 0)}) {
            const CBrushSession brush(&on, colour);
            on.Rectangle(InPixels(0, 0, 50, 50));
            button.context.EndButtonDrawStep();
        }
    });
    button.Show(1);
    button.Box(0);
    button.ShowLast();
    std::vector<std::string> hovering = mouseTour;
    // Ends on the button, which adds one RollOver and leaves the second drawing, the red one, in
    // the picture.
    hovering.push_back("move 20 20");

    const auto shown = PlayInRuffle({{clip.Save(), steps}, {button.Save(), hovering}});
    for (const char* name : eventNames)
        EXPECT_THAT(shown[0].traces, Contains(name));
    // The tour step by step: in, down, up, down, drag out, back, out again, up outside, in, out.
    // Its first move, to 80 80, is outside the object and fires none of these.
    std::vector<std::string> inOrder = {"RollOver", "Press",   "Release",        "Press",    "DragOut",
                                        "DragOver", "DragOut", "ReleaseOutside", "RollOver", "RollOut"};
    EXPECT_EQ(OfButtons(shown[0].traces), inOrder);
    inOrder.push_back("RollOver");
    EXPECT_EQ(OfButtons(shown[1].traces), inOrder);
    // In a picture 100 pixels wide, 1010 is the point (10, 10).
    EXPECT_EQ(ColoursOf(shown[1].picture).at(1010) & 0xFFFFFF, RGB(200, 0, 0));
}

TEST(Ruffle, LoadsSoundsAVideoAndAnImportedMovie) {
    MovieExport     inner(InPixels(0, 0, 50, 50),
                          SWFVersion4); // its clip events are narrower than the outer one's
    MotionTransform greeting;
    // seen++ yields the value before the increase, so 'inner' is traced only in the first frame
    // after Load has set it to 0.
    greeting.scriptOptions.SetSourceForEvent(CScriptOptions::Event_EnterFrame,
                                             u"if (!this.seen++) trace('inner');", 0);
    greeting.scriptOptions.SetSourceForEvent(CScriptOptions::Event_Load, u"this.seen = 0;", 0);
    inner.Object(0, greeting, [](CRenderContext& on) {
        CLtBitmap picture(CSize(50, 50), 24);
        picture.Clear(RGB(0, 180, 0));
        on.DrawBitmap(&picture, InPixels(0, 0, 50, 50));
    });
    inner.Show();
    // Byte 3 of an SWF file is its version, and the test needs 5 here to cover the narrower
    // events.
    ASSERT_EQ(inner.Save().at(3), 5);

    MovieExport outer(InPixels(0, 0, 200, 100));
    // 2000 samples at 8000 a second last 250 ms, the first length traced below.
    WriteFile(outer.folder.Path("saw.wav"), MakeWave(8000, 2000));
    outer.context.PlayBackgroundSound(outer.folder.Name("saw.wav"));
    for (const bool last : {false, true}) {
        for (const int id : {0, 1, 2}) {
            MotionTransform motion;
            motion.startX = motion.endX = id * 60 * MoviePixel;
            outer.Object(id, motion, [&](CRenderContext&) {
                id < 2 ? outer.context.DrawSWFClip(InPixels(0, 0, 40, 80), inner.folder.Name("movie.swf"))
                       : outer.context.DrawMovieClip(InPixels(0, 0, 80, 60),
                                                     FromUtf8(Fixture("swf/fixtures/bars.flv")));
            });
        }
        // Rounds to steps of 50 ms, so that a few milliseconds more or less do not matter: 530 /
        // 50 = 10.6 becomes 11, traced as 550.
        const auto length = [](const std::string& path) {
            return Format(u"s = new Sound(); s.attachSound('[{SOUND|s|%s||}]'); trace(Math.round(s.duration "
                          u"/ 50) * 50);",
                          path);
        };
        last ? outer.ShowLast(length(outer.folder.Path("saw.wav")) + length(Fixture("swf/fixtures/tone.mp3")))
             : outer.Show(8);
    }

    const Shown shown = PlayInRuffle({{outer.Save(), {"wait done"}, {200, 100}}}).front();
    Show(shown.picture, "ruffle-media");
    // One 'inner' for each of the two clips. Placing them anew on the second page would run Load
    // again and trace more.
    EXPECT_THAT(shown.traces, ElementsAre("inner", "inner", "250", "550", "done"));
    const auto colours = ColoursOf(shown.picture);
    const auto at      = [&](int x, int y) { return colours.at(y * 200 + x) & 0xFFFFFF; };
    // The clips cover x from 0 to 40 and from 60 to 100, with white between them. Green at y = 70
    // shows that the movie of 50 by 50 was stretched to the height of 80.
    EXPECT_THAT((std::array{at(20, 70), at(50, 70), at(80, 70)}),
                ElementsAre(RGB(0, 180, 0), 0xFFFFFFu, RGB(0, 180, 0)));
    std::set<TovixPixels::Colour32> bars; // the eight corners of the colour cube
    // Eight points from x = 124 to 194, one for each bar of 10 pixels. The mask keeps the top bit
    // of each channel, so the set reaches 8 only if no two bars agree.
    for (int x = 124; x < 198; x += 10)
        bars.insert(at(x, 3) & 0x808080);
    EXPECT_EQ(bars.size(), 8u);
}

} // namespace
