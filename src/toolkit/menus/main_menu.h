#pragma once

#include "toolkit/menus/command_registry.h"

#include <QMenuBar>

#include <set>
#include <span>

class QMenu;

/// The main window's menu bar: the registry's commands under their menu paths, with the language replacements, plus
/// the "Options" menu of the active window. Call Rebuild() once the commands are defined and after every change.
class MainMenu : public QMenuBar {
public:
    explicit MainMenu(QWidget* parent = nullptr);

    /// Leaves a command or a whole top-level popup out from the next Rebuild() on.
    void SetCommandPresent(CommandId id, bool present);
    void SetPopupPresent(TopMenu popup, bool present);
    void Rebuild();

    /// Null when the popup is absent or empty.
    QMenu* Popup(TopMenu popup) const;
    QMenu* OptionsMenu() const { return m_optionsMenu; }

private:
    QMenu& PopupAt(const MenuPath& path);
    void ApplyMainMenuReplacements();
    void AddOptionsMenu();
    void RemoveOptionsMenu();

    std::set<CommandId> m_absentCommands;
    std::set<TopMenu> m_absentPopups;
    std::map<TopMenu, QMenu*> m_popups;
    QMenu* m_optionsMenu = nullptr;
};

/// The texts of the top-level items in the order of TopMenu, for LoadLanguageReplacementFile().
std::span<const int> MainMenuTextIds();
