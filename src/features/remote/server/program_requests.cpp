// The server's settings, users and printers, and what is passed on to its scripts, screens and analyses.

#include "common/connector.h"
#include "common/log/log.h"
#include "common/strings/number_lists.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/external_control.h"
#include "engine/hooks/remote_targets.h"
#include "engine/hooks/script_event.h"
#include "engine/hooks/settings_part.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/scheduled_jobs.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/log_folders.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "features/batch/session/batch_manager.h"
#include "features/remote/consumption_link.h"
#include "features/remote/peer_scripts.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"

namespace {

constexpr ScriptKind ServerScriptKind{239};

void OnGetUserAdministration(ZServRequest& request)
{
    WriteTrace("ZSERV GUA");
    const auto users = Users();
    ByteWriter writer;
    writer.Put<std::uint8_t>(users->IsActive() &&
                             users->settings.loginOptions.Has(LoginOption::LOGIN_CHECK_SAME_ADMINISTRATION));
    PutGuid(writer, users->settings.administrationGuid);
    request.ReplyCapped(writer.Bytes());
}

void OnReloadUsers(ZServRequest&)
{
    ReadUserFile();
    if (IsUserAdministrationActive())
        TheAuditTrail().SetActive(true);
}

void OnGetPrinters(ZServRequest& request)
{
    request.ReplyCapped(WireText(JoinLines(request.server.printers.list())));
    if (!request.reply.isEmpty())
        request.reply.back() = '\0';
}

void OnSelectPrinter(ZServRequest& request)
{
    request.server.printers.select(request.Text());
}

void TakeTraceSettings(PayloadReader reader)
{
    const bool on = reader.Int() != 0;
    reader.RawLine(); // the categories as the user typed them
    const std::vector<int> categories = ParseIntList(reader.Line());
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.systemLogging = on;
        settings.logNumbers = categories;
    });
    ApplySystemLogging(*Settings());
}

void TakeClockAndAlarmSettings(PayloadReader reader)
{
    bool autoSetTime = false;
    std::uint32_t logging = 0;
    reader.Numbers(autoSetTime, logging);
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.devices.autoSetTime = autoSetTime;
        settings.alarms.logging = Flags<AlarmLogging>::FromRaw(logging);
    });
}

/// The companion has saved them. What it has tried out or started itself is done here too.
void ReloadProgramSettings()
{
    const auto before = Settings();
    LoadBaseConfig();
    FollowChangedConnections(*before);
    ReplaceMessageOutput(before->messages.deviceErrorOutput);
    InitLogFolders();
    SetupSystemLogFolder();
    const auto settings = Settings();
    if (settings->folders.useAlternativeSaving)
        TheSaveManager().TestAlternativeDirectory();
    if (settings->ecs.active)
        Connected<ExternalControlServer>().Start();
    else
        Connected<ExternalControlServer>().Stop();
}

void OnProgramSettings(ZServRequest& request)
{
    switch (static_cast<SettingsPart>(request.header.p5)) {
    case SettingsPart::File:
        ReloadProgramSettings();
        break;
    case SettingsPart::Trace:
        TakeTraceSettings(request.Reader());
        break;
    case SettingsPart::ClocksAndAlarmLogs:
        TakeClockAndAlarmSettings(request.Reader());
        break;
    case SettingsPart::DeletedMessages:
        TheMessageLog().DeleteAll();
        break;
    }
}

void OnRunScript(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const std::shared_ptr<CProject> project = request.Project();
    const QString file = RequiredPath(PeerScriptPath(reader.Line(), project.get()));
    QString data = reader.Text();
    while (data.endsWith('\n'))
        data.chop(1);
    request.Post({.code = MF_CMD_START_SCRIPT,
                  .text1 = file,
                  .text2 = data,
                  .text4 = request.client->address,
                  .value = static_cast<int>(ServerScriptKind),
                  .projectGuid = project ? request.header.guid : QUuid()});
}

void OnScreenActions(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QStringList head = reader.Line().split(u'\t');
    if (LeadingInt(head.first()) != 0)
        return;
    RemoteScreenAction action{.user = {head.value(1), head.value(2)}};
    int count = 0;
    reader.Numbers(action.kind, count, action.value);
    action.lines = reader.Lines();
    CheckedIndex(count, action.lines.size() + 2);
    if (static_cast<SWButtonAction>(action.kind) == SWButtonAction::Script && !action.lines.isEmpty())
        action.lines.first() = RequiredPath(PeerScriptPath(action.lines.first(), request.Project().get()));
    Connected<RemoteScreenActions>().ExecuteScreenAction(action, request.header.guid);
    const std::shared_ptr<CProject> project = request.Project();
    if (!action.user.name.isEmpty() && project && project->batch.linked)
        TheBatchManager().NameOrder(project->batch.unitIndex, action.user);
}

template <bool (*Take)(CProject&, PayloadReader)>
void OnSetAnalysisRecord(ZServRequest& request)
{
    const std::shared_ptr<CProject> project = request.Project();
    if (!project || request.payload.isEmpty())
        return;
    const bool taken = Take(*project, request.Reader());
    request.ReplyNumber(!taken);
    if (!taken)
        return;
    RequireOfPeer(SaveConfiguration(*project, true));
    request.server.ZServNotifyConfigChanged(*project, request.client->id);
    request.server.ZServNotifyProjectClosed(*project, request.client->id);
}

} // namespace

void AddProgramRequests(RequestTable& table)
{
    using enum RequestHandler::Rule;
    table.Add(ZSERV_CMD_GET_USER_ADMINISTRATION, {OnGetUserAdministration});
    table.Add(ZSERV_CMD_GET_PRINTERS, {OnGetPrinters, OnGuiThread});
    table.Add(ZSERV_CMD_SET_RESOURCE_ANALYSIS, {OnSetAnalysisRecord<TakeAnalysis>, OnGuiThread});
    table.Add(ZSERV_CMD_SET_RESOURCE_REPORT, {OnSetAnalysisRecord<TakeReport>, OnGuiThread});
    table.Add(ZSERV_MSG_SCREEN_ACTIONS, {OnScreenActions, OnGuiThread});
    table.Add(ZSERV_MSG_RUN_SCRIPT, {OnRunScript, OnGuiThread});
    table.Add(ZSERV_MSG_SELECT_PRINTER, {OnSelectPrinter, OnGuiThread | CompanionOnly});
    table.Add(ZSERV_MSG_PROGRAM_SETTINGS, {OnProgramSettings, OnGuiThread | CompanionOnly});
    table.Add(ZSERV_MSG_RELOAD_USERS, {OnReloadUsers, OnGuiThread | CompanionOnly});
}
