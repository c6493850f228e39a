#include "engine/project/import/text_lines.h"

#include "common/numbers/number_scanner.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace {

constexpr qsizetype ReadSize = 256 * 1024;
constexpr qsizetype LongestLine = 32 * ReadSize;
constexpr qsizetype LongestValue = 100;
constexpr QByteArrayView Utf8Mark = "\xEF\xBB\xBF";

} // namespace

TextLines::TextLines(const QString& path, char endOfLine)
    : m_file(OpenFileShared(path, OpenMode::Read)), m_endOfLine(endOfLine), m_failed(!m_file)
{
    std::array<char, 3> start{};
    if (m_file.ReadAt(0, start.data(), start.size()) == start.size() && QByteArrayView(start) == Utf8Mark)
        m_position = Utf8Mark.size();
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
    m_position += used;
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
    const std::int64_t count = m_file.ReadAt(m_position + kept, m_buffer.data() + kept, ReadSize);
    m_buffer.resize(kept + std::max<std::int64_t>(count, 0));
    m_failed |= count < 0 || kept > LongestLine;
    return count > 0 && !m_failed;
}

QByteArrayView TakeTextField(QByteArrayView& rest)
{
    const QByteArrayView field(rest.begin(), std::ranges::find(rest, ';'));
    rest = rest.sliced(std::min(field.size() + 1, rest.size()));
    return field;
}

ScanChannelInfo ParseImportValue(QByteArrayView field, bool decimalComma)
{
    std::array<char, LongestValue> withPoint;
    field.truncate(std::min(field.size(), LongestValue));
    if (decimalComma) {
        std::ranges::replace_copy(field, withPoint.begin(), ',', '.');
        field = QByteArrayView(withPoint.data(), field.size());
    }
    const std::optional<double> number = NumberScanner(field).ReadDouble();
    const bool valid = number && std::abs(*number) <= std::numeric_limits<float>::max();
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
