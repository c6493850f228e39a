#include "drivers/kit/local_lines.h"

#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"

#include <algorithm>

void LocalLinesWriter::TextLine(QString text)
{
    m_bytes.append(ToStoredText(text.replace('\r', ' ').replace('\n', ' '))).append("\r\n");
}

void LocalLinesWriter::HexLine(const QString& text)
{
    m_bytes.append(BytesToHex(ToStoredText(text))).append("\r\n");
}

void LocalLinesWriter::EmptyLines(int count)
{
    m_bytes.append(QByteArray("\r\n").repeated(count));
}

QString LocalLinesReader::TakeHexText()
{
    return FromStoredText(HexToBytes(TakeLine()));
}

void LocalLinesReader::SkipLines(int count)
{
    for (int line = 0; line < count; ++line)
        SkipLine();
}

int LocalLinesReader::LimitCount(int announced, int linesPerEntry) const
{
    const QByteArrayView rest = Rest();
    const bool endsOpen = !rest.isEmpty() && !rest.endsWith('\n');
    const int lines = static_cast<int>(rest.count('\n')) + endsOpen;
    return std::clamp(announced, 0, (lines + linesPerEntry - 1) / linesPerEntry);
}
