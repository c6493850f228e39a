#include "app/frame/main_frame.h"

#include "app/commands/project_closing.h"
#include "app/commands/project_configuration.h"
#include "app/core/application.h"
#include "app/core/documents.h"
#include "app/core/shutdown.h"
#include "app/core/texts.h"
#include "app/frame/frame_menu.h"
#include "app/frame/frame_placement.h"
#include "app/frame/frame_title.h"
#include "app/frame/status_panes.h"
#include "common/connector.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/interfaces/project_explorer.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/users.h"
#include "features/alarms/ui/online/alarm_online_window.h"
#include "features/plc_editor/ui/plc_editor_frame.h"
#include "features/printing/ui/designer/layout_frame.h"
#include "features/remote/modem/ui/modem_feature.h"
#include "features/window_layouts/ui/open_dialogs.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/printing/printers.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_commands.h"
#include "workbench/main/window_openers.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QSessionManager>
#include <QToolBar>

#include <algorithm>

namespace {

constexpr std::chrono::milliseconds DeferredDelay{500};

bool IsAnyViewOpen(std::initializer_list<WindowKind> kinds)
{
    return std::ranges::any_of(AllViews(), [&](const XView* view) {
        return std::ranges::count(kinds, view->viewKind) > 0 && OwnFrameOf(*view);
    });
}

QStringList DroppedProjects(const QMimeData& data)
{
    QStringList files;
    for (const QUrl& url : data.urls()) {
        if (url.toLocalFile().endsWith(".pro", Qt::CaseInsensitive))
            files += url.toLocalFile();
    }
    return files;
}

} // namespace

CMainFrame::CMainFrame()
    : m_menu(new FrameMenu(this)), m_statusBar(new StatusPanes(this)), m_toolBars(*this), m_kioskLock(*this)
{
    setWindowIcon(NamedIcon("zelk"));
    setMenuBar(m_menu);
    setStatusBar(m_statusBar);
    auto* client = new CMDIClient(this);
    SetUpBackground(*client);
    setCentralWidget(client);

    CommandRegistry& registry = TheCommandRegistry();
    registry.AttachTo(*this);
    registry.Application().Handle(Cmd::About, [this] { ShowAbout({}); });
    registry.Application().Handle(Cmd::SupportInfo, [this] { ShowAbout(FindProgramPicture("#support")); });
    connect(&registry, &CommandRegistry::ActiveSetChanged, this, [this] {
        m_projectWindows.NoteActiveView(ActiveXView());
        m_toolBars.FollowActiveView();
    });
    connect(qGuiApp, &QGuiApplication::commitDataRequest, this, &CMainFrame::OnQueryEndSession, Qt::DirectConnection);
    m_statusBar->onMouse = [this](int pane, const QMouseEvent& event) {
        if (event.type() == QEvent::MouseButtonRelease && event.button() == Qt::LeftButton)
            OnPaneClicked(pane);
    };
}

CMainFrame::~CMainFrame()
{
    disconnect(&TheCommandRegistry(), nullptr, this, nullptr);
}

void CMainFrame::DestroyWindows()
{
    qDeleteAll(TheMDIClient()->subWindowList());
}

void CMainFrame::ShowAtStart()
{
    m_menu->UpdateExtrasMenu();
    OnUpdateFrameTitle();
    ShowInStartPlacement(*this);
    // The windows of resumed measurements are placed before the event loop runs, and need the final size.
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
}

/// Not the window as a whole, which would take its dialogs with it.
void CMainFrame::SetInputEnabled(bool enabled)
{
    m_inputEnabled = enabled;
    for (QWidget* part : findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
        if (!part->isWindow() && part != m_statusBar)
            part->setEnabled(enabled);
    }
}

void CMainFrame::OnStarted()
{
    LoadUserToolbarBitmaps();
    setAcceptDrops(true);
    OnUpdateFrameTitle();
}

void CMainFrame::SetKioskLock(bool on)
{
    m_kioskLock.SetKioskLock(on);
}

OpenEditor CMainFrame::FindOpenEditor()
{
    if (IsAnyViewOpen({WindowKind::Configuration}) || IsLayoutDesignerOpen() || IsPlcProgramUnsaved())
        return OpenEditor::Configuration;
    if (Connected<DockingBars>().IsScreenEditorOpen())
        return OpenEditor::ProcessScreen;
    return IsAnyViewOpen({WindowKind::ThermalDevice}) ? OpenEditor::ThermalImage : OpenEditor::None;
}

void CMainFrame::CloseAllViewsAndGlobalWindows()
{
    m_about.Hide();
    // A stop that is forced must not wait for a window's question.
    if (FindOpenEditor() == OpenEditor::None)
        ::CloseAllViewsAndGlobalWindows();
}

void CMainFrame::StoreLastSettings()
{
    StoreFramePlacement(*this);
    m_toolBars.StoreLastSettings();
    Connected<DockingBars>().StoreLastSettings();
    Connected<ProjectExplorer>().StoreLastSettings();
}

void CMainFrame::OnMainTimer(bool fullSecond)
{
    Connected<DockingBars>().OnMainTimer();
    if (IsServiceMode()) // nobody sees its window
        return;
    m_statusBar->OnMainTimer(fullSecond);
    m_menu->OnMainTimer();
    if (fullSecond)
        OnUpdateFrameTitle();
}

void CMainFrame::ShowActiveProjectWindows(bool /*hiddenBefore*/)
{
    m_projectWindows.ShowActiveProjectWindows();
}

void CMainFrame::ShowOnlineAlarmWindow(bool raise)
{
    if (isMinimized()) {
        setWindowState(windowState().setFlag(Qt::WindowMinimized, false) | Qt::WindowMaximized);
        this->raise();
        activateWindow();
    }
    XView* view = FindViewOfKind(nullptr, WindowKind::AlarmOnline);
    if (!view || raise || view->ParentFrame()->isMinimized())
        OpenWindow({.kind = WindowKind::AlarmOnline, .parameters = AlarmWindowRequest{.forceReconnect = false}},
                   WindowReuse::BringBack);
}

void CMainFrame::OnUpdateFrameTitle()
{
    setWindowTitle(ComposeMainTitle());
}

void CMainFrame::TriggerCommand(int id)
{
    if (m_inputEnabled)
        TheCommandRegistry().Execute(id);
}

bool CMainFrame::OpenConfigurationView(CProject& project)
{
    return OpenProjectConfiguration(project);
}

void CMainFrame::CloseIdleProjects(const QString& userName, const QString& userId, int mode)
{
    ::CloseIdleProjects(userName, userId, mode != 0);
}

void CMainFrame::CloseProjectInteractive(CProject& project)
{
    ::CloseProjectInteractive(project);
}

void CMainFrame::RunWindowCommand(const MainFrameCommandInfo& command)
{
    if (const auto found = WindowCommandHandlers().find(command.code); found != WindowCommandHandlers().end())
        found->second(command);
}

void CMainFrame::SetInfoText(const QString& text, Color background)
{
    if (text.isEmpty())
        m_statusBar->ClearStatusText();
    else
        m_statusBar->SetStatusText(text, background);
}

void CMainFrame::OnFrameActivated(MDIFrame& /*frame*/)
{
    m_projectWindows.ScheduleControlBarUpdate(ControlBarDelay);
}

void CMainFrame::OnFrameClosed(MDIFrame& frame)
{
    m_projectWindows.NoteClosedView(frame.View());
    PassOnOpenDialog(frame);
}

void CMainFrame::RegisterWindow(QWidget& window)
{
    m_registeredWindows.removeAll(nullptr);
    if (!m_registeredWindows.contains(&window))
        m_registeredWindows += &window;
}

QList<QWidget*> CMainFrame::RegisteredWindows()
{
    m_registeredWindows.removeAll(nullptr);
    return {m_registeredWindows.begin(), m_registeredWindows.end()};
}

void CMainFrame::ActivateFrameDeferred(MDIFrame& frame)
{
    QTimer::singleShot(DeferredDelay, &frame, [&frame] {
        if (!frame.IsClosed())
            TheMDIClient()->ActivateFrame(frame);
    });
}

void CMainFrame::ShowInfoWindow(QWidget& window, bool show)
{
    window.setVisible(show);
    if (!show)
        return;
    window.repaint();
    QTimer::singleShot(DeferredDelay, &window, &QWidget::raise);
}

void CMainFrame::AddViewToolBar(QToolBar* bar, const QList<WindowKind>& kinds)
{
    m_toolBars.AddViewToolBar(bar, kinds);
}

void CMainFrame::ShowStatusProgress(int range)
{
    m_statusBar->ShowStatusProgress(range);
}

void CMainFrame::SetStatusProgress(int position)
{
    m_statusBar->SetStatusProgress(position);
}

void CMainFrame::HideStatusProgress()
{
    m_statusBar->HideStatusProgress();
}

QString CMainFrame::PrintIdText() const
{
    return Connected<PrintQueue>().PrintID();
}

void CMainFrame::SelectDefaultPrinter()
{
    ThePrinters().SelectDefaultPrinter();
}

/// A locked window that the desktop has minimised or restored covers the screen again.
void CMainFrame::changeEvent(QEvent* event)
{
    QMainWindow::changeEvent(event);
    if (event->type() == QEvent::ActivationChange)
        m_menu->update(); // it is drawn grey while the window is inactive
    if (event->type() != QEvent::WindowStateChange)
        return;
    QTimer::singleShot(0, this, [this] {
        if (m_kioskLock.IsLocked() && !HasFullAccess() && (isMinimized() || !isFullScreen()))
            showFullScreen();
    });
}

void CMainFrame::closeEvent(QCloseEvent* event)
{
    event->ignore();
    if (m_inputEnabled)
        TheApp().Closing().OnClose();
}

void CMainFrame::dragEnterEvent(QDragEnterEvent* event)
{
    if (!DroppedProjects(*event->mimeData()).isEmpty() && TheCommandRegistry().State(Cmd::OpenProject).enabled)
        event->acceptProposedAction();
}

void CMainFrame::dropEvent(QDropEvent* event)
{
    // Opening may ask questions, which the program that the files came from should not wait for.
    PostToGuiThread(*this, [files = DroppedProjects(*event->mimeData())] {
        for (const QString& file : files) {
            if (TheCommandRegistry().State(Cmd::OpenProject).enabled)
                OpenDocumentFile(file);
        }
    });
}

void CMainFrame::OnPaneClicked(int pane)
{
    static const std::map<int, CommandId> commands = {{StatusPanes::Alarm, Cmd::AlarmWindow},
                                                      {StatusPanes::Run, Cmd::DAManager},
                                                      {StatusPanes::Messaging, Cmd::AlarmActionLog},
                                                      {StatusPanes::Status, Cmd::DownloadList}};
    if (const auto found = commands.find(pane); found != commands.end())
        TriggerCommand(found->second);
}

void CMainFrame::OnQueryEndSession(QSessionManager& session)
{
    const bool measuring = TheEngine().GetProjectCount() > 0;
    if (Settings()->general.allowShutdownWhileMeasuring || !(measuring || IsModemConnectionActive()))
        return;
    if (session.allowsInteraction()) {
        ShowMessage(measuring ? text::AcquisitionStillActive : text::RemoteConnectionStillActive);
        session.cancel();
    }
}

void CMainFrame::ShowAbout(const QString& picture)
{
    if (m_about.IsShown())
        return;
    // The background's own picture would distract from the one in front of it, until the area is painted again.
    TheMDIClient()->SetShowPicture(false);
    TheMDIClient()->viewport()->repaint();
    TheMDIClient()->SetShowPicture(true);
    m_about.filePath = picture;
    m_about.Show(this);
}
