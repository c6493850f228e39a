#include "app/frame/frame_menu.h"

#include "app/commands/rules/rules.h"
#include "app/core/documents.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/system/program_state.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/settings/program/settings.h"

namespace {

constexpr int RecentPathWidth = 360;
constexpr int LastNumberWithMnemonic = 9;

QString WithoutMnemonic(QString text)
{
    return text.replace("&", "&&");
}

} // namespace

void FrameMenu::UpdateExtrasMenu()
{
    m_updateWaiting = activeAction() != nullptr;
    if (m_updateWaiting)
        return;
    const Situation now{.client = !IsDataAcquisitionServer(),
                        .batchManager = Settings()->batch.managerMenu,
                        .recentFiles = IsServiceClient() ? QStringList() : RecentFiles(),
                        .pluginEntries = Connected<PluginHooks>().AppendExtrasMenu()};
    if (m_situation == now)
        return;
    RemoveUnfittingCommands(now);
    ListRecentFiles(now.recentFiles);
    ListPluginEntries(now.pluginEntries);
    m_situation = now;
    Rebuild();
}

void FrameMenu::OnMainTimer()
{
    if (m_updateWaiting)
        UpdateExtrasMenu();
}

void FrameMenu::RemoveUnfittingCommands(const Situation& situation)
{
    for (const CommandId id :
         {Cmd::ServiceOperations, Cmd::KrsSettings, Cmd::UnlockProject, Cmd::CreateSuccessor, Cmd::ScreenEditor,
          Cmd::ConvertToBatchFile, Cmd::SmartQuit, Cmd::StartSession, Cmd::StopSession})
        SetCommandPresent(id, !situation.client);
    SetCommandPresent(Cmd::StartupSnapshot, situation.client || IsServiceClient());
    for (const CommandId id : {Cmd::ConnectRemoteSession, Cmd::DisconnectRemoteSession})
        SetCommandPresent(id, GetProgramMode() != ProgramMode::Config);
    SetPopupPresent(TopMenu::BatchManager, situation.batchManager);
}

void FrameMenu::ListRecentFiles(const QStringList& files)
{
    for (CommandId id = Cmd::FirstRecentFile; id <= Cmd::LastRecentFile; ++id) {
        const int index = id - Cmd::FirstRecentFile;
        SetCommandPresent(id, index < files.size());
        if (index >= files.size())
            continue;
        const QString path = WithoutMnemonic(fontMetrics().elidedText(files[index], Qt::ElideMiddle, RecentPathWidth));
        TheCommandRegistry().Define(
            {.id = id,
             .caption = Format(index < LastNumberWithMnemonic ? "&%d %s" : "%d %s", index + 1, path),
             .menu = MenuPath{TopMenu::Project},
             .statusTip = files[index]});
    }
}

void FrameMenu::ListPluginEntries(const QStringList& entries)
{
    for (CommandId id = Cmd::FirstMenuScript; id <= Cmd::LastPluginEntry; ++id) {
        const int index = id - Cmd::FirstMenuScript;
        SetCommandPresent(id, index < entries.size());
        if (index >= entries.size())
            continue;
        TheCommandRegistry().Define({.id = id, .caption = entries[index], .menu = MenuPath{TopMenu::Extras}}, [index] {
            Connected<PluginHooks>().ExtrasMenuItem(GetActiveProject().get(), index);
        });
        SetRule(id,
                [index] { return Connected<PluginHooks>().DLLExtrasEnableMenuItem(GetActiveProject().get(), index); });
    }
}
