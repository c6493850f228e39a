#include "common/strings/stored_text.h"

#include "common/strings/characters.h"

#include <algorithm>
#include <optional>

namespace {

constexpr char EscapeStartBytes[] = {StoredEscapeMark, 'u', '\0'};
constexpr QByteArrayView EscapeStart = EscapeStartBytes;
constexpr qsizetype EscapeDigits = 4;
constexpr qsizetype EscapeSize = EscapeStart.size() + EscapeDigits;
constexpr char Replacement = '?';
constexpr char16_t AsciiEnd = 0x80;
constexpr int HexBase = 16;

QByteArray Escape(QChar letter)
{
    const QByteArray digits = QByteArray::number(letter.unicode(), HexBase).toUpper();
    return EscapeStart.toByteArray() + digits.rightJustified(EscapeDigits, '0');
}

/// No escape stands for a separator or a control character, so none can smuggle one past the writer of a file.
std::optional<QChar> LeadingEscape(QByteArrayView bytes)
{
    if (bytes.size() < EscapeSize || !bytes.startsWith(EscapeStart))
        return std::nullopt;
    const QByteArrayView digits = bytes.sliced(EscapeStart.size(), EscapeDigits);
    if (!std::ranges::all_of(digits, [](char digit) { return IsAsciiDigit(digit) || (digit >= 'A' && digit <= 'F'); }))
        return std::nullopt;
    const char16_t code = digits.toUShort(nullptr, HexBase);
    if (code < AsciiEnd && !IsAsciiLetter(static_cast<char>(code)))
        return std::nullopt;
    return QChar(code);
}

} // namespace

QByteArray ToStoredText(const QString& text)
{
    const QByteArray plain = ToCodePage(text);
    if (!plain.contains(Replacement))
        return plain;
    QByteArray bytes;
    for (qsizetype index = 0; index < text.size(); ++index) {
        if (plain[index] == Replacement && text[index] != QLatin1Char(Replacement))
            bytes += Escape(text[index]);
        else
            bytes += plain[index];
    }
    return bytes;
}

QString FromStoredText(QByteArrayView bytes)
{
    QString text;
    qsizetype taken = 0;
    for (qsizetype start = 0; (start = bytes.indexOf(StoredEscapeMark, start)) >= 0; ++start) {
        if (const auto letter = LeadingEscape(bytes.sliced(start))) {
            text += FromCodePage(bytes.sliced(taken, start - taken)) + *letter;
            taken = start + EscapeSize;
        }
    }
    return taken == 0 ? FromCodePage(bytes) : QString(text + FromCodePage(bytes.sliced(taken)));
}

QByteArray ToStoredText(const QString& text, qsizetype maxBytes)
{
    const QByteArray bytes = ToStoredText(text);
    qsizetype size = 0;
    while (size < bytes.size()) {
        const qsizetype next = size + FirstStoredLetters(QByteArrayView(bytes).sliced(size), 1).size();
        if (next > maxBytes)
            break;
        size = next;
    }
    return bytes.first(size);
}

QByteArrayView FirstStoredLetters(QByteArrayView bytes, qsizetype count)
{
    qsizetype size = 0;
    for (; count > 0 && size < bytes.size(); --count)
        size += LeadingEscape(bytes.sliced(size)) ? EscapeSize : 1;
    return bytes.first(size);
}

void EscapeStoredLetter(QByteArray& bytes, qsizetype position)
{
    bytes.replace(position, 1, Escape(QLatin1Char(bytes[position])));
}
