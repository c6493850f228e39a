#include "common/busy.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/dataops/output_file.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/format/stored_values.h"
#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <functional>
#include <list>

namespace {

using BlockBuffer = std::vector<std::uint8_t>;

/// A data file as the fixed blocks that band files consist of. Its blocks are asked for in order.
class BandSource {
public:
    BandSource(const BlockFormat& bandFormat, const std::vector<StoredChannel>& channels)
        : m_bandFormat(bandFormat), m_channels(channels), m_expanded(bandFormat.blockLength)
    {
        for (const StoredChannel& channel : channels)
            m_expanded.at(channel.scanOffset - 1) = StatusByte(ValueStatus::NoData);
    }

    bool Open(const CProject& project, const QString& path)
    {
        return GetDataFileTimes(project, path).blockCount > 0 && m_reader.Open(GetBlockFormat(project, path), path);
    }
    std::int64_t Count() const { return m_reader.Count(); }

    /// Empty for a damaged one.
    BlockBytes Block(std::int64_t number)
    {
        const BlockBytes block = m_reader.ValidBlock(number);
        if (block.empty() || !m_reader.Format().changedValues)
            return block;
        std::copy_n(block.begin(), m_bandFormat.TimeFieldSize(), m_expanded.begin());
        for (const StoredChannel& channel : m_channels) {
            if (const auto slot = FindChangedValue(m_reader.Format(), block, channel.scanPosition))
                std::copy_n(&block[*slot], ValueSlotSize, &m_expanded[channel.scanOffset - 1]);
        }
        return m_expanded;
    }

private:
    const BlockFormat& m_bandFormat;
    const std::vector<StoredChannel>& m_channels;
    BlockReader m_reader;
    BlockBuffer m_expanded;
};

template <class Beyond>
void Widen(const BlockFormat& format, const std::vector<StoredChannel>& channels, BlockBuffer& envelope,
           BlockBytes block, Beyond beyond)
{
    if (envelope.empty()) {
        envelope.assign(block.begin(), block.end());
        return;
    }
    for (const StoredChannel& channel : channels) {
        const auto value = ReadStoredValue(format, block, channel);
        const auto limit = ReadStoredValue(format, envelope, channel);
        if (value && limit && IsStatusValid(value->status) &&
            (!IsStatusValid(limit->status) || beyond(value->value, limit->value)))
            std::copy_n(&block[channel.scanOffset - 1], channel.SlotSize(), &envelope[channel.scanOffset - 1]);
    }
}

void WriteEnvelope(const BlockFormat& format, BlockBuffer& envelope, OutputFile& file)
{
    if (envelope.empty())
        return;
    SealBlock(format, envelope);
    file.Add(envelope);
    envelope.clear();
}

} // namespace

bool BuildDAFBandFiles(const CProject& project, const QStringList& sources, const QString& upperFile,
                       const QString& lowerFile)
{
    const WaitCursor wait;
    const BlockFormat format = GetBlockFormat(project, upperFile);
    std::vector<StoredChannel> channels;
    for (const Channel* channel : project.layout.order)
        channels.push_back(DescribeStoredChannel(project, *channel));

    std::list<BandSource> runs;
    for (const QString& path : sources) {
        if (!runs.emplace_back(format, channels).Open(project, path))
            return false;
    }
    if (runs.empty())
        return false;
    const std::int64_t count = std::ranges::min_element(runs, {}, &BandSource::Count)->Count();

    PercentProgress progress;
    OutputFile upperOutput(upperFile);
    OutputFile lowerOutput(lowerFile);
    BlockBuffer upper;
    BlockBuffer lower;
    for (std::int64_t number = 0; number < count && upperOutput && lowerOutput; ++number) {
        for (BandSource& run : runs) {
            const BlockBytes block = run.Block(number);
            if (block.empty())
                continue;
            Widen(format, channels, upper, block, std::greater());
            Widen(format, channels, lower, block, std::less());
        }
        WriteEnvelope(format, upper, upperOutput);
        WriteEnvelope(format, lower, lowerOutput);
        progress.Set(static_cast<double>(number), static_cast<double>(count));
    }
    return lowerOutput && upperOutput.Commit() && lowerOutput.Commit();
}
