#include "features/project_editor/ui/grid/config_window.h"

#include "common/busy.h"
#include "features/project_editor/config_session.h"
#include "features/project_editor/ui/grid/config_frame.h"
#include "toolkit/frames/window_registry.h"

void RegisterConfigurationWindow()
{
    ConfigFrame::DefineCommands();
    TheWindowRegistry().Register(
        WindowKind::Configuration, [](const WindowRequest& request) -> std::unique_ptr<MDIFrame> {
            if (!request.project || request.project->run.condition.Has(ProjectState::ConfigurationOpen))
                return nullptr;
            const WaitCursor waitCursor;
            const std::shared_ptr<ConfigSession> session = OpenConfigSession(*request.project);
            return session ? std::make_unique<ConfigFrame>(session) : nullptr;
        });
}
