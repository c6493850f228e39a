#include "features/project_editor/ui/grid/config_frame.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "features/project_editor/ui/grid/config_commands.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/project_editor/ui/grid/texts.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"

#include <QCloseEvent>

#include <algorithm>

namespace {

constexpr CommandId Separator = 0;

constexpr CommandId ToolBarButtons[] = {
    ConfigCmd::GroupManager,
    ConfigCmd::Paths,
    ConfigCmd::ProjectInfo,
    ConfigCmd::AutoFile,
    ConfigCmd::DataReduction,
    ConfigCmd::AutoTimes,
    ConfigCmd::AlarmSettings,
    ConfigCmd::Defaults,
    ConfigCmd::Automation,
    Separator,
    ConfigCmd::Extras,
    Separator,
    ConfigCmd::GetDeviceSettings,
    Separator,
    ConfigCmd::Cut,
    ConfigCmd::Copy,
    ConfigCmd::Paste,
    Separator,
    ConfigCmd::Search,
    Separator,
    ConfigCmd::ExportChannelTable,
    ConfigCmd::Print,
    ConfigCmd::Help,
};

/// Snapping may enlarge a frame by a step.
QRect RoomIn(QSize area)
{
    return QRect(QPoint(), area).adjusted(0, 0, -MDIFrame::GridStep, -MDIFrame::GridStep);
}

} // namespace

ConfigFrame::ConfigFrame(const std::shared_ptr<ConfigSession>& session) : m_session(session)
{
    CProject& document = *session->document;
    setWindowTitle(FormatFrameTitle(&document, {.windowKind = text::GridProjectConfiguration}));
    setWindowIcon(LoadIcon(document.settings.origin == ProjectOrigin::BatchFile ? Icon::Locked : Icon::Table));
    SetView(std::make_unique<ConfigView>(session));
    AddToolBar();
    hasButtonsBelow = true;
    TakeStartPlace();
    Connected<FrameHost>().RegisterWindow(*this);
}

ConfigView& ConfigFrame::Configuration() const
{
    return static_cast<ConfigView&>(*View());
}

void ConfigFrame::CloseFrame()
{
    m_closedByProgram = true;
    Guarded("ConfigFrame::CloseFrame", [this] { close(); });
    m_closedByProgram = false;
}

void ConfigFrame::DefineCommands()
{
    const auto define = [](CommandId id, const char* caption, Icon icon) {
        // Other windows have Cut, Copy and Paste too.
        if (!TheCommandRegistry().Find(id))
            TheCommandRegistry().Define({.id = id, .caption = caption, .icon = LoadIcon(icon)});
    };
    define(ConfigCmd::GroupManager, "&Group manager", Icon::Group);
    define(ConfigCmd::Paths, "&Path", Icon::Folder);
    define(ConfigCmd::ProjectInfo, "P&roject info", Icon::Information);
    define(ConfigCmd::AutoFile, "&Autofile", Icon::File);
    define(ConfigCmd::DataReduction, "&Data reduction", Icon::Filter);
    define(ConfigCmd::AutoTimes, "A&utomatic data acquisition", Icon::Clock);
    define(ConfigCmd::AlarmSettings, "Alarm settings", Icon::Alarm);
    define(ConfigCmd::Defaults, "Defaults", Icon::Trend);
    define(ConfigCmd::Automation, "Automation", Icon::Script);
    define(ConfigCmd::Extras, "Extras", Icon::Settings);
    define(ConfigCmd::GetDeviceSettings, "Get device settings", Icon::Download);
    define(ConfigCmd::MathPlaceholders, "Math placeholders...", Icon::Formula);
    define(ConfigCmd::EnableChannelButtons, "Enable channel buttons", Icon::None);
    define(ConfigCmd::Cut, "Cut", Icon::Cut);
    define(ConfigCmd::Copy, "Copy", Icon::Copy);
    define(ConfigCmd::Paste, "Paste", Icon::Paste);
    define(ConfigCmd::Search, "Search text in all fields", Icon::Find);
    define(ConfigCmd::ExportChannelTable, "Channel table export", Icon::Export);
    define(ConfigCmd::Print, "Print", Icon::Print);
    define(ConfigCmd::Help, "&Help", Icon::Help);
}

bool ConfigFrame::CanClose()
{
    return m_session->closed ||
           (CanCloseFrame(*m_session->document) && Configuration().OnCloseQuery(m_closedByProgram));
}

void ConfigFrame::closeEvent(QCloseEvent* event)
{
    const std::shared_ptr<ConfigSession> session = m_session;
    const Rect place = Rect::FromQRect(GetNormalRect(*this));
    XMDIFrame::closeEvent(event);
    if (!event->isAccepted())
        return;
    ChangeLastSettings([&](LastSettingsInfo& last) { last.projectConfigurationWindow = place; });
    // The frame is deleted later, and must not count as the project's window until then.
    View()->SetProject(nullptr);
    View()->viewKind = WindowKind::None;
    CloseConfigSession(*session);
    if (!session->document->document.closing)
        OnChangedViewList(*session->document);
}

void ConfigFrame::AddToolBar()
{
    auto* bar = new XToolBar(LoadResourceText(text::GridProjectConfiguration));
    for (const CommandId id : ToolBarButtons) {
        if (id == Separator)
            bar->addSeparator();
        else
            bar->addAction(TheCommandRegistry().CreateAlias(id, {}, View(), &View()->Commands()));
    }
    AddBar(bar);
    TheCommandRegistry().UpdateStates(bar->actions());
}

void ConfigFrame::TakeStartPlace()
{
    if (!TheMDIClient())
        return;
    const QRect area = RoomIn(TheMDIClient()->viewport()->size());
    const QRect last = LastSettings()->projectConfigurationWindow.ToQRect();
    const bool remembered =
        Settings()->general.rememberWindowLayouts && !last.isEmpty() && area.contains(last.topLeft());
    Place(remembered ? last : area);
    FollowArea(TheMDIClient()->viewport()->size()); // which may be smaller than it was the last time
    setWindowState(GetActiveChildMaximizeStyle());
    TheMDIClient()->viewport()->installEventFilter(this);
}

bool ConfigFrame::eventFilter(QObject* watched, QEvent* event)
{
    if (TheMDIClient() && watched == TheMDIClient()->viewport() && event->type() == QEvent::Resize)
        FollowArea(static_cast<QResizeEvent*>(event)->oldSize());
    return XMDIFrame::eventFilter(watched, event);
}

/// Its Save and Cancel buttons are at its lower edge.
void ConfigFrame::FollowArea(QSize before)
{
    if (isMaximized() || isMinimized())
        return;
    const QRect room = SnapNewRect(RoomIn(TheMDIClient()->viewport()->size()));
    QRect place = geometry();
    if (place == SnapNewRect(RoomIn(before)))
        place = room;
    place.setSize(place.size().boundedTo(room.size()));
    place.moveBottomRight({std::min(place.right(), room.right()), std::min(place.bottom(), room.bottom())});
    if (place != geometry())
        Place(place);
}
