#include "features/vbscript/library/library.h"
#include "features/vbscript/values/conversions.h"

#include "platform/code_page.h"

#include <QRegularExpression>

#include <algorithm>

namespace vbs {

namespace {

// The B forms are the same functions on bytes.
QByteArray BytesOf(const Value& value)
{
    return ToString(value).Bytes();
}

Value AsValue(const QString& text)
{
    return text;
}

Value AsValue(const QByteArray& bytes)
{
    return Value::FromBytes(bytes);
}

int CountOf(const Value& value)
{
    const int count = ToLong(value);
    Require(count >= 0);
    return count;
}

int StartOf(const Value& value)
{
    const int start = ToLong(value);
    Require(start >= 1);
    return start - 1;
}

Qt::CaseSensitivity CaseOf(Arguments a, std::size_t index)
{
    const int mode = LongOr(a, index, 0);
    Require(mode == 0 || mode == 1);
    return mode == 0 ? Qt::CaseSensitive : Qt::CaseInsensitive;
}

template <auto Read>
Value Len(Arguments a)
{
    return static_cast<int>(Read(a[0]).size());
}

template <auto Read>
Value Left(Arguments a)
{
    return AsValue(Read(a[0]).left(CountOf(a[1])));
}

template <auto Read>
Value Right(Arguments a)
{
    return AsValue(Read(a[0]).right(CountOf(a[1])));
}

template <auto Read>
Value Mid(Arguments a)
{
    return AsValue(Read(a[0]).mid(StartOf(a[1]), IsGiven(a, 2) ? CountOf(a[2]) : -1));
}

template <auto Read>
Value InStr(Arguments a)
{
    const std::size_t first = a.size() > 2 ? 1 : 0;
    const int start = first ? StartOf(a[0]) : 0;
    if (a[first].Is(Type::Null) || a[first + 1].Is(Type::Null))
        return Value::Null();
    const auto text = Read(a[first]);
    if (start >= text.size())
        return 0;
    if constexpr (std::is_same_v<decltype(text), const QString>)
        return static_cast<int>(text.indexOf(Read(a[first + 1]), start, CaseOf(a, 3)) + 1);
    else
        return static_cast<int>(text.indexOf(Read(a[first + 1]), start) + 1);
}

Value InStrRev(Arguments a)
{
    const QString text = ToText(a[0]);
    const QString part = ToText(a[1]);
    const int start = LongOr(a, 2, -1);
    Require(start == -1 || start >= 1);
    if (start > text.size())
        return 0;
    const QString searched = text.left(start);
    return static_cast<int>(part.isEmpty() ? searched.size() : searched.lastIndexOf(part, CaseOf(a, 3)) + 1);
}

Value Trimmed(const Value& value, bool left, bool right)
{
    const QString text = ToText(value);
    QStringView rest = text;
    while (left && rest.startsWith(' '))
        rest = rest.mid(1);
    while (right && rest.endsWith(' '))
        rest.chop(1);
    return rest.toString();
}

/// Character by character, so that the length stays.
Value InCase(const Value& value, bool upper)
{
    QString text = ToText(value);
    for (QChar& character : text)
        character = upper ? character.toUpper() : character.toLower();
    return text;
}

QChar FirstCharacter(const Value& value)
{
    const QString text = ToText(value);
    Require(!text.isEmpty());
    return text.front();
}

QChar CharacterOfCode(int code)
{
    Require(code >= 0 && code <= UINT8_MAX);
    return FromCodePage(QByteArray(1, static_cast<char>(code))).front();
}

Value Asc(Arguments a)
{
    return std::int16_t{static_cast<std::uint8_t>(ToCodePage(QString(FirstCharacter(a[0]))).front())};
}

Value AscB(Arguments a)
{
    const QByteArray bytes = BytesOf(a[0]);
    Require(!bytes.isEmpty());
    return static_cast<std::uint8_t>(bytes.front());
}

Value ChrW(Arguments a)
{
    const int code = ToLong(a[0]);
    Require(code >= INT16_MIN && code <= UINT16_MAX);
    return QString(QChar(static_cast<char16_t>(code)));
}

void RequireRoom(qsizetype length)
{
    if (length > MaxStringLength)
        Raise(Fault::OutOfStringSpace);
}

Value Repeated(const Value& count, QChar character)
{
    const int length = CountOf(count);
    RequireRoom(length);
    return QString(length, character);
}

Value StringOf(Arguments a)
{
    return Repeated(a[0], a[1].Is(Type::String) ? FirstCharacter(a[1]) : CharacterOfCode(CountOf(a[1]) & UINT8_MAX));
}

Value StrReverse(Arguments a)
{
    QString text = ToText(a[0]);
    std::ranges::reverse(text);
    return text;
}

Value StrComp(Arguments a)
{
    if (a[1].Is(Type::Null))
        return Value::Null();
    return static_cast<std::int16_t>(std::clamp(ToText(a[0]).compare(ToText(a[1]), CaseOf(a, 2)), -1, 1));
}

/// At the first `cuts` separators, or at all for -1.
QStringList Cut(const QString& text, const QString& separator, int cuts, Qt::CaseSensitivity sensitivity)
{
    QStringList parts;
    qsizetype from = 0;
    for (; !separator.isEmpty() && parts.size() != cuts; from += parts.back().size() + separator.size()) {
        const qsizetype found = text.indexOf(separator, from, sensitivity);
        if (found < 0)
            break;
        parts += text.mid(from, found - from);
    }
    return parts << text.mid(from);
}

Value Joined(const QStringList& parts, const QString& separator)
{
    qsizetype length = 0;
    for (const QString& part : parts)
        length += part.size() + separator.size();
    RequireRoom(length);
    return parts.join(separator);
}

Value ArrayOf(const QStringList& texts)
{
    return std::vector<Value>(texts.begin(), texts.end());
}

QStringList TextsOf(const Value& array)
{
    if (!array.Is(Type::Array) || array.AsArray().sizes.size() > 1)
        Raise(array.Is(Type::Null) ? Fault::InvalidUseOfNull : Fault::TypeMismatch);
    QStringList texts;
    for (const Value& item : array.AsArray().items)
        texts += ToText(item);
    return texts;
}

Value Replace(Arguments a)
{
    const int count = LongOr(a, 4, -1);
    Require(count >= -1);
    const QString text = ToText(a[0]).mid(IsGiven(a, 3) ? StartOf(a[3]) : 0);
    return Joined(Cut(text, ToText(a[1]), count, CaseOf(a, 5)), ToText(a[2]));
}

Value Split(Arguments a)
{
    const QString text = ToText(a[0]);
    const int count = LongOr(a, 2, -1);
    Require(count >= -1);
    if (text.isEmpty() || count == 0)
        return ArrayOf({});
    return ArrayOf(Cut(text, TextOr(a, 1, " "), count < 0 ? -1 : count - 1, CaseOf(a, 3)));
}

Value Filter(Arguments a)
{
    QStringList texts = TextsOf(a[0]);
    const QString part = ToText(a[1]);
    const bool include = BooleanOr(a, 2, true);
    const Qt::CaseSensitivity sensitivity = CaseOf(a, 3);
    texts.removeIf([&](const QString& text) { return text.contains(part, sensitivity) != include; });
    return ArrayOf(texts);
}

Value Escape(Arguments a)
{
    QString escaped;
    for (const QChar character : ToText(a[0])) {
        const uint code = character.unicode();
        if ((code <= INT8_MAX && character.isLetterOrNumber()) || QLatin1String("@*_+-./").contains(character))
            escaped += character;
        else
            escaped += code > UINT8_MAX ? QString::asprintf("%%u%04X", code) : QString::asprintf("%%%02X", code);
    }
    return escaped;
}

Value Unescape(Arguments a)
{
    static const QRegularExpression escape("%(?|u([[:xdigit:]]{4})|([[:xdigit:]]{2}))");
    const QString text = ToText(a[0]);
    QString plain;
    qsizetype from = 0;
    for (const QRegularExpressionMatch& match : escape.globalMatch(text)) {
        plain += text.mid(from, match.capturedStart() - from) + QChar(match.captured(1).toUShort(nullptr, 16));
        from = match.capturedEnd();
    }
    return plain + text.mid(from);
}

using enum OnNull;

constexpr Function Functions[] = {
    {"CStr", 1, 1, [](Arguments a) { return ToString(a[0]); }},
    {"Len", 1, 1, Len<ToText>, GiveNull},
    {"LenB", 1, 1, Len<BytesOf>, GiveNull},
    {"Left", 2, 2, Left<ToText>, GiveNull},
    {"LeftB", 2, 2, Left<BytesOf>, GiveNull},
    {"Right", 2, 2, Right<ToText>, GiveNull},
    {"RightB", 2, 2, Right<BytesOf>, GiveNull},
    {"Mid", 2, 3, Mid<ToText>, GiveNull},
    {"MidB", 2, 3, Mid<BytesOf>, GiveNull},
    {"InStr", 2, 4, InStr<ToText>},
    {"InStrB", 2, 4, InStr<BytesOf>},
    {"InStrRev", 2, 4, InStrRev},
    {"Trim", 1, 1, [](Arguments a) { return Trimmed(a[0], true, true); }, GiveNull},
    {"LTrim", 1, 1, [](Arguments a) { return Trimmed(a[0], true, false); }, GiveNull},
    {"RTrim", 1, 1, [](Arguments a) { return Trimmed(a[0], false, true); }, GiveNull},
    {"UCase", 1, 1, [](Arguments a) { return InCase(a[0], true); }, GiveNull},
    {"LCase", 1, 1, [](Arguments a) { return InCase(a[0], false); }, GiveNull},
    {"Asc", 1, 1, Asc},
    {"AscB", 1, 1, AscB},
    {"AscW", 1, 1, [](Arguments a) -> Value { return static_cast<std::int16_t>(FirstCharacter(a[0]).unicode()); }},
    {"Chr", 1, 1, [](Arguments a) -> Value { return QString(CharacterOfCode(ToLong(a[0]))); }},
    {"ChrB", 1, 1, [](Arguments a) { return AsValue(QByteArray(1, static_cast<char>(ToByte(a[0])))); }},
    {"ChrW", 1, 1, ChrW},
    {"Space", 1, 1, [](Arguments a) { return Repeated(a[0], ' '); }},
    {"String", 2, 2, StringOf},
    {"StrReverse", 1, 1, StrReverse},
    {"StrComp", 2, 3, StrComp, GiveNull},
    {"Replace", 3, 6, Replace},
    {"Split", 1, 4, Split},
    {"Join", 1, 2, [](Arguments a) { return Joined(TextsOf(a[0]), TextOr(a, 1, " ")); }},
    {"Filter", 2, 4, Filter},
    {"Escape", 1, 1, Escape},
    {"Unescape", 1, 1, Unescape},
};

} // namespace

std::span<const Function> StringFunctions()
{
    return Functions;
}

} // namespace vbs
