#pragma once

#include "common/geometry/color.h"

#include <QLine>
#include <QPainter>

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

/// Gathers the lines and dots of one curve in one chart, so that they are drawn with a few calls. All that falls into
/// one pixel column becomes one vertical run, which covers the same pixels as the single segments would. A line between
/// neighbouring runs that both reach as far as it does adds none, and is left out.
class TraceBatch {
public:
    /// How a piece is drawn: lines with the pen, or in the colour without one; dots in the colour.
    struct Style {
        const QPen* pen = nullptr;
        Color color = 0;
        int layer = 0; ///< the higher is drawn above the others

        bool HasThinPen() const { return !pen || IsThin(*pen); }
        bool operator==(const Style&) const = default;
    };

    /// Its lines cover single pixels, and all that they pass.
    static bool IsThin(const QPen& pen) { return pen.widthF() <= 1 && pen.style() == Qt::SolidLine; }

    void AddLine(Style style, QPoint from, QPoint to)
    {
        Pending& pending = PendingFor(style);
        if (from.x() == to.x())
            pending.AddRun(to.x(), std::min(from.y(), to.y()), std::max(from.y(), to.y()));
        else
            pending.AddSlope(from, to);
    }

    void AddDot(Style style, QPoint at)
    {
        std::vector<QPoint>& dots = PendingFor(style).dots;
        if (dots.empty() || dots.back() != at)
            dots.push_back(at);
    }

    void AddLines(Style style, std::span<const QLine> lines)
    {
        for (const QLine& line : lines)
            AddLine(style, line.p1(), line.p2());
    }
    /// Vertical runs of one column. They stay apart even if they overlap, since a broken pen shows it.
    void AddRuns(Style style, std::span<const QLine> runs)
    {
        Pending& pending = PendingFor(style);
        for (const QLine& run : runs) {
            if (&run == &runs.front())
                pending.AddRun(run.x1(), run.y1(), run.y2());
            else
                pending.StartRun(run.x1(), run.y1(), run.y2());
        }
    }
    /// Dots on all pixels of these horizontal or vertical lines.
    void AddDots(Style style, std::span<const QLine> rows);

    /// Gives what was gathered to `draw`, the lowest style first, and keeps the memory for more. The last run may still
    /// grow, and stays unless this is the end.
    template <typename Draw>
    void Take(bool atEnd, Draw draw)
    {
        for (Pending& pending : m_pending) {
            if (atEnd)
                pending.CloseRun();
            if (!pending.lines.empty() || !pending.dots.empty())
                draw(pending.style, std::span<const QLine>(pending.lines), std::span<const QPoint>(pending.dots));
            pending.Clear();
        }
    }

private:
    struct Pending {
        Style style;
        bool hasRun = false;
        int runX = 0;
        int runTop = 0;
        int runBottom = 0;
        QLine previousRun;
        std::optional<std::size_t> slopeToRun;   ///< the line from the previous run to this one
        std::optional<std::size_t> slopeFromRun; ///< the line that leaves this run
        std::vector<QLine> lines;
        std::vector<QPoint> dots;

        void AddRun(int x, int top, int bottom)
        {
            if (hasRun && x == runX && top <= runBottom && bottom >= runTop) {
                runTop = std::min(runTop, top);
                runBottom = std::max(runBottom, bottom);
            } else {
                StartRun(x, top, bottom);
            }
        }
        void AddSlope(QPoint from, QPoint to)
        {
            if (hasRun && from.x() == runX)
                slopeFromRun = lines.size();
            lines.emplace_back(from, to);
        }
        void StartRun(int x, int top, int bottom);
        void CloseRun();
        void Clear()
        {
            lines.clear();
            dots.clear();
            slopeToRun.reset();
            slopeFromRun.reset();
        }
    };

    Pending& PendingFor(Style style)
    {
        const bool same = m_latest < m_pending.size() && m_pending[m_latest].style == style;
        return same ? m_pending[m_latest] : FindPending(style);
    }
    Pending& FindPending(Style style);

    std::vector<Pending> m_pending; ///< one for each style met, the lowest first
    std::size_t m_latest = 0;
};
