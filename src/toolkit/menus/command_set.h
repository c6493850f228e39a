#pragma once

#include <QObject>
#include <QString>

#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

/// The number of a menu, toolbar or shortcut command. 0 names no command.
using CommandId = int;

/// The answer of a command's rule. A rule that only enables simply returns a bool.
struct CommandState {
    CommandState(bool isEnabled = false, std::optional<bool> isChecked = {}) : enabled(isEnabled), checked(isChecked) {}

    bool enabled;
    std::optional<bool> checked; ///< Empty: the command has no check mark.
};

using CommandHandler = std::function<void()>;

/// Tells from the program's state and the user's rights whether a command may run now. Asked often: keep it cheap.
using CommandRule = std::function<CommandState()>;

/// One entry of an options, context or drop-down menu: `{33441, "Lock window"}`, `MenuItem::Separator()` or
/// `MenuItem::Popup("&Export", {...})`.
struct MenuItem {
    CommandId id = 0;
    QString text{}; ///< Empty for a command: its registered caption.
    std::vector<MenuItem> items{};

    static MenuItem Separator() { return {}; }
    static MenuItem Popup(const QString& text, std::vector<MenuItem> items) { return {0, text, std::move(items)}; }
};

/// The handlers and rules of one owner: the application or one window. GUI thread only.
class CommandSet : public QObject {
public:
    /// Sets the handler of a command and, when one is given, its rule. Without a rule the command is always enabled.
    void Handle(CommandId id, CommandHandler handler, CommandRule rule = {});
    /// Sets the rule alone. The command stays disabled until somebody handles it.
    void SetRule(CommandId id, CommandRule rule);

    const CommandHandler* FindHandler(CommandId id) const;
    const CommandRule* FindRule(CommandId id) const;

    /// Shown in the menu bar as "Options" while this set belongs to the active window.
    std::vector<MenuItem> optionsMenu;

private:
    std::unordered_map<CommandId, CommandHandler> m_handlers;
    std::unordered_map<CommandId, CommandRule> m_rules;
};
