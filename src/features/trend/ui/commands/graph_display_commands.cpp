#include "common/prompts.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/scan/time_base.h"
#include "features/trend/paint/charts/screen_charts.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/dialogs/graph_property_sheet.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "workbench/dialogs/channel_sheet.h"
#include "workbench/dialogs/small_dialogs.h"

namespace {

using enum GraphDisplayFlag;

void BuildAllVisibleAxes(GraphState& state)
{
    for (int screen = 0; screen < MaxGraphScreens; ++screen)
        BuildVisibleAxes(state, screen);
}

void SwitchDisplayType(GraphState& state, DisplayType type)
{
    const bool xChannelChanges = state.IsXY() != (type == DisplayType::XY);
    if (type == DisplayType::XY) {
        AllCursorsOff(state);
        state.xAxisChannel = std::max(state.xAxisChannel, 1);
    }
    SetDisplayType(state, type);
    if (xChannelChanges)
        BuildAllVisibleAxes(state);
}

void DefineXChannel(GraphView& view)
{
    GraphState& state = view.State();
    const Channel* channel = SelectChannels(state.project, {}, {}, state.xAxisChannel);
    if (!channel)
        return;
    state.xAxisChannel = channel->number;
    SetDisplayType(state, DisplayType::XY);
    BuildAllVisibleAxes(state);
    view.RedrawScreens();
    ResetZoomAsking(view);
}

void AddDisplayTypes(GraphView& view)
{
    GraphState& state = view.State();
    const auto add = [&](CommandId id, DisplayType type, std::function<bool()> possible) {
        view.HandleDisplayChange(
            id,
            [&view, type] {
                SwitchDisplayType(view.State(), type);
                view.Zooms().Clear(); // Its ranges are in the units of the old axis.
            },
            [&view, &state, type, possible] {
                return CommandState(!view.IsBlocked() && !state.IsProfile() && !state.showHistory && possible(),
                                    state.displayType == type);
            });
    };
    const auto relative = [&state] {
        return !state.dafEditMode && GetTimeResolution(state.project) != TimeLayout::Seconds;
    };
    add(GraphCmd::AbsoluteTime, DisplayType::AbsoluteTime, [&state] { return !state.compareMode; });
    add(GraphCmd::RelativeTime, DisplayType::RelativeTime, relative);
    add(GraphCmd::RelativeHours, DisplayType::RelativeHours, relative);
    add(GraphCmd::XY, DisplayType::XY, [&state] { return !state.compareMode && !state.Has(DAFLimits); });
    view.Handle(
        GraphCmd::DefineXChannel, [&view] { DefineXChannel(view); }, [&] { return state.IsXY() && !view.IsBlocked(); });
}

void AddSwitches(GraphView& view)
{
    GraphState& state = view.State();
    const auto add = [&](CommandId id, GraphDisplayFlag flag, bool tickedWhenSet, std::function<bool()> enabled) {
        view.HandleDisplayChange(
            id, [&state, flag] { state.displayFlags.Toggle(flag); },
            [=, &state] { return CommandState(enabled(), state.Has(flag) == tickedWhenSet); });
    };
    const auto idle = [&view] { return view.IsIdle(); };
    const auto free = [&view] { return !view.IsBlocked(); };
    add(GraphCmd::ConnectPoints, ConnectPoints, true, idle);
    add(GraphCmd::TripLines, HideTripLines, false, idle);
    add(GraphCmd::AlarmLimits, AlarmLimits, true, [] { return true; });
    add(GraphCmd::DescribeChannel, HideAxisChannel, false, free);
    add(GraphCmd::DescribeTag, HideAxisTag, false, free);
    add(GraphCmd::DescribeComment, HideAxisComment, false, free);
    add(GraphCmd::DescribeDevice, HideAxisDevice, false, free);

    const auto toggleGrid = [&state] {
        const bool grid = !state.screens.front().grid;
        for (GraphScreen& screen : state.screens)
            screen.grid = grid;
    };
    view.HandleDisplayChange(GraphCmd::Grid, toggleGrid,
                             [&] { return CommandState(view.IsIdle(), state.screens.front().grid); });
    view.HandleDisplayChange(
        GraphCmd::GroupManager, [&state] { state.groupManagerShown = !state.groupManagerShown; },
        [&] { return CommandState(HasChannelGroups(state.project) && !view.IsBlocked(), state.groupManagerShown); });
}

void AddCounts(GraphView& view)
{
    GraphState& state = view.State();
    for (const MarkerDensity& density : MarkerDensities) {
        view.HandleDisplayChange(
            density.id, [&] { state.markerSpacing = density.spacing; },
            [&] { return CommandState(!view.IsBlocked(), state.markerSpacing == density.spacing); });
    }
    for (int count = 1; count <= MaxGraphScreens; ++count) {
        const auto setScreenCount = [&state, count] {
            state.screenCount = count;
            state.updateFlags.Set({GraphUpdate::Channels, GraphUpdate::KeepGroups});
        };
        view.HandleDisplayChange(GraphCmd::OneScreen + count - 1, setScreenCount,
                                 [&, count] { return CommandState(!view.IsBlocked(), state.screenCount == count); });
    }
    for (int count = 1; count <= MaxValueAxes; ++count) {
        const auto setAxisCount = [&state, count] {
            for (GraphScreen& screen : state.screens)
                screen.axisCount = count;
        };
        view.HandleDisplayChange(GraphCmd::AxisCounts[count - 1], setAxisCount, [&, count] {
            return CommandState(view.IsIdle() && count <= std::max(state.channelCount, 1),
                                state.screens.front().axisCount == count);
        });
    }
}

bool NeedsEveryScan(const CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    const MathStateSet& math = project.math.prepared;
    return !math.means.empty() || !math.integrals.empty() || !math.differences.empty();
}

void ToggleFastDisplay(GraphView& view)
{
    GraphState& state = view.State();
    if (!state.Has(FastDisplay) && NeedsEveryScan(state.project) &&
        AskQuestion(text::FastDisplayWarning) != REQ_CONFIRMED)
        return;
    state.displayFlags.Toggle(FastDisplay);
    view.UpdateTitle();
    view.RedrawScreens();
}

void EditHeadlines(GraphView& view)
{
    GraphInfoBar& bar = view.State().infoBar;
    DialogWindowSettings dialog;
    dialog.titleBarText = view.Frame()->customTitle;
    dialog.infoBarText = bar.text;
    dialog.headFont = bar.font;
    dialog.textColor = bar.textColor;
    dialog.backgroundColor = bar.backColor;
    if (dialog.DoModal() != IdOk)
        return;
    view.Frame()->customTitle = dialog.titleBarText;
    bar = {dialog.infoBarText, dialog.headFont, dialog.textColor, dialog.backgroundColor};
    view.UpdateTitle();
    view.RedrawScreens();
}

void EditProperties(GraphView& view)
{
    GraphPropertySheet sheet(view.State());
    if (sheet.DoModal() != IdOk)
        return;
    sheet.ApplyTo(view.State());
    view.RedrawScreens();
}

} // namespace

void EditChannelDisplay(GraphView& view, int screen, int channelNumber)
{
    GraphState& state = view.State();
    std::vector<TrendChannelDisplayInfo> styles;
    for (const Channel& channel : state.project.channels)
        styles.push_back(ChannelStyle(state, channel));
    const std::vector<int> shown = BitsToIntList(ShownChannels(state, screen), state.channelCount, 1);
    if (!OpenChannelSheet(&view, state.project, styles, shown, channelNumber))
        return;
    state.channelStyles = std::move(styles);
    ResetValueAxes(state);
    view.RedrawScreens();
}

void AddDisplayCommands(GraphView& view)
{
    GraphState& state = view.State();
    AddDisplayTypes(view);
    AddSwitches(view);
    AddCounts(view);
    view.Handle(
        GraphCmd::FastDisplay, [&view] { ToggleFastDisplay(view); },
        [&state] { return CommandState(!state.redrawBusy, state.Has(FastDisplay)); });
    view.Handle(
        GraphCmd::Headlines, [&view] { EditHeadlines(view); }, [&view] { return view.IsIdle() && view.Frame(); });
    view.Handle(
        GraphCmd::Properties, [&view] { EditProperties(view); }, [&view] { return !view.IsBlocked(); });
}
