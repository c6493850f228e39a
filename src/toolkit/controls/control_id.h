#pragma once

#include <QString>
#include <QWidget>

// A control's id is its objectName. The ids of OK and Cancel are also the end codes of a dialog.
inline constexpr int NoId = 0;
inline constexpr int IdOk = 1;
inline constexpr int IdCancel = 2;
inline constexpr int IdApply = 12321;
inline constexpr int IdBack = 12323;
inline constexpr int IdNext = 12324;
inline constexpr int IdHelp = 57670;

inline void SetControlId(QObject& control, int id)
{
    if (id != NoId)
        control.setObjectName(QString::number(id));
}

/// The control with that id and type anywhere inside `window`, or null.
template <class Control = QWidget>
Control* FindControl(const QWidget& window, int id)
{
    return dynamic_cast<Control*>(window.findChild<QWidget*>(QString::number(id)));
}
