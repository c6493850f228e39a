#pragma once

#include "common/time/time_value.h"
#include "engine/settings/schedule_info.h"

#include <functional>
#include <optional>
#include <vector>

class CProject;

/// A scheduled report whose time has come.
struct DueReport {
    int index = 0;
    std::optional<ScheduleKind> period; ///< of the fixed point that fired; none: since the last report
    TimeValue lastReportTime = 0;
    TimeValue end = 0; ///< of what it reports
};

/// The period of an analysis that holds a given time.
struct AnalysisPeriod {
    QString name;
    int number = 0;
    TimeValue start = 0;
};

/// Keeps the data points of a project's consumption analyses. Unconnected, none are computed, and their file is left
/// alone. Any thread, except for the timer.
class ResourceAnalyses {
public:
    virtual ~ResourceAnalyses() = default;

    virtual void LoadRADataPoints(CProject&) {}
    /// Writes them if they have changed.
    virtual void SaveRADataPoints(CProject&) {}
    /// Recorded data of this range has changed: the points that touch it are dropped, and the rest saved.
    virtual void InvalidateRADataPoints(CProject&, TimeValue /*from*/, TimeValue /*to*/) {}
    /// Gives the new number of each channel; 0 for a removed one. GUI thread.
    virtual void RenumberAnalysisChannels(CProject&, const std::function<int(int number)>&) {}
    /// GUI thread, on every tick.
    virtual void RunResourceAnalysisTimer(CProject&) {}

    /// Asks the schedules of the reports that are enabled and have an output. Both run under `history.lock`.
    virtual std::vector<DueReport> TakeDueReports(CProject&, TimeValue /*now*/) { return {}; }
    virtual void ResetReportSchedules(CProject&, TimeValue) {}
    /// After the settings were taken. With `wholeLists` the analyses get bars of their own; else analyses and reports
    /// stay, and take the channels of the source's. GUI thread.
    virtual void TakeOverAnalyses(CProject&, const CProject& /*source*/, bool /*wholeLists*/) {}
    /// Whether a report of the project is printed by itself.
    virtual bool HasAutomaticReport(const CProject&) { return false; }
    /// One for each analysis of the project. GUI thread.
    virtual std::vector<AnalysisPeriod> ComputeRAPeriods(CProject&, TimeValue /*end*/) { return {}; }
    virtual void LoadResourceCosts() {}
};
