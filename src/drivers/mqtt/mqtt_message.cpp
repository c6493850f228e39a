#include "drivers/mqtt/mqtt_message.h"

#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/strings/string_helpers.h"
#include "common/strings/string_lists.h"
#include "drivers/mqtt/sensor_record.h"

#include <algorithm>
#include <span>

namespace {

constexpr char Separator = '/';
constexpr QStringView AnyLevel = u"+";
constexpr QStringView SensorMarker = u"~sushi:";
constexpr qsizetype LongestValueText = 499;
/// Of a key that stands in many objects, so that a long payload holds nobody up.
constexpr int MostObjectsSearched = 100;

bool MatchesLevel(QStringView level, const QString& pattern)
{
    return pattern == AnyLevel || pattern == level || WildcardMatch(level, pattern, true);
}

bool EndsValue(char character)
{
    return QByteArrayView(",\r\n}]").contains(character) || character == '\0';
}

qsizetype SkipSpace(QByteArrayView payload, qsizetype at)
{
    while (at < payload.size() && QByteArrayView(" \t\r\n").contains(payload[at]))
        ++at;
    return at;
}

bool IsAt(QByteArrayView payload, qsizetype at, QByteArrayView text)
{
    return payload.sliced(std::min(at, payload.size())).startsWith(text);
}

/// Where the object or list ends in which `at` lies.
qsizetype EndOfObject(QByteArrayView payload, qsizetype at)
{
    int depth = 0;
    for (bool isInText = false; at < payload.size(); ++at) {
        const char character = payload[at];
        if (character == '"')
            isInText = !isInText;
        else if (isInText)
            at += character == '\\';
        else if (character == '{' || character == '[')
            ++depth;
        else if ((character == '}' || character == ']') && depth-- == 0)
            return at;
    }
    return payload.size();
}

/// Searches a payload for a key path.
class KeySearch {
public:
    explicit KeySearch(QByteArrayView payload) : m_payload(payload) {}

    /// Where the first key may stand.
    enum class Depth {
        Any,
        Beside, ///< In the object whose rest is searched, not in those within it.
    };

    /// The place of the value, between two places; negative for none. A text that reads like a key counts only where no
    /// key does.
    qsizetype FindValue(qsizetype from, qsizetype end, std::span<const QByteArray> quotedKeys, Depth depth = Depth::Any)
    {
        for (const bool asKey : {true, false}) {
            const QByteArrayView scope = m_payload.first(end);
            const QByteArray& key = quotedKeys.front();
            for (qsizetype at = scope.indexOf(key, from); at >= 0; at = scope.indexOf(key, at + 1)) {
                const qsizetype keyEnd = at + key.size();
                if (IsAt(scope, SkipSpace(scope, keyEnd), ":") != asKey || !IsWithin(depth, keyEnd, end))
                    continue;
                const qsizetype value = quotedKeys.size() == 1 ? scope.indexOf(':', keyEnd) + 1
                                                               : FindInMembers(keyEnd, asKey, quotedKeys.subspan(1));
                if (value > 0)
                    return value;
                if (m_objectsLeft <= 0)
                    return -1;
            }
        }
        return -1;
    }

private:
    bool IsWithin(Depth depth, qsizetype at, qsizetype end)
    {
        return depth == Depth::Any || (m_objectsLeft-- > 0 && EndOfObject(m_payload, at) == end);
    }

    /// The members of a key are those of its value. Beside a plain value, as beside a text, they are the rest of the
    /// object in which it stands. Other objects within that are others' beside a value, but what a text names.
    qsizetype FindInMembers(qsizetype keyEnd, bool isKey, std::span<const QByteArray> quotedKeys)
    {
        qsizetype start = keyEnd;
        Depth depth = isKey ? Depth::Beside : Depth::Any;
        if (isKey) {
            const qsizetype value = SkipSpace(m_payload, SkipSpace(m_payload, keyEnd) + 1);
            if (IsAt(m_payload, value, "null"))
                return -1;
            if (IsAt(m_payload, value, "{") || IsAt(m_payload, value, "[")) {
                start = value + 1;
                depth = Depth::Any;
            }
        }
        --m_objectsLeft;
        return FindValue(start, EndOfObject(m_payload, start), quotedKeys, depth);
    }

    const QByteArrayView m_payload;
    int m_objectsLeft = MostObjectsSearched;
};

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
    const qsizetype position = KeySearch(payload).FindValue(0, payload.size(), m_quotedKeys);
    if (position < 0)
        return std::nullopt;
    const QByteArrayView value = payload.sliced(position).trimmed();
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
