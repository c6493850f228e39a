#pragma once

#include "common/time/time_text.h"
#include "engine/project/model/scan_layout.h"
#include "engine/project/model/settings/recording_settings.h"

#include <span>

// The scan interval and the times that follow from it. Whoever may change the project's settings or schedule may call
// the functions that change them; the rest any thread.

class CProject;
struct ProjectSettings;

/// Also chooses the unit that it is shown in. 0 is taken as 1.
void SetScanInterval(CProject& project, double seconds);
/// For 'H', 'M' or 'S' in either case; any other letter counts as seconds.
double UnitValueToSeconds(double value, char unit);

/// Derives `reduction.timeBase`: the saving interval as a whole number of scans.
void SetReductionTimeBase(CProject& project);
/// From one recorded scan to the next. Data reduction leaves out those between.
double SavingInterval(const ProjectSettings& settings);
/// Derives `autoFiles.intervalSeconds`.
void SetAutoFileIntervalPeriod(CProject& project);

/// Derives `run.schedule.intervalClass`.
void PresetIntervalClass(CProject& project);
/// Whether `now` lies on the grid of clock-aligned scans, and the last scan a second or more back.
bool IsClockAlignedScanDue(const CProject& project, TimeValue now);

/// Sets the start time of the measurement and makes the first scan due.
void SetMStartTime(CProject& project);
/// The wall clock that the project's scans go by, which is its server's.
TimeValue GetProjectClock(const CProject& project);
/// Since its start, whatever has been done to the clock meanwhile; 0 while none runs.
double GetMeasurementSeconds(const CProject& project);
/// Cuts the fraction off when the interval is about a whole number of seconds.
[[nodiscard]] TimeValue RoundStartToWholeSecond(const CProject& project, TimeValue time);

/// False while the project's batch unit is not to be scanned.
bool IsBatchUnitReady(const CProject& project);

/// The start of a measurement that lies in (from, to], else 0; `index` is the reader's place in the list of starts.
/// With `from` 0 the place is searched first, and only a start at `to` counts.
TimeValue NextMeasurementStart(const CProject& project, TimeValue from, TimeValue to, int& index);

struct BlockTime {
    TimeValue time = 0;
    Flags<BlockFlag> flags;
};

/// The time field at the start of a block; 0 for a block that is too short or has none.
BlockTime DecodeBlockTime(IndexType type, std::span<const std::uint8_t> block);
/// The same by the project's format, noting the flags in `recorded.lastBlockFlags` under `DataFileLock`.
BlockTime GetBlockTime(CProject& project, std::span<const std::uint8_t> block);

enum class DurationUnit : std::int32_t {
    FourWeeks,
    Weeks,
    Days,
    Hours,
    Minutes,
    Seconds
};

/// In single precision. A unit without a name counts as seconds.
float DurationToSeconds(float value, DurationUnit unit);

/// The layout that shows the project's scan times in full: `DateTime`, `Milliseconds` or `Seconds`.
TimeLayout GetTimeResolution(const CProject& project);

/// As a reference: `recorded.referenceTime`.
inline constexpr TimeValue ProjectStartReference = -1;

QString ProjectTimeToText(const CProject& project, TimeValue time, bool relative = false,
                          TimeValue reference = ProjectStartReference, MonthStyle months = MonthStyle::Configured);

/// A relative time is what `TimeBase::ZeroBased` shows as the time since the start.
constexpr double ToRelativeTime(TimeValue time, TimeValue start)
{
    return time - start + RuntimeZoneOffset;
}

constexpr TimeValue FromRelativeTime(double relativeTime, TimeValue start)
{
    return relativeTime + start - RuntimeZoneOffset;
}

double MakeRelativeTime(const CProject& project, TimeValue time, TimeValue reference = ProjectStartReference);
TimeValue MakeAbsoluteTime(const CProject& project, double relativeTime, TimeValue reference = ProjectStartReference);
