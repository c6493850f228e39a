#pragma once

#include <QStringList>

#include <memory>
#include <optional>

class CProject;

/// Who starts or stops a batch.
enum class BatchTrigger {
    User = 0,
    Automatic = 1
};

/// What a remote client or an external controller sends with a command for a unit.
struct BatchRequest {
    int unit = 0;
    int client = -1;
    int value = 0;
    int options = 0;
    QStringList texts = {};
};

/// The batch manager's session as the engine sees it, reached by `Connected<BatchSession>()`. Unconnected, no session
/// is loaded. The questions may be asked on any thread, the rest belongs to the GUI thread.
class BatchSession {
public:
    virtual ~BatchSession() = default;

    virtual bool IsLoaded() const { return false; }
    /// Loaded and started.
    virtual bool IsActive() const { return false; }
    /// It is being started, restored or stopped. GUI thread.
    virtual bool IsChanging() const { return false; }
    virtual bool HasUnit(int /*unit*/) const { return false; }
    virtual QString UnitName(int /*unit*/) const { return {}; }
    /// The name of the batch that runs on the unit; empty for none.
    virtual QString RunningBatchName(int /*unit*/) const { return {}; }
    /// Whether the unit's project may be scanned.
    virtual bool IsUnitReady(int /*unit*/) const { return true; }
    /// The project path kept for a project that was read from a batch file, mapped to the current batch folder.
    virtual QString BatchProjectPath(const CProject&) const { return {}; }

    virtual std::shared_ptr<CProject> UnitProject(int /*unit*/) const { return {}; }
    virtual bool SetUnitProject(CProject&, int /*unit*/, bool /*refreshWindow*/) { return false; }
    /// A unit's new project was saved. False when the batch's file name is taken.
    virtual bool AcceptNewProject(CProject&) { return true; }
    /// A unit's new project is about to be closed: it was cancelled, or has gone to its server.
    virtual void DropNewProject(CProject&, bool /*sentToServer*/) {}
    /// The unit forgets its project.
    virtual void ResetUnit(int /*unit*/) {}
    virtual bool StartBatch(int /*unit*/, BatchTrigger) { return false; }
    virtual bool StopBatch(int /*unit*/, BatchTrigger) { return false; }
    virtual void EndUnitBatches(int /*unit*/) {}
    /// The logged-in user has asked the unit's project to start or stop, and may have logged out by the time it does.
    virtual void NoteOrder(int /*unit*/) {}
    /// Redraws the unit in the batch control window.
    virtual void UpdateUnit(int /*unit*/) {}
    /// Its buttons follow the rights of the user who has logged in.
    virtual void RefreshControlWindow() {}

    /// Records the running session for the next start of the program, if there is one to restore.
    virtual void WriteAutostartFile() {}
    /// False while the session's file cannot be reached. The record must stay then, and it is tried again every minute.
    virtual bool RestoreAutostartSessions() { return true; }
    /// The drive of the session that the settings name comes later than the program. It is tried again every minute.
    virtual void AwaitConfiguredSession() {}
    /// The program is about to end, and its next start is to go on with the batches: none is ended from now on.
    virtual void KeepForNextStart() {}
    virtual void OnMainTimer() {}

    // Queued commands and the shutdown. GUI thread.
    virtual void StartRequestedBatch(const BatchRequest&) {}
    virtual void StopRequestedBatch(const BatchRequest&) {}
    virtual void ConfigureUnit(const BatchRequest&) {}
    virtual void ConfigureUnitBatch(int /*unit*/) {}
    /// Prepares the unit's waiting batch without its input dialog.
    virtual void PrepareWaitingBatch(int /*unit*/, const QString& /*userName*/, const QString& /*userId*/) {}
    /// Replaces the loaded session only on success.
    virtual bool Load(const QString& /*path*/) { return false; }
    /// Forgets the loaded session and closes its control window.
    virtual void Unload() {}
    virtual bool StartSession() { return false; }
    virtual void Stop(const QString& /*userName*/, const QString& /*userId*/) {}
    virtual void UpdateClients() {}
    virtual QString SessionFile() const { return {}; }
    virtual QString DatabaseFile() const { return {}; }
    /// The server on which the session runs; nothing for a session of this program.
    virtual std::optional<int> RemoteConnection() const { return std::nullopt; }
    /// Prepared, running or yet to be filed.
    virtual bool HasBatches() const { return false; }
    virtual int RunningBatchCount() const { return 0; }
};
