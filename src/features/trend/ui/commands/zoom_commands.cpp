#include "common/prompts.h"
#include "common/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/scan/time_base.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/dialogs/time_dialog.h"

#include <cmath>

namespace {

constexpr double HourHundredths = 100;

void AskHours(GraphState& state)
{
    TimeDialog3 dialog;
    dialog.endValue = std::floor((state.endTime - state.startTime) / SecondsPerHour * HourHundredths) / HourHundredths;
    if (dialog.DoModal() == IdOk)
        ZoomToHours(state, dialog.startValue, dialog.endValue);
}

TimeRange OfferedTimes(const GraphState& state)
{
    const bool ofProject = state.timeRangeMode == 0 && !state.online && state.displayType == DisplayType::AbsoluteTime;
    const TimeRange recorded = RecordedRange(state.project, true);
    return ofProject && recorded.last != 0 ? recorded : TimeRange{state.startTime, state.endTime};
}

void AskTimes(GraphState& state)
{
    const TimeDialogOptions options{.type = static_cast<TimeDialogType>(GetTimeResolution(state.project)),
                                    .relative = state.displayType == DisplayType::RelativeTime,
                                    .flags = TimeDialogFlag::ExclusiveEnd};
    const bool plain = options.type == TimeDialogType::PlainSeconds;
    const auto shown = [&](TimeValue time) { return plain ? time - state.startTime : TimeToAxis(state, time); };
    const auto meant = [&](double value) { return plain ? value + state.startTime : AxisToTime(state, value); };
    const TimeRange offered = plain ? TimeRange{state.startTime, state.endTime} : OfferedTimes(state);
    if (const auto range = EditTimeRange({shown(offered.first), shown(offered.last), options}))
        ZoomToTimes(state, {meant(range->from), meant(range->to)});
}

void StepXZoom(GraphView& view, ZoomDirection direction)
{
    GraphState& state = view.State();
    const bool allOfHistory = state.showHistory && VisibleRange(state).Span() >= state.historyRange.Span();
    view.RedrawIf(!(direction == ZoomDirection::Out && allOfHistory) && XZoomStep(state, direction));
}

} // namespace

void ManualXZoom(GraphView& view)
{
    GraphState& state = view.State();
    if (!state.HasTimeAxis())
        return;
    const QString fileBefore = state.currentFile;
    const AxisRange before = VisibleRange(state);
    if (state.displayType == DisplayType::RelativeHours)
        AskHours(state);
    else
        AskTimes(state);
    if (state.currentFile != fileBefore)
        view.OnFileChanged();
    view.RedrawIf(VisibleRange(state) != before);
}

void ResetZoomAsking(GraphView& view)
{
    GraphState& state = view.State();
    RequestResult answer = REQ_YES;
    if (HasDefaultRange(state)) {
        answer = ShowRequestDialog(text::ZelkMessage, text::SelectResetRange,
                                   state.online ? text::ResetToTotalBuffer : text::ResetToTotalFile,
                                   text::ResetToDefaultRange);
    }
    if (answer == REQ_CANCEL)
        return;
    ResetZoom(state, answer == REQ_YES ? ResetRange::Total : ResetRange::Default, view.GivenSection());
    view.RedrawScreens();
}

void AddZoomCommands(GraphView& view)
{
    GraphState& state = view.State();
    ZoomHistory& history = view.Zooms();
    const auto free = [&view] { return !view.IsBlocked(); };
    view.Handle(
        GraphCmd::Zoom, [&view] { view.Mouse().ArmZoom(true); }, [&view] { return view.IsIdle(); });
    view.Handle(GraphCmd::Unzoom, [&view] { view.Mouse().ArmZoom(false); });
    view.Handle(
        GraphCmd::XZoom, [&view] { StepXZoom(view, ZoomDirection::In); }, free);
    view.Handle(
        GraphCmd::XUnzoom, [&view] { StepXZoom(view, ZoomDirection::Out); }, free);
    view.Handle(
        GraphCmd::Reset, [&view] { ResetZoomAsking(view); }, free);
    view.Handle(
        GraphCmd::PreviousZoom, [&] { view.RedrawIf(history.PreviousZoom(state)); },
        [&history] { return history.HasPrevious(); });
    view.Handle(
        GraphCmd::NextZoom, [&] { view.RedrawIf(history.NextZoom(state)); }, [&history] { return history.HasNext(); });
    view.HandleDisplayChange(
        GraphCmd::XAutoScale, [&state] { ToggleXAutoScale(state); },
        [&] { return CommandState(!view.IsBlocked(), state.xAutoScale); });
    view.Handle(
        GraphCmd::ManualXZoom, [&view] { ManualXZoom(view); }, [&state] { return state.HasTimeAxis(); });
}
