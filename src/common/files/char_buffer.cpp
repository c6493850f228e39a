#include "common/files/char_buffer.h"

#include <algorithm>

qsizetype TrimTrailingChar(QByteArray& buffer, char character, char replacement)
{
    qsizetype kept = buffer.size();
    while (kept > 0 && buffer.at(kept - 1) == character)
        --kept;
    if (replacement == '\0')
        buffer.truncate(kept);
    else
        std::fill(buffer.begin() + kept, buffer.end(), replacement);
    return kept - 1;
}

void TrimLeadingBlanks(QByteArray& buffer)
{
    const auto first = std::find_if(buffer.cbegin(), buffer.cend(), [](char c) { return c != ' '; });
    buffer.remove(0, first - buffer.cbegin());
}

void CutAtLineEnd(QByteArray& buffer)
{
    const auto end = std::find_if(buffer.cbegin(), buffer.cend(), [](char c) { return c == '\r' || c == '\n'; });
    buffer.truncate(end - buffer.cbegin());
}

void PutAt(QByteArray& buffer, QByteArrayView text, qsizetype index)
{
    if (index < 0)
        return;
    buffer.append(std::max<qsizetype>(index + text.size() - buffer.size(), 0), ' ');
    buffer.replace(index, text.size(), text);
}
