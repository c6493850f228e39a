#include "engine/acquisition/engine/project_control.h"

#include "common/busy.h"
#include "common/system/measurement_rest.h"
#include "common/system/thread_rules.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/measurement/data_reduction.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/project/logging/logging_means.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/thermal/image_file_names.h"

#include <algorithm>

namespace {

constexpr double PauseWaitSeconds = 10;

void AnnouncePauseChange(CProject& project)
{
    project.run.jobs.Set(ProjectJob::RefreshTitles);
    TheDAManager().UpdateRunningProjects();
}

void StopRecorder(CProject& project, ScanDeviceEntry& entry)
{
    if (entry.thermalRecorder == 0)
        return;
    DeviceCommandBlock block(DEV_CMD_IR_STOP_RECORDING, entry.deviceIndex);
    block.recorder = entry.thermalRecorder;
    ProcessDeviceCommand(&project, block);
    entry.thermalRecorder = 0;
}

} // namespace

bool PauseProject(CProject& project)
{
    AssertGuiThread();
    AtomicFlags<RunState>& state = project.run.state;
    if (state.Has(RunState::Paused))
        return false;
    DoLongWork("Pausing measurement...", BusyFlag::NoCancel,
               [&](const WorkReport&) { TheEngine().WaitForScanEnd(project, PauseWaitSeconds); });
    {
        const ProjectLock lock(project);
        // A scan that never ended is given up: its time would be long past at the end of the pause.
        if (state.Take(RunState::ScanInProgress))
            state.Set(RunState::ScanArmed);
        state.Clear(RunState::Polling);
        state.Set(RunState::Paused);
        SaveRecordedScans(project);
    }
    AnnouncePauseChange(project);
    return true;
}

bool ContinueProject(CProject& project)
{
    AssertGuiThread();
    if (!project.run.state.Has(RunState::Paused))
        return false;
    {
        const ProjectLock lock(project);
        ResumeMeans(project);
        for (const LoggingService service : {LoggingService::Cloud, LoggingService::Sql})
            ResetLoggingMeans(project, service);
        const std::scoped_lock mathLock(project.math.lock);
        ResumeControllers(project.math.running);
    }
    project.run.requests.Set(ScanRequest::MarkPauseEnd);
    project.run.state.Set({RunState::Polling, RunState::ScanArmed});
    project.run.state.Clear(RunState::Paused);
    WakeMeasurement();
    AnnouncePauseChange(project);
    return true;
}

void StartIRRecording(CProject& project)
{
    StopIRRecording(project);
    AssignIRImageFiles(project, ImageFileChange::NamesOnly);
    for (ScanDeviceEntry& entry : project.scanDevices) {
        if (entry.deviceIndex < 0 || entry.thermalImageFile.isEmpty())
            continue;
        DeviceCommandBlock block(DEV_CMD_IR_START_RECORDING, entry.deviceIndex);
        block.fileName = entry.thermalImageFile;
        block.value = project.settings.interval.seconds;
        ProcessDeviceCommand(&project, block);
        entry.thermalRecorder = block.recorder;
    }
}

void StopIRRecording(CProject& project)
{
    for (ScanDeviceEntry& entry : project.scanDevices)
        StopRecorder(project, entry);
}

void UpdateExternalControl()
{
    const auto projects = TheEngine().RunningProjects();
    TheEngine().externalControl = std::ranges::any_of(*projects, [](const auto& project) {
        return project->settings.external.startEnabled || project->settings.external.stopEnabled;
    });
}
