#pragma once

#include "toolkit/controls/ui_text.h"

#include <QRect>
#include <QString>

#include <optional>

class QAbstractButton;
class QLabel;
class QLineEdit;
class QMdiArea;
class QScrollBar;
class QWidget;

// Small helpers for windows and controls. User-interface thread only.

/// Where the window stands when it is neither maximised nor minimised.
QRect GetNormalRect(const QWidget& window);
bool IsParentMaximized(const QWidget& window);

enum class MonitorArea {
    Whole,
    Work
};
/// Of the monitor that `rect` overlaps most, or the nearest.
QRect GetMonitorRect(const QRect& rect, MonitorArea area = MonitorArea::Whole);

enum class MonitorFit {
    MoveInside,
    Centre
};
QRect FitRectToMonitor(const QRect& rect, MonitorFit fit);
void CenterWindowOnMonitor(QWidget& window);
/// `rect` centred on the screen rectangle of `window` (default: the main frame); unchanged when there is neither.
QRect CenterRectOnWindow(const QRect& rect, const QWidget* window = nullptr);
/// Centres a top-level or child window on `reference` (default: the main frame).
void CenterWindowOnWindow(QWidget& window, const QWidget* reference = nullptr,
                          Qt::Orientations directions = Qt::Horizontal | Qt::Vertical);

/// A place near the top-left corner of the MDI area for a new window, cut to the area.
QRect RandomWindowRect(const QMdiArea& area, QSize size);
/// Qt::WindowMaximized while the main frame's active MDI child is maximised, so that a new one can open likewise.
Qt::WindowStates GetActiveChildMaximizeStyle();
/// The window's rectangle relative to the main frame's MDI area.
QRect GetRectInMDIClient(const QWidget& window);

void SetRadioGroup(int index, QAbstractButton& button0, QAbstractButton& button1, QAbstractButton* button2 = nullptr);
int GetRadioGroup(const QAbstractButton& button1, const QAbstractButton* button2 = nullptr);

/// `maximum` is the last unit of the content, so the thumb stops at maximum - page + 1.
void SetScrollBarInfo(QScrollBar& bar, int minimum, int maximum, int position, int page);

/// Gives the control the focus and selects its text, if it has one to edit.
void FocusAndSelect(QWidget& control);

/// Sets the text and shows it at once, without waiting for the event loop.
void SetControlTextNow(QLabel& label, const QString& text);

/// The number at the start of the field's text, else 0.
double GetWindowDouble(const QLineEdit& edit);
/// The field's number (comma or point, "INF"); shows `errorText` if it holds none.
std::optional<double> GetWindowNumberChecked(QLineEdit& edit, const UiText& errorText);

QString GetClipboardText();
void SetClipboardText(const QString& text);
