#include "drivers/mqtt/mqtt_message.h"

#include "common/numbers/number_reader.h"
#include "common/numbers/numeric.h"
#include "common/strings/string_helpers.h"
#include "common/strings/string_lists.h"
#include "drivers/mqtt/sensor_record.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <algorithm>
#include <span>
#include <vector>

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

constexpr qsizetype LetterEscapeLength = 6;

/// That of an escape such as "\u00FC". 0 for ASCII, which stays escaped, and for other text.
char16_t LeadingEscapedLetter(QByteArrayView text)
{
    constexpr char16_t FirstBeyondAscii = 0x80;
    if (!text.startsWith("\\u") || text.size() < LetterEscapeLength)
        return 0;
    const char16_t letter = text.first(LetterEscapeLength).sliced(2).toUShort(nullptr, 16);
    return letter >= FirstBeyondAscii ? letter : 0;
}

/// Senders may escape the letters beyond ASCII, and write a slash as "\/".
QByteArray WithPlainLetters(QByteArrayView text)
{
    QByteArray plain;
    for (qsizetype mark = 0; (mark = text.indexOf('\\')) >= 0;) {
        plain += text.first(mark);
        text = text.sliced(mark);
        QString letters;
        for (; LeadingEscapedLetter(text) != 0; text = text.sliced(LetterEscapeLength))
            letters += QChar(LeadingEscapedLetter(text));
        if (!letters.isEmpty()) {
            plain += letters.toUtf8();
            continue;
        }
        const QByteArrayView escape = text.first(std::min<qsizetype>(2, text.size()));
        plain += escape == "\\/" ? QByteArrayView("/") : escape;
        text = text.sliced(escape.size());
    }
    return plain.append(text);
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

/// Where the objects and lists begin in which `at` lies, the innermost last.
std::vector<qsizetype> FindEnclosing(QByteArrayView payload, qsizetype at)
{
    std::vector<qsizetype> starts;
    bool isInText = false;
    for (qsizetype place = 0; place < at; ++place) {
        const char character = payload[place];
        if (character == '"')
            isInText = !isInText;
        else if (isInText)
            place += character == '\\';
        else if (character == '{' || character == '[')
            starts.push_back(place);
        else if ((character == '}' || character == ']') && !starts.empty())
            starts.pop_back();
    }
    return starts;
}

/// With its quotes. Empty where the text at the place is no key's.
QByteArrayView FindKeyOf(QByteArrayView payload, qsizetype at)
{
    QByteArrayView before = payload.first(at).trimmed();
    if (!before.endsWith(':'))
        return {};
    before = before.chopped(1).trimmed();
    return before.endsWith('"') ? before.sliced(std::max<qsizetype>(before.chopped(1).lastIndexOf('"'), 0))
                                : QByteArrayView();
}

bool HoldsNumbers(QByteArrayView object)
{
    const QJsonObject members = QJsonDocument::fromJson(object.toByteArray()).object();
    return std::ranges::any_of(members, [](const QJsonValue& member) { return member.isDouble(); });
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
        bool hasKey = false;
        for (const bool asKey : {true, false}) {
            const QByteArrayView scope = m_payload.first(end);
            const QByteArray& key = quotedKeys.front();
            for (qsizetype at = scope.indexOf(key, from); at >= 0; at = scope.indexOf(key, at + 1)) {
                const qsizetype keyEnd = at + key.size();
                if (IsAt(scope, SkipSpace(scope, keyEnd), ":") != asKey || !IsWithin(depth, keyEnd, end))
                    continue;
                hasKey |= asKey;
                const qsizetype value = quotedKeys.size() == 1 ? scope.indexOf(':', keyEnd) + 1
                                        : asKey                ? FindInMembers(keyEnd, quotedKeys.subspan(1))
                                                               : FindNamed(at, keyEnd, quotedKeys.subspan(1), !hasKey);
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

    /// The members of a key are those of its value. Beside a plain value they are the rest of the object in which it
    /// stands, without the objects within that, which are others'.
    qsizetype FindInMembers(qsizetype keyEnd, std::span<const QByteArray> quotedKeys)
    {
        const qsizetype value = SkipSpace(m_payload, SkipSpace(m_payload, keyEnd) + 1);
        if (IsAt(m_payload, value, "null"))
            return -1;
        const bool hasMembers = IsAt(m_payload, value, "{") || IsAt(m_payload, value, "[");
        const qsizetype start = hasMembers ? value + 1 : keyEnd;
        --m_objectsLeft;
        return FindValue(start, EndOfObject(m_payload, start), quotedKeys, hasMembers ? Depth::Any : Depth::Beside);
    }

    /// A text stands for what follows in its object: {"n":"oven","t":5}. Where it `isName`, as no key is called so, the
    /// value may also stand before it, or outside an object that holds only names, unless others have such a name
    /// there:
    /// {"ids":{"id":"oven"},"data":{"t":5}}.
    qsizetype FindNamed(qsizetype start, qsizetype end, std::span<const QByteArray> quotedKeys, bool isName)
    {
        const QByteArrayView nameKey = FindKeyOf(m_payload, start);
        std::vector<qsizetype> enclosing = FindEnclosing(m_payload, start);
        for (bool isOuter = false; m_objectsLeft-- > 0; isOuter = true) {
            const qsizetype first = enclosing.empty() ? 0 : enclosing.back();
            const qsizetype last = EndOfObject(m_payload, end);
            const QByteArrayView object = m_payload.sliced(first, std::min(last + 1, m_payload.size()) - first);
            if (isOuter && (!object.startsWith('{') || object.count(nameKey) > 1))
                return -1;
            qsizetype value = FindValue(end, last, quotedKeys);
            if (value <= 0 && isName)
                value = FindValue(first, start, quotedKeys);
            if (value > 0 || !isName || nameKey.isEmpty() || enclosing.size() < 2 || HoldsNumbers(object))
                return value;
            enclosing.pop_back();
            start = first;
            end = last + 1;
        }
        return -1;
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
    const QString word = QString::fromLatin1(token).trimmed().toLower();
    if (word == "true" || word == "false")
        return {ValueStatus::Valid, word == "true" ? 1.0f : 0.0f};
    const std::optional<TextNumber> number = ReadNumber(token, 0, DecimalCharacter::Point);
    if (!number || std::abs(number->value) > LargestFloat || !token.sliced(number->end).trimmed().isEmpty())
        return {ValueStatus::Error};
    return {ValueStatus::Valid, static_cast<float>(number->value)};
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
        m_quotedKeys += '"' + WithPlainLetters(key.replace(SlashOfName, Separator).toUtf8()) + '"';
    m_mayBeEscaped = std::ranges::any_of(m_quotedKeys.join(),
                                         [](char c) { return c == Separator || static_cast<signed char>(c) < 0; });
}

std::optional<DeviceScanValue> PayloadItem::FindValue(QByteArrayView payload) const
{
    if (m_quotedKeys.isEmpty())
        return std::nullopt;
    const QByteArray plain = m_mayBeEscaped ? WithPlainLetters(payload) : QByteArray();
    if (m_mayBeEscaped)
        payload = plain;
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
