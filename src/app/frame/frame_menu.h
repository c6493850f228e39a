#pragma once

#include "common/connector.h"
#include "engine/project/model/interfaces/extras_menu.h"
#include "toolkit/menus/main_menu.h"

/// The main menu, fitted to the way the program runs, with the recent files and the entries that plug-ins add.
/// GUI thread only.
class FrameMenu : public MainMenu, public ExtrasMenu {
public:
    using MainMenu::MainMenu;

    /// Rebuilds the menu if anything that it depends on has changed, and waits with that while a popup is open.
    void UpdateExtrasMenu() override;
    /// For the main tick: catches up on a change that had to wait.
    void OnMainTimer();

private:
    struct Situation {
        bool client = false;
        bool batchManager = false;
        QStringList recentFiles;
        QStringList pluginEntries;

        bool operator==(const Situation&) const = default;
    };

    void RemoveUnfittingCommands(const Situation& situation);
    void ListRecentFiles(const QStringList& files);
    void ListPluginEntries(const QStringList& entries);

    std::optional<Situation> m_situation;
    bool m_updateWaiting = false;
    Connection<ExtrasMenu> m_connection{*this};
};
