#include "features/trend/paint/curves/recorded_alarms.h"

#include "engine/project/model/project.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <ranges>

namespace {

/// All finite floats in rising order, by number.
float FloatOf(std::int32_t number)
{
    return number < 0 ? -std::bit_cast<float>(-number) : std::bit_cast<float>(number);
}

std::int32_t NumberOf(float value)
{
    return std::signbit(value) ? -std::bit_cast<std::int32_t>(-value) : std::bit_cast<std::int32_t>(value);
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
    m_watches.reserve(positions.size());
    for (const int position : positions) {
        if (!history) {
            m_watches.push_back(WatchLimits(project.channels[position]));
            continue;
        }
        const auto wasOn = [](const LevelIntervals& level) { return !level.intervals.empty(); };
        const bool logged =
            position < std::ssize(history->channels) && std::ranges::any_of(history->channels[position], wasOn);
        m_watches.push_back({.position = position, .possible = logged, .bands = {}});
    }
    for (Watch& watch : m_watches) {
        if (watch.possible && DependOnValueOnly())
            FindBands(watch);
    }
    if (!m_needsValues)
        return;
    // Without the run state, which the measurement thread is changing.
    for (const Channel& channel : project.channels)
        m_channels.Append({.settings = channel.settings, .prepared = channel.prepared});
    m_context.channels = &m_channels;
}

RecordedAlarms::Watch RecordedAlarms::WatchLimits(const Channel& channel)
{
    Watch watch{.position = channel.number - 1, .possible = false, .bands = {}};
    for (int level = 0; level < StandardLevelCount; ++level) {
        const AlarmLevelSettings& settings = channel.settings.levels[level];
        if (!settings.enabled || !AlarmTypeTakesValue(settings.type))
            continue;
        watch.possible = true;
        const AlarmSourceKind limit = channel.prepared.levels[level].limit.kind;
        m_followsCurves |= limit == AlarmSourceKind::UserCurve;
        m_needsValues |= limit != AlarmSourceKind::Number || ComparesWithEarlierValue(settings.type);
    }
    return watch;
}

/// A plain limit divides the values in two, so the first beyond it is found by bisection. It lies beside the limit,
/// unless that is nearly zero.
void RecordedAlarms::FindBands(Watch& watch)
{
    constexpr std::int32_t Last = std::bit_cast<std::int32_t>(std::numeric_limits<float>::max());
    constexpr std::int32_t Nearby = 8;
    Channel& channel = m_project.channels[watch.position];
    const auto levelAt = [&](ScanChannelInfo value, int only) {
        return GetChannelAlarmColor(m_project, channel, {.value = value, .level = only, .recorded = m_context}).level;
    };
    watch.bands = {{-HUGE_VALF}};
    for (int level = 0; level < StandardLevelCount; ++level) {
        watch.colors[level] = LevelColor(channel, level);
        if (!channel.settings.levels[level].enabled)
            continue;
        const int lowest = levelAt({0, FloatOf(-Last)}, level);
        const auto isBefore = [&](std::int32_t number) { return levelAt({0, FloatOf(number)}, level) == lowest; };
        const std::int32_t limit = NumberOf(channel.prepared.levels[level].limit.number);
        const bool isNear = std::abs(limit) < Last - Nearby && isBefore(limit - Nearby) && !isBefore(limit + Nearby);
        const auto numbers =
            isNear ? std::views::iota(limit - Nearby, limit + Nearby + 1) : std::views::iota(-Last, Last);
        const auto other = std::ranges::partition_point(numbers, isBefore);
        if (other != numbers.end())
            watch.bands.push_back({FloatOf(*other)});
    }
    std::ranges::sort(watch.bands, {}, &Band::from);
    for (Band& band : watch.bands)
        band.level = levelAt({0, std::max(band.from, FloatOf(-Last))}, -1);
    watch.levelWithoutValue = levelAt({StatusByte(ValueStatus::NoData), 0}, -1);
}

void RecordedAlarms::BeginScan(RecordedDataReader& reader)
{
    m_context.time = reader.Time();
    if (!m_needsValues)
        return;
    if (m_followsCurves)
        m_context.sectionStart = reader.SectionStart();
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

int RecordedAlarms::LevelByBands(const Watch& watch, ScanChannelInfo value) const
{
    if (value.Status() == ValueStatus::Error || value.Status() == ValueStatus::NoData)
        return watch.levelWithoutValue;
    return std::isnan(value.value) ? -1 : LevelIn(watch.bands, value.value);
}

ChannelAlarmColor RecordedAlarms::LookUp(const Watch& watch, const ComputedValue& value)
{
    if (!watch.bands.empty()) {
        const int level = LevelByBands(watch, value.AsSlot());
        return level < 0 ? ChannelAlarmColor() : ChannelAlarmColor{watch.colors[level], level};
    }
    Channel* const channel = m_needsValues ? &m_channels[watch.position] : m_project.channels.Find(watch.position + 1);
    if (!channel)
        return {};
    return GetChannelAlarmColor(m_project, *channel,
                                {.value = value.AsSlot(), .recorded = m_context, .intervals = m_history});
}
