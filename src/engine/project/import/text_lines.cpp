#include "engine/project/import/text_lines.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace {

constexpr qsizetype ReadSize = 256 * 1024;
constexpr qsizetype LongestLine = 32 * ReadSize;
constexpr QByteArrayView Utf8Mark = "\xEF\xBB\xBF";
constexpr QByteArrayView LittleEndianMark = "\xFF\xFE";
constexpr QByteArrayView BigEndianMark = "\xFE\xFF";

char ToLatin1(char16_t character)
{
    constexpr char16_t FigureSpace = 0x2007, ThinSpace = 0x2009, NarrowSpace = 0x202F, MinusSign = 0x2212;
    if (character == FigureSpace || character == ThinSpace || character == NarrowSpace)
        return ' ';
    if (character == MinusSign)
        return '-';
    return character <= 0xFF ? static_cast<char>(character) : '?';
}

/// Of UTF-16. Other characters than these belong to no number.
void Narrow(QByteArray& text, bool isBigEndian)
{
    const qsizetype length = text.size() / 2;
    for (qsizetype at = 0; at < length; ++at) {
        const auto low = static_cast<unsigned char>(text[2 * at + isBigEndian]);
        const auto high = static_cast<unsigned char>(text[2 * at + !isBigEndian]);
        text[at] = ToLatin1(static_cast<char16_t>(high << 8 | low));
    }
    text.truncate(length);
}

} // namespace

TextLines::TextLines(const QString& path, char endOfLine)
    : m_file(OpenFileShared(path, OpenMode::Read)), m_endOfLine(endOfLine), m_failed(!m_file)
{
    RecogniseEncoding();
}

void TextLines::RecogniseEncoding()
{
    std::array<char, 4> bytes{};
    const std::int64_t count = m_file ? m_file.ReadAt(0, bytes.data(), bytes.size()) : 0;
    const QByteArrayView start(bytes.data(), std::max<std::int64_t>(count, 0));
    if (start.startsWith(Utf8Mark)) {
        m_position = Utf8Mark.size();
        return;
    }
    const bool hasMark = start.startsWith(LittleEndianMark) || start.startsWith(BigEndianMark);
    const auto hasZeros = [&](int first) {
        return start.size() == bytes.size() && !bytes[first] && !bytes[first + 2] && bytes[1 - first] &&
               bytes[3 - first];
    };
    if (!hasMark && !hasZeros(0) && !hasZeros(1))
        return;
    m_characterSize = 2;
    m_isBigEndian = hasMark ? start.startsWith(BigEndianMark) : hasZeros(0);
    m_position = hasMark ? LittleEndianMark.size() : 0;
}

std::optional<QByteArrayView> TextLines::Next()
{
    qsizetype end = m_buffer.indexOf(m_endOfLine, m_taken);
    while (end < 0 && ReadMore())
        end = m_buffer.indexOf(m_endOfLine);
    if (m_failed || m_taken == m_buffer.size())
        return std::nullopt;
    const QByteArrayView line(m_buffer.constData() + m_taken, (end < 0 ? m_buffer.size() : end) - m_taken);
    m_lineEnded = end >= 0;
    const qsizetype used = line.size() + m_lineEnded;
    m_taken += used;
    m_position += used * m_characterSize;
    return line;
}

void TextLines::Seek(std::int64_t position)
{
    m_buffer.clear();
    m_taken = 0;
    m_position = position;
}

bool TextLines::ReadMore()
{
    m_buffer.remove(0, std::exchange(m_taken, 0));
    const qsizetype kept = m_buffer.size();
    m_buffer.resize(kept + ReadSize);
    const std::int64_t count = m_file.ReadAt(m_position + kept * m_characterSize, m_buffer.data() + kept, ReadSize);
    m_buffer.resize(kept + std::max<std::int64_t>(count, 0));
    if (m_characterSize > 1) {
        QByteArray part = m_buffer.sliced(kept);
        Narrow(part, m_isBigEndian);
        m_buffer.replace(kept, m_buffer.size() - kept, part);
    }
    m_failed |= count < 0 || kept > LongestLine;
    return m_buffer.size() > kept && !m_failed;
}

QByteArrayView TakeTextField(QByteArrayView& rest)
{
    const QByteArrayView field(rest.begin(), std::ranges::find(rest, ';'));
    rest = rest.sliced(std::min(field.size() + 1, rest.size()));
    return field;
}

ScanChannelInfo ParseImportValue(QByteArrayView field, DecimalCharacter known)
{
    const std::optional<TextNumber> number = ReadCellNumber(field, known);
    return number && std::abs(number->value) <= std::numeric_limits<float>::max()
               ? ScanChannelInfo::WithStatus(ValueStatus::Valid, static_cast<float>(number->value))
               : ScanChannelInfo::WithStatus(ValueStatus::Error);
}

int ScanSeparatedIntegers(QByteArrayView text, std::initializer_list<int*> fields)
{
    NumberScanner scanner(text);
    int count = 0;
    for (char separator = 0; int* const field : fields) {
        if ((count > 0 && !scanner.ReadChar(separator)) || !scanner.Read(*field))
            break;
        ++count;
    }
    return count;
}
