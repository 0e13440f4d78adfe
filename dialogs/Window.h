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

// A window for any of the library's templates: a box for each group, a widget for each control. OK and Yes
// accept it.
class Window : public QDialog {
public:
    explicit Window(int dialog);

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

// Acts a second after the last key, if the window is still there.
class Typing : public QTimer {
public:
    explicit Typing(QObject* parent);
    void Restart(std::function<void()> action);
};

} // namespace TovixGDI
