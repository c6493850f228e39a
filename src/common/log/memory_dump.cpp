#include "common/log/memory_dump.h"

#include "common/log/step_trace.h"

#include <array>
#include <cstdint>

namespace {

constexpr std::array OpeningBrackets = {"", "[ ", "{ ", "< "};
constexpr std::array ClosingBrackets = {"", "]", "}", ">"};

int WidthOf(const DumpFormat& format)
{
    const int width = format.elementWidth;
    return width == 2 || width == 4 || width == 8 ? width : 1;
}

int DigitCount(int width, bool decimal)
{
    if (!decimal)
        return 2 * width;
    return width == 1 ? 3 : 5 * width / 2;
}

std::uint64_t LoadElement(QByteArrayView bytes)
{
    std::uint64_t value = 0;
    for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte)
        value = value << 8 | static_cast<std::uint8_t>(*byte);
    return value;
}

QByteArray CharacterColumn(QByteArrayView data, int width)
{
    QByteArray column = " ";
    for (qsizetype at = 0; at + width <= data.size(); at += width) {
        const std::uint64_t code = LoadElement(data.sliced(at, width));
        column += code >= ' ' && code <= '~' ? static_cast<char>(code) : '.';
    }
    return column + ' ';
}

} // namespace

QByteArray FormatDump(QByteArrayView data, const DumpFormat& format)
{
    const int width = WidthOf(format);
    const int digits = DigitCount(width, format.decimal);
    const QByteArray separator = format.commas ? ", " : " ";
    const auto brackets = static_cast<std::size_t>(format.brackets);

    QByteArray line = OpeningBrackets.at(brackets);
    for (qsizetype at = 0; at + width <= data.size(); at += width) {
        const qulonglong value = LoadElement(data.sliced(at, width));
        line += QByteArray::number(value, format.decimal ? 10 : 16).toUpper().rightJustified(digits, '0') + separator;
    }
    if (line.endsWith(", "))
        line[line.size() - 2] = ' ';
    line.append(format.padding * (digits + separator.size()), ' ');
    if (format.characters != DumpCharacters::None)
        line += CharacterColumn(data, format.characters == DumpCharacters::Wide ? 2 : 1);
    return line + ClosingBrackets.at(brackets) + "\r\n";
}

void TraceDump(QByteArrayView data, const DumpFormat& format, const QString& heading, std::source_location where)
{
    if (!heading.isEmpty())
        TraceStep(heading.chopped(heading.endsWith(u"\r\n") ? 2 : heading.endsWith(u'\n') ? 1 : 0), where);
    TraceStep(FormatDump(data, format).constData(), where);
}
