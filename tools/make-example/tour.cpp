#include "make-example/tour.h"

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"
#include "engine/project/model/project.h"
#include "features/screens/design_editor.h"

#include <QCoreApplication>

#include <bit>

namespace {

constexpr char ScriptFile[] = "Remark.vaz";
constexpr char LayoutFile[] = "Shift report.ply";
constexpr int RowHeight = 30;

/// They lie beside this program.
bool CopyTourFile(const QString& folder, const char* name)
{
    const QString source = JoinPath(QCoreApplication::applicationDirPath(), "tour");
    return CopyFileRange(JoinPath(source, name), JoinPath(folder, name)) == FILE_OK;
}

SWItemInfo MakeText(const QRect& rect, const QString& text, int fontHeight = -15)
{
    SWItemInfo item = MakeNewItem(SWItemType::Text, rect, 0);
    item.text = text;
    item.fontHeight = fontHeight;
    return item;
}

/// A lamp that shows the channel's alarm, its name and its value.
void AddRow(std::vector<SWItemInfo>& items, const Channel& channel, int top)
{
    SWItemInfo lamp = MakeNewItem(SWItemType::Led, {300, top, 18, 18}, 0);
    lamp.channel = channel.number;
    lamp.alarmLevel = AllLevelsOfLed;
    lamp.flags = SWFlag::LedUserColor;
    lamp.color = Rgb(0x50, 0xB0, 0x50);
    SWItemInfo value = MakeText({430, top, 90, 20}, {});
    value.mode = static_cast<int>(SWTextSource::Channel);
    value.channel = channel.number;
    value.flags = SWFlag::TextUnit;
    items.push_back(lamp);
    items.push_back(MakeText({328, top, 100, 20}, channel.settings.tag));
    items.push_back(value);
}

Flags<SWFlag> BarHeaderFlag(SWBarHeader header)
{
    constexpr int Shift = std::countr_zero(static_cast<unsigned>(SWFlag::BarHeader));
    return Flags<SWFlag>::FromRaw(static_cast<unsigned>(header) << Shift);
}

SWItemInfo MakeRemarkButton(const QString& script)
{
    SWItemInfo button = MakeNewItem(SWItemType::Button, {300, 150, 220, 30}, 0);
    button.text = "Note a remark...";
    button.actions = {{.kind = static_cast<int>(SWButtonAction::Script), .names = {script}}};
    return button;
}

ScreenDesign MakeScreen(const CProject& project, const QString& script)
{
    constexpr int MostRows = 3;
    ScreenDesign design{.items = {MakeText({20, 10, 240, 24}, "A process screen", -20)}, .pages = {{"Overview"}}};
    SWItemInfo meter = MakeNewItem(SWItemType::AnalogMeter, {20, 40, 150, 150}, 0);
    SWItemInfo bar = MakeNewItem(SWItemType::BarGraph, {190, 40, 80, 150}, 0);
    meter.values = bar.values = {0, 10};
    bar.channel = std::min(2, project.channels.Count());
    bar.flags.Set(BarHeaderFlag(SWBarHeader::Tag));
    design.items.push_back(meter);
    design.items.push_back(bar);
    for (const Channel& channel : project.channels) {
        if (channel.number <= MostRows)
            AddRow(design.items, channel, 20 + channel.number * RowHeight);
    }
    design.items.push_back(MakeRemarkButton(script));
    SWItemInfo trend = MakeNewItem(SWItemType::Trend, {550, 10, 420, 190}, 0);
    trend.trend.screenChannels[0] = "1-3";
    design.items.push_back(trend);
    return design;
}

} // namespace

bool AddTour(CProject& project)
{
    const ProgramFolders folders = GetProgramFolders();
    project.settings.screens = MakeScreen(project, JoinPath(folders.scripts, ScriptFile));
    const auto slot = static_cast<std::size_t>(PrintLayoutSlot::OnlineTrend);
    project.settings.defaultPrintLayouts[slot] = JoinPath(folders.layouts, LayoutFile);
    return CopyTourFile(folders.scripts, ScriptFile) && CopyTourFile(folders.layouts, LayoutFile);
}
