// The files of the WAGO 750 controllers: masked binary records, or lines with semicolons.

#include "common/log/log.h"
#include "common/numbers/crc16.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/text_lines.h"
#include "features/import/formats/device_formats.h"
#include "features/import/formats/wago_layout.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"

namespace {

using Byte = std::uint8_t;

namespace frame {
constexpr int Size = 8;
constexpr NumberAt<std::int32_t> Length{2};
constexpr NumberAt<std::uint16_t> CheckWord{6};
constexpr int LengthLimit = 15000;
} // namespace frame

constexpr qsizetype LargestTextHeader = 1 << 20;
constexpr int BitsPerByte = 8;
constexpr int HundredthsPerSecond = 100;
/// The scan interval is the shortest distance of at least a second, but no more than this.
constexpr double LongestInterval = 10000;

// The controller writes huge numbers for what it could not measure.
constexpr double LargestValue = 1e37, SkippedMark = 9e33, UnderflowMark = 9e32, OverflowMark = 9e31, ErrorMark = 9e30;

ValueStatus StatusOfValue(double value)
{
    using enum ValueStatus;
    if (!(std::abs(value) <= LargestValue))
        return Error;
    return value >= SkippedMark     ? Skipped
           : value >= UnderflowMark ? Underflow
           : value >= OverflowMark  ? Overflow
           : value >= ErrorMark     ? Error
                                    : Valid;
}

/// The header and what follows it, piece by piece: records, or lines.
class WagoReader {
public:
    WagoReader(const QString& path, WagoForm form) : m_file(path)
    {
        if (form == WagoForm::Text)
            m_lines.emplace(path);
    }

    double Size() const { return static_cast<double>(m_file.Size()); }
    double Position() const { return static_cast<double>(m_lines ? m_lines->Position() : m_position); }

    QByteArray ReadHeader()
    {
        QByteArray header;
        while (const std::optional<QByteArrayView> piece = Next()) {
            header += *piece;
            if (!m_lines || piece->startsWith('#'))
                return header;
            header += '\n';
            ExpectInFile(header.size() < LargestTextHeader, "the header does not end");
        }
        throw ImportRefusal{};
    }

    /// Good until the next call.
    std::optional<QByteArrayView> Next() { return m_lines ? ReadLine() : ReadWagoRecord(); }

private:
    /// A line without its end may have lost digits.
    std::optional<QByteArrayView> ReadLine()
    {
        const std::optional<QByteArrayView> line = m_lines->Next();
        ExpectInFile(!m_lines->HasFailed(), "the file cannot be read");
        return m_lines->WasLineEnded() ? line : std::nullopt;
    }

    /// The payload is masked with its own CRC. A controller that loses its power leaves its last record unfinished.
    std::optional<QByteArrayView> ReadWagoRecord()
    {
        if (m_file.Size() - m_position < frame::Size)
            return std::nullopt;
        const FileBlock head = m_file.Block(m_position, frame::Size);
        const int length = head[frame::Length];
        const std::uint16_t check = head[frame::CheckWord];
        ExpectInFile(length > 0 && length < frame::LengthLimit, "impossible record length");
        if (m_file.Size() - m_position < frame::Size + length) {
            WriteLogLine("ImportWagoFile: the last record is unfinished");
            return std::nullopt;
        }
        m_file.ReadInto(m_record, m_position + frame::Size, length);
        m_position += frame::Size + length;
        for (int at = 0; at + 1 < length; at += sizeof check)
            StoreLe<std::uint16_t>(m_record.data() + at, LoadLe<std::uint16_t>(m_record.data() + at) ^ check);
        ExpectInFile(ComputeCrc16(m_record) == check, "a record fails its check");
        return m_record;
    }

    const SourceFile m_file;
    std::optional<TextLines> m_lines;
    std::int64_t m_position = 0;
    QByteArray m_record;
};

class WagoImport {
public:
    WagoImport(const ImportJob& job, WagoForm form)
        : m_reader(job.source, form), m_layout(ParseWagoHeader(m_reader.ReadHeader())),
          m_target(job, {DeviceType::W750, m_layout.serialNumber})
    {
    }

    ImportResult Run()
    {
        TakeDeviceScalings();
        m_target.Begin(m_layout.channels, m_reader.Size());
        std::optional<QByteArrayView> piece = m_reader.Next();
        while (piece && (IsBinary() ? AddRecord(*piece) : AddLine(*piece)))
            piece = m_reader.Next();
        m_target.SetInterval(m_target.ScanCount() > 1 ? m_interval : 1);
        if (IsBinary())
            m_target.PutAllIntoRootGroup();
        return m_target.Finish();
    }

private:
    bool IsBinary() const { return m_layout.scanLength > 0; }

    /// Binary scans are scaled by the channel's name, the analog columns of lines in the order of the device's list.
    void TakeDeviceScalings()
    {
        const std::vector<DeviceScalingInfo> configured = FindDeviceScalings(DeviceType::W750, m_layout.serialNumber);
        for (auto next = configured.begin(); ImportChannelInfo & channel : m_layout.channels) {
            const DeviceScalingInfo* scaling = FindChannelScaling(configured, channel.channelName);
            if (scaling)
                channel.unit = scaling->unit;
            if (!IsBinary())
                scaling = !channel.channelName.startsWith("DI") && next != configured.end() ? &*next++ : nullptr;
            m_scalings.push_back(scaling ? *scaling : DeviceScalingInfo());
        }
    }

    /// This and the next two are false when the user has cancelled.
    bool AddScan(TimeValue time)
    {
        if (m_target.ScanCount() > 0 && time - m_lastTime >= 1)
            m_interval = std::min(m_interval, time - m_lastTime);
        m_lastTime = time;
        return m_target.AddScan(time, m_reader.Position());
    }

    bool AddRecord(QByteArrayView record)
    {
        for (; record.size() >= m_layout.scanLength; record = record.sliced(m_layout.scanLength)) {
            ByteReader scan(record);
            TimeFields at{.year = scan.Get<std::uint16_t>()};
            for (int* const field : {&at.month, &at.day, &at.hour, &at.minute, &at.second})
                *field = scan.Get<Byte>();
            at.fraction = std::min<double>(scan.Get<Byte>(), HundredthsPerSecond - 1) / HundredthsPerSecond;
            scan.Skip(WagoFirstValueOffset - scan.Position());
            DecodeValues(scan);
            if (!AddScan(RequireTime(at)))
                return false;
        }
        return true;
    }

    bool AddLine(QByteArrayView line)
    {
        TakeTextField(line);
        const std::optional<TimeValue> time = ParseDayFirstTime(TakeTextField(line));
        if (!time)
            return true;
        TakeTextField(line);
        for (auto scaling = m_scalings.begin(); ScanChannelInfo & cell : m_target.Cells()) {
            cell = line.trimmed().isEmpty() ? EmptyCell : ParseImportValue(TakeTextField(line));
            if (cell.IsValid())
                cell.value = ApplyScaling(*scaling, cell.value);
            ++scaling;
        }
        return AddScan(*time);
    }

    void DecodeValues(ByteReader& scan)
    {
        const std::span<ScanChannelInfo> cells = m_target.Cells();
        int index = 0;
        for (; index < m_layout.numericCount; ++index)
            cells[index] = DecodeNumber(scan.Get<float>(), index);

        const QByteArrayView bits = scan.GetBytes((m_layout.digitalCount + BitsPerByte - 1) / BitsPerByte);
        for (int bit = 0; bit < m_layout.digitalCount; ++bit)
            cells[index++] = MakeCell(static_cast<float>(bits[bit / BitsPerByte] >> bit % BitsPerByte & 1));

        for (; index < std::ssize(cells); ++index) {
            const auto value = scan.Get<float>();
            cells[index] = value >= ErrorMark ? MakeCell(0, true) : MakeCell(value);
            m_target.Channels()[index].hasRange |= cells[index].IsValid();
        }
    }

    ScanChannelInfo DecodeNumber(float raw, int index)
    {
        if (const ValueStatus status = StatusOfValue(raw); status != ValueStatus::Valid)
            return ScanChannelInfo::WithStatus(status);
        const float value = ApplyScaling(m_scalings[index], raw);
        // A preset range counts from the first valid value on, and grows with the values even when it is exact.
        ImportChannelInfo& channel = m_target.Channels()[index];
        channel.hasRange |= channel.minValue < channel.maxValue;
        if (std::isfinite(value))
            channel.NoteValue(value);
        return MakeCell(value);
    }

    WagoReader m_reader;
    WagoLayout m_layout;
    RecorderProject m_target;
    std::vector<DeviceScalingInfo> m_scalings; ///< one for each channel
    TimeValue m_lastTime = 0;
    double m_interval = LongestInterval;
};

} // namespace

ImportResult ImportWagoFile(const QString& source, const QString& target, ImportOptions options, WagoForm form)
{
    constexpr ImporterRules Rules{
        .name = "ImportWagoFile", .acceptsNoScans = true, .keepsScansAfterCancel = true, .servesDownloads = true};
    return RunImporter({Rules, source, target, options},
                       [form](const ImportJob& job) { return WagoImport(job, form).Run(); });
}
