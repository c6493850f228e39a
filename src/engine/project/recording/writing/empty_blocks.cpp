#include "engine/project/recording/writing/empty_blocks.h"

#include "common/busy.h"
#include "common/files/path_substitutions.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/math/sample_window.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_edit.h"
#include "engine/project/recording/format/stored_values.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "platform/atomic_file.h"

namespace {

constexpr qsizetype WriteSize = 256 * 1024;

std::vector<std::uint8_t> MakeEmptyBlock(const CProject& project, const BlockFormat& format)
{
    constexpr ScanChannelInfo NoValue = ScanChannelInfo::WithStatus(ValueStatus::NoData);
    std::vector<std::uint8_t> block(LongestBlockLength(format));
    if (format.changedValues) {
        std::array<std::uint8_t, ValueSlotSize> slot;
        StoreValueSlot(slot.data(), NoValue);
        ChangedValueBlockBuilder builder(format, block, 0, {});
        for (int scanPosition = 0; scanPosition < format.channelCount; ++scanPosition)
            builder.Add(scanPosition, slot.data());
        block.resize(builder.Finish());
        return block;
    }
    for (const Channel& channel : project.channels) {
        if (channel.IsStored())
            PutChannelValue(format, block, DescribeStoredChannel(project, channel), {0, NoValue.status});
    }
    return block;
}

} // namespace

bool WriteEmptyBlocks(CProject& project, const QString& dataFile, TimeValue start, TimeValue end, std::int64_t position)
{
    const BlockFormat format = GetBlockFormat(project, dataFile);
    const DataReduction& reduction = project.settings.reduction;
    const double interval =
        reduction.type == ReductionType::Controlled ? reduction.timeBase : project.settings.interval.seconds;
    if (!(interval > 0) || format.blockLength < format.TimeFieldSize())
        return false;

    const auto writeBlocks = [&](const PieceWriter& write) {
        std::vector<std::uint8_t> block = MakeEmptyBlock(project, format);
        QByteArray blocks;
        // Multiplied, as a sum of intervals would drift.
        for (double count = 1; start + count * interval < end - ScanTimeTolerance; ++count) {
            EncodeBlockTime(format.indexType, block, start + count * interval);
            SealBlock(format, block);
            blocks.append(QByteArrayView(block.data(), std::ssize(block)));
            if (blocks.size() >= WriteSize && !write(std::exchange(blocks, {})))
                return false;
        }
        return write(blocks);
    };
    const auto writeNewFile = [&] {
        const WaitCursor cursor;
        platform::AtomicFile file(ApplyPathSubstitutions(dataFile));
        return file && writeBlocks([&file](QByteArrayView piece) { return file.Write(piece); }) && file.Commit();
    };

    const DataMaintenance maintenance(project);
    if (!(position == 0 ? writeNewFile() : ReplaceFileRange(dataFile, position, position, writeBlocks)))
        return false;
    ForgetRecordedPositions(project);
    return RenewIndex(project, dataFile);
}
