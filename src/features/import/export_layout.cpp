#include "features/import/export_layout.h"

#include "common/time/calendar.h"
#include "common/time/locale_settings.h"
#include "engine/project/import/text_lines.h"
#include "features/import/ascii_lines.h"
#include "features/import/texts.h"
#include "platform/code_page.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

using enum TimeFieldKind;
using FieldKinds = decltype(AsciiImportSettings::fieldKinds);

/// A date and a time in one cell or two, a time, or seconds, then perhaps a cell of events.
const QRegularExpression& RowStart()
{
    static const QRegularExpression pattern(
        R"(^(?:"(?:(?<first>\d+)(?<mark>\D)(?<second>\d+)\D\d+(?: |"[\t;,]"))?\d\d\D\d\d\D\d\d(?:[.,]\d+)?"|(?<seconds>\d+[.,]\d{9})))"
        R"((?<separator>[\t;,])(?<events>"(?:[^"]|"")*"\k<separator>)?)");
    return pattern;
}

/// Above the values, it has the numbers of the channels. Without a time, nothing stands before them but the events.
const QRegularExpression& NumbersWithoutTime()
{
    static const QRegularExpression pattern(R"(^([\t;,])(?<events>""\1)?"\d+"(\1"\d+")*$)");
    return pattern;
}

/// Learns from the first row, whose separators stand between all its cells.
void ReadRow(const QRegularExpressionMatch& row, ExportLayout& layout)
{
    layout.settings.delimiter = row.capturedView(u"separator").front().toLatin1();
    layout.hasSeconds = row.hasCaptured(u"seconds");
    layout.leadingCells = layout.hasSeconds + row.hasCaptured(u"events");
    layout.settings.useDateTime = !layout.hasSeconds;
    if (!row.hasCaptured(u"first")) {
        layout.settings.fieldKinds = {Hour, Minute, Second, Unused, Unused, Unused};
        layout.settings.fieldSkips = {1, 1, 1, 0, 0, 0};
    }
}

/// False when the date could have another order as well.
bool ReadDateOrder(const QRegularExpressionMatch& row, bool isMonthFirst, ExportLayout& layout)
{
    const QStringView first = row.capturedView(u"first");
    const bool isYearFirst = first.size() > 2;
    const bool isDayFirst = first.toInt() > MonthsPerYear;
    const bool isDaySecond = row.capturedView(u"second").toInt() > MonthsPerYear;
    if (isYearFirst)
        layout.settings.fieldKinds = {Year4, Month, Day, Hour, Minute, Second};
    else if (isDaySecond || (isMonthFirst && !isDayFirst && row.capturedView(u"mark") != u"."))
        layout.settings.fieldKinds = {Month, Day, Year4, Hour, Minute, Second};
    else
        layout.settings.fieldKinds = {Day, Month, Year4, Hour, Minute, Second};
    return isYearFirst || isDayFirst || isDaySecond;
}

} // namespace

bool IsMonthFirst(const AsciiImportSettings& settings)
{
    return std::ranges::find(settings.fieldKinds, Month) < std::ranges::find(settings.fieldKinds, Day);
}

std::optional<ExportLayout> FindExportLayout(TextLines& lines, const AsciiImportSettings& settings)
{
    constexpr int ExaminedLines = 1000;
    constexpr qsizetype ExaminedLength = 1000;
    const QByteArray numbers = '"' + ToCodePage(LoadResourceText(text::ExportChannelNumber)) + '"';
    ExportLayout layout{.settings = {.sampleRate = settings.sampleRate, .startTime = settings.startTime}};
    bool hasRow = false;
    for (int count = 0; count < ExaminedLines; ++count) {
        const std::int64_t position = lines.Position();
        const std::optional<QByteArrayView> line = lines.Next();
        if (!line)
            break;
        const QByteArrayView text = WithoutReturn(*line);
        const QString start = QString::fromLatin1(text.first(std::min(text.size(), ExaminedLength)));
        if (const QRegularExpressionMatch row = RowStart().match(start); row.hasMatch()) {
            if (!std::exchange(hasRow, true)) {
                layout.position = position;
                ReadRow(row, layout);
            }
            // What was set for another computer's files does no harm to this one's own exports.
            const LocaleSettings& own = TheLocaleSettings();
            const bool isOwn = layout.isCertain && own.dateOrder != DateOrder::YearMonthDay &&
                               row.capturedView(u"mark") == QLatin1Char(own.dateSeparator);
            const bool isMonthFirst = isOwn ? own.dateOrder == DateOrder::MonthDayYear : IsMonthFirst(settings);
            if (!row.hasCaptured(u"first") || ReadDateOrder(row, isMonthFirst, layout))
                break;
        } else if (const QRegularExpressionMatch header = NumbersWithoutTime().match(start); header.hasMatch()) {
            layout.isCertain = true;
            layout.leadingCells = header.hasCaptured(u"events") ? 2 : 0; // one is empty
            layout.settings.delimiter = start.front().toLatin1();
            layout.settings.useDateTime = false;
        } else if (!layout.settings.useDateTime && !start.endsWith(u'"') && !start.startsWith(u'[')) {
            layout.position = position;
            hasRow = true;
            break;
        } else {
            layout.isCertain |= line->startsWith(numbers) || line->startsWith("[Events:]");
        }
    }
    return hasRow ? std::optional(layout) : std::nullopt;
}
