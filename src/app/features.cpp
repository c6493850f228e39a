#include "app/features.h"

#include "app/alarm_window_feature.h"
#include "app/commands/commands.h"
#include "app/core/program_requests.h"
#include "app/login/desktop_login.h"
#include "engine/acquisition/manager/service_status.h"
#include "features/acquisition_manager/ui/acquisition_windows.h"
#include "features/alarms/actions/paint/picture_exporter.h"
#include "features/alarms/ui/history/alarm_history_window.h"
#include "features/alarms/ui/logs/log_windows.h"
#include "features/batch/ui/batch_feature.h"
#include "features/cloud/cloud_feature.h"
#include "features/consumption/ui/consumption_feature.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/explorer/ui/project_view.h"
#include "features/export/ui/export_feature.h"
#include "features/external_control/ecs_server.h"
#include "features/plc_editor/ui/plc_editor_frame.h"
#include "features/plugins/plugin.h"
#include "features/print_jobs/ui/print_job_queue.h"
#include "features/printing/ui/printing_feature.h"
#include "features/project_editor/ui/grid/config_window.h"
#include "features/project_editor/ui/project/project_settings_dialogs.h"
#include "features/remote/central/ui/krs_feature.h"
#include "features/remote/modem/ui/modem_feature.h"
#include "features/remote/ui/remote_feature.h"
#include "features/screens/ui/screens_feature.h"
#include "features/scripting/ui/scripting_feature.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/sql_logging/sql_feature.h"
#include "features/thermal/paint/camera_pictures.h"
#include "features/thermal/ui/thermal_feature.h"
#include "features/trend/ui/trend_feature.h"
#include "features/value_windows/ui/live/live_view.h"
#include "features/value_windows/ui/log/log_view.h"
#include "features/value_windows/ui/numeric/num_frame.h"
#include "features/value_windows/ui/statistics/statistic_window.h"
#include "features/value_windows/ui/time_measurement/time_measurement_windows.h"
#include "features/value_windows/ui/value_tool_bars.h"
#include "features/web/paint/web_feature.h"
#include "features/window_layouts/ui/layout_feature.h"
#include "workbench/dialogs/devices/ftp_file_dialog.h"
#include "workbench/project/dialog_import_ascii.h"
#include "workbench/project/project_prompt_windows.h"

Features::Features()
{
    // One line for each subsystem: `RegisterName();` or `Keep(RegisterName());`.
    Keep(std::make_shared<DesktopLogin>());
    Keep(RegisterProjectPromptWindows());
    Keep(RegisterAcquisitionWindows());
    Keep(RegisterDeviceManager());
    Keep(RegisterImportDialogs());
    Keep(RegisterFTPFileDialog());
    RegisterTrendWindows();
    RegisterLiveWindows();
    RegisterNumericWindow();
    AddValueToolBars();
    Keep(RegisterProjectExplorer());
    RegisterStatisticWindow();
    RegisterTimeMeasurement();
    Keep(RegisterExport());
    Keep(RegisterConsumption());
    Keep(RegisterWindowLayouts());
    Keep(RegisterBatchManager());
    Keep(RegisterSqlLogging());
    Keep(RegisterCloudUpload());
    Keep(std::make_shared<ECS>());
    RegisterConfigurationWindow();
    Keep(RegisterProjectSettings());
    Keep(RegisterProcessScreens());
    Keep(std::make_shared<ScriptingFeature>());
    Keep(RegisterWebServer());
    Keep(std::make_shared<ProgramRequests>());
    Keep(std::make_shared<Plugin>());
    Keep(RegisterConfigSheet());
    Keep(RegisterAlarmWindowFeature());
    RegisterAlarmHistoryWindow();
    RegisterProgramLogWindows();
    RegisterEventLogWindow();
    Keep(RegisterImageExport());
    Keep(RegisterCameraPictures());
    Keep(RegisterThermalWindows());
    Keep(RegisterPrintLayouts());
    Keep(RegisterPlcEditor());
    Keep(RegisterPrintQueue());
    Keep(RegisterRemoteLink({IsServiceConnectionOpen, ReadServicePort, PublishServicePort}));
    RegisterCentralServerSettings();
    Keep(RegisterModemConnection());

    // Last: the commands that needed only a window kind or an interface of those above.
    HandleFeatureCommands();
}

Features::~Features()
{
    while (!m_kept.empty())
        m_kept.pop_back();
}
