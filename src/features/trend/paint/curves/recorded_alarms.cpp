#include "features/trend/paint/curves/recorded_alarms.h"

#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

#include <algorithm>

namespace {

/// Wider than the tolerance with which a limit counts as reached, and than the rounding to a float.
double Margin(double limit)
{
    return 1e-5 * std::max(std::abs(limit), 1.0);
}

bool ComparesWithEarlierValue(AlarmType type)
{
    return type >= ALARM_TYPE_DH && type <= ALARM_TYPE_DLS;
}

} // namespace

RecordedAlarms::RecordedAlarms(CProject& project, std::span<const int> positions, AlarmIntervals* history)
    : m_project(project), m_history(history)
{
    if (history)
        MarkEmptyAlarmIntervals(*history);
    for (const int position : positions) {
        if (!history) {
            m_watches.push_back(WatchLimits(project.channels[position]));
            continue;
        }
        const auto wasOn = [](const LevelIntervals& level) { return !level.intervals.empty(); };
        const bool logged =
            position < std::ssize(history->channels) && std::ranges::any_of(history->channels[position], wasOn);
        m_watches.push_back({.position = position, .possible = logged, .quietAbove = HUGE_VAL});
    }
    if (std::ranges::none_of(m_watches, &Watch::possible))
        return;
    // Without the run state, which the measurement thread is changing.
    for (const Channel& channel : project.channels)
        m_channels.Append({.settings = channel.settings, .prepared = channel.prepared});
    m_context.channels = &m_channels;
}

RecordedAlarms::Watch RecordedAlarms::WatchLimits(const Channel& channel)
{
    Watch watch{.position = channel.number - 1};
    const RecordedContext anyScan;
    for (int level = 0; level < StandardLevelCount; ++level) {
        const AlarmLevelSettings& settings = channel.settings.levels[level];
        if (!settings.enabled || !AlarmTypeTakesValue(settings.type))
            continue;
        watch.possible = true;
        if (channel.prepared.levels[level].limit.kind != AlarmSourceKind::Number ||
            ComparesWithEarlierValue(settings.type)) {
            m_needsValues = true;
            watch.quietAbove = HUGE_VAL;
            continue;
        }
        const double limit = GetAlarmLimitValue(m_project, channel, level, &anyScan).value;
        if (IsHighAlarmType(settings.type))
            watch.quietBelow = std::min(watch.quietBelow, limit - Margin(limit));
        else
            watch.quietAbove = std::max(watch.quietAbove, limit + Margin(limit));
    }
    return watch;
}

void RecordedAlarms::BeginScan(const RecordedDataReader& reader)
{
    const TimeValue time = reader.Time();
    m_context.time = time;
    if (!m_needsValues)
        return;
    if (reader.StartsSection())
        m_context.sectionStart = time;
    else if (m_context.sectionStart == 0)
        m_context.sectionStart = FindSegmentStart(m_project, time).time;
    for (Channel& channel : m_channels) {
        RecordedChannelState& recorded = channel.recorded;
        const ComputedValue& value = reader.Value(channel.number - 1);
        recorded.previous = {recorded.status, static_cast<float>(recorded.value)};
        recorded.value = value.value;
        recorded.status = value.status;
        recorded.decoded = reader.StoredValues()[channel.number - 1].AsSlot();
    }
}

std::optional<Color> RecordedAlarms::ColorOf(int index, const ComputedValue& value)
{
    const ChannelAlarmColor alarm = CanAlarm(index) ? LookUp(m_watches[index], value) : ChannelAlarmColor();
    return alarm.level < 0 ? std::nullopt : std::optional(alarm.color);
}

ChannelAlarmColor RecordedAlarms::LookUp(const Watch& watch, const ComputedValue& value)
{
    return GetChannelAlarmColor(m_project, m_channels[watch.position],
                                {.value = value.AsSlot(), .recorded = m_context, .intervals = m_history});
}
