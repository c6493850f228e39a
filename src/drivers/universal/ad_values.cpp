#include "drivers/universal/ad_values.h"

#include "common/numbers/number_reader.h"
#include "common/numbers/numeric.h"
#include "drivers/universal/ad_command_text.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int LongestValue = 100;
constexpr qsizetype LongestTagValue = 199;
constexpr float FirstErrorValue = 1e30f;
constexpr DeviceScanValue NoNumber{ValueStatus::Error, 0};

constexpr char PartSeparator = '~';
constexpr qsizetype LongestKeptText = 10000;
constexpr qsizetype DroppedAtOnce = 9500;
constexpr char TelegramEnd = 'Z';

/// The place behind the `count`-th occurrence, or -1.
qsizetype SkipOccurrences(QByteArrayView text, QByteArrayView pattern, std::int64_t count)
{
    qsizetype at = 0;
    for (; count > 0; --count) {
        at = text.indexOf(pattern, at);
        if (at < 0)
            return -1;
        at += pattern.size();
    }
    return at;
}

qsizetype FindValue(const ADValuePlace& place, QByteArrayView reply, int offset)
{
    const std::int64_t count = std::int64_t{place.number} + offset;
    qsizetype start = place.pattern.isEmpty() ? place.number : SkipOccurrences(reply, place.pattern, count);
    if (start < 0 && place.utf8Pattern != place.pattern)
        start = SkipOccurrences(reply, place.utf8Pattern, count);
    return start < reply.size() ? start : -1;
}

std::optional<double> ReadHexadecimal(QByteArrayView text)
{
    NumberScanner scanner(text.trimmed());
    const double sign = scanner.Skip('-') ? -1 : 1;
    std::int32_t number = 0;
    return scanner.ReadHex(number) ? std::optional<double>(sign * number) : std::nullopt;
}

} // namespace

ADValuePlace::ADValuePlace(const ADCmdInfo& line)
    : length(std::abs(std::clamp(line.length, -LongestValue, LongestValue))), hexadecimal(line.length < 0)
{
    const QByteArray position = ToCodePage(line.position);
    NumberScanner scanner(position);
    if (scanner.Skip('(') && scanner.Read(number) && scanner.Skip(')'))
        pattern = scanner.Rest().trimmed().toByteArray();
    utf8Pattern = FromCodePage(pattern).toUtf8();
    if (pattern.isEmpty())
        number = LeadingInt(position);
}

DeviceScanValue ADEvaluateValue(const ADValuePlace& place, QByteArrayView reply, int offset)
{
    const qsizetype start = FindValue(place, reply, offset);
    if (start < 0)
        return NoNumber;
    const QByteArrayView before = reply.first(std::min(start + place.length, reply.size()));
    std::optional<double> number;
    if (place.hexadecimal)
        number = ReadHexadecimal(before.sliced(start));
    else
        number = ReadNumberWithin(place.isFollowed ? before : reply, start, place.length);
    return number ? ADJudgeValue(*number) : NoNumber;
}

QByteArrayView ADFindRefusedText(const ADValuePlace& place, QByteArrayView reply, int offset)
{
    const qsizetype start = FindValue(place, reply, offset);
    const QByteArrayView text =
        start < 0 ? QByteArrayView()
                  : reply.sliced(start).first(std::min<qsizetype>(place.length, reply.size() - start));
    return BeginsLikeNumber(text) ? text : QByteArrayView();
}

DeviceScanValue ADJudgeValue(double value)
{
    if (std::isnan(value))
        return NoNumber;
    const auto stored = static_cast<float>(std::clamp(value, -LargestFloat, LargestFloat));
    return {stored >= FirstErrorValue ? ValueStatus::Error : ValueStatus::Valid, stored};
}

void ADTagReader::SetTags(const std::vector<ADTagInfo>& tags)
{
    m_tags.clear();
    int channel = 0;
    const auto add = [&](const QString& start, const QString& end) {
        m_tags.push_back(
            {channel, SplitPattern(ADExpandCharCodes(start)), end.isEmpty() ? "\n" : ADExpandCharCodes(end)});
    };
    for (const ADTagInfo& tag : tags) {
        if (tag.name.isEmpty())
            continue;
        add(tag.startPattern, tag.endPattern);
        const QString utf8Start = FromCodePage(tag.startPattern.toUtf8());
        const QString utf8End = FromCodePage(tag.endPattern.toUtf8());
        if (utf8Start != tag.startPattern || utf8End != tag.endPattern)
            add(utf8Start, utf8End);
        ++channel;
    }
}

std::vector<ADTagReader::Part> ADTagReader::SplitPattern(const QByteArray& pattern)
{
    QList<QByteArray> texts = {{}};
    for (NumberScanner scanner(pattern); !scanner.AtEnd();) {
        char character = 0;
        if (scanner.Skip("~~"))
            texts.back().append("~~");
        else if (scanner.Skip(PartSeparator))
            texts.emplace_back();
        else if (scanner.ReadChar(character))
            texts.back().append(character);
    }
    if (texts.back().isEmpty())
        texts.pop_back();

    std::vector<Part> parts;
    for (const QByteArray& text : texts) {
        NumberScanner scanner(text);
        int count = 0;
        if (parts.empty() || !(scanner.Skip('(') && scanner.Read(count) && scanner.Skip(')')))
            parts.push_back({text});
        else if (count > 0)
            parts.push_back({scanner.Rest().toByteArray(), scanner.AtEnd() ? 1 : count});
    }
    return parts;
}

qsizetype ADTagReader::FindValueStart(const Tag& tag, qsizetype from) const
{
    qsizetype cursor = -1;
    for (const Part& part : tag.parts) {
        for (int found = 0; found < part.count; ++found) {
            const qsizetype at = m_text.indexOf(part.text, std::max(cursor, from));
            // What stands behind an earlier part is another value than this tag's.
            if (at < 0)
                return -1;
            cursor = at + part.text.size();
        }
    }
    return cursor;
}

qsizetype ADTagReader::ReadTag(const Tag& tag, ScanRecord record, std::vector<ADRefusedText>& refused) const
{
    qsizetype used = 0;
    for (qsizetype start = FindValueStart(tag, 0); start >= 0; start = FindValueStart(tag, start + 1)) {
        const qsizetype end = m_text.indexOf(tag.end, start);
        if (end < 0)
            break;
        const qsizetype length = std::min(end - start, LongestTagValue);
        const std::optional<double> number = ReadNumberWithin(m_text, start, length);
        const bool isValue = number && std::abs(*number) <= LargestFloat;
        const DeviceScanValue value =
            isValue ? DeviceScanValue{ValueStatus::Valid, static_cast<float>(*number)} : NoNumber;
        if (!isValue && BeginsLikeNumber(QByteArrayView(m_text).sliced(start, length)))
            refused.push_back({tag.channel, m_text.sliced(start, length)});
        SetScanValue(record, tag.channel, value.status, value.value);
        used = std::max(used, end + 1);
    }
    return used;
}

std::vector<ADRefusedText> ADTagReader::ADEvaluateTags(QByteArrayView received, ScanRecord record)
{
    std::vector<ADRefusedText> refused;
    m_text.append(received);
    const bool inTelegrams = Startup()->deviceMode.Has(DeviceMode::AdvantechReplyEndsAtZ);
    qsizetype used = inTelegrams ? m_text.indexOf(TelegramEnd) + 1 : 0;
    if (!inTelegrams || used > 0) {
        for (const Tag& tag : m_tags)
            used = std::max(used, ReadTag(tag, record, refused));
    }
    while (m_text.size() - used > LongestKeptText)
        used += DroppedAtOnce;
    m_text.remove(0, used);
    return refused;
}
