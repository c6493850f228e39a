#include "features/scripting/methods/methods.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/events/event_log.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/queues/command_queue.h"
#include "features/batch/batch_scripts.h"
#include "features/scripting/project_api.h"
#include "features/scripting/script_runner.h"
#include "platform/stop_signal.h"

namespace script {

namespace {

constexpr int WaitSliceMilliseconds = 50;

int GetScriptType()
{
    return static_cast<int>(CurrentScript().context.kind);
}

int GetScriptType2()
{
    return CurrentScript().context.runValue;
}

QString GetScriptData()
{
    return CurrentScript().context.argument;
}

void SetReturnValue(int value)
{
    ScriptRunner::Running().SetReturnValue(value);
}

void SetReturnString(const QString& text)
{
    ScriptRunner::Running().SetReturnString(text);
}

void SetRemoteString(QString text)
{
    TheScriptBatchData().remoteText = text.replace('\n', '\r');
}

QString GetScriptDirectory()
{
    return WithoutTrailingSeparator(GetProgramFolders().scripts);
}

void LogFile(const QString& text)
{
    TraceCategory(ScriptTraceCategory, text);
}

void LogEvent(CProject& project, OleDate time, const QString& text, int flags)
{
    const LoginInfo user = ScriptRunner::Running().GetActor();
    AddEventLogEntry(project, text.left(MaxEventTextLength), time.Clock(),
                     {.notify = (flags & 1) != 0, .userName = user.name, .userId = user.userId});
}

void Pause(int milliseconds, int pump)
{
    constexpr int LongestSleep = 500;
    for (int left = milliseconds; left > 0; left -= LongestSleep) {
        SleepMilliseconds(std::min(left, LongestSleep));
        if (platform::IsStopRequested())
            break;
        ScriptRunner::Running().LetOthersBeServed();
    }
    if (pump)
        PumpOneMessage();
}

bool SetActiveScriptProject(const QString& name)
{
    const bool isPath = name.endsWith(".PRO", Qt::CaseInsensitive);
    const std::shared_ptr<CProject> project =
        isPath ? ApiFindProject(name) : FindLoadedProject(ApplyPathSubstitutions(name), ProjectMatch::PartOfName);
    if (project)
        CurrentScript().context.project = project;
    return project != nullptr;
}

QString GetSystemMessage(int index, int)
{
    const std::vector<DAMessage> messages = TheMessageLog().Messages();
    const auto position = index < 0 ? std::ssize(messages) + index : index - 1;
    if (position < 0 || position >= std::ssize(messages))
        return {};
    const MessageTexts texts = FormatMessage(messages[position]);
    return texts.time + ';' + texts.kind + ';' + texts.text;
}

void RunScript(const QString& file, OleDate start, const QString& data, int)
{
    const std::shared_ptr<CProject> project = ScriptRunner::Running().GetScriptProject();
    PostCommand({.code = MF_CMD_START_SCRIPT,
                 .text1 = file,
                 .text2 = data,
                 .value = static_cast<int>(RequestedScript),
                 .projectGuid = project ? project->settings.guid : QUuid(),
                 .dueTime = start.Clock()});
}

bool RunServerScript(int connection, const QString& file, const QString& data, int)
{
    const std::shared_ptr<CProject> project = ScriptRunner::Running().GetScriptProject();
    const bool isRemote = project && project->IsRemoteView();
    if (connection < 0 && isRemote)
        connection = project->remote.serverConnection;
    if (connection < 0 || connection > LocalServiceConnection)
        return false;
    RemoteClient& client = Connected<RemoteClient>();
    if (!client.IsServerConnected(connection))
        client.ZClientConnectServers(connection);
    const QUuid guid = isRemote ? project->settings.serverGuid : project ? project->settings.guid : QUuid();
    return client.IsServerConnected(connection) &&
           client.ZClientSendMessage(connection, ServerScriptMessage,
                                     {.projectGuid = guid, .text = FormatStored("%s\n%s\n\n", file, data)});
}

QString RunClientScript(CProject& project, const QString& file, const QString& first, const QString& second, int number)
{
    constexpr double PatienceSeconds = 600;
    constexpr int SlicesPerLook = 4;
    RemoteServer& server = Connected<RemoteServer>();
    RemoteScripts& answers = Connected<RemoteScripts>();
    // Without a client nobody can answer, and the wait would hold up all other scripts.
    if (project.settings.origin != ProjectOrigin::Local || !HasConnectedClients(project))
        return {};
    // One that came too late for an earlier call is not the answer to this one.
    while (answers.ZServTakeMessage(ScriptAnswerMessage)) {
    }
    server.ZServNotifyProjectClients(project, ClientScriptMessage,
                                     {.text = FormatStored("%s\001%s\001%s\001%d", file, first, second, number)});
    const double end = GetPerformanceSeconds() + PatienceSeconds;
    for (int slice = 1; GetPerformanceSeconds() < end && !platform::IsStopRequested(); ++slice) {
        SleepMilliseconds(WaitSliceMilliseconds);
        PumpOneMessage();
        if (slice % SlicesPerLook != 0)
            continue;
        if (const std::optional<RemotePayload> answer = answers.ZServTakeMessage(ScriptAnswerMessage))
            return FromStoredText(answer->text);
    }
    return {};
}

bool SendResponseToServer(const QString& text, const QString&, int)
{
    RemoteClient& client = Connected<RemoteClient>();
    const int connection = Connected<RemoteScripts>().TakeScriptRequestConnection();
    if (connection == NoConnection)
        return false;
    client.ZClientSendMessage(connection, ScriptAnswerMessage, {.text = ToStoredText(text)});
    return true;
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(GetScriptType),
    SCRIPT_METHOD(GetScriptType2),
    SCRIPT_METHOD(GetScriptData),
    SCRIPT_METHOD(SetReturnValue),
    SCRIPT_METHOD(SetReturnString),
    SCRIPT_METHOD(SetRemoteString),
    SCRIPT_METHOD(GetScriptDirectory),
    SCRIPT_METHOD(LogFile),
    SCRIPT_METHOD(LogEvent),
    SCRIPT_METHOD(Pause),
    SCRIPT_METHOD(SetActiveScriptProject),
    SCRIPT_METHOD(GetSystemMessage),
    SCRIPT_METHOD(RunScript),
    SCRIPT_METHOD(RunServerScript),
    SCRIPT_METHOD(RunClientScript),
    SCRIPT_METHOD(SendResponseToServer),
};

} // namespace

ScriptMethods RunMethods()
{
    return Table;
}

} // namespace script
