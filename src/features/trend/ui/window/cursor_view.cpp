#include "features/trend/ui/window/cursor_view.h"

#include "common/connector.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/interaction/cursor_table.h"
#include "features/trend/texts.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/paint/shared_fonts.h"
#include "workbench/main/docking_bars.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>

namespace {

constexpr QColor HeaderColour(224, 224, 224);
constexpr int Margin = 2;
constexpr int ChannelsPerWheelRow = 50;
constexpr int MostWheelRows = 5;

} // namespace

CursorView::CursorView(GraphView& trend)
    : XView(WindowKind::Cursor), m_trend(&trend), m_scrollBar(new QScrollBar(Qt::Vertical, this))
{
    SetProject(trend.Project());
    setFont(DialogFont());
    connect(m_scrollBar, &QScrollBar::valueChanged, this, [this] { update(); });
}

void CursorView::OnCursorsChanged()
{
    if (!m_trend)
        return;
    QImage surface(1, 1, QImage::Format_RGB32);
    QPainter painter(&surface);
    painter.setFont(QFont(font(), this));
    const CursorTable table(m_trend->State(), painter);
    const int rows = table.RowsFit(height() - Margin);
    SetScrollBarInfo(*m_scrollBar, 0, table.ListedCount() - 1, m_scrollBar->value(), rows);
    m_scrollBar->setEnabled(table.ListedCount() > rows);
    update();
}

void CursorView::OnTrendGone()
{
    m_trend = nullptr;
    ParentFrame()->ForceClose();
}

void CursorView::OnDraw(QPainter& painter)
{
    if (!m_trend)
        return;
    const CursorTable table(m_trend->State(), painter);
    painter.fillRect(0, 0, width(), table.HeaderHeight() - Margin, HeaderColour);
    table.Draw(painter, {Margin, Margin, m_scrollBar->x(), height()}, m_scrollBar->value());
}

void CursorView::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape)
        ParentFrame()->close();
    else
        XView::keyPressEvent(event);
}

void CursorView::resizeEvent(QResizeEvent*)
{
    const int barWidth = m_scrollBar->sizeHint().width();
    m_scrollBar->setGeometry(width() - barWidth, 0, barWidth, height());
    OnCursorsChanged();
}

void CursorView::wheelEvent(QWheelEvent* event)
{
    const int rows = m_trend ? std::min(m_trend->State().channelCount / ChannelsPerWheelRow, MostWheelRows) : 0;
    m_scrollBar->setValue(m_scrollBar->value() - m_wheel.Take(*event) * rows);
}

CursorView* OpenCursorWindow(GraphView& trend, const std::optional<QRect>& placement)
{
    if (!TheMDIClient())
        return nullptr;
    Connected<DockingBars>().HideForView();
    CProject& project = trend.State().project;
    auto frame = std::make_unique<MDIFrame>();
    frame->setWindowTitle(FormatFrameTitle(&project, {.windowKind = text::CursorWindowTitle}));
    frame->setWindowIcon(TrendWindowIcon(project));
    frame->SetView(std::make_unique<CursorView>(trend));
    MDIFrame* shown = TheMDIClient()->AddFrame(std::move(frame), placement);
    // Among maximised windows it would cover the trend that it belongs to.
    if (placement && shown->isMaximized())
        shown->showNormal();
    return static_cast<CursorView*>(shown->View());
}
