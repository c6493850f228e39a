#include "toolkit/dialogs/dialog_fitting.h"

#include <QEvent>
#include <QLayout>
#include <QScrollArea>
#include <QScrollBar>

namespace {

/// The window manager's frame, which is not known before the dialog shows.
constexpr QSize FrameAllowance{8, 36};

class BodyScroller : public QScrollArea {
public:
    explicit BodyScroller(QWidget& dialog) : QScrollArea(&dialog)
    {
        setFrameShape(NoFrame);
        setFocusPolicy(Qt::NoFocus);
        setWidgetResizable(true);
    }

    void Take(QWidget& body)
    {
        setWidget(&body);
        // The dialog's gradient shows through.
        body.setAutoFillBackground(false);
        viewport()->setAutoFillBackground(false);
    }

    /// All of the body, and a scroll bar in the direction that is short of room beside it.
    QSize sizeHint() const override
    {
        const int bar = verticalScrollBar()->sizeHint().width();
        return widget() ? widget()->sizeHint() + QSize(bar, bar) : QSize();
    }
};

class GrowthWatch : public QObject {
public:
    GrowthWatch(QWidget& dialog, QWidget& body) : QObject(&dialog), m_dialog(dialog), m_body(body) {}

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() != QEvent::LayoutRequest || !m_dialog.isVisible())
            return false;
        const QSize room = RoomForDialog(m_dialog.frameGeometry());
        if (ScrollBodyIfTooLarge(m_dialog, m_body, room)) {
            m_dialog.resize(m_dialog.sizeHint().boundedTo(room));
            m_dialog.move(PlaceForDialog({m_dialog.pos(), m_dialog.size()}, MonitorFit::MoveInside));
        }
        return false;
    }

private:
    QWidget& m_dialog;
    QWidget& m_body;
};

} // namespace

QSize RoomForDialog(const QRect& place)
{
    return GetMonitorRect(place, MonitorArea::Work).size() - FrameAllowance;
}

QPoint PlaceForDialog(const QRect& place, MonitorFit fit)
{
    return FitRectToMonitor({place.topLeft(), place.size() + FrameAllowance}, fit).topLeft();
}

bool ScrollBodyIfTooLarge(QWidget& dialog, QWidget& body, QSize room)
{
    const QSize needed = QLayout::closestAcceptableSize(&dialog, room);
    if (body.parentWidget() != &dialog || needed.boundedTo(room) == needed)
        return false;
    auto* scroller = new BodyScroller(dialog);
    delete dialog.layout()->replaceWidget(&body, scroller, Qt::FindDirectChildrenOnly);
    scroller->Take(body);
    scroller->show();
    dialog.layout()->activate();
    return true;
}

void KeepFittingWhileOpen(QWidget& dialog, QWidget& body)
{
    dialog.installEventFilter(new GrowthWatch(dialog, body));
}
