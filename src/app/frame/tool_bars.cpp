#include "app/frame/tool_bars.h"

#include "app/frame/top_band.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "toolkit/bars/texts.h"
#include "toolkit/bars/user_tool_bar.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/paint/di_bitmap.h"
#include "toolkit/style/icons.h"
#include "workbench/main/window_openers.h"
#include "workbench/texts.h"

#include <QAction>
#include <QMainWindow>

#include <algorithm>

namespace {

constexpr QSize MainButtonSize{22, 22};

/// How the last settings name the side at which the user's toolbar is docked.
struct DockStyle {
    int bit;
    Qt::ToolBarArea area;
};
constexpr DockStyle DockStyles[] = {{0x2000, Qt::TopToolBarArea},
                                    {0x4000, Qt::RightToolBarArea},
                                    {0x8000, Qt::BottomToolBarArea},
                                    {0x1000, Qt::LeftToolBarArea}};

Qt::ToolBarArea SavedUserToolBarArea()
{
    const int style = LastSettings()->userToolbarStyle;
    const auto* found = std::ranges::find_if(DockStyles, [style](const DockStyle& side) { return style & side.bit; });
    return found != std::end(DockStyles) ? found->area : Qt::LeftToolBarArea;
}

void OpenTrendOfRange()
{
    const std::shared_ptr<CProject> project = GetActiveProject();
    if (project && TheCommandRegistry().State(Cmd::StandardTrend).enabled) {
        const ProjectUse use(*project);
        OpenRecordedTrendOfRange(*project);
    }
}

void AddGroup(QToolBar& bar, std::initializer_list<CommandId> commands)
{
    if (!bar.actions().isEmpty())
        bar.addSeparator();
    for (const CommandId id : commands)
        bar.addAction(TheCommandRegistry().Action(id));
}

} // namespace

ToolBars::ToolBars(QMainWindow& frame) : m_frame(frame)
{
    CreateMainToolBar();
    CreateUserToolBar();
    CreateSideToolBar();
}

void ToolBars::CreateMainToolBar()
{
    m_main = new XToolBar("Main toolbar", &m_frame);
    m_main->setObjectName("MainToolbar");
    m_main->setIconSize(MainButtonSize);
    AddGroup(*m_main, {Cmd::NewProject, Cmd::OpenProject, Cmd::ProjectConfiguration});
    AddGroup(*m_main, {Cmd::RecordedText, Cmd::StandardTrend});
    if (IsDataAcquisitionServer() || AnyRemoteSessionEnabled())
        AddGroup(*m_main, {Cmd::Test, Cmd::Start, Cmd::Stop, Cmd::MessageWindow});
    AddGroup(*m_main, {Cmd::SelectWindowLayout});
    m_frame.addToolBar(Qt::TopToolBarArea, m_main);
    m_topBand = new TopBand(m_frame, *m_main);

    QObject::connect(
        m_main, &QToolBar::topLevelChanged, &m_frame, [this] { JoinViewToolBars(); }, Qt::QueuedConnection);

    QWidget* trendButton = m_main->widgetForAction(TheCommandRegistry().Action(Cmd::StandardTrend));
    trendButton->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(trendButton, &QWidget::customContextMenuRequested, m_main, OpenTrendOfRange);
    TheCommandRegistry().Application().Handle(Cmd::RestoreMainToolBar, [this] { m_main->show(); });
}

/// Once it is docked, it stands in front of the views' toolbars, whose widths differ. While none of those is shown, it
/// would get a row of its own beside theirs.
void ToolBars::JoinViewToolBars()
{
    const auto isShown = [](const ViewToolBar& view) { return view.bar && !view.bar->isHidden(); };
    const auto startsRow = [this](const ViewToolBar& view) { return view.bar && m_frame.toolBarBreak(view.bar); };
    const auto hasOwnRow = [&] { return m_frame.toolBarBreak(m_main) || std::ranges::any_of(m_viewBars, startsRow); };
    if (m_main->isFloating() || m_frame.toolBarArea(m_main) != Qt::TopToolBarArea || m_viewBars.empty() ||
        !m_viewBars.front().bar || (std::ranges::any_of(m_viewBars, isShown) && hasOwnRow()))
        return;
    m_frame.removeToolBar(m_main);
    m_frame.insertToolBar(m_viewBars.front().bar, m_main);
    m_main->show();
}

void ToolBars::CreateUserToolBar()
{
    m_user = new UserToolBar(&m_frame);
    m_user->setObjectName("CustomToolBar");
    m_frame.addToolBar(SavedUserToolBarArea(), m_user);
    m_user->setVisible(LastSettings()->userToolbarActive);
    m_topBand->Watch(*m_user);

    CommandSet& commands = TheCommandRegistry().Application();
    commands.Handle(Cmd::CustomizeToolBar, [this] { m_user->OnCustomize(); });
    commands.Handle(Cmd::ActivateToolBar, [this] {
        ChangeLastSettings([](LastSettingsInfo& last) { last.userToolbarActive = !last.userToolbarActive; });
        m_user->setVisible(LastSettings()->userToolbarActive);
    });
}

void ToolBars::CreateSideToolBar()
{
    auto* side = new XToolBar("Side toolbar", &m_frame);
    side->setObjectName("SideToolbar");
    AddGroup(*side, {Cmd::HelpFinder, Cmd::SupportInfo});
    AddGroup(*side, {Cmd::ProjectData, Cmd::ProjectInfo, Cmd::CloseProject});
    AddGroup(*side, {Cmd::NewGraphWindow, Cmd::NewAnalogDigitalWindow, Cmd::NewNumericWindow, Cmd::Statistics});
    AddGroup(*side, {Cmd::DAManager, Cmd::AlarmWindow, Cmd::LogUserEvent});
    AddGroup(*side, {Cmd::ProgramSettings, Cmd::DeviceConfiguration, Cmd::PrintLayout, Cmd::RemoteConnection,
                     Cmd::PluginStart});
    m_frame.addToolBar(Qt::RightToolBarArea, side);
    side->hide();
    m_topBand->Watch(*side);
    TheCommandRegistry().Application().Handle(
        ShowSideToolBarCommand, [side] { side->setVisible(side->isHidden()); },
        [side] { return CommandState(true, !side->isHidden()); });
}

void ToolBars::AddViewToolBar(QToolBar* bar, const QList<WindowKind>& kinds)
{
    m_frame.addToolBar(Qt::TopToolBarArea, bar);
    m_topBand->Watch(*bar);
    m_viewBars.push_back({bar, kinds});
    FollowActiveView();
}

void ToolBars::FollowActiveView()
{
    const XView* view = ActiveXView();
    for (const auto& [bar, kinds] : m_viewBars) {
        if (bar)
            bar->setVisible(view && kinds.contains(view->viewKind));
    }
}

void ToolBars::StoreLastSettings() const
{
    const auto* side = std::ranges::find(DockStyles, m_frame.toolBarArea(m_user), &DockStyle::area);
    if (side != std::end(DockStyles))
        ChangeLastSettings([side](LastSettingsInfo& last) { last.userToolbarStyle = side->bit; });
}

void LoadUserToolbarBitmaps()
{
    const auto settings = Settings();
    for (int slot = 0; slot < UserToolbarSettings::ButtonCount; ++slot) {
        const QString& script = settings->userToolbar.scripts[slot];
        const QString& file = settings->userToolbar.images[slot];
        CDIBitmap picture;
        if (!file.isEmpty() && FileExists(file))
            picture.Load(file);
        CommandInfo info = *TheCommandRegistry().Find(Cmd::FirstToolBarScript + slot);
        info.toolTip = script.isEmpty() ? LoadResourceText(text::NotDefined)
                                        : Format("%s: %s", LoadResourceText(text::ButtonRunScript1.id + slot),
                                                 GetFileBaseName(script));
        info.icon = picture.Image().isNull() ? LoadIcon(Icon::Script) : QIcon(QPixmap::fromImage(picture.Image()));
        TheCommandRegistry().Define(info);
    }
}
