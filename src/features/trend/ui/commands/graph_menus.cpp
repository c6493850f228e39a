#include "engine/project/windows/graph_kinds.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "toolkit/menus/command_ids.h"

namespace {

using Items = std::vector<MenuItem>;

void Append(Items& items, const Items& more)
{
    items.insert(items.end(), more.begin(), more.end());
}

MenuItem ZoomMenu(bool online)
{
    const Items steps = {{GraphCmd::XZoom, "&XZoom"}, {GraphCmd::XUnzoom, "X&Unzoom"}, {GraphCmd::Reset, "&Reset"}};
    if (online)
        return MenuItem::Popup("&Zoom", steps);
    Items items = {{GraphCmd::Zoom, "Zoom"},
                   {GraphCmd::PreviousZoom, "Previous zoom\tCtrl+Z"},
                   {GraphCmd::NextZoom, "Next zoom\tCtrl+Y"},
                   MenuItem::Separator()};
    Append(items, steps);
    Append(items, {MenuItem::Separator(),
                   {GraphCmd::ManualXZoom, "Manual X-Zoom"},
                   {GraphCmd::XAutoScale, "X-axis auto scaling"}});
    return MenuItem::Popup("&Zoom", items);
}

MenuItem DisplayMenu(bool online)
{
    Items axes;
    for (const CommandId id : GraphCmd::AxisCounts)
        axes.push_back({id, QString::number(axes.size() + 1)});
    Items markers;
    for (const MarkerDensity& density : MarkerDensities)
        markers.push_back({density.id, density.caption});
    Items screens;
    for (int screen = 0; screen < MaxGraphScreens; ++screen)
        screens.push_back({GraphCmd::OneScreen + screen, QString::number(screen + 1)});

    Items items = {MenuItem::Popup("Display type", {{GraphCmd::AbsoluteTime, "Absolute time"},
                                                    {GraphCmd::RelativeTime, "Relative time"},
                                                    {GraphCmd::RelativeHours, "Relative hours"},
                                                    {GraphCmd::XY, "XY"},
                                                    MenuItem::Separator(),
                                                    {GraphCmd::DefineXChannel, "Define x-axis channel"}}),
                   MenuItem::Popup("&Number of axes", axes),
                   MenuItem::Popup("Y-axis description", {{GraphCmd::DescribeChannel, "Channel"},
                                                          {GraphCmd::DescribeTag, "Tag"},
                                                          {GraphCmd::DescribeComment, "Comment"},
                                                          {GraphCmd::DescribeDevice, "Device name"}}),
                   MenuItem::Popup("Number of markers", markers),
                   MenuItem::Popup("Number of screens", screens),
                   MenuItem::Separator(),
                   {GraphCmd::Grid, "&Grid"},
                   {GraphCmd::ConnectPoints, "&Connect points"},
                   {GraphCmd::TripLines, "Trip lines"},
                   {GraphCmd::AlarmLimits, online ? "Alarm limits" : "Currently active alarm limits"},
                   {GraphCmd::DAFLimits, "Show dynamic alarm file limits"}};
    if (!online)
        items.push_back({GraphCmd::FastDisplay, "Fast display"});
    return MenuItem::Popup("&Display", items);
}

MenuItem ExtrasMenu()
{
    return MenuItem::Popup("&Extras", {{GraphCmd::ChannelEvents, "Channel events"},
                                       MenuItem::Popup("Export graphic to", {{GraphCmd::ExportClipboard, "&Clipboard"},
                                                                             {GraphCmd::ExportMetafile, "&File (EMF)"},
                                                                             {GraphCmd::ExportBitmap, "F&ile (BMP)"},
                                                                             {GraphCmd::ExportJpeg, "Fil&e (JPG)"}}),
                                       {GraphCmd::CompareSettings, "Comparison settings"},
                                       {GraphCmd::DAFConfiguration, "Alarm file configuration"},
                                       MenuItem::Separator(),
                                       {GraphCmd::RestoreToolBar, "Restore toolbar"},
                                       {GraphCmd::InstantRedraw, "Instant trend redraw"}});
}

} // namespace

std::vector<MenuItem> GraphOptionsMenu(bool online)
{
    Items items = {ZoomMenu(online), DisplayMenu(online)};
    if (online) {
        Append(items,
               {MenuItem::Separator(), {GraphCmd::LockWindow, "Lock window"}, {GraphCmd::ShowHistory, "Show history"}});
    } else {
        Append(items, {ExtrasMenu(),
                       MenuItem::Separator(),
                       {GraphCmd::UpdateData, "Update data"},
                       {GraphCmd::CursorOperations, "Cursor operations"}});
    }
    Append(items, {{GraphCmd::GroupManager, "&Show Group Manager"},
                   {GraphCmd::NumericWindow, "Show numeric window"},
                   MenuItem::Separator(),
                   {GraphCmd::Properties, "Properties..."},
                   {GraphCmd::Headlines, online ? "Window settings..." : "Headlines..."},
                   MenuItem::Separator(),
                   {GraphCmd::Print, "Print"},
                   {Cmd::Help, "Help"}});
    return items;
}
