#include "features/acquisition_manager/ui/message_window.h"

#include "common/connector.h"
#include "common/strings/string_helpers.h"
#include "common/system/manual.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/texts.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "features/acquisition_manager/ui/texts.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/lists/list_marking.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/texts.h"

#include <QScopedValueRollback>
#include <QScrollBar>

namespace {

constexpr int TimeColumn = 0;
constexpr QSize WindowSize(880, 400);

class MsgFrame : public MDIFrame {
public:
    Flags<FrameLock> Locks() const override
    {
        return CheckUserRight(Right::MessageWindow) ? MDIFrame::Locks()
                                                    : Flags<FrameLock>{FrameLock::Move, FrameLock::Resize};
    }

    QSize sizeHint() const override { return WindowSize; }
};

bool HasUnconnectedServer()
{
    const auto settings = Settings();
    for (int server = 0; server < RemoteServerCount; ++server) {
        if (settings->remote.connections[server].enabled && !Connected<RemoteClient>().IsServerConnected(server))
            return true;
    }
    return false;
}

QRect FirstPlacement()
{
    return QRect({}, WindowSize) & TheMDIClient()->viewport()->rect();
}

/// False when the window is not to open.
bool ConnectServersForMessages()
{
    if (!IsServiceClient() && IsDataAcquisitionServer() && HasUnconnectedServer()) {
        const RequestResult answer =
            ShowRequestDialog(text::ZelkMessage, text::ConnectForMessagesQuestion, text::Yes, text::No);
        if (answer != REQ_YES)
            return answer != REQ_CANCEL;
    }
    Connected<RemoteClient>().ZClientConnectServers();
    return true;
}

} // namespace

MsgView::MsgView() : XListView(WindowKind::Messages)
{
    DefineViewCommand(MarkLines, "Mark lines", NamedIcon("edit-select-all"));
    DefineViewCommand(DeleteAll, "Deletes all messages", LoadIcon(Icon::Delete));
    DefineViewCommand(Filter, "Search / filter", LoadIcon(Icon::Filter));
    HandleListOutput(*this);
    Commands().Handle(
        MarkLines, [this] { OnMarkLines(); }, [this] { return List().GetItemCount() > 0; });
    Commands().Handle(
        DeleteAll, [this] { OnDeleteAll(); },
        [this] { return !m_messages.empty() && CheckUserRight(Right::RemoveMessageFile); });
    Commands().Handle(
        Filter, [this] { OnFilter(); }, [this] { return !m_messages.empty(); });
    Commands().Handle(
        Cmd::Help, [] { OpenManualAtTopic(text::TopicMessageWindow.id); }, [] { return true; });
}

void MsgView::OnInitialUpdate()
{
    XListView::OnInitialUpdate();
    List().AddColumn(LoadResourceText(text::MessageTimeColumn), 150);
    List().AddColumn(LoadResourceText(text::Message), 300);
    List().AddColumn(LoadResourceText(text::MessageDetailColumn), 400);
    Refresh();
}

void MsgView::Refresh()
{
    const int scrolled = List().verticalScrollBar()->value();
    KeptSelection selection(List());
    List().DeleteAllRowsAndData();
    m_messages = TheMessageLog().Messages();
    for (std::int64_t index = 0; index < std::ssize(m_messages); ++index) {
        const MessageTexts shown = FormatMessage(m_messages[index]);
        if (MatchFilterExpression(m_filter, {shown.time.trimmed(), shown.kind.trimmed(), shown.text.trimmed()}))
            List().SetRowData(List().AddRow({shown.time, shown.kind, shown.text}), index);
    }
    SortByTime();
    selection.Restore(List());
    List().verticalScrollBar()->setValue(scrolled);
}

void MsgView::SortByTime()
{
    const bool newestFirst = LastSettings()->sortModes.messageWindow != 0;
    List().SetHeaderBitmap(TimeColumn, newestFirst ? HeaderBitmap::SortDescending : HeaderBitmap::SortAscending);
    const auto key = [this](const ListRow& row) { return std::pair(m_messages[row.rowData].time, row.rowData); };
    List().SortRows([key, newestFirst](const ListRow& first, const ListRow& second) {
        return newestFirst ? key(second) < key(first) : key(first) < key(second);
    });
}

bool MsgView::OnListColumnClick(int column)
{
    if (column == TimeColumn) {
        ChangeLastSettings(
            [](LastSettingsInfo& last) { last.sortModes.messageWindow = !last.sortModes.messageWindow; });
        SortByTime();
    }
    return false;
}

void MsgView::OnMarkLines()
{
    MarkTimeSpan(List(), {m_messages.front().time, m_messages.back().time},
                 [this](int row) { return m_messages[List().GetRowData(row)].time; });
}

void MsgView::OnDeleteAll()
{
    const QPointer<MsgView> alive(this);
    if (AskQuestion(text::DeleteAllMessagesQuestion) != REQ_CONFIRMED)
        return;
    TheMessageLog().DeleteAll();
    if (alive)
        Refresh();
}

void MsgView::OnFilter()
{
    const QPointer<MsgView> alive(this);
    if (const auto filter = AskFilterText(); filter && alive) {
        m_filter = *filter;
        List().selectionModel()->clear();
        Refresh();
    }
}

MsgView* FindMessageWindow()
{
    return FindOpenView<MsgView>();
}

std::unique_ptr<MDIFrame> MakeMessageWindow()
{
    static bool opening = false;
    if (opening || IsServiceMode() || !TheMDIClient())
        return nullptr;
    if (const MsgView* open = FindMessageWindow()) {
        if (open->ParentFrame()->isMinimized())
            open->ParentFrame()->showNormal();
        TheMDIClient()->ActivateFrame(*open->ParentFrame());
        return nullptr;
    }
    const QScopedValueRollback<bool> inProgress(opening, true);
    if (!TheDAManager().IsResuming() && !ConnectServersForMessages())
        return nullptr;
    return FrameWithToolBar(std::make_unique<MsgFrame>(), LoadResourceText(text::MessageMailOrigin),
                            std::make_unique<MsgView>(),
                            {{MsgView::MarkLines},
                             {ExportListCommand},
                             {MsgView::DeleteAll},
                             {MsgView::Filter},
                             MenuItem::Separator(),
                             {PrintListCommand},
                             {Cmd::Help}});
}

MDIFrame* OpenMessageWindow(const std::optional<QRect>& placement)
{
    const bool maximised = !placement && GetActiveChildMaximizeStyle().testFlag(Qt::WindowMaximized);
    if (std::unique_ptr<MDIFrame> made = MakeMessageWindow()) {
        MDIFrame* frame = TheMDIClient()->AddFrame(std::move(made), placement.value_or(FirstPlacement()));
        if (maximised)
            frame->showMaximized();
    }
    return FindMessageWindow() ? FindMessageWindow()->ParentFrame() : nullptr;
}
