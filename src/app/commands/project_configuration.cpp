#include "app/commands/project_configuration.h"

#include "common/connector.h"
#include "project/editing/config_session.h"
#include "ui/main/docking_bars.h"
#include "ui/main/window_openers.h"

bool OpenProjectConfiguration(CProject& project)
{
    if (XView* open = FindViewOfKind(&project, WindowKind::Configuration))
        return ActivateView(*open) != nullptr;
    if (!TakeConfigLock(project))
        return false;
    Connected<DockingBars>().HideForView();
    if (OpenProjectWindow(project, WindowKind::Configuration))
        return true;
    ReleaseConfigLock(project);
    return false;
}
