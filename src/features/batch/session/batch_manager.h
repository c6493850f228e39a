#pragma once

#include "engine/hooks/batch_session.h"
#include "engine/hooks/script_event.h"
#include "engine/settings/published.h"
#include "engine/settings/users/rights.h"
#include "engine/settings/users/users.h"
#include "features/batch/session/session_info.h"

#include <atomic>
#include <functional>
#include <map>
#include <set>

/// On whose behalf a batch is prepared, started or stopped.
struct BatchActor {
    bool silent = false;   ///< nobody is asked, and refusals go to the message log
    QString userName = {}; ///< of a remote, web or controller's user, whose rights then count; else empty
    QString userId = {};
};

enum class BatchPrepareResult {
    Failed = 0,
    Prepared = 1,
    Cancelled = 2,
};

/// Who edits the inputs of a batch.
enum class BatchConfigMode {
    Local = 0,
    Remote = 2, ///< locks the unit against local changes for five minutes
};

/// Runs the program's batch session. While it is active the units' projects are among the running ones; they record
/// only during a batch, into an automatic file of that batch, which is packed and filed when the batch stops.
///
/// `Snapshot`, `Change`, the questions of `BatchSession` and the remote configuration are for any thread, the rest for
/// the GUI thread. Units count from 0, and one that the session lacks makes a call fail.
class BatchManager : public BatchSession {
public:
    std::shared_ptr<const BatchSessionInfo> Snapshot() const { return m_session.Snapshot(); }
    /// For texts, requests, choice lists and the state `FinishedByScript`. Windows, clients and the autostart file
    /// follow at the next tick. `change` must not call the manager.
    void Change(const std::function<void(BatchSessionInfo&)>& change);
    /// The same for one unit; false when there is no such unit.
    bool ChangeUnit(int unit, const std::function<void(BatchUnitInfo&)>& change);

    // The session
    bool Load(const QString& path) override;
    /// Makes an edited session the loaded one, saves it, and creates and opens its database.
    bool Adopt(BatchSessionInfo session);
    void Unload() override;
    bool StartSession() override;
    /// Ends and files the batches that still run, and closes the units' projects. The session stays loaded.
    void Stop(const QString& userName, const QString& userId) override;
    void OnMainTimer() override;
    void UpdateClients() override;

    // A session that runs on a server
    /// Loads a copy of the server's session file and shows the control window. False while a session is active here.
    bool AttachRemoteSession(const QString& file, int connection);
    /// Any thread.
    bool HandleCommandText(const QByteArray& text);
    /// The server runs no session now.
    void ForgetRemoteBatches();
    /// Gives each unit the open view of its project on the server.
    void BindUnitProjects();

    // Units
    bool SetUnitProject(CProject& project, int unit, bool refreshWindow) override;
    /// The unit gives up its project, which stops measuring and stays open. False while a batch is recorded.
    bool ReleaseUnitProject(int unit);
    bool AcceptNewProject(CProject& project) override;
    void DropNewProject(CProject& project, bool sentToServer) override;
    void ResetUnit(int unit) override;
    void UpdateUnit(int unit) override;
    void RefreshControlWindow() override;

    // Batches
    /// Makes or edits the unit's waiting batch. A silent call takes what the mask offers, then what an external
    /// controller has written, then `batchText`.
    BatchPrepareResult PrepareBatch(int unit, const BatchActor& actor, const QString& batchText = {});
    /// Starts the waiting batch, which is prepared first when there is none.
    bool StartBatch(int unit, const BatchActor& actor);
    /// True when a batch has stopped. Where its file cannot be written yet, that is tried again every minute.
    bool StopBatch(int unit, const BatchActor& actor);
    /// Whether no script and no lack of rights can keep that user from it. Any thread.
    bool IsStopCertain(int unit, const QString& userName) const;
    /// The running batch begins anew at the next whole second: what it has recorded so far is not filed.
    bool RestartBatch(int unit);
    /// Drops the unit's waiting batch.
    bool RemoveUnitBatch(int unit);
    /// The Prepare button: asks whether a running batch is meant or a new one.
    void ConfigureUnitBatch(int unit) override;
    /// The Message button: shows a text of the user's on the recorders of the unit's project.
    void SendUnitMessage(int unit);

    bool StartBatch(int unit, BatchTrigger trigger) override;
    bool StopBatch(int unit, BatchTrigger trigger) override;
    void EndUnitBatches(int unit) override;
    void NoteOrder(int unit) override { m_orders[unit] = {GetCurrentUserName(), GetUserId()}; }
    /// An order that was just noted came from a remote client, and this is its user.
    void NameOrder(int unit, const LoginInfo& user)
    {
        if (const auto order = m_orders.find(unit); order != m_orders.end())
            order->second = user;
    }
    void StartRequestedBatch(const BatchRequest& request) override;
    void StopRequestedBatch(const BatchRequest& request) override;
    void ConfigureUnit(const BatchRequest& request) override;
    void PrepareWaitingBatch(int unit, const QString& userName, const QString& userId) override;

    // Editing a batch's inputs in two steps
    /// A copy of that batch to edit, or for `NoBatch` a new one of that mask or else the unit's first; it is also kept
    /// as the unit's `configuration`. Nothing, in local mode with a message, while the unit is locked.
    std::optional<BatchInfo> PrepareBatchConfig(int unit, int batchIndex, BatchConfigMode mode, int mask = 0);
    /// Takes the edited inputs over and ends the lock. False when one that is required is missing.
    bool ConfigureBatch(int unit, const BatchInfo& edited);
    void CancelBatchConfig(int unit);

    // The next start of the program
    void WriteAutostartFile() override;
    bool RestoreAutostartSessions() override;
    void AwaitConfiguredSession() override { m_configuredAwaited = true; }
    /// The start has not come to the sessions yet.
    void SetStartPending(bool pending) { m_startPending = pending; }
    /// The last run may have left batches that go on once their session is restored, or the next run is to. Any thread.
    bool MayRestoreBatches() const
    {
        return m_keptForNextStart || ((m_startPending || m_holdsControllers) && !IsActive());
    }
    void KeepForNextStart() override;

    bool IsLoaded() const override { return !Snapshot()->file.isEmpty(); }
    bool IsActive() const override { return Snapshot()->active; }
    bool IsChanging() const override { return m_changingSession; }
    bool HasUnit(int unit) const override { return Snapshot()->HasUnit(unit); }
    bool IsUnitReady(int unit) const override { return Snapshot()->IsUnitReady(unit); }
    QString UnitName(int unit) const override;
    QString RunningBatchName(int unit) const override;
    QString BatchProjectPath(const CProject& project) const override;
    std::shared_ptr<CProject> UnitProject(int unit) const override;
    QString SessionFile() const override { return Snapshot()->file; }
    QString DatabaseFile() const override { return Snapshot()->database; }
    std::optional<int> RemoteConnection() const override { return Snapshot()->remoteConnection; }
    bool HasBatches() const override { return !Snapshot()->batches.empty() || !m_unfiled.empty(); }
    int RunningBatchCount() const override;

private:
    /// Keeps a second start or stop off a unit while windows are served during the first.
    class UnitTurn;

    void Replace(BatchSessionInfo session);
    /// The unit's project, for a session that is active here; else null.
    std::shared_ptr<CProject> ActiveProject(int unit) const;
    bool MayAct(int unit, Right right, const BatchActor& actor) const;
    void Refuse(int unit, const QString& reason, const BatchActor& actor) const;
    /// Whom the audit trail is to name. To be asked first of all, since the user may log out meanwhile.
    LoginInfo TakeOrder(int unit, const BatchActor& actor = {});
    void PublishChanges();

    bool OpenUnitProject(int unit, const QString& path);
    bool RunUnitProject(int unit, bool unattended);
    void CloseUnitProjects();
    void WaitForBatch(int unit);
    void WatchUnits(bool retryDue);
    void ResumeUnit(int unit, const QString& projectPath);
    void TryConfiguredSession();

    BatchPrepareResult TakeInputs(CProject& project, int unit, const BatchActor& actor, const QString& batchText);
    void ApplyInputs(CProject& project, int unit);
    bool RunUnitScript(const QString& file, ScriptKind kind, CProject& project, BatchInfo& batch);
    BatchPrepareResult EditBatch(int unit, int batchIndex);
    void ChangeBatch(const QUuid& guid, const std::function<void(BatchInfo&)>& change);
    void BeginBatch(CProject& project, BatchInfo batch);
    void EndBatch(CProject& project, BatchInfo batch, const LoginInfo& user);
    void FileEndedBatches();

    Published<BatchSessionInfo> m_session;
    std::atomic<bool> m_changed = false;
    std::atomic<bool> m_masksChanged = false;

    std::vector<BatchInfo> m_unfiled;  ///< ended, but not yet in their database
    std::map<int, LoginInfo> m_orders; ///< by unit, until it starts or stops
    std::set<int> m_busyUnits;
    std::set<int> m_unitsToResume; ///< their batches ran before this start, and their projects do not yet
    std::vector<QByteArray> m_sentStatus;
    std::vector<TimeValue> m_lastEndTimes = std::vector<TimeValue>(MaxBatchUnits);
    QByteArray m_autostartText; ///< as last written
    bool m_autostartFailed = false;
    bool m_changingSession = false;
    bool m_restoring = false;
    bool m_restoreAwaited = false; ///< the session to go on with cannot be reached yet
    double m_awaitedSince = 0;
    std::atomic<bool> m_holdsControllers = false; ///< and may still come
    std::atomic<bool> m_startPending = false;
    bool m_configuredAwaited = false;
    bool m_filing = false;
    bool m_filingAwaitsDrive = false;
    std::atomic<bool> m_keptForNextStart = false; ///< the program is ending, and its batches are not
    double m_lastRetry = 0;
    double m_lastAutostartCheck = 0;
};

class BatchManager::UnitTurn {
public:
    UnitTurn(BatchManager& manager, int unit)
        : m_units(manager.m_busyUnits), m_unit(unit), m_granted(m_units.insert(unit).second)
    {
    }
    ~UnitTurn()
    {
        if (m_granted)
            m_units.erase(m_unit);
    }
    UnitTurn(const UnitTurn&) = delete;
    UnitTurn& operator=(const UnitTurn&) = delete;

    explicit operator bool() const { return m_granted; }

private:
    std::set<int>& m_units;
    const int m_unit;
    const bool m_granted;
};

/// It serves `BatchSession` while a `BatchServices` lives.
BatchManager& TheBatchManager();
