#include "dialogs/Window.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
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

QWidget* MakeWidget(DialogControl::Kind kind, const QString& caption) {
    switch (kind) {
    case DialogControl::Group:
        return new QGroupBox(caption);
    case DialogControl::Radio:
        return new QRadioButton(caption);
    case DialogControl::Check:
        return new QCheckBox(caption);
    case DialogControl::Number:
        return new QSpinBox;
    case DialogControl::List:
    case DialogControl::Combo: {
        auto* const box = new QComboBox;
        box->setEditable(kind == DialogControl::Combo);
        box->setInsertPolicy(QComboBox::NoInsert);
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

Window::Window(int dialog) {
    auto* const rows    = new QVBoxLayout(this);
    auto* const free    = new QFormLayout; // what stands in no group
    auto* const buttons = new QDialogButtonBox;
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    rows->addLayout(free);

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
        const bool hasLabel = isEntry && !caption.isEmpty();
        if (hasLabel)
            label = MakeLabel(caption);
        if (isEntry && label)
            label->setBuddy(widget);

        if (kind == DialogControl::Button) {
            buttons->addButton(static_cast<QPushButton*>(widget),
                               id == IDOK ? QDialogButtonBox::AcceptRole : QDialogButtonBox::RejectRole);
        } else if (kind == DialogControl::Group) {
            rows->addWidget(widget);
            group  = new QHBoxLayout(widget);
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
        if (kind == DialogControl::Radio)
            radios->addButton(static_cast<QRadioButton*>(widget), int(radios->buttons().size()));
        label = kind == DialogControl::Label ? static_cast<QLabel*>(widget) : nullptr;
    }
    rows->addWidget(buttons);
    rows->setSizeConstraint(QLayout::SetFixedSize);
}

Typing::Typing(QObject* parent) : QTimer(parent) {
    setSingleShot(true);
    setInterval(1000);
}

void Typing::Restart(std::function<void()> action) {
    disconnect(this, &QTimer::timeout, nullptr, nullptr);
    connect(this, &QTimer::timeout, this, std::move(action));
    start();
}

} // namespace TovixGDI
