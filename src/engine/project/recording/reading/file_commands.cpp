#include "engine/project/recording/reading/file_commands.h"

#include "common/files/files.h"
#include "common/log/guarded.h"
#include "common/numbers/numeric.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>

namespace {

/// One command, with the block and the state that it works on.
class FileCommand {
public:
    explicit FileCommand(DeviceCommandBlock& block)
        : m_block(block), m_project(*block.project), m_state(RecordedStateOf(block))
    {
    }

    DeviceStatus Run();

private:
    DeviceStatus Open();
    DeviceStatus Close();
    DeviceStatus Position();
    DeviceStatus ReadBlockNumber(std::int64_t number);
    DeviceStatus CheckBlock();
    DeviceStatus GetValue();
    DeviceStatus ReadPrevious();
    DeviceStatus Rewind();
    DeviceStatus SeekTime();
    DeviceStatus SelectAutoFiles();
    DeviceStatus PutValue();
    DeviceStatus Write();
    DeviceStatus Create();

    QString FileToOpen() const;
    bool OpenForWriting(const QString& path);
    const BlockFormat& Format() const { return m_state.reader ? m_state.reader->Format() : m_state.outputFormat; }

    DeviceCommandBlock& m_block;
    CProject& m_project;
    RecordedDataState& m_state;
};

DeviceStatus FileCommand::Run()
{
    switch (m_block.code) {
    case DEV_CMD_FILE_OPEN:
        return Open();
    case DEV_CMD_FILE_CLOSE:
    case DEV_CMD_FILE_CLOSE_WRITE:
        return Close();
    case DEV_CMD_FILE_READ:
        return CheckBlock();
    case DEV_CMD_FILE_GET_VALUE:
        return GetValue();
    case DEV_CMD_FILE_READ_NEXT:
        return ReadBlockNumber(m_state.blockNumber + 1 + m_state.skipBlocks);
    case DEV_CMD_FILE_REWIND:
        return Rewind();
    case DEV_CMD_FILE_SEEK_TIME:
        return SeekTime();
    case DEV_CMD_FILE_READ_PREVIOUS:
        return ReadPrevious();
    case DEV_CMD_FILE_REREAD:
        return Position();
    case DEV_CMD_FILE_SELECT_AUTOFILE:
        return SelectAutoFiles();
    case DEV_CMD_FILE_PUT_VALUE:
        return PutValue();
    case DEV_CMD_FILE_WRITE:
        return Write();
    case DEV_CMD_FILE_CREATE:
        return Create();
    default:
        return DEV_STATUS_CONTINUE;
    }
}

QString FileCommand::FileToOpen() const
{
    const QString path = m_block.fileName.isEmpty() ? m_project.files.dataFile.Get() : m_block.fileName;
    if (!m_state.orFirstAutoFile || FileExists(path))
        return path;
    const std::scoped_lock lock(AutoFileListLock());
    return m_project.autoFiles.list.empty() ? path : m_project.autoFiles.list.front().path;
}

bool FileCommand::OpenForWriting(const QString& path)
{
    const Share share = Format().changedValues && Format().dataOffset != 0 ? Share::DenyNone : Share::DenyWrite;
    m_state.output = {};
    m_state.output = OpenFileShared(path, OpenMode::ReadWrite, share);
    return m_state.output.IsOpen();
}

DeviceStatus FileCommand::Open()
{
    Close();
    m_state.blockNumber = m_state.savedPosition = 0;
    m_state.blockTime = 0;
    if (m_state.rescanAutoFiles)
        ScanAutoFiles(m_project);
    ReadOptions options = m_state.selection.value_or(ReadOptions{.file = FileToOpen()});
    {
        const std::scoped_lock lock(DataFileLock());
        for (const Channel& channel : m_project.channels) {
            if (channel.recorded.takesPart)
                options.channels.push_back(channel.number - 1);
        }
    }
    m_state.reader = std::make_unique<RecordedDataReader>(m_project, options);
    DeviceStatus status = m_state.reader->HasData() ? Position() : DEV_STATUS_NO_FILE;
    if (status == DEV_STATUS_CONTINUE && m_state.writable && !m_state.output && !m_state.selection)
        status = DEV_STATUS_NO_FILE;
    if (status != DEV_STATUS_CONTINUE)
        Close();
    m_state.fileChanged = false;
    return status;
}

DeviceStatus FileCommand::Close()
{
    m_state.reader.reset();
    m_state.buffer = {};
    m_state.blockValid = false;
    return !m_state.output || m_state.output.Close() ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}

DeviceStatus FileCommand::Position()
{
    if (!m_state.reader)
        return DEV_STATUS_EXCEPTION;
    if (m_state.byBlockNumber)
        return ReadBlockNumber(m_state.startBlock + TruncateToInt64(m_block.time));
    RecordedBlocks& blocks = m_state.reader->Blocks();
    return ReadBlockNumber(std::min(blocks.FindTime(m_block.time), blocks.Count() - 1));
}

DeviceStatus FileCommand::ReadBlockNumber(std::int64_t number)
{
    m_state.fileChanged = false;
    RecordedDataReader* const reader = m_state.reader.get();
    if (!reader || number < 0)
        return DEV_STATUS_EXCEPTION;
    if (number >= reader->Blocks().Count())
        reader->Refresh();
    const int fileBefore = reader->FileIndex();
    // A changed-value block counts for those after it, whether or not the caller has looked at it.
    if (fileBefore >= 0 && reader->Format().changedValues)
        reader->DecodeBlock();
    if (number >= reader->Blocks().Count() || !reader->SeekBlock(number) || !reader->NextBlock())
        return DEV_STATUS_EXCEPTION;

    m_state.buffer.assign(reader->Block().begin(), reader->Block().end());
    m_state.blockValid = false;
    m_state.blockNumber = reader->BlockNumber();
    m_state.position = reader->BlockPosition();
    m_state.nextPosition = m_state.position + std::ssize(m_state.buffer);
    m_state.fileChanged = reader->FileIndex() != fileBefore;
    if (m_state.fileChanged) {
        m_block.fileName = reader->CurrentFile().path;
        if (m_state.writable)
            OpenForWriting(m_block.fileName);
    }
    return DEV_STATUS_CONTINUE;
}

DeviceStatus FileCommand::CheckBlock()
{
    m_state.blockValid = m_state.reader && m_state.reader->DecodeBlock();
    m_state.startsSection = m_state.blockValid && m_state.reader->StartsSection();
    if (m_state.blockValid)
        m_state.blockTime = m_state.reader->Time();
    return DEV_STATUS_DONE;
}

DeviceStatus FileCommand::GetValue()
{
    ComputedValue value{0, StatusByte(ValueStatus::Error)};
    m_state.fromLastValue = false;
    const Channel* const channel = m_project.channels.Find(m_state.channel);
    if (m_state.blockValid && channel && channel->IsStored()) {
        const auto decoded = DecodeChannelValue(Format(), m_state.buffer, DescribeStoredChannel(m_project, *channel));
        const auto lastValues = m_state.reader->StoredValues();
        m_state.fromLastValue = !decoded && channel->number <= std::ssize(lastValues);
        value = m_state.fromLastValue ? lastValues[channel->number - 1] : decoded.value_or(value);
    }
    m_block.value = value.value;
    m_state.valueStatus = value.status;
    return DEV_STATUS_CONTINUE;
}

DeviceStatus FileCommand::ReadPrevious()
{
    return ReadBlockNumber(std::max<std::int64_t>(m_state.blockNumber - 1, 0));
}

DeviceStatus FileCommand::Rewind()
{
    if (!m_state.reader)
        return DEV_STATUS_EXCEPTION;
    if (m_state.toSavedPosition) {
        const RecordedFile& file = m_state.reader->CurrentFile();
        BlockReader blocks;
        if (!blocks.Open(Format(), file.path))
            return DEV_STATUS_EXCEPTION;
        return ReadBlockNumber(file.Origin() + blocks.FindPosition(m_state.savedPosition));
    }
    if (!m_state.byBlockNumber)
        return ReadBlockNumber(m_state.blockNumber + 1);
    return ReadBlockNumber(TruncateToInt64(m_block.time) + (m_state.relative ? m_state.blockNumber : 0));
}

DeviceStatus FileCommand::SeekTime()
{
    RecordedDataReader reader(m_project, {.file = FileToOpen(), .evaluate = false});
    if (!(reader.SeekTime(m_block.time) && reader.Next()) && !reader.Previous())
        return DEV_STATUS_NO_FILE;
    m_state.blockNumber = reader.BlockNumber();
    m_state.position = reader.BlockPosition();
    m_state.nextPosition = m_state.position + std::ssize(reader.Block());
    if (reader.Time() > m_block.time)
        reader.Previous();
    m_block.time = reader.Time();
    return DEV_STATUS_CONTINUE;
}

DeviceStatus FileCommand::SelectAutoFiles()
{
    m_state.selection.reset();
    m_state.startBlock = 0;
    if (!m_project.settings.autoFile.IsOn())
        return DEV_STATUS_CONTINUE;
    const ReadOptions options{.range = TimeRange{m_block.rangeStart, m_block.rangeEnd},
                              .oneFileMore = m_state.oneFileMore,
                              .fileNames = m_state.nameFilter};
    m_state.selection = options;
    m_state.startBlock = RecordedDataReader(m_project, options).Blocks().FindTime(m_block.rangeStart);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus FileCommand::PutValue()
{
    const Channel* const channel = m_project.channels.Find(m_state.channel);
    if (channel && channel->IsStored())
        PutChannelValue(Format(), m_state.buffer, DescribeStoredChannel(m_project, *channel),
                        {m_block.value, m_state.valueStatus});
    return DEV_STATUS_CONTINUE;
}

DeviceStatus FileCommand::Write()
{
    const int length = GetBlockLength(Format(), m_state.buffer);
    if (!m_state.output || length <= 0 || length > std::ssize(m_state.buffer))
        return DEV_STATUS_EXCEPTION;
    SealBlock(Format(), m_state.buffer);
    const bool placed = m_state.savedPosition >= 0 ? m_state.output.Seek(m_state.savedPosition)
                                                   : !m_state.reader || m_state.output.Seek(m_state.nextPosition);
    if (!placed || !m_state.output.Write(m_state.buffer.data(), length))
        return DEV_STATUS_EXCEPTION;
    if (m_state.reader)
        m_state.reader->Refresh();
    return DEV_STATUS_CONTINUE;
}

DeviceStatus FileCommand::Create()
{
    Close();
    m_state.blockNumber = m_state.savedPosition = 0;
    if (m_block.fileName.isEmpty())
        m_block.fileName = m_project.files.dataFile;
    m_state.outputFormat = GetBlockFormat(m_project);
    if (std::exchange(m_state.outputFormat.changedValues, false))
        m_state.outputFormat.blockLength = m_project.layout.recordLength;
    m_state.buffer.assign(m_state.outputFormat.blockLength, 0);
    m_state.output = OpenFileShared(m_block.fileName, m_state.writable ? OpenMode::Write : OpenMode::Append);
    return m_state.output ? DEV_STATUS_CONTINUE : DEV_STATUS_NO_FILE;
}

void CopyScan(CProject& project, RecordedDataReader* reader, std::span<std::uint8_t> valueSlots, ScanMode mode)
{
    const bool hasBlock = reader && reader->DecodeBlock();
    std::span<const ComputedValue> values;
    if (hasBlock && mode == ScanMode::Evaluated)
        reader->Evaluate();
    if (hasBlock)
        values = mode == ScanMode::Evaluated ? reader->Values() : reader->StoredValues();

    const std::scoped_lock lock(DataFileLock());
    for (Channel& channel : project.channels) {
        const std::size_t position = channel.number - 1;
        RecordedChannelState& recorded = channel.recorded;
        ComputedValue value =
            position < values.size() ? values[position] : ComputedValue{0, StatusByte(ValueStatus::NoData)};
        if (hasBlock && !channel.IsStored() && mode != ScanMode::Evaluated)
            value = mode == ScanMode::StoredZeroMath ? ComputedValue() : ComputedValue{recorded.value, recorded.status};
        if (recorded.takesPart) {
            recorded.value = value.value;
            recorded.status = value.status;
        }
        if ((position + 1) * ValueSlotSize <= valueSlots.size())
            StoreValueSlot(&valueSlots[position * ValueSlotSize], value.AsSlot());
    }
}

} // namespace

RecordedDataState& RecordedStateOf(DeviceCommandBlock& block)
{
    if (!block.recorded)
        block.recorded = std::make_shared<RecordedDataState>();
    return *block.recorded;
}

void ProjectDataCommands::Process(DeviceCommandBlock& block)
{
    const auto run = [&block] { return block.project ? FileCommand(block).Run() : DEV_STATUS_NO_FILE; };
    block.status = Guarded("ProcessDeviceCommand", run, DEV_STATUS_EXCEPTION);
}

void GetRecordedScan(CProject& project, DeviceCommandBlock& block, std::span<std::uint8_t> values, ScanMode mode)
{
    Guarded("CProject::GetRecordedScan", [&] { CopyScan(project, RecordedStateOf(block).reader.get(), values, mode); });
}
