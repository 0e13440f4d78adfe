#pragma once

#include "TovixGDI/Filters.h"

#include <QAbstractButton>
#include <QButtonGroup>
#include <QDialog>
#include <QTimer>

#include <functional>
#include <map>

namespace TovixGDI {

inline QString ToQt(std::u16string_view text) { return QString::fromUtf16(text.data(), int(text.size())); }
inline CString FromQt(const QString& text) { return text.toStdU16String(); }

// With places to break in long words, such as the names of files: a label would be as wide as the widest
QString ToWrapped(std::u16string_view text);

// A window for any of the library's templates: a box for each group, a widget for each control. OK and Yes
// accept it.
class Window : public QDialog {
public:
    explicit Window(int dialog);
    void accept() override;

    // As the template's kinds of control are: QLabel, QCheckBox, QSpinBox, QComboBox, and QLineEdit for what
    // is only read
    template <class Widget>
    Widget& Get(int control) const {
        return dynamic_cast<Widget&>(*widgets.at(control));
    }

    // Of the group with this radio button. Their numbers in it count from 0.
    QButtonGroup& GetRadios(int control) const {
        return *dynamic_cast<QAbstractButton&>(*widgets.at(control)).group();
    }

private:
    void Add(const DialogControl&, QLayout& layout);

    std::map<int, QWidget*> widgets;
};

// Acts a second after the last key, or when it is told to finish.
class Typing : public QTimer {
public:
    explicit Typing(QObject* parent);
    void Restart(std::function<void()> action);
    void Finish(); // at once what still waits

private:
    std::function<void()> waiting;
};

} // namespace TovixGDI
