#include "app/commands/project_configuration.h"

#include "common/connector.h"
#include "features/project_editor/config_session.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/window_openers.h"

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
