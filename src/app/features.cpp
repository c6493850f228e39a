#include "app/features.h"

#include "acquisition/ui/acquisition_windows.h"
#include "alarms/actions/paint/picture_exporter.h"
#include "alarms/ui/history/alarm_history_window.h"
#include "alarms/ui/logs/log_windows.h"
#include "app/alarm_window_feature.h"
#include "app/commands/commands.h"
#include "app/login/desktop_login.h"
#include "config/ui/grid/config_window.h"
#include "config/ui/project/project_settings_dialogs.h"
#include "config/ui/sheet/config_sheet.h"
#include "devices/manager/device_manager.h"
#include "print/layouts/layout_feature.h"
#include "project/import/ui/dialog_import_ascii.h"
#include "project/ui/project_prompt_windows.h"
#include "views/explorer/project_view.h"
#include "views/live/live_view.h"
#include "views/log/log_view.h"
#include "views/numeric/num_frame.h"
#include "views/statistics/statistic_window.h"
#include "views/time_measurement/time_measurement_windows.h"
#include "views/trend/trend_feature.h"

Features::Features()
{
    // One line for each subsystem: `RegisterName();` or `Keep(RegisterName());`.
    Keep(std::make_shared<DesktopLogin>());
    Keep(RegisterProjectPromptWindows());
    Keep(RegisterAcquisitionWindows());
    Keep(RegisterDeviceManager());
    Keep(RegisterImportDialogs());
    RegisterTrendWindows();
    RegisterLiveWindows();
    RegisterNumericWindow();
    Keep(RegisterProjectExplorer());
    RegisterStatisticWindow();
    RegisterTimeMeasurement();
    Keep(RegisterWindowLayouts());
    RegisterConfigurationWindow();
    Keep(RegisterProjectSettings());
    Keep(RegisterConfigSheet());
    Keep(RegisterAlarmWindowFeature());
    RegisterAlarmHistoryWindow();
    RegisterProgramLogWindows();
    RegisterEventLogWindow();
    Keep(RegisterImageExport());

    // Last: the commands that needed only a window kind or an interface of those above.
    HandleFeatureCommands();
}

Features::~Features()
{
    while (!m_kept.empty())
        m_kept.pop_back();
}
