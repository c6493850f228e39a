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
constexpr qsizetype LongestValue = 100;
constexpr QByteArrayView Utf8Mark = "\xEF\xBB\xBF";
constexpr QByteArrayView LittleEndianMark = "\xFF\xFE";
constexpr QByteArrayView BigEndianMark = "\xFE\xFF";

/// Of UTF-16. Other characters than those of Latin-1 belong to no number.
void Narrow(QByteArray& text, bool isBigEndian)
{
    const qsizetype length = text.size() / 2;
    for (qsizetype at = 0; at < length; ++at) {
        const char low = text[2 * at + isBigEndian];
        const char high = text[2 * at + !isBigEndian];
        text[at] = high == 0 ? low : '?';
    }
    text.truncate(length);
}

/// Whether what follows a number leaves it as it is. "1,5", "1.234.5" and "1 234" are other numbers than their start.
bool IsUnit(QByteArrayView text)
{
    const QByteArrayView unit = text.trimmed();
    if (unit.isEmpty())
        return true;
    const char first = unit.front();
    const bool isAscii = static_cast<unsigned char>(first) < 0x80;
    if (isAscii && !IsAsciiLetter(first) && first != '%')
        return false;
    const bool isApart = text.begin() != unit.begin();
    return isApart || (first != 'e' && first != 'E' && std::ranges::none_of(unit, IsAsciiDigit));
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

ScanChannelInfo ParseImportValue(QByteArrayView field, bool decimalComma)
{
    field = field.trimmed();
    if (field.size() > 1 && field.front() == '"' && field.back() == '"')
        field = field.sliced(1, field.size() - 2).trimmed();
    std::array<char, LongestValue> withPoint;
    field.truncate(std::min(field.size(), LongestValue));
    if (decimalComma) {
        // A point would separate thousands.
        std::ranges::transform(field, withPoint.begin(), [](char each) {
            return each == ',' ? '.' : each == '.' ? ',' : each;
        });
        field = QByteArrayView(withPoint.data(), field.size());
    }
    NumberScanner scanner(field);
    const std::optional<double> number = scanner.ReadDouble();
    const bool valid = number && std::abs(*number) <= std::numeric_limits<float>::max() && IsUnit(scanner.Rest());
    return valid ? ScanChannelInfo::WithStatus(ValueStatus::Valid, static_cast<float>(*number))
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
