#include "features/alarms/ui/logs/log_windows.h"

#include "common/files/files.h"
#include "common/log/service_message.h"
#include "engine/settings/program/settings.h"
#include "features/alarms/ui/logs/action_log_view.h"
#include "features/alarms/ui/logs/admin_log_view.h"
#include "features/alarms/ui/logs/texts.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

namespace {

constexpr QSize AdminLogSize(610, 208);
constexpr QSize ActionLogSize(1000, 300);

MDIFrame* ShowFrame(std::unique_ptr<LogListView> view, const Text& title, QSize size)
{
    return TheMDIClient()->AddFrame(LogListView::MakeFrame(std::move(view), LoadResourceText(title), size));
}

} // namespace

MDIFrame* OpenAdminLogWindow()
{
    if (!Settings()->userFile.useKrs && !FileExists(GetAdminLogFileName())) {
        ServiceMessage(text::NoAdminLog);
        return nullptr;
    }
    return ShowFrame(std::make_unique<AdminLogView>(ReadAdminLog()), text::AdminLogTitle, AdminLogSize);
}

MDIFrame* OpenActionLogWindow()
{
    const std::optional<QString> file = ActionLogView::SelectFile(false);
    if (!file)
        return nullptr;
    const QPointer<MDIFrame> frame = ShowFrame(std::make_unique<ActionLogView>(), text::ActionLogTitle, ActionLogSize);
    static_cast<ActionLogView*>(frame->View())->ShowFile(*file);
    return frame;
}

void RegisterProgramLogWindows()
{
    TheCommandRegistry().Application().Handle(Cmd::AdministratorLog, OpenAdminLogWindow);
    TheCommandRegistry().Application().Handle(Cmd::AlarmActionLog, OpenActionLogWindow);
}
