#include "features/trend/paint/state/data_sources.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/log/service_message.h"
#include "common/time/clock.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/alarms/alarm_periods.h"
#include "engine/project/daf/daf_limits.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/state/graph_state.h"
#include "features/trend/paint/texts.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double PresentAt = 0.9;

TrendFile DescribeFile(const CProject& project, const QString& path, TrendFileKind kind)
{
    const TimeRange range = WidenBySetBacks(project, path, GetDataFileTimes(project, path).range);
    return {path, range.first, range.last, kind};
}

bool SpansAutoFiles(const GraphState& state)
{
    return state.timeRangeMode != 0 && state.project.settings.autoFile.IsOn() && !state.dafEditMode;
}

std::vector<TrendFile> ListComparisonFiles(const GraphState& state)
{
    std::vector<TrendFile> files;
    for (const GraphicCompareInfo& file : state.compareFiles) {
        if (file.shown)
            files.push_back({file.fileName, file.startTime, file.endTime});
    }
    const ReferenceFile& reference = state.project.settings.referenceFile;
    if (!reference.shown || reference.name.isEmpty())
        return files;
    if (FileExists(reference.name))
        files.push_back(DescribeFile(state.project, reference.name, TrendFileKind::Reference));
    return files;
}

void AddDAFFiles(const GraphState& state, const DAFInfo& daf, std::vector<TrendFile>& files)
{
    const auto add = [&](const QString& path, TrendFileKind kind) {
        files.push_back(DescribeFile(state.project, path, kind));
    };
    if (state.dafEditMode && daf.twoReferenceCurves)
        add(daf.secondReferenceFile, TrendFileKind::SecondCurve);
    if (!state.Has(GraphDisplayFlag::DAFLimits) || daf.zones.empty())
        return;
    if (!daf.twoReferenceCurves)
        return add(daf.referenceFile, TrendFileKind::Band);
    for (const auto& [side, kind] :
         {std::pair{DAFSide::Upper, TrendFileKind::UpperBand}, {DAFSide::Lower, TrendFileKind::LowerBand}})
        add(DAFCurveOf(daf, side) == 0 ? daf.referenceFile : daf.secondReferenceFile, kind);
}

double PresetSeconds(const PresetTimeSpan& preset)
{
    return preset.amount * SecondsPerUnit(preset.unit);
}

/// The files of a comparison may lie anywhere.
TimeRange RecordedTimes(const GraphState& state)
{
    TimeRange times{state.startTime, state.endTime};
    for (const GraphicCompareInfo& file : state.compareFiles)
        times = {std::min(times.first, file.startTime), std::max(times.last, file.endTime)};
    return times;
}

void ExtendToLastAutoFile(GraphState& state)
{
    ScanAutoFiles(state.project);
    const std::scoped_lock lock(AutoFileListLock());
    if (const std::vector<AFInfo>& list = state.project.autoFiles.list; !list.empty())
        state.endTime = std::ranges::max_element(list, {}, &AFInfo::lastTime)->lastTime;
}

void ReloadAlarms(GraphState& state)
{
    if (state.Has(GraphDisplayFlag::AlarmRanges))
        LoadAlarmRanges(state);
    LoadAlarmHistory(state);
}

} // namespace

std::vector<TrendFile> ListDataFiles(GraphState& state)
{
    if (state.compareMode)
        return ListComparisonFiles(state);
    const bool series = SpansAutoFiles(state);
    if (!series && !FileExists(state.currentFile)) {
        state.dataFileMissing = true;
        return {};
    }
    std::vector<TrendFile> files{{series ? QString() : state.currentFile, state.startTime, state.endTime}};
    if (const DAFInfo* daf = ShownDAF(state); daf && state.HasTimeAxis())
        AddDAFFiles(state, *daf, files);
    return files;
}

void ReportMissingReferenceFile(GraphState& state)
{
    const ReferenceFile& reference = state.project.settings.referenceFile;
    const bool missing =
        state.compareMode && reference.shown && !reference.name.isEmpty() && !FileExists(reference.name);
    const QString reported = std::exchange(state.missingReferenceFile, missing ? reference.name : QString());
    if (missing && reported != reference.name && state.windowKind != GraphWindowKind::Print)
        ServiceMessage(text::ReferenceFileNotFound);
}

bool ReadFileRange(GraphState& state)
{
    const DataFileTimes times = GetDataFileTimes(state.project, state.currentFile);
    state.fileBlocks = times.blockCount;
    const TimeRange range = WidenBySetBacks(state.project, state.currentFile, times.range);
    state.startTime = range.first;
    state.endTime = range.last;
    return times.blockCount > 0;
}

void ChooseFirstFile(GraphState& state)
{
    state.currentFile = state.project.files.dataFile;
    if (state.online || !state.project.settings.autoFile.IsOn())
        return;
    state.autoFiles.RefreshAutoFileList();
    const QStringList& paths = state.autoFiles.Paths();
    if (paths.isEmpty())
        return;
    const bool pluginChooses = Connected<PluginHooks>().DLLCheckDataFile(state.project, paths.front()).has_value();
    if (pluginChooses || !FileExists(state.currentFile))
        state.currentFile = paths.front();
}

std::unique_ptr<RecordedDataReader> MakeCursorReader(const GraphState& state)
{
    ReadOptions options;
    if (state.compareMode && state.compareCursorFile >= 0 && state.compareCursorFile < std::ssize(state.compareFiles))
        options.file = state.compareFiles[state.compareCursorFile].fileName;
    else if (SpansAutoFiles(state))
        options.range = TimeRange{state.startTime, state.endTime};
    else
        options.file = state.currentFile;
    return std::make_unique<RecordedDataReader>(state.project, options);
}

bool TouchesFileBeingRecorded(const GraphState& state, TimeRange range)
{
    const CProject& project = state.project;
    if (!IsRunningAnywhere(project))
        return false;
    if (!project.settings.autoFile.IsOn() || project.IsRemoteView())
        return true;
    const QString recording = project.files.onlineDataFile;
    if (!SpansAutoFiles(state))
        return IsSamePath(state.currentFile, recording);
    const DataFileTimes times = GetDataFileTimes(project, recording);
    return times.blockCount > 0 && range.last >= std::min(times.range.first, times.range.last);
}

void SetSectionAroundNow(GraphState& state, double span)
{
    const RingExtent ring = GetRingExtent(state);
    state.sectionStart = ring.now - PresentAt * std::min(span, ring.scans * ring.interval);
    state.sectionEnd = state.sectionStart + span;
}

void SetInitialSection(GraphState& state, bool reset)
{
    if (reset)
        state.sectionStart = state.sectionEnd = 0;
    const PresetTimes& presets = state.project.settings.presetTimes;
    if (state.online) {
        if (presets.online.enabled && !state.embedded)
            SetSectionAroundNow(state, PresetSeconds(presets.online));
        return;
    }
    const double span = PresetSeconds(presets.offline);
    if (!presets.offline.enabled || span <= 0 || state.sectionGiven || state.windowKind == GraphWindowKind::DAFEditor)
        return;
    state.sectionStart = presets.offlineFromEnd ? std::max(state.endTime - span, state.startTime) : state.startTime;
    state.sectionEnd = presets.offlineFromEnd ? state.endTime : state.startTime + span;
}

void RefreshAutoFileList(GraphState& state)
{
    if (!state.online)
        state.autoFiles.RefreshAutoFileList();
}

bool CanSelectAutoFile(const GraphState& state, AutoFileStep step)
{
    return state.autoFiles.CanStep(step, state.currentFile);
}

bool SelectAutoFile(GraphState& state, AutoFileStep step, int index)
{
    const std::optional<QString> file = state.autoFiles.Step(step, state.currentFile, index);
    if (!file)
        return false;
    state.currentFile = *file;
    state.profileBlock = 0;
    ReadFileRange(state);
    SetInitialSection(state, true);
    ClearXRanges(state);
    ReloadAlarms(state);
    return true;
}

bool UpdateGraphData(GraphState& state)
{
    const bool newEvents = ReloadChannelEvents(state.project);
    const TimeRange before{state.startTime, state.endTime};
    if (SpansAutoFiles(state))
        ExtendToLastAutoFile(state);
    else if (!state.compareMode && FileExists(state.currentFile))
        ReadFileRange(state);
    if (!newEvents && state.startTime == before.first && state.endTime == before.last)
        return false;

    state.requestedStart = state.startTime;
    state.requestedEnd = state.endTime;
    if (state.HasTimeAxis() && !VisibleRange(state).IsUnset()) {
        const TimeRange shown = VisibleTimes(state);
        state.sectionStart = shown.first;
        state.sectionEnd = shown.first < state.endTime ? std::min(shown.last, state.endTime) : shown.last;
    }
    SetInitialSection(state, false);
    ClearXRanges(state);
    ReloadAlarms(state);
    return true;
}

std::vector<TimeValue> FindCurveStarts(const GraphState& state)
{
    const CProject& project = state.project;
    if (state.compareMode || state.dafEditMode || !project.settings.autoFile.IsOn())
        return {};
    std::vector<TimeValue> starts{project.run.startTime};
    if (!state.online) {
        const std::scoped_lock lock(DataFileLock());
        starts = project.settings.measurementStarts.times;
    }
    const bool series = state.online || SpansAutoFiles(state);
    if (series) {
        const std::scoped_lock lock(AutoFileListLock());
        for (const AFInfo& file : project.autoFiles.list) {
            if (file.IsUsable())
                starts.push_back(file.firstTime);
        }
    }
    const TimeRange shown = state.online ? TimeRange{project.run.startTime, HUGE_VAL}
                                         : TimeRange{series ? 0 : state.startTime, state.endTime};
    std::erase_if(starts, [shown](TimeValue start) { return start < shown.first || start > shown.last; });
    std::ranges::sort(starts);
    return starts;
}

void LoadAlarmRanges(GraphState& state)
{
    const TimeRange times = RecordedTimes(state);
    if (!state.online)
        state.alarmRanges = GetAlarmPeriods(state.project, times.first, times.last);
}

void LoadAlarmHistory(GraphState& state)
{
    const TimeRange times = RecordedTimes(state);
    state.alarmHistory.reset();
    if (!state.online && Settings()->display.alarmColorMode == AlarmColorMode::FromAlarmLog)
        state.alarmHistory = BuildAlarmIntervals(state.project, times.first, times.last);
}

RingExtent GetRingExtent(const GraphState& state)
{
    const ProjectSettings& settings = state.project.settings;
    RingExtent extent{.ring = state.longTerm ? ScanHistory::LongTerm : ScanHistory::ShortTerm,
                      .interval = settings.interval.seconds *
                                  (state.longTerm ? std::max(settings.longTermBuffer.scanDivisor, 1) : 1)};
    const std::scoped_lock lock(state.project.history.lock);
    const ScanHistoryBuffer& ring = state.project.history.rings[extent.ring];
    extent.capacity = ring.capacity;
    extent.scans = static_cast<int>(std::min<std::int64_t>(ring.scansWritten, ring.capacity));
    if (extent.scans > 0) {
        extent.firstTime = ring.times[(ring.scansWritten - extent.scans) % ring.capacity];
        extent.lastTime = ring.times[(ring.scansWritten - 1) % ring.capacity];
    }
    extent.now = extent.scans > 0 && state.project.IsRemoteView() ? extent.lastTime : GetLocalTimeSeconds();
    return extent;
}

void SetShowHistory(GraphState& state, bool on)
{
    state.showHistory = on;
    const AxisRange shown = VisibleRange(state);
    const RingExtent ring = GetRingExtent(state);
    state.historyRange = {ring.scans > 0 ? TimeToAxis(state, ring.firstTime) : shown.start, shown.end};
    state.fullRange = on ? state.historyRange : AxisRange();
}

void RestartRelativeAxis(GraphState& state)
{
    UpdateTimeStep(state);
    if (const AxisRange shown = VisibleRange(state); !shown.IsUnset())
        state.relativeSpan = shown.Span() * SecondsPerAxisUnit(state);
    ClearXRanges(state);
}
