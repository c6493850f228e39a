#include "app/commands/commands.h"

#include "app/commands/texts.h"
#include "app/frame/tool_bars.h"
#include "common/connector.h"
#include "common/format.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/script_host.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "workbench/main/program_dialogs.h"

namespace {

void Run(const QString& file)
{
    Connected<ScriptHost>().StartScript({.file = file});
}

void DefineToolBarScripts()
{
    const UserToolbarSettings before = Settings()->userToolbar;
    UserToolbarSettings edited = before;
    if (!Connected<ToolBarScriptDialog>().Edit(edited))
        return;
    ChangeSettings([&](BaseConfigInfo& settings) { settings.userToolbar = edited; });
    SaveBaseConfig();
    LoadUserToolbarBitmaps();
    for (int slot = 0; slot < UserToolbarSettings::ButtonCount; ++slot) {
        if (edited.scripts[slot].compare(before.scripts[slot], Qt::CaseInsensitive) != 0)
            TheAuditTrail().LogProjectAction(
                AuditAction::ToolbarScriptChanged, nullptr,
                {Format(text::ToolBarScriptChange, slot + 1, edited.scripts[slot], before.scripts[slot])});
    }
}

} // namespace

void HandleScriptCommands()
{
    HandleCommand(Cmd::RunScript, [] { Run(SelectScriptFile()); });
    for (int slot = 0; slot < UserToolbarSettings::ButtonCount; ++slot)
        HandleCommand(Cmd::FirstToolBarScript + slot, [slot] { Run(Settings()->userToolbar.scripts[slot]); });
    if (IsConnected<ToolBarScriptDialog>())
        HandleCommand(Cmd::DefineToolBarScripts, DefineToolBarScripts);
}
