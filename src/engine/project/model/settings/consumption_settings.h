#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "engine/settings/schedule_info.h"

#include <QString>

#include <array>
#include <memory>
#include <vector>

// The consumption analyses and reports of a project. Their lists are changed on the GUI thread, under
// `RADataPointsLock`.

enum class ChannelSign : std::int32_t {
    Plus,
    Minus
};

/// Channels that are added up.
struct SignedChannels {
    std::vector<int> positions{0}; ///< 0-based
    std::vector<int> signs;        ///< `ChannelSign` numbers, place by place; a missing one adds

    double Factor(std::size_t place) const
    {
        return place < signs.size() && ChannelSign{signs[place]} == ChannelSign::Minus ? -1 : 1;
    }
    bool operator==(const SignedChannels&) const = default;
};

/// "Ignore counter values <="
struct CounterThreshold {
    bool enabled = false;
    double value = 0;
};

/// What one chart spans.
enum class RARange : std::int32_t {
    Year,
    Month,
    Week,
    Day,
    Hour
};

enum class RAUnit : std::int32_t {
    Months,
    Weeks,
    Days,
    Hours,
    Minutes,
    Seconds
};

enum class RADisplayOption : std::uint32_t {
    HorizontalLines = 0x1,
    ManualScale = 0x2,
};

struct RADisplaySettings {
    Flags<RADisplayOption> options{RADisplayOption::HorizontalLines};
    Color color = 0xFFA078;
    double minimum = 0;
    double maximum = 1;
    int lines = 10;
    QString unit;
    double divisor = 1;
};

/// One bar.
struct RADataPointInfo {
    QString key;
    double total = 0;
    bool complete = false; ///< a later scan was seen, so the total is final
};

/// What is not stored in the project file.
struct RAState {
    static constexpr TimeValue NotScheduled = 0;
    static constexpr TimeValue DueAtOnce = -1;

    // Under `RADataPointsLock`.
    std::vector<RADataPointInfo> dataPoints; ///< oldest first
    std::vector<bool> counters;              ///< whether they were computed of counters, by place; empty if unknown
    int revision = 0;                        ///< rises when points are dropped: a computation under way is then stale

    // GUI thread.
    TimeValue nextRunTime = NotScheduled;
    bool busy = false;
    bool inEdit = false;
    bool webFlag = false; ///< a web page shows it, so it is kept up to date
};

/// One entry of "RESOURCEANALYSES:". Copies share the state, by which an analysis is also known again.
struct ResourceAnalysisInfo {
    QString name;
    QString windowTitle;
    CounterThreshold ignoreCounters;
    SignedChannels channels;
    RARange range = RARange::Week;
    double interval = 1; ///< of one bar, in `unit`
    RAUnit unit = RAUnit::Days;
    RADisplaySettings display;
    std::shared_ptr<RAState> state = std::make_shared<RAState>();
};

inline constexpr int DistributionGroupCount = 10;

/// One measurement group: a line of a report.
struct RAReportItemInfo {
    SignedChannels channels{.signs = {0}};
    QString text;
    QString unit;
    QString formula; ///< for the value and, after a ';', for the costs; with a '?' the user is asked
    QString costType;
    QString enteredValue;      ///< the last answer to that question
    int distributionGroup = 0; ///< from 1; 0 for none
};

/// One entry of "RAREPORTS:".
struct RAReportInfo {
    QString name;
    QString title;
    CounterThreshold ignoreCounters;
    bool inEdit = false; ///< not stored
    std::vector<RAReportItemInfo> items;
    bool automatic = false;
    bool print = false;
    QString printer; ///< empty for the default printer
    QString printLayout;
    bool writeFile = false;
    QString exportFile;
    ScheduleInfo schedule; ///< its run state is under `history.lock`
    std::array<Color, DistributionGroupCount> colors{0xFF0000, 0x0000FF, 0x00FFFF, 0x00FF00, 0xFFFF00,
                                                     0xFF00FF, 0xC0C0C0, 0x008000, 0x800080, 0x000080};
};
