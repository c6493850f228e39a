#include "app/engine/engine_services.h"

#include "common/busy.h"
#include "drivers/driver_list.h"
#include "engine/acquisition/alarms/alarm_action_queue.h"
#include "engine/acquisition/alarms/alarm_backup.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/acquisition/engine/device_tests.h"
#include "engine/acquisition/engine/engine_control.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/gaps/gap_threads.h"
#include "engine/acquisition/measurement/measurement_loop.h"
#include "engine/acquisition/measurement/measurement_thread.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/project/model/interfaces/project_device_hooks.h"
#include "engine/project/recording/reading/file_commands.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "features/alarms/actions/action_manager.h"
#include "features/alarms/logs/action_log_file.h"
#include "features/alarms/sms/sms_control.h"
#include "features/consumption/consumption_service.h"
#include "features/export/export_queue.h"
#include "features/import/gaps/fgf_manager.h"
#include "features/import/import_readers.h"
#include "features/screens/client_buttons.h"

#include <optional>

namespace {

/// An implementation that is connected for as long as it lives.
template <class Interface, class Implementation>
struct Served {
    Implementation implementation;
    Connection<Interface> connection{implementation};
};

} // namespace

struct EngineServices::Parts {
    Served<MeasurementControl, EngineControl> control;
    Served<DeviceMeasurementHooks, EngineDeviceHooks> deviceHooks;
    Served<DeviceProjectHooks, ProjectDeviceHooks> projectHooks;
    Served<RecordedDataCommands, ProjectDataCommands> dataCommands;
    Served<FileReaders, ImportReaders> fileReaders;
    Served<FileImport, FGFManager> fileImport;
    Served<ActionLog, ActionLogFile> actionLog;
    Served<SmsSender, SMSControl> sms;
    Served<AutomaticActions, AAM> actions;
    Served<AutomaticExport, ExportQueue> exports;
    Served<ResourceAnalyses, ConsumptionService> analyses;
    Served<RemoteScreenActions, ClientButtons> clientButtons;

    std::optional<MeasurementThread> measurementThread;
    GapThreads gapThreads;
    MeasurementLoop loopWithoutThread;
};

EngineServices::EngineServices() : m_parts(std::make_unique<Parts>())
{
    RegisterAllDrivers();
    InitAllDrivers();
}

EngineServices::~EngineServices()
{
    Stop();
}

void EngineServices::Start()
{
    if (m_parts->measurementThread)
        return;
    if (Settings()->alarms.backupConditions)
        LoadAlarmsOfLastRun();
    TheSaveManager().Start();
    m_parts->measurementThread.emplace();
    m_parts->gapThreads.Start();
    TheAlarmActionQueue().Start();
}

bool EngineServices::Stop()
{
    m_parts->actions.implementation.Stop();
    m_parts->fileImport.implementation.StopImportManager();
    m_parts->gapThreads.Stop();
    const auto projects = TheEngine().RunningProjects();
    for (const auto& project : *projects)
        RemoveProject(*project, true);
    ReleaseDevices();
    BreakOffAllDeviceTests();

    m_parts->measurementThread.reset();
    TheAlarmActionQueue().Stop();
    m_parts->exports.implementation.FinishAll();
    TheEngine().PublishClock(0);
    bool written = false;
    // A drive that is away is waited for.
    DoLongWork("Saving data...", BusyFlag::NoCancel,
               [&](const WorkReport&) { written = TheSaveManager().FlushAndStop(); });
    return written;
}

TimeValue EngineServices::RunMeasurementPass()
{
    m_parts->loopWithoutThread.RunPass();
    return m_parts->loopWithoutThread.NextPass();
}
