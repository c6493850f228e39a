#include "toolkit/paint/chart/trace_batch.h"

#include "toolkit/paint/qt_geometry.h"

void TraceBatch::Pending::StartRun(int x, int top, int bottom)
{
    CloseRun();
    hasRun = true;
    runX = x;
    runTop = top;
    runBottom = bottom;
}

void TraceBatch::Pending::CloseRun()
{
    if (hasRun)
        lines.emplace_back(runX, runTop, runX, runBottom);
    hasRun = false;
}

TraceBatch::Pending& TraceBatch::BringToFront(Style style)
{
    auto found = std::ranges::find(m_pending, style, &Pending::style);
    if (found == m_pending.end())
        found = m_pending.insert(found, Pending{.style = style});
    if (found != m_pending.begin())
        std::iter_swap(found, m_pending.begin());
    return m_pending.front();
}

void TraceBatch::AddDots(Style style, std::span<const QLine> rows)
{
    PendingFor(style);
    for (const QLine& row : rows) {
        for (int y = row.y1(); y <= row.y2(); ++y) {
            for (int x = row.x1(); x <= row.x2(); ++x)
                AddDot(style, {x, y});
        }
    }
}

void TraceBatch::Flush(QPainter& painter)
{
    for (Pending& pending : m_pending) {
        pending.CloseRun();
        const QColor color = ToQColor(pending.style.color);
        if (!pending.lines.empty()) {
            painter.setPen(pending.style.pen ? *pending.style.pen : QPen(color));
            painter.drawLines(pending.lines.data(), static_cast<int>(pending.lines.size()));
            pending.lines.clear();
        }
        if (!pending.dots.empty()) {
            painter.setPen(color);
            painter.drawPoints(pending.dots.data(), static_cast<int>(pending.dots.size()));
            pending.dots.clear();
        }
    }
}
