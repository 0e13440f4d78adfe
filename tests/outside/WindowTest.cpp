// The example window on a real X server
#include "examples/WindowPage.h"
#include "tests/support/Files.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

using namespace TovixGDI;

namespace {

// Directly and all at once; answers the file.
std::string DrawFresh(WindowPage& page, const std::string& name) {
    const auto target = Kernel::MakePtr<BitmapRenderTarget>();
    target->Create({1280, 800}, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    target->Clear(CRGBColour(0xFFFFFF));
    target->SetViewTransform(page.GetView());
    RenderTargetContext context(target.get());
    page.Draw(&context);
    test::Show(*target->GetBitmap(), name);
    return test::PicturePath(name + ".png");
}

// Three states are drawn straight into bitmaps, then the real window is brought into the same
// states by mouse and keyboard and its screen compared with them.
TEST(ExampleWindow, AfterClicksAndScrollsEqualsAFreshDrawing) {
    WindowPage        page;
    const std::string first = DrawFresh(page, "window-first");
    // The lens goes where the script will click, in window coordinates.
    page.lens               = page.ToPage(CPoint(1000, 650));
    const std::string moved = DrawFresh(page, "window-moved");
    // Were the pictures alike, the script could not tell whether the click had any effect.
    ASSERT_NE(test::ReadFile(first), test::ReadFile(moved));
    // The net effect of the script's keys: three times Down and once Up make two steps, twice
    // Right and once Left make one. The scroll is set before the lens because the click comes
    // after the keys.
    page.scroll                = {WindowPage::scrollStep, 2 * WindowPage::scrollStep};
    page.lens                  = page.ToPage(CPoint(200, 90));
    const std::string scrolled = DrawFresh(page, "window-scrolled");

    const test::TempFolder folder;
    // The function shows takes screenshots until no pixel differs, at most a hundred times, since
    // the window draws in its own time; its optional second argument crops both pictures. Saving
    // is checked twice: the first file must equal the scrolled drawing, the second, with 192 typed
    // as the resolution, must be 2560 pixels wide, twice the 1280 of the window.
    std::ofstream(folder.Path("session.sh")) << R"sh(
        shot=$2
        shows() {
            for try in $(seq 100); do
                import -window root "$shot" && compare -metric AE "$shot${2-}" "$1${2-}" null: && return
                sleep 0.3
            done
            echo " pixels differ from $1"; kill $window; exit 1
        }
        "$1" & window=$!
        shows "$3"
        xdotool mousemove 1000 650 click 1
        shows "$4"
        xdotool key Down Right Right Down Down Left Up mousemove 200 90 click 1
        shows "$5"
        xdotool key s search --sync --name 'Portable Network Graphic' windowmove %1 600 360 windowfocus %1
        shows "$5" '[600x800+0+0]' # what the dialog has covered
        xdotool key Return mousemove 200 90
        shows page.png && compare -metric AE page.png "$5" null: || exit 1
        rm page.png
        xdotool key s search --sync --name 'Portable Network Graphic' windowfocus %1
        sleep 0.3
        xdotool key alt+r 1 9 2 Return
        for try in $(seq 100); do test -s page.png && break; sleep 0.1; done
        test "$(identify -units PixelsPerInch -format '%w %[fx:round(resolution.x)]' page.png)" = '2560 192' || exit 1
        xdotool key Escape
        wait $window
    )sh";
    // The example program is expected in the same folder as this test program.
    const std::string window = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "window";
    // The virtual screen has exactly the size of the bitmaps above, so a shot of the root window
    // can be compared pixel by pixel.
    std::string command = "cd '" + folder.Path() + "' && xvfb-run -a -s '-screen 0 1280x800x24 -noreset' sh";
    // The script sees these after its own name as $1 the window program, $2 the shot, and $3 to $5
    // the expected pictures.
    for (const std::string& argument :
         {folder.Path("session.sh"), window, test::PicturePath("window-shot.png"), first, moved, scrolled})
        command += " '" + argument + "'";
    const test::Outcome outcome = test::Run(command);
    EXPECT_EQ(outcome.status, 0) << outcome.output;
}

} // namespace
