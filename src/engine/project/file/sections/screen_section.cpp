#include "common/strings/hex_text.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/sections/project_keys.h"
#include "engine/project/file/sections/sections.h"

#include <algorithm>
#include <cmath>

namespace {

using enum SWItemType;

constexpr int ButtonSpareLines = 5;
/// In a trend's first line: it also has its second.
constexpr int TrendMarker = 1;
constexpr int NoType = -1;
constexpr int UnusedType = 12;
constexpr int LargestFontHeight = 2000;
constexpr int FullTurn = 360;

template <class List>
auto EntryOf(const List& list, std::size_t index)
{
    return index < static_cast<std::size_t>(list.size()) ? list[index] : typename List::value_type{};
}

void WriteNumberLines(SectionWriter& out, const std::vector<int>& numbers)
{
    for (const int number : numbers)
        out.Fields(number);
}

void ReadNumberLines(SectionReader& in, int count, std::vector<int>& numbers)
{
    in.Repeat(count, [&](int) { numbers.push_back(in.Number()); });
}

void WriteTextLines(SectionWriter& out, const QStringList& lines)
{
    for (const QString& line : lines)
        out.TextLine(line);
}

void WriteText(SectionWriter& out, const SWItemInfo& item)
{
    out.TextLine(item.text);
    out.Fields(item.fontHeight, item.fontAngle, item.fontStyle, item.fontReserved, Fixed{item.values[0]},
               item.thresholds.size(), Fixed{item.values[1]}, item.frameColor, Reserved{4});
    out.TextLine(item.fontFace);
    for (std::size_t row = 0; row < item.thresholds.size(); ++row) {
        out.Fields(Fixed{item.thresholds[row]}, EntryOf(item.colors, row), Reserved{1});
        out.TextLine(EntryOf(item.strings, row));
    }
}

void ReadText(SectionReader& in, SWItemInfo& item)
{
    int count = 0;
    in.TextLine(item.text);
    in.Fields(item.fontHeight, item.fontAngle, item.fontStyle, item.fontReserved, item.values[0], count, item.values[1],
              item.frameColor);
    in.TextLine(item.fontFace);
    in.Repeat(count, [&](int) {
        in.Fields(item.thresholds.emplace_back(), item.colors.emplace_back());
        item.strings << in.TextLine();
    });
}

void WriteLed(SectionWriter& out, const SWItemInfo& item)
{
    out.Fields(item.thresholds.size(), item.channels.size(), Reserved{1});
    for (std::size_t row = 0; row < item.thresholds.size(); ++row)
        out.Fields(Fixed{item.thresholds[row]}, EntryOf(item.colors, row));
    if (item.LedKind() != SWLedKind::Channel)
        out.TextLine(item.text);
    WriteNumberLines(out, item.channels);
}

void ReadLed(SectionReader& in, SWItemInfo& item)
{
    int count = 0;
    int channels = 0;
    in.Fields(count, channels);
    in.Repeat(count, [&](int) { in.Fields(item.thresholds.emplace_back(), item.colors.emplace_back()); });
    if (item.LedKind() != SWLedKind::Channel)
        in.TextLine(item.text);
    ReadNumberLines(in, channels, item.channels);
}

void WriteButton(SectionWriter& out, const SWItemInfo& item)
{
    out.Fields(item.actions.size(), 1, Reserved{2});
    out.TextLine(item.text);
    for (const SWActionInfo& action : item.actions) {
        out.Fields(action.kind, Shortest{action.value}, action.names.size(), !action.text.isEmpty(), Reserved{3});
        if (!action.text.isEmpty())
            out.TextLine(action.text);
        WriteTextLines(out, action.names);
    }
    out.Fields(item.fontHeight, item.fontAngle, item.fontStyle, item.fontReserved, Reserved{2});
    out.TextLine(item.fontFace);
    out.Fields(item.strings.size(), item.channels.size(), Reserved{3});
    WriteTextLines(out, item.strings);
    WriteNumberLines(out, item.channels);
    out.EmptyLines(ButtonSpareLines);
}

void ReadActions(SectionReader& in, int count, SWItemInfo& item)
{
    in.Repeat(count, [&](int) {
        SWActionInfo& action = item.actions.emplace_back();
        int names = 0;
        bool hasText = false;
        in.Fields(action.kind, action.value, names, hasText);
        if (hasText && item.type == Button)
            in.TextLine(action.text);
        action.names = in.TextLines(names);
    });
}

void ReadButton(SectionReader& in, SWItemInfo& item)
{
    const int actions = in.Number();
    in.TextLine(item.text);
    ReadActions(in, actions, item);
    in.Fields(item.fontHeight, item.fontAngle, item.fontStyle, item.fontReserved);
    in.TextLine(item.fontFace);
    int strings = 0;
    int channels = 0;
    in.Fields(strings, channels);
    item.strings = in.TextLines(strings);
    ReadNumberLines(in, channels, item.channels);
    in.SkipLines(ButtonSpareLines);
}

void WriteMultiBitmap(SectionWriter& out, const SWItemInfo& item)
{
    out.Fields(item.thresholds.size(), Reserved{1});
    for (std::size_t row = 0; row < item.thresholds.size(); ++row) {
        out.Fields(Fixed{item.thresholds[row]}, Reserved{1});
        out.TextLine(EntryOf(item.strings, row));
    }
}

void ReadMultiBitmap(SectionReader& in, SWItemInfo& item)
{
    in.Repeat(in.Number(), [&](int) {
        in.Fields(item.thresholds.emplace_back());
        item.strings << in.TextLine();
    });
}

void WriteSlider(SectionWriter& out, const SWItemInfo& item)
{
    std::apply([&](auto... values) { out.Fields(item.actions.size(), Shortest{values}..., Reserved{7}); }, item.values);
    for (const SWActionInfo& action : item.actions) {
        out.Fields(action.kind, Shortest{action.value}, action.names.size(), Reserved{3});
        WriteTextLines(out, action.names);
    }
}

void ReadSlider(SectionReader& in, SWItemInfo& item)
{
    int actions = 0;
    std::apply([&](auto&... values) { in.Fields(actions, values...); }, item.values);
    ReadActions(in, actions, item);
}

void WriteTrend(SectionWriter& out, const TrendTextBlock& trend)
{
    out.Fields(trend.groupManager, trend.grid, Shortest{trend.timeRange}, trend.timeUnit, trend.screens,
               trend.screenChannels.size(), trend.frame, trend.displayType, trend.xAutoScale, TrendMarker, trend.yAxes);
    out.Fields(trend.options, trend.eventTextPosition, Reserved{8});
    for (const QString& channels : trend.screenChannels)
        out.TextLine(channels);
}

void ReadTrend(SectionReader& in, TrendTextBlock& trend)
{
    int lines = 0;
    int marker = 0;
    in.Fields(trend.groupManager, trend.grid, trend.timeRange, trend.timeUnit, trend.screens, lines, trend.frame,
              trend.displayType, trend.xAutoScale, marker, trend.yAxes);
    if (marker != 0)
        in.Fields(trend.options, trend.eventTextPosition);
    in.FillTable(lines, trend.screenChannels, [&](QString& channels) { in.TextLine(channels); });
    trend.screens = std::clamp(trend.screens, 1, MaxGraphScreens);
    trend.yAxes = std::clamp(trend.yAxes, 1, MaxValueAxes);
}

void WriteItem(SectionWriter& out, const SWItemInfo& item)
{
    out.Fields(item.channel, item.type, item.color, item.fillColor, item.reserved, item.left, item.top, item.width,
               item.height, item.flags, item.style, item.alarmLevel, item.page, item.lineWidth, item.mode, item.option,
               item.embeddedData.size(), item.accessGroups, item.locked, Reserved{6});
    switch (item.type) {
    case SWItemType::Text:
        WriteText(out, item);
        break;
    case Led:
        WriteLed(out, item);
        break;
    case Bitmap:
    case BarGraph:
    case Report:
        out.TextLine(item.text);
        break;
    case Button:
        WriteButton(out, item);
        break;
    case MultiBitmap:
        WriteMultiBitmap(out, item);
        break;
    case Video:
        out.TextLine(item.text);
        out.Fields(Fixed{EntryOf(item.thresholds, 0)}, Reserved{1});
        break;
    case Slider:
        WriteSlider(out, item);
        break;
    case Trend:
        WriteTrend(out, item.trend);
        break;
    default:
        break;
    }
    for (const QByteArray& content : item.embeddedData)
        out.Line(BytesToHex(content));
}

void ReadLinesOfType(SectionReader& in, SWItemInfo& item)
{
    switch (item.type) {
    case SWItemType::Text:
        return ReadText(in, item);
    case Led:
        return ReadLed(in, item);
    case Bitmap:
    case BarGraph:
    case Report:
        return in.TextLine(item.text);
    case Button:
        return ReadButton(in, item);
    case MultiBitmap:
        return ReadMultiBitmap(in, item);
    case Video:
        in.TextLine(item.text);
        return in.Fields(item.thresholds.emplace_back());
    case Slider:
        return ReadSlider(in, item);
    case Trend:
        return ReadTrend(in, item.trend);
    default:
        return;
    }
}

/// Nothing when the line is not that of an item: the lines are out of step then.
std::optional<SWItemInfo> ReadItem(SectionReader& in)
{
    SWItemInfo item;
    int type = NoType;
    int files = 0;
    in.Fields(item.channel, type, item.color, item.fillColor, item.reserved, item.left, item.top, item.width,
              item.height, item.flags, item.style, item.alarmLevel, item.page, item.lineWidth, item.mode, item.option,
              files, item.accessGroups, item.locked);
    if (type < 0 || type > static_cast<int>(Report) || type == UnusedType)
        return std::nullopt;
    item.type = static_cast<SWItemType>(type);
    ReadLinesOfType(in, item);
    in.Repeat(files, [&](int) { item.embeddedData.push_back(HexToBytes(in.Line())); });
    return item;
}

void ConvertOldItem(SWItemInfo& item)
{
    if (item.type == SWItemType::Text && item.channel != 0)
        item.mode = static_cast<int>(SWTextSource::Channel);
    if (item.type == Led && item.alarmLevel == AllLevelsOfPicture)
        item.alarmLevel = AllLevelsOfLed;
}

/// Keeps whatever a damaged file holds within what can be shown.
void LimitItem(SWItemInfo& item, int pageCount)
{
    for (int* coordinate : {&item.left, &item.top, &item.width, &item.height})
        *coordinate = std::clamp(*coordinate, -MaxScreenCoordinate, MaxScreenCoordinate);
    item.page = std::clamp(item.page, 0, std::max(pageCount - 1, 0));
    item.channel = std::max(item.channel, 0);
    item.lineWidth = std::clamp(item.lineWidth, 1, MaxScreenLineWidth);
    item.fontHeight = std::clamp(item.fontHeight, -LargestFontHeight, LargestFontHeight);
    item.fontAngle %= FullTurn;
    std::ranges::replace_if(
        item.values, [](float value) { return !std::isfinite(value); }, 0.0f);
}

} // namespace

void WriteScreenItems(SectionWriter& out, const ScreenDesign& design)
{
    out.Section(ProjectKey::ScreenItems, design.items.size(), design.pages.size(), Reserved{3});
    for (const SWItemInfo& item : design.items)
        WriteItem(out, item);
    for (const SWPageInfo& page : design.pages) {
        out.Fields(page.hidden, Reserved{3});
        out.TextLine(page.name);
        out.EmptyLines(1);
    }
}

ScreenDesign ReadScreenItems(QByteArrayView section, float fileVersion)
{
    ScreenDesign design;
    SectionReader in(section);
    in.SkipLines(1);
    int items = 0;
    int pages = 0;
    in.Fields(items, pages);
    while (std::ssize(design.items) < items) {
        std::optional<SWItemInfo> item = ReadItem(in);
        if (!item) {
            pages = 0;
            break;
        }
        design.items.push_back(std::move(*item));
    }
    in.Repeat(pages, [&](int) {
        SWPageInfo& page = design.pages.emplace_back();
        in.Fields(page.hidden);
        in.TextLine(page.name);
        in.SkipLines(1);
    });
    for (SWItemInfo& item : design.items) {
        if (fileVersion < FileVersion::FirstWithTextSources)
            ConvertOldItem(item);
        LimitItem(item, static_cast<int>(design.pages.size()));
    }
    return design;
}
