#include "engine/project/saving/save_manager.h"

#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/painted_waits.h"
#include "common/system/pass_thread.h"
#include "common/system/work_rest.h"
#include "common/time/clock.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/saving/save_worker.h"
#include "engine/settings/messages/messages.h"
#include "platform/drive.h"
#include "platform/mounted_drives.h"
#include "platform/process.h"
#include "platform/stop_signal.h"
#include "platform/wait_turns.h"

#include <QScopeGuard>

#include <algorithm>
#include <array>
#include <future>
#include <map>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr auto Pause = 100ms;
constexpr auto BusyPause = 20ms;
/// Of a thread without requests. Then it looks at what has a time of its own, such as the way back from the alternative
/// directory.
constexpr auto LongestRest = 5s;
constexpr std::size_t BusyFromRequests = 10;
constexpr int PollMilliseconds = 20;
constexpr auto WaitPause = 1ms;
constexpr double FlushPatienceSeconds = 20;
/// The system does not wait long for a service that is to end. A drive that is silent seldom comes back soon.
constexpr double ShortPatienceSeconds = 5;
/// Passes beyond one for each request, for the messages that their failures cause.
constexpr std::size_t ExtraDrainPasses = 20;
constexpr double NoPass = 1e300;

} // namespace

/// The requests for the files of one drive, and the thread that writes them.
class SaveLane {
public:
    SaveLane(platform::Drive* drive, SaveWorker::Surroundings surroundings)
        : m_drive(drive), m_worker(std::move(surroundings), m_syncer)
    {
    }

    void Add(SaveInfo request, PendingSaves& pending);
    void Start();
    void RequestStop() { m_thread.request_stop(); }
    void AwaitEnd() { m_thread = {}; }
    void EndSyncing() { m_syncer.Stop(); }

    /// Under the lock. Returns whether it leaves work.
    bool RunPass(bool yields = true);
    /// Returns whether all is written.
    bool Drain();
    /// Drains for the last time, so that no request is kept waiting.
    bool Finish();
    void TakeIn();
    /// Whether nothing waits here, and nobody works on it now.
    bool IsIdle();
    /// Whether a pass has taken so long that the drive must be a slow one.
    bool IsAtSlowWork() const;

    /// Holds the thread between two writes.
    void lock();
    void unlock()
    {
        --m_holds;
        m_queueLock.unlock();
    }
    /// Whether the calling thread holds it.
    bool IsHeldHere();

    /// Under the lock.
    SaveWorker& Worker() { return m_worker; }

private:
    void Run(const std::stop_token& stop);
    bool HasIncoming();

    platform::Drive* const m_drive;   ///< null for all local disks
    std::recursive_mutex m_queueLock; ///< Taken before `m_incomingLock`.
    int m_holds = 0;                  ///< of the queue lock, under it
    std::atomic<int> m_waiting = 0;   ///< for the queue lock
    FileSyncer m_syncer;
    SaveWorker m_worker;
    std::atomic<double> m_passStart = NoPass; ///< on the steady clock

    std::mutex m_incomingLock;
    SaveQueue m_incoming;
    WorkRest m_rest;
    std::jthread m_thread;
};

namespace {

/// The one that this save thread serves. It holds no other.
thread_local SaveLane* ownLane = nullptr;

/// A project that is in the alternative folder keeps the thread of its home, where its earlier data may still wait.
QString HomeOf(const QString& path, const CProject& project)
{
    const QString home = project.settings.home.path.Get();
    const bool isRelocated = !home.isEmpty() && GetFileDirectory(path) == GetFileDirectory(project.files.path);
    return isRelocated ? home : path;
}

/// A deletion names no project, but must come before the new blocks that the same thread writes to a file of that name.
QString HomeOf(const SaveInfo& request)
{
    if (request.project)
        return HomeOf(request.path, *request.project);
    const bool deletesImages = request.kind == SaveKind::DeleteImages;
    if (request.kind != SaveKind::DeleteFile && !deletesImages)
        return request.path;
    const QString dataFile = QString::fromUtf8(request.data).section(u'/', 0, 0);
    const QString file = deletesImages ? JoinPath(request.path, dataFile) : request.path;
    for (const auto& project : OpenProjects()) {
        const QString home = project->settings.home.path.Get();
        if (!home.isEmpty() && IsFollowUpFileOf(project->files.path.Get(), file))
            return home;
    }
    return request.path;
}

} // namespace

void SaveLane::Add(SaveInfo request, PendingSaves& pending)
{
    SaveQueue one;
    const QueuedSave& queued = one.emplace_back(std::move(request), pending);
    std::unique_lock lock(m_incomingLock);
    // While a write hangs nothing is taken in, so these are replaced here already.
    if (queued.flags.Has(SaveFlag::Replaceable))
        TakeInRequest(m_incoming, one);
    else
        m_incoming.splice(m_incoming.end(), one);
    lock.unlock();
    m_rest.End();
}

void SaveLane::Start()
{
    m_syncer.Start();
    m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void SaveLane::Run(const std::stop_token& stop)
{
    ownLane = this;
    platform::SetThreadName("SaveThread");
    platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
    WriteTrace(QString::number(platform::ThreadId()), "SaveThreadID", TraceFlag::Always);
    m_worker.Resume();
    while (!stop.stop_requested()) {
        std::unique_lock pass(*this);
        const bool leavesWork = RunPass();
        const bool isBusy = m_worker.RequestCount() >= BusyFromRequests;
        pass.unlock();
        // The pause lets requests gather, so that many scans make one write.
        if (leavesWork)
            PauseUnlessStopped(stop, isBusy ? BusyPause : Pause);
        else
            // Whoever holds the lock may have taken in what this was woken for.
            m_rest.Wait(stop, LongestRest, [this] { return !IsIdle(); });
    }
}

/// Under the queue lock. Senders wait only for the splice, not for the merging.
void SaveLane::TakeIn()
{
    SaveQueue taken;
    {
        const std::scoped_lock lock(m_incomingLock);
        taken.splice(taken.end(), m_incoming);
    }
    if (!Guarded("SaveThread error CS2", [&] { m_worker.TakeIn(taken); })) {
        const std::scoped_lock lock(m_incomingLock);
        m_incoming.splice(m_incoming.begin(), taken);
    }
}

bool SaveLane::RunPass(bool yields)
{
    const std::atomic<int> nobody = 0;
    // What has gathered since the last pass goes with what that has left, since a slow drive takes long for each write.
    if (m_worker.RequestCount() > 0)
        TakeIn();
    m_passStart = GetPerformanceSeconds();
    m_worker.RunPass(yields ? m_waiting : nobody);
    m_passStart = NoPass;
    TakeIn();
    return m_worker.RequestCount() > 0 || m_worker.HasUntendedProjects();
}

bool SaveLane::Drain()
{
    const std::scoped_lock lock(*this);
    const std::uint64_t lostBefore = m_worker.LostCount();
    TakeIn();
    for (std::size_t passes = m_worker.RequestCount() + ExtraDrainPasses; passes > 0; --passes) {
        const std::uint64_t progress = m_worker.Progress();
        RunPass(false); // Whoever waits does so for the end of this.
        if (m_worker.RequestCount() == 0 || m_worker.Progress() == progress)
            break;
    }
    return m_worker.RequestCount() == 0 && m_worker.LostCount() == lostBefore;
}

bool SaveLane::Finish()
{
    while (m_drive && !IsIdle() && m_drive->IsSilent() && !m_drive->IsLongSilent())
        std::this_thread::sleep_for(Pause);
    const std::scoped_lock lock(*this);
    m_worker.SetShuttingDown(true);
    const bool written = Drain();
    m_worker.SetShuttingDown(false);
    return written;
}

bool SaveLane::HasIncoming()
{
    const std::scoped_lock lock(m_incomingLock);
    return !m_incoming.empty();
}

bool SaveLane::IsIdle()
{
    const std::unique_lock lock(m_queueLock, std::try_to_lock);
    return lock && m_worker.RequestCount() == 0 && !HasIncoming();
}

bool SaveLane::IsAtSlowWork() const
{
    constexpr double SlowSeconds = 1;
    return GetPerformanceSeconds() - m_passStart > SlowSeconds;
}

bool SaveLane::IsHeldHere()
{
    const std::unique_lock lock(m_queueLock, std::try_to_lock);
    return lock && m_holds > 0;
}

void SaveLane::lock()
{
    const auto noteHold = qScopeGuard([this] { ++m_holds; });
    if (m_queueLock.try_lock())
        return;
    ++m_waiting;
    const auto endWait = qScopeGuard([this] { --m_waiting; });
    if (const PaintedWaits waits; platform::HasWaitTurn()) {
        for (; !m_queueLock.try_lock(); std::this_thread::sleep_for(WaitPause))
            platform::TakeWaitTurn();
    } else {
        m_queueLock.lock();
    }
}

struct SaveManager::State {
    SaveLane& LaneOf(const QString& path);
    SaveLane& LaneOf(const CProject& project) { return LaneOf(HomeOf(project.files.path, project)); }
    /// Those of other drives first, so that nobody waits for them while he holds that of the local disks.
    std::vector<SaveLane*> Lanes();
    bool Serves(const platform::Drive* drive, const QString& path);
    bool Admit(const SaveInfo& request);
    void AwaitProgress();

    PendingSaves pending;
    AlternativeSaving alternative;
    ReplacedFiles replaced;
    WrittenLengths lengths;
    std::atomic<std::size_t> memoryLimit = DefaultMemoryLimit;
    std::atomic<bool> lowOnMemory = false;

    std::mutex lanesLock;
    std::map<const platform::Drive*, SaveLane> lanes; ///< Null is for all local disks.
    std::map<QString, SaveLane*> lanesOfFolders;
    std::atomic<bool> running = false;
};

/// What already waits for a folder's files is written first. So the folder keeps its lane until that is idle, also when
/// a drive has been mounted or unmounted there meanwhile.
SaveLane& SaveManager::State::LaneOf(const QString& path)
{
    platform::Drive* const drive = platform::FindDrive(ApplyPathSubstitutions(path));
    const std::scoped_lock lock(lanesLock);
    const auto [wanted, isNew] =
        lanes.try_emplace(drive, drive,
                          SaveWorker::Surroundings{pending, alternative, replaced, lengths,
                                                   [this, drive](const QString& file) { return Serves(drive, file); }});
    SaveLane& lane = wanted->second;
    if (isNew && running)
        lane.Start();
    SaveLane*& known = lanesOfFolders[GetFileDirectory(path)];
    if (!known || (known != &lane && known->IsIdle()))
        known = &lane;
    return *known;
}

bool SaveManager::State::Serves(const platform::Drive* drive, const QString& path)
{
    const SaveLane& lane = LaneOf(path);
    const std::scoped_lock lock(lanesLock);
    return &lane == &lanes.at(drive);
}

std::vector<SaveLane*> SaveManager::State::Lanes()
{
    LaneOf(QString());
    const std::scoped_lock lock(lanesLock);
    std::vector<SaveLane*> all;
    for (auto lane = lanes.rbegin(); lane != lanes.rend(); ++lane)
        all.push_back(&lane->second);
    return all;
}

void SaveManager::State::AwaitProgress()
{
    const auto isSilent = [](const auto& lane) { return lane.first && lane.first->IsSilent(); };
    std::unique_lock lock(lanesLock);
    const bool isShort = platform::IsStopRequested() || std::ranges::any_of(lanes, isSilent);
    lock.unlock();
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
SaveManager::SaveManager() : m_state(std::make_unique<State>()) {}

SaveManager::~SaveManager()
{
    for (SaveLane* lane : m_state->Lanes())
        lane->RequestStop();
    for (SaveLane* lane : m_state->Lanes())
        lane->AwaitEnd();
}

void SaveManager::Start()
{
    const std::vector<SaveLane*> lanes = m_state->Lanes();
    if (m_state->running.exchange(true))
        return;
    for (SaveLane* lane : lanes)
        lane->Start();
}

bool SaveManager::FlushAndStop()
{
    if (m_state->running) {
        m_state->AwaitProgress();
        m_state->running = false;
        for (SaveLane* lane : m_state->Lanes())
            lane->RequestStop();
    }
    // Each lane takes as long as its drive.
    std::vector<std::future<bool>> ends;
    for (SaveLane* lane : m_state->Lanes()) {
        // The display may go while this thread holds some lanes. Their threads would wait for it for ever.
        const bool isHeldHere = lane->IsHeldHere();
        const std::launch policy = isHeldHere ? std::launch::deferred : std::launch::async | std::launch::deferred;
        ends.push_back(std::async(policy, [lane, isHeldHere] {
            if (!isHeldHere)
                lane->AwaitEnd();
            return lane->Finish();
        }));
    }
    bool written = true;
    for (std::future<bool>& end : ends)
        written &= end.get();
    // Failures have caused messages, which are still to be written.
    written &= m_state->LaneOf(QString()).Finish();
    for (SaveLane* lane : m_state->Lanes())
        lane->EndSyncing();
    return written;
}

bool SaveManager::RunPass()
{
    bool leavesWork = false;
    for (SaveLane* lane : m_state->Lanes()) {
        const std::scoped_lock lock(*lane);
        leavesWork |= lane->RunPass();
    }
    return leavesWork;
}

bool SaveManager::Drain()
{
    bool written = true;
    for (SaveLane* lane : m_state->Lanes())
        written &= lane->Drain();
    return written;
}

void SaveManager::SaveData(SaveInfo request)
{
    const QString path = request.path;
    try {
        if (m_state->Admit(request))
            m_state->LaneOf(HomeOf(request)).Add(std::move(request), m_state->pending);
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
    return WaitForProjectSaved(project, seconds, SaveMark());
}

bool SaveManager::WaitForProjectSaved(const CProject& project, double seconds, std::uint64_t upToMark)
{
    const auto isSaved = [&] {
        return !HasPendingSave(project, SaveKind::ProjectData, upToMark) &&
               !HasPendingSave(project, SaveKind::ThermalImages, upToMark);
    };
    if (!m_state->running && !isSaved()) {
        Drain();
        return isSaved();
    }
    const SaveLane& lane = m_state->LaneOf(project);
    for (double start = GetPerformanceSeconds(); !isSaved(); SleepMilliseconds(PollMilliseconds)) {
        // A drive that answers is waited for, however slow it is.
        const bool isAwaited = seconds > 0 && (lane.IsAtSlowWork() || IsDriveSilent(project.files.path));
        if (isAwaited)
            start = GetPerformanceSeconds();
        if (GetPerformanceSeconds() - start > seconds || (isAwaited && IsDriveLongSilent(project.files.path)))
            return false;
    }
    return true;
}

bool SaveManager::ResolveFailedSaves(CProject& project)
{
    SaveLane& lane = m_state->LaneOf(project);
    std::unique_lock lock(lane);
    const bool wasAway = project.saving.inAlternativeFolder;
    lane.TakeIn();
    const bool failing = lane.Worker().ResolveFailedSaves(project);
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
    return m_state->lengths.Of(dataFile);
}

void SaveManager::NoteLength(const QString& dataFile)
{
    m_state->lengths.Renew(dataFile);
}

void SaveManager::DeleteReplacedFile(const QString& path)
{
    SaveLane& lane = m_state->LaneOf(path);
    const std::scoped_lock lock(lane);
    lane.TakeIn();
    lane.Worker().DeleteReplaced(path, true);
}

void SaveManager::GiveUpSecondCopy(const CProject& project)
{
    SaveLane& lane = m_state->LaneOf(GetAdditionalSaveName(project));
    const std::scoped_lock lock(lane);
    lane.TakeIn();
    lane.Worker().GiveUpSecondCopy(project);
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

SaveHold::SaveHold(const CProject& project)
{
    SaveManager::State& state = *TheSaveManager().m_state;
    const std::array lanes = {&state.LaneOf(project), &state.LaneOf(GetAdditionalSaveName(project)),
                              &state.LaneOf(GetExportFileName(project))};
    m_lanes = ownLane ? std::vector{ownLane} : state.Lanes();
    std::erase_if(m_lanes, [&](SaveLane* lane) { return !ownLane && std::ranges::count(lanes, lane) == 0; });
    std::ranges::for_each(m_lanes, &SaveLane::lock);
}

SaveHold::SaveHold(const QString& file) : m_lanes{ownLane ? ownLane : &TheSaveManager().m_state->LaneOf(file)}
{
    std::ranges::for_each(m_lanes, &SaveLane::lock);
}

SaveHold::~SaveHold()
{
    std::ranges::for_each(m_lanes, &SaveLane::unlock);
}

void SaveHold::Drain()
{
    std::ranges::for_each(m_lanes, &SaveLane::Drain);
}
