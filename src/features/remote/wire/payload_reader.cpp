#include "features/remote/wire/payload_reader.h"

#include "common/strings/stored_text.h"

#include <algorithm>

namespace {

/// No list that peers exchange comes near it, and a payload of line feeds cannot eat the memory.
constexpr qsizetype MostLines = 1'000'000;

} // namespace

void RequireOfPeer(bool condition)
{
    if (!condition)
        throw BadPayload();
}

int CheckedIndex(int index, qsizetype count)
{
    RequireOfPeer(index >= 0 && index < count);
    return index;
}

bool IsPeerTime(double time)
{
    constexpr double Latest = 2e11;
    return time >= 0 && time < Latest;
}

QByteArray WireText(const QString& text)
{
    return ToStoredText(text) + '\0';
}

QByteArray WirePayload(const RemotePayload& payload)
{
    return payload.binary || payload.text.isEmpty() ? payload.text : payload.text + '\0';
}

RemotePayload NumberPayload(std::int32_t number)
{
    ByteWriter writer;
    writer.Put(number);
    return {.text = writer.Bytes(), .binary = true};
}

QByteArrayView BeforeZero(QByteArrayView payload)
{
    return {payload.begin(), std::ranges::find(payload, '\0')};
}

QByteArrayView PayloadReader::Bytes(qsizetype count)
{
    const QByteArrayView bytes = m_rest.first(CheckedIndex(static_cast<int>(count), m_rest.size() + 1));
    m_rest = m_rest.sliced(bytes.size());
    return bytes;
}

QByteArrayView PayloadReader::RawLine(char separator)
{
    const auto end = std::ranges::find_if(m_rest, [separator](char byte) { return byte == separator || byte == '\0'; });
    const QByteArrayView line = Bytes(end - m_rest.begin());
    if (!AtTextEnd())
        m_rest = m_rest.sliced(1);
    return line;
}

QString PayloadReader::Line(char separator)
{
    return FromStoredText(RawLine(separator));
}

QStringList PayloadReader::Lines(char separator)
{
    QStringList lines;
    while (!AtTextEnd()) {
        RequireOfPeer(lines.size() < MostLines);
        lines += Line(separator);
    }
    return lines;
}

int PayloadReader::Int(char separator)
{
    int number = 0;
    RequireOfPeer(NumberScanner(RawLine(separator)).Read(number));
    return number;
}

double PayloadReader::Double(char separator)
{
    double number = 0;
    RequireOfPeer(NumberScanner(RawLine(separator)).Read(number));
    return number;
}
