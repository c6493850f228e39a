#include "features/scripting/offline_files.h"

#include "common/files/files.h"
#include "common/log/log.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/format/data_file_edit.h"
#include "engine/project/recording/reading/data_file_state.h"

namespace {

/// A script that ends nothing would in time take all files that the program may open, and then its recording fails.
constexpr std::size_t MostLeftOpen = 100;

QString OrDataFile(const CProject& project, const QString& file)
{
    return file.isEmpty() ? project.files.dataFile.Get() : file;
}

} // namespace

OfflineReader::OfflineReader(CProject& project, const QString& file)
    : m_project(project.weak_from_this()), m_options{.file = OrDataFile(project, file)}
{
}

RecordedDataReader* OfflineReader::Reader()
{
    const std::shared_ptr<CProject> project = m_project.lock();
    if (!m_reader && project) {
        m_reader = std::make_unique<RecordedDataReader>(*project, m_options);
        if (m_nextBlock > 0 && !m_reader->SeekBlock(m_nextBlock))
            m_reader.reset();
    }
    return m_reader.get();
}

bool OfflineReader::Next()
{
    if (!Reader() || !m_reader->Next())
        return false;
    m_nextBlock = m_reader->BlockNumber() + 1;
    const std::shared_ptr<CProject> project = m_project.lock();
    TheOfflineFiles().BlockTime(*project) = m_reader->Time();
    m_values.clear();
    const std::scoped_lock lock(DataFileLock());
    for (const ComputedValue& value : m_reader->Values()) {
        m_values.push_back(value.AsSlot());
        if (Channel* channel = project->channels.Find(static_cast<int>(m_values.size()))) {
            RecordedChannelState& recorded = channel->recorded;
            recorded.previous = {recorded.status, static_cast<float>(recorded.value)};
            recorded.value = value.value;
            recorded.status = value.status;
        }
    }
    return true;
}

bool OfflineReader::SetPosition(TimeValue time)
{
    const std::int64_t before = std::exchange(m_nextBlock, 0);
    if (Reader() && m_reader->SeekTime(time) && Next())
        return true;
    m_nextBlock = before;
    m_reader.reset();
    return false;
}

bool OfflineReader::LinkAutoFiles(TimeValue from, TimeValue to)
{
    const std::shared_ptr<CProject> project = m_project.lock();
    if (!project || !project->settings.autoFile.IsOn())
        return false;
    const ReadOptions options{.range = TimeRange{from, to == 0 ? TimeValueLimit : to}};
    RecordedDataReader linked(*project, options);
    if (!linked.HasData())
        return false;
    m_options = options;
    m_nextBlock = linked.Blocks().FindTime(from);
    m_reader.reset();
    return true;
}

const ScanChannelInfo* OfflineReader::Value(int channel) const
{
    return channel >= 1 && channel <= std::ssize(m_values) ? &m_values[channel - 1] : nullptr;
}

OfflineWriter::OfflineWriter(CProject& project, const QString& file, bool replace)
    : m_project(project.weak_from_this()), m_path(OrDataFile(project, file)), m_format(GetBlockFormat(project, m_path))
{
    for (const Channel* channel : project.layout.order) {
        m_slotOfChannel[channel->number] = static_cast<int>(m_values.size());
        m_values.push_back(ScanChannelInfo::WithStatus(ValueStatus::NoData));
    }
    // Only its own process knows into which file a project records.
    const bool isOthers = IsRecordedElsewhere(project) || (project.IsRemoteView() && IsRunningAnywhere(project));
    const bool isRecording = project.IsMeasuring() && IsSamePath(m_path, project.files.onlineDataFile);
    if (!isOthers && !isRecording)
        m_file = OpenFileShared(m_path, replace ? OpenMode::Write : OpenMode::Append);
}

void OfflineWriter::SetTime(TimeValue time, bool startsSection)
{
    m_time = time;
    m_flags.Assign(BlockFlag::SectionStart, startsSection);
}

void OfflineWriter::SetValue(int channel, ScanChannelInfo value)
{
    if (const auto slot = m_slotOfChannel.find(channel); slot != m_slotOfChannel.end())
        m_values[slot->second] = value;
}

bool OfflineWriter::Write()
{
    std::vector<std::uint8_t> valueSlots(m_values.size() * ValueSlotSize);
    for (std::size_t index = 0; index < m_values.size(); ++index)
        StoreValueSlot(&valueSlots[index * ValueSlotSize], m_values[index]);

    std::vector<std::uint8_t> block(LongestBlockLength(m_format));
    int length = m_format.blockLength;
    if (block.size() < m_format.TimeFieldSize() + valueSlots.size())
        return false;
    if (m_format.changedValues) {
        ChangedValueBlockBuilder builder(m_format, block, m_time, m_flags);
        for (int position = 0; position < std::ssize(m_values); ++position)
            builder.Add(position, &valueSlots[position * ValueSlotSize]);
        length = builder.Finish();
    } else {
        EncodeBlockTime(m_format.indexType, block, m_time, m_flags);
        std::ranges::copy(valueSlots, block.begin() + m_format.TimeFieldSize());
        SealBlock(m_format, block);
    }
    // A part of a block would put all later ones out of step.
    const std::int64_t before = m_file.Size();
    if (m_file.Write(block.data(), length))
        return true;
    m_file.Truncate(before);
    return false;
}

bool OfflineWriter::Close()
{
    const std::shared_ptr<CProject> project = m_project.lock();
    const bool closed = m_file.Close() && (!m_format.changedValues || RenewIndex(*project, m_path));
    UpdateDataFileInfo(*project);
    return closed;
}

int OfflineFiles::StartRead(CProject& project, const QString& file)
{
    OfflineReader reader(project, file);
    if (!reader.Next())
        return 0;
    if (m_readers.size() == MostLeftOpen)
        m_readers.erase(m_readers.begin());
    return m_readers.emplace(++m_lastHandle, std::move(reader)).first->first;
}

OfflineReader* OfflineFiles::FindReader(int handle)
{
    const auto found = m_readers.find(handle);
    return found == m_readers.end() || found->second.m_project.expired() ? nullptr : &found->second;
}

bool OfflineFiles::EndRead(int handle)
{
    return FindReader(handle) && m_readers.erase(handle);
}

int OfflineFiles::StartWrite(CProject& project, const QString& file, bool replace)
{
    OfflineWriter writer(project, file, replace);
    if (!writer.m_file)
        return 0;
    if (m_writers.size() == MostLeftOpen) {
        const int oldest = m_writers.begin()->first;
        WriteTrace(m_writers.at(oldest).m_path, "Closed, since a script has left it open");
        EndWrite(oldest);
        m_writers.erase(oldest);
    }
    return m_writers.emplace(++m_lastHandle, std::move(writer)).first->first;
}

OfflineWriter* OfflineFiles::FindWriter(int handle)
{
    const auto found = m_writers.find(handle);
    return found == m_writers.end() || found->second.m_project.expired() ? nullptr : &found->second;
}

bool OfflineFiles::EndWrite(int handle)
{
    return FindWriter(handle) && m_writers.extract(handle).mapped().Close();
}

TimeValue& OfflineFiles::BlockTime(CProject& project)
{
    return m_blockTimes[project.weak_from_this()];
}

void OfflineFiles::ReleaseProjects()
{
    for (auto& [handle, reader] : m_readers)
        reader.m_reader.reset();
    const auto isOrphan = [](const auto& entry) { return entry.second.m_project.expired(); };
    std::erase_if(m_readers, isOrphan);
    std::erase_if(m_writers, isOrphan);
    std::erase_if(m_blockTimes, [](const auto& entry) { return entry.first.expired(); });
}

OfflineFiles& TheOfflineFiles()
{
    static OfflineFiles files;
    return files;
}
