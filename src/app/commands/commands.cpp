#include "app/commands/commands.h"

#include "app/commands/rules/rules.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "toolkit/menus/command_registry.h"

void DefineMainCommands()
{
    DefineMenus();
    SetHelpTopics();
    SetProjectRules();
    SetAcquisitionRules();
    SetDisplayRules();
    SetProgramRules();
    SetBatchRules();
}

void HandleFeatureCommands()
{
    HandleProjectCommands();
    HandleAcquisitionCommands();
    HandleWindowCommands();
    HandleDialogCommands();
    HandleDisplayCommands();
    HandleOperatorCommands();
    HandleDynamicAlarmCommands();
    HandleTransferCommands();
    HandleLayoutCommands();
    HandleBatchCommands();
    HandleServerCommands();
    HandleScriptCommands();
    HandleSettingsCommand();
}

void HandleCommand(CommandId id, CommandHandler handler)
{
    CommandSet& commands = TheCommandRegistry().Application();
    if (!commands.FindHandler(id))
        commands.Handle(id, std::move(handler));
}

void HandleProjectCommand(CommandId id, std::function<void(CProject&)> handler)
{
    HandleCommand(id, [handler = std::move(handler)] {
        if (const std::shared_ptr<CProject> project = GetActiveProject()) {
            const ProjectUse use(*project);
            handler(*project);
        }
    });
}
