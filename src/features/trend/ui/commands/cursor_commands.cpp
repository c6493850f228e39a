#include "common/connector.h"
#include "common/files/paths.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/hooks/data_export.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/dialogs/channel_event_dialog.h"
#include "features/trend/ui/dialogs/cursor_operations_dialog.h"
#include "features/trend/ui/window/graph_view.h"
#include "workbench/main/window_openers.h"

#include <QScopedValueRollback>
#include <algorithm>

namespace {

constexpr QRect CursorWindowPlace{0, 0, 700, 220};

void ChooseCursorChannel(GraphView& view, int index)
{
    GraphState& state = view.State();
    const GraphCursor& cursor = state.cursors[index];
    const BitBuffer shown = ShownChannels(state);
    if (BitsToIntList(shown, state.channelCount).empty())
        return;
    if (const Channel* channel = SelectChannels(state.project, {}, shown, cursor.on ? cursor.channel : 1))
        SwitchCursorOn(state, index, channel->number);
    view.RedrawCursors();
}

/// Empty where the window runs over several files.
QString ShownFile(const GraphState& state)
{
    return state.timeRangeMode == 0 ? state.currentFile : QString();
}

/// Indexes into the project's list of automatic files.
std::vector<int> AutoFilesTouched(const CProject& project, TimeRange range)
{
    const auto overlaps = [range](TimeRange times, double margin) {
        return times.first - margin <= range.last && times.last + margin >= range.first;
    };
    const std::vector<AFInfo> files = CopyAutoFileList(project);
    std::vector<int> touched;
    for (int index = 0; index < std::ssize(files); ++index) {
        const TimeRange ends{files[index].firstTime, files[index].lastTime};
        if (overlaps(ends, 0) ||
            (overlaps(ends, RepeatedSeconds) && overlaps(WidenBySetBacks(project, files[index].path, ends), 0)))
            touched.push_back(index);
    }
    return touched;
}

QString AutoFilePath(const CProject& project, int index)
{
    const std::scoped_lock lock(AutoFileListLock());
    return project.autoFiles.list.at(index).path;
}

/// The project deletes from the file that it reads, which need not be one that the window shows.
void DeleteFromShownFiles(const GraphState& state, TimeRange range)
{
    CProject& project = state.project;
    if (!project.settings.autoFile.IsOn()) {
        DeleteDataRange(project, range);
        return;
    }
    QStringList paths;
    for (const int index : AutoFilesTouched(project, range))
        paths << AutoFilePath(project, index);
    if (!ShownFile(state).isEmpty())
        paths = QStringList{ShownFile(state)};
    const auto select = [&project](const QString& path) {
        const int index = FindAutoFile(project, GetFileTitleAfterTilde(path, false));
        return index >= 0 && SelectAutoFile(project, index, true);
    };
    const QString readBefore = project.files.dataFile;
    QStringList done;
    for (const QString& path : paths) {
        if (!select(path) || !DeleteDataRange(project, range))
            break;
        done += GetFileNameOfPath(path);
    }
    if (!done.isEmpty() && done.size() < paths.size())
        ServiceMessageText("The data between the cursors were deleted only in " + done.join(", "));
    select(readBefore);
    UpdateDataFileInfo(project);
}

void DeleteBetweenCursors(GraphView& view, TimeRange range)
{
    GraphState& state = view.State();
    if (range.first <= state.startTime && range.last >= state.endTime) {
        ServiceMessage(text::CursorsCoverAllData);
        return;
    }
    if (AskQuestion(text::DeleteBetweenCursors) != REQ_CONFIRMED)
        return;
    // The measurement may have started while the question was open.
    if (TouchesFileBeingRecorded(state, range))
        return ServiceMessage(text::OperationFailed);
    const QScopedValueRollback keep(view.keepCursors, true);
    view.ReleaseDataFiles();
    DeleteFromShownFiles(state, range);
    UpdateGraphData(state);
    view.RedrawScreens();
}

void SplitTimeZone(GraphView& view)
{
    GraphState& state = view.State();
    if (IsDAFInUse(state.project, state.dafIndex))
        return;
    if (const auto added = SplitDAFZone(state.project, state.dafIndex, state.cursors[0].time - state.startTime)) {
        view.RedrawScreens();
        EditDAFZones(view, std::max(*added - 1, 0));
    }
}

void RunCursorOperation(GraphView& view, CursorOperation operation)
{
    GraphState& state = view.State();
    CProject& project = state.project;
    const auto [from, to] = std::minmax(state.cursors[0].time, state.cursors[1].time);
    const TimeRange range{from, to};
    switch (operation) {
    case CursorOperation::AllCursorsOff:
        return AllCursorsOff(state);
    case CursorOperation::Cursor2Off:
        return SwitchCursorOff(state, 1);
    case CursorOperation::CenterCursor1:
    case CursorOperation::CenterCursor2:
        CenterCursor(state, operation == CursorOperation::CenterCursor1 ? 0 : 1);
        return;
    case CursorOperation::CopyData:
        ExtractDataRange(state.project, {.data = ExtractedData::Range, .range = range, .dataFile = ShownFile(state)});
        return;
    case CursorOperation::Statistics:
        OpenStatisticsWindow(
            project, {.range = range, .dataFile = ShownFile(state), .readProjectFiles = ShownFile(state).isEmpty()},
            WindowReuse::AlwaysNew);
        return;
    case CursorOperation::ExportData:
        return Connected<DataExport>().ExportRange(project, range, ShownFile(state));
    case CursorOperation::ExportLimitExceedings:
        return Connected<DataExport>().ExportLimitExceedingsInRange(project, range, ShownFile(state));
    case CursorOperation::XZoom:
        SetVisibleRange(state, {TimeToAxis(state, from), TimeToAxis(state, to)});
        return view.RedrawScreens();
    case CursorOperation::DeleteData:
        return DeleteBetweenCursors(view, range);
    case CursorOperation::SplitTimeZone:
        return SplitTimeZone(view);
    case CursorOperation::CursorWindow:
        return view.OpenCursorWindow(CursorWindowPlace);
    case CursorOperation::ChannelEvents:
        return EditChannelEvents(view);
    case CursorOperation::Plugin:
        return Connected<PluginHooks>().DLLCursorButton(project, 0, from, to);
    case CursorOperation::None:
    case CursorOperation::Cancelled:
        return;
    }
}

void CursorOperations(GraphView& view)
{
    CloseCursorReaders(view.State());
    CODialog dialog(view.State(), view.CursorWindow() != nullptr);
    const CursorOperation operation = dialog.Ask();
    if (operation != CursorOperation::Cancelled)
        view.State().displayFlags.Assign(GraphDisplayFlag::CursorLine, dialog.drawLine);
    RunCursorOperation(view, operation);
    view.RedrawCursors();
}

void SetCursorToEvent(GraphView& view, int index, int channelNumber, TimeValue time)
{
    GraphState& state = view.State();
    if (!state.HasTimeAxis())
        return;
    if (TimeRange range{time, time}; !state.online && SelectAutoFileForRange(state, range))
        view.OnFileChanged();
    const double margin = ChannelEventDialog::ScansAroundCursor() * state.project.settings.interval.seconds;
    SetVisibleRange(state, {TimeToAxis(state, time - margin), TimeToAxis(state, time + margin)});
    const GraphCursor& cursor = state.cursors[index];
    if (!state.online)
        SwitchCursorOn(state, index, cursor.on ? cursor.channel : channelNumber, time);
}

} // namespace

void EditChannelEvents(GraphView& view, int channelNumber, TimeValue time)
{
    GraphState& state = view.State();
    CloseCursorReaders(state);
    const std::unique_ptr<ChannelEventEdit> edit = ChannelEventEdit::Begin(state.project);
    if (!edit)
        return;
    std::optional<ChannelEventRef> preselected;
    if (ChannelEventInfo* event = FindChannelEvent(state.project, channelNumber, time))
        preselected = edit->RefOf({{}, channelNumber, event});

    ChannelEventDialog dialog(*edit, state, preselected);
    int result = dialog.DoModal();
    while (result != IdCancel && !edit->Commit())
        result = dialog.DoModal();
    const ChannelEventInfo* chosen = edit->Find(dialog.Current());
    if (result != IdCancel && result != IdOk && chosen) {
        SetCursorToEvent(view, result == ChannelEventDialog::IdSetCursor1 ? 0 : 1, dialog.Current().channelNumber,
                         chosen->time);
    }
    view.RedrawScreens();
}

void AddCursorCommands(GraphView& view)
{
    GraphState& state = view.State();
    const auto isOn = [&state](int index) {
        return [&state, index] { return state.cursors[index].on && !state.redrawBusy; };
    };
    const auto addMove = [&](CommandId id, int index, std::function<void()> move) {
        const auto handler = [&view, move] {
            move();
            view.RedrawCursors();
        };
        view.Handle(id, handler, isOn(index));
    };
    view.Handle(
        GraphCmd::Cursor1, [&view] { ChooseCursorChannel(view, 0); },
        [&] { return view.IsIdle() && state.HasTimeAxis() && !state.online; });
    view.Handle(
        GraphCmd::Cursor2, [&view] { ChooseCursorChannel(view, 1); }, isOn(0));
    for (const int index : {0, 1}) {
        for (const CursorMove move :
             {CursorMove::Left, CursorMove::JumpLeft, CursorMove::JumpRight, CursorMove::Right}) {
            addMove(GraphCmd::CursorMoves[index][static_cast<int>(move)], index,
                    [&state, index, move] { MoveCursor(state, index, move); });
        }
        addMove(index == 0 ? GraphCmd::CenterCursor1 : GraphCmd::CenterCursor2, index,
                [&state, index] { CenterCursor(state, index); });
    }
    view.Handle(
        GraphCmd::CursorOperations, [&view] { CursorOperations(view); }, isOn(0));
    view.Handle(
        GraphCmd::ChannelEvents, [&view] { EditChannelEvents(view); }, [&view] { return !view.IsBlocked(); });
}
