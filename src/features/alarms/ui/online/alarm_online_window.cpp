#include "features/alarms/ui/online/alarm_online_window.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/startup/last_settings.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/alarms/ui/online/texts.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"

#include <algorithm>

namespace {

using View = AlarmOnlineView;

void DefineCommands()
{
    const auto define = [](CommandId id, const QString& caption, const QIcon& icon, const QString& toolTip = {}) {
        TheCommandRegistry().Define(
            {.id = id, .caption = caption, .icon = icon, .toolTip = toolTip, .statusTip = caption});
    };
    define(View::ShowActive, "Show all active alarms", NamedIcon("notifications"));
    define(View::ShowChannels, "Show all alarm channels", NamedIcon("view-list-details"),
           "Show all monitored alarm channels");
    define(View::ShowIndividual, "Show all individual alarms", NamedIcon("view-history"));
    define(View::AcknowledgeAll, "Acknowledge all alarms", NamedIcon("dialog-ok-apply"));
    define(View::Export, "Export", LoadIcon(Icon::Export));
    define(View::RemoveSettled, "Remove acknowledged and inactive alarms", NamedIcon("edit-clear-history"));
    define(View::SoundOff, "Alarm sound off", NamedIcon("audio-volume-muted"));
    define(View::PrintList, "Print", LoadIcon(Icon::Print));
}

/// The columns need the whole width. A grid step is spared, so that snapping cannot push the frame over the edge.
QRect FullPlacement()
{
    return TheMDIClient()->viewport()->rect().adjusted(0, 0, -MDIFrame::GridStep, -MDIFrame::GridStep);
}

QRect FirstPlacement()
{
    return FullPlacement().adjusted(0, 0, 0, -TheMDIClient()->viewport()->height() / 2);
}

/// The area may be smaller than it was the last time, and the whole place lie outside.
QRect InView(QRect rect)
{
    const QRect area = FullPlacement();
    rect.setSize(rect.size().boundedTo(area.size()));
    rect.moveTo(std::clamp(rect.x(), 0, area.width() - rect.width()),
                std::clamp(rect.y(), 0, area.height() - rect.height()));
    return rect;
}

std::unique_ptr<MDIFrame> OpenAlarmOnlineWindow(const WindowRequest& request)
{
    if (const View* open = FindOpenView<View>()) {
        TheMDIClient()->ActivateFrame(*open->ParentFrame());
        return nullptr;
    }
    const auto* options = std::any_cast<AlarmWindowRequest>(&request.parameters);
    Connected<RemoteClient>().ZClientReconnectServers(!options || options->forceReconnect);
    Connected<DockingBars>().HideForView();

    const Rect saved = LastSettings()->onlineAlarmWindow.rect;
    const MenuItem gap = MenuItem::Separator();
    const std::vector<MenuItem> buttons = {{View::ShowActive},     {View::ShowChannels},
                                           {View::ShowIndividual}, gap,
                                           {View::AcknowledgeAll}, {View::Export},
                                           {View::RemoveSettled},  gap,
                                           {View::SoundOff},       gap,
                                           {View::PrintList},      {Cmd::Help, "Help"}};
    std::unique_ptr<MDIFrame> frame = FrameWithToolBar(
        std::make_unique<XMDIFrame>(), LoadResourceText(text::OnlineAlarmTitle), std::make_unique<View>(), buttons);
    if (request.placement)
        return frame;
    const QRect rect = saved.IsEmpty() ? FirstPlacement() : saved.ToQRect();
    const bool maximised = GetActiveChildMaximizeStyle().testFlag(Qt::WindowMaximized);
    frame->resize(rect.size());
    // The area chooses a position of its own when it takes the frame.
    QTimer::singleShot(0, frame.get(), [shown = frame.get(), rect, maximised] {
        if (shown->IsClosed())
            return;
        if (!shown->isMaximized())
            shown->Place(InView(rect));
        if (maximised)
            shown->showMaximized();
    });
    return frame;
}

} // namespace

void RegisterOnlineAlarmWindow()
{
    DefineCommands();
    TheWindowRegistry().Register(WindowKind::AlarmOnline, [](const WindowRequest& request) {
        return Guarded("OpenAlarmOnlineWindow", [&] { return OpenAlarmOnlineWindow(request); });
    });
}
