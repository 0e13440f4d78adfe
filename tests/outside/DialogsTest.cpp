// The dialogs on a real X server, with real keys: whoever types and presses Enter at once gets what he typed.
#include "TovixGDI/Dialogs.h"
#include "TovixGDI/Acquire.h"
#include "TovixGDI/FileFilters.h"
#include "TovixGDI/Host.h"
#include "tests/support/Files.h"
#include "tests/support/Filters.h"

#include <gtest/gtest.h>

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <csignal>
#include <future>

using namespace TovixGDI;

namespace {

// Every test gets an X server of its own, with no window manager, and the Qt dialogs run on it.
class RealDialogs : public testing::Test {
protected:
    // The shell prints its process number and then becomes Xvfb by exec, so the number is still
    // right for the kill later. With -displayfd 1 the server picks a free display and writes its
    // number once it is ready, so fscanf also waits for the start.
    RealDialogs() : server(popen("echo $$; exec Xvfb -displayfd 1 -screen 0 800x480x24 -noreset", "r")) {
        int display = 0;
        EXPECT_EQ(std::fscanf(server, "%d %d", &process, &display), 2);
        // Qt reads both variables when it starts, so they are set before UseQtDialogs.
        setenv("DISPLAY", FormatA(":%d", display).c_str(), true);
        setenv("QT_QPA_PLATFORM", "xcb", true);
        EXPECT_TRUE(UseQtDialogs());
    }
    ~RealDialogs() override {
        // Drops hooks like pump, which refers to locals of a test that are gone by now.
        Host() = {};
        // pclose waits for the server to end, so it is stopped first. A process of 0 means that no
        // number was read, and kill would then signal the test's own process group.
        if (process > 0)
            kill(process, SIGTERM);
        pclose(server);
    }

    // What the function answers whose dialog gets these keys
    template <class Function>
    static auto WithKeys(const std::string& keys, Function show) {
        // The dialog blocks in show, so the keys come from another thread. The future needs a
        // name: a temporary one would wait at once for xdotool, which itself waits for the window
        // that show has yet to open.
        const auto typed = std::async(std::launch::async, [&] {
            return test::Run(
                "xdotool search --sync --onlyvisible --name '[a-z]' windowfocus %1 && sleep 0.3 && "
                "xdotool key --delay 1 " +
                keys);
        });
        return show();
    }

    std::FILE*    server;
    int           process = 0;
    test::Filters filters;
};

TEST_F(RealDialogs, ExportOptions) {
    // The size in inches stays, and pixels and resolution follow each other: 1000 pixels at 96 dpi
    // become 1000 * 600 / 96 = 6250 at 600, and a typed width of 2000 gives 192 dpi. An emptied
    // field or letters leave the old value.
    const struct {
        const char16_t* format;
        const char*     keys;
        int             resolution;
        CSize           pixels;
        int             compression;
    } cases[] = {{u"png", "alt+r 6 0 0 Return", 600, {6250, 3125}, 1},
                 {u"png", "alt+r 1 Return", 1, {10, 5}, 1}, // and not the 100 of the list
                 {u"png", "alt+r Return", 96, {1000, 500}, 1},
                 {u"png", "alt+r BackSpace sleep 1.3 key 1 5 0 Return", 150, {1563, 782}, 1},
                 {u"png", "alt+r a b Tab Return", 96, {1000, 500}, 1},
                 {u"png", "alt+s 2 0 0 0 Return", 192, {2000, 1000}, 1},
                 {u"png", "alt+s End BackSpace BackSpace BackSpace BackSpace Return", 96, {1000, 500}, 1},
                 {u"png", "alt+s Tab 2 5 0 Tab Return", 48, {500, 250}, 1},
                 {u"jpg", "alt+c 3 3 Return", 96, {1000, 500}, 33},
                 {u"jpg", "alt+c 3 0 Return", 96, {1000, 500}, 30}};
    for (const auto& [format, keys, resolution, pixels, compression] : cases) {
        SCOPED_TRACE(keys);
        Filter&       filter   = *filters.ExportFilterFromExtn(format);
        tagExportInfo settings = filter.GetExportInfo();
        settings.SetRes(96);
        settings.SetSize(CSize(1000, 500));
        settings.SetCompression(1, false);
        EXPECT_TRUE(WithKeys(keys, [&] { return filter.ShowSaveOptions(&settings, nullptr); }));
        EXPECT_EQ(settings.resolution, resolution);
        EXPECT_EQ(CSize(std::lround(settings.width.Get(1) * resolution),
                        std::lround(settings.height.Get(1) * resolution)),
                  pixels);
        EXPECT_EQ(settings.GetCompressionValue(), compression);
    }

    Filter&       jpeg  = *filters.ExportFilterFromExtn(u"jpg");
    tagExportInfo inked = jpeg.GetExportInfo();
    EXPECT_TRUE(WithKeys("alt+k Return", [&] { return jpeg.ShowSaveOptions(&inked, nullptr); }));
    EXPECT_EQ(inked.GetFormat(), Kernel::SupportedFormat::Cmyk32);
}

TEST_F(RealDialogs, ScannersAndFilms) {
    const TW_CAPABILITY offered{ICAP_XRESOLUTION, TWON_RANGE, TW_RANGE{1, 1200, 1, 50}};
    // Without a shortcut the digits land in the resolution and replace its 50. The count stays -1
    // if none is typed.
    for (const auto& [keys, resolution, count] : {std::tuple("1 5 0 Return", 150, -1),
                                                  {"alt+r 3 0 0 alt+p 1 2 Return", 300, 12},
                                                  {"Return", 50, -1}}) {
        ScanSettings scan{{}, offered, 50, -1, {{"Gray", "Color"}, 1}, {{"Flatbed", "ADF"}, 0}};
        EXPECT_TRUE(WithKeys(keys, [&] { return RunDialog(&scan, scan.IDD).value_or(false); })) << keys;
        EXPECT_EQ(std::pair(scan.resolution, scan.count), std::pair(resolution, count)) << keys;
    }
    AviCompressorDialog film{{u"Plain", u"Motion JPEG"}, 1};
    EXPECT_TRUE(WithKeys("alt+q 3 0 Return", [&] { return RunDialog(&film, film.IDD).value_or(false); }));
    EXPECT_EQ(film.quality, 30);
}

// Window managers keep a window above the one that it is for.
TEST_F(RealDialogs, AreForTheWindowOfTheHost) {
    Display* const server = XOpenDisplay(nullptr);
    const XID      screen = DefaultRootWindow(server),
              page        = XCreateSimpleWindow(server, screen, 0, 0, 9, 9, 0, 0, 0);
    // Xlib holds requests back, so without the flush the dialogs' own connection might not find
    // the window yet.
    XFlush(server);
    EXPECT_TRUE(UseQtDialogs(page));

    std::vector<XID> owners;
    // Runs while the dialog is open. Each run clears the list, so it ends up with the owners seen
    // last. Without a window manager the dialogs are direct children of the root, where XQueryTree
    // finds them.
    Host().pump = [&] {
        XID      ignored, owner, *windows = nullptr;
        unsigned count = 0;
        XQueryTree(server, screen, &ignored, &ignored, &windows, &count);
        owners.clear();
        for (const XID window : std::span(windows, count))
            if (XGetTransientForHint(server, window, &owner))
                owners.push_back(owner);
        XFree(windows);
        return true;
    };
    // The second round shows that a later dialog gets the owner too.
    for (int i = 0; i < 2; ++i) {
        AviCompressorDialog film{{u"Plain"}, 0};
        EXPECT_TRUE(WithKeys("Return", [&] { return RunDialog(&film, film.IDD).value_or(false); }));
        EXPECT_EQ(owners, std::vector{page});
    }
    XCloseDisplay(server);
}

} // namespace
