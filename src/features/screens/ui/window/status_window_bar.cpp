#include "features/screens/ui/window/status_window_bar.h"

#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "features/screens/paint/command_painter.h"
#include "features/screens/ui/window/status_view.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/printing/print_document.h"
#include "workbench/main/view_closing.h"

#include <QChildEvent>
#include <QMainWindow>

namespace {

StatusWindowBar* theBar = nullptr;

Qt::DockWidgetArea AreaOf(DockSide side)
{
    switch (side) {
    case DockSide::Top:
        return Qt::TopDockWidgetArea;
    case DockSide::Left:
        return Qt::LeftDockWidgetArea;
    case DockSide::Right:
        return Qt::RightDockWidgetArea;
    default:
        return Qt::BottomDockWidgetArea;
    }
}

/// Any but a project's base window.
bool IsOtherFrame(const QObject* object)
{
    const auto* frame = dynamic_cast<const MDIFrame*>(object);
    return frame && frame->View() && frame->View()->viewKind != WindowKind::Base;
}

} // namespace

StatusWindowBar& TheStatusWindowBar()
{
    return *theBar;
}

StatusWindowBar::StatusWindowBar(QMainWindow& mainFrame)
    : BaseControlBar(std::make_unique<StatusView>(), IdBar, mainFrame), m_view(*static_cast<StatusView*>(View()))
{
    theBar = this;
    setAutoFillBackground(true);
    m_view.drawPage = [this](QPainter& painter) { DrawLists(painter, false); };
    m_view.onClick = [this](QPoint point) { OnClick(point); };
    connect(&m_view.ProjectTabs(), &QTabBar::tabBarClicked, this, &StatusWindowBar::ActivateProjectOfTab);
    connect(&m_view.ProjectTabs(), &QTabBar::currentChanged, this, [this](int index) {
        SelectTab(index);
        RaiseEvent(StatusWindowEvents::ProjectTabs, index + 1);
    });
    connect(&m_view.PageTabs(), &QTabBar::currentChanged, this, &StatusWindowBar::OnPageTabChosen);
    mainFrame.centralWidget()->installEventFilter(this);
    TheMDIClient()->viewport()->installEventFilter(this);
    FollowSettings();
}

StatusWindowBar::~StatusWindowBar()
{
    m_view.drawPage = {};
    m_view.onClick = {};
    theBar = nullptr;
}

void StatusWindowBar::Open()
{
    if (m_openCount++ == 0)
        m_hiddenForView = false;
    UpdateVisibility();
}

void StatusWindowBar::Close()
{
    if (m_openCount == 0)
        return;
    if (--m_openCount == 0) {
        m_firstHandle = m_nextHandle;
        Reset();
    }
    UpdateVisibility();
    Redraw();
}

void StatusWindowBar::UpdateVisibility()
{
    const bool shown = m_openCount > 0 && !m_hiddenForView && (IsEditing() || !LastSettings()->processWindowHidden);
    if (shown == isHidden())
        ShowBesideOthers(shown);
    CoverClientArea();
}

/// At the left and right, Qt gives the place of a hidden bar to the others of its side. The explorer would keep it, as
/// its width is what the next start takes.
void StatusWindowBar::ShowBesideOthers(bool shown)
{
    const Qt::DockWidgetArea side = MainFrame().dockWidgetArea(this);
    if (side != Qt::LeftDockWidgetArea && side != Qt::RightDockWidgetArea)
        return setVisible(shown);
    QList<QDockWidget*> bars;
    QList<int> widths;
    for (QDockWidget* bar : MainFrame().findChildren<QDockWidget*>()) {
        if (bar != this && bar->isVisible() && MainFrame().dockWidgetArea(bar) == side) {
            bars += bar;
            widths += bar->width();
        }
    }
    if (!shown)
        m_shownWidth = width();
    setVisible(shown);
    if (shown && m_shownWidth > 0) {
        bars += this;
        widths += m_shownWidth;
    }
    MainFrame().resizeDocks(bars, widths, Qt::Horizontal);
}

void StatusWindowBar::HideForView()
{
    if (!m_fullScreen || isHidden())
        return;
    m_hiddenForView = true;
    UpdateVisibility();
}

void StatusWindowBar::CheckReshow()
{
    const auto isOtherWindow = [](const XView* view) { return IsOtherFrame(OwnFrameOf(*view)); };
    if (!m_hiddenForView || std::ranges::any_of(AllViews(), isOtherWindow))
        return;
    m_hiddenForView = false;
    EnableOperableItems();
    UpdateVisibility();
}

void StatusWindowBar::FollowSettings()
{
    const ProcessMonitorSettings settings = Settings()->processMonitor;
    m_fullScreen = settings.fullScreen;
    m_hiddenForView &= m_fullScreen;
    if (m_fullScreen)
        Undock();
    else
        Dock(AreaOf(settings.side), settings.maxDockedSize, settings.maxDockedSize);
    m_view.SetBackgroundColor(settings.background);
    ShowTab(m_view.ProjectTabs().currentIndex());
    UpdateVisibility();
}

void StatusWindowBar::SetSize(int height, int maximumHeight, bool resizable)
{
    if (!m_fullScreen)
        Dock(AreaOf(Settings()->processMonitor.side), height, resizable ? std::optional(maximumHeight) : std::nullopt);
    Redraw();
}

void StatusWindowBar::SetBackgroundColor(Color color)
{
    m_view.SetBackgroundColor(color);
    Redraw();
}

void StatusWindowBar::CoverClientArea()
{
    if (!m_fullScreen)
        return;
    setGeometry(MainFrame().centralWidget()->geometry());
    raise();
}

bool StatusWindowBar::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::Move || event->type() == QEvent::Resize)
        CoverClientArea();
    else if (event->type() == QEvent::ChildAdded && IsOtherFrame(static_cast<QChildEvent*>(event)->child()))
        HideForView();
    return BaseControlBar::eventFilter(watched, event);
}

bool StatusWindowBar::RefreshValues()
{
    bool changed = false;
    for (SWCmdArrayInfo& list : m_lists) {
        if (!IsShown(list))
            continue;
        const std::shared_ptr<CProject> owner = list.owner.lock();
        for (SWCommandInfo& command : list.commands) {
            if (command.page == list.currentPage)
                changed |= command.RefreshValue(owner.get());
        }
    }
    return changed;
}

void StatusWindowBar::Redraw()
{
    RefreshValues();
    Repaint();
}

void StatusWindowBar::Repaint()
{
    m_view.PageArea().update();
}

void StatusWindowBar::DrawLists(QPainter& painter, bool printing) const
{
    if (m_edited) {
        DrawCommandList(painter, m_edited->list, printing ? ScreenTarget::Printer : ScreenTarget::Editor);
        return printing ? void() : m_edited->drawSelection(painter);
    }
    for (const SWCmdArrayInfo& list : m_lists) {
        if (list.shown)
            DrawCommandList(painter, list, printing ? ScreenTarget::Printer : ScreenTarget::Window);
    }
}

void StatusWindowBar::Print()
{
    if (!GetLayoutSelection(m_printLayout, {.slot = PrintLayoutSlot::OfflineGraphic, .singleFrameOnly = true}))
        return;
    const SWCmdArrayInfo* shown = m_edited ? &m_edited->list : FirstShownProjectList();
    const std::shared_ptr<CProject> project = shown ? shown->owner.lock() : nullptr;
    ScreenPrintout content(m_view.PageArea().size(), [this](QPainter& painter) { DrawLists(painter, true); });
    PrintDocument({.name = QStringLiteral("ZELK_PMON"), .layout = m_printLayout.get()}, content,
                  MakePrintScope(project.get()));
}
