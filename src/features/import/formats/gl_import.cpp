// The files of the GL loggers: a header of keyed lines in sections, then binary records.

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/device_file_scaling.h"
#include "engine/project/import/text_lines.h"
#include "engine/project/import/texts.h"
#include "features/import/formats/device_formats.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"

namespace {

constexpr int LargestHeader = 1 << 20;
constexpr int MostChannels = 1000;
constexpr int FirstCheckedHeaderByte = 35;
constexpr int MostScaleDecimals = 4; ///< A scaling line counts down from here.

constexpr int OverflowMark = 32764;
constexpr int UnderflowMark = -32767;

constexpr std::pair<const char*, DeviceType> Models[] = {{"GLT400", DeviceType::GLT400},
                                                         {"GL840", DeviceType::GL840},
                                                         {"GL240", DeviceType::GL240},
                                                         {"GL100", DeviceType::GL100}};

struct Resolution {
    const char* range;
    float divisor;
    int decimals;
};

constexpr Resolution CoarseResolution{"", 10, 1};
constexpr Resolution DewPointResolution{"", 100, 2};
constexpr Resolution HumidityResolution{"", 200, 2};
/// The first that the range field contains.
constexpr Resolution TemperatureRanges[] = {{"100", 200, 2}, {"500", 40, 2}, {"2000", 10, 1}, {"", 100, 2}};
constexpr Resolution VoltageRanges[] = {{"20MV", 1000, 3}, {"50MV", 400, 2}, {"100MV", 200, 2}, {"200MV", 100, 2},
                                        {"500MV", 40, 1},  {"1V", 20000, 4}, {"2V", 10000, 4},  {"5V", 4000, 3},
                                        {"10V", 2000, 3},  {"20V", 1000, 3}, {"50V", 400, 2},   {"1_5V", 4000, 3},
                                        {"100V", 200, 2}};
constexpr int VoltageRangeField = 2;
constexpr int TemperatureRangeField = 5;

/// The header from a section's name on.
class HeaderSection {
public:
    explicit HeaderSection(QByteArrayView text) : m_text(text) {}

    HeaderSection Section(QByteArrayView name) const { return HeaderSection(From(m_text, name)); }

    /// Empty for a missing key.
    QByteArray Value(QByteArrayView key) const
    {
        constexpr int SignAndBlank = 2;
        const QByteArrayView line = From(From(m_text, key), "=");
        const auto end = std::ranges::find_if(line, [](char c) { return c == '\r' || c == '\n'; });
        return QByteArray(line.data(), end - line.begin()).mid(SignAndBlank);
    }

    QByteArray ChannelLine(int number) const { return Value(FormatBytes("CH%d ", number)); }

private:
    static QByteArrayView From(QByteArrayView text, QByteArrayView word)
    {
        const qsizetype at = text.indexOf(word);
        return at < 0 ? QByteArrayView() : text.sliced(at);
    }

    QByteArrayView m_text;
};

struct Preamble {
    int headerSize = 0;
    std::optional<std::uint32_t> checksum;
};

Preamble ReadPreamble(const QString& path)
{
    Preamble preamble;
    TextLines lines(path);
    while (const std::optional<QByteArrayView> line = lines.Next()) {
        const auto valueOf = [&](QByteArrayView key) {
            return line->sliced(line->indexOf('=', line->indexOf(key)) + 1);
        };
        if (line->contains(" CheckSum"))
            NumberScanner(valueOf(" CheckSum")).ReadHex(preamble.checksum.emplace());
        if (line->contains("HeaderSiz"))
            preamble.headerSize = LeadingInt(valueOf("HeaderSiz"));
        if (line->contains("HeaderSiz") || line->startsWith("$EndHeader") || lines.Position() > LargestHeader)
            break;
    }
    return preamble;
}

/// CRC-32C without its final inversion.
class Crc32c {
public:
    Crc32c()
    {
        constexpr std::uint32_t Polynomial = 0x82F63B78;
        for (std::uint32_t byte = 0; std::uint32_t & entry : m_table) {
            entry = byte++;
            for (int bit = 0; bit < ByteBits; ++bit)
                entry = entry & 1 ? entry >> 1 ^ Polynomial : entry >> 1;
        }
    }

    void Add(const SourceFile& file, std::int64_t from, std::int64_t to)
    {
        for (QByteArray piece; from < to; from += piece.size()) {
            file.ReadInto(piece, from, std::min(to - from, RecordStream::DefaultReadSize));
            for (const char byte : std::as_const(piece))
                m_register = m_table[static_cast<std::uint8_t>(m_register ^ byte)] ^ m_register >> ByteBits;
        }
    }

    std::uint32_t Value() const { return m_register; }

private:
    static constexpr int ByteBits = 8;
    std::array<std::uint32_t, 1 << ByteBits> m_table;
    std::uint32_t m_register = 0xFFFFFFFF;
};

/// Electronic records accept no file without a checksum.
bool IsIntact(const SourceFile& file, const Preamble& preamble)
{
    if (!preamble.checksum)
        return !TheAuditTrail().IsActive();
    Crc32c crc;
    crc.Add(file, preamble.headerSize, file.Size());
    crc.Add(file, FirstCheckedHeaderByte, preamble.headerSize);
    return crc.Value() == *preamble.checksum;
}

QString Unquoted(QByteArrayView text)
{
    return DecodeDeviceText(text).remove(u'"').trimmed();
}

RecorderDescription DescribeLogger(const HeaderSection& common)
{
    const QByteArray model = common.Value("Model ");
    for (const auto& [name, type] : Models) {
        if (model.contains(name)) {
            return {type, type == DeviceType::GL100 ? GL100Identifier : Unquoted(common.Value("Label ")),
                    ImportDisplayType::Logger};
        }
    }
    throw ImportRefusal{};
}

double ParseInterval(const QByteArray& text)
{
    NumberScanner scanner(text);
    int number = 0;
    scanner.Read(number);
    const QByteArray unit = scanner.Rest().trimmed().toByteArray().toLower();
    const double seconds = unit == "ms"    ? number / MillisecondsInSecond
                           : unit == "min" ? 1.0 * number * SecondsPerMinute
                                           : number;
    return seconds == 0 ? 1 : seconds;
}

TimeValue ParseTime(const QByteArray& text)
{
    TimeFields at{.year = 0};
    ScanSeparatedIntegers(text, {&at.year, &at.month, &at.day, &at.hour, &at.minute, &at.second});
    return MakeTimeValue(at);
}

Resolution TemperatureResolution(const QByteArrayList& fields)
{
    if (fields.size() <= TemperatureRangeField)
        return CoarseResolution;
    return *std::ranges::find_if(
        TemperatureRanges, [&](const Resolution& each) { return fields[TemperatureRangeField].contains(each.range); });
}

Resolution VoltageResolution(const QByteArray& range)
{
    const auto* const found =
        std::ranges::find_if(VoltageRanges, [&](const Resolution& each) { return range.toUpper() == each.range; });
    return found != std::end(VoltageRanges) ? *found : CoarseResolution;
}

ImportChannelInfo DescribeInput(int number, const QByteArray& amplifier, const QString& temperatureUnit)
{
    const QByteArrayList fields = amplifier.split(',');
    Resolution resolution = CoarseResolution;
    QString unit = "V";
    if (amplifier.contains("TEMP") || amplifier.contains("DEW")) {
        resolution = amplifier.contains("TEMP") ? TemperatureResolution(fields) : DewPointResolution;
        unit = amplifier.contains("degC") ? "°C" : temperatureUnit;
    } else if (amplifier.contains("RH")) {
        resolution = HumidityResolution;
        unit = "%";
    } else if (amplifier.contains("DC") && fields.size() > VoltageRangeField) {
        const QByteArray range = fields[VoltageRangeField].trimmed();
        resolution = VoltageResolution(range);
        // Of "20mV" and of "1_5V", which is 1 to 5 V.
        unit = DecodeDeviceText(QByteArrayView(std::ranges::find_if(range, IsAsciiLetter), range.end()));
    }
    return {.unit = unit,
            .channelName = QString::number(number),
            .decimals = resolution.decimals,
            .divisor = resolution.divisor};
}

/// "On,x1,x2,y1,y2,decimals,unit", with the points as raw numbers.
DeviceScalingInfo ReadScaling(const QByteArray& line, ImportChannelInfo& channel)
{
    const qsizetype comma = line.indexOf(',');
    NumberScanner fields(QByteArrayView(line).sliced(comma + 1));
    DeviceScalingInfo scaling;
    int code = 0;
    constexpr int NumberCount = 5;
    if (comma < 0 || !line.first(comma).contains("On") ||
        fields.ReadList(',', scaling.x1, scaling.x2, scaling.y1, scaling.y2, code) != NumberCount ||
        !fields.Skip(',') || fields.AtEnd())
        return {};

    channel.decimals = TruncateToInt(double{MostScaleDecimals} - code);
    channel.unit = Unquoted(fields.Rest()).replace("\\x017", "°", Qt::CaseInsensitive);
    scaling.x1 /= channel.divisor;
    scaling.x2 /= channel.divisor;
    scaling.y1 /= static_cast<float>(PowerOfTen(channel.decimals));
    scaling.y2 /= static_cast<float>(PowerOfTen(channel.decimals));
    if (IsNearlyEqual(scaling.x1, scaling.x2)) {
        ++scaling.x2;
        ++scaling.y2;
    }
    return scaling;
}

ScanChannelInfo DecodeSample(int raw, float divisor, const DeviceScalingInfo& scaling)
{
    using enum ValueStatus;
    if (std::abs(raw) < OverflowMark)
        return MakeCell(ApplyScaling(scaling, static_cast<float>(raw) / divisor));
    return ScanChannelInfo::WithStatus(raw == UnderflowMark ? Underflow : raw == OverflowMark ? Overflow : Error);
}

class GlImport {
public:
    GlImport(const ImportJob& job, const SourceFile& file, QByteArrayView header)
        : m_job(job), m_file(file), m_dataOffset(header.size()), m_header(header),
          m_logger(DescribeLogger(m_header.Section("$Common"))),
          m_inputCount(LeadingInt(m_header.Section("$Common").Value("CH "))), m_target(job, m_logger)
    {
    }

    ImportResult Run()
    {
        const double interval = ParseInterval(m_header.Section("$$Data").Value("Sample "));
        m_target.SetInterval(interval);
        DescribeChannels();
        const TimeValue start = ParseTime(m_header.Section("$$Time").Value("Start "));
        ExpectInFile(start != InvalidTimeValue, "no start time");
        RecordStream records(m_file, m_dataOffset, RecordLength(), m_file.Size());
        const auto count = static_cast<double>(records.Count());
        m_target.Begin(m_channels, count);
        if (m_job.IsHeaderOnly()) {
            const TimeValue stop = ParseTime(m_header.Section("$$Time").Value("Stop "));
            return m_target.FinishWithTimes({start, stop != InvalidTimeValue ? stop : start + (count - 1) * interval});
        }

        for (double scan = 0; const char* sample = records.Next(); ++scan) {
            for (std::size_t index = 0; index < m_channels.size(); ++index, sample += sizeof(std::int16_t))
                m_target.Cells()[index] =
                    DecodeSample(LoadBe<std::int16_t>(sample), m_channels[index].divisor, m_scalings[index]);
            if (!m_target.AddScan(start + scan * interval, scan + 1))
                break;
        }
        m_target.PutAllIntoRootGroup();
        return m_target.Finish();
    }

private:
    void DescribeChannels()
    {
        ExpectInFile(m_inputCount <= MostChannels, "too many channels");
        QString temperatureUnit = Unquoted(m_header.Section("$$Data").Value("TempUnit "));
        if (temperatureUnit == "C")
            temperatureUnit = "°C";
        const HeaderSection amplifiers = m_header.Section("$Amp");
        const HeaderSection scales = m_header.Section("$Measure").Section("$$Scale");
        const std::vector<DeviceScalingInfo> configured =
            m_logger.serialNumber.isEmpty() ? std::vector<DeviceScalingInfo>()
                                            : FindDeviceScalings(DeviceType::GL100, m_logger.serialNumber);
        for (int number = 1; number <= m_inputCount; ++number) {
            const QByteArray amplifier = amplifiers.ChannelLine(number);
            if (amplifier.split(',').first().contains("NC"))
                continue;
            ImportChannelInfo& channel = m_channels.emplace_back(DescribeInput(number, amplifier, temperatureUnit));
            m_scalings.push_back(ReadScaling(scales.ChannelLine(number), channel));
            if (const DeviceScalingInfo* const scaling = FindChannelScaling(configured, channel.channelName)) {
                m_scalings.back() = *scaling;
                channel.unit = scaling->unit;
            }
        }
        if (m_channels.empty())
            throw ImportRefusal{text::NoChannelToImport};
    }

    /// A word for each item, but the alarm bits take as many as their channels need.
    qsizetype RecordLength() const
    {
        constexpr int AlarmsPerWord = 16, AlarmsPerWordOfGlt400 = 10;
        const QByteArray order = m_header.Section("$$Data").Value("Order ").trimmed();
        qsizetype words = order.count(',') + !order.endsWith(',');
        if (order.contains("AlarmOut")) {
            words += m_logger.type == DeviceType::GLT400
                         ? (m_inputCount + AlarmsPerWordOfGlt400 - 1) / AlarmsPerWordOfGlt400 - 2
                         : (std::ssize(m_channels) + AlarmsPerWord - 1) / AlarmsPerWord - 1;
        }
        ExpectInFile(words >= std::ssize(m_channels), "the channels do not fit a record");
        return words * qsizetype{sizeof(std::int16_t)};
    }

    const ImportJob& m_job;
    const SourceFile& m_file;
    const std::int64_t m_dataOffset;
    const HeaderSection m_header;
    const RecorderDescription m_logger;
    const int m_inputCount;
    RecorderProject m_target;
    ImportChannels m_channels;
    std::vector<DeviceScalingInfo> m_scalings;
};

ImportResult Import(const ImportJob& job)
{
    const SourceFile file(job.source);
    const Preamble preamble = ReadPreamble(job.source);
    if (preamble.headerSize <= 0 || preamble.headerSize > std::min<std::int64_t>(file.Size(), LargestHeader))
        return nullptr;
    if (!job.IsQuiet() && !IsIntact(file, preamble))
        throw ImportRefusal{text::MessageChecksumError};
    QByteArray header;
    file.ReadInto(header, 0, preamble.headerSize);
    return GlImport(job, file, header).Run();
}

} // namespace

ImportResult ImportGL(const QString& source, const QString& target, ImportOptions options)
{
    constexpr ImporterRules Rules{.name = "ImportGL",
                                  .errorMessage = text::ImportError,
                                  .writeErrorMessage = text::ImportError,
                                  .acceptsNoScans = true,
                                  .keepsScansAfterCancel = true,
                                  .servesDownloads = true};
    return RunImporter({Rules, source, target, options}, Import);
}
