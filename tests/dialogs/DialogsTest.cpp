// As a user would: with the mouse and the keys, on a display that nobody sees
#include "TovixGDI/Dialogs.h"
#include "TovixGDI/Acquire.h"
#include "TovixGDI/Eps.h"
#include "TovixGDI/FileFilters.h"
#include "TovixGDI/Host.h"
#include "dialogs/Window.h"
#include "tests/support/Files.h"
#include "tests/support/Filters.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QSpinBox>
#include <QTest>

#include <gtest/gtest.h>

#include <unistd.h>

#include <fstream>

namespace TovixGDI {
namespace {

// Modal windows block the test, so each test first queues with Next what is to be done and then
// makes the call that opens the window; the checks of the model follow once that call returns.
class Dialogs : public testing::Test {
protected:
    Dialogs() {
        // Qt reads the platform when the application is created, so it must be set before
        // UseQtDialogs; true replaces a platform that the environment already names.
        setenv("QT_QPA_PLATFORM", "offscreen", true);
        EXPECT_TRUE(UseQtDialogs());
    }
    // Host() outlives the fixture, so it is emptied lest a product name or the dialogs reach the
    // next test.
    ~Dialogs() override { Host() = {}; }

    // What the user does in the next window, of which a picture is left
    template <class Kind = Window>
    static void Next(const std::string& name, std::type_identity_t<std::function<void(Kind&)>> act) {
        // A timer of zero fires in the event loop that the modal window itself runs. Next has
        // returned by then, hence the copies of name and act; what act itself captures by
        // reference lives on in the waiting test.
        QTimer::singleShot(0, [name, act] {
            auto& window = dynamic_cast<Kind&>(*QApplication::activeModalWidget());
            ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
            window.grab().save(QString::fromStdString(test::PicturePath("dialog-" + name + ".png")));
            act(window);
        });
    }

    static void Click(QWidget& widget) {
        // Check boxes react on their mark and text but not on the empty rest of a wide widget, so
        // the click lands 8 pixels from the left edge and not in the middle.
        QTest::mouseClick(&widget, Qt::LeftButton, {}, {8, widget.height() / 2});
    }
    static void Click(Window& window, int control) { Click(window.Get<QWidget>(control)); }

    static void Type(QWidget& widget, const char* text) {
        widget.setFocus();
        // Selecting everything makes the new text replace the old: 320 typed into 640 gives 320
        // and not a mixture of both.
        QTest::keyClick(&widget, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(&widget, text);
    }

    test::Filters filters;
};

TEST_F(Dialogs, ExportOptionsAreWhatTheUserClicksAndTypes) {
    // The ids under which Window::Get finds the controls of the export dialog.
    enum {
        Bits4       = 24147,
        Grey        = 25215,
        Width       = 25766,
        Height      = 25768,
        Memory      = 25770,
        Interlace   = 24867,
        Compression = 24373
    };
    Filter&       png = *filters.ExportFilterFromGuid(FormatId::Png);
    tagExportInfo settings;
    // The ratio of 4 to 3 is what the height must follow later on.
    settings.SetSize(CSize(640, 480));

    Next("png", [&](Window& window) {
        EXPECT_EQ(window.windowTitle(), "Portable Network Graphic Format Export Options");
        // Grey can be chosen only once a depth with a palette is: it is disabled at first and
        // enabled by the click on Bits4.
        EXPECT_FALSE(window.Get<QWidget>(Grey).isEnabled());
        Click(window, Bits4);
        EXPECT_TRUE(window.Get<QWidget>(Grey).isEnabled());
        Click(window, Grey);
        Click(window, Interlace);
        // Read after the depth and the interlacing are set, so that a later difference comes from
        // the new size alone.
        const QString memory = window.Get<QLineEdit>(Memory).text();
        Type(window.Get<QSpinBox>(Width), "320");
        EXPECT_EQ(window.Get<QSpinBox>(Height).value(), 480); // until the last key is a second old
        // Waiting keeps the event loop running, without which the delayed update could not come.
        // 480 * 320 / 640 gives 240.
        EXPECT_TRUE(QTest::qWaitFor([&] { return window.Get<QSpinBox>(Height).value() == 240; }));
        EXPECT_NE(window.Get<QLineEdit>(Memory).text(), memory);
        window.grab().save(QString::fromStdString(test::PicturePath("dialog-png-changed.png")));
        Click(window, IDOK);
    });
    ASSERT_TRUE(png.ShowSaveOptions(&settings, nullptr));
    EXPECT_EQ(settings.GetFormat(), Kernel::SupportedFormat::Pal4);
    EXPECT_EQ(settings.palette, PaletteType::Grey);
    EXPECT_TRUE(settings.interlace);
    // The new size comes back as a resolution: half the width halves 96 to 48.
    EXPECT_EQ(settings.resolution, 48);

    Filter& jpeg = *filters.ExportFilterFromGuid(FormatId::Jpeg);
    Next("jpeg", [](Window& window) { Click(window, IDCANCEL); });
    // The window has to open even without settings, or the queued click would wait for the next
    // window and cancel that one.
    EXPECT_FALSE(jpeg.ShowSaveOptions(nullptr, nullptr));

    settings = jpeg.GetExportInfo();
    settings.SetSize(CSize(640, 480));
    Next("jpeg-typed", [&](Window& window) { // what still waits for the last key counts
        Type(window.Get<QSpinBox>(Width), "320");
        Type(window.Get<QComboBox>(Compression), "33");
        // Accepted at once, without waiting for the height to follow, so both typed values are
        // still pending and have to be taken over on closing.
        window.accept();
    });
    ASSERT_TRUE(jpeg.ShowSaveOptions(&settings, nullptr));
    EXPECT_EQ(std::pair(settings.resolution, settings.GetCompressionValue()), std::pair(48, 33));
}

TEST_F(Dialogs, EachOfTheOthersFillsItsModel) {
    enum { First = 2000, Second, Third, Fourth };
    // Home goes to row 0 whatever was selected before, and each Down goes one row further, so the
    // row is counted from the top.
    const auto pick = [](Window& window, int control, int row) {
        QTest::keyClick(&window.Get<QComboBox>(control), Qt::Key_Home);
        for (int i = 0; i < row; ++i)
            QTest::keyClick(&window.Get<QComboBox>(control), Qt::Key_Down);
    };

    CEPSImportOptions eps;
    Next("eps", [&](Window& window) {
        pick(window, First, 4);
        pick(window, Second, 1);
        Click(window, IDOK);
    });
    EXPECT_EQ(eps.DoModal(), IDOK);
    EXPECT_EQ(eps.GetResolution(), 200);
    EXPECT_EQ(eps.GetColourOrder(), Kernel::ColourOrder::Cmyk);

    AviCompressorDialog avi{{u"Plain", u"Motion JPEG"}};
    Next("avi", [&](Window& window) {
        // Quality is closed while the first compressor is selected, so the second has to be picked
        // before a number can be typed.
        EXPECT_FALSE(window.Get<QSpinBox>(Second).isEnabled());
        pick(window, First, 1);
        Type(window.Get<QSpinBox>(Second), "30");
        Click(window, IDOK);
    });
    EXPECT_EQ(RunDialog(&avi, avi.IDD), true);
    EXPECT_EQ(std::pair(avi.selected, avi.quality), std::pair(size_t(1), 30));

    // 400 letters without a space offer no place to break the line, and still must not stretch the
    // window to 800 pixels.
    CProfileMismatchDlg longName(CString(400, 'w'), u"Wide", u"sRGB", false);
    Next("profile-long", [](Window& window) {
        EXPECT_LT(window.width(), 800);
        Click(window, IDOK);
    });
    EXPECT_EQ(longName.DoModal(), IDOK);

    // A name that looks like markup and holds an ampersand has to stand in the label letter for
    // letter.
    CProfileMismatchDlg profile(u"<b>&dog.jpg", u"Wide", u"sRGB", true);
    Next("profile", [](Window& window) {
        EXPECT_TRUE(window.Get<QLabel>(2003).text().contains("\"<b>&dog.jpg\""));
        EXPECT_TRUE(window.Get<QLabel>(2003).text().contains("TovixGDI will")); // the host has no name
        Click(window, 2002);
        Click(window, IDCANCEL);
    });
    EXPECT_EQ(profile.DoModal(), IDCANCEL);
    // The check box counts although the window was cancelled.
    EXPECT_TRUE(profile.applyToAll);

    // Two of the three share maker and model, so their entries need the last field to differ, as
    // in "Acme Flat (three)"; the feeder is unique and goes without.
    ScannerChoice scanner{
        {{0, "Acme", "Flat", "one"}, {0, "Acme", "Feeder", "two"}, {0, "Acme", "Flat", "three"}}};
    Next("scanner", [&](Window& window) {
        const auto& list = window.Get<QComboBox>(First);
        EXPECT_EQ(list.itemText(1), "Acme Feeder");
        EXPECT_EQ(list.itemText(2), "Acme Flat (three)");
        pick(window, First, 1);
        Click(window, IDOK);
    });
    EXPECT_EQ(RunDialog(&scanner, scanner.IDD), true);
    EXPECT_EQ(scanner.selected, 1u);

    // Each value starts different from what the user picks: 75 becomes 300, -1 becomes 2, mode
    // goes from 1 to 0 and feed from 0 to 1. A control that is not read back would therefore show.
    ScanSettings scan{{},
                      {ICAP_XRESOLUTION, TWON_ENUMERATION, TW_ENUMERATION{{75, 150, 300}, 75}},
                      75,
                      -1,
                      {{"Gray", "Color"}, 1},
                      {{"Flatbed", "ADF"}, 0}};
    Next("scan", [&](Window& window) {
        Type(window.Get<QComboBox>(First), "300");
        Type(window.Get<QSpinBox>(Second), "2");
        pick(window, Third, 0);
        pick(window, Fourth, 1);
        Click(window, IDOK);
    });
    EXPECT_EQ(RunDialog(&scan, scan.IDD), true);
    EXPECT_EQ(std::pair(scan.resolution, scan.count), std::pair(300, 2));
    // The outer parentheses keep the comma between the template arguments from splitting the
    // macro's arguments.
    EXPECT_EQ(std::pair(scan.mode.selected, scan.feed.selected), (std::pair<size_t, size_t>(0, 1)));
}

TEST_F(Dialogs, MessagesHaveTheButtonsThatAreAskedFor) {
    Host().productName = u"Pages";
    // As in the Win32 flags, the low digit picks the buttons and the high one the icon: 0x23 asks
    // for Yes, No and Cancel with a question mark, 0x35 for Retry and Cancel.
    constexpr struct {
        int                         flags;
        QMessageBox::StandardButton pressed;
        int                         answer;
    } cases[] = {{0x40, QMessageBox::Ok, IDOK},
                 {0x31, QMessageBox::Cancel, IDCANCEL},
                 {0x23, QMessageBox::No, IDNO},
                 {0x14, QMessageBox::Yes, IDYES},
                 {0x35, QMessageBox::Retry, 4}};
    for (const auto& [flags, pressed, answer] : cases) {
        // The number in the picture's name is decimal, so 0x40 leaves "message64". The binding is
        // captured under a name of its own, as not every compiler captures structured bindings
        // directly.
        Next<QMessageBox>("message" + std::to_string(flags), [pressed = pressed](QMessageBox& box) {
            EXPECT_EQ(box.windowTitle(), "Pages");
            Click(*box.button(pressed));
        });
        EXPECT_EQ(AfxMessageBox(u"Save <1> & go on?", flags), answer) << flags;
    }
    const test::TempFolder folder;
    // The unnamed stream is closed at the end of this statement, so the file is complete before it
    // is read.
    std::ofstream(folder.Path("de.txt")) << "20269=Ja\n20270=Nein";
    ASSERT_TRUE(SetLocalisedStrings(folder.Name("de.txt")));
    Next<QMessageBox>("message-german", [](QMessageBox& box) {
        EXPECT_EQ(box.button(QMessageBox::No)->text(), "Nein");
        Click(*box.button(QMessageBox::Yes));
    });
    EXPECT_EQ(AfxMessageBox(u"Weiter?", 0x24), IDYES);
    SetLocalisedStrings({});
    // A box without Cancel gives Escape to its No button.
    Next<QMessageBox>("message-escape", [](QMessageBox& box) { QTest::keyClick(&box, Qt::Key_Escape); });
    EXPECT_EQ(AfxMessageBox(u"Go on?", 0x24), IDNO);
}

// In a process of its own, which has no QApplication yet
TEST(DialogsDeathTest, WithoutADisplayThatCanBeReachedThereAreNone) {
    // This style starts the program anew for the child, which thus inherits no application from
    // the tests before.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Each variable is tried alone, with the others and the offscreen platform removed. The exit
    // code carries the result to the parent: 0 when UseQtDialogs refuses and has left no dialog
    // handler in the host.
    for (const char* const display : {"DISPLAY", "WAYLAND_DISPLAY"})
        EXPECT_EXIT(
            {
                for (const char* const name : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"})
                    unsetenv(name);
                setenv(display, ":77", true);
                _exit(UseQtDialogs() || Host().dialog ? 1 : 0);
            },
            testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace TovixGDI
