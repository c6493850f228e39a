// Bringing the settings and channels of a configuration into a project.

#include "engine/project/change/take_over.h"

#include "common/connector.h"
#include "common/log/step_trace.h"
#include "common/painted_waits.h"
#include "common/time/clock.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/automatic_export.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/alarms/alarm_lines.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/logging/catch_up.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/project_thread.h"
#include "engine/project/model/project_uses.h"
#include "engine/project/model/screen_items.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/project_variables.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/model/state/view_state.h"
#include "engine/project/recording/reading/consumption.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/runtime/outputs.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/scheduled_jobs.h"
#include "engine/project/runtime/triggers.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/tokens/variables.h"

#include <QHash>

#include <algorithm>

namespace {

constexpr double UseWaitSeconds = 10;
constexpr double SaveWaitSeconds = 2;

/// Marks the take-over and keeps the threads of remote clients away from the project.
class TakeOverScope {
public:
    explicit TakeOverScope(CProject& project) : m_project(project), m_hasClients(HasConnectedClients(project))
    {
        m_project.edit.takingOver = true;
        if (m_hasClients)
            Connected<RemoteServer>().SuspendClientThreads();
    }

    ~TakeOverScope()
    {
        m_project.edit.takingOver = false;
        if (m_hasClients)
            Connected<RemoteServer>().ResumeClientThreads();
    }

    TakeOverScope(const TakeOverScope&) = delete;
    TakeOverScope& operator=(const TakeOverScope&) = delete;

private:
    CProject& m_project;
    bool m_hasClients;
};

/// Those of a reference measurement count, too.
bool HasBlocks(const CProject& project)
{
    return project.IsMeasuring() || project.HasRecordedData() || !project.settings.zeroMeasurement.records.empty();
}

int UniqueIdOf(const Channel& channel)
{
    return channel.settings.uniqueId;
}

/// Whether formulas and buffers that were made for the one fit the other.
bool HasSameShape(const CProject& a, const CProject& b)
{
    const auto isSameSlot = [](const Channel& x, const Channel& y) {
        return UniqueIdOf(x) == UniqueIdOf(y) && x.IsStored() == y.IsStored();
    };
    return std::ranges::equal(a.channels, b.channels, isSameSlot);
}

bool HasSameBuffers(const ProjectSettings& a, const ProjectSettings& b)
{
    return a.interval.seconds == b.interval.seconds && a.format.blockCrc == b.format.blockCrc &&
           a.format.saveMode == b.format.saveMode && a.longTermBuffer.enabled == b.longTermBuffer.enabled;
}

/// A configuration that came as a file has no script texts; a running project must not lose those that it has loaded.
void KeepLoadedScripts(ProjectSettings& settings, const ProjectSettings& old)
{
    for (int event = 0; event < ScriptEventCount; ++event) {
        ScriptEventEntry& entry = settings.automation.scripts.events[event];
        const ScriptEventEntry& loaded = old.automation.scripts.events[event];
        if (entry.script.isNull() && entry.file == loaded.file)
            entry.script = loaded.script;
        entry.fileTime = loaded.fileTime;
    }
    for (AlarmActionInfo& action : settings.alarms.actions) {
        if (action.type != ALARM_ACTION_SCRIPT || !action.script.isNull())
            continue;
        const auto loaded = std::ranges::find(old.alarms.actions, action.text, &AlarmActionInfo::text);
        if (loaded != old.alarms.actions.end())
            action.script = loaded->script;
    }
}

void TakeSettings(CProject& project, const CProject& source, bool wholeLists)
{
    ProjectSettings settings = source.settings;
    const ProjectSettings& old = project.settings;
    KeepLoadedScripts(settings, old);
    if (!wholeLists) {
        // The recording has moved these on since the copy was made.
        settings.measurementStarts.times = old.measurementStarts.times;
        settings.home = old.home;
        settings.batchRestore = old.batchRestore;
        // A first start settles it, and what is recorded has it then.
        if (HasBlocks(project))
            settings.format = old.format;
        settings.analyses = old.analyses;
        settings.reports = old.reports;
        settings.screens = ScreensOnChannelsOf(source, project);
        // The batches of a unit start and name its files, perhaps only since then.
        if (project.batch.linked && old.autoFile.mode == AutoFileMode::BatchManager) {
            settings.autoFile.mode = old.autoFile.mode;
            settings.autoStart.enabled = old.autoStart.enabled;
            settings.autoStop.enabled = old.autoStop.enabled;
        }
    }
    if (project.IsMeasuring())
        settings.guid = old.guid;

    for (const ScriptEvent event : {ScriptEvent::EachScan, ScriptEvent::BeforeScan}) {
        if (!settings.automation.scripts[event].script.isNull())
            project.run.scripts.running = false;
    }
    RemoveItemsWithoutChannel(settings.screens, source.channels.Count());
    project.settings = std::move(settings);
}

void TakeScanDevices(CProject& project, const CProject& source)
{
    std::vector<ScanDeviceEntry> entries = source.scanDevices;
    for (ScanDeviceEntry& entry : entries) {
        // The project may have checked the device since the configuration was made.
        const auto own = std::ranges::find_if(project.scanDevices, [&](const ScanDeviceEntry& each) {
            return each.deviceType == entry.deviceType && each.specifier == entry.specifier;
        });
        if (own != project.scanDevices.end()) {
            entry.identification = own->identification;
            entry.serialNumber = own->serialNumber;
        }
        const int slot = project.IsMeasuring() ? GetScanDeviceSlot(project, entry.deviceIndex) : -1;
        entry.thermalRecorder = slot < 0 ? 0 : project.scanDevices[slot].thermalRecorder;
        if (slot >= 0)
            entry.thermalImageFile = project.scanDevices[slot].thermalImageFile;
    }
    project.scanDevices = std::move(entries);
}

QHash<int, const Channel*> ChannelsById(const ChannelList& channels)
{
    QHash<int, const Channel*> byId;
    for (const Channel& channel : channels) {
        if (UniqueIdOf(channel) != 0 && !byId.contains(UniqueIdOf(channel)))
            byId.insert(UniqueIdOf(channel), &channel);
    }
    return byId;
}

void TakeChannels(CProject& project, ChannelList channels)
{
    std::vector<int> ids;
    std::ranges::transform(channels, std::back_inserter(ids), UniqueIdOf);
    const auto formerNumber = FollowChannels(ids, project);
    for (Channel& channel : channels) {
        const int number = formerNumber ? (*formerNumber)(channel.number) : channel.number;
        if (const Channel* old = project.channels.Find(number)) {
            CopyRunState(channel, *old);
        } else {
            channel.run.isNew = true;
            if (project.IsMeasuring())
                channel.run.current = {}; // a formula that counts begins with 0
        }
    }
    std::swap(project.channels, channels);
    // The alarm pass has counted the levels that were switched on in the copy, but has not seen them here.
    project.alarms.switchedOnCount.reset();
    project.views.retiredChannels.push_back(std::move(channels));
}

/// The current alarms follow their channels, and go with them.
void RenumberCurrentAlarms(CProject& project)
{
    const QHash<int, const Channel*> channels = ChannelsById(project.channels);
    std::erase_if(project.alarms.current,
                  [&](const ChannelAlarmInfo& alarm) { return !channels.contains(alarm.channelId); });
    for (ChannelAlarmInfo& alarm : project.alarms.current)
        alarm.channelNumber = channels.value(alarm.channelId)->number;
    project.run.jobs.Set(ProjectJob::AlarmListChanged);
}

/// Text tokens and scripts go on with the last results. Those of removed channels go.
void RenumberStatistics(CProject& project, const std::vector<int>& formerIds)
{
    std::optional<ChannelRenumbering> renumber;
    for (StatisticResultInfo& result : project.statistics.holders) {
        const std::vector<StatisticResultItemInfo> former = std::exchange(result.channels, {});
        result.channels.resize(static_cast<std::size_t>(project.channels.Count()));
        if (result.scanCount == 0 || former.size() != formerIds.size())
            continue;
        if (!renumber)
            renumber = FollowChannels(formerIds, project).value_or([](int number) { return number; });
        for (int number = 1; number <= std::ssize(former); ++number) {
            if (const int now = (*renumber)(number); now != 0)
                result.channels[now - 1] = former[number - 1];
        }
    }
}

void TakePreparedMath(CProject& project, const CProject& source)
{
    project.math.prepared = source.math.prepared;
    project.math.historySpan = source.math.historySpan;
    project.math.usage = source.math.usage;
    project.run.condition.Assign(ProjectState::MathNotReady, source.run.condition.Has(ProjectState::MathNotReady));
    project.run.jobs.Assign(ProjectJob::MeansAndIntegrals, source.run.jobs.Has(ProjectJob::MeansAndIntegrals));

    const std::scoped_lock lock(project.math.lock);
    project.math.formulaTexts = source.math.formulaTexts;
    project.math.scriptRegisters = source.math.scriptRegisters;
}

void TakeVariables(CProject& project, const CProject& source)
{
    std::unique_lock lock(source.variables.lock);
    const std::vector<ProjectVariableInfo> variables = source.variables.list;
    lock.unlock();
    for (const ProjectVariableInfo& variable : variables) {
        if (variable.flags.Has(VariableFlag::TakenOver))
            SetVariable(project, variable.name, variable.value, variable.flags);
    }
}

/// With the ids of the channels, by position.
struct RunningSums {
    std::vector<int> channelIds;
    std::vector<TotalizerInfo> totalizers;
};

RunningSums SumsOf(const CProject& project)
{
    const std::scoped_lock lock(project.math.lock);
    return {ChannelIds(project),
            project.IsMeasuring() ? project.math.running.totalizers : std::vector<TotalizerInfo>()};
}

/// Gives the totalizers the sums that they had while they were running. False when one of them was not.
bool KeepSums(CProject& project, const RunningSums& running)
{
    const auto renumbering = FollowChannels(running.channelIds, project);
    const std::scoped_lock lock(project.math.lock);
    bool complete = true;
    for (TotalizerInfo& totalizer : project.math.running.totalizers) {
        const auto former = std::ranges::find_if(running.totalizers, [&](const TotalizerInfo& old) {
            const int number = renumbering ? (*renumbering)(old.channelNumber) : old.channelNumber;
            return number == totalizer.channelNumber && old.multiple == totalizer.multiple &&
                   old.unit == totalizer.unit;
        });
        complete &= former != running.totalizers.end();
        if (former == running.totalizers.end())
            continue;
        totalizer.periodStart = former->periodStart;
        totalizer.sum = former->sum;
        totalizer.unrecorded = former->unrecorded;
        totalizer.lastValue = former->lastValue;
        totalizer.lastStepTime = former->lastStepTime;
        totalizer.wraps = former->wraps;
    }
    return complete;
}

/// A series may have deleted scans of a running period.
bool MayLackScansOfPeriod(CProject& project)
{
    const TimeValue periodStart = LimitToTotalizerStart(project, GetLocalTimeSeconds());
    const std::scoped_lock lock(AutoFileListLock());
    return DeletesOlderFiles(project) && std::ranges::none_of(project.autoFiles.list, [&](const AFInfo& file) {
               return file.IsUsable() && file.firstTime <= periodStart;
           });
}

/// Totalizers are read back from the files. Where those lack scans, the ones that were running know better.
void RestartMath(CProject& project, const RunningSums& running)
{
    const bool recorded =
        project.math.prepared.totalizers.empty() || TheSaveManager().WaitForProjectSaved(project, SaveWaitSeconds);
    const bool complete = ResetMathStates(project);
    if (!complete || !recorded || project.settings.reduction.type != ReductionType::Off ||
        project.saving.inAlternativeFolder || MayLackScansOfPeriod(project))
        KeepSums(project, running);
}

/// A running project knows them by their places in the lists.
void FindInputsAndTrigger(CProject& project)
{
    ProjectRunState& run = project.run;
    const auto find = [](bool enabled, const QString& name, ExternalInputState& input) {
        if (const int index = enabled ? FindDigitalInput(name) : -1; index != input.index)
            input = {.index = index};
    };
    const ExternalStartStop& external = project.settings.external;
    find(external.startEnabled, external.startInput, run.startInput);
    find(external.stopEnabled, external.stopInput, run.stopInput);

    const TriggerDevice& trigger = project.settings.triggerDevice;
    const int device = trigger.IsSet() ? FindDevice(trigger.type, trigger.specifier) : NoDevice;
    const bool wasTriggered = run.schedule.triggerDeviceIndex >= 0;
    // One that the project does not measure would end the scans for good.
    if (device < 0 || GetScanDeviceSlot(project, device) >= 0)
        run.schedule.triggerDeviceIndex = device;
    // No periods were missed while there were none.
    if (wasTriggered && device < 0)
        run.requests.Set(ScanRequest::ScanNow);
}

/// Everything that other threads read, in one step.
void ExchangeConfiguration(CProject& project, const CProject& source, ChannelList channels, bool takePreparedMath,
                           bool wholeLists)
{
    // A holder of the first lock may be waiting for the save thread, so that thread is stopped second.
    const std::scoped_lock dataLock(DataFileLock());
    const SaveHold hold(project);
    const ConfigurationLock lock(project);
    const bool sameShape = HasSameShape(project, source);
    const bool sameBuffers = sameShape && HasSameBuffers(project.settings, source.settings);

    std::vector<int> formerIds;
    std::ranges::transform(project.channels, std::back_inserter(formerIds), UniqueIdOf);
    TakeSettings(project, source, wholeLists);
    TakeScanDevices(project, source);
    if (!sameShape)
        KeepLoggedChannelNumbers(project);
    TakeChannels(project, std::move(channels));
    if (takePreparedMath)
        TakePreparedMath(project, source);
    // Their sums may have other zero corrections, user columns or counter maxima in them.
    project.recorded.checkpoints.clear();
    if (!sameShape) {
        RenumberCurrentAlarms(project);
        RenumberSqlAlarmRecords(project, formerIds);
        RenumberStatistics(project, formerIds);
    }
    InitScanDevices(project);
    UpdateOutputUseFlag(project);
    if (!project.IsMeasuring()) {
        // Live windows still show the last scans, which have the former channels.
        if (!sameShape)
            ResetScanHistory(project);
        return;
    }

    FindMissingAlarmOutput(project);
    FindInputsAndTrigger(project);
    ArmAddedTriggers(project);
    SetReductionTimeBase(project);
    PresetIntervalClass(project);
    if (!sameBuffers)
        InitScanHistory(project);
}

} // namespace

void WaitUntilUnused(const CProject& project)
{
    const PaintedWaits waits;
    InterruptCatchUps();
    Connected<AutomaticExport>().FinishExports(project);
    const double end = GetPerformanceSeconds() + UseWaitSeconds;
    // Print jobs need this very thread to get done, as does what lies on its stack.
    while (CountUsesOfOtherThreads(project) > 0 && GetPerformanceSeconds() < end)
        SleepMilliseconds(1);
}

void KeepOwnLists(const ProjectSettings& project, ProjectSettings& configuration)
{
    const bool knowsBands = std::ranges::equal(project.dynamicAlarmFiles, configuration.dynamicAlarmFiles, {},
                                               &DAFInfo::name, &DAFInfo::name);
    configuration.dynamicAlarmFiles = project.dynamicAlarmFiles;
    if (!knowsBands) {
        configuration.alarms.useDynamicAlarmFile = project.alarms.useDynamicAlarmFile;
        configuration.alarms.dynamicAlarmFileIndex = project.alarms.dynamicAlarmFileIndex;
    }

    const int selected = configuration.zeroMeasurement.selected;
    const bool knowsReferences = configuration.zeroMeasurement.records.size() == project.zeroMeasurement.records.size();
    configuration.zeroMeasurement = project.zeroMeasurement;
    if (knowsReferences)
        configuration.zeroMeasurement.selected = selected;
}

bool FitsRecordedData(const CProject& project, const CProject& configuration)
{
    return !HasBlocks(project) || CanReadBlocksOf(project, configuration);
}

void TakeOverConfiguration(CProject& project, const CProject& source, TakeMath takeMath, bool wholeLists)
{
    TakeOverConfiguration(project, source, CopyPreparedChannels(source), takeMath, wholeLists);
}

ChannelList CopyPreparedChannels(const CProject& source)
{
    ChannelList channels = source.channels;
    for (Channel& channel : channels)
        ResolveAlarmReferences(channel, source);
    return channels;
}

void TakeOverConfiguration(CProject& project, const CProject& source, ChannelList channels, TakeMath takeMath,
                           bool wholeLists)
{
    AssertProjectThread(project);
    TraceStep("CProject::TakeOverConfiguration");
    const ProjectLock hold(project);
    const TakeOverScope scope(project);
    if (project.IsMeasuring())
        SaveData(project, {.flush = true});

    // Compiled formulas name channels by position, so they do not survive another order.
    const bool newMath =
        takeMath == TakeMath::Yes || (project.math.prepared.formulas && !HasSameShape(project, source));
    const bool takePreparedMath = takeMath == TakeMath::Yes && source.math.prepared.formulas;
    const bool newZero = source.settings.zeroMeasurement.selected != project.settings.zeroMeasurement.selected;
    const RunningSums sums = SumsOf(project);
    const ScheduleCopies schedules = CopySchedules(project);
    ExchangeConfiguration(project, source, std::move(channels), takePreparedMath, wholeLists);

    if (newMath && !takePreparedMath)
        InitMath(project, true);
    if (newZero)
        ForgetZeroValues(project);
    if (newMath || newZero)
        ReadZeroMeasurement(project);
    if (newMath)
        RestartMath(project, sums);
    TakeVariables(project, source);
    project.views.screensChanged = true;
    Connected<ResourceAnalyses>().TakeOverAnalyses(project, source, wholeLists);
    project.run.condition.Set(ProjectState::ConfigurationTaken);
    ContinueSchedules(project, schedules);
}

void RestartRunningMath(CProject& project)
{
    if (!project.IsMeasuring())
        return;
    const ProjectLock hold(project);
    const RunningSums sums = SumsOf(project);
    CopyMathState(project);
    ResetMathFunctions(project);
    // Only new ones are read back from the files, which takes long after many scans.
    if (!KeepSums(project, sums)) {
        SaveData(project, {.flush = true});
        RestartMath(project, sums);
        KeepSums(project, sums);
    }
}

bool RecompileMath(CProject& project)
{
    if (!InitMath(project, true))
        return false;
    ReadZeroMeasurement(project);
    RestartRunningMath(project);
    return true;
}

ScreenDesign ScreensOnChannelsOf(const CProject& configuration, const CProject& project)
{
    ScreenDesign screens = project.settings.screens;
    if (const auto renumbering =
            screens.items.empty() ? std::nullopt : FollowChannels(ChannelIds(project), configuration))
        ShiftScreenItemChannels(screens, *renumbering);
    return screens;
}

void ReplaceScreens(CProject& project, ScreenDesign design)
{
    AssertProjectThread(project);
    RemoveItemsWithoutChannel(design, project.channels.Count());
    {
        const ConfigurationLock lock(project);
        project.settings.screens = std::move(design);
    }
    // The items have a say in the number of registers.
    InitMath(project, true);
    project.views.screensChanged = true;
}

void CopyRunState(Channel& channel, const Channel& source)
{
    const ChannelSettings& old = source.settings;
    ChannelSettings& settings = channel.settings;
    channel.run = source.run;
    channel.recorded = source.recorded;
    channel.events = source.events;
    settings.uniqueId = old.uniqueId;
    settings.divisor = old.divisor;
    for (int level = 0; level < AlarmLevelCount; ++level) {
        AlarmLevelFlags& flags = settings.levels[level].flags;
        const auto running = old.levels[level].flags.Load() & RunTimeLevelFlags;
        // An atomic change takes longer than all else here.
        if ((flags.Load() & RunTimeLevelFlags) == running)
            continue;
        flags.Clear(RunTimeLevelFlags);
        flags.Set(running);
    }
    if (settings.deviceType != old.deviceType || settings.specifier != old.specifier ||
        settings.inputName != old.inputName)
        channel.run.deviceInput = -1;
}
