#include "engine/project/saving/save_manager.h"

#include "common/files/lost_drives.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/painted_waits.h"
#include "common/system/pass_thread.h"
#include "common/system/work_rest.h"
#include "common/time/clock.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/saving/save_worker.h"
#include "engine/settings/messages/messages.h"
#include "platform/process.h"
#include "platform/stop_signal.h"
#include "platform/wait_turns.h"

#include <QScopeGuard>

#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr auto Pause = 100ms;
constexpr auto BusyPause = 20ms;
/// Without requests; what has its own time, such as the way back from the alternative directory, is looked at then.
constexpr auto LongestRest = 5s;
constexpr std::size_t BusyFromRequests = 10;
constexpr int PollMilliseconds = 20;
constexpr auto WaitPause = 1ms;
constexpr double FlushPatienceSeconds = 20;
/// The system kills a service that has not ended after half a minute. A drive that is silent seldom comes back soon.
constexpr double ShortPatienceSeconds = 5;
/// Beyond one pass for each request, for the messages that their failures cause.
constexpr std::size_t ExtraDrainPasses = 20;

/// The drive has not answered the save thread, and the system will not wait for it.
bool IsHopelessAtEnd(const CProject& project)
{
    return platform::IsStopRequested() && project.saving.writeError == WriteErrorState::Reported &&
           AskDriveOf(project.files.path) == DriveAnswer::None;
}

} // namespace

struct SaveManager::State {
    bool Admit(const SaveInfo& request);
    void TakeIn();
    bool RunPass(const std::atomic<int>& othersWaiting);
    void Loop(SaveManager& manager, const std::stop_token& stop);
    void AwaitProgress() const;

    PendingSaves pending;
    AlternativeSaving alternative;
    std::atomic<std::size_t> memoryLimit = DefaultMemoryLimit;
    std::atomic<bool> lowOnMemory = false;

    std::recursive_mutex queueLock; ///< Taken before `incomingLock`.
    std::atomic<int> waiting = 0;   ///< for that lock
    SaveWorker worker{pending, alternative};

    std::mutex incomingLock;
    SaveQueue incoming;
    WorkRest rest;

    std::atomic<bool> running = false;
    std::jthread thread;
};

/// Replaceable requests never pile up, and the message about a loss is one of them.
bool SaveManager::State::Admit(const SaveInfo& request)
{
    if (request.flags.Has(SaveFlag::Replaceable) || request.kind == SaveKind::DeleteFile)
        return true;
    const std::size_t waiting = pending.Bytes();
    if (waiting + static_cast<std::size_t>(request.data.size()) <= memoryLimit) {
        if (waiting <= memoryLimit / 2)
            lowOnMemory = false;
        return true;
    }
    if (request.kind == SaveKind::ProjectData && request.project)
        pending.NoteLoss(request.project->settings.guid);
    if (!request.copyOf.isNull())
        pending.NoteMissingValues(request.copyOf);
    if (!lowOnMemory.exchange(true)) {
        WriteLogLine(Format("SaveManager::SaveData: out of memory, data are lost from %s on", request.path));
        AddDeviceMessage(MessageKind::NotEnoughMemory, request.path);
    }
    return false;
}

/// Under the queue lock. Senders wait only for the splice, not for the merging.
void SaveManager::State::TakeIn()
{
    SaveQueue taken;
    {
        const std::scoped_lock lock(incomingLock);
        taken.splice(taken.end(), incoming);
    }
    if (!Guarded("SaveThread error CS2", [&] { worker.TakeIn(taken); })) {
        const std::scoped_lock lock(incomingLock);
        incoming.splice(incoming.begin(), taken);
    }
}

/// Under the queue lock.
bool SaveManager::State::RunPass(const std::atomic<int>& othersWaiting)
{
    worker.RunPass(othersWaiting);
    TakeIn();
    return pending.Count() > 0 || worker.HasUntendedProjects();
}

void SaveManager::State::Loop(SaveManager& manager, const std::stop_token& stop)
{
    platform::SetThreadName("SaveThread");
    platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
    WriteTrace(QString::number(platform::ThreadId()), "SaveThreadID", TraceFlag::Always);
    const auto hasRequests = [this] { return pending.Count() > 0; };
    while (!stop.stop_requested()) {
        // The pause lets requests gather, so that many scans make one write.
        if (manager.RunPass())
            PauseUnlessStopped(stop, pending.Count() >= BusyFromRequests ? BusyPause : Pause);
        else
            rest.Wait(stop, LongestRest, hasRequests);
    }
}

void SaveManager::State::AwaitProgress() const
{
    const bool isShort = platform::IsStopRequested() || worker.HasMetSilence();
    const double patience = isShort ? ShortPatienceSeconds : FlushPatienceSeconds;
    std::size_t count = 0;
    double lastChange = 0;
    while (const std::size_t now = pending.CountWrites()) {
        if (std::exchange(count, now) != now)
            lastChange = GetPerformanceSeconds();
        else if (GetPerformanceSeconds() - lastChange > patience)
            return;
        SleepMilliseconds(PollMilliseconds);
    }
}

SaveManager::SaveManager() : m_state(std::make_unique<State>()) {}

SaveManager::~SaveManager()
{
    m_state->thread = {};
}

void SaveManager::Start()
{
    if (m_state->running.exchange(true))
        return;
    m_state->worker.Syncer().Start();
    m_state->thread = std::jthread([this](const std::stop_token& stop) {
        m_state->alternative.ResumeAuditFallback();
        m_state->Loop(*this, stop);
    });
}

bool SaveManager::FlushAndStop()
{
    if (m_state->running) {
        m_state->AwaitProgress();
        m_state->thread = {};
        m_state->running = false;
    }
    const std::scoped_lock lock(*this);
    m_state->worker.SetShuttingDown(true);
    const bool written = Drain();
    m_state->worker.SetShuttingDown(false);
    m_state->worker.Syncer().Stop();
    return written;
}

bool SaveManager::RunPass()
{
    const std::scoped_lock lock(*this);
    return m_state->RunPass(m_state->waiting);
}

bool SaveManager::Drain()
{
    const std::scoped_lock lock(*this);
    const std::atomic<int> nobody = 0; // Whoever waits does so for the end of this.
    const SaveWorker& worker = m_state->worker;
    const std::uint64_t lostBefore = worker.LostCount();
    m_state->TakeIn();
    for (std::size_t passes = PendingCount() + ExtraDrainPasses; passes > 0; --passes) {
        const std::uint64_t progress = worker.Progress();
        m_state->RunPass(nobody);
        if (PendingCount() == 0 || worker.Progress() == progress)
            break;
    }
    return PendingCount() == 0 && worker.LostCount() == lostBefore;
}

void SaveManager::SaveData(SaveInfo request)
{
    const QString path = request.path;
    try {
        if (!m_state->Admit(request))
            return;
        SaveQueue one;
        const QueuedSave& queued = one.emplace_back(std::move(request), m_state->pending);
        std::unique_lock lock(m_state->incomingLock);
        // While a write hangs nothing is taken in, so these are replaced here already.
        if (queued.flags.Has(SaveFlag::Replaceable))
            TakeInRequest(m_state->incoming, one);
        else
            m_state->incoming.splice(m_state->incoming.end(), one);
        lock.unlock();
        m_state->rest.End();
    } catch (...) {
        WriteLogLine(Format("SaveManager::SaveData %s", path));
    }
}

bool SaveManager::HasPendingSave(const CProject& project, SaveKind kind)
{
    return m_state->pending.Has(project.settings.guid, kind);
}

std::uint64_t SaveManager::SaveMark()
{
    return m_state->pending.LastNumber();
}

bool SaveManager::HasPendingSave(const CProject& project, SaveKind kind, std::uint64_t upToMark)
{
    return m_state->pending.HasUpTo(project.settings.guid, kind, upToMark);
}

bool SaveManager::TakeDataLoss(const CProject& project)
{
    return m_state->pending.TakeLoss(project.settings.guid);
}

bool SaveManager::TakeMissingValues(const CProject& project)
{
    return m_state->pending.TakeMissingValues(project.settings.guid);
}

bool SaveManager::WaitForProjectSaved(const CProject& project, double seconds)
{
    const auto isSaved = [&] {
        return !HasPendingSave(project, SaveKind::ProjectData) && !HasPendingSave(project, SaveKind::ThermalImages);
    };
    if (!m_state->running && !isSaved()) {
        Drain();
        return isSaved();
    }
    for (const double start = GetPerformanceSeconds(); !isSaved(); SleepMilliseconds(PollMilliseconds)) {
        if (GetPerformanceSeconds() - start > seconds || IsHopelessAtEnd(project))
            return false;
    }
    return true;
}

bool SaveManager::ResolveFailedSaves(CProject& project)
{
    std::unique_lock lock(*this);
    const bool wasAway = project.saving.inAlternativeFolder;
    m_state->TakeIn();
    const bool failing = m_state->worker.ResolveFailedSaves(project);
    const bool moved = project.saving.inAlternativeFolder && !wasAway;
    lock.unlock();
    // No later write renews the list of a project that stops. The scan takes `DataFileLock`, which comes before this
    // lock.
    if (moved)
        ScanAutoFiles(project, {.progress = true});
    return failing;
}

std::int64_t SaveManager::WrittenLength(const QString& dataFile)
{
    const std::scoped_lock lock(*this);
    return m_state->worker.WrittenLength(dataFile);
}

void SaveManager::NoteLength(const QString& dataFile)
{
    const std::scoped_lock lock(*this);
    m_state->worker.NoteLength(dataFile);
}

void SaveManager::DeleteReplacedFile(const QString& path)
{
    const std::scoped_lock lock(*this);
    m_state->TakeIn();
    m_state->worker.DeleteReplaced(path, true);
}

void SaveManager::GiveUpSecondCopy(const CProject& project)
{
    const std::scoped_lock lock(*this);
    m_state->TakeIn();
    m_state->worker.GiveUpSecondCopy(project);
}

void SaveManager::lock()
{
    if (m_state->queueLock.try_lock())
        return;
    ++m_state->waiting;
    const auto endWait = qScopeGuard([this] { --m_state->waiting; });
    if (const PaintedWaits waits; platform::HasWaitTurn()) {
        for (; !m_state->queueLock.try_lock(); std::this_thread::sleep_for(WaitPause))
            platform::TakeWaitTurn();
    } else {
        m_state->queueLock.lock();
    }
}

void SaveManager::unlock()
{
    m_state->queueLock.unlock();
}

bool SaveManager::IsAuditFallback() const
{
    return m_state->alternative.IsAuditFallback();
}

void SaveManager::SetAuditFallback(bool on)
{
    m_state->alternative.SetAuditFallback(on);
}

bool SaveManager::TestAlternativeDirectory()
{
    return m_state->alternative.TestDirectory();
}

bool SaveManager::CanUseAlternativeDirectory() const
{
    return m_state->alternative.IsUsable();
}

std::size_t SaveManager::PendingCount()
{
    return m_state->pending.Count();
}

void SaveManager::SetMemoryLimit(std::size_t bytes)
{
    m_state->memoryLimit = bytes;
}

SaveManager& TheSaveManager()
{
    static SaveManager manager;
    return manager;
}
