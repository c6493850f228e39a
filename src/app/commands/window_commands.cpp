#include "app/commands/commands.h"

#include "app/commands/texts.h"
#include "app/core/main_window.h"
#include "common/connector.h"
#include "common/prompts.h"
#include "common/system/manual.h"
#include "common/system/program_folders.h"
#include "engine/settings/startup/last_settings.h"
#include "toolkit/frames/mdi_client.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/view_closing.h"

namespace {

void ToggleFrameLock()
{
    ChangeLastSettings([](LastSettingsInfo& last) { last.kioskParts = last.kioskParts == 0 ? 1 : 0; });
    Connected<MainWindow>().SetKioskLock(LastSettings()->kioskParts != 0);
}

void ToggleProcessWindow()
{
    ChangeLastSettings([](LastSettingsInfo& last) { last.processWindowHidden = !last.processWindowHidden; });
    Connected<DockingBars>().ShowStatusWindow(!LastSettings()->processWindowHidden);
}

void ShowHelp()
{
    if (!Connected<DockingBars>().IsScreenEditorOpen())
        OpenManualAtTopic(text::WelcomeTopic.id);
}

} // namespace

void HandleWindowCommands()
{
    HandleCommand(Cmd::Cascade, [] { TheMDIClient()->Cascade(); });
    HandleCommand(Cmd::Tile, [] { TheMDIClient()->Tile(); });
    HandleCommand(Cmd::CloseAllWindows, [] { CloseAllViewsAndGlobalWindows(); });
    HandleCommand(Cmd::LockMainFrame, ToggleFrameLock);
    HandleCommand(Cmd::ShowWorkingDirectory, [] { OpenWithShell(GetProgramFolders().work); });
    if (IsConnected<DockingBars>())
        HandleCommand(Cmd::HideProcessWindow, ToggleProcessWindow);
    HandleCommand(Cmd::Help, ShowHelp);
    for (const CommandId id : {Cmd::HelpTopics, Cmd::HelpFinder})
        HandleCommand(id, [] { OpenManualAtTopic(0); });
}
