#include "drivers/darwin/darwin_memory.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/waits.h"
#include "drivers/darwin/darwin_link.h"
#include "drivers/darwin/texts.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/channel_list.h"
#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/texts.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/project/import/texts.h"
#include "engine/project/model/project.h"

#include <QScopeGuard>

namespace {

constexpr int LongestLine = 200;
constexpr int MostOfferedFiles = 100;
constexpr int MostChannels = 1000;
/// The memory is slow to find a file, and slower to send it.
constexpr double ListTimeout = 60;
constexpr double DataTimeout = 300;
constexpr int PollMilliseconds = 1;
constexpr double PollSeconds = 0.05;
constexpr char TextTransfer[] = "TS3\033Z\033T\033Z";

struct MemoryFile {
    QByteArray name;
    int records = 0;
    QString line; ///< As the system lists it.
};

/// " FILE0001,A,3600,20"
std::optional<MemoryFile> ParseFileLine(const QByteArray& line)
{
    constexpr int RecordsField = 2;
    const QByteArrayList fields = line.mid(1).trimmed().split(',');
    MemoryFile file{fields.front().trimmed(), LeadingInt(fields.value(RecordsField)), FromCodePage(line.trimmed())};
    return file.name.isEmpty() || file.records <= 0 ? std::nullopt : std::optional(file);
}

/// A line of text that is an answer; nothing for silence and for an error.
std::optional<QByteArray> ReadAnswer(int index)
{
    std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
    return line && !line->startsWith("E1") ? line : std::nullopt;
}

/// Nothing, after a message, when the list did not come to its end.
std::optional<std::vector<MemoryFile>> ListFiles(int index)
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index, ListTimeout);
    std::vector<MemoryFile> files;
    if (opened) {
        FlushDeviceInput(index);
        StringToDevice(index, QByteArray(TextTransfer) + "MF0\r\n");
    }
    while (opened) {
        const std::optional<QByteArray> line = ReadAnswer(index);
        if (!line)
            break;
        if (line->startsWith('#')) {
            ShowMessage(text::DeviceNotReady, FromCodePage(line->trimmed()));
            return std::nullopt;
        }
        if (line->contains("END"))
            return files;
        const std::optional<MemoryFile> file = ParseFileLine(*line);
        if (file && files.size() < MostOfferedFiles)
            files.push_back(*file);
    }
    ServiceMessage(text::DeviceNotReady);
    return std::nullopt;
}

std::optional<MemoryFile> ChooseFile(const std::vector<MemoryFile>& files)
{
    if (files.empty()) {
        ServiceMessage(text::NoDataFiles);
        return std::nullopt;
    }
    QStringList lines;
    for (const MemoryFile& file : files)
        lines += file.line;
    const int chosen = RunSelectionWindow(lines, text::SelectMemoryFile);
    return chosen < 0 ? std::nullopt : std::optional(files.at(chosen));
}

struct RecordedRange {
    QByteArray first;
    QByteArray last;
};

/// Takes in which of the channels were recorded: " 001-ON".
void ExtendRange(int index, const MemoryFile& file, const QByteArray& from, const QByteArray& to, RecordedRange& range)
{
    StringToDevice(index, QByteArray(TextTransfer) + "MF3," + file.name + ',' + from + ',' + to + "\r\n");
    // Behind a heading.
    if (!ReadAnswer(index))
        return;
    for (int count = 0; count < MostChannels; ++count) {
        const std::optional<QByteArray> line = ReadAnswer(index);
        if (!line || line->contains("END"))
            return;
        const qsizetype hyphen = line->indexOf('-');
        if (hyphen <= 0 || !line->sliced(hyphen + 1).startsWith("ON"))
            continue;
        range.last = line->first(hyphen).trimmed();
        if (range.first.isEmpty())
            range.first = range.last;
    }
}

/// One file of the memory, from its description to its last record.
class MemoryReader {
public:
    MemoryReader(int index, const MemoryFile& file) : m_index(index), m_file(file) {}

    double Interval() const { return m_interval; }

    bool ReadDescription(const RecordedRange& range)
    {
        StringToDevice(m_index, QByteArray("CS0\033ZBO1\033Z") + TextTransfer + "MF2," + m_file.name + ',' +
                                    range.first + ',' + range.last + FormatBytes(",1,%ld\r\n", m_file.records));
        const std::optional<QByteArray> recording = ReadAnswer(m_index);
        const std::optional<QByteArray> start = recording ? ReadAnswer(m_index) : std::nullopt;
        const std::optional<TimeValue> time = start ? ParseRecorderTime(*start) : std::nullopt;
        if (!time || !ReadChannels())
            return false;
        m_start = *time;
        m_interval = ReadInterval(*recording);
        return true;
    }

    std::vector<ImportChannelInfo> Channels() const
    {
        std::vector<ImportChannelInfo> channels;
        for (const DeviceChannelInfo& channel : m_channels) {
            if (channel.used)
                channels.push_back({.unit = channel.unit,
                                    .channelName = channel.name,
                                    .decimals = channel.decimals,
                                    .divisor = channel.factor});
        }
        return channels;
    }

    enum class End {
        Complete,
        BrokenOff,
        Cancelled
    };

    End ReadRecords(ImportedProject& project)
    {
        constexpr int HeadSize = 4;
        ApplyDevicePortTimeout(m_index, PollSeconds);
        const auto restore = qScopeGuard([this] { ApplyDevicePortTimeout(m_index, GetDeviceTimeout(m_index)); });
        if (!Receive(HeadSize, project, 0))
            return project.ShowProgress(0) ? End::BrokenOff : End::Cancelled;
        std::vector<ScanChannelInfo> cells;
        for (int record = 0; record < m_file.records; ++record) {
            if (!Receive(m_recordSize, project, record))
                return project.ShowProgress(record) ? End::BrokenOff : End::Cancelled;
            TakeRecord(m_received, cells);
            if (!project.AddScan(m_start + record * m_interval, cells) || !project.ShowProgress(record))
                return End::Cancelled;
        }
        return End::Complete;
    }

private:
    /// False when the device falls silent, and soon after the user has cancelled.
    bool Receive(qsizetype count, ImportedProject& project, int record)
    {
        m_received.resize(count);
        SetDeviceReceiveBuffer(
            m_index, {reinterpret_cast<std::uint8_t*>(m_received.data()), static_cast<std::size_t>(m_received.size())});
        const auto isWhole = [&] { return PollDeviceReceiveBuffer(m_index) == count; };
        const auto isOver = [&] {
            return isWhole() || !IsNetDeviceConnected(m_index) || !project.ShowProgress(record);
        };
        return WaitUntil(isOver, DataTimeout, PollMilliseconds) && isWhole();
    }

    static bool IsMath(const DeviceChannelInfo& channel) { return channel.name.startsWith('A'); }

    bool ReadChannels()
    {
        constexpr int LastMarkColumn = 1;
        while (m_channels.size() < MostChannels) {
            const std::optional<QByteArray> line = ReadAnswer(m_index);
            const std::optional<DeviceChannelInfo> channel = line ? ParseChannelLine(*line, {}) : std::nullopt;
            if (!channel)
                return false;
            m_channels.push_back(*channel);
            m_recordSize += IsMath(*channel) ? sizeof(std::int32_t) : sizeof(std::int16_t);
            if ((*line)[LastMarkColumn] == 'E')
                return std::ranges::any_of(m_channels, &DeviceChannelInfo::used);
        }
        return false;
    }

    /// "...,...,...,500MS" or "2S". A recording that was clocked from outside does not know it.
    static double ReadInterval(const QByteArray& recording)
    {
        constexpr int IntervalField = 3;
        constexpr int LongestInput = 5;
        constexpr double MillisecondsPerSecond = 1000;
        double interval = 0;
        if (recording.contains(",EXT")) {
            const InputPrompt prompt{.caption = text::EnterSampleRate, .maxLength = LongestInput, .preset = "1"};
            interval = LeadingDouble(ShowInputWindow(prompt).value_or(QString()).replace(u',', u'.'));
        } else {
            const QByteArray field = recording.split(',').value(IntervalField);
            NumberScanner scanner(field);
            scanner.Read(interval);
            scanner.SkipWhiteSpace();
            if (!scanner.Skip('S') && !scanner.Skip('s'))
                interval /= MillisecondsPerSecond;
        }
        return interval > 0 ? interval : 1;
    }

    void TakeRecord(QByteArrayView bytes, std::vector<ScanChannelInfo>& cells) const
    {
        cells.clear();
        RecorderBlockReader reader(bytes, std::endian::little);
        for (const DeviceChannelInfo& channel : m_channels) {
            const bool isMath = IsMath(channel);
            const int raw = isMath ? reader.Get<std::int32_t>() : reader.Get<std::int16_t>();
            if (!channel.used)
                continue;
            const bool isMissing = static_cast<std::uint32_t>(raw) == (isMath ? 0x80028002 : 0xFFFF8002);
            const ValueStatus status = isMath ? RecorderValueStatus32(static_cast<std::uint32_t>(raw))
                                              : RecorderValueStatus16(static_cast<std::uint16_t>(raw));
            if (isMissing)
                cells.push_back(ScanChannelInfo::WithStatus(ValueStatus::NoData));
            else if (status != ValueStatus::Valid)
                cells.push_back(ScanChannelInfo::WithStatus(ValueStatus::Error));
            else
                cells.push_back({StatusByte(status), static_cast<float>(raw) / channel.factor});
        }
    }

    const int m_index;
    const MemoryFile& m_file;
    std::vector<DeviceChannelInfo> m_channels;
    qsizetype m_recordSize = 0;
    QByteArray m_received;
    TimeValue m_start = 0;
    double m_interval = 1;
};

MemoryReader::End ReadFile(MemoryReader& reader, int index, const DarwinSystemInfo& system, const MemoryFile& file,
                           DownloadedProject& project)
{
    const RaisedTimeout timeout(index, ListTimeout);
    RecordedRange range;
    ExtendRange(index, file, "001", FormatBytes("%03d", GetDarwinLastInputChannel(system)), range);
    ExtendRange(index, file, "A01", system.expandable ? "A60" : "A30", range);
    if (range.first.isEmpty() || !reader.ReadDescription(range) || !project.Begin(reader.Channels(), file.records))
        return MemoryReader::End::BrokenOff;
    return reader.ReadRecords(project);
}

DeviceStatus ImportFile(const DriverCall& call, const DarwinSystemInfo& system, const MemoryFile& file,
                        const QString& path)
{
    const OpenedDevice opened(call.index);
    if (!opened) {
        ServiceMessage(text::DeviceNotReady);
        return opened.FailureStatus();
    }
    MemoryReader reader(call.index, file);
    DownloadedProject project(path);
    const MemoryReader::End end = ReadFile(reader, call.index, system, file, project);
    FlushDeviceInput(call.index);
    if (end != MemoryReader::End::Complete)
        DrainDeviceInput(call.index);
    StringToDevice(call.index, "CS1\033ZBO0\033Z");
    ReadyDarwinForPolls(call.index);
    if (end == MemoryReader::End::Cancelled)
        return DEV_STATUS_CANCELLED;
    if (end == MemoryReader::End::BrokenOff)
        ServiceMessage(text::DeviceNotReady);
    // What has come before is kept.
    return project.ScanCount() > 0 ? project.FinishDownload(call, reader.Interval()) : DEV_STATUS_ERROR;
}

} // namespace

DeviceStatus ImportDarwinMemoryData(const DriverCall& call)
{
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return DEV_STATUS_ERROR;
    const std::optional<std::vector<MemoryFile>> files = ListFiles(call.index);
    if (!files)
        return DEV_STATUS_ERROR;
    const std::optional<MemoryFile> file = ChooseFile(*files);
    const QString path = file ? SelectProjectFileToSave(text::TargetProject, FromCodePage(file->name)) : QString();
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    if (const std::optional<DarwinSystemInfo> system = ReadDarwinConfiguration(call.index))
        return ImportFile(call, *system, *file, path);
    ServiceMessage(text::DeviceNotReady);
    return DEV_STATUS_ERROR;
}
