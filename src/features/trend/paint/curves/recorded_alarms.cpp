#include "features/trend/paint/curves/recorded_alarms.h"

#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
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
        m_watches.push_back({.position = position, .possible = logged, .bands = {}});
    }
    if (std::ranges::none_of(m_watches, &Watch::possible))
        return;
    // Without the run state, which the measurement thread is changing.
    for (const Channel& channel : project.channels)
        m_channels.Append({.settings = channel.settings, .prepared = channel.prepared});
    m_context.channels = &m_channels;
    if (!DependOnValueOnly())
        return;
    for (Watch& watch : m_watches) {
        if (watch.possible)
            watch.bands = FindBands(watch);
    }
}

RecordedAlarms::Watch RecordedAlarms::WatchLimits(const Channel& channel)
{
    Watch watch{.position = channel.number - 1, .possible = false, .bands = {}};
    for (int level = 0; level < StandardLevelCount; ++level) {
        const AlarmLevelSettings& settings = channel.settings.levels[level];
        if (!settings.enabled || !AlarmTypeTakesValue(settings.type))
            continue;
        watch.possible = true;
        m_needsValues |= channel.prepared.levels[level].limit.kind != AlarmSourceKind::Number ||
                         ComparesWithEarlierValue(settings.type);
    }
    return watch;
}

/// A plain limit divides the values in two, so each is found by bisection.
std::vector<RecordedAlarms::Band> RecordedAlarms::FindBands(const Watch& watch)
{
    constexpr std::int32_t Last = std::bit_cast<std::int32_t>(std::numeric_limits<float>::max());
    Channel& channel = m_channels[watch.position];
    const auto levelAt = [&](float value, int only) {
        return GetChannelAlarmColor(m_project, channel, {.value = {0, value}, .level = only, .recorded = m_context})
            .level;
    };
    std::vector<Band> bands{{-HUGE_VALF}};
    for (int level = 0; level < StandardLevelCount; ++level) {
        const int lowest = levelAt(FloatOf(-Last), level);
        const auto numbers = std::views::iota(-Last, Last);
        const auto other = std::ranges::partition_point(
            numbers, [&](std::int32_t number) { return levelAt(FloatOf(number), level) == lowest; });
        if (other != numbers.end())
            bands.push_back({FloatOf(*other)});
    }
    std::ranges::sort(bands, {}, &Band::from);
    for (Band& band : bands)
        band.level = levelAt(std::max(band.from, FloatOf(-Last)), -1);
    return bands;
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
