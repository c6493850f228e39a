#include "engine/acquisition/engine/zel.h"

#include "common/log/log.h"
#include "common/log/memory_dump.h"
#include "common/system/measurement_rest.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/project/model/project.h"

#include <algorithm>

namespace {

constexpr int SuspensionTraceCategory = 8888;
constexpr double HoldOffSeconds = 5;
constexpr double LentDeviceSeconds = 2;

/// Project code that runs inside a pass may ask for the thread to be held off, and must not wait for itself.
thread_local bool isInsidePass = false;

} // namespace

ZEL& TheEngine()
{
    // Never destroyed: a measurement thread that was abandoned in a driver may still come back to it.
    static ZEL& engine = *new ZEL;
    return engine;
}

std::shared_ptr<const RunningProjectList> ZEL::RunningProjects() const
{
    const std::scoped_lock lock(m_projectListLock);
    return m_projects;
}

int ZEL::GetProjectCount() const
{
    return static_cast<int>(RunningProjects()->size());
}

std::shared_ptr<CProject> ZEL::FindRunningProject(const QUuid& guid) const
{
    const auto projects = RunningProjects();
    const auto found =
        std::ranges::find_if(*projects, [&guid](const auto& project) { return project->settings.guid == guid; });
    return found != projects->end() ? *found : nullptr;
}

void ZEL::AppendRunningProject(CProject& project)
{
    const std::scoped_lock lock(m_projectListLock);
    RunningProjectList projects = *m_projects;
    projects.push_back(project.shared_from_this());
    m_projects = std::make_shared<const RunningProjectList>(std::move(projects));
}

void ZEL::EraseRunningProject(const CProject& project)
{
    // Outlives the lock, so that no project is destroyed under it.
    const auto previous = RunningProjects();
    const std::scoped_lock lock(m_projectListLock);
    RunningProjectList projects = *m_projects;
    std::erase_if(projects, [&project](const auto& running) { return running.get() == &project; });
    m_projects = std::make_shared<const RunningProjectList>(std::move(projects));
}

void ZEL::DumpRunningProjects() const
{
    const auto projects = RunningProjects();
    std::vector<std::uintptr_t> addresses;
    for (const auto& project : *projects)
        addresses.push_back(reinterpret_cast<std::uintptr_t>(project.get()));
    constexpr int Width = sizeof(std::uintptr_t);
    TraceDump({reinterpret_cast<const char*>(addresses.data()), std::ssize(addresses) * Width},
              {.elementWidth = Width});
}

TimeValue ZEL::PublishedClock() const
{
    // In the reverse order of PublishClock, or the clock could step back as a rest ends.
    const TimeValue restEnd = m_restEnd;
    const TimeValue clock = m_publishedClock;
    if (clock == 0)
        return GetLocalTimeSeconds();
    return restEnd > clock ? std::clamp(GetLocalTimeSeconds(), clock, restEnd) : clock;
}

void ZEL::PublishClock(TimeValue clock)
{
    m_publishedClock = clock;
    m_restEnd = 0;
}

bool ZEL::WaitForMeasurement(const std::function<bool()>& condition, double seconds) const
{
    const double start = GetPerformanceSeconds();
    while (!condition()) {
        if (isInsidePass || !m_threadRunning || GetPerformanceSeconds() - start >= seconds)
            return false;
        WakeMeasurement();
        SleepMilliseconds(1);
    }
    return true;
}

void ZEL::WaitForScanEnd(const CProject& project, double seconds) const
{
    std::optional<double> heldUpSince;
    const auto isOver = [&] {
        if (!project.run.state.Has(RunState::Polling) || !IsScanUnderWay(project))
            return true;
        const double now = GetPerformanceSeconds();
        heldUpSince = IsScanHeldUp(project) ? heldUpSince.value_or(now) : std::optional<double>();
        return heldUpSince && now - *heldUpSince >= LentDeviceSeconds;
    };
    WaitForMeasurement(isOver, seconds);
}

void ZEL::SuspendDAThread()
{
    ++m_suspendCount;
    if (!WaitForMeasurement([this] { return !m_threadBusy; }, HoldOffSeconds) && !isInsidePass)
        m_passOvertaken = true;
    TraceCategory(SuspensionTraceCategory, QStringLiteral("SuspendDAThread"));
}

void ZEL::ResumeDAThread()
{
    int count = m_suspendCount;
    while (count > 0 && !m_suspendCount.compare_exchange_weak(count, count - 1)) {
    }
    WakeMeasurement();
    TraceCategory(SuspensionTraceCategory, QStringLiteral("ResumeDAThread"));
}

bool ZEL::BeginPass()
{
    m_passOvertaken = false;
    // Busy first and the count second, the reverse of SuspendDAThread: one of the two always sees the other.
    m_threadBusy = true;
    if (IsSuspended()) {
        m_threadBusy = false;
        return false;
    }
    isInsidePass = true;
    return true;
}

void ZEL::EndPass()
{
    isInsidePass = false;
    m_threadBusy = false;
}

void ZEL::WaitUntilProjectLeft(const CProject& project) const
{
    WaitForMeasurement([&] { return m_visitedProject != &project; }, HoldOffSeconds);
}

void ZEL::LockProject(CProject& project)
{
    {
        const std::scoped_lock lock(m_projectListLock);
        if (++m_lockDepths[&project] > 1)
            return;
    }
    AtomicFlags<RunState>& state = project.run.state;
    const auto isScanning = [&project] { return IsScanUnderWay(project) && !IsScanHeldUp(project); };
    WaitForMeasurement([&] { return !isScanning(); }, HoldOffSeconds);
    state.Set(RunState::Locked);
    WaitUntilProjectLeft(project);
    if (!state.Has(RunState::ScanInProgress))
        return;
    SuspendDAThread();
    // A scan that waits for a file or a borrowed device has no answer to lose, and must not hold up other projects.
    if (isScanning())
        state.Set(RunState::LockSuspendedThread);
    else
        ResumeDAThread();
}

void ZEL::UnlockProject(CProject& project)
{
    {
        const std::scoped_lock lock(m_projectListLock);
        if (--m_lockDepths[&project] > 0)
            return;
        m_lockDepths.erase(&project);
    }
    if (project.run.state.Take(RunState::LockSuspendedThread))
        ResumeDAThread();
    project.run.state.Clear(RunState::Locked);
    WakeMeasurement();
}

ProjectVisit::ProjectVisit(const CProject& project)
{
    // Announced before the flags are read, the reverse of LockProject.
    TheEngine().m_visitedProject = &project;
    const Flags<RunState> state = project.run.state.Load();
    m_allowed = state.Has(RunState::Measuring) && !state.Has(RunState::Locked);
}

ProjectVisit::~ProjectVisit()
{
    TheEngine().m_visitedProject = nullptr;
}
