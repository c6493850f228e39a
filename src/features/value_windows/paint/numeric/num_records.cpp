#include "features/value_windows/paint/numeric/num_records.h"

#include "common/numbers/value_format.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/curves/recorded_alarms.h"

#include <algorithm>

namespace {

/// Times are entered in milliseconds.
constexpr double TimeTolerance = 0.001;
constexpr int WidthBesideDecimals = 8;
constexpr int BlocksPerPause = 256;
constexpr std::chrono::milliseconds CatchUpSlice{20};

NumCell MakeCell(const Channel& channel, const ComputedValue& value)
{
    const int decimals = channel.settings.decimals;
    return {FormatValueOrStatusString(value.value, value.status, decimals + WidthBesideDecimals, decimals,
                                      ValueFormat::LeftAligned | GetFormatFlags(channel))};
}

} // namespace

NumRecords::NumRecords(CProject& project, NumSource source) : m_project(&project), m_source(std::move(source))
{
    Update();
}

RecordSpan NumRecords::BlocksOf(RecordedBlocks& recorded, TimeRange times) const
{
    const double tolerance = std::min(TimeTolerance, m_project->settings.interval.seconds / 2);
    const BlockSpan blocks = FindEnclosingBlocks(recorded, {times.first, times.last + tolerance});
    return {blocks.first, std::max<std::int64_t>(blocks.end - blocks.first, 0)};
}

std::vector<NumRecords::FileStart> NumRecords::FileStartsOf(const RecordedBlocks& recorded)
{
    std::vector<FileStart> starts;
    for (const RecordedFile& file : recorded.Files())
        starts.push_back({file.path, file.range.first, file.firstBlock});
    return starts;
}

std::int64_t NumRecords::CountDeletedBlocks(const RecordedBlocks& recorded) const
{
    const std::vector<FileStart> left = FileStartsOf(recorded);
    for (const FileStart& before : m_fileStarts) {
        const auto same = std::ranges::find_if(
            left, [&](const FileStart& file) { return file.path == before.path && file.time == before.time; });
        if (same != left.end())
            return before.block - same->block;
    }
    return 0;
}

RecordSpan NumRecords::AllBlocks(RecordedBlocks& recorded) const
{
    const RecordSpan left = m_source.range ? BlocksOf(recorded, *m_source.range) : RecordSpan{0, recorded.Count()};
    const std::int64_t first = m_firstBlock - CountDeletedBlocks(recorded);
    return {first, std::max<std::int64_t>(left.Last() + 1 - first, 0)};
}

bool NumRecords::Update()
{
    RecordedBlocks recorded(*m_project, {.file = m_source.file});
    m_times = FindRecordedTimes(*m_project, recorded);
    if (m_source.range) {
        const TimeValue first = std::max(m_times.first, m_source.range->first);
        m_times = {first, std::max(first, std::min(m_times.last, m_source.range->last))};
    }
    m_alarmHistory.reset();
    m_fileStarts = FileStartsOf(recorded);
    m_firstBlock = m_source.range ? BlocksOf(recorded, *m_source.range).first : 0;
    const std::int64_t count = AllBlocks(recorded).count;
    return std::exchange(m_count, count) != count;
}

std::int64_t NumRecords::DropDeleted()
{
    RecordedBlocks recorded(*m_project, {.file = m_source.file});
    if (recorded.Count() == 0)
        return 0;
    const RecordSpan left = AllBlocks(recorded);
    const std::int64_t deleted = left.count == 0 ? m_count : std::max<std::int64_t>(-left.first, 0);
    if (deleted > 0)
        Update();
    return deleted;
}

void NumRecords::ExtendRange()
{
    if (m_source.range)
        m_source.range->last = FindRecordedTimes(*m_project, RecordedBlocks(*m_project)).last;
}

std::int64_t NumRecords::FindRecord(TimeValue time) const
{
    return FindRecords({time, time}).first;
}

RecordSpan NumRecords::FindRecords(TimeRange times) const
{
    RecordedBlocks recorded(*m_project, {.file = m_source.file});
    const RecordSpan all = AllBlocks(recorded);
    const RecordSpan found = BlocksOf(recorded, times);
    const auto record = [all](std::int64_t block) { return std::clamp<std::int64_t>(block - all.first, 0, all.count); };
    return {record(found.first), record(found.Last() + 1) - record(found.first)};
}

std::optional<TimeRange> NumRecords::FilesOf(RecordSpan span) const
{
    const auto behind = [this](std::int64_t record) {
        return std::ranges::upper_bound(m_fileStarts, m_firstBlock + record, {}, &FileStart::block);
    };
    const auto first = behind(span.first);
    const auto end = behind(span.Last());
    if (m_source.range || first == m_fileStarts.begin())
        return std::nullopt;
    return TimeRange{std::prev(first)->time, std::prev(end)->time};
}

bool NumRecords::HasFilesInARow(const RecordedBlocks& recorded) const
{
    const std::vector<FileStart> files = FileStartsOf(recorded);
    const auto isSame = [](const FileStart& a, const FileStart& b) { return a.path == b.path && a.time == b.time; };
    return !files.empty() && !std::ranges::search(m_fileStarts, files, isSame).empty();
}

bool NumRecords::TakesColorsFromLog() const
{
    return !m_source.isReferenceFile && Settings()->display.alarmColorMode == AlarmColorMode::FromAlarmLog;
}

void NumRecords::ReadAlarms()
{
    if (TakesColorsFromLog() && !m_alarmHistory)
        m_alarmHistory = BuildAlarmIntervals(*m_project, m_times.first, m_times.last);
}

std::optional<std::vector<NumRow>> NumRecords::ReadRows(RecordSpan span, std::span<const int> positions,
                                                        std::int64_t step, const std::function<bool()>& goesOn)
{
    const bool measured = !m_source.isReferenceFile;
    ReadAlarms();
    RecordedAlarms alarms(*m_project, positions, TakesColorsFromLog() ? &*m_alarmHistory : nullptr);

    ReadOptions options{.file = m_source.file, .evaluate = measured && !positions.empty()};
    if (!positions.empty()) {
        options.channels.assign(positions.begin(), positions.end());
        options.channels.insert(options.channels.end(), alarms.Referenced().begin(), alarms.Referenced().end());
    }
    // Some limits compare a value with the one before.
    const int before = alarms.ComparesScans() ? 1 : 0;
    options.range = FilesOf({span.first - before, span.count + before});
    auto found = std::make_unique<RecordedDataReader>(*m_project, options);
    if (options.range && !HasFilesInARow(found->Blocks())) {
        options.range.reset();
        found = std::make_unique<RecordedDataReader>(*m_project, options);
    }
    RecordedDataReader& reader = *found;
    if (!reader.HasData())
        return std::nullopt;

    const RecordSpan all = AllBlocks(reader.Blocks());
    const std::int64_t last = std::min(span.Last(), all.count - 1);
    reader.SeekBlock(all.first + span.first - before);
    while (goesOn && !reader.CatchUp(std::chrono::steady_clock::now() + CatchUpSlice)) {
        if (!goesOn())
            return std::nullopt;
    }
    std::vector<NumRow> rows;
    while (reader.NextBlock() && reader.BlockNumber() - all.first <= last) {
        if (goesOn && reader.BlockNumber() % BlocksPerPause == 0 && !goesOn())
            return std::nullopt;
        // Formulas need the scans between the rows too.
        NumRow row{.record = reader.BlockNumber() - all.first, .valid = reader.DecodeBlock()};
        if (row.valid) {
            reader.Evaluate();
            alarms.BeginScan(reader.Time(), alarms.FollowsCurves() ? reader.SectionStart() : 0, reader.Values(),
                             reader.StoredValues());
        }
        if (row.record < span.first || (row.record - span.first) % step != 0)
            continue;
        if (row.valid) {
            row.time = reader.Time();
            row.startsSection = reader.StartsSection();
            row.endsPause = reader.BlockFlags().Has(BlockFlag::PauseEnd);
        }
        for (int column = 0; row.valid && column < std::ssize(positions); ++column) {
            const ComputedValue& value = reader.Value(positions[column]);
            row.cells.push_back(MakeCell(m_project->channels[positions[column]], value));
            if (measured)
                row.cells.back().alarmColor = alarms.ColorOf(column, value);
        }
        rows.push_back(std::move(row));
    }
    return rows;
}
