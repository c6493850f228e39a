// The text files of the Watch32 loggers, which end with a checksum of all that precedes it.

#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/time/time_zone.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/text_lines.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/import/formats/device_formats.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"

namespace {

constexpr qsizetype TimeColumnWidth = 20;
constexpr int ImportedDecimals = 4;

struct W32ComChecksum {
    std::uint32_t sum = 0;
    std::uint64_t position = 0;
};

/// Adds the characters as signed bytes of 32-bit words, and stirs the sum between the words.
void UpdateW32ComChecksum(W32ComChecksum& checksum, QByteArrayView text)
{
    constexpr std::uint32_t Mask = 0xFEDCCDEF, TopBit = 0x80000000;
    constexpr int ByteBits = 8;
    auto& [sum, position] = checksum;
    for (const char character : text) {
        const auto place = static_cast<int>(position % sizeof sum);
        if (position++ != 0 && place == 0) {
            sum ^= Mask;
            sum = sum & TopBit ? sum >> 1 : sum << 1;
        }
        sum += static_cast<std::uint32_t>(static_cast<std::int8_t>(character)) << ByteBits * place;
    }
}

bool StartsWithKey(QByteArrayView line, QByteArrayView key)
{
    return line.size() >= key.size() && line.first(key.size()).compare(key, Qt::CaseInsensitive) == 0;
}

QStringList SplitItems(QByteArrayView text)
{
    QStringList items = DecodeDeviceText(text).split(u';');
    if (items.last().isEmpty())
        items.removeLast();
    return items;
}

/// "1E01" is "E1".
QString NormaliseName(QString name)
{
    const auto isDigit = [&name](qsizetype at) {
        return at >= 0 && at < name.size() && IsAsciiDigit(name[at].unicode());
    };
    qsizetype digits = 0;
    while (isDigit(digits))
        ++digits;
    if (digits < name.size())
        name.remove(0, digits);
    qsizetype number = name.size();
    while (isDigit(number - 1))
        --number;
    while (isDigit(number + 1) && name[number] == u'0')
        name.remove(number, 1);
    return name;
}

class W32ComImport {
public:
    explicit W32ComImport(const ImportJob& job) : m_job(job), m_lines(job.source)
    {
        m_lines.Seek(0); // The checksum covers a UTF-8 mark too.
    }

    ImportResult Run()
    {
        if (!ReadHeader())
            return nullptr;
        RecorderProject target(m_job, {DeviceType::WATCH32, m_serialNumber, ImportDisplayType::Logger});
        target.Begin(DescribeChannels(), static_cast<double>(m_lines.Size()));
        if (m_job.IsHeaderOnly() && m_start && m_end)
            return target.FinishWithTimes({*m_start, *m_end});

        m_lastValid.assign(target.Cells().size(), MakeCell(0, true));
        std::optional<QByteArrayView> line = m_lines.Next();
        while (line && !line->isEmpty() && IsAsciiDigit(line->front()) && AddLine(*line, target))
            line = m_lines.Next();
        return IsVerified(line) ? target.Finish() : nullptr;
    }

private:
    void AddToChecksum(QByteArrayView line)
    {
        UpdateW32ComChecksum(m_checksum, line);
        UpdateW32ComChecksum(m_checksum, "\n");
    }

    std::optional<TimeValue> ParseTime(QByteArrayView text) const
    {
        const std::optional<TimeValue> time = ParseDayFirstTime(text);
        return time ? std::optional(m_clock.At(*time)) : std::nullopt;
    }

    /// False when no data follow.
    bool ReadHeader()
    {
        while (const std::optional<QByteArrayView> line = m_lines.Next()) {
            AddToChecksum(*line);
            if (line->startsWith("[DATEN]"))
                return m_lines.WasLineEnded();
            if (StartsWithKey(*line, "Zeitzone") && line->contains("UTC"))
                m_clock = RecorderClock(GetZoneOffset(), true);
            else if (const qsizetype sign = line->indexOf('='); sign >= 0)
                TakeKey(*line, line->sliced(sign + 1));
        }
        return false;
    }

    void TakeKey(QByteArrayView line, QByteArrayView value)
    {
        if (StartsWithKey(line, "Physikalischer Eingang"))
            m_names = SplitItems(value);
        else if (StartsWithKey(line, "Dimension"))
            m_units = SplitItems(value.toByteArray().replace("\xC2\xB3", "\xB3")); // the one letter that comes in UTF-8
        else if (StartsWithKey(line, "Serial"))
            m_serialNumber = DecodeDeviceText(TakeTextField(value));
        else if (StartsWithKey(line, "Startdatum"))
            m_start = ParseTime(value);
        else if (StartsWithKey(line, "Enddatum"))
            m_end = ParseTime(value);
    }

    ImportChannels DescribeChannels() const
    {
        ExpectInFile(m_names.size() <= MaxImportChannels, "too many channels");
        ImportChannels channels;
        for (const QString& name : m_names.isEmpty() ? QStringList{"I1"} : m_names) {
            channels.push_back({.unit = m_units.value(std::ssize(channels)),
                                .channelName = NormaliseName(name),
                                .decimals = ImportedDecimals});
        }
        return channels;
    }

    /// False when the user has cancelled.
    bool AddLine(QByteArrayView line, RecorderProject& target)
    {
        AddToChecksum(line);
        const std::optional<TimeValue> time = ParseTime(line);
        if (!time)
            return true;
        if (!m_hasInterval && target.ScanCount() > 0 && *time > target.FirstTime()) {
            target.SetInterval((*time - target.FirstTime()) / static_cast<double>(target.ScanCount()));
            m_hasInterval = true;
        }
        QByteArrayView values = line.sliced(std::min(TimeColumnWidth, line.size())).trimmed();
        for (auto lastValid = m_lastValid.begin(); ScanChannelInfo & cell : target.Cells()) {
            cell = values.isEmpty() ? EmptyCell : ParseField(TakeTextField(values), *lastValid);
            ++lastValid;
        }
        return target.AddScan(*time, static_cast<double>(m_lines.Position()));
    }

    /// "ND" says that the value has not changed.
    static ScanChannelInfo ParseField(QByteArrayView field, ScanChannelInfo& lastValid)
    {
        if (field.startsWith("ND"))
            return lastValid;
        const bool isMarker = !field.isEmpty() && IsAsciiLetter(field.front());
        const ScanChannelInfo cell = isMarker ? MakeCell(0, true) : ParseImportValue(field);
        if (cell.IsValid())
            lastValid = cell;
        return cell;
    }

    /// Looks for the checksum from this line on.
    bool IsVerified(std::optional<QByteArrayView> line)
    {
        while (line && !StartsWithKey(*line, "[CHECKSUMME]"))
            line = m_lines.Next();
        if (!line)
            return false;
        std::uint32_t stated = 0;
        const bool isStated = NumberScanner(m_lines.Next().value_or(QByteArrayView())).ReadHex(stated);
        return (isStated && stated == m_checksum.sum) || IsMasterControlOn();
    }

    const ImportJob& m_job;
    TextLines m_lines;
    W32ComChecksum m_checksum;
    RecorderClock m_clock{0, false};
    QStringList m_names;
    QStringList m_units;
    QString m_serialNumber;
    std::optional<TimeValue> m_start;
    std::optional<TimeValue> m_end;
    std::vector<ScanChannelInfo> m_lastValid;
    bool m_hasInterval = false;
};

} // namespace

ImportResult ImportW32Com(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{.name = "ImportW32Com", .keepsScansAfterCancel = true}, source, target, options},
                       [](const ImportJob& job) { return W32ComImport(job).Run(); });
}
