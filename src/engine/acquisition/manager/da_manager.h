#pragma once

#include "engine/hooks/remote_server.h"
#include "engine/project/model/project_flags.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/start_options.h"

#include <QStringList>

#include <atomic>
#include <mutex>
#include <vector>

class CProject;
class DeviceTests;

enum class StartWindowOption : unsigned {
    Ask = 0x1,       ///< the start dialog, with its choice of windows
    OpenTrend = 0x2, ///< the project's default layout, or else a trend, without asking
};

struct DAStartRequest {
    CProject* project = nullptr;
    Flags<StartWindowOption> windows = {};
    bool unattended = false;
    StartOptions options = {};
    const DeviceTests* tests = nullptr; ///< those that have been begun for this start
};

/// Remote clients and queued commands carry the number.
enum class ProjectListMode : int {
    Load = 0,
    Start = 1,
    StartWithRetries = 2,
};

struct ProjectListRequest {
    QString path;
    ProjectListMode mode = ProjectListMode::Start;
    bool autostart = false;
    int remoteServer = NoConnection;           ///< the server that is to do it instead
    int remoteClient = RemoteServer::NoClient; ///< the client that asked, and is told the progress
    ActingUser user = {};
};

/// A project that the start of the program goes on with.
struct ResumedProject {
    QString path;
    bool wasPolling = true;
    bool isListed = false;                ///< by the project list for that start: it begins anew
    bool lacksDevices = false;            ///< it is open, but its devices do not answer yet
    std::weak_ptr<CProject> project = {}; ///< the open one then
    std::shared_ptr<DeviceTests> tests = {};
};

/// The data-acquisition manager: the one way into measurement for an open project, for project lists, and for the
/// projects that ran when the program last ended. Its windows are behind `DAManagerWindows`, its messages in
/// `MessageLog`. GUI thread, unless said otherwise.
class DAManager {
public:
    StartResult Start(const DAStartRequest& request);
    /// Makes devices, formulas and file names ready for `AddProject`. `Started` when they are. `kind` tells a test or
    /// reference run from a recording.
    StartResult PrepareMeasurement(CProject& project, StartOptions options, bool unattended, Flags<RunKind> kind = {});
    bool StartTestMeasurement(CProject& project, bool silent);
    void StartReferenceMeasurement(CProject& project);
    /// `closeWindows` closes those of a test or reference run.
    void RemoveProject(CProject& project, bool closeWindows = true);
    /// What a stop means to a project that does not measure yet: whatever still waits to start it ends with
    /// `StartResult::Cancelled`. Nothing for one that measures. Any thread.
    void GiveUpStarts(CProject& project);

    /// False when the list could not be read, or one of its projects not be loaded or started.
    bool StartProjectList(const ProjectListRequest& request);
    /// The list that the settings name for the start of the program.
    void AutoStartProjectList();

    /// Refreshes the manager's window and, unless `skipFile`, rewrites the file from which the running projects are
    /// resumed. Any thread.
    void UpdateRunningProjects(bool skipFile = false);
    /// Early at start-up, so that `IsResuming` holds while the message file is read.
    void PresetResumeFlag();
    /// Starts the projects of that file again. True when it loaded any, unless the program is restarting itself.
    bool ResumeRunningProjects();
    /// Instead of that. The file of another instance, or for the next start, is to stay as it is.
    void SkipResumption(bool keepsFile);
    /// Whether a stop request came before all projects of that file had their turn, or a drive. They are left to the
    /// next start.
    bool HasProjectsToResume();
    /// For a project whose drive or, in the service, whose devices come later than the program. A restart before that
    /// remembers it.
    void AwaitProject(const ResumedProject& project);
    /// Starts those whose file and devices can be reached by now, also those of a list that comes late. The main tick
    /// calls it; it looks once a minute.
    void StartAwaitedProjects();
    /// Notes the autostart in the message log, once in a run of the program, and shows that log.
    void AnnounceAutostart();
    /// For a project that the batch manager restores by itself, or whose file is gone for good. GUI thread.
    void ExcludeFromResume(const QString& path) { m_resumeExclusions.append(path); }

    /// Running projects are being resumed: files are continued, and nothing is asked. Any thread.
    bool IsResuming() const { return m_resuming; }
    /// This run of the program replaces one that ended itself in order to restart. Any thread.
    bool IsRestartingItself() const { return m_restartingItself; }
    void SetRestartingItself(bool on) { m_restartingItself = on; }
    /// Projects of a list or of the resume file are being opened or started. Any thread.
    bool IsLoadingProjects() const { return m_loadingProjects; }
    /// Any of those three. Any thread.
    bool IsStartingUnattended() const { return IsResuming() || IsRestartingItself() || IsLoadingProjects(); }

private:
    class Resumption;

    void StartListed(const std::vector<ResumedProject>& projects);
    void AskLateDevices();
    void StartWithLateDevices();

    std::atomic<bool> m_resuming = false;
    std::atomic<bool> m_restartingItself = false;
    std::atomic<bool> m_resumptionCutShort = false;
    std::atomic<bool> m_loadingProjects = false;
    bool m_autostartLogged = false;
    QStringList m_resumeExclusions;
    std::mutex m_resumeFileLock;
    std::vector<ResumedProject> m_awaitedProjects; ///< under that lock
    double m_lastLookForAwaited = 0;
    QString m_awaitedList; ///< the list for the start of the program; its drive may come later
};

DAManager& TheDAManager();
