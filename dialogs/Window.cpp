/*
 * Builds Qt dialogs from the library's templates and settles how their fields take typing. Window
 * walks through a template once, in its order, makes a widget for each control and files it under
 * its number, from where Get and GetRadios fetch it. Overtyping selects the old text when a number
 * field or an editable list gets the cursor. Typing holds back an action until the keys rest, and
 * Window::accept brings unfinished entries to an end before the dialog closes.
 */
#include "dialogs/Window.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFocusEvent>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>

namespace TovixGDI {

namespace {

QLabel* MakeLabel(const QString& text) {
    auto* const label = new QLabel(text);
    label->setTextFormat(Qt::PlainText); // the names of files are no markup
    return label;
}

// What is typed replaces what stands in the field when it gets the cursor, by whatever way. Who comes back
// from another window goes on with what he has begun.
class Overtyping : public QObject {
public:
    // The line is the parent and deletes this object, so the callers can drop the result of new.
    explicit Overtyping(QLineEdit& line) : QObject(&line), line(line) {
        line.installEventFilter(this);
        line.parentWidget()->installEventFilter(this); // it gets the focus
    }

    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::FocusIn) {
            const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
            isClicked                    = reason == Qt::MouseFocusReason;
            if (reason != Qt::ActiveWindowFocusReason || !line.isModified())
                line.selectAll();
        } else if (event->type() == QEvent::MouseButtonRelease && std::exchange(isClicked, false) &&
                   !line.hasSelectedText()) {
            line.selectAll();
        }
        // The events are only watched, and the widget still gets them.
        return false;
    }

private:
    QLineEdit& line;
    bool       isClicked = false; // the click has set the cursor
};

QWidget* MakeWidget(DialogControl::Kind kind, const QString& caption) {
    switch (kind) {
    case DialogControl::Group:
        return new QGroupBox(caption);
    case DialogControl::Radio:
        return new QRadioButton(caption);
    case DialogControl::Check:
        return new QCheckBox(caption);
    case DialogControl::Number: {
        auto* const box = new QSpinBox;
        box->setKeyboardTracking(false); // who empties it has not entered its first digit
        new Overtyping(*box->findChild<QLineEdit*>());
        return box;
    }
    case DialogControl::List:
    case DialogControl::Combo: {
        auto* const box = new QComboBox;
        if (kind == DialogControl::Combo) {
            constexpr int leastLetters = 5;
            box->setEditable(true);
            box->setCompleter(nullptr); // 1 is not 100
            box->setInsertPolicy(QComboBox::NoInsert);
            box->setMinimumContentsLength(leastLetters);
            // The line exists only after setEditable.
            new Overtyping(*box->lineEdit());
        }
        return box;
    }
    case DialogControl::ReadOnly: {
        auto* const line = new QLineEdit;
        line->setReadOnly(true);
        return line;
    }
    case DialogControl::Button:
        return new QPushButton(caption);
    default:
        return MakeLabel(caption);
    }
}

} // namespace

// Puts a zero-width space into each run of more than 40 characters without a space. In a word of
// 100 letters the breaks come before letters 41 and 81.
QString ToWrapped(std::u16string_view text) {
    constexpr int   longestWord = 40;
    constexpr QChar mayBreak    = 0x200B;
    QString         wrapped;
    int             letters = 0;
    for (const QChar letter : ToQt(text)) {
        letters = letter.isSpace() ? 0 : letters + 1;
        // A break must not part the two halves of a surrogate pair, so it waits for the next
        // character.
        if (letters > longestWord && !letter.isLowSurrogate()) {
            wrapped += mayBreak;
            letters = 1;
        }
        wrapped += letter;
    }
    return wrapped;
}

Window::Window(int dialog) {
    constexpr int sides = 9, ends = 4; // of a group: six of them fit into 480 pixels

    auto* const rows    = new QVBoxLayout(this);
    auto* const free    = new QFormLayout; // what stands in no group
    auto* const buttons = new QDialogButtonBox;
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    rows->addLayout(free);

    // These three carry the state from one control to the next. After the first group everything
    // but the buttons goes into the latest group, as none is ever closed.
    QBoxLayout*   group  = nullptr;
    QButtonGroup* radios = nullptr;
    QLabel*       label  = nullptr; // of the widget that follows
    for (const auto& [id, kind, text] : GetDialogTemplate(dialog)) {
        const QString caption = ToQt(text);
        if (kind == DialogControl::Title) {
            setWindowTitle(caption);
            continue;
        }
        QWidget* const widget = widgets[id] = MakeWidget(kind, caption);
        const bool     isEntry              = kind == DialogControl::Number || kind == DialogControl::List ||
                             kind == DialogControl::Combo || kind == DialogControl::ReadOnly;
        // An entry's label comes from its own caption or else from a label control right before
        // it.
        const bool hasLabel = isEntry && !caption.isEmpty();
        if (hasLabel)
            label = MakeLabel(caption);
        if (isEntry && label)
            label->setBuddy(widget);

        // Buttons go to the foot of the window, wherever they stand in the template. Only the one
        // numbered IDOK accepts.
        if (kind == DialogControl::Button) {
            buttons->addButton(static_cast<QPushButton*>(widget),
                               id == IDOK ? QDialogButtonBox::AcceptRole : QDialogButtonBox::RejectRole);
        } else if (kind == DialogControl::Group) {
            rows->addWidget(widget);
            group = new QHBoxLayout(widget);
            group->setContentsMargins(sides, ends, sides, ends);
            // A new set for each group, so the numbers of its radio buttons start again from 0.
            radios = new QButtonGroup(widget);
        } else if (group) {
            if (hasLabel)
                group->addWidget(label);
            group->addWidget(widget);
        } else if (hasLabel) {
            free->addRow(label, widget);
        } else {
            free->addRow(widget);
        }
        // The number is the count of buttons so far: the first gets 0, the second 1. A radio
        // button needs a group before it in the template.
        if (kind == DialogControl::Radio)
            radios->addButton(static_cast<QRadioButton*>(widget), int(radios->buttons().size()));
        // Forgotten after one step, so that a label is not tied to a later entry.
        label = kind == DialogControl::Label ? static_cast<QLabel*>(widget) : nullptr;
    }
    rows->addWidget(buttons);
    // The window keeps to the size its contents ask for, also when a control is hidden.
    rows->setSizeConstraint(QLayout::SetFixedSize);
}

void Window::accept() {
    // Typed digits are mere text until the box interprets them, and value() would still give the
    // old number.
    for (QSpinBox* const box : findChildren<QSpinBox*>())
        box->interpretText();
    // The click runs the connected handlers before the window closes. Push buttons are not
    // checkable here and are left out.
    for (QAbstractButton* const button : findChildren<QAbstractButton*>())
        if (button->isCheckable() && button->isDown()) { // by a key, which acts a tenth of a second later
            button->setDown(false);
            button->click();
        }
    QDialog::accept();
}

Typing::Typing(QObject* parent) : QTimer(parent) {
    setSingleShot(true);
    setInterval(1000);
    // The action is taken out before it runs, so it may call Restart itself without losing the new
    // one.
    callOnTimeout([this] { std::exchange(waiting, nullptr)(); });
}

void Typing::Restart(std::function<void()> action) {
    // What was waiting is dropped; the latest action counts.
    waiting = std::move(action);
    start();
}

void Typing::Finish() {
    // After stop() an old action may still be stored, but it no longer counts.
    if (!isActive())
        return;
    stop();
    std::exchange(waiting, nullptr)();
}

} // namespace TovixGDI
