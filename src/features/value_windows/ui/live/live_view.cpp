#include "features/value_windows/ui/live/live_view.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/daf/daf_streaming.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/tokens/text_tokens.h"
#include "engine/project/windows/window_channels.h"
#include "engine/settings/users/user_access.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/main/docking_bars.h"

#include <QCloseEvent>
#include <QPainter>

namespace {

/// Under which the program log reports a failure.
QByteArray LogName(WindowKind kind, const char* operation)
{
    const char* view = kind == WindowKind::Text ? "TextView" : kind == WindowKind::Bar ? "BarView" : "SoloView";
    return QByteArray(view) + "::" + operation;
}

} // namespace

LiveView::LiveView(WindowKind kind, CProject& project, WindowHeadlines headlines, Text title, Text helpTopic)
    : XView(kind), m_project(project), m_keepAlive(project.shared_from_this()), m_headlines(std::move(headlines)),
      m_title(title), m_channelIds(ChannelIds(project))
{
    SetProject(m_keepAlive);
    Commands().Handle(Cmd::Help, [helpTopic] { OpenManualAtTopic(helpTopic.id); });
}

void LiveView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    if (m_project.IsRemoteView())
        Connected<RemoteClient>().EnsureRemoteProjectSurveillance(m_project);
    Connected<DockingBars>().HideForView();
    UpdateTitle();
}

bool LiveView::HasViewRight() const
{
    return CheckUserRight(Right::OnlineWindows, &m_project);
}

bool LiveView::MayClose()
{
    return HasViewRight() || CheckUserRight(Right::LoadWindowLayout, &m_project);
}

FrameTitle LiveView::StandardTitle() const
{
    FrameTitle title{.windowKind = m_title};
    if (m_project.settings.autoFile.IsOn())
        title.extra = m_project.autoFiles.onlineName;
    return title;
}

void LiveView::UpdateTitle()
{
    FrameTitle title = StandardTitle();
    title.titleTemplate = m_headlines.title;
    ParentFrame()->setWindowTitle(FormatFrameTitle(&m_project, title));
    Connected<FrameHost>().OnUpdateFrameTitle();
}

void LiveView::RunBusy(const std::function<void()>& work)
{
    const FrameHold hold(*ParentFrame());
    work();
    update();
}

void LiveView::Handle(CommandId id, CommandHandler handler, std::function<bool()> checked,
                      std::function<bool()> possible)
{
    Commands().Handle(
        id, [this, handler] { RunBusy(handler); },
        [this, checked, possible] {
            return CommandState(!IsBlocked() && (!possible || possible()),
                                checked ? std::optional(checked()) : std::nullopt);
        });
}

void LiveView::HandleLock(CommandId id, CommandHandler toggle)
{
    Commands().Handle(id, std::move(toggle), [this] { return CommandState(HasViewRight(), IsLocked()); });
}

void LiveView::HandleHeadlines(CommandId id)
{
    Handle(id, [this] { EditHeadlines(); });
}

void LiveView::HandleRestoreToolBar(CommandId id)
{
    Handle(id, [] { TheCommandRegistry().Execute(Cmd::RestoreMainToolBar); });
}

void LiveView::EditHeadlines()
{
    const GraphInfoBar& bar = m_headlines.infoBar;
    DialogWindowSettings dialog;
    dialog.titleBarText = m_headlines.title;
    dialog.infoBarText = bar.text;
    dialog.headFont = bar.font;
    dialog.textColor = bar.textColor;
    dialog.backgroundColor = bar.backColor;
    if (dialog.DoModal() != IdOk)
        return;
    m_headlines = {dialog.titleBarText,
                   {dialog.infoBarText, dialog.headFont, dialog.textColor, dialog.backgroundColor}};
    UpdateTitle();
}

QRect LiveView::DrawInfoBar(QPainter& painter, const QRect& area) const
{
    const GraphInfoBar& bar = m_headlines.infoBar;
    if (bar.text.isEmpty())
        return area;
    const PainterState saved(painter);
    painter.setFont(MakeFont(bar.font));
    const QRect band(area.topLeft(), QSize(area.width(), GetTextHeight(painter)));
    painter.fillRect(band, ToQColor(bar.backColor));
    QString shown = bar.text;
    EvaluateTextTokens(shown, &m_project);
    painter.setPen(ToQColor(bar.textColor));
    TextOutString(painter, band.x() + std::max(0, (band.width() - GetTextWidth(painter, shown)) / 2), band.y(), shown);
    return area.adjusted(0, band.height(), 0, 0);
}

void LiveView::FillBackground(QPainter& painter, const QColor& top) const
{
    FillGradientRect(painter, ToRect(rect()), ToColor(top), ToColor(DialogGradientBottom()), Qt::Vertical);
}

std::optional<HistoryScans> LiveView::NewestScan() const
{
    std::optional<HistoryScans> scan = CopyNewestScan(m_project, ScanHistory::ShortTerm);
    if (scan && scan->channelCount < m_project.channels.Count())
        scan.reset();
    return scan;
}

void LiveView::OnUpdate(Flags<ProjectViewHint> hints)
{
    using enum ProjectViewHint;
    Guarded(LogName(viewKind, "OnUpdate").constData(), [&] {
        if (hints.HasAny({DataChanged, SettingsChanged})) {
            if (const auto renumbering = ::FollowChannels(m_channelIds, m_project)) {
                RenumberChannels(m_headlines, *renumbering);
                FollowChannels(*renumbering);
            }
            m_channelIds = ChannelIds(m_project);
            OnChannelsChanged();
        }
        if (hints.Has(RightsChanged))
            setEnabled(HasViewRight());
        if (hints.HasAny({TitleChanged, NewDataFile, MeasurementStarted}))
            UpdateTitle();
    });
    // A tall scroll bar takes longer to paint than many a table.
    update(hints == NewValues ? QRegion(rect()) - childrenRegion() : QRegion(rect()));
}

void LiveView::OnDraw(QPainter& painter)
{
    Guarded(LogName(viewKind, "OnDraw").constData(), [&] {
        if (const std::optional<HistoryScans> scan = NewestScan())
            DrawScan(painter, *scan);
    });
}

void LiveView::contextMenuEvent(QContextMenuEvent* event)
{
    if (!HasViewRight())
        return;
    RunBusy([&] {
        LoadTitledPopupMenu(Commands().optionsMenu, LoadResourceText(text::Options), &Commands())
            ->exec(event->globalPos());
    });
}

LiveFrame::LiveFrame(std::unique_ptr<LiveView> view, const QIcon& icon) : m_live(*view)
{
    setWindowIcon(view->Project()->IsRemoteView() ? LoadIcon(Icon::Server) : icon);
    SetView(std::move(view));
}

Flags<FrameLock> LiveFrame::Locks() const
{
    return m_live.IsBlocked() ? Flags{FrameLock::Move, FrameLock::Resize} : Flags<FrameLock>();
}

void LiveFrame::closeEvent(QCloseEvent* event)
{
    MDIFrame::closeEvent(event);
    if (event->isAccepted())
        DeleteDAFields(*m_live.Project());
}
