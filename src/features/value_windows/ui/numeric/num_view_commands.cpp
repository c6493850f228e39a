#include "features/value_windows/ui/numeric/num_view.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/dataops/deleting/record_deletion.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/windows/window_channels.h"
#include "engine/settings/users/user_access.h"
#include "features/value_windows/ui/numeric/num_print_dialog.h"
#include "features/value_windows/ui/numeric/texts.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/dialogs/font_choice.h"

#include <QScopedValueRollback>

namespace {

std::vector<MenuItem> OptionsMenu()
{
    using enum NumView::Command;
    return {{UpdateData, "Update data"},
            {JumpTo, "&Jump to"},
            MenuItem::Separator(),
            {RelativeTime, "&Relative time"},
            {RelativeHours, "Relative hours"},
            MenuItem::Popup("Header", {{HeaderNumber, "Consecutive number"},
                                       {HeaderUnit, "Unit"},
                                       {HeaderTag, "Tag"},
                                       {HeaderComment, "Comment"},
                                       {HeaderChannelName, "Channel name"},
                                       {HeaderDevice, "Device"}}),
            MenuItem::Separator(),
            {Print, "&Print"},
            {Font, "&Font"},
            {RestoreToolBar, "Restore toolbar"},
            {ShowGroups, "&Group manager"},
            MenuItem::Separator(),
            {Cmd::Help, "&Help"}};
}

/// Of the selected ones among these rows.
std::optional<TimeRange> MarkedTimes(const std::vector<NumRow>& rows, const std::optional<RecordSpan>& selection)
{
    std::optional<TimeRange> times;
    for (const NumRow& row : rows) {
        if (!row.valid || !selection || !selection->Contains(row.record))
            continue;
        const TimeRange before = times.value_or(TimeRange{row.time, row.time});
        times = {std::min(before.first, row.time), std::max(before.last, row.time)};
    }
    return times;
}

} // namespace

void NumView::Handle(CommandId id, CommandHandler handler, CommandRule rule)
{
    const auto run = [this, handler] {
        const FrameHold hold(*ParentFrame());
        handler();
    };
    Commands().Handle(id, run, std::move(rule));
}

void NumView::AddCommands()
{
    Handle(UpdateData, [this] { OnUpdateData(); });
    Handle(
        JumpTo, [this] { OnJumpTo(); }, [this] { return !m_table.look.relativeHours; });
    Handle(
        Print, [this] { OnPrint(); }, [this] { return CheckUserRight(Right::ExportPrint, &m_project); });
    Handle(
        DeleteRows, [this] { OnDeleteRows(); }, [this] { return MayDelete(); });
    Handle(RestoreToolBar, [] { TheCommandRegistry().Execute(Cmd::RestoreMainToolBar); });
    Handle(Cmd::Help, [] { OpenManualAtTopic(text::NumericWindowTopic.id); });
    const auto step = [this](CommandId id, AutoFileStep where) {
        Handle(
            id, [this, where] { ShowAutoFile(where); },
            [this, where] { return m_autoFiles.CanStep(where, m_table.records.Source().file) && HasViewRight(); });
    };
    step(FirstFile, AutoFileStep::First);
    step(PreviousFile, AutoFileStep::Previous);
    step(NextFile, AutoFileStep::Next);
    step(LastFile, AutoFileStep::Last);
    AddLookCommands();
    Commands().optionsMenu = OptionsMenu();
}

void NumView::AddLookCommands()
{
    const auto timeMode = [this](CommandId id, bool& mode, bool& other) {
        const auto toggle = [this, &mode, &other] {
            mode = !mode;
            other &= !mode;
            update();
        };
        Handle(id, toggle, [this, &mode] { return CommandState(HasViewRight() && !HasRelativeTimeBase(), mode); });
    };
    timeMode(RelativeTime, m_table.look.relativeTime, m_table.look.relativeHours);
    timeMode(RelativeHours, m_table.look.relativeHours, m_table.look.relativeTime);

    const auto header = [this](CommandId id, NumHeader line) {
        const auto toggle = [this, line] {
            m_table.look.headers.Assign(line, !m_table.look.headers.Has(line));
            Redraw();
        };
        Handle(id, toggle, [this, line] { return CommandState(true, m_table.look.headers.Has(line)); });
    };
    header(HeaderNumber, NumHeader::Number);
    header(HeaderUnit, NumHeader::Unit);
    header(HeaderTag, NumHeader::Tag);
    header(HeaderComment, NumHeader::Comment);
    header(HeaderChannelName, NumHeader::ChannelName);
    header(HeaderDevice, NumHeader::Device);

    Handle(Font, [this] { OnFont(); });
    const auto toggleGroups = [this] {
        m_groupsShown = !m_groupsShown;
        Redraw();
    };
    Handle(ShowGroups, toggleGroups, [this] { return CommandState(m_tree && HasViewRight(), m_groupsShown); });
}

bool NumView::HasRelativeTimeBase() const
{
    return m_project.settings.format.indexType == IndexType::Relative;
}

void NumView::OnUpdateData()
{
    m_table.records.ExtendRange();
    if (!m_table.records.Update())
        return;
    m_firstRow = m_table.records.Count();
    Redraw();
}

void NumView::OnJumpTo()
{
    const TimeRange times = m_table.records.Times();
    const bool asDuration = m_table.look.relativeTime && !HasRelativeTimeBase();
    const double offset = asDuration ? FromRelativeTime(0, times.first) : HasRelativeTimeBase() ? times.first : 0;
    const auto answer = EditTimeRange({.from = times.first - offset,
                                       .to = times.last - offset,
                                       .options = {.type = static_cast<TimeDialogType>(GetTimeResolution(m_project)),
                                                   .relative = asDuration,
                                                   .flags = TimeDialogFlag::SinglePoint}});
    if (!answer)
        return;
    m_firstRow = m_table.records.FindRecord(std::min(answer->from + offset, times.last));
    Redraw();
}

void NumView::OnFont()
{
    if (!ChooseFontAndColor(m_table.look.font, m_table.look.textColor))
        return;
    m_table.look.pointSize = TenthsOfPoints(m_table.look.font, logicalDpiY());
    Redraw();
}

void NumView::OnPrint()
{
    std::vector<NumRow> rows = m_page.rows;
    // The page may show only a part of the selection.
    if (MarkedTimes(rows, m_table.selection))
        std::ranges::copy(SelectionEnds(), std::back_inserter(rows));
    EditedChannels channels(m_project);
    NumPrintDialog dialog(m_project,
                          {MarkedTimes(rows, m_table.selection).value_or(m_table.records.Times()), m_channels});
    if (dialog.DoModal() != IdOk || ParentFrame()->IsClosed())
        return;
    NumPrintJob job = dialog.Job();
    if (const auto renumber = channels.TakeRenumbering())
        RenumberPositions(job.positions, *renumber);
    if (job.positions.empty())
        ShowMessage(text::ZelkServiceMessage, text::NoChannelsSelected);
    else
        PrintNumTable(m_table, job, m_printLayout);
}

bool NumView::MayDelete() const
{
    return !m_closing && !m_table.records.Source().range && !IsRunningAnywhere(m_project) &&
           CheckUserRight(Right::DeleteProjectData, &m_project);
}

bool NumView::SelectionStillFits()
{
    if (!m_table.selection)
        return true;
    const auto rows = m_table.records.ReadRows({m_firstClicked.record, 1}, {});
    return rows && !rows->empty() && rows->front().time == m_firstClicked.time;
}

std::vector<NumRow> NumView::SelectionEnds()
{
    std::vector<NumRow> ends;
    if (const std::optional<RecordSpan> span = m_table.selection) {
        // One by one, as there may be millions of rows between them.
        for (const std::int64_t record : {span->first, span->Last()})
            std::ranges::copy(m_table.records.ReadRows({record, 1}, {}).value_or(std::vector<NumRow>()),
                              std::back_inserter(ends));
    }
    return ends;
}

QString NumView::DeletionQuestion()
{
    const NumSource& source = m_table.records.Source();
    if (source.isReferenceFile)
        return LoadResourceText(text::DeleteItemsQuestion);
    if (const std::vector<NumRow> ends = SelectionEnds(); !ends.empty())
        return Format(text::DeleteRangeQuestion, m_table.TimeText(ends.front(), m_page.origin),
                      m_table.TimeText(ends.back(), m_page.origin));
    return Format(text::DeleteProjectDataQuestion, GetFileBaseName(source.file));
}

void NumView::OnDeleteRows()
{
    const NumSource source = m_table.records.Source();
    const std::optional<RecordSpan> rows = m_table.selection;
    const int changes = m_dataChanges;
    if (AskQuestion(text::ZelkMessage, DeletionQuestion()) != REQ_CONFIRMED || ParentFrame()->IsClosed())
        return;
    // The program went on while the question was open, and the numbers may now mean other records.
    if (changes != m_dataChanges || !MayDelete() || !SelectionStillFits()) {
        OnUpdate(ProjectViewHint::RecordedDataChanged);
        return ShowMessage(text::ZelkServiceMessage, text::OperationFailed);
    }

    const QScopedValueRollback deleting(m_deleting, true);
    if (rows ? DeleteRecords(m_project, source.file, rows->first, rows->Last())
             : DeleteAllRecords(m_project, source.file))
        OnUpdate(ProjectViewHint::RecordedDataChanged);
}

void NumView::ShowAutoFile(AutoFileStep step)
{
    const std::optional<QString> file = m_autoFiles.Step(step, m_table.records.Source().file);
    if (!file)
        return;
    m_table.records = NumRecords(m_project, {.file = *file});
    m_selector.Clear();
    m_firstRow = 0;
    Redraw();
    UpdateTitle();
}
