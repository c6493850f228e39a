#include "app/commands/commands.h"

#include "app/commands/texts.h"
#include "engine/project/import/texts.h"
#include "features/acquisition_manager/ui/texts.h"
#include "features/alarms/ui/history/texts.h"
#include "features/alarms/ui/logs/texts.h"
#include "features/alarms/ui/settings/texts.h"
#include "features/analysis/statistics/texts.h"
#include "features/analysis/time_measurement/texts.h"
#include "features/batch/texts.h"
#include "features/export/texts.h"
#include "features/printing/texts.h"
#include "features/project_editor/ui/grid/texts.h"
#include "features/project_editor/ui/math/texts.h"
#include "features/project_editor/ui/project/texts.h"
#include "features/settings_sheet/ui/texts.h"
#include "features/thermal/texts.h"
#include "features/trend/texts.h"
#include "features/user_admin/ui/users/texts.h"
#include "features/value_windows/ui/log/texts.h"
#include "features/value_windows/ui/numeric/texts.h"
#include "toolkit/bars/texts.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/dialogs/texts.h"
#include "workbench/project/texts.h"

void SetHelpTopics()
{
    const auto set = [](const Text& topic, std::initializer_list<CommandId> commands) {
        for (const CommandId id : commands)
            TheCommandRegistry().SetHelpTopic(id, topic.id);
    };
    set(text::BatchFilesTopic,
        {Cmd::NewSession, Cmd::LoadSession, Cmd::SessionConfiguration, Cmd::StartSession, Cmd::StopSession,
         Cmd::OpenBatchDatabase, Cmd::ConnectRemoteSession, Cmd::DisconnectRemoteSession, Cmd::ConvertToBatchFile});
    set(text::GridHelpTopic, {Cmd::NewProject, Cmd::ProjectConfiguration, Cmd::CreateSuccessor, Cmd::SaveAsTemplate});
    set(text::RecordedDataTopic, {Cmd::OpenProject});
    set(text::RemoteProjectsTopic, {Cmd::OpenFromServer, Cmd::LoadIntoServer, Cmd::StartupSnapshot, Cmd::KrsSettings,
                                    Cmd::SetTargetComputer, Cmd::UnlockProject});
    set(text::TopicManagerWindow, {Cmd::SelectActiveProject, Cmd::OpenProjectList, Cmd::ManageProjectLists});
    set(text::AutoFileTopic, {Cmd::SelectRecord, Cmd::CompareAutoFiles});
    set(text::ImportTopic, {Cmd::ImportDeviceFormat, Cmd::DownloadMemory, Cmd::ImportMemoryCard});
    set(text::TopicAsciiFormat, {Cmd::ImportAscii});
    set(text::ExportTopic, {Cmd::ExportChannelData, Cmd::ExportLimitExceedings, Cmd::ExportReferenceFile});
    set(text::DynamicAlarmFileTopic,
        {Cmd::NewDynamicAlarmFile, Cmd::EditDynamicAlarmFile, Cmd::DeleteDynamicAlarmFile, Cmd::SuspendAlarmChecking});
    set(text::WindowLayoutsTopic,
        {Cmd::SelectWindowLayout, Cmd::SaveWindowLayout, Cmd::DeleteWindowLayout, Cmd::WindowLayoutSettings,
         Cmd::SaveCommonLayout, Cmd::DeleteCommonLayout, Cmd::CommonLayoutSettings, Cmd::SelectMultiProjectLayout,
         Cmd::SaveMultiProjectLayout, Cmd::DeleteMultiProjectLayout});
    set(text::PrintLayoutTopic, {Cmd::PrintProcessWindow});
    set(text::TopicUsers, {Cmd::ChangePassword, Cmd::Logout});

    set(text::NumericWindowTopic, {Cmd::RecordedText});
    set(text::OfflineTrendTopic, {Cmd::StandardTrend, Cmd::AnalogDigitalTrend, Cmd::AlarmChannelTrend});
    set(text::ZoneConfigurationTopic, {Cmd::RecordedImage, Cmd::ImageWindow, Cmd::ProfileWindow});
    set(text::TopicEventLog, {Cmd::EventLog, Cmd::LogUserEvent});
    set(text::TopicAlarmLog, {Cmd::ProjectAlarmLog, Cmd::GlobalAlarmLog, Cmd::AlarmActionLog});
    set(text::TopicAdminLog, {Cmd::AdministratorLog});
    set(text::TopicEresSettings, {Cmd::AuditTrail});

    set(text::StartTopic, {Cmd::Start, Cmd::Stop, Cmd::Pause, Cmd::Test, Cmd::ReferenceMeasurement, Cmd::ManualSaving,
                           Cmd::ReferenceFile});
    set(text::AlarmSettingsTopic, {Cmd::AlarmSettings});
    set(text::TopicInterfaceSelection, {Cmd::TestPort});
    set(text::StatisticsTopic, {Cmd::Statistics});
    set(text::UserFunctionsTopic, {Cmd::UserFunctions, Cmd::NewMathFile});
    set(text::PolynomialsTopic, {Cmd::Polynomials});
    set(text::TimeMeasurementsTopic, {Cmd::RunTimeMeasurement});
    set(text::UserToolBarTopic, {Cmd::DefineToolBarScripts});
    set(text::AutomationTopic, {Cmd::RunScript});
    set(text::TroubleTopic, {Cmd::SystemInformation, Cmd::SystemReport, Cmd::SupportArchive});
}
