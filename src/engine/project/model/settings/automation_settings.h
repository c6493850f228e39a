#pragma once

#include "common/files/graphic_print_options.h"
#include "common/flags.h"
#include "common/time/time_value.h"
#include "engine/hooks/script_event.h"
#include "engine/settings/schedule_info.h"

#include <QString>

#include <array>
#include <cstdint>
#include <vector>

// The scripts, exports and printouts that a project runs by itself.

enum class AutomationFlag : std::uint32_t {
    AUTOMATION_EXPORT_AT_STOP = 0x4,
    AUTOMATION_GRAPHIC_AT_STOP = 0x8,
    AUTOMATION_EXPORT_AT_AUTOFILE = 0x20,
    AUTOMATION_GRAPHIC_AT_AUTOFILE = 0x40,
    AUTOMATION_LEGACY_WINDOW_LAYOUT = 0x80, ///< only in old files; converted when read
    AUTOMATION_STATISTIC_AT_AUTOFILE = 0x100,
    AUTOMATION_STATISTIC_AT_STOP = 0x200,
    AUTOMATION_EXPORT_EACH_SCAN = 0x400,
    AUTOMATION_ALARM_AT_AUTOFILE = 0x800,
    AUTOMATION_ALARM_AT_STOP = 0x1000,
};
using enum AutomationFlag;
using AutomationFlags = Flags<AutomationFlag>;

/// On which instance a script runs.
enum class ScriptMode : std::int32_t {
    Standard,
    Server,
    Client,
    All
};

struct ScriptEventEntry {
    bool enabled = false;
    ScriptMode mode = ScriptMode::Standard;
    QString file;
    QString script;         ///< the loaded text; null when not loaded. Not stored.
    TimeValue fileTime = 0; ///< of the file when it was loaded. Not stored.
};

/// In "#~Automation:".
struct ScriptSettings {
    std::array<ScriptEventEntry, ScriptEventCount> events;
    int scanCallInterval = 1; ///< "Each scan" runs every n-th scan
    float leadTime = 2;       ///< seconds by which "Before scan" comes before the scan
    ScheduleInfo schedule;    ///< of the "Scheduler" event
    QString buttonText;       ///< caption of the "Project configuration" button

    ScriptEventEntry& operator[](ScriptEvent event) { return events[static_cast<std::size_t>(event)]; }
    const ScriptEventEntry& operator[](ScriptEvent event) const { return events[static_cast<std::size_t>(event)]; }
};

enum class InvalidDataOutput : std::int32_t {
    Text,
    Value
};

/// The export line.
struct AutoExportSettings {
    // The export lines of "#~Automation:", in their order.
    bool useFixedFile = false; ///< else the project's path with ".csv"
    bool overwrite = false;
    int delimiter = ';';
    bool exportEvents = false;
    QString file;

    // "Automation2:"
    InvalidDataOutput invalidOutput = InvalidDataOutput::Value;
    float invalidValue = 99999;
    bool byScheduler = false;
    QString invalidText = QStringLiteral("*****");
    QString reservedText;
    ScheduleInfo schedule;
};

enum class PrintRangeMode : std::int32_t {
    SinceLastTrigger = 0, ///< for the printouts without schedule: the whole file
    Last = 1,
    ExplicitSpan = 255, ///< only in a copy handed to the print queue
};
enum class PrintRangeUnit : std::int32_t {
    Minutes,
    Hours,
    Days
};

struct PrintRange {
    PrintRangeMode mode = PrintRangeMode::SinceLastTrigger;
    int count = 1;
    PrintRangeUnit unit = PrintRangeUnit::Days;
};

/// Stored in this order, the channel list after the numbers.
struct StatisticPrintOptions {
    bool selectedChannels = false;
    bool minimum = true;
    bool mean = true;
    bool maximum = true;
    bool standardDeviation = true;
    bool meanKineticTemperature = true;
    PrintRange range;
    int decimals = 5;          ///< index into "Channel format", "0" ... "6"
    std::vector<int> channels; ///< 1-based
    QString printLayout;
    QString printer; ///< empty for the default printer
};

struct ScheduledStatisticPrint {
    bool enabled = false;
    ScheduleInfo schedule;
    StatisticPrintOptions options;
};

enum class AlarmReportType : std::int32_t {
    List,
    Statistics
};
enum class AlarmPrintItem : std::uint32_t {
    Tag = 0x1,
    Comment = 0x2
};

/// Stored in this order, the channel list after the numbers.
struct AlarmPrintOptions {
    bool selectedChannels = false;
    AlarmReportType reportType = AlarmReportType::List;
    PrintRange range;
    Flags<AlarmPrintItem> items{AlarmPrintItem::Tag};
    std::vector<int> channels; ///< 1-based
    QString printLayout;
    QString printer;
    TimeValue spanStart = 0; ///< for `PrintRangeMode::ExplicitSpan`; not stored
    TimeValue spanEnd = 0;
};

struct ScheduledAlarmPrint {
    bool enabled = false;
    ScheduleInfo schedule;
    AlarmPrintOptions options;
};

// Indexes into the pairs of printouts that `AutomationFlags` switches on.
inline constexpr int PrintAtStop = 0;
inline constexpr int PrintAtAutoFile = 1;

struct AutomationSettings {
    AutomationFlags flags; ///< "#~Automation:"
    ScriptSettings scripts;
    AutoExportSettings autoExport;
    std::array<GraphicPrintOptions, 2> graphicPrints;                ///< "GraphicAutoPrint:"
    std::array<ScheduledStatisticPrint, 3> scheduledStatisticPrints; ///< "#~StatisticAutoPrint:"
    std::array<StatisticPrintOptions, 2> statisticPrints;            ///< follow them there
    std::array<ScheduledAlarmPrint, 2> scheduledAlarmPrints;         ///< "#~AlarmAutoPrint:"
    /// "AlarmAutoPrint2:". `enabled` is stored but not consulted; the schedule is neither.
    std::array<ScheduledAlarmPrint, 2> alarmPrints;
};
