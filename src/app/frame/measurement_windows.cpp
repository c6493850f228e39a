#include "app/frame/measurement_windows.h"

#include "app/frame/status_panes.h"
#include "engine/project/model/project.h"
#include "toolkit/frames/mdi_client.h"
#include "workbench/main/window_openers.h"

namespace {

/// Left free at the bottom, for the minimised base windows.
constexpr int IconRowHeight = 23;

void OpenAt(CProject& project, WindowKind kind, const std::optional<QRect>& placement)
{
    OpenWindow({.kind = kind, .project = project.shared_from_this(), .placement = placement}, WindowReuse::AlwaysNew);
}

} // namespace

void MeasurementWindows::OpenStartWindows(CProject& project, const StartWindows& windows)
{
    if (windows.text && windows.trend) {
        // The grid may widen a frame by one pixel, which would bring up a scroll bar.
        const QSize area = TheMDIClient()->viewport()->size() - QSize(1, 0);
        const int split = area.height() / 2 - IconRowHeight;
        OpenAt(project, WindowKind::Text, QRect(0, 0, area.width(), split));
        OpenAt(project, WindowKind::Trend,
               QRect(0, split + 1, area.width(), area.height() - IconRowHeight - split - 1));
    } else if (windows.text || windows.trend) {
        OpenAt(project, windows.text ? WindowKind::Text : WindowKind::Trend, std::nullopt);
    }
    if (windows.thermal)
        OpenLiveImageWindow(project, true);
}

void MeasurementWindows::OpenCentredTextWindow(CProject& project, double share)
{
    const QRect area = TheMDIClient()->viewport()->rect();
    QRect placement(QPoint(), area.size() * share);
    placement.moveCenter(area.center());
    OpenAt(project, WindowKind::Text, placement);
}

void MeasurementWindows::SetStatusText(const QString& text, unsigned colour)
{
    if (text.isEmpty())
        m_statusBar.ClearStatusText();
    else
        m_statusBar.SetStatusText(text, colour);
}
