#include "toolkit/paint/chart/trace_batch.h"

#include "toolkit/paint/qt_geometry.h"

namespace {

bool AddsNothing(const QLine& slope, const QLine& left, const QLine& right)
{
    const auto [top, bottom] = std::minmax({slope.y1(), slope.y2()});
    return slope.x1() == left.x1() && slope.x2() == right.x1() && std::abs(slope.dx()) == 1 &&
           top >= std::max(left.y1(), right.y1()) && bottom <= std::min(left.y2(), right.y2());
}

} // namespace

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
    if (!std::exchange(hasRun, false))
        return;
    const QLine run(runX, runTop, runX, runBottom);
    if (slopeToRun && style.HasThinPen() && AddsNothing(lines[*slopeToRun], previousRun, run))
        lines[*slopeToRun] = run;
    else
        lines.push_back(run);
    previousRun = run;
    slopeToRun = std::exchange(slopeFromRun, std::nullopt);
}

TraceBatch::Pending& TraceBatch::FindPending(Style style)
{
    auto found = std::ranges::find(m_pending, style, &Pending::style);
    if (found == m_pending.end()) {
        const auto layerOf = [](const Pending& pending) { return pending.style.layer; };
        found = m_pending.insert(std::ranges::upper_bound(m_pending, style.layer, {}, layerOf), {.style = style});
    }
    m_latest = found - m_pending.begin();
    return *found;
}

void TraceBatch::AddDots(Style style, std::span<const QLine> rows)
{
    for (const QLine& row : rows) {
        for (int y = row.y1(); y <= row.y2(); ++y) {
            for (int x = row.x1(); x <= row.x2(); ++x)
                AddDot(style, {x, y});
        }
    }
}
