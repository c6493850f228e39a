#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/string_lists.h"
#include "common/system/program_state.h"
#include "engine/acquisition/alarms/alarm_action_queue.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/ports/network.h"
#include "engine/ftp/ftp_connection.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/hooks/external_control.h"
#include "engine/hooks/remote_commands.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/sms_sender.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/model/texts.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/program/settings.h"
#include "features/scripting/methods/script_texts.h"
#include "features/scripting/script_runner.h"

namespace script {

namespace {

/// A second line of the subject is a number: 1 for HTML.
bool EmailSend(const QString& recipient, const QString& subject, const QString& body, const QString& attachments)
{
    constexpr int Html = 0x1;
    if (recipient.isEmpty() || !Settings()->email.enabled)
        return false;
    Connected<AutomaticActions>().AddEmail(
        {.recipients = {recipient},
         .subject = subject.section('\n', 0, 0).remove('\r'),
         .body = body,
         .attachments = QString(attachments).remove('\r').split('\n', Qt::SkipEmptyParts),
         .origin = Format("%s: %s", text::Script, CurrentScript().fileName),
         .html = (LeadingInt(subject.section('\n', 1, 1)) & Html) != 0});
    return true;
}

bool SMSSEnd(const QString& numbers, const QString& message, const QString&, int)
{
    // The queue drops what it takes for a repetition.
    static int serial = 0;
    if (numbers.isEmpty())
        return false;
    AlarmActionInfo action;
    action.type = ALARM_ACTION_SMS;
    action.text = DecodeWebText(message);
    for (int line = 0; line < SmsNumberCount; ++line)
        action.smsNumbers[line] = numbers.section('\n', line, line).trimmed();
    // No project with such an action may have started, which would have prepared the modem.
    if (Settings()->sms.active)
        Connected<SmsSender>().Init(false);
    TheAlarmActionQueue().Add(action, {.alarmId = ++serial});
    return true;
}

int FTPOpen(const QString& host, int port, const QString& user, const QString& password, const QString&)
{
    const auto connection = std::make_shared<FTPConnection>();
    return connection->Open(host, port, user, password, false) ? FTPSessionRegistry::Register(connection) : 0;
}

bool FTPUpload(int handle, const QString& localFile, const QString& remoteFile, const QString&)
{
    const std::shared_ptr<FTPConnection> connection = FTPSessionRegistry::FindByHandle(handle);
    return connection && connection->UploadFile(localFile, remoteFile);
}

/// Old scripts call these two and go on only after a 1.
bool IgnoreFTPDirectory(int, const QString&)
{
    return true;
}

void FTPClose(int handle)
{
    FTPSessionRegistry::Unregister(handle);
}

void ECSReply(const QString& reply, int)
{
    Connected<ExternalControlServer>().ECSReply(ToCodePage(reply));
}

enum class OpeningLayout : int {
    Default = 0x1,
    Named = 0x2,
    NamedGlobal = 0x4,
};

int ZServOpenProject(int connection, const QString& projects, const QString&, int bits)
{
    using enum OpeningLayout;
    if (connection < 1 || connection > RemoteServerCount)
        return 0;
    const QStringList lines = SplitString(QString(projects).remove('\r'), '\n');
    QStringList names;
    for (const QString& line : lines)
        names += line.section(';', 0, 0);
    const auto opened = Connected<RemoteCommands>().OpenNamedProjects(connection - 1, names);

    auto flags = Flags<OpeningLayout>::FromRaw(bits);
    for (const std::shared_ptr<CProject>& project : opened) {
        const QString name = project->Name();
        const auto found = std::ranges::find_if(
            names, [&](const QString& given) { return given.compare(name, Qt::CaseInsensitive) == 0; });
        if (found == names.end())
            continue;
        const QString layout = lines[found - names.begin()].section(';', 1);
        if (layout.isEmpty())
            flags.Clear({Named, NamedGlobal});
        if (!flags.HasAny({Default, Named, NamedGlobal}))
            continue;
        PostCommand({.code = MF_CMD_SHOW_LAYOUT,
                     .text1 = flags.HasAny({Named, NamedGlobal}) ? layout : project->settings.onlineLayout.reference,
                     .value = ShowLayoutValue(flags.Has(NamedGlobal) ? LayoutSource::Global : LayoutSource::ByName),
                     .projectGuid = project->settings.guid});
    }
    return static_cast<int>(opened.size());
}

bool ZServUpdateClients(CProject& project, int)
{
    Connected<RemoteServer>().ZServNotifyConfigChanged(project);
    SaveConfiguration(project, true);
    Connected<RemoteServer>().ZServNotifyProjectClosed(project);
    return true;
}

bool IsClientOperation(CProject& project)
{
    return project.remote.serverConnection >= 0;
}

QString GetClientIP()
{
    return CurrentScript().context.text4;
}

QString AuditNameOf(const CProject& project)
{
    const int server = project.remote.serverConnection;
    if (!project.IsRemoteView() || server < 0 || server >= RemoteServerCount)
        return AuditedPath(project);
    return Format("(%s) %s", Settings()->remote.connections[server].computer, project.Name());
}

void ATAdd2(const QString& entry, const QString& detail, const QString& user, const QString& userId,
            const QString& comment, const QString&, int flags)
{
    constexpr int WithoutProject = 0x1;
    const std::shared_ptr<CProject> project =
        flags & WithoutProject ? nullptr : ScriptRunner::Running().GetScriptProject();
    const QString separator = detail.isEmpty() || comment.isEmpty() ? "" : "; ";
    // No name would stand for whoever is logged in, who has not made this entry.
    TheAuditTrail().LogAction(AuditAction::ScriptEntry, project ? AuditNameOf(*project) : QString(),
                              {entry, detail + separator + comment, user.isEmpty() ? " " : user, userId});
}

void ATAdd(const QString& entry, const QString& detail, int flags)
{
    ATAdd2(entry, detail, {}, {}, {}, {}, flags);
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(EmailSend),
    SCRIPT_METHOD(SMSSEnd),
    SCRIPT_METHOD(FTPOpen),
    SCRIPT_METHOD(FTPUpload),
    Method<IgnoreFTPDirectory>("FTPCreateDirectory"),
    Method<IgnoreFTPDirectory>("FTPSetCurrentDirectory"),
    SCRIPT_METHOD(FTPClose),
    SCRIPT_METHOD(ECSReply),
    SCRIPT_METHOD(ZServOpenProject),
    SCRIPT_METHOD(ZServUpdateClients),
    SCRIPT_METHOD(IsClientOperation),
    SCRIPT_METHOD(GetClientIP),
    Method<IsServiceMode>("GetServiceStatus"),
    Method<GetLocalHostName>("GetHostName"),
    SCRIPT_METHOD(ATAdd2),
    SCRIPT_METHOD(ATAdd),
};

} // namespace

ScriptMethods NetworkMethods()
{
    return Methods;
}

} // namespace script
