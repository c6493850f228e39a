#include "toolkit/controls/window_helpers.h"

#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "toolkit/style/toolkit_context.h"

#include <QAbstractButton>
#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QLineEdit>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QRandomGenerator>
#include <QScreen>
#include <QScrollBar>

namespace {

constexpr int LargestRandomOffset = 32;

const QWidget* OrMainFrame(const QWidget* window)
{
    return window ? window : TheToolkitContext().mainFrame.data();
}

QMdiArea* MainMdiArea()
{
    const QWidget* mainFrame = TheToolkitContext().mainFrame;
    return mainFrame ? mainFrame->findChild<QMdiArea*>() : nullptr;
}

QRect ScreenRect(const QWidget& window)
{
    return window.isWindow() ? window.frameGeometry() : QRect(window.mapToGlobal(QPoint()), window.size());
}

QRect CentredIn(const QRect& rect, const QRect& area)
{
    const QSize spare = area.size() - rect.size();
    return {area.topLeft() + QPoint(spare.width() / 2, spare.height() / 2), rect.size()};
}

/// The overlapping area or, without overlap, the negative distance.
qint64 Closeness(const QRect& rect, const QRect& monitor)
{
    const QRect overlap = rect.intersected(monitor);
    if (!overlap.isEmpty())
        return qint64{overlap.width()} * overlap.height();
    return -std::max({0, monitor.left() - rect.right(), rect.left() - monitor.right()}) -
           std::max({0, monitor.top() - rect.bottom(), rect.top() - monitor.bottom()});
}

} // namespace

QRect GetNormalRect(const QWidget& window)
{
    return window.isWindow() && window.normalGeometry().isValid() ? window.normalGeometry() : window.geometry();
}

bool IsParentMaximized(const QWidget& window)
{
    return window.parentWidget() && window.parentWidget()->isMaximized();
}

QRect GetMonitorRect(const QRect& rect, MonitorArea area)
{
    const QList<QScreen*> screens = QGuiApplication::screens();
    if (screens.isEmpty())
        return rect;
    const QScreen* screen =
        *std::ranges::max_element(screens, {}, [&](const QScreen* each) { return Closeness(rect, each->geometry()); });
    return area == MonitorArea::Work ? screen->availableGeometry() : screen->geometry();
}

QRect FitRectToMonitor(const QRect& rect, MonitorFit fit)
{
    const QRect area = GetMonitorRect(rect);
    if (fit == MonitorFit::Centre)
        return CentredIn(rect, area);
    const int left = std::max(area.left(), std::min(area.left() + area.width() - rect.width(), rect.left()));
    const int top = std::max(area.top(), std::min(area.top() + area.height() - rect.height(), rect.top()));
    return {QPoint(left, top), rect.size()};
}

void CenterWindowOnMonitor(QWidget& window)
{
    window.move(FitRectToMonitor(window.frameGeometry(), MonitorFit::Centre).topLeft());
}

QRect CenterRectOnWindow(const QRect& rect, const QWidget* window)
{
    window = OrMainFrame(window);
    return window ? CentredIn(rect, ScreenRect(*window)) : rect;
}

void CenterWindowOnWindow(QWidget& window, const QWidget* reference, Qt::Orientations directions)
{
    const QRect now = ScreenRect(window);
    const QPoint shift = CenterRectOnWindow(now, reference).topLeft() - now.topLeft();
    window.move(window.pos() + QPoint(directions.testFlag(Qt::Horizontal) ? shift.x() : 0,
                                      directions.testFlag(Qt::Vertical) ? shift.y() : 0));
}

QRect RandomWindowRect(const QMdiArea& area, QSize size)
{
    const auto offset = [] { return QRandomGenerator::global()->bounded(LargestRandomOffset + 1); };
    return QRect(QPoint(offset(), offset()), size).intersected(area.viewport()->rect());
}

Qt::WindowStates GetActiveChildMaximizeStyle()
{
    const QMdiArea* area = MainMdiArea();
    const QMdiSubWindow* child = area ? area->currentSubWindow() : nullptr;
    return child && child->isMaximized() ? Qt::WindowMaximized : Qt::WindowNoState;
}

QRect GetRectInMDIClient(const QWidget& window)
{
    const QMdiArea* area = MainMdiArea();
    return ScreenRect(window).translated(area ? -area->viewport()->mapToGlobal(QPoint()) : QPoint());
}

void SetRadioGroup(int index, QAbstractButton& button0, QAbstractButton& button1, QAbstractButton* button2)
{
    button0.setChecked(index == 0);
    button1.setChecked(index == 1);
    if (button2)
        button2->setChecked(index == 2);
}

int GetRadioGroup(const QAbstractButton& button1, const QAbstractButton* button2)
{
    if (button1.isChecked())
        return 1;
    return button2 && button2->isChecked() ? 2 : 0;
}

void SetScrollBarInfo(QScrollBar& bar, int minimum, int maximum, int position, int page)
{
    bar.setRange(minimum, std::max(minimum, maximum - std::max(page - 1, 0)));
    bar.setPageStep(page);
    bar.setValue(position);
}

void FocusAndSelect(QWidget& control)
{
    control.setFocus();
    if (auto* edit = qobject_cast<QLineEdit*>(&control))
        edit->selectAll();
    else if (auto* inner = control.findChild<QLineEdit*>({}, Qt::FindDirectChildrenOnly))
        inner->selectAll();
}

void SetControlTextNow(QLabel& label, const QString& text)
{
    label.setText(text);
    label.repaint();
}

double GetWindowDouble(const QLineEdit& edit)
{
    const QByteArray text = edit.text().toLatin1();
    double number = 0;
    NumberScanner(text).Read(number);
    return number;
}

std::optional<double> GetWindowNumberChecked(QLineEdit& edit, const UiText& errorText)
{
    bool isNumber = true;
    const double number = ParseFloatValue(edit.text(), &isNumber);
    if (isNumber)
        return number;
    ShowMessage(errorText);
    return std::nullopt;
}

QString GetClipboardText()
{
    return QApplication::clipboard()->text();
}

void SetClipboardText(const QString& text)
{
    QApplication::clipboard()->setText(text);
}
