/*
 * Shows the library's dialog models and messages as Qt windows, in a host that need not be a Qt
 * program. UseQtDialogs makes sure of a QApplication and then gives ShowDialog and ShowMessage to
 * the host. ShowDialog finds the Ask overload for the model in its std::any; that builds a window
 * from a template, fills it and reports whether the user accepted. All windows go through Run,
 * which is steered by isLoopOurs and hostWindow, both set on the way in.
 */
#include "TovixGDI/Dialogs.h"

#include "TovixGDI/Acquire.h"
#include "TovixGDI/Eps.h"
#include "TovixGDI/FileFilters.h"
#include "TovixGDI/Host.h"
#include "dialogs/Window.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QSpinBox>
#include <QWindow>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <csignal>

namespace TovixGDI {

namespace {

// Set once HaveApplication has made the QApplication itself. It stays false when the host brought
// its own, whose loop needs no help from Run.
bool isLoopOurs = false; // the host is no Qt program
WId  hostWindow = 0;     // its own

// Until the user answers
int Run(QDialog& dialog) {
    // While exec() runs, the host's own loop stands still. Twenty times a second the timer lets
    // the host handle its events, so that its windows go on painting.
    constexpr int interval = 50; // milliseconds
    QTimer        painting;
    painting.callOnTimeout([] {
        if (Host().pump)
            Host().pump();
    });
    if (isLoopOurs)
        painting.start(interval);
    // A window number can be wrapped like this under X11; on other platforms the dialog simply has
    // no parent.
    if (isLoopOurs && hostWindow && QGuiApplication::platformName() == "xcb") {
        QWindow* const host = QWindow::fromWinId(hostWindow);
        // The wrapper must outlive the dialog's window, which refers to it as its parent, so it
        // goes when the dialog does.
        QObject::connect(&dialog, &QObject::destroyed, [host] { delete host; });
        // Without this call windowHandle() would still be null, as Qt makes native windows late.
        dialog.winId(); // which makes its window
        dialog.windowHandle()->setTransientParent(host);
    }
    return dialog.exec();
}

// ---- Export options

namespace Export = ControlId;

// Edits the model while the window is open. Each handler writes one value into the model, lets the
// model work out what follows from it, and calls ShowModel to bring all the controls into line.
// Clicks act at once, typing after a pause.
class ExportWindow : public Window {
public:
    explicit ExportWindow(CRasterExportDialog& edited) : Window(edited.IDD), model(edited) {
        // The lists are filled and the model is shown before anything is connected: adding to an
        // editable list changes its text, which would otherwise count as typing.
        for (const int dpi : model.resolutions)
            resolution.addItem(QString::number(dpi));
        for (const CString& type : model.compressionTypes)
            compression.addItem(ToQt(type));
        for (QSpinBox* const side : {&width, &height})
            side->setRange(1, model.mostPixels);
        Get<QLabel>(Export::CompressionLabel).setText(ToQt(model.compressionLabel));
        setWindowTitle(ToQt(model.title));
        ShowModel();

        // The numbers of the radio buttons are their places in the group, from 0, and go into the
        // model as they are.
        OnClick(formats, model.colourFormat, [this] { model.OnColourFormat(); });
        OnClick(palettes, model.paletteIndex, [this] { model.OnPalette(); });
        OnClick(dithers, model.ditherIndex, [] {});
        OnClick(transparent, model.transparent);
        OnClick(interlace, model.interlace);
        OnClick(iccProfile, model.iccProfile);

        // Width, height and resolution share one timer, so a new entry in one of them replaces
        // what still waits from another.
        OnTyping(width, model.width, [this] { model.OnWidthTyped(); });
        OnTyping(height, model.height, [this] { model.OnHeightTyped(); });
        OnTyping(resolution, size, [this](const CString& text) { return model.OnResolutionTyped(text); });
        OnTyping(compression, level, [this](const CString& text) { return model.OnCompressionTyped(text); });
    }

    void accept() override {
        // Enter may close the window less than a second after the last key, and the entry has to
        // reach the model before that.
        FinishTyping();
        Window::accept();
    }

private:
    void FinishTyping() {
        size.Finish();
        level.Finish();
    }

    template <class Action>
    void OnClick(QButtonGroup& radios, int& value, Action action) {
        connect(&radios, &QButtonGroup::idClicked, this, [this, &value, action](int number) {
            // What was typed before the click is applied first, under the old choice. Otherwise it
            // would come later and act on a model that the click has already changed.
            FinishTyping();
            value = number;
            action();
            ShowModel();
        });
    }

    void OnClick(QCheckBox& box, bool& value) {
        // Qt sends clicked for the user's clicks and not for setChecked, so ShowModel does not
        // come back here.
        connect(&box, &QCheckBox::clicked, this, [&value](bool on) { value = on; });
    }

    template <class Action>
    void OnTyping(QSpinBox& box, int& value, Action action) {
        // The number is kept in the waiting action. Typing 6, 4, 0 within the pause restarts it
        // with 6, 64 and 640, and the model hears of 640 alone.
        const auto wait = [=, this, &value](int entered) {
            size.Restart([=, this, &value] {
                value = entered;
                action();
                ShowModel();
            });
        };
        auto& line = *box.findChild<QLineEdit*>();
        // This covers the arrows and finished entries. The box does not report single digits,
        // because its keyboard tracking is off, so those come from the line inside it.
        connect(&box, qOverload<int>(&QSpinBox::valueChanged), this, wait);
        connect(&line, &QLineEdit::textEdited, this, [=, this, &box](const QString& text) {
            const int entered = box.locale().toInt(text);
            // toInt gives 0 for an empty or unreadable text. Then the earlier digits must not be
            // applied either, so the timer stops.
            entered ? wait(entered) : size.stop();
        });
        OnLeaving(line);
    }

    // What is picked from the list becomes the text first. An emptied field stays so until it is left.
    template <class Action>
    void OnTyping(QComboBox& box, Typing& typing, Action action) {
        connect(&box, &QComboBox::editTextChanged, this, [=, this, &typing](const QString& text) {
            typing.Restart([=, this] {
                // When the action refuses the text, the field is left as the user typed it, and he
                // can go on.
                if (action(FromQt(text)))
                    ShowModel();
            });
        });
        connect(&box, qOverload<int>(&QComboBox::activated), this, [this, &box] {
            // A pick from the list is a finished choice and need not wait for the pause.
            FinishTyping();
            box.lineEdit()->selectAll();
        });
        OnLeaving(*box.lineEdit());
    }

    void OnLeaving(const QLineEdit& line) {
        // Comes with Enter and with the loss of the focus. ShowModel then puts the model's value
        // in place of a text that was not accepted.
        connect(&line, &QLineEdit::editingFinished, this, [this] {
            FinishTyping();
            ShowModel();
        });
    }

    void ShowModel() {
        // Setting these four would send the same signals as the user's typing and start the timers
        // again. The radio buttons and check boxes need no blocker, as their handlers listen to
        // clicks.
        const QSignalBlocker blockers[] = {QSignalBlocker(width), QSignalBlocker(height),
                                           QSignalBlocker(resolution), QSignalBlocker(compression)};
        const auto&          enabled    = model.enabled;

        const auto pick = [](QButtonGroup& radios, int number, auto isEnabled) {
            for (QAbstractButton* const button : radios.buttons())
                button->setEnabled(isEnabled(radios.id(button)));
            // A number without a button leaves the present choice as it is.
            if (QAbstractButton* const button = radios.button(number))
                button->setChecked(true);
        };
        pick(formats, model.colourFormat, [&](int format) { return enabled.colourFormat[format]; });
        // The grey palette has a flag of its own; the rest share one.
        pick(palettes, model.paletteIndex, [&](int palette) {
            return palette == int(PaletteType::GreyOnly) ? enabled.greyOnly : enabled.palette;
        });
        pick(dithers, model.ditherIndex, [&](int) { return enabled.dither; });

        const auto check = [](QCheckBox& box, bool on, bool isEnabled) {
            box.setChecked(on);
            box.setEnabled(isEnabled);
        };
        check(transparent, model.transparent, enabled.transparent);
        check(interlace, model.interlace, enabled.interlace);
        check(iccProfile, model.iccProfile, enabled.iccProfile);

        width.setValue(model.width);
        height.setValue(model.height);
        // findText gives -1 for a resolution that is not in the list, and Show then writes it as
        // free text.
        Show(resolution, resolution.findText(ToQt(model.GetResolutionText())), model.GetResolutionText());
        Get<QLineEdit>(Export::Memory).setText(ToQt(model.memoryText));
        Get<QGroupBox>(Export::CompressionGroup).setEnabled(enabled.compression);
        Show(compression, model.compressionIndex, model.compressionText);
    }

    static void Show(QComboBox& box, int index, const CString& text) {
        // An index of -1 clears the field, so the text has to be set after it. With 72 and 300 in
        // the list, 110 has no index and is written by the second step.
        box.setCurrentIndex(index);
        if (index < 0)
            box.setEditText(ToQt(text));
    }

    CRasterExportDialog& model;

    // The base class has made the widgets by the time these references are bound. Get and
    // GetRadios throw if the template lacks the control or has another kind under its number.
    QButtonGroup& formats     = GetRadios(Export::FormatRadio);
    QButtonGroup& palettes    = GetRadios(Export::PaletteRadio);
    QButtonGroup& dithers     = GetRadios(Export::DitherRadio);
    QSpinBox&     width       = Get<QSpinBox>(Export::Width);
    QSpinBox&     height      = Get<QSpinBox>(Export::Height);
    QComboBox&    resolution  = Get<QComboBox>(Export::Resolution);
    QComboBox&    compression = Get<QComboBox>(Export::Compression);
    QCheckBox&    transparent = Get<QCheckBox>(Export::Transparent);
    QCheckBox&    interlace   = Get<QCheckBox>(Export::Interlace);
    QCheckBox&    iccProfile  = Get<QCheckBox>(Export::IccProfile);

    // Both are members and children of the window. The members are destroyed first and leave the
    // list of children, so Qt does not delete them again.
    Typing size{this}, level{this}; // what waits for the last key
};

// The model may have changed even when the answer is false, since the window writes into it as the
// user goes along.
bool Ask(CRasterExportDialog& model) {
    ExportWindow window(model);
    return Run(window) == QDialog::Accepted;
}

// ---- The smaller ones

using ControlId::First, ControlId::Second, ControlId::Third, ControlId::Fourth;

bool Ask(CProfileMismatchDlg& model) {
    Window     window(model.IDD);
    QCheckBox& applyToAll = window.Get<QCheckBox>(Third);
    window.setWindowTitle(ToQt(model.title));
    window.Get<QLabel>(Fourth).setText(ToWrapped(model.message));
    window.Get<QLabel>(Fourth).setWordWrap(true);
    applyToAll.setVisible(model.offerApplyToAll);
    const bool isYes = Run(window) == QDialog::Accepted;
    // This is read whatever the answer was, because a No can be meant for all the rest as well. A
    // hidden box is unchecked and gives false.
    model.applyToAll = applyToAll.isChecked();
    return isYes;
}

// Puts the texts into a list in their order, so that an index in the list is one in the texts. The
// reference belongs to the window and ends with it.
template <class Texts>
QComboBox& Fill(Window& window, int control, const Texts& texts, size_t selected) {
    QComboBox& list = window.Get<QComboBox>(control);
    for (const auto& text : texts)
        list.addItem(ToQt(text));
    list.setCurrentIndex(int(selected));
    return list;
}

bool Ask(CEPSImportOptions& model) {
    CStringArray resolutions;
    for (const int dpi : model.resolutions)
        resolutions.push_back(Format(u"%d", dpi));
    Window           window(model.IDD);
    const QComboBox& resolution  = Fill(window, First, resolutions, model.resolutionIndex);
    const QComboBox& colourSpace = Fill(window, Second, model.colourSpaces, model.colourSpaceIndex);
    if (Run(window) != QDialog::Accepted)
        return false;
    // The model is touched after acceptance alone, so a cancelled window leaves it as it was.
    model.resolutionIndex  = resolution.currentIndex();
    model.colourSpaceIndex = colourSpace.currentIndex();
    return true;
}

bool Ask(AviCompressorDialog& model) {
    Window           window(model.IDD);
    const QComboBox& compressor = Fill(window, First, model.compressors, model.selected);
    QSpinBox&        quality    = window.Get<QSpinBox>(Second);
    quality.setRange(1, 100);
    quality.setValue(model.quality);
    // The quality means nothing without compression. The signal tells of changes only, so the
    // first state needs the call by hand below.
    const auto enable = [&] { quality.setEnabled(compressor.currentIndex() != Lead::AviFile::Uncompressed); };
    QObject::connect(&compressor, qOverload<int>(&QComboBox::currentIndexChanged), enable);
    enable();
    if (Run(window) != QDialog::Accepted)
        return false;
    model.selected = compressor.currentIndex();
    model.quality  = quality.value();
    return true;
}

bool Ask(ScannerChoice& model) {
    CStringArray names;
    // One name for each source, in the same order, so the index chosen below fits model.sources.
    for (const TW_IDENTITY& source : model.sources) {
        const auto isSameModel = [&](const TW_IDENTITY& other) {
            return other.Manufacturer == source.Manufacturer && other.ProductFamily == source.ProductFamily;
        };
        // The source counts itself, so 1 means that no other has the same maker and family. Two
        // sources of maker A and family F become "A F (P1)" and "A F (P2)".
        const bool onlyOne = std::ranges::count_if(model.sources, isSameModel) == 1;
        names.push_back(FromUtf8(source.Manufacturer + ' ' + source.ProductFamily +
                                 (onlyOne ? "" : " (" + source.ProductName + ')')));
    }
    Window           window(model.IDD);
    const QComboBox& source = Fill(window, First, names, model.selected);
    if (Run(window) != QDialog::Accepted)
        return false;
    model.selected = source.currentIndex();
    return true;
}

// A resolution between those that the scanner has becomes the nearest.
bool Ask(ScanSettings& model) {
    // The list stays empty unless the scanner has enumerated its resolutions; the field can still
    // show the present one.
    CStringArray resolutions;
    if (const auto* const listed = std::get_if<TW_ENUMERATION>(&model.resolutions.Container))
        for (const int dpi : listed->ItemList)
            resolutions.push_back(Format(u"%d", dpi));
    Window     window(model.IDD);
    QComboBox& resolution = Fill(window, First, resolutions, 0);
    QSpinBox&  count      = window.Get<QSpinBox>(Second);
    resolution.setEnabled(model.resolutions.Container.index() != 0);
    // Fill has chosen the first entry, so the model's resolution must be written after it. It may
    // be one that is not in the list.
    resolution.setEditText(QString::number(model.resolution));
    count.setRange(0, 999);
    // A negative count in the model is shown as 0, and 0 goes back as -1 below: -1 becomes 0 and
    // then -1 again, while 5 stays 5.
    count.setValue(std::max(model.count, 0));
    const auto choose = [&](int control, const ScanChoice& choice) -> const QComboBox& {
        CStringArray names;
        std::ranges::transform(choice.names, std::back_inserter(names), FromUtf8);
        QComboBox& list = Fill(window, control, names, choice.selected);
        // With one name or none there is nothing to choose.
        list.setEnabled(names.size() > 1);
        return list;
    };
    const QComboBox &mode = choose(Third, model.mode), &feed = choose(Fourth, model.feed);
    if (Run(window) != QDialog::Accepted)
        return false;
    // An empty list has the index -1, which becomes 0.
    model.mode.selected = std::max(mode.currentIndex(), 0);
    model.feed.selected = std::max(feed.currentIndex(), 0);
    // atoi reads the leading digits and gives 0 if there are none; the old resolution then stays.
    if (const int entered = std::atoi(qPrintable(resolution.currentText())); entered > 0)
        model.resolution = entered;
    model.count = count.value() ? count.value() : -1;
    return true;
}

// ---- For the host

template <class Model>
bool AskIf(const std::any& model, bool& answer) {
    // The any holds a pointer to the model, and the cast gives null unless the type is exactly
    // Model*. The result says whether the type fitted, and the user's answer goes into the
    // parameter.
    Model* const* const asked = std::any_cast<Model*>(&model);
    answer                    = asked && Ask(**asked);
    return asked;
}

bool ShowDialog(const std::any& model, int) {
    bool answer = false;
    // The chain stops at the first type that fits, even if the user cancelled. A model of no known
    // type leaves the answer false.
    AskIf<CRasterExportDialog>(model, answer) || AskIf<CProfileMismatchDlg>(model, answer) ||
        AskIf<CEPSImportOptions>(model, answer) || AskIf<AviCompressorDialog>(model, answer) ||
        AskIf<ScannerChoice>(model, answer) || AskIf<ScanSettings>(model, answer);
    return answer;
}

// The lowest four bits choose the buttons, the next four the sign beside the text, and the next which button
// is the first choice.
int ShowMessage(const CString& text, int flags, unsigned) {
    struct Answer {
        QMessageBox::StandardButton button;
        int                         number;
        unsigned                    caption;
    };
    using enum QMessageBox::StandardButton;
    // Each answer joins Qt's button, the number returned to the caller and the library's string
    // for the caption.
    constexpr Answer ok{Ok, IDOK, 20267}, cancel{Cancel, IDCANCEL, 20268}, yes{Yes, IDYES, 20269},
        no{No, IDNO, 20270}, stop{Abort, 3, 20283}, retry{Retry, 4, 20284}, ignore{Ignore, 5, 20285};

    static const std::vector<Answer> sets[] = {
        {ok}, {ok, cancel}, {stop, retry, ignore}, {yes, no, cancel}, {yes, no}, {retry, cancel}};
    constexpr QMessageBox::Icon icons[] = {QMessageBox::NoIcon, QMessageBox::Critical, QMessageBox::Question,
                                           QMessageBox::Warning, QMessageBox::Information};

    // A number beyond the sets takes the last one. Flags of 0x124 give set 4, yes and no, then
    // icon 2, the question, and button 1, so that No is the first choice.
    const std::vector<Answer>& answers = sets[std::min<size_t>(flags & 0xF, std::size(sets) - 1)];
    QMessageBox                box;
    box.setWindowTitle(ToQt(Host().productName));
    box.setTextFormat(Qt::PlainText);
    box.setText(ToWrapped(text));
    box.setIcon(icons[std::min<size_t>(flags >> 4 & 0xF, std::size(icons) - 1)]);
    // The captions come from the library's own strings, so they follow its language and not Qt's.
    for (const Answer& answer : answers)
        box.addButton(answer.button)->setText(ToQt(LoadLocalisedString(answer.caption)));
    box.setDefaultButton(answers[std::min<size_t>(flags >> 8 & 0xF, answers.size() - 1)].button);
    const auto pressed = QMessageBox::StandardButton(Run(box));
    const auto answer  = std::ranges::find(answers, pressed, &Answer::button);
    return answer == answers.end() ? answers.back().number : answer->number; // the program ends
}

void MakeApplication() {
    // QApplication keeps a reference to the count and the pointer to the words for as long as it
    // lives, so these must be static.
    static int   count   = 1;
    static char  name[]  = "TovixGDI";
    static char* words[] = {name, nullptr};
    new QApplication(count, words); // it outlives whatever the host destroys at its end
}

// Qt ends a program whose display cannot be reached, so a child goes first. What it writes into the pipe
// counts: a host may take the status of its children itself.
bool IsDisplayInReach() {
    int ends[2];
    // Without a pipe the display cannot be tried, and it counts as out of reach.
    if (pipe2(ends, O_CLOEXEC) != 0)
        return false;
    const pid_t child = fork();
    if (child == 0) {
        constexpr unsigned mostSeconds = 30;
        constexpr rlimit   noCore{};
        // Qt aborts when it finds no display, and that should leave no core file behind.
        setrlimit(RLIMIT_CORE, &noCore);
        // The child inherits the host's signal handlers, which must not run here.
        for (const int ending : {SIGABRT, SIGALRM})
            std::signal(ending, SIG_DFL);
        // A display that does not answer would hold up the parent's read. The alarm ends the
        // child, and its end of the pipe closes.
        alarm(mostSeconds);
        qInstallMessageHandler([](QtMsgType type, const QMessageLogContext& place, const QString& text) {
            if (type != QtFatalMsg) // which says that the program could not start
                std::fprintf(stderr, "%s\n", qPrintable(qFormatLogMessage(type, place, text)));
        });
        MakeApplication();
        // The byte is the zero that ends the empty string. _exit leaves out the host's exit
        // handlers and buffers, which belong to the parent.
        _exit(write(ends[1], "", 1) != 1);
    }
    // As long as the parent held this end open, read would not see the end of the pipe when the
    // child dies without a byte.
    close(ends[1]);
    char       answer;
    // If fork failed, nothing was tried and the display is taken to be there.
    const bool reached = child < 0 || read(ends[0], &answer, 1) == 1;
    close(ends[0]);
    // Collects the child, which would otherwise remain as a zombie.
    if (child > 0)
        waitpid(child, nullptr, 0);
    return reached;
}

// Qt would take the user's locale for all of the program's numbers.
bool HaveApplication() {
    // An application without widgets cannot show these dialogs, and a second one cannot be made
    // beside it.
    if (QCoreApplication::instance())
        return qobject_cast<QApplication*>(QCoreApplication::instance());
    if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY") && !std::getenv("QT_QPA_PLATFORM"))
        return false;
    if (!IsDisplayInReach())
        return false;
    // The text has to be copied, as later calls of setlocale may overwrite it.
    const std::string locale = std::setlocale(LC_ALL, nullptr);
    MakeApplication();
    std::setlocale(LC_ALL, locale.c_str());
    return isLoopOurs = true;
}

} // namespace

// The host's two hooks are set only when there is an application to show windows with. After a
// false result they are as before.
bool UseQtDialogs(unsigned long window) {
    if (!HaveApplication())
        return false;
    hostWindow    = window;
    Host().dialog = ShowDialog;
    Host().ask    = ShowMessage;
    return true;
}

} // namespace TovixGDI
