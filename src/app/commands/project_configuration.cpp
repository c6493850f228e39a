#include "app/commands/project_configuration.h"

#include "app/commands/texts.h"
#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "net/remote/remote_commands.h"
#include "project/model/project.h"
#include "ui/main/docking_bars.h"
#include "ui/main/window_openers.h"

namespace {

bool LockConfiguration(CProject& project)
{
    const std::optional<bool> free = project.IsRemoteView()
                                         ? Connected<RemoteCommands>().ZClientUnlockProject(project, ServerLock::Take)
                                         : project.edit.configOpenTime == 0;
    if (free != true) {
        ServiceMessage(free ? text::ProjectInUseElsewhere : text::OperationFailed);
        return false;
    }
    if (!project.IsRemoteView())
        project.edit.configOpenTime = GetLocalTimeSeconds();
    return true;
}

} // namespace

bool OpenProjectConfiguration(CProject& project)
{
    if (XView* open = FindViewOfKind(&project, WindowKind::Configuration))
        return ActivateView(*open) != nullptr;
    if (!LockConfiguration(project))
        return false;
    Connected<DockingBars>().HideForView();
    if (OpenProjectWindow(project, WindowKind::Configuration))
        return true;
    project.edit.configOpenTime = 0;
    return false;
}
