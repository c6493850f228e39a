#include "drivers/universal/ad_values.h"

#include "common/numbers/numeric.h"
#include "drivers/universal/ad_command_text.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr int LongestValue = 100;
constexpr int LongestTagValue = 199;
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

QByteArrayView CutValue(const ADValuePlace& place, QByteArrayView reply, int offset)
{
    const qsizetype start = place.pattern.isEmpty()
                                ? place.number
                                : SkipOccurrences(reply, place.pattern, std::int64_t{place.number} + offset);
    if (start < 0 || start >= reply.size())
        return {};
    return reply.sliced(start, std::min<qsizetype>(place.length, reply.size() - start));
}

/// As `ParseFloatValue`, but it tells a text without a number from a zero, and allocates nothing.
std::optional<double> ReadDecimal(QByteArrayView text)
{
    std::array<char, LongestValue> compact;
    const auto end = std::remove_copy(text.begin(), text.end(), compact.begin(), ' ');
    std::replace(compact.begin(), end, ',', '.');
    return NumberScanner(QByteArrayView(compact.begin(), end)).ReadDouble();
}

std::optional<double> ReadHexadecimal(QByteArrayView text)
{
    std::int32_t number = 0;
    return NumberScanner(text).ReadHex(number) ? std::optional<double>(number) : std::nullopt;
}

DeviceScanValue ReadTagValue(QByteArrayView text)
{
    const std::optional<double> number = NumberScanner(text).ReadDouble();
    if (!number || !(std::abs(*number) <= LargestFloat))
        return NoNumber;
    return {ValueStatus::Valid, static_cast<float>(*number)};
}

} // namespace

ADValuePlace::ADValuePlace(const ADCmdInfo& line)
    : length(std::abs(std::clamp(line.length, -LongestValue, LongestValue))), hexadecimal(line.length < 0)
{
    const QByteArray position = ToCodePage(line.position);
    NumberScanner scanner(position);
    if (scanner.Skip('(') && scanner.Read(number) && scanner.Skip(')'))
        pattern = scanner.Rest().toByteArray().simplified().split(' ').front();
    if (pattern.isEmpty())
        number = LeadingInt(position);
}

DeviceScanValue ADEvaluateValue(const ADValuePlace& place, QByteArrayView reply, int offset)
{
    QByteArrayView text = CutValue(place, reply, offset);
    double sign = 1;
    for (; text.startsWith(' ') || text.startsWith('+') || text.startsWith('-'); text = text.sliced(1)) {
        if (text.front() == '-')
            sign = -1;
    }
    const std::optional<double> number = place.hexadecimal ? ReadHexadecimal(text) : ReadDecimal(text);
    return number ? ADJudgeValue(sign * *number) : NoNumber;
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
    for (const ADTagInfo& tag : tags) {
        if (!tag.name.isEmpty()) {
            m_tags.push_back({SplitPattern(ADExpandCharCodes(tag.startPattern)),
                              tag.endPattern.isEmpty() ? "\n" : ADExpandCharCodes(tag.endPattern)});
        }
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

qsizetype ADTagReader::ReadTag(const Tag& tag, ScanRecord record, int channel) const
{
    qsizetype used = 0;
    for (qsizetype start = FindValueStart(tag, 0); start >= 0; start = FindValueStart(tag, start + 1)) {
        const qsizetype end = m_text.indexOf(tag.end, start);
        if (end < 0)
            break;
        const DeviceScanValue value =
            ReadTagValue(QByteArrayView(m_text).sliced(start, std::min<qsizetype>(end - start, LongestTagValue)));
        SetScanValue(record, channel, value.status, value.value);
        used = std::max(used, end + 1);
    }
    return used;
}

void ADTagReader::ADEvaluateTags(QByteArrayView received, ScanRecord record)
{
    m_text.append(received);
    const bool inTelegrams = Startup()->deviceMode.Has(DeviceMode::AdvantechReplyEndsAtZ);
    qsizetype used = inTelegrams ? m_text.indexOf(TelegramEnd) + 1 : 0;
    if (!inTelegrams || used > 0) {
        for (int channel = 0; channel < std::ssize(m_tags); ++channel)
            used = std::max(used, ReadTag(m_tags[channel], record, channel));
    }
    while (m_text.size() - used > LongestKeptText)
        used += DroppedAtOnce;
    m_text.remove(0, used);
}
