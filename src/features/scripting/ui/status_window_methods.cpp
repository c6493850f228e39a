#include "features/scripting/ui/window_methods.h"

#include "common/files/files.h"
#include "engine/project/model/project.h"
#include "features/screens/ui/window/status_window_bar.h"
#include "features/scripting/script_state.h"
#include "toolkit/paint/fonts.h"

#include <cstdlib>

namespace {

/// A command as scripts name it: by the handle of its list and its id.
struct ListedCommand {
    SWCmdArrayInfo& list;
    SWCommandInfo& command;
};

} // namespace

template <>
struct ScriptParameter<SWCmdArrayInfo> {
    static constexpr int Arguments = 1;
    static SWCmdArrayInfo* Read(ScriptCall& call) { return TheStatusWindowBar().FindCommandList(call.Next<int>()); }
};

template <>
struct ScriptParameter<ListedCommand> {
    static constexpr int Arguments = 2;
    static std::optional<ListedCommand> Read(ScriptCall& call)
    {
        SWCmdArrayInfo* list = ScriptParameter<SWCmdArrayInfo>::Read(call);
        const int id = call.Next<int>();
        SWCommandInfo* command = list ? list->Find(id) : nullptr;
        return command ? std::optional<ListedCommand>({*list, *command}) : std::nullopt;
    }
};

template <>
struct ScriptParameter<SWCommandInfo> {
    static constexpr int Arguments = 2;
    static SWCommandInfo* Read(ScriptCall& call)
    {
        const std::optional<ListedCommand> found = ScriptParameter<ListedCommand>::Read(call);
        return found ? &found->command : nullptr;
    }
};

namespace script {

namespace {

constexpr int Failed = -1;
constexpr int BarPrecision = 4;
constexpr Color BarBackground = 0xC0C0C0;
constexpr int ListShown = 1;
constexpr int LargestPoints = 1000;

StatusWindowBar& Bar()
{
    return TheStatusWindowBar();
}

SWCommandInfo MakeCommand(SWItemType type, int x, int y, int width, int height, int flags, int color = 0)
{
    return {.type = type,
            .x = x,
            .y = y,
            .width = width,
            .height = height,
            .color = static_cast<Color>(color),
            .flags = Flags<SWFlag>::FromRaw(static_cast<std::uint32_t>(flags))};
}

int Limited(int coordinate)
{
    return std::clamp(coordinate, -MaxScreenCoordinate, MaxScreenCoordinate);
}

// The window and its lists

int SWAddCommandList()
{
    return Bar().AddCommandList(SWListKind::Script).handle;
}

void SWRemoveCommandList(int handle)
{
    Bar().RemoveCommandList(handle);
}

bool SWEnableCommandList(SWCmdArrayInfo& list, int state, int)
{
    Bar().SetListState(list, state == ListShown);
    return true;
}

void SWReset()
{
    Bar().Reset();
}

void SWRedraw()
{
    Bar().Redraw();
}

void SWSetSize(int height, int maximumHeight, int resizable)
{
    Bar().SetSize(height, maximumHeight, resizable != 0);
}

void SWSetBKColor(int color)
{
    Bar().SetBackgroundColor(static_cast<Color>(color));
}

QString SWGetActiveProjectName()
{
    const SWCmdArrayInfo* list = Bar().FirstShownProjectList();
    const std::shared_ptr<CProject> project = list ? list->owner.lock() : nullptr;
    return project ? project->files.path.Get() : QString();
}

QString SWGetActivePageName()
{
    const SWCmdArrayInfo* list = Bar().FirstShownProjectList();
    return list && !list->pages.empty() ? list->pages[list->currentPage].name : QString();
}

// Adding

int SWAddText(SWCmdArrayInfo& list, const QString& text, int x, int y, int color, int flags)
{
    SWCommandInfo& added = Bar().AddCommand(list, MakeCommand(SWItemType::Text, x, y, 0, 0, flags, color));
    added.text = text;
    return added.id;
}

template <SWItemType Type>
int AddShape(SWCmdArrayInfo& list, int x, int y, int width, int height, int color, int flags)
{
    return Bar().AddCommand(list, MakeCommand(Type, x, y, width, height, flags, color)).id;
}

int SWAddLine(SWCmdArrayInfo& list, int x1, int y1, int x2, int y2, int color, int flags)
{
    return AddShape<SWItemType::Line>(list, x1, y1, Limited(x2) - Limited(x1) + 1, Limited(y2) - Limited(y1) + 1, color,
                                      flags);
}

int SWAddBitmap(SWCmdArrayInfo& list, const QString& file, std::int16_t x, std::int16_t y, int flags)
{
    SWCommandInfo command = MakeCommand(SWItemType::Bitmap, x, y, 0, 0, flags);
    command.picture = LoadPicture(file);
    return Bar().AddBitmap(list, std::move(command)).id;
}

int SWAddBarGraph(SWCmdArrayInfo& list, const QString& text, int x, int y, int width, int height, float minimum,
                  float maximum, int color, int flags)
{
    constexpr int FlagsOfScripts = 0xF;
    SWCommandInfo command = MakeCommand(SWItemType::BarGraph, x, y, width, height, flags & FlagsOfScripts, color);
    command.text = text;
    command.backgroundColor = BarBackground;
    return Bar().AddBarGraph(list, std::move(command), minimum, maximum).id;
}

int SWAddAnalogMeter(SWCmdArrayInfo& list, int x, int y, int width, int height, float minimum, float maximum, int flags)
{
    return Bar()
        .AddAnalogMeter(list, MakeCommand(SWItemType::AnalogMeter, x, y, width, height, flags), minimum, maximum)
        .id;
}

int SWAddButton(SWCmdArrayInfo& list, const QString& caption, int x, int y, int width, int height, int ownActions)
{
    SWCommandInfo command = MakeCommand(SWItemType::Button, x, y, width, height, 0);
    command.text = caption;
    command.ownActions = ownActions != 0;
    return Bar().AddButton(list, std::move(command)).id;
}

int SWAddTabControl(SWCmdArrayInfo& list, int x, int y, int width, int height, int flags)
{
    return Bar().AddTabControl(list, MakeCommand(SWItemType::TabControl, x, y, width, height, flags)).id;
}

int SWAddMultiBitmap(SWCmdArrayInfo& list, int x, int y, int flags)
{
    return AddShape<SWItemType::MultiBitmap>(list, x, y, 0, 0, 0, flags);
}

int SWAddVideoCommand(SWCmdArrayInfo& list, const QString& file, int x, int y, int flags)
{
    if (!FileExists(file))
        return 0;
    const SWCommandInfo* added = Bar().AddVideo(list, MakeCommand(SWItemType::Video, x, y, 0, 0, flags), file, {});
    return added ? added->id : Failed;
}

// Changing

void SWUpdateText(SWCommandInfo& command, const QString& text)
{
    command.text = text;
}

bool SWSetTextBackground(SWCommandInfo& command, int color, int opaque, int)
{
    if (command.type != SWItemType::Text)
        return false;
    command.backgroundColor = static_cast<Color>(color);
    command.opaque = opaque != 0;
    return true;
}

bool SWSetFont(SWCommandInfo& command, const QString& face, int points, int angle, int style)
{
    const int height =
        -std::abs(std::clamp(points, -LargestPoints, LargestPoints)) * Bar().logicalDpiY() / PointsPerInch;
    command.SetFont(face, height, angle, Flags<SWFontStyle>::FromRaw(static_cast<std::uint32_t>(style)));
    return true;
}

void SWUpdateLED(SWCommandInfo& command, int color)
{
    command.color = static_cast<Color>(color);
}

bool SWAddLEDTreshold(SWCommandInfo& command, float threshold, int color, int)
{
    if (command.type != SWItemType::Led)
        return false;
    command.AddLedThreshold(threshold, static_cast<Color>(color));
    return true;
}

bool SWUpdateLine(SWCommandInfo& command, int x1, int y1, int x2, int y2)
{
    if (command.type != SWItemType::Line)
        return false;
    command.UpdateLine(Limited(x1), Limited(y1), Limited(x2), Limited(y2));
    return true;
}

void SWUpdateBarGraph(SWCommandInfo& command, float value, int status)
{
    command.UpdateBarGraph(value, status, BarPrecision);
}

void SWUpdateAnalogMeter(SWCommandInfo& command, float value, int status)
{
    command.UpdateAnalogMeter(value, status);
}

bool SWAddTab(SWCommandInfo& command, const QString& caption, int position, int)
{
    return Bar().AddTab(command, caption, position);
}

int SWAddMBImage(SWCommandInfo& command, const QString& file, float threshold, int)
{
    if (command.type != SWItemType::MultiBitmap)
        return Failed;
    command.itemList.push_back({.threshold = threshold, .picture = LoadPicture(file)});
    return 1;
}

bool SWUpdateMultiBitmap(SWCommandInfo& command, float value, int)
{
    return command.UpdateMultiBitmap(value);
}

bool SWPlayVideo(const ListedCommand& video, int play)
{
    return Bar().PlayVideo(video.list, video.command, play != 0);
}

bool SWSetVideoTreshold(SWCommandInfo& command, float threshold, int)
{
    command.videoThreshold = threshold;
    return true;
}

bool SWLinkChannel(CProject& project, SWCommandInfo& command, int channel)
{
    command.link = {project.weak_from_this(), channel};
    if (const Channel* linked = project.channels.Find(channel))
        command.link.channelId = linked->settings.uniqueId;
    return true;
}

void SWRemoveCommand(const ListedCommand& removed)
{
    Bar().RemoveItem(removed.list, removed.command.id);
}

// Events

template <int Place>
int EventValue()
{
    return TheScriptState().SelectionValues()[Place];
}

bool SWSetEventHandling(int mode, const QString& file, int)
{
    TheScriptState().selectionTargets = Flags<SelectionTarget>::FromRaw(static_cast<unsigned>(mode));
    TheScriptState().selectionScript = file;
    return file.isEmpty() || FileExists(file);
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(SWAddCommandList),
    SCRIPT_METHOD(SWRemoveCommandList),
    SCRIPT_METHOD(SWEnableCommandList),
    SCRIPT_METHOD(SWReset),
    SCRIPT_METHOD(SWRedraw),
    SCRIPT_METHOD(SWSetSize),
    SCRIPT_METHOD(SWSetBKColor),
    SCRIPT_METHOD(SWGetActiveProjectName),
    SCRIPT_METHOD(SWGetActivePageName),
    SCRIPT_METHOD_OR(SWAddText, Failed),
    Method<AddShape<SWItemType::Led>, Failed>("SWAddLED"),
    Method<AddShape<SWItemType::Rectangle>, Failed>("SWAddRectangle"),
    Method<AddShape<SWItemType::Circle>, Failed>("SWAddCircle"),
    SCRIPT_METHOD_OR(SWAddLine, Failed),
    SCRIPT_METHOD_OR(SWAddBitmap, Failed),
    SCRIPT_METHOD_OR(SWAddBarGraph, Failed),
    SCRIPT_METHOD_OR(SWAddAnalogMeter, Failed),
    SCRIPT_METHOD_OR(SWAddButton, Failed),
    SCRIPT_METHOD_OR(SWAddTabControl, Failed),
    SCRIPT_METHOD_OR(SWAddMultiBitmap, Failed),
    SCRIPT_METHOD_OR(SWAddVideoCommand, Failed),
    SCRIPT_METHOD(SWUpdateText),
    SCRIPT_METHOD(SWSetTextBackground),
    SCRIPT_METHOD(SWSetFont),
    SCRIPT_METHOD(SWUpdateLED),
    SCRIPT_METHOD(SWAddLEDTreshold),
    SCRIPT_METHOD(SWUpdateLine),
    SCRIPT_METHOD(SWUpdateBarGraph),
    SCRIPT_METHOD(SWUpdateAnalogMeter),
    SCRIPT_METHOD(SWAddTab),
    SCRIPT_METHOD_OR(SWAddMBImage, Failed),
    SCRIPT_METHOD(SWUpdateMultiBitmap),
    SCRIPT_METHOD(SWPlayVideo),
    SCRIPT_METHOD(SWSetVideoTreshold),
    SCRIPT_METHOD(SWLinkChannel),
    SCRIPT_METHOD(SWRemoveCommand),
    Method<EventValue<0>>("SWGetEventHandle"),
    Method<EventValue<1>>("SWGetEventAction"),
    Method<EventValue<2>>("SWGetEventInfo1"),
    Method<EventValue<3>>("SWGetEventInfo2"),
    SCRIPT_METHOD(SWSetEventHandling),
};

} // namespace

ScriptMethods StatusWindowMethods()
{
    return Table;
}

} // namespace script
