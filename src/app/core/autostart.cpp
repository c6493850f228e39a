#include "app/core/autostart.h"

#include "app/core/application.h"
#include "app/core/main_tick.h"
#include "app/core/main_window.h"
#include "common/brief_notes.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/journal.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/acquisition/manager/texts.h"
#include "engine/acquisition/manager/unattended_start.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/script_host.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/queues/script_queue.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/project/scripts/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/texts.h"
#include "platform/stop_signal.h"
#include "workbench/dialogs/texts.h"

#include <QCoreApplication>
#include <QTimer>

#include <algorithm>
#include <set>

namespace {

bool IsNormalDesktop()
{
    return IsNormalMode() && !IsServiceMode();
}

/// False while its drive is silent. The opening waits for that, with painted windows, and tells of it.
bool IsMissing(const QString& path)
{
    return IsAnswering(path) && !FileExists(path);
}

void PostOpen(const QString& path)
{
    if (!path.isEmpty() && !IsMissing(path))
        PostCommand({.code = MF_CMD_OPEN_PROJECT, .text1 = path});
}

std::optional<int> ServerIndexOf(const QString& line)
{
    bool isNumber = false;
    const int index = line.section(u',', 0, 0).toInt(&isNumber);
    return isNumber && index >= 0 && index <= LocalServiceConnection ? std::optional(index) : std::nullopt;
}

/// What a user had open of remote servers.
struct ZServSnapshot {
    QString layoutFile = {};
    std::optional<int> batchServer = {};
    std::vector<std::pair<int, QUuid>> projects = {}; ///< with their servers
    int triesLeft = 40;                               ///< once their servers are there, which may still load them
};

/// After a power cut the servers may start later than this client, so what is missing is tried again.
void Restore(ZServSnapshot snapshot, bool connects)
{
    constexpr std::chrono::seconds RetryPause{3};
    const BriefNotes notes; // nobody may be there
    RemoteClient& client = Connected<RemoteClient>();
    // One attempt to connect a server, since it may take the whole time-out.
    std::set<int> tried;
    const auto isThere = [&](int server) {
        return client.IsServerConnected(server) || (connects && tried.insert(server).second);
    };
    bool restored = false;
    if (const std::optional<int> server = snapshot.batchServer;
        server && isThere(*server) && client.ZClientConnectServers(server)) {
        restored = client.ConnectToRemoteBatchSession(*server);
        snapshot.batchServer.reset();
    }
    bool anyThere = false;
    std::erase_if(snapshot.projects, [&](const auto& project) {
        const auto& [server, guid] = project;
        if (FindViewOfServer(guid, server))
            return true;
        const bool opened = isThere(server) && client.ZClientLoadOnlineProject(server, guid);
        restored |= opened;
        anyThere |= !opened && client.IsServerConnected(server);
        return opened;
    });
    if (restored)
        Connected<WindowLayouts>().ShowLayoutOfFile(snapshot.layoutFile, "ZSS");
    snapshot.triesLeft -= anyThere;
    if (snapshot.triesLeft > 0 && (snapshot.batchServer || !snapshot.projects.empty()))
        QTimer::singleShot(RetryPause, qApp, [snapshot] { Restore(snapshot, false); });
}

/// False when the project's start has not queued its layout.
bool WithdrawQueuedLayout(const CProject& project)
{
    return TheCommandQueue().Withdraw([&](const MainFrameCommandInfo& command) {
        return command.code == MF_CMD_SHOW_LAYOUT && command.projectGuid == project.settings.guid &&
               command.text1 == project.settings.onlineLayout.reference;
    });
}

/// Without such a layout, each running project shows its own start windows, once and without the usual delay.
void ShowStartLayout(const QString& name)
{
    const BriefNotes notes;
    // First of all, since a window may ask a question, during which the queue runs.
    std::vector<std::shared_ptr<CProject>> queued = ProjectDocuments();
    std::erase_if(queued, [](const auto& project) { return !WithdrawQueuedLayout(*project); });
    TheApp().AwaitUser();
    if (Connected<WindowLayouts>().ShowLayoutByName(nullptr, name))
        return TheApp().Tick().Alarms().ShowWindowAgain();
    ProjectViews& views = Connected<ProjectViews>();
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project->IsMeasuring() && std::ranges::count(queued, project) == 0 && !views.HasLiveView(*project))
            views.ShowStartWindows(*project);
    }
    for (const std::shared_ptr<CProject>& project : queued)
        PostOnlineLayout(*project, 0);
}

void ShowConfiguredLayout()
{
    const StartActions start = Settings()->start;
    // After "Smart quit" the windows of the last session are about to come back.
    const bool restoresSession = IsNormalDesktop() && LastSettings()->smartQuitRestart;
    if (!IsServiceMode() && !restoresSession && start.loadProjectList && start.startProjectList && start.openLayout &&
        TheEngine().GetProjectCount() > 0)
        ShowStartLayout(start.layoutName);
}

bool MayAutostart(const Text& question)
{
    AutostartAnswer& answer = TheStartState().autostartAnswer;
    if (answer == AutostartAnswer::NotAsked)
        answer = AskToContinue(question) ? AutostartAnswer::Confirmed : AutostartAnswer::Refused;
    return answer == AutostartAnswer::Confirmed;
}

/// False when the record of the session is still needed.
bool RestoreBatchSession(bool afterSmartQuit)
{
    if (!MayAutostart(afterSmartQuit ? text::Smartquit : text::MessageAutostart))
        return true;
    if (!afterSmartQuit)
        TheDAManager().AnnounceAutostart();
    return Connected<BatchSession>().RestoreAutostartSessions();
}

void LoadConfiguredSession(const BatchSettings& settings)
{
    if (!FileExists(settings.sessionFile)) {
        WriteJournal("The batch session is missing: " + settings.sessionFile);
        AddDeviceMessage(MessageKind::ProjectLoadError, settings.sessionFile);
        Connected<MessageLogWindow>().Show();
        Connected<BatchSession>().AwaitConfiguredSession();
        return;
    }
    BatchSession& session = Connected<BatchSession>();
    if (session.Load(settings.sessionFile) && settings.startSession && MayAutostart(text::StartingBatchManager))
        session.StartSession();
}

void AutoStartBatchSessions()
{
    const QString autostartFile = GetProgramPath(ProgramPath::BatchAutostartList);
    const BatchSettings settings = Settings()->batch;
    const bool afterSmartQuit = LastSettings()->smartQuitRestart;
    bool isDone = true;
    if (settings.managerMenu && TheStartState().autostartAnswer != AutostartAnswer::Refused) {
        if ((Settings()->start.autostart || afterSmartQuit) && FileExists(autostartFile))
            isDone = RestoreBatchSession(afterSmartQuit);
        else if (settings.loadSessionAtStart && !settings.sessionFile.isEmpty())
            LoadConfiguredSession(settings);
        Connected<MainWindow>().OnUpdateFrameTitle();
        if (IsServiceMode())
            PublishServiceStatus();
    }
    // A session that runs has just written the file anew.
    if (isDone && !Connected<BatchSession>().IsActive() && !platform::IsStopRequested())
        RemoveFile(autostartFile);
}

void RunStartupScript(const QString& file)
{
    if (!FileExists(file)) {
        // A box would hold up the start while nobody is there.
        AddDeviceMessage(MessageKind::ScriptError, Format(text::CannotLoadScript, file).replace(u'\n', u' '));
        Connected<MessageLogWindow>().Show();
        return;
    }
    Connected<ScriptHost>().StartScript({.file = file, .context = {.kind = StartupScript}});
    Connected<ScriptHost>().WaitForQueuedScripts();
}

} // namespace

bool AutostartMeasurements(bool otherInstanceRunning)
{
    const bool allowed = IsNormalMode() && !IsControlKeyDown();
    const bool resumes = allowed && !otherInstanceRunning;
    bool resumed = false;
    if (resumes)
        AutoStartBatchSessions();
    TheBatchManager().SetStartPending(false);
    if (resumes && (!LastSettings()->smartQuitRestart || IsServiceMode()))
        resumed = TheDAManager().ResumeRunningProjects();
    else
        TheDAManager().SkipResumption(IsNormalMode() ? otherInstanceRunning : !IsServiceClient());
    Connected<WindowLayouts>().LoadMachineWindowLayouts(resumed);
    if (allowed)
        TheDAManager().AutoStartProjectList();
    return resumed;
}

void RunStartupScriptAndLayout()
{
    const StartActions start = Settings()->start;
    if (start.runScript && !start.scriptFile.isEmpty())
        RunStartupScript(start.scriptFile);
    if (!IsUserAdministrationActive())
        ShowConfiguredLayout();
}

void ShowStartupLayoutAfterLogin()
{
    if (IsUserAdministrationActive())
        ShowConfiguredLayout();
}

void WaitForStartupWork()
{
    constexpr int PollMilliseconds = 10;
    // Not for those that are queued meanwhile: slow scan scripts of two projects never leave the queue empty.
    const int lastScript = TheScriptQueue().LastQueuedRun();
    while ((TheScriptQueue().IsQueued(lastScript) || TheCommandQueue().HasDueCommands(GetLocalTimeSeconds())) &&
           !platform::IsStopRequested()) {
        SleepMilliseconds(PollMilliseconds);
        PumpPendingMessages();
    }
}

void ResumeAfterSmartQuit(bool alreadyResumed)
{
    if (!IsNormalDesktop() || !LastSettings()->smartQuitRestart)
        return;
    if (!alreadyResumed)
        TheDAManager().ResumeRunningProjects();
    // What is not done yet is left to the next start.
    if (platform::IsStopRequested())
        return;
    TheDAManager().SetRestartingItself(false);
    ChangeLastSettings([](LastSettingsInfo& last) { last.smartQuitRestart = false; });
    SaveLastSettings();
    ShowStartLayout(LastSettingsLayout);
    Connected<WindowLayouts>().RemoveLayout(nullptr, LastSettingsLayout);
}

void ConnectServersAtStart()
{
    if (Settings()->alarms.openWindow)
        Connected<RemoteClient>().ZClientReconnectServers(true);
    else if (Settings()->messages.openWindow)
        Connected<RemoteClient>().ZClientConnectServers();
}

void ReopenProjects()
{
    if (IsNormalDesktop() && Startup()->reopenLastProject)
        PostOpen(LastSettings()->lastProject);
    const QString document = Startup()->commandLineDocument;
    if (document.isEmpty())
        return;
    // A restart by itself names the project, too.
    const BriefNotes notes;
    if (!CheckUserRight(Right::OpenProject))
        ServiceMessage(text::NoRightForAction);
    else if (IsMissing(document))
        ServiceMessageText(Format("%s:\n%s", text::NotFound, document));
    else
        PostOpen(document);
}

void RestoreZServSnapshot()
{
    constexpr int HeadLines = 2;
    constexpr int LinesPerProject = 4;
    const QString folder =
        JoinPath(GetProgramPath(ProgramPath::ProfilesFolder), MakeValidFileName(GetCurrentUserName()));
    const QString path = JoinPath(folder, "ZSS.inf");
    const QStringList lines = FromStoredText(ReadFileToBuffer(path, IsMasterControlOn())).remove(u'\r').split(u'\n');
    if (!lines.first().startsWith("ZSS"))
        return;

    ZServSnapshot snapshot{.layoutFile = RemoveFileExtension(path) + ".pwm"};
    if (const qsizetype key = lines.indexOf("\x01"
                                            "BZSCI:");
        key >= 0 && lines.value(1).toInt() > 0)
        snapshot.batchServer = ServerIndexOf(lines.value(key + 1));
    for (int line = HeadLines; line < lines.size() && !lines[line].startsWith(u'\x01'); line += LinesPerProject) {
        if (const std::optional<int> server = ServerIndexOf(lines[line]))
            snapshot.projects.emplace_back(*server, ParseGuid(lines.value(line + 1)));
    }
    Restore(snapshot, true);
}
