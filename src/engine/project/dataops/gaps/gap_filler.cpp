#include "engine/project/dataops/gaps/gap_filler.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/texts.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/writing/empty_blocks.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int PauseIntervals = 3;
constexpr int FarthestReadingIntervals = 2;
constexpr int BlocksPerPump = 64;

/// Between two recorded scans.
struct Pause {
    QString file;
    std::int64_t position = 0; ///< behind the earlier scan
    TimeRange range;
};

TimeValue TimeOf(const BlockReader& reader, BlockBytes block)
{
    return DecodeBlockTime(reader.Format().indexType, block).time;
}

bool HasAlarmLevel(const Channel& channel)
{
    return std::ranges::any_of(std::span(channel.settings.levels).first(StandardLevelCount),
                               &AlarmLevelSettings::enabled);
}

/// Goes on from `last`, the scan before this file, and leaves the file's own last one there.
void FindPauses(BlockReader& reader, TimeRange range, double interval, Pause& last, std::vector<Pause>& pauses)
{
    for (std::int64_t number = std::max<std::int64_t>(reader.FindTime(range.first) - 1, 0); number < reader.Count();
         ++number) {
        const BlockBytes block = reader.ValidBlock(number);
        if (block.empty())
            continue;
        const TimeValue time = TimeOf(reader, block);
        last.range.last = time;
        if (!last.file.isEmpty() && time - last.range.first > PauseIntervals * interval && time > range.first &&
            last.range.first < range.last)
            pauses.push_back(last);
        last = {reader.Path(), reader.Position(number + 1), {time, time}};
        if (time > range.last)
            return;
    }
}

} // namespace

GapFiller::GapFiller(CProject& project, int deviceSlot, CProject& gapData, bool overwrite)
    : m_project(project), m_gapData(gapData), m_overwrite(overwrite),
      m_readingInterval(gapData.settings.interval.seconds)
{
    for (const Channel& channel : project.channels) {
        if (channel.IsMath() || channel.prepared.scanDeviceSlot != deviceSlot)
            continue;
        const ChannelSettings& settings = channel.settings;
        if (const Channel* source =
                FindChannelByAddress(gapData, settings.deviceType, settings.specifier, settings.inputName)) {
            m_links.push_back({channel.number, HasAlarmLevel(channel), DescribeStoredChannel(project, channel),
                               DescribeStoredChannel(gapData, *source)});
        }
    }
}

bool GapFiller::Open()
{
    const QString file = m_gapData.files.dataFile;
    const DataFileTimes times = GetDataFileTimes(m_gapData, file);
    m_range = {times.range.first - m_project.settings.interval.seconds, times.range.last + m_readingInterval / 2};
    return times.blockCount > 0 && !m_links.empty() && m_readings.Open(GetBlockFormat(m_gapData, file), file);
}

std::optional<QStringList> GapFiller::FilesInRange(bool withNeighbours) const
{
    if (!m_project.settings.autoFile.IsOn()) {
        const QString file = m_project.files.dataFile;
        return GetFileSize64(file) > 0 ? QStringList{file}
               : FileExists(file)      ? std::optional(QStringList())
                                       : std::nullopt;
    }
    const std::scoped_lock lock(AutoFileListLock());
    QStringList files;
    for (const AFInfo& entry : m_project.autoFiles.list) {
        if (!entry.IsUsable() || entry.scanCount == 0)
            continue;
        if (entry.lastTime < m_range.first)
            files.clear();
        if (withNeighbours || (entry.lastTime >= m_range.first && entry.firstTime <= m_range.last))
            files += entry.path;
        if (entry.firstTime > m_range.last)
            break;
    }
    return m_project.autoFiles.list.empty() ? std::nullopt : std::optional(files);
}

bool GapFiller::OpenUpPauses()
{
    const double interval = m_project.settings.interval.seconds;
    std::vector<Pause> pauses;
    Pause last;
    for (const QString& file : FilesInRange(true).value_or(QStringList())) {
        BlockReader reader;
        if (!reader.Open(GetBlockFormat(m_project, file), file))
            return false;
        FindPauses(reader, m_range, interval, last, pauses);
    }
    // From the last to the first, so that the positions hold.
    return std::all_of(pauses.rbegin(), pauses.rend(), [&](const Pause& pause) {
        const double skipped = std::floor(std::max(m_range.first - pause.range.first, 0.0) / interval);
        return pause.position > 0 && WriteEmptyBlocks(m_project, pause.file, pause.range.first + skipped * interval,
                                                      std::min(pause.range.last, m_range.last), pause.position);
    });
}

bool GapFiller::Fill()
{
    const auto files = FilesInRange(false);
    return files && std::ranges::all_of(*files, [this](const QString& file) { return FillFile(file); });
}

bool GapFiller::FillFile(const QString& path)
{
    const BlockFormat format = GetBlockFormat(m_project, path);
    BlockReader reader;
    File file = OpenFileShared(path, OpenMode::ReadWrite);
    if (!file || !reader.Open(format, path))
        return false;

    std::vector<std::uint8_t> changed;
    for (std::int64_t number = reader.FindTime(m_range.first); number < reader.Count(); ++number) {
        if (number % BlocksPerPump == 0)
            PumpOneMessage();
        if (m_project.document.closing || m_project.document.closePending)
            return false;
        const BlockBytes block = reader.ValidBlock(number);
        if (block.empty())
            continue;
        const TimeValue time = TimeOf(reader, block);
        if (time > m_range.last || (m_filled && time < m_filled->last))
            break;
        m_progress.Set(time - m_range.first, m_range.last - m_range.first);
        if (time < m_range.first || (!m_overwrite && !IsGap(format, block)))
            continue;
        changed.assign(block.begin(), block.end());
        if (!FillBlock(format, changed, NearestReading(time)))
            continue;
        SealBlock(format, changed);
        if (!file.WriteAt(reader.Position(number), QByteArrayView(changed.data(), std::ssize(changed))))
            return false;
        m_filled = {m_filled ? m_filled->first : time, time};
    }
    return file.Sync();
}

bool GapFiller::IsGap(const BlockFormat& format, BlockBytes block) const
{
    bool missing = false;
    for (const Link& link : m_links) {
        const auto value = ReadStoredValue(format, block, link.target);
        if (!value || IsStatusSkipped(value->status))
            continue;
        if (IsStatusValid(value->status))
            return false;
        missing = true;
    }
    return missing;
}

BlockBytes GapFiller::NearestReading(TimeValue time)
{
    const std::int64_t after = m_readings.FindTime(time);
    std::int64_t nearest = -1;
    double distance = m_project.settings.format.indexType == IndexType::WholeSeconds
                          ? TimeValueLimit
                          : FarthestReadingIntervals * m_readingInterval;
    for (std::int64_t number = std::min(after, m_readings.Count() - 1); number >= std::max<std::int64_t>(after - 1, 0);
         --number) {
        const BlockBytes block = m_readings.ValidBlock(number);
        if (!block.empty() && std::abs(TimeOf(m_readings, block) - time) <= distance) {
            distance = std::abs(TimeOf(m_readings, block) - time);
            nearest = number;
        }
    }
    return nearest >= 0 ? m_readings.Block(nearest) : BlockBytes();
}

bool GapFiller::FillBlock(const BlockFormat& format, WritableBlock block, BlockBytes reading)
{
    if (reading.empty())
        return false;
    bool filled = false;
    for (const Link& link : m_links) {
        const auto recorded = ReadStoredValue(format, block, link.target);
        if (!recorded || (IsStatusSkipped(recorded->status) && !MayFillSkipped()))
            continue;
        auto value = ReadStoredValue(m_readings.Format(), reading, link.source);
        if (!value || !IsStatusValid(value->status))
            continue;
        // Not `DecodeChannelValue`: its nudge for display would change the reading.
        if (link.source.coding == DeviceValueFormat::Float && link.source.divisor != 0)
            value->value /= link.source.divisor;
        if (!PutChannelValue(format, block, link.target, *value))
            continue;
        filled = true;
        if (link.hasAlarms)
            m_alarmChannels.insert(link.number);
    }
    return filled;
}

bool GapFiller::MayFillSkipped()
{
    if (!m_fillSkipped)
        m_fillSkipped = IsMasterControlOn() &&
                        ShowRequestDialog(text::ZelkMessage, "Fill skip data?", text::Yes, text::No) == REQ_YES;
    return *m_fillSkipped;
}
