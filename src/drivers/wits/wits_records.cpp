#include "drivers/wits/wits_records.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"

#include <array>
#include <cmath>

namespace {

constexpr char RecordStart[] = "&&";
constexpr char RecordEnd[] = "!!";
constexpr int CodeLength = 4;
constexpr qsizetype LongestPartialLine = 1000;
constexpr qsizetype LongestText = 10000;

enum HeaderItem {
    WellIdentifier = 1,
    HoleSection,
    RecordIdentifier,
    SequenceIdentifier,
    Date,
    Time,
    ActivityCode
};

bool TakesValue(const WITSItemInfo& item, QByteArrayView value)
{
    return item.type != 'A' || (!value.isEmpty() && value.front() >= '0' && value.front() <= '9');
}

void TakeItem(int code, QByteArrayView value, const std::vector<WITSItemInfo>& readItems, ScanRecord latest)
{
    const auto found = std::ranges::find_if(
        readItems, [&](const WITSItemInfo& item) { return item.code == code && TakesValue(item, value); });
    if (found == readItems.end())
        return;
    float number = 0;
    const bool isNumber = NumberScanner(value).Read(number) && std::isfinite(number);
    SetScanValue(latest, static_cast<int>(found - readItems.begin()),
                 isNumber ? ValueStatus::Valid : ValueStatus::NoData, isNumber ? number : 0);
}

QByteArray HeaderValue(HeaderItem item, int record, int sequenceNumber, const QDateTime& utc)
{
    switch (item) {
    case WellIdentifier:
        return QByteArray("ZELK").leftJustified(16);
    case HoleSection:
        return "00";
    case RecordIdentifier:
        return FormatBytes("%02d", record);
    case SequenceIdentifier:
        return FormatBytes("%04d", sequenceNumber);
    case Date:
        return FormatBytes("%04d", utc.toString("yyMMdd").toInt());
    case Time:
        return FormatBytes("%04d", utc.toString("HHmmss").toInt());
    case ActivityCode:
        break;
    }
    return "9";
}

QByteArray FormatValue(char type, float value)
{
    const auto integer = [value] {
        constexpr double Limit = std::numeric_limits<std::int32_t>::max();
        return static_cast<std::int32_t>(std::clamp<double>(value, -Limit, Limit));
    };
    if (type == 'L')
        return FormatBytes("%04d", integer());
    return type == 'S' ? FormatBytes("%02d", integer()) : FormatBytes("%g", value);
}

} // namespace

bool WITSTakeRecord(QByteArrayView text, const std::vector<WITSItemInfo>& readItems, ScanRecord latest)
{
    const qsizetype start = text.indexOf(RecordStart);
    if (start < 0)
        return false;
    TextCursor cursor(text.sliced(start));
    for (cursor.SkipLine(); !cursor.AtEnd() && !cursor.StartsWith(RecordEnd);) {
        const QByteArray line = cursor.TakeLine();
        TakeItem(LeadingInt(line.left(CodeLength)), QByteArrayView(line).sliced(std::min<qsizetype>(line.size(), 4)),
                 readItems, latest);
    }
    return true;
}

QByteArray WITSWriteRecords(const std::vector<WITSItemInfo>& writeItems, const std::vector<WITSOutput>& outputs,
                            int sequenceNumber, const QDateTime& utc)
{
    const auto isWritten = [&writeItems](int code) {
        return std::ranges::any_of(writeItems, [code](const WITSItemInfo& item) { return item.code == code; });
    };
    std::array<QByteArray, WITSItemInfo::ItemsPerRecord> records;
    for (const WITSOutput& output : outputs) {
        const WITSItemInfo* item =
            output.item >= 0 && output.item < std::ssize(writeItems) ? &writeItems[output.item] : nullptr;
        if (!item || item->code < 0 || item->code > WITSItemInfo::MaxCode || !std::isfinite(output.value))
            continue;
        const int number = item->Record();
        QByteArray& record = records[number];
        if (record.isEmpty()) {
            record = "&&\r\n";
            for (int header = WellIdentifier; header <= ActivityCode; ++header) {
                if (isWritten(number * WITSItemInfo::ItemsPerRecord + header))
                    record += FormatBytes("%02d%02d", number, header) +
                              HeaderValue(static_cast<HeaderItem>(header), number, sequenceNumber, utc) + "\r\n";
            }
        }
        record += FormatBytes("%04d", item->code) + FormatValue(item->type, output.value) + "\r\n";
    }
    QByteArray text;
    for (const QByteArray& record : records) {
        if (!record.isEmpty())
            text += record + "!!\r\n";
    }
    return text;
}

QByteArray WITSLineCollector::Take(QByteArrayView received)
{
    m_partialLine += received;
    const qsizetype length = m_partialLine.lastIndexOf('\n') + 1;
    const QByteArray lines = m_partialLine.first(length);
    m_partialLine.remove(0, length);
    if (m_partialLine.size() > LongestPartialLine)
        m_partialLine.clear();
    return lines;
}

void WITSReceiveText::Append(const QByteArray& lines)
{
    const std::scoped_lock lock(m_mutex);
    m_text += lines;
    if (m_text.size() > LongestText)
        m_text.clear();
}

std::optional<QByteArray> WITSReceiveText::TakeRecord()
{
    const std::scoped_lock lock(m_mutex);
    const qsizetype end = m_text.startsWith(RecordEnd) ? 0 : m_text.indexOf(QByteArray("\n") + RecordEnd) + 1;
    if (end == 0 && !m_text.startsWith(RecordEnd))
        return std::nullopt;
    const qsizetype length = m_text.indexOf('\n', end) + 1;
    const QByteArray record = m_text.first(length);
    m_text.remove(0, length);
    return record;
}

QByteArray WITSReceiveText::TakeAll()
{
    const std::scoped_lock lock(m_mutex);
    return std::exchange(m_text, {});
}
