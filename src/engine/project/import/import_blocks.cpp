#include "engine/project/import/import_blocks.h"

#include "common/numbers/bit_buffer.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/recording/format/block_format.h"
#include "engine/project/recording/writing/save_data.h"

#include <stdexcept>

namespace {

constexpr int BufferedScans = 1000;

int BlockLength(IndexType type, std::size_t channels)
{
    return GetValueStorageSize(type) + static_cast<int>(channels) * ValueSlotSize + BlockCrcSize;
}

void FillBlock(WritableBlock block, IndexType type, TimeValue time, bool first, ImportCells cells)
{
    EncodeBlockTime(type, block, time, first ? Flags(BlockFlag::SectionStart) : Flags<BlockFlag>());
    std::uint8_t* slot = block.data() + GetValueStorageSize(type);
    for (const ScanChannelInfo cell : cells) {
        StoreValueSlot(slot, cell);
        slot += ValueSlotSize;
    }
}

} // namespace

void WriteImportScanBlock(const CProject& project, TimeValue time, QByteArray& file, bool first, ImportCells cells)
{
    AppendFixedBlock(project.settings.format, time, file, first, cells);
}

void AppendFixedBlock(const DataFormat& format, TimeValue time, QByteArray& file, bool first, ImportCells cells)
{
    const IndexType type = format.indexType;
    const qsizetype start = file.size();
    const bool withCrc = format.blockCrc;
    file.resize(start + BlockLength(type, cells.size()) - (withCrc ? 0 : BlockCrcSize));
    const WritableBlock block(reinterpret_cast<std::uint8_t*>(file.data()) + start, file.size() - start);
    FillBlock(block, type, time, first, cells);
    if (withCrc)
        StoreBlockCrc(block);
}

void PrepareImportBlockBuffer(CProject& project, int channels)
{
    project.settings.format = {.saveMode = SaveMode::ChangedValues};
    project.files.onlineDataFile = project.files.dataFile.Get();

    const BlockFormat format;
    ScanLayout& layout = project.layout;
    layout.storedChannelCount = channels;
    layout.recordLength = BlockLength(format.indexType, channels);
    layout.changedValueHeaderSize = format.HeaderSize();
    layout.presenceBitsSize = static_cast<int>(BitBufferSize(channels));
    layout.blockLength = layout.recordLength + format.HeaderSize() - format.TimeFieldSize() + layout.presenceBitsSize;

    // A record is turned into its block at once, so there is never more than one.
    RecordingState& recording = project.recording;
    recording.scanRecordLength = layout.recordLength;
    recording.blocks.assign(layout.recordLength, 0);
    recording.usedLength = 0;
    recording.changedValueBlocks.clear();
    recording.indexEntries.clear();
}

void AddImportScanToBlockBuffer(CProject& project, TimeValue time, ImportCells cells, bool first, ImportOptions options)
{
    RecordingState& recording = project.recording;
    if (BlockLength(IndexType::Double, cells.size()) != std::ssize(recording.blocks))
        throw std::length_error("the scan does not fit the block buffer");
    FillBlock(recording.blocks, IndexType::Double, time, first && !options.Has(IMPORT_CONTINUATION), cells);
    BuildChangedValueBlock(project, false);
    if (std::ssize(recording.indexEntries) / project.layout.indexEntryLength >= BufferedScans)
        FlushChangedValueBlocks(project);
}
