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
/// Of what follows a value, enough to see whether its number goes on.
constexpr qsizetype LongestRest = 3;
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
    const qsizetype start = place.pattern.isEmpty()
                                ? place.number
                                : SkipOccurrences(reply, place.pattern, std::int64_t{place.number} + offset);
    return start < reply.size() ? start : -1;
}

bool IsDigit(char character)
{
    return character >= '0' && character <= '9';
}

/// The digits stand side by side, and only the user's positions tell the values apart.
bool IsInTelegram(const ADValuePlace& place, QByteArrayView reply, qsizetype start)
{
    return place.isFollowed ||
           (place.pattern.isEmpty() && start > 0 && IsDigit(reply[start]) && IsDigit(reply[start - 1]));
}

/// Instruments put blanks between a sign and its number. Nothing when there are several.
std::optional<double> TakeSign(QByteArrayView& text)
{
    double sign = 1;
    for (; text.startsWith(' ') || text.startsWith('+') || text.startsWith('-'); text = text.sliced(1)) {
        if (text.front() == '-' && std::exchange(sign, -1) < 0)
            return std::nullopt;
    }
    return sign;
}

/// Then the next one ends the value, too.
bool IsBehindComma(QByteArrayView text, qsizetype start)
{
    return start > 0 && text[start - 1] == ',';
}

/// A number with a decimal point or `decimalComma` at the start of the text. Nothing when it goes on in `rest`, the
/// text behind, or when a second decimal point or comma follows, as in a date or a list: it is then another number. So
/// it is in "1'234" and "0x1F". Allocates nothing.
std::optional<double> ReadDecimal(QByteArrayView text, bool decimalComma, QByteArrayView rest = {})
{
    std::array<char, LongestTagValue + LongestRest> buffer;
    char* const textEnd = std::replace_copy(text.begin(), text.end(), buffer.data(), ',', decimalComma ? '.' : ',');
    char* const end = std::ranges::copy(rest.first(std::min(rest.size(), LongestRest)), textEnd).out;
    NumberScanner scanner(QByteArrayView(buffer.data(), end));
    const std::optional<double> number = scanner.ReadDouble();
    const QByteArrayView behind = scanner.Rest();
    const qsizetype length = end - buffer.data() - behind.size();
    if (!number || length > text.size())
        return std::nullopt;
    if (*number == 0 && (behind.startsWith('x') || behind.startsWith('X')))
        return std::nullopt;
    if (behind.size() < 2 || !IsDigit(behind[1]))
        return number;
    const char next = length < text.size() ? text[length] : behind[0];
    return next == '.' || next == '\'' || (next == ',' && text.first(length).contains(',')) ? std::nullopt : number;
}

std::optional<double> ReadHexadecimal(QByteArrayView text)
{
    std::int32_t number = 0;
    return NumberScanner(text).ReadHex(number) ? std::optional<double>(number) : std::nullopt;
}

DeviceScanValue ReadTagValue(QByteArrayView text, bool decimalComma)
{
    text = text.first(std::min<qsizetype>(text.size(), LongestTagValue)).trimmed();
    const std::optional<double> sign = TakeSign(text);
    const std::optional<double> number = sign ? ReadDecimal(text, decimalComma) : std::nullopt;
    if (!number || !(std::abs(*number) <= LargestFloat))
        return NoNumber;
    return {ValueStatus::Valid, static_cast<float>(*sign * *number)};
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
    const qsizetype start = FindValue(place, reply, offset);
    if (start < 0)
        return NoNumber;
    const qsizetype end = std::min(start + place.length, reply.size());
    QByteArrayView text = reply.sliced(start, end - start);
    const std::optional<double> sign = TakeSign(text);
    if (!sign || text.isEmpty())
        return NoNumber;
    const QByteArrayView rest = IsInTelegram(place, reply, start) ? QByteArrayView() : reply.sliced(end);
    const std::optional<double> number =
        place.hexadecimal ? ReadHexadecimal(text) : ReadDecimal(text, !IsBehindComma(reply, start), rest);
    return number ? ADJudgeValue(*sign * *number) : NoNumber;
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
            ReadTagValue(QByteArrayView(m_text).sliced(start, end - start), !IsBehindComma(m_text, start));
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
