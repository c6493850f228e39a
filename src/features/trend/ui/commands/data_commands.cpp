#include "common/prompts.h"
#include "common/system/manual.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/trend/paint/charts/screen_charts.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/dialogs/compare_dialog.h"
#include "features/trend/ui/dialogs/daf_dialog.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/menus/command_ids.h"
#include "workbench/main/window_openers.h"

namespace {

void AddAutoFileSteps(GraphView& view)
{
    const auto add = [&view](CommandId id, AutoFileStep step) {
        const auto select = [&view, step] {
            if (SelectAutoFile(view.State(), step)) {
                ResetValueAxes(view.State());
                view.OnFileChanged();
            }
        };
        view.Handle(id, select, [&view, step] { return !view.IsBlocked() && CanSelectAutoFile(view.State(), step); });
    };
    add(GraphCmd::FirstAutoFile, AutoFileStep::First);
    add(GraphCmd::PreviousAutoFile, AutoFileStep::Previous);
    add(GraphCmd::NextAutoFile, AutoFileStep::Next);
    add(GraphCmd::LastAutoFile, AutoFileStep::Last);
}

void EditComparison(GraphView& view)
{
    GraphState& state = view.State();
    CompareDialog dialog(state);
    if (dialog.DoModal() != IdOk)
        return;
    // A cursor keeps its place in the picture when it goes over to another file.
    const double shift =
        dialog.compareFiles.empty() ? 0 : dialog.compareFiles[dialog.compareCursorFile].startTime - state.startTime;
    for (GraphCursor& cursor : state.cursors)
        cursor.time += shift;
    state.compareFiles = dialog.compareFiles;
    state.compareCursorFile = dialog.compareCursorFile;
    state.project.settings.referenceFile = dialog.reference;
    view.RedrawScreens();
    SaveConfiguration(state.project);
}

int ChooseDAF(const CProject& project)
{
    QStringList names;
    for (const DAFInfo& file : project.settings.dynamicAlarmFiles)
        names << file.name;
    return names.size() == 1 ? 0 : RunSelectionWindow(names, text::SelectShownDAF);
}

void ToggleDAFLimits(GraphState& state)
{
    const bool show = !state.Has(GraphDisplayFlag::DAFLimits);
    if (show && !state.online && state.dafIndex < 0) {
        state.dafIndex = ChooseDAF(state.project);
        if (state.dafIndex < 0)
            return;
        RememberDAF(state);
        if (!IsDAFInUse(state.project, state.dafIndex))
            LoadDAF(state.project, state.dafIndex);
    }
    state.displayFlags.Assign(GraphDisplayFlag::DAFLimits, show);
}

void AddDAFCommands(GraphView& view)
{
    GraphState& state = view.State();
    view.Handle(
        GraphCmd::DAFConfiguration, [&view] { EditDAFZones(view, 0); },
        [&] { return state.dafEditMode && view.IsIdle(); });
    view.HandleDisplayChange(
        GraphCmd::DAFLimits, [&state] { ToggleDAFLimits(state); },
        [&] {
            const bool hasFile = state.online ? state.dafActive : !state.project.settings.dynamicAlarmFiles.empty();
            return CommandState(view.IsIdle() && !state.IsXY() && hasFile, state.Has(GraphDisplayFlag::DAFLimits));
        });
}

TimeValue LastRecordedTime(const CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    return project.recorded.totalRange.last;
}

void ShowNumericWindow(GraphView& view)
{
    GraphState& state = view.State();
    const TimeValue time = PixelToTime(state, view.Mouse().ContextMenuPos().x);
    if (time > LastRecordedTime(state.project))
        UpdateDataFileInfo(state.project);
    OpenProjectWindow(state.project, WindowKind::Numeric, WindowReuse::AlwaysNew,
                      NumericRequest{.range = VisibleTimes(state), .time = time});
}

void AddWindowCommands(GraphView& view)
{
    GraphState& state = view.State();
    view.HandleDisplayChange(
        GraphCmd::LockWindow, [&view] { view.locked = !view.locked; },
        [&] { return CommandState(!state.online || view.HasViewRight(), view.locked); });
    view.Handle(
        GraphCmd::Stop, [&view] { view.CutRedrawShort(); }, [&state] { return state.redrawBusy; });
    const auto toggleInstantRedraw = [&] {
        state.instantRedraw = !state.instantRedraw;
        view.RedrawIf(state.instantRedraw && std::exchange(state.redrawDeferred, false));
    };
    view.Handle(GraphCmd::InstantRedraw, toggleInstantRedraw,
                [&] { return CommandState(view.IsIdle(), state.instantRedraw); });
    view.Handle(
        GraphCmd::NumericWindow, [&view] { ShowNumericWindow(view); },
        [&] {
            return state.HasTimeAxis() && FindScreenAt(state, view.Mouse().ContextMenuPos()) == 0 &&
                   TheWindowRegistry().IsRegistered(WindowKind::Numeric);
        });
    view.Handle(Cmd::Help, [&state] { OpenManualAtTopic(text::TrendTopic(state.online).id); });
}

} // namespace

void EditDAFZones(GraphView& view, int zone)
{
    GraphState& state = view.State();
    if (!ShownDAF(state))
        return;
    DAFDialog(state.project, state.dafIndex, zone,
              BitsToIntList(state.screens.front().groupSelection, state.channelCount, 1),
              [&view] { view.RedrawScreens(); })
        .DoModal();
}

void AddDataCommands(GraphView& view)
{
    GraphState& state = view.State();
    AddAutoFileSteps(view);
    AddDAFCommands(view);
    AddWindowCommands(view);
    view.Handle(
        GraphCmd::UpdateData, [&] { view.RedrawIf(UpdateGraphData(state)); },
        [&] { return !view.IsBlocked() && !state.online; });
    view.HandleDisplayChange(
        GraphCmd::ShowHistory, [&state] { SetShowHistory(state, !state.showHistory); },
        [&] {
            return CommandState(state.online && !view.IsBlocked() && state.displayType == DisplayType::AbsoluteTime,
                                state.showHistory);
        });
    view.Handle(
        GraphCmd::CompareSettings, [&view] { EditComparison(view); }, [&state] { return state.compareMode; });
}
