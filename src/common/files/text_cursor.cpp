#include "common/files/text_cursor.h"

#include "common/strings/characters.h"
#include "common/strings/stored_text.h"

#include <algorithm>
#include <cstdlib>

TextCursor::TextCursor(QByteArrayView text) : m_rest(text)
{
    const qsizetype zero = text.indexOf('\0');
    if (zero >= 0)
        m_rest.truncate(zero);
}

void TextCursor::Advance(qsizetype count)
{
    m_rest = m_rest.sliced(std::clamp<qsizetype>(count, 0, m_rest.size()));
}

QByteArray TextCursor::ScanToken(int stop, int max) const
{
    const char stopCharacter = static_cast<char>(std::abs(stop));
    const QByteArrayView range = max > 0 ? FirstStoredLetters(m_rest, max) : m_rest;
    const auto end = std::find_if(range.begin(), range.end(), [&](char character) {
        return character == stopCharacter || (stop >= 0 && (character == '\r' || character == '\n'));
    });
    return range.first(end - range.begin()).toByteArray();
}

QByteArray TextCursor::TakeLine(int stop, int max)
{
    const QByteArray token = ScanToken(stop, max);
    SkipLine();
    return token;
}

QString TextCursor::TakeText(int stop, int max)
{
    return FromStoredText(TakeLine(stop, max));
}

bool TextCursor::SkipToChar(char wanted, char stop)
{
    if (wanted == '\0') {
        Advance(1);
        return false;
    }
    while (!AtEnd() && Peek() != wanted && Peek() != stop)
        Advance(1);
    if (Peek() != wanted)
        return false;
    Advance(1);
    return true;
}

bool TextCursor::SkipPastChar(char wanted)
{
    const qsizetype position = m_rest.indexOf(wanted);
    Advance(position < 0 ? m_rest.size() : position + 1);
    return !AtEnd();
}

void TextCursor::SkipWord()
{
    SkipPastChar(' ');
    while (Peek() == ' ')
        Advance(1);
}

void TextCursor::SkipToDigit(char separator)
{
    while (!AtEnd() && !IsAsciiDigit(Peek()))
        SkipPastChar(separator);
}
