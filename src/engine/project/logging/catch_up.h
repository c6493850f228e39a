#pragma once

#include "common/time/calendar.h"
#include "engine/project/logging/logging_means.h"

#include <QUuid>

#include <functional>
#include <map>
#include <stop_token>

/// Has the runs that are under way end early and begin anew later. For whoever is about to replace a configuration:
/// after that, the values would go under the names of other channels.
void InterruptCatchUps();

/// Gives a service what it has missed, as means of the recorded data: its outages, filled gaps, and the ranges that
/// users ask for. Only that service's thread uses it.
class CatchUp {
public:
    /// Takes one row. False when that did not get through, which leaves it pending.
    using Sender = std::function<bool(const MeanRow&)>;

    explicit CatchUp(LoggingService service) : m_service(service) {}

    /// Call it before the projects have their turns.
    void BeginPass();
    /// A row of the running measurement has got through. What follows it is all that an outage can miss.
    void NoteRow(const CProject& project, TimeValue time);
    /// What the project has measured since that row, or else since its turn in the pass before, does not get through.
    /// Call it in every pass of the outage, which is how a clock that is set back meanwhile is noticed.
    void BeginOutage(CProject& project, TimeValue time);
    bool HasOutage(const QUuid& project) const { return m_outages.contains(project); }
    /// Makes the outage a pending range. False when there was none. `dueRow` is then left out, and the range ends with
    /// it, where the next row of the measurement begins.
    bool EndOutage(CProject& project, std::optional<TimeValue> dueRow);
    /// Once a minute, for a power cut in the midst of one. Call it in every pass.
    void KeepOutages(const std::stop_token& stop);

    /// One of the projects with a pending range that `canServe`. They take turns. Null for none.
    std::shared_ptr<CProject> NextProject(const std::function<bool(const CProject&)>& canServe);
    /// Sends the pending range for twenty seconds at most; the rest stays pending, as does a range without a readable
    /// file. `describe` runs first, on the GUI thread, and sees the channels that the rows are of.
    void SendPending(CProject& project, const std::stop_token& stop, const std::function<void()>& describe,
                     const Sender& send) const;

private:
    struct Outage {
        TimeRange range;
        bool isClockSetBack = false;
    };

    LoggingService m_service;
    // By project.
    std::map<QUuid, Outage> m_outages;
    std::map<QUuid, TimeValue> m_latestRows;
    std::size_t m_turn = 0;
    double m_keptAt = 0; ///< on the steady clock
    std::optional<TimeValue> m_pass;
    std::optional<TimeValue> m_formerPass; ///< a silent server may have held up all projects since
};
