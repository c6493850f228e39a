#include "engine/project/dataops/gaps/gap_projects.h"

#include "common/files/file_content.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/gap_state.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"

namespace {

constexpr std::uint8_t GapDataDisplayType = 16;

void DescribeGapData(CProject& project, const GapData& data)
{
    const DeviceInterfaceData& device = GetDevice(data.deviceIndex);
    project.settings.origin = project.settings.storedOrigin = ProjectOrigin::DeviceDownload;
    project.settings.displayType = GapDataDisplayType;
    SetProjectPath(project, MakeUniqueProjectFileName(data.deviceIndex));
    MakeDataFileName(project);
    SetScanInterval(project, data.scanInterval);
    for (const QString& name : data.channelNames) {
        Channel& channel = project.channels.Append({});
        channel.settings.deviceType = device.type;
        channel.settings.specifier = device.specifier;
        channel.settings.inputName = name.left(MaxInputNameLength);
        channel.settings.uniqueId = channel.number;
    }
    InitScanDevices(project);
    ScanDeviceEntry& entry = project.scanDevices.at(0);
    entry.identification = data.setupText.isEmpty() ? device.deviceInfoText : data.setupText;
    entry.serialNumber = device.serial;
}

} // namespace

void RequestGapFilling(int deviceIndex, TimeRange gap)
{
    DeviceCommandBlock block(DEV_CMD_FILL_GAP, deviceIndex);
    block.rangeStart = gap.first;
    block.rangeEnd = gap.last;
    ProcessDeviceCommand(nullptr, block);
}

bool CreateGapDataProject(const GapData& data)
{
    if (data.channelNames.isEmpty() || !IsConfiguredDevice(data.deviceIndex))
        return false;
    const QString deviceName = GetDevice(data.deviceIndex).name;
    const std::shared_ptr<CProject> project = CreateProject(OpenKind::Hidden);
    WriteTrace("CreateGapDataProject1", deviceName);
    DescribeGapData(*project, data);
    const bool written =
        SaveProjectFile(*project) == SaveResult::Saved && WriteWholeFile(project->files.dataFile, data.blocks);
    WriteTrace("CreateGapDataProject2", deviceName);
    if (written)
        AnnounceGapDataProject(project->files.path, data.deviceIndex);
    else
        RemoveProjectFile(project->files.path, true);
    WriteTrace("CreateGapDataProject3", deviceName);
    return written;
}

void AnnounceGapDataProject(const QString& path, int deviceIndex)
{
    auto projects = Connected<MeasurementControl>().RunningProjects();
    // A device brings the last of its data as its measurement ends.
    for (const std::shared_ptr<CProject>& project : OpenProjects()) {
        if (project->run.serviceJobs.Has(ServiceJob::RecordingStopped) && std::ranges::count(projects, project) == 0)
            projects.push_back(project);
    }
    const std::scoped_lock lock(GapListLock());
    for (const std::shared_ptr<CProject>& project : projects) {
        if (GetScanDeviceSlot(*project, deviceIndex) >= 0)
            project->gaps.announced.push_back({GetLocalTimeSeconds(), path});
    }
}
