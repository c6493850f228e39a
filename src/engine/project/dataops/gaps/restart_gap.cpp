#include "engine/project/dataops/gaps/restart_gap.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/file_import.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/settings/program/settings.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

namespace {

constexpr int MaxPresetScans = 100'000;
/// With those that fall due meanwhile. Very many channels may take longer than their interval.
constexpr int MostEmptyScans = 2 * MaxPresetScans;

bool WantsRestartGap(const CProject& project)
{
    const GapFillingSettings settings = Settings()->gapFilling;
    if (!project.autoFiles.mayContinueSilently || (!settings.afterRestartWithoutData && !settings.dailyDataCheck))
        return false;
    if (project.batch.linked && !settings.dailyDataCheck && !Connected<MeasurementControl>().IsStartingUnattended())
        return false;
    const bool readsFiles =
        !project.scanDevices.empty() && project.scanDevices.front().deviceType == DeviceType::FILEDRV;
    return project.HasRecordedData() && !project.run.kind.HasAny({RunKind::Reference, RunKind::Test}) &&
           project.run.triggerState != TriggerState::WaitingForStart && !readsFiles &&
           project.settings.reduction.type != ReductionType::NoSaving && project.settings.interval.seconds > 0;
}

struct OnlineFile {
    QString name;
    QString nextName;
    QString path;
    int number = 0;

    static OnlineFile Of(const CProject& project)
    {
        return {project.autoFiles.onlineName, project.autoFiles.nextName, project.files.onlineDataFile,
                project.autoFiles.number};
    }
    void ApplyTo(CProject& project) const
    {
        project.autoFiles.onlineName = name;
        project.autoFiles.nextName = nextName;
        project.files.onlineDataFile = path;
        project.autoFiles.number = number;
    }
};

/// A file that begins in the future is left from a clock that was wrong for a while.
std::optional<AFInfo> NewestAutoFile(const CProject& project)
{
    if (!project.settings.autoFile.IsOn())
        return std::nullopt;
    const TimeValue now = GetLocalTimeSeconds();
    const std::scoped_lock lock(AutoFileListLock());
    const std::vector<AFInfo>& list = project.autoFiles.list;
    const auto newest = std::find_if(list.rbegin(), list.rend(), [now](const AFInfo& entry) {
        return entry.firstTime <= now && FileExists(entry.path);
    });
    return newest == list.rend() ? std::nullopt : std::optional(*newest);
}

/// The gap belongs behind the last recorded scan, which need not be in the file that the new run begins.
OnlineFile FileForGap(const CProject& project)
{
    OnlineFile file = OnlineFile::Of(project);
    const std::optional<AFInfo> newest = NewestAutoFile(project);
    if (!newest)
        return file;
    // A new run may have passed files that only the second copy has. So does the gap.
    const int passed = FileExists(file.path) ? 0 : file.number - 1;
    file.name = newest->name;
    file.path = newest->path;
    if (project.settings.autoFile.mode == AutoFileMode::Extended)
        file.number = std::max(AutoFileNumberFromName(newest->name), passed);
    else
        file.nextName = newest->name;
    return file;
}

/// Its empty files must not take the place of the recorded ones, in a series that keeps or numbers only so many.
int MostFilesOfGap(const AutoFileSettings& series)
{
    constexpr int Share = 10;
    int files = series.filesToKeep > 0 ? series.filesToKeep : std::numeric_limits<int>::max();
    if (series.mode == AutoFileMode::Extended)
        files = std::min(files, series.endNumber - series.restartNumber + 1);
    return std::max(files / Share, 1);
}

/// Returns the first time that got no scan.
TimeValue RecordEmptyScans(CProject& project, TimeValue start, const WorkReport& report)
{
    const OnlineFile runFile = OnlineFile::Of(project);
    const OnlineFile gapFile = FileForGap(project);
    gapFile.ApplyTo(project);
    const bool changesFiles = project.run.kind.Has(RunKind::AutoFileActive);
    int filesLeft = MostFilesOfGap(project.settings.autoFile);
    QString file = gapFile.path;
    TimeValue time = start;
    // Many scans take a while, for which the devices have data, too.
    for (int scans = 1; time < GetLocalTimeSeconds() && scans <= MostEmptyScans; ++scans) {
        report((time - start) / (GetLocalTimeSeconds() - start));
        Connected<MeasurementControl>().DeviceDataToProject(project, time);
        time = start + scans * project.settings.interval.seconds;
        if (std::exchange(file, project.files.onlineDataFile) != file && --filesLeft == 0)
            project.run.kind.Clear(RunKind::AutoFileActive);
    }
    SaveData(project, {.flush = true});
    project.run.kind.Assign(RunKind::AutoFileActive, changesFiles);
    // After a file change within the gap, the run goes on from there.
    if (project.files.onlineDataFile.Get() == gapFile.path)
        runFile.ApplyTo(project);
    return time;
}

void AskDevicesForGap(const CProject& project, TimeRange gap)
{
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        const int index = entry.deviceIndex;
        if (!IsConfiguredDevice(index) || GetDevice(index).EffectiveSuspendMode() != SuspendMode::Running)
            continue;
        Connected<FileImport>().RecordDeviceFailure(index, gap.first - project.settings.interval.seconds);
        Connected<FileImport>().RecordDeviceRecovery(index, gap.last);
        RequestGapFilling(index, gap);
    }
}

TimeValue LastRecordedTime(const CProject& project)
{
    std::unique_lock lock(DataFileLock());
    const TimeValue latest = std::max(project.recorded.totalRange.last, project.recorded.fileRange.last);
    lock.unlock();
    const std::optional<AFInfo> newest =
        latest > GetLocalTimeSeconds() ? NewestAutoFile(project) : std::optional<AFInfo>();
    return newest ? newest->lastTime : latest;
}

} // namespace

bool PresetRestartGap(CProject& project)
{
    project.run.pendingStartTime = 0;
    if (!WantsRestartGap(project))
        return false;
    const double interval = project.settings.interval.seconds;
    const TimeValue now = GetLocalTimeSeconds();
    const TimeValue firstMissing = LastRecordedTime(project) + interval;
    // The clock was set back: the run must not wait for the time that the file ends at.
    if (firstMissing > now + interval)
        return false;
    const TimeValue start = std::max(firstMissing, now - MaxPresetScans * interval);
    WriteTrace(Format("PresetRestartGap %s-%s; Last data scan %s", FormatDateTime(start), FormatDateTime(now),
                      FormatDateTime(firstMissing)));

    project.run.condition.Set(ProjectState::FillingRestartGap);
    TimeValue end = start;
    DoLongWork("Preparing measurement...", BusyFlag::NoCancel,
               [&](const WorkReport& report) { end = RecordEmptyScans(project, start, report); });
    project.run.pendingStartTime = end;
    WriteTrace(FormatDateTime(end), "PresetRestartGap: PresetMStartTime");
    project.run.scanCount = 0;
    project.run.fileScanCount = 0;
    {
        const std::scoped_lock lock(project.history.lock);
        project.history.lastLongTermScan = ScanHistory::SampleNextScan;
    }
    if (end > start)
        AskDevicesForGap(project, {start, end});
    project.run.condition.Clear(ProjectState::FillingRestartGap);
    return true;
}
