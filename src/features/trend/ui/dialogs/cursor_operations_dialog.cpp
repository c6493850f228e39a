#include "features/trend/ui/dialogs/cursor_operations_dialog.h"

#include "common/connector.h"
#include "engine/hooks/data_export.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/save_target.h"
#include "engine/settings/users/user_access.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_state.h"
#include "features/trend/texts.h"
#include "toolkit/frames/window_registry.h"

namespace {

constexpr int IdRangeGroup = 2599;

} // namespace

using enum CursorOperation;

CODialog::CODialog(const GraphState& state, bool hasCursorWindow)
    : XDialog("Cursor operations", nullptr, DialogButtons::Ok), drawLine(state.Has(GraphDisplayFlag::CursorLine))
{
    SetHelpContext(text::TrendTopic(state.online).id);
    const SaveTarget& saving = state.project.saving;
    const bool cursor2 = state.cursors[1].on && !state.dafEditMode;
    Form columns = Body().Row();
    const Form left = columns.Column();
    const Form right = columns.Column();
    AddOperation(left, AllCursorsOff, "All cursors off", true);
    AddOperation(right, Cursor2Off, "Cursor 2 off", cursor2);
    AddOperation(left, CenterCursor1, "Center cursor 1", true);
    AddOperation(right, CenterCursor2, "Center cursor 2", cursor2);
    AddOperation(left, CursorWindow, "Multi channel cursor window", !hasCursorWindow);
    AddOperation(right, ChannelEvents, "Channel events", !saving.underMaintenance && !saving.inAlternativeFolder);
    AddRangeOperations(state);
    Body().Check(IdDrawLine, "Draw line between cursors", drawLine);
}

void CODialog::AddRangeOperations(const GraphState& state)
{
    CProject& project = state.project;
    const bool cursor2 = state.cursors[1].on;
    const auto may = [&](Right right) {
        return cursor2 && !state.compareMode && !state.dafEditMode && CheckUserRight(right, &project);
    };
    const bool mayExport = may(Right::ExportPrint) && IsConnected<DataExport>();
    const auto [from, to] = std::minmax(state.cursors[0].time, state.cursors[1].time);
    const bool mayDelete =
        may(Right::DeleteProjectData) && project.HasRecordedData() && !TouchesFileBeingRecorded(state, {from, to});

    Form group = Body().Group("Operations between cursors:", IdRangeGroup);
    Form columns = group.Row();
    const Form left = columns.Column();
    const Form right = columns.Column();
    AddOperation(left, CopyData, "Copy project data", may(Right::CopyProjectWithData));
    AddOperation(right, ExportData, "Export data", mayExport);
    AddOperation(left, DeleteData, "Delete project data", mayDelete);
    AddOperation(right, ExportLimitExceedings, "Export limit exceedings", mayExport);
    AddOperation(left, Statistics, "Statistical data",
                 may(Right::Statistic) && TheWindowRegistry().IsRegistered(WindowKind::Statistics));
    AddOperation(right, XZoom, "X-Zoom", cursor2 && !state.dafEditMode);
    if (state.dafEditMode)
        AddOperation(group, SplitTimeZone, "Split time zone",
                     !IsDAFInUse(project, state.dafIndex) && CheckUserRight(Right::DynamicAlarmFileSettings, &project));
    if (const auto button = Connected<PluginHooks>().DLLGetCursorButtonHandling(project, cursor2);
        button && button->handling != 0)
        AddOperation(group, Plugin, button->caption, true);
}

void CODialog::AddOperation(Form form, CursorOperation operation, const QString& caption, bool enabled)
{
    constexpr int ButtonWidth = 220;
    const int id = static_cast<int>(operation);
    const auto button = form.Button(id, caption, [this, id] {
        SaveFields();
        EndDialog(id);
    });
    button.SetEnabled(enabled)->setMinimumWidth(ButtonWidth);
}
