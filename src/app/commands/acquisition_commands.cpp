#include "app/commands/commands.h"

#include "app/commands/rules/rules.h"
#include "app/commands/server_reply.h"
#include "app/commands/texts.h"
#include "app/frame/frame_title.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/manager_windows.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/settings/users/users.h"

namespace {

constexpr double TestWindowShare = 2.0 / 3;

bool Confirm(const QString& question)
{
    return AskQuestion(text::ZelkServiceMessage, question) == REQ_CONFIRMED;
}

/// Those of a server are switched there.
QString OutputsStayingOnAt(const CProject& project, OutputsStayingOn when)
{
    return project.IsRemoteView() ? QString() : DescribeOutputsStayingOn(when);
}

/// For the server's records.
QByteArray UserLines()
{
    return FormatStored("%s\n%s\n", GetCurrentUserName(), GetUserId());
}

bool SendToServer(const CProject& project, ZServMessage message, const QByteArray& text)
{
    return Connected<RemoteClient>().ZClientSendMessage(project.remote.serverConnection, message,
                                                        {.projectGuid = project.settings.serverGuid, .text = text});
}

void Start(CProject& project)
{
    if (TheDAManager().Start({.project = &project, .windows = StartWindowOption::Ask}) != StartResult::Started)
        return;
    if (project.IsRemoteView())
        SyncDeviceStatusFromService();
    else
        TheAuditTrail().LogProjectAction(AuditAction::MeasurementStarted, &project);
}

/// False when the request does not reach the server.
bool StopOnServer(CProject& project)
{
    if (!SendToServer(project, ZSERV_MSG_STOP_PROJECT, UserLines()))
        return false;
    const MessageWindow waiting(text::ZelkMessage, text::StoppingMeasurement);
    if (WaitForServerReply(project.settings.serverGuid, ZCLIENT_MSG_STOP_RESULT))
        Connected<RemoteCommands>().NoteStoppedOnServer(project);
    SyncDeviceStatusFromService();
    return true;
}

void Stop(CProject& project)
{
    WarnUnacknowledgedAlarms(project);
    QString name = ShownProjectName(project);
    if (project.IsRemoteView() && !IsServiceClient())
        name += Format(" (@%s)", ConnectionName(project.remote.serverConnection));
    if (!Confirm(Format(text::StopOneQuestion, name) + OutputsStayingOnAt(project, OutputsStayingOn::AfterStop)))
        return;
    if (!project.IsRemoteView())
        TheDAManager().RemoveProject(project);
    else if (!StopOnServer(project))
        return ServiceMessage(text::OperationFailed);
    TheAuditTrail().LogProjectAction(AuditAction::MeasurementStopped, &project);
    if (project.saving.inAlternativeFolder)
        ShowMessage(text::SwitchedToAlternativeFolder);
    Connected<ProjectViews>().ScheduleControlBarUpdate(ControlBarDelay);
}

void Pause(CProject& project)
{
    const bool acquiring = project.run.state.Has(RunState::Polling);
    QString question =
        Format(acquiring ? text::PauseOneQuestion : text::ContinueOneQuestion, ShownProjectName(project));
    if (acquiring)
        question += OutputsStayingOnAt(project, OutputsStayingOn::WhilePaused);
    if (!Confirm(question))
        return;
    if (acquiring ? PauseProject(project) : ContinueProject(project))
        TheAuditTrail().LogProjectAction(acquiring ? AuditAction::MeasurementPaused : AuditAction::MeasurementContinued,
                                         &project);
}

void Test(CProject& project)
{
    if (!project.IsRemoteView()) {
        if (TheDAManager().StartTestMeasurement(project, false))
            TheAuditTrail().LogProjectAction(AuditAction::MeasurementTested, &project);
    } else if (Connected<RemoteCommands>().StartRemoteMeasurement(project, true)) {
        Connected<DAManagerWindows>().OpenCentredTextWindow(project, TestWindowShare);
        SyncDeviceStatusFromService();
    }
}

void EnterKeyInputValues()
{
    QStringList names;
    QList<int> devices;
    for (int index = 0; index < DeviceCount(); ++index) {
        if (GetDevice(index).type == DeviceType::KEYDRV) {
            names += GetDevice(index).name;
            devices += index;
        }
    }
    const int row = devices.size() == 1 ? 0 : RunSelectionWindow(names, text::SelectKeyInputDevice);
    if (row < 0)
        return;
    DeviceCommandBlock block(DEV_CMD_SETTINGS_DIALOG, devices[row]);
    block.parameter = static_cast<int>(DeviceDialogMode::ValuesOnly);
    block.logChanges = true;
    ProcessDeviceCommand(nullptr, block);
    SaveCfgFile();
}

void UpdateDeviceSetup(CProject& project)
{
    if (project.IsRemoteView()) {
        if (!SendToServer(project, ZSERV_MSG_UPDATE_DEVICES, UserLines()))
            ServiceMessage(text::OperationFailed);
    } else {
        MakeDeviceUpdateInfo(project);
        UpdateDevices(project);
    }
}

} // namespace

void HandleAcquisitionCommands()
{
    HandleProjectCommand(Cmd::Start, Start);
    HandleProjectCommand(Cmd::Stop, Stop);
    HandleProjectCommand(Cmd::Pause, Pause);
    HandleProjectCommand(Cmd::Test, Test);
    HandleCommand(Cmd::KeyInputValue, EnterKeyInputValues);
    HandleProjectCommand(Cmd::UpdateDeviceSetup, UpdateDeviceSetup);
    HandleCommand(Cmd::PluginStart, [] { Connected<PluginHooks>().CTStart(); });
}
