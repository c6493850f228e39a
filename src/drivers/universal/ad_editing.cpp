#include "drivers/universal/ad_editing.h"

#include "common/numbers/number_text.h"
#include "common/strings/string_lists.h"

#include <algorithm>

namespace {

constexpr int LastSeriesNumber = 100000;
constexpr int LastSeriesPosition = 1000;

enum class ScriptAction {
    Clear = 0,
    SetLine = 1
};

enum ScriptItem {
    ActionItem,
    LineItem,
    TypeItem,
    TextItem,
    FirstItem,
    SecondItem,
    UnitItem,
    EndModeItem,
    EndDetailItem,
    FlagsItem
};

/// For a library, position and length are any two numbers.
bool ParsePlace(const ADRowTexts& row, bool isRightPosition, ADCmdInfo& line)
{
    line.position = row.start;
    line.length = LeadingInt(row.length);
    return line.CallsLibrary() || ((row.start.contains('(') || isRightPosition) && line.length != 0);
}

bool ParseSeries(const ADRowTexts& row, ADCmdInfo& line)
{
    const qsizetype bracket = row.name.indexOf('(');
    line.namePrefix = bracket < 0 ? QString() : row.name.first(bracket);
    line.firstNumber = LeadingInt(row.name.sliced(bracket + 1));
    line.lastNumber = LeadingInt(row.unit);
    return (bracket >= 0 || IsNumberInRange(row.name, 0, LastSeriesNumber)) &&
           IsNumberInRange(row.unit, 0, LastSeriesNumber) &&
           ParsePlace(row, IsNumberInRange(row.start, 0, LastSeriesPosition), line);
}

bool ParseFields(const ADRowTexts& row, ADCmdInfo& line)
{
    switch (line.type) {
    case ADLineType::Send:
        line.text = row.text;
        return true;
    case ADLineType::Evaluate:
        line.channelName = row.name;
        line.unit = row.unit;
        // In the stored line a comma would shift the fields behind it.
        return !(row.name + row.unit).contains(',') && ParsePlace(row, LeadingInt(row.start) >= 0, line);
    case ADLineType::Wait:
        line.waitSeconds = ParseFloatValue(row.name);
        return true;
    case ADLineType::ReadField:
        return ParseSeries(row, line);
    default:
        return true;
    }
}

void EmptyLines(std::span<ADCmdInfo> lines)
{
    for (ADCmdInfo& line : lines)
        line.type = ADLineType::NoOperation;
}

/// Scripts count lines, types and end modes from 1.
int IndexOf(const QString& item)
{
    return std::max(LeadingInt(item), 0) - 1;
}

void SetLineFromItems(const QStringList& items, ADCmdInfo& line)
{
    if (line.type == ADLineType::Evaluate)
        line.channelName = items[TextItem];
    else if (line.type == ADLineType::Wait)
        line.waitSeconds = LeadingDouble(items[TextItem]);
    else
        line.text = items[TextItem];

    if (items.size() > SecondItem && line.type == ADLineType::ReadField) {
        line.firstNumber = LeadingInt(items[FirstItem]);
        line.lastNumber = LeadingInt(items[SecondItem]);
    } else if (items.size() > SecondItem) {
        line.position = items[FirstItem];
        line.length = LeadingInt(items[SecondItem]);
    }
    if (items.size() > UnitItem)
        line.unit = items[UnitItem];
    if (items.size() > EndModeItem)
        line.endMode = static_cast<ADEndMode>(IndexOf(items[EndModeItem]));
    if (items.size() > EndDetailItem) {
        int& detail = line.endMode == ADEndMode::FixedLength ? line.fixedLength : line.endCharacter;
        detail = LeadingInt(items[EndDetailItem]);
    }
    if (items.size() > FlagsItem)
        line.flags = Flags<ADLineFlag>::FromRaw(LeadingInt(items[FlagsItem]));
}

bool SetLine(std::vector<ADCmdInfo>& lines, const QStringList& items)
{
    if (items.size() <= TextItem)
        return false;
    const int number = IndexOf(items[LineItem]);
    const auto type = static_cast<ADLineType>(IndexOf(items[TypeItem]));
    if (number < 0 || number >= std::ssize(lines) || !IsKnownLineType(type))
        return false;
    lines[number].type = type;
    SetLineFromItems(items, lines[number]);
    return true;
}

} // namespace

ADRowTexts ADFormatRow(const ADCmdInfo& line)
{
    ADRowTexts row{line.text, line.channelName, line.position, QString::number(line.length), line.unit};
    if (line.type == ADLineType::Wait) {
        row.name = Format("%g", line.waitSeconds);
    } else if (line.type == ADLineType::ReadField) {
        row.name = line.namePrefix.isEmpty() ? QString::number(line.firstNumber)
                                             : Format("%s(%d)", line.namePrefix, line.firstNumber);
        row.unit = QString::number(line.lastNumber);
    }
    return row;
}

bool ADParseRow(const ADRowTexts& row, ADCmdInfo& line)
{
    ADCmdInfo parsed = line;
    if (!ParseFields(row, parsed))
        return false;
    line = parsed;
    return true;
}

std::optional<ADLineRange> ADParseLineRange(const QString& text)
{
    constexpr int Lines = ADDeviceSettings::LineCount;
    int position = 0;
    int count = 0;
    ScanNumbers(text.toLatin1(), position, count);
    if (position < 1 || position > Lines || count < 1 || count > Lines)
        return std::nullopt;
    return ADLineRange{position - 1, std::min(count, Lines + 1 - position)};
}

void ADInsertLines(std::vector<ADCmdInfo>& lines, ADLineRange range)
{
    std::copy_backward(lines.begin() + range.first, lines.end() - range.count, lines.end());
    EmptyLines(std::span(lines).subspan(range.first, range.count));
}

void ADDeleteLines(std::vector<ADCmdInfo>& lines, ADLineRange range)
{
    std::copy(lines.begin() + range.first + range.count, lines.end(), lines.begin() + range.first);
    EmptyLines(std::span(lines).last(range.count));
}

bool ADApplyScriptRequest(std::vector<ADCmdInfo>& lines, const QString& request)
{
    const QStringList items = SplitString(request, u'\n');
    if (items.isEmpty() || !IsIntegerText(items[ActionItem]))
        return false;
    switch (static_cast<ScriptAction>(LeadingInt(items[ActionItem]))) {
    case ScriptAction::Clear:
        EmptyLines(lines);
        return true;
    case ScriptAction::SetLine:
        return SetLine(lines, items);
    }
    return false;
}
