#include "engine/project/dataops/gaps/gap_projects.h"

#include "common/files/file_content.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/waits.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_gap_file.h"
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
#include "engine/settings/startup/program_paths.h"

namespace {

constexpr std::uint8_t GapDataDisplayType = 16;
constexpr double LongestWaitSeconds = 30.0 * SecondsPerDay;

/// Lies beside a gap-data project and names the projects that it waits for, in UTF-8.
QString WaitingListOf(const QString& path)
{
    return ReplaceFileExtension(path, "gap");
}

QByteArray NameInWaitingList(const CProject& project)
{
    return PathAtHome(project).toUtf8();
}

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

void ResumeGapDownloads(const CProject& project)
{
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (!IsConfiguredDevice(entry.deviceIndex))
            continue;
        for (const TimeRange gap : TakeLeftDeviceGaps(entry.deviceIndex))
            RequestGapFilling(entry.deviceIndex, {gap.first, gap.last != 0 ? gap.last : GetLocalTimeSeconds()});
    }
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

bool AnnounceGapDataProject(const QString& path, int deviceIndex)
{
    auto projects = Connected<MeasurementControl>().RunningProjects();
    // A device brings the last of its data as its measurement ends.
    for (const std::shared_ptr<CProject>& project : OpenProjects()) {
        if (project->run.serviceJobs.Has(ServiceJob::RecordingStopped) && std::ranges::count(projects, project) == 0)
            projects.push_back(project);
    }
    std::erase_if(projects, [deviceIndex](const std::shared_ptr<CProject>& project) {
        const std::scoped_lock lock(project->history.lock);
        return GetScanDeviceSlot(*project, deviceIndex) < 0;
    });
    if (projects.empty())
        return false;
    QByteArray waiting;
    for (const std::shared_ptr<CProject>& project : projects)
        waiting += NameInWaitingList(*project) + '\n';
    if (!WriteWholeFile(WaitingListOf(path), waiting))
        WriteLogLine("AnnounceGapDataProject: cannot write " + WaitingListOf(path));
    const std::scoped_lock lock(GapListLock());
    for (const std::shared_ptr<CProject>& project : projects)
        project->gaps.announced.push_back({GetLocalTimeSeconds(), path});
    return true;
}

void ResumeGapImports(CProject& project)
{
    for (const FoundFile& list : ListFiles(GetProgramPath(ProgramPath::TemporaryFolder), "*.gap", false)) {
        const QString path = ReplaceFileExtension(list.path, "pro");
        if (!FileExists(path)) {
            RemoveFile(list.path);
            continue;
        }
        const QByteArray waiting = ReadWholeFile(list.path).value_or(QByteArray());
        if (!waiting.split('\n').contains(NameInWaitingList(project)))
            continue;
        const std::scoped_lock lock(GapListLock());
        if (std::ranges::count(project.gaps.announced, path, &GapProjectInfo::path) == 0)
            project.gaps.announced.push_back({GetLocalTimeSeconds(), path});
    }
}

bool EndGapImport(const CProject& project, const QString& path)
{
    const QString list = WaitingListOf(path);
    QByteArrayList waiting = ReadWholeFile(list).value_or(QByteArray()).split('\n');
    waiting.removeAll(NameInWaitingList(project));
    if (std::ranges::all_of(waiting, &QByteArray::isEmpty)) {
        RemoveFile(list);
        return true;
    }
    if (!WriteWholeFile(list, waiting.join('\n')))
        WriteLogLine("EndGapImport: cannot write " + list);
    return false;
}

bool AwaitsGapImport(const QString& file)
{
    const QString list = WaitingListOf(file);
    return FileExists(list) && GetFileTimeValue(list) > GetClockForDeletion() - LongestWaitSeconds;
}
