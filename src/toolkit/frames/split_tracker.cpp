#include "toolkit/frames/split_tracker.h"

#include <QMouseEvent>

#include <algorithm>
#include <utility>

SplitTracker::SplitTracker(bool verticalBar, QWidget* first, QWidget* second, QWidget* parent)
    : QSplitter(verticalBar ? Qt::Horizontal : Qt::Vertical, parent)
{
    setHandleWidth(BarThickness);
    setOpaqueResize(false);
    setChildrenCollapsible(false);
    addWidget(first);
    addWidget(second);
    handle(1)->installEventFilter(this);
    // The panes move once, at the release.
    connect(this, &QSplitter::splitterMoved, this, [this] {
        m_position = BarPosition();
        if (std::exchange(m_tracking, false))
            OnDragEnded(m_position);
    });
}

void SplitTracker::SetBar(int position)
{
    m_position = position;
    ApplyPosition();
}

int SplitTracker::BarPosition() const
{
    return isVisible() ? sizes().value(0) : std::max(m_position, 0);
}

bool SplitTracker::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::MouseButtonPress && static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton) {
        m_tracking = true;
        OnDragStarted();
    }
    return QSplitter::eventFilter(watched, event);
}

void SplitTracker::resizeEvent(QResizeEvent* event)
{
    QSplitter::resizeEvent(event);
    ApplyPosition();
}

void SplitTracker::ApplyPosition()
{
    if (m_position < 0)
        return;
    const int room = (orientation() == Qt::Horizontal ? width() : height()) - BarThickness;
    setSizes({m_position, std::max(1, room - m_position)});
}
