#pragma once

#include "common/time/time_value.h"
#include "engine/devices/table/device_table.h"

#include <QUuid>

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

class CProject;

using RunningProjectList = std::vector<std::shared_ptr<CProject>>;

/// The measurement engine's shared state: the running projects, the published clock, and the means by which other
/// threads hold the measurement thread off. Any thread. Its operations are in project_control.h and device_control.h;
/// `EngineServices` runs its threads.
class ZEL {
public:
    /// In the order in which they were added. The snapshot never changes and keeps its projects alive.
    std::shared_ptr<const RunningProjectList> RunningProjects() const;
    int GetProjectCount() const;
    std::shared_ptr<CProject> FindRunningProject(const QUuid& guid) const;
    /// For `AddProject` and `RemoveProject` only.
    void AppendRunningProject(CProject& project);
    void EraseRunningProject(const CProject& project);
    /// Records the addresses of the running projects for a crash report.
    void DumpRunningProjects() const;

    /// The clock of the current pass; between two passes and while no measurement thread has run, the program clock.
    TimeValue PublishedClock() const;

    /// While it grows, every project has its scans when they are due.
    unsigned FullPasses() const { return m_fullPasses; }

    /// Keeps the measurement thread between two passes; calls nest. Waits five seconds at most for a pass to end.
    /// Prefer `MeasurementPause`.
    void SuspendDAThread();
    void ResumeDAThread();
    /// Keeps it off one project, after the scan in progress; calls nest. Prefer `ProjectLock`.
    void LockProject(CProject& project);
    void UnlockProject(CProject& project);
    /// Returns once the thread has seen the flags of the project as they are now.
    void WaitUntilProjectLeft(const CProject& project) const;
    /// Waits for something that a pass brings about. Gives up at once where no other thread runs passes.
    bool WaitForMeasurement(const std::function<bool()>& condition, double seconds) const;
    /// Waits for the end of the project's scan in progress, but not long for a device that is lent: a dialogue or
    /// script can keep it for good, and may be what the caller interrupted.
    void WaitForScanEnd(const CProject& project, double seconds) const;

    /// Some running project is started or stopped by a digital input.
    std::atomic<bool> externalControl = false;
    /// By device index: its last poll brought no data, so the next good one is a recovery.
    std::array<std::atomic<bool>, MaxDevices> recoveryDue{};
    /// By device index: the instrument may have been set up anew and has not told its channels since, so that its
    /// readings have no known scale.
    std::array<std::atomic<bool>, MaxDevices> channelsUnknown{};
    /// Above 0 while a project is being added.
    std::atomic<int> addingCount = 0;
    /// The program is ending or restarting: projects that stop keep their start times and recovery files.
    std::atomic<bool> keepStartTimes = false;

    // For the measurement thread.
    void SetThreadRunning(bool running) { m_threadRunning = running; }
    /// 0 goes back to the program clock.
    void PublishClock(TimeValue clock);
    /// No pass comes before that time, unless one is asked for. The clock goes on meanwhile.
    void RestUntil(TimeValue time) { m_restEnd = time; }
    /// False while the thread is suspended.
    bool BeginPass();
    void EndPass();
    bool IsSuspended() const { return m_suspendCount > 0; }
    /// A driver has blocked for longer than `SuspendDAThread` waits: what this pass had set out to do may be void.
    bool IsPassOvertaken() const { return m_passOvertaken; }
    /// The pass was kept off none of the projects.
    void CountFullPass() { ++m_fullPasses; }

private:
    friend class ProjectVisit;

    mutable std::mutex m_projectListLock;
    std::shared_ptr<const RunningProjectList> m_projects = std::make_shared<const RunningProjectList>();
    std::map<const CProject*, int> m_lockDepths; ///< under the same lock

    std::atomic<TimeValue> m_publishedClock = 0;
    std::atomic<TimeValue> m_restEnd = 0; ///< 0 during a pass
    std::atomic<int> m_suspendCount = 0;
    std::atomic<bool> m_threadRunning = false;
    std::atomic<bool> m_threadBusy = false;
    std::atomic<bool> m_passOvertaken = false;
    std::atomic<unsigned> m_fullPasses = 0;
    std::atomic<const CProject*> m_visitedProject = nullptr;
};

ZEL& TheEngine();

/// The measurement thread's turn with a project. False for one that is not measuring or is locked: leave it alone.
class ProjectVisit {
public:
    explicit ProjectVisit(const CProject& project);
    ~ProjectVisit();
    ProjectVisit(const ProjectVisit&) = delete;
    ProjectVisit& operator=(const ProjectVisit&) = delete;

    explicit operator bool() const { return m_allowed; }

private:
    bool m_allowed;
};
