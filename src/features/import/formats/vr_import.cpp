// The files of the VR recorders, and the ".inf" file that lists their events and interruptions.

#include "common/files/paths.h"
#include "common/numbers/number_scanner.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/text_lines.h"
#include "engine/project/import/texts.h"
#include "engine/project/model/project.h"
#include "features/import/formats/device_formats.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"

namespace {

constexpr int BlockSize = 64;

namespace header {
constexpr int Size = 2 * BlockSize;
constexpr NumberAt<std::uint8_t> ChannelCount{10};
constexpr NumberAt<std::int16_t> DataBlock{20}, Interval{84};
constexpr NumberAt<std::uint16_t> Mode{48}, Year{94};
constexpr NumberAt<std::uint32_t> RecordCount{64}, TimedRecord{76};
constexpr NumberAt<std::uint8_t> Second{89}, Minute{90}, Hour{91}, Day{92}, Month{93};
constexpr int MinMaxMode = 0x1;
constexpr int ShortestMilliseconds = 125; ///< A smaller interval counts seconds.
} // namespace header

// The header is followed by a block for each channel, and then by one for each range.
namespace channel_block {
constexpr NumberAt<std::int8_t> Decimals{3};
constexpr TextAt Unit{28, 6}, Tag{56, 8};
} // namespace channel_block

namespace range_block {
constexpr int UsedSize = 12;
constexpr NumberAt<std::uint8_t> IsRaw{1};
constexpr NumberAt<std::int16_t> RawLow{4}, RawHigh{6}, ScaledLow{8}, ScaledHigh{10};
} // namespace range_block

constexpr int MostRecoveries = 200;
constexpr int CompanionNameLength = 7;

/// The recording was interrupted before this record.
struct Recovery {
    TimeValue stopped = 0;
    TimeValue resumed = 0;
    std::int64_t record = 0;
};

struct Companion {
    std::vector<EventLogInfo> events;
    std::vector<Recovery> recoveries;
};

/// An event file shares the ".inf" of its display file.
QString CompanionPath(const QString& source)
{
    const QString path = ReplaceFileExtension(source, ".inf");
    const QString name = GetFileBaseName(source);
    if (FileExists(path) || !name.startsWith(u'E', Qt::CaseInsensitive))
        return path;
    return ReplaceFileName(path, u'D' + name.mid(1, CompanionNameLength - 1));
}

/// Year first. Takes the separator that follows, too.
TimeValue TakeTime(NumberScanner& numbers)
{
    TimeFields at;
    for (char separator = 0; int* const field : {&at.year, &at.month, &at.day, &at.hour, &at.minute, &at.second}) {
        if (!numbers.Read(*field))
            return InvalidTimeValue;
        numbers.ReadChar(separator);
    }
    at.year = ExpandTwoDigitYear(at.year);
    return MakeTimeValue(at);
}

NumberScanner AfterComma(QByteArrayView line, qsizetype from = 0)
{
    const qsizetype comma = line.indexOf(',', from);
    return NumberScanner(comma < 0 ? QByteArrayView() : line.sliced(comma + 1));
}

/// "(text),2024/12/24 13:05:09"
EventLogInfo ParseEvent(QByteArrayView line)
{
    const qsizetype end = line.indexOf(')');
    NumberScanner numbers = AfterComma(line, std::max<qsizetype>(end, 0));
    return {.time = TakeTime(numbers), .text = DecodeDeviceText(end < 0 ? line.sliced(1) : line.sliced(1, end - 1))};
}

/// "(D) 100,24/12/24 13:05:09 24/12/24 14:00:00"; "D" is for min/max files and "E" for the others.
std::optional<Recovery> ParseRecovery(QByteArrayView line, bool minMax)
{
    constexpr int NumberDistance = 2;
    const qsizetype number = line.indexOf(')') + NumberDistance;
    if (!line.startsWith(minMax ? "(D" : "(E") || !line.contains(')') || number > line.size())
        return std::nullopt;
    NumberScanner numbers = AfterComma(line);
    const Recovery recovery{TakeTime(numbers), TakeTime(numbers), LeadingInt(line.sliced(number)) / (minMax ? 2 : 1)};
    const bool isComplete = recovery.stopped != InvalidTimeValue && recovery.resumed != InvalidTimeValue;
    return isComplete ? std::optional(recovery) : std::nullopt;
}

Companion ReadCompanion(const QString& source, bool minMax)
{
    TextLines lines(CompanionPath(source));
    std::optional<QByteArrayView> line = lines.Next();
    const auto nextEntry = [&] { return (line = lines.Next()) && line->startsWith('('); };
    Companion companion;

    while (line && !line->contains("RECOVER") && !line->contains("*EVENT"))
        line = lines.Next();
    if (line && line->contains("*EVENT")) {
        while (nextEntry() && line->contains(','))
            companion.events.push_back(ParseEvent(*line));
    }
    while (line && !line->contains("RECOVER"))
        line = lines.Next();
    while (nextEntry() && companion.recoveries.size() < MostRecoveries) {
        if (const std::optional<Recovery> recovery = ParseRecovery(*line, minMax))
            companion.recoveries.push_back(*recovery);
    }
    return companion;
}

RecorderDescription DescribeRecorder(bool minMax)
{
    return {.type = DeviceType::VR200, .minMax = minMax ? std::optional(PairLabel::Comment) : std::nullopt};
}

class VrImport {
public:
    explicit VrImport(const ImportJob& job)
        : m_job(job), m_file(job.source), m_header(m_file.Block(0, header::Size)),
          m_minMax(m_header[header::Mode] & header::MinMaxMode), m_companion(ReadCompanion(job.source, m_minMax)),
          m_target(job, DescribeRecorder(m_minMax))
    {
    }

    ImportResult Run()
    {
        const int valuesPerChannel = m_target.ValuesPerChannel();
        const int code = m_header[header::Interval];
        m_interval = m_minMax                              ? code * valuesPerChannel
                     : code < header::ShortestMilliseconds ? code
                                                           : code / MillisecondsInSecond;
        m_target.SetInterval(m_interval);
        m_start = StartTime();
        const std::int64_t count = m_header[header::RecordCount] / valuesPerChannel;
        m_target.Begin(ReadChannels(), static_cast<double>(count));
        if (m_job.IsHeaderOnly())
            return m_target.FinishWithTimes({TimeOfRecord(0), TimeOfRecord(count - 1)});

        ReadRecords(count);
        for (const EventLogInfo& event : m_companion.events)
            m_target.AddEvent(event.text, event.time);
        m_target.CreateChannels();
        DivideRanges();
        return m_target.Finish();
    }

private:
    /// One interval before the first record.
    TimeValue StartTime() const
    {
        if (!m_companion.recoveries.empty()) {
            const Recovery& first = m_companion.recoveries.front();
            return first.stopped - static_cast<double>(first.record) * m_interval;
        }
        constexpr int Century = 100;
        const TimeValue time = RequireTime(
            {m_header[header::Day], m_header[header::Month], ExpandTwoDigitYear(m_header[header::Year] % Century),
             m_header[header::Hour], m_header[header::Minute], m_header[header::Second]});
        return time - m_header[header::TimedRecord] / m_target.ValuesPerChannel() * m_interval;
    }

    /// The last one that the record follows; null when there is none.
    const Recovery* RecoveryBefore(std::int64_t record) const
    {
        const Recovery* latest = nullptr;
        for (const Recovery& recovery : m_companion.recoveries) {
            if (recovery.record <= record && recovery.record >= (latest ? latest->record : 0))
                latest = &recovery;
        }
        return latest;
    }

    TimeValue TimeOfRecord(std::int64_t record) const
    {
        const Recovery* const recovery = RecoveryBefore(record);
        return recovery ? recovery->resumed + static_cast<double>(record - recovery->record) * m_interval
                        : m_start + static_cast<double>(record + 1) * m_interval;
    }

    ImportChannels ReadChannels() const
    {
        const int count = m_header[header::ChannelCount];
        ImportChannels channels;
        for (int index = 0; index < count; ++index) {
            const FileBlock block = m_file.Block(header::Size + index * BlockSize, BlockSize);
            const FileBlock range = m_file.Block(header::Size + (count + index) * BlockSize, range_block::UsedSize);
            channels.push_back({.unit = WithDegreeSign(block[channel_block::Unit], OldDegreeSign),
                                .channelName = QString::number(index + 1),
                                .tagName = block[channel_block::Tag],
                                .integerRange = true,
                                .useScaledRange = range[range_block::IsRaw] == 0,
                                .rawMin = range[range_block::RawLow],
                                .rawMax = range[range_block::RawHigh],
                                .scaledMin = range[range_block::ScaledLow],
                                .scaledMax = range[range_block::ScaledHigh]});
            SetDecimals(channels.back(), block[channel_block::Decimals]);
        }
        return channels;
    }

    /// A record has all minimums, then all maximums.
    void ReadRecords(std::int64_t count)
    {
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        const std::size_t values = m_target.ValuesPerChannel();
        RecordStream records(m_file, m_header[header::DataBlock] * BlockSize, cells.size() * sizeof(std::int16_t),
                             count);
        for (std::int64_t number = 0; const char* sample = records.Next(); ++number) {
            for (std::size_t value = 0; value < values; ++value) {
                for (std::size_t cell = value; cell < cells.size(); cell += values, sample += sizeof(std::int16_t))
                    cells[cell] = DivideSample(LoadLe<std::int16_t>(sample), m_target.Channels()[cell].divisor);
            }
            const Recovery* const recovery = RecoveryBefore(number);
            if (!m_target.AddScan(TimeOfRecord(number), static_cast<double>(number + 1),
                                  recovery && recovery->record == number))
                return;
        }
    }

    /// The file gives them as raw numbers.
    void DivideRanges()
    {
        for (Channel& channel : m_target.Project().channels) {
            const double divisor = m_target.Channels()[channel.number - 1].divisor;
            channel.settings.displayLow /= divisor;
            channel.settings.displayHigh /= divisor;
        }
    }

    const ImportJob& m_job;
    const SourceFile m_file;
    const FileBlock m_header;
    const bool m_minMax;
    const Companion m_companion;
    RecorderProject m_target;
    double m_interval = 0;
    TimeValue m_start = 0;
};

} // namespace

ImportResult ImportVRFile(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportVRFile", text::ImportError}, source, target, options},
                       [](const ImportJob& job) { return VrImport(job).Run(); });
}
