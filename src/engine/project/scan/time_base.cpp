#include "engine/project/scan/time_base.h"

#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "engine/hooks/batch_session.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/recording_state.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <mutex>
#include <utility>

namespace {

constexpr double ShortestAutoFileInterval = 10;
constexpr double NegligibleFraction = 0.1;
constexpr double ScriptStartMargin = 2; ///< seconds
constexpr int MinutesPerHour = 60;
constexpr std::uint32_t SectionStartBit = 0x80000000;

/// Clock-aligned scans fall on every so many hours and minutes.
struct ClockGrid {
    int hours;
    int minutes;

    constexpr int Seconds() const
    {
        return minutes == MinutesPerHour ? hours * SecondsPerHour : minutes * SecondsPerMinute;
    }
};

/// The index is the interval class. The last one takes all shorter intervals too.
constexpr std::array<ClockGrid, 17> ClockGrids{{{24, 60},
                                                {12, 60},
                                                {8, 60},
                                                {6, 60},
                                                {4, 60},
                                                {3, 60},
                                                {2, 60},
                                                {1, 60},
                                                {1, 30},
                                                {1, 20},
                                                {1, 15},
                                                {1, 10},
                                                {1, 6},
                                                {1, 5},
                                                {1, 3},
                                                {1, 2},
                                                {1, 1}}};

bool IsMultiple(double seconds, double unit)
{
    return std::fmod(seconds, unit) == 0;
}

TimeValue EarliestStart(const CProject& project)
{
    TimeValue now = GetLocalTimeSeconds();
    if (FractionPart(now) < NegligibleFraction)
        now = IntegerPart(now);
    const ScriptSettings& scripts = project.settings.automation.scripts;
    return scripts[ScriptEvent::BeforeScan].enabled ? now + scripts.leadTime + ScriptStartMargin : now;
}

void JoinSynchronisationGroup(CProject& project)
{
    ScanSchedule& schedule = project.run.schedule;
    for (const std::shared_ptr<CProject>& other : Connected<MeasurementControl>().RunningProjects()) {
        const ScanSchedule& leader = other->run.schedule;
        if (other.get() == &project || !leader.synchronised ||
            leader.synchronisationGroup != schedule.synchronisationGroup || !other->run.state.Has(RunState::Polling))
            continue;
        const MeasurementPause pause;
        project.run.scanTime = other->run.scanTime.load();
        project.run.startTime = other->run.scanTime.load();
        schedule.lastScanTime = leader.lastScanTime;
        schedule.baseTime = leader.baseTime;
        return;
    }
}

/// Right also when summer time has begun or ended since.
double SecondsSince(TimeValue time)
{
    return GetStandardTime() - ApplyDaylightSavingShift(time, -1);
}

/// When the measurement of each project began, on the clock that nobody sets. The views of remote projects have none.
std::mutex steadyStartsLock;
std::map<std::weak_ptr<const CProject>, double, std::owner_less<>> steadyStarts;

void NoteSteadyStart(const CProject& project)
{
    const TimeValue start = project.run.startTime;
    // A time that the clock shows twice as summer time ends stands for the nearer one.
    const double seconds = SecondsSince(start);
    const double sinceSecondPass = seconds - SecondsToRepeatedTime(start);
    const std::scoped_lock lock(steadyStartsLock);
    std::erase_if(steadyStarts, [](const auto& entry) { return entry.first.expired(); });
    steadyStarts[project.weak_from_this()] =
        GetPerformanceSeconds() - (std::abs(sinceSecondPass) < std::abs(seconds) ? sinceSecondPass : seconds);
}

TimeValue ResolveReference(const CProject& project, TimeValue reference)
{
    if (reference >= 0)
        return reference;
    std::scoped_lock lock(DataFileLock());
    return project.recorded.referenceTime;
}

} // namespace

void SetScanInterval(CProject& project, double seconds)
{
    if (seconds == 0)
        seconds = 1;
    const IntervalUnit unit = IsMultiple(seconds, SecondsPerHour)     ? IntervalUnit::Hours
                              : IsMultiple(seconds, SecondsPerMinute) ? IntervalUnit::Minutes
                                                                      : IntervalUnit::Seconds;
    project.settings.interval = {seconds / UnitValueToSeconds(1, static_cast<char>(unit)), unit, seconds};
}

double UnitValueToSeconds(double value, char unit)
{
    switch (static_cast<IntervalUnit>(QChar::fromLatin1(unit).toUpper().toLatin1())) {
    case IntervalUnit::Hours:
        return value * SecondsPerHour;
    case IntervalUnit::Minutes:
        return value * SecondsPerMinute;
    default:
        return value;
    }
}

void SetReductionTimeBase(CProject& project)
{
    DataReduction& reduction = project.settings.reduction;
    const double seconds = reduction.interval * SecondsPerUnit(reduction.intervalUnit);
    const double scan = project.settings.interval.seconds;
    // The interval is a float: 0.7 s must still be seven scans of 0.1 s.
    constexpr double FloatMargin = 1 + 1e-7;
    reduction.timeBase = scan == 0 ? seconds : std::max(IntegerPart(seconds / scan * FloatMargin) * scan, scan);
}

double SavingInterval(const ProjectSettings& settings)
{
    const DataReduction& reduction = settings.reduction;
    const bool reduced = reduction.type == ReductionType::Controlled && reduction.intervalSaving;
    return std::max(settings.interval.seconds,
                    reduced ? reduction.interval * SecondsPerUnit(reduction.intervalUnit) : 0);
}

void SetAutoFileIntervalPeriod(CProject& project)
{
    const AutoFileSettings& settings = project.settings.autoFile;
    const double seconds = 1.0 * settings.intervalDays * SecondsPerDay + 1.0 * settings.intervalHours * SecondsPerHour +
                           1.0 * settings.intervalMinutes * SecondsPerMinute;
    project.autoFiles.intervalSeconds = std::max(seconds, ShortestAutoFileInterval);
}

void PresetIntervalClass(CProject& project)
{
    const auto reached = [&](ClockGrid grid) { return project.settings.interval.seconds >= grid.Seconds(); };
    const auto grid = std::find_if(ClockGrids.begin(), ClockGrids.end() - 1, reached);
    project.run.schedule.intervalClass = static_cast<int>(grid - ClockGrids.begin());
}

bool IsClockAlignedScanDue(const CProject& project, TimeValue now)
{
    const double interval = project.settings.interval.seconds;
    if (interval < 1)
        return true;
    if (now - project.run.schedule.lastScanTime < 1)
        return false;

    const TimeFields clock = SplitTimeValue(now);
    const TimeSync& offset = project.settings.timeSync;
    const ClockGrid grid = ClockGrids.at(project.run.schedule.intervalClass);
    const int secondStep = interval >= SecondsPerMinute ? SecondsPerMinute : static_cast<int>(interval);
    return offset.hourOffset % grid.hours == clock.hour % grid.hours &&
           offset.minuteOffset % grid.minutes == clock.minute % grid.minutes && clock.second % secondStep == 0;
}

void SetMStartTime(CProject& project)
{
    if (project.IsRemoteView())
        return;
    ProjectRunState& run = project.run;
    TimeValue now = EarliestStart(project);
    TimeValue start = now;
    if (const AutoTime& autoStart = project.settings.autoStart; autoStart.enabled && autoStart.time >= now)
        start = autoStart.time;
    else if (run.pendingStartTime != 0)
        start = now = std::exchange(run.pendingStartTime, 0);
    else if (run.startTimeUtc == 0)
        run.startTimeUtc = GetTimeSecondsUtc();

    run.scanTime = start;
    run.startTime = RoundStartToWholeSecond(project, start);
    WriteTrace(FormatDateTime(run.startTime), "SetMStartTime");

    run.schedule.lastScanTime = run.schedule.synchronised ? now : now - project.settings.interval.seconds;
    run.schedule.baseTime = run.schedule.lastScanTime;
    if (run.schedule.synchronised)
        JoinSynchronisationGroup(project);
    NoteSteadyStart(project);

    project.recording.lastSaveTime = 0;
    project.recording.intervalStart = run.startTime;
    project.recording.isRowDue = false;
    if (run.startTimeUtc == 0)
        run.startTimeUtc = RemoveTimeZoneShift(run.startTime);
}

TimeValue GetProjectClock(const CProject& project)
{
    return GetLocalTimeSeconds() + project.remote.clockLead;
}

double GetMeasurementSeconds(const CProject& project)
{
    const TimeValue start = project.run.startTime;
    if (start == 0)
        return 0;
    const std::scoped_lock lock(steadyStartsLock);
    const auto found = steadyStarts.find(project.weak_from_this());
    return found != steadyStarts.end() ? GetPerformanceSeconds() - found->second
                                       : SecondsSince(start) + project.remote.clockLead;
}

TimeValue RoundStartToWholeSecond(const CProject& project, TimeValue time)
{
    const double interval = project.settings.interval.seconds;
    return interval >= 1 && FractionPart(interval) < NegligibleFraction ? IntegerPart(time) : time;
}

bool IsBatchUnitReady(const CProject& project)
{
    const BatchSession& session = Connected<BatchSession>();
    return !project.batch.linked || !session.IsLoaded() || session.IsUnitReady(project.batch.unitIndex);
}

TimeValue NextMeasurementStart(const CProject& project, TimeValue from, TimeValue to, int& index)
{
    std::scoped_lock lock(DataFileLock());
    const std::vector<double>& starts = project.settings.measurementStarts.times;
    const int count = static_cast<int>(starts.size());
    if (index < 0 || index >= count)
        return 0;
    if (from != 0)
        return starts[index] > from && starts[index] <= to ? starts[index++] : 0;

    for (; index < count; ++index) {
        if (IsNearlyEqual(starts[index], to)) {
            ++index;
            return to;
        }
        if (starts[index] > to)
            return 0;
    }
    index = count - 1;
    return 0;
}

BlockTime DecodeBlockTime(IndexType type, std::span<const std::uint8_t> block)
{
    if (std::ssize(block) < GetValueStorageSize(type))
        return {};
    if (type == IndexType::WholeSeconds) {
        const auto field = LoadLe<std::uint32_t>(block.data());
        BlockTime result{static_cast<double>(field & ~SectionStartBit), {}};
        result.flags.Assign(BlockFlag::SectionStart, (field & SectionStartBit) != 0);
        return result;
    }
    if (type != IndexType::Double && type != IndexType::Relative)
        return {};
    const Flags<BlockFlag> known{BlockFlag::SectionStart, BlockFlag::PauseEnd};
    return {LoadLe<double>(block.data()), Flags<BlockFlag>::FromRaw(block[sizeof(double)]) & known};
}

BlockTime GetBlockTime(CProject& project, std::span<const std::uint8_t> block)
{
    const BlockTime result = DecodeBlockTime(project.settings.format.indexType, block);
    std::scoped_lock lock(DataFileLock());
    project.recorded.lastBlockFlags = result.flags;
    return result;
}

float DurationToSeconds(float value, DurationUnit unit)
{
    constexpr int SecondsPerWeek = DaysPerWeek * SecondsPerDay;
    constexpr std::array<float, 5> Factors{4 * SecondsPerWeek, SecondsPerWeek, SecondsPerDay, SecondsPerHour,
                                           SecondsPerMinute};
    const auto index = static_cast<std::size_t>(unit);
    return index < Factors.size() ? value * Factors[index] : value;
}

TimeLayout GetTimeResolution(const CProject& project)
{
    constexpr double Millisecond = 0.001;
    const IndexType type = project.settings.format.indexType;
    const double interval = project.settings.interval.seconds;
    if (type == IndexType::Relative || (type == IndexType::Double && interval < Millisecond))
        return TimeLayout::Seconds;
    return type == IndexType::Double && interval < 1 ? TimeLayout::Milliseconds : TimeLayout::DateTime;
}

QString ProjectTimeToText(const CProject& project, TimeValue time, bool relative, TimeValue reference,
                          MonthStyle months)
{
    const TimeLayout layout = GetTimeResolution(project);
    if (project.settings.format.indexType == IndexType::Relative)
        return FormatDateTime(time - ResolveReference(project, reference), layout, months);
    if (relative)
        return FormatDateTime(MakeRelativeTime(project, time, reference), layout, months, TimeBase::ZeroBased);
    return FormatDateTime(time, layout, months);
}

double MakeRelativeTime(const CProject& project, TimeValue time, TimeValue reference)
{
    return ToRelativeTime(time, ResolveReference(project, reference));
}

TimeValue MakeAbsoluteTime(const CProject& project, double relativeTime, TimeValue reference)
{
    return FromRelativeTime(relativeTime, ResolveReference(project, reference));
}
