#pragma once

#include "toolkit/menus/command_set.h"

#include <QIcon>
#include <QKeySequence>
#include <QList>
#include <QPointer>
#include <QStringList>

#include <map>

class QAction;
class QWidget;

/// The top-level items of the menu bar, numbered as the language replacement file numbers them.
enum class TopMenu {
    BatchManager,
    Project,
    Display,
    DataAcquisition,
    Mathematic,
    Configuration,
    Extras,
    Window,
    Help
};

/// A popup of the main menu: `{TopMenu::Project, {"E&xtras", "Dynamic alarm file"}}`.
struct MenuPath {
    TopMenu top;
    QStringList popups{};
};

/// How a command presents itself.
struct CommandInfo {
    CommandId id = 0;
    QString caption{};
    std::optional<MenuPath> menu{}; ///< Empty: not in the main menu.
    QIcon icon{};
    QList<QKeySequence> shortcuts{};
    QString toolTip{};   ///< Empty: the caption.
    QString statusTip{}; ///< Shown in the status bar's message pane.
    int helpTopic = 0;   ///< For the dialogs that it opens, unless they have one of their own.
};

/// Every command of the program. Menus, toolbars, shortcuts and code all run a command through Execute(), which asks
/// its rule at that moment, so a handler need not check rights. Handler and rule are each looked up in the active
/// window's set first, then in the application's. A command without a handler is disabled. GUI thread only.
class CommandRegistry : public QObject {
    Q_OBJECT

public:
    /// One line of the main menu; id 0 is a separator.
    struct MenuEntry {
        MenuPath path;
        CommandId id;
    };

    /// Declares a command, or changes how it presents itself. The main menu lists commands in the order of their
    /// first definition with a menu path.
    void Define(const CommandInfo& info, CommandHandler handler = {}, CommandRule rule = {});
    void AddSeparator(const MenuPath& path);
    const CommandInfo* Find(CommandId id) const;
    const std::vector<MenuEntry>& MenuEntries() const { return m_menuEntries; }

    /// The application's handlers and rules. A subsystem enables its commands with `Application().Handle(id, ...)`,
    /// which keeps a rule that was set before.
    CommandSet& Application() { return m_application; }
    /// Makes a window's set the first to be asked; null when no window is active. XView does this itself.
    void SetActiveSet(CommandSet* set);
    CommandSet* ActiveSet() const { return m_activeSet; }

    /// `window` stands in for the active window's set when it is given.
    CommandState State(CommandId id, const CommandSet* window = nullptr) const;
    /// Runs the command if its rule allows it now, and tells whether it ran.
    bool Execute(CommandId id, const CommandSet* window = nullptr);

    void SetHelpTopic(CommandId id, int topic) { m_infos[id].helpTopic = topic; }
    /// Opens the manual for a dialog without a topic of its own: where the running command belongs or, if that is the
    /// active window's, as the window does.
    void OpenHelpOnRunning();

    /// The one action of a command, shared by the main menu, the main toolbars and the shortcut. Its objectName is
    /// the id.
    QAction* Action(CommandId id);
    /// A further action for a popup or a window's own toolbar, with a caption of its own (empty: the registered one)
    /// and no shortcut. With `window` it always addresses that window, active or not.
    QAction* CreateAlias(CommandId id, const QString& caption, QObject* parent, const CommandSet* window = nullptr);
    /// The command of an action from Action() or CreateAlias(); 0 for any other.
    static CommandId IdOf(const QAction& action);

    /// Makes the shortcuts work in the main window and keeps the states of toolbar buttons current from now on.
    void AttachTo(QWidget& mainWindow);
    /// Asks the rules of the commands among these actions and shows the answers.
    void UpdateStates(const QList<QAction*>& actions);
    /// The same for every command that has a button on a visible toolbar.
    void UpdateToolBarStates();

signals:
    void ActiveSetChanged();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QAction* NewAction(CommandId id, QObject* parent, const CommandSet* window);
    void UpdateState(QAction& action);

    std::map<CommandId, CommandInfo> m_infos;
    std::map<CommandId, QAction*> m_actions;
    std::vector<MenuEntry> m_menuEntries;
    CommandSet m_application;
    QPointer<CommandSet> m_activeSet;
    std::optional<CommandId> m_running; ///< 0 while a window handles it
    QPointer<QWidget> m_mainWindow;
};

/// The program's registry. It lives as long as the QApplication.
CommandRegistry& TheCommandRegistry();
