#include "engine/project/recording/format/data_file_index.h"

#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/block_search.h"
#include "engine/project/recording/format/file_window.h"
#include "engine/project/recording/texts.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/atomic_file.h"

#include <algorithm>
#include <map>

namespace {

constexpr int RecordsTriedFromStart = 11;
constexpr int RecordsTriedFromEnd = 10001;
constexpr std::size_t IndexWriteSize = 256 * 1024;
constexpr int IndexOpenRetries = 8;
constexpr int IndexOpenWaitMilliseconds = 500;

bool WriteIndexEntries(const BlockFormat& format, FileWindow& data, platform::AtomicFile& index,
                       std::int64_t baseOffset)
{
    std::vector<std::uint8_t> entries;
    const auto flush = [&] {
        const bool written = index.Write(QByteArrayView(entries.data(), std::ssize(entries)));
        entries.clear();
        return written;
    };
    std::optional<std::int64_t> position = format.dataOffset;
    while (position) {
        const BlockBytes block = ReadDataBlock(format, data, *position);
        if (DecodeBlockTime(format.indexType, block).time != 0 || CheckBlockCrc(format, block)) {
            entries.resize(entries.size() + format.IndexEntryLength());
            EncodeIndexEntry(format, std::span(entries).last(format.IndexEntryLength()), block,
                             *position - format.dataOffset + baseOffset);
        }
        // The length that a damaged block claims may be wrong, and would hide all blocks after it.
        if (IsFillerBlock(format, block) || CheckBlockCrc(format, block))
            *position += std::ssize(block);
        else
            position = IsCrcChecked(format) ? FindBlockAfter(format, data, *position) : std::nullopt;
        if (entries.size() >= IndexWriteSize && !flush())
            return false;
    }
    return flush() && !data.HasFailed();
}

enum class IndexState {
    Good,
    Missing,
    Corrupt
};

/// A stop between the two writes leaves an index that ends before its data; a cut data file one that ends after it.
IndexState ExamineIndex(const BlockFormat& format, const QString& dataFile)
{
    FileWindow index;
    if (!index.Open(MakeDeviceDataFileName(dataFile)))
        return IndexState::Missing;
    const std::int64_t size = index.Size();
    const int entryLength = format.IndexEntryLength();
    if (size % entryLength != 0)
        return IndexState::Corrupt;
    FileWindow data;
    if (!data.Open(dataFile))
        return IndexState::Good;

    std::int64_t end = format.dataOffset;
    if (size > 0) {
        // Deleted during a recording, it has been begun again in the middle.
        const BlockBytes first = index.Bytes(0, entryLength);
        if (!CheckIndexEntryCrc(format, first) ||
            (DecodeIndexPosition(format, first) > 0 && IsBlockAt(format, data, format.dataOffset)))
            return IndexState::Corrupt;
        const BlockBytes entry = index.Bytes(size - entryLength, entryLength);
        const auto position = DecodeIndexPosition(format, entry);
        if (!position || !CheckIndexEntryCrc(format, entry))
            return IndexState::Corrupt;
        const BlockBytes block = ReadDataBlock(format, data, end + *position);
        // Another time: the data file was rewritten, and the program stopped before the index was.
        const int timeSize = format.TimeFieldSize();
        if (block.empty() || !std::ranges::equal(block.first(timeSize), entry.first(timeSize)))
            return IndexState::Corrupt;
        end += *position + std::ssize(block);
    }
    return IsBlockAt(format, data, end) ? IndexState::Corrupt : IndexState::Good;
}

bool HasIndexFile(const BlockFormat& format)
{
    return format.changedValues && format.indexOffset == 0;
}

void EnsureIndex(const CProject& project, const BlockFormat& format, const QString& dataFile)
{
    if (ExamineIndex(format, dataFile) == IndexState::Good)
        return;
    // It may only be in the middle of an append.
    const std::scoped_lock lock(DataAppendLock(dataFile));
    const IndexState state = ExamineIndex(format, dataFile);
    if (state == IndexState::Corrupt)
        WriteTrace(MakeDeviceDataFileName(dataFile), "Index file corrupt, creating new one");
    // An append of another process cannot be waited for.
    if (state != IndexState::Good && !IsRecordedElsewhere(project))
        GetDataFileInfo(project, dataFile);
}

/// The blocks of a file with fixed ones, else its index entries.
class Records {
public:
    Records(const BlockFormat& format, const QString& dataFile)
        : m_format(format), m_start(format.changedValues ? format.indexOffset : format.dataOffset),
          m_length(format.changedValues ? format.IndexEntryLength() : format.blockLength)
    {
        m_file.Open(format.changedValues ? IndexFileFor(format, dataFile) : dataFile);
        MeasureFile();
        if (!IsEmpty() && !FillEvenly()) {
            const std::scoped_lock lock(DataAppendLock(dataFile));
            MeasureFile();
        }
    }

    bool IsEmpty() const { return m_size <= 0 || m_length <= 0; }
    bool FillEvenly() const { return m_size % m_length == 0; }
    std::int64_t Count() const { return m_size / m_length; }

    /// None for a record that fails its check.
    std::optional<TimeValue> Time(std::int64_t number)
    {
        const BlockBytes record = m_file.Bytes(m_start + number * m_length, m_length);
        if (!(m_format.changedValues ? CheckIndexEntryCrc(m_format, record) : CheckBlockCrc(m_format, record)))
            return std::nullopt;
        const auto isFiller = [](std::uint8_t byte) { return byte == FillerByte; };
        if (m_format.changedValues && std::ranges::all_of(record.first(m_format.TimeFieldSize()), isFiller))
            return std::nullopt;
        return DecodeBlockTime(m_format.indexType, record).time;
    }

private:
    void MeasureFile()
    {
        const bool inBatchFile = m_format.changedValues && m_format.indexOffset != 0;
        m_size = inBatchFile && m_file.IsOpen() ? m_format.indexLength : m_file.Size() - m_start;
    }

    const BlockFormat& m_format;
    FileWindow m_file;
    std::int64_t m_start;
    int m_length;
    std::int64_t m_size = 0;
};

std::optional<std::int64_t> FindFirstRecord(const BlockFormat& format, Records& records, DataFileTimes& times)
{
    for (std::int64_t number = 0; number < std::min<std::int64_t>(records.Count(), RecordsTriedFromStart); ++number) {
        const auto time = records.Time(number);
        if (time && IsPlausibleBlockTime(format, *time)) {
            times.range.first = *time;
            return number;
        }
        times.status = DataFileStatus::InvalidSkipped;
    }
    return std::nullopt;
}

} // namespace

QString MakeDeviceDataFileName(const QString& dataFile)
{
    const bool isZeroMeasurement = GetFileExtension(dataFile).compare(u"ZM", Qt::CaseInsensitive) == 0;
    return ReplaceFileExtension(dataFile, isZeroMeasurement ? ".ZMI" : ".IDX");
}

std::recursive_mutex& DataAppendLock(const QString& dataFile)
{
    static std::mutex locksLock;
    static std::map<QString, std::recursive_mutex> locks;
    const std::scoped_lock lock(locksLock);
    return locks[GetFileDirectory(dataFile).toCaseFolded()];
}

QString IndexFileFor(const BlockFormat& format, const QString& dataFile)
{
    return format.indexOffset != 0 ? dataFile : MakeDeviceDataFileName(dataFile);
}

bool GetDataFileInfo(const CProject& project, const QString& dataFile, std::int64_t baseOffset)
{
    const std::scoped_lock lock(DataAppendLock(dataFile));
    const QString indexFile = MakeDeviceDataFileName(dataFile);
    if (GetFileSize64(dataFile) == 0) {
        RemoveFile(indexFile);
        return false;
    }
    const BlockFormat format = GetBlockFormat(project, dataFile);
    FileWindow data;
    if (!format.changedValues || !data.Open(dataFile))
        return false;
    platform::AtomicFile index(ApplyPathSubstitutions(indexFile));
    return index && WriteIndexEntries(format, data, index, baseOffset) && index.Commit();
}

bool AwaitDataFileInfo(const CProject& project, const QString& dataFile)
{
    bool built = false;
    DoFileWork(GetFileSize64(dataFile), text::PreparingProject, BusyFlag::NoCancel,
               [&](const WorkReport&) { built = GetDataFileInfo(project, dataFile); });
    return built;
}

std::optional<std::int64_t> GetIndexedBlockPosition(const CProject& project, const QString& dataFile,
                                                    std::int64_t indexPosition)
{
    const BlockFormat format = GetBlockFormat(project, dataFile);
    const File index = OpenFileSharedRetry(IndexFileFor(format, dataFile), OpenMode::Read, Share::DenyNone,
                                           ErrorMode::Silent, IndexOpenWaitMilliseconds, IndexOpenRetries);
    std::vector<std::uint8_t> entry(format.IndexEntryLength());
    if (!index || index.ReadAt(indexPosition, entry.data(), std::ssize(entry)) != std::ssize(entry))
        return std::nullopt;
    const auto position = DecodeIndexPosition(format, entry);
    return position ? std::optional(*position + format.dataOffset) : std::nullopt;
}

DataFileTimes AwaitDataFileTimes(const CProject& project, const QString& dataFile)
{
    const BlockFormat format = GetBlockFormat(project, dataFile);
    const bool needsIndex = HasIndexFile(format) && ExamineIndex(format, dataFile) != IndexState::Good;
    DataFileTimes times;
    DoFileWork(needsIndex ? GetFileSize64(dataFile) : 0, text::PreparingProject, BusyFlag::NoCancel,
               [&](const WorkReport&) { times = GetDataFileTimes(project, dataFile); });
    return times;
}

DataFileTimes GetDataFileTimes(const CProject& project, const QString& dataFile)
{
    DataFileTimes times;
    const BlockFormat format = GetBlockFormat(project, dataFile);
    // Without an index, opening the file tells it.
    if (format.changedValues && GetFileSize64(dataFile) == 0)
        return times;
    if (HasIndexFile(format))
        EnsureIndex(project, format, dataFile);
    Records records(format, dataFile);
    if (records.IsEmpty())
        return times;

    const bool lenient = IsMasterControlOn();
    const auto first = lenient || records.FillEvenly() ? FindFirstRecord(format, records, times) : std::nullopt;
    if (!first) {
        times.status = DataFileStatus::Corrupt;
        return times;
    }
    const std::int64_t lowest = std::max(*first, records.Count() - RecordsTriedFromEnd);
    for (std::int64_t number = records.Count() - 1; number >= lowest; --number) {
        const auto time = records.Time(number);
        if (time && (lenient || IsPlausibleBlockTime(format, *time, EarliestLastTime))) {
            times.range.last = *time;
            times.blockCount = records.Count();
            return times;
        }
        times.status = DataFileStatus::InvalidSkipped;
    }
    times.range.last = times.range.first + static_cast<double>(lowest - *first) * project.settings.interval.seconds;
    return times;
}
