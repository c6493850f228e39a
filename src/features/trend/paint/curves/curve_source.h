#pragma once

#include <chrono>
#include <memory>

class QPainter;
struct GraphState;

/// Feeds the scans of a trend to the curve painter, a stretch at a time. It is good for one configuration of the
/// charts. GUI thread.
class CurveSource {
public:
    using Clock = std::chrono::steady_clock;

    enum class Result {
        Unchanged, ///< there was nothing to draw
        Done,
        More,        ///< the time is up
        NeedsRedraw, ///< the x axis was changed, and the charts must be configured again
    };

    virtual ~CurveSource() = default;

    virtual Result Draw(QPainter& painter, Clock::time_point deadline) = 0;
    /// Passes over the scans that are left.
    virtual void SkipToEnd() = 0;
    /// 0 to 100.
    virtual int Progress() const = 0;
};

/// The files of an offline trend.
std::unique_ptr<CurveSource> MakeRecordedSource(GraphState& state);
/// The scan history of a running project. After `Done`, a further call draws the scans that have arrived since.
std::unique_ptr<CurveSource> MakeOnlineSource(GraphState& state);
