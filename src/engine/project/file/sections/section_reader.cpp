#include "engine/project/file/sections/section_reader.h"

#include "common/strings/stored_text.h"
#include "engine/project/file/sections/project_keys.h"

#include <algorithm>

namespace {

bool IsLineEnd(char byte)
{
    return byte == '\r' || byte == '\n';
}

} // namespace

bool BeginsLine(QByteArrayView text, qsizetype position)
{
    return position == 0 || IsLineEnd(text[position - 1]) || text[position - 1] == TextEndMark;
}

bool IsRestOfLineBlank(QByteArrayView rest)
{
    const auto next = std::ranges::find_if(rest, [](char byte) { return byte != ' '; });
    return next == rest.end() || IsLineEnd(*next);
}

qsizetype FindKeyLine(QByteArrayView text, QByteArrayView key)
{
    for (qsizetype position = 0; (position = text.indexOf(key, position)) >= 0; ++position) {
        if (BeginsLine(text, position) && (!key.endsWith(':') || IsRestOfLineBlank(text.sliced(position + key.size()))))
            return position;
    }
    return -1;
}

std::optional<SectionReader> SectionReader::Find(QByteArrayView key) const
{
    const qsizetype position = FindKeyLine(Rest(), key);
    if (position < 0)
        return std::nullopt;
    SectionReader section = *this;
    section.m_cursor.Advance(position);
    section.m_cursor.SkipLine();
    return section;
}

QByteArrayView SectionReader::Line()
{
    const QByteArrayView rest = Rest();
    m_cursor.SkipLine();
    return rest.first(std::find_if(rest.begin(), rest.end(), IsLineEnd) - rest.begin());
}

void SectionReader::TextLine(QString& text, qsizetype maxLength)
{
    if (AtEnd())
        return;
    const QByteArrayView line = Line();
    if (line.isEmpty())
        text.clear();
    else
        text = FromStoredText(maxLength >= 0 ? FirstStoredLetters(line, maxLength) : line);
}

QString SectionReader::TextLine()
{
    return FromStoredText(Line());
}

QStringList SectionReader::TextLines(int count)
{
    QStringList lines;
    Repeat(count, [&](int) { lines += TextLine(); });
    return lines;
}

void SectionReader::SkipLines(int count)
{
    Repeat(count, [&](int) { m_cursor.SkipLine(); });
}

bool SectionReader::StartsWithNoCase(QByteArrayView text) const
{
    return Rest().size() >= text.size() && Rest().first(text.size()).compare(text, Qt::CaseInsensitive) == 0;
}
