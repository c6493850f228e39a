#pragma once

#include "common/time/time_value.h"

class CProject;

/// Keeps the data points of a project's consumption analyses. Unconnected, none are computed, and their file is left
/// alone. Any thread, except for the timer.
class ResourceAnalyses {
public:
    virtual ~ResourceAnalyses() = default;

    virtual void LoadRADataPoints(CProject&) {}
    /// Writes them if they have changed.
    virtual void SaveRADataPoints(CProject&) {}
    /// Recorded data of this range has changed: the points that touch it are marked for recomputation and saved.
    virtual void InvalidateRADataPoints(CProject&, TimeValue /*from*/, TimeValue /*to*/) {}
    /// Channels were inserted at this 0-based position, or with a negative delta removed there. GUI thread.
    virtual void ShiftAnalysisChannels(CProject&, int /*position*/, int /*delta*/) {}
    /// GUI thread, on every tick.
    virtual void RunResourceAnalysisTimer(CProject&) {}
};
