#include "drivers/mqtt/mqtt_message.h"

#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/strings/string_helpers.h"
#include "common/strings/string_lists.h"
#include "drivers/mqtt/sensor_record.h"

#include <algorithm>

namespace {

constexpr char Separator = '/';
constexpr QStringView AnyLevel = u"+";
constexpr QStringView SensorMarker = u"~sushi:";
constexpr qsizetype LongestValueText = 499;

bool MatchesLevel(QStringView level, const QString& pattern)
{
    return pattern == AnyLevel || pattern == level || WildcardMatch(level, pattern, true);
}

bool EndsValue(char character)
{
    return QByteArrayView(",\r\n}]").contains(character) || character == '\0';
}

/// Behind the quoted key. A text that reads the same counts only where no key does. Negative for none.
qsizetype FindLastKey(QByteArrayView payload, const QByteArray& quotedKey, qsizetype from)
{
    qsizetype firstEnd = -1;
    for (qsizetype at = payload.indexOf(quotedKey, from); at >= 0; at = payload.indexOf(quotedKey, at + 1)) {
        const qsizetype end = at + quotedKey.size();
        if (payload.sliced(end).trimmed().startsWith(':'))
            return end;
        firstEnd = firstEnd < 0 ? end : firstEnd;
    }
    return firstEnd;
}

DeviceScanValue ReadUnquoted(QByteArrayView text, bool mustEnd)
{
    const QByteArrayView token(text.begin(), std::ranges::find_if(text, EndsValue));
    // Cut short, it would be another number.
    if (token.size() > LongestValueText || (mustEnd && token.size() == text.size()))
        return {ValueStatus::Error};
    const QString word = QString::fromLatin1(token).trimmed().remove(' ').toLower();
    if (word == "true" || word == "false")
        return {ValueStatus::Valid, word == "true" ? 1.0f : 0.0f};
    bool isNumber = true;
    const auto number = static_cast<float>(ParseFloatValue(word, &isNumber));
    // The parser gives its largest number for "Infinity" and for all that a float cannot hold.
    if (std::abs(number) >= static_cast<float>(LargestFloat))
        return {ValueStatus::Error};
    return {isNumber && !word.isEmpty() ? ValueStatus::Valid : ValueStatus::Error, number};
}

} // namespace

TopicPattern::TopicPattern(QString topic)
{
    const QStringList levels = topic.replace('#', '*').split(Separator);
    m_levels = levels.first(levels.lastIndexOf(AnyLevel) + 1);
    if (m_levels.size() < levels.size())
        m_rest = levels.sliced(m_levels.size()).join(Separator);
}

bool TopicPattern::Matches(QStringView topic) const
{
    if (topic.isEmpty())
        return false;
    bool hasMore = true;
    for (const QString& pattern : m_levels) {
        const qsizetype end = topic.indexOf(QChar(Separator));
        if (!hasMore || !MatchesLevel(topic.left(end), pattern))
            return false;
        hasMore = end >= 0;
        topic = topic.mid(end + 1);
    }
    if (!m_rest)
        return !hasMore;
    return hasMore && (topic == *m_rest || WildcardMatch(topic, *m_rest, true));
}

PayloadItem::PayloadItem(const QString& item)
{
    QString path = item;
    if (const qsizetype marker = item.indexOf(SensorMarker); marker > 0) {
        path.truncate(marker);
        m_quantity = item.sliced(marker + SensorMarker.size()).toUtf8();
    }
    constexpr QChar SlashOfName = QChar::ObjectReplacementCharacter;
    for (QString key : SplitString(path.replace("//", SlashOfName), Separator))
        m_quotedKeys += '"' + key.replace(SlashOfName, Separator).toUtf8() + '"';
}

std::optional<DeviceScanValue> PayloadItem::FindValue(QByteArrayView payload) const
{
    if (m_quotedKeys.isEmpty())
        return std::nullopt;
    qsizetype position = 0;
    for (const QByteArray& key : m_quotedKeys.first(m_quotedKeys.size() - 1)) {
        position = payload.indexOf(key, position);
        if (position < 0)
            return std::nullopt;
        // Behind the key, so that "a/a" finds the inner one.
        position += key.size();
    }
    position = FindLastKey(payload, m_quotedKeys.last(), position);
    position = position < 0 ? position : payload.indexOf(':', position);
    if (position < 0)
        return std::nullopt;
    const QByteArrayView value = payload.sliced(position + 1).trimmed();
    const QByteArrayView whole = payload.trimmed();
    const bool mustEnd = whole.startsWith('{') || whole.startsWith('[');
    return value.startsWith('"') ? ReadQuoted(value.sliced(1)) : ReadUnquoted(value, mustEnd);
}

std::optional<DeviceScanValue> PayloadItem::ReadQuoted(QByteArrayView text) const
{
    if (!m_quantity)
        return std::nullopt;
    text.truncate(std::min(text.size(), LongestValueText));
    const DeviceScanValue value = DecodeSensorValue({text.begin(), std::ranges::find(text, '"')}, *m_quantity);
    return value.status != ValueStatus::NoData ? std::optional(value) : std::nullopt;
}
