#include "toolkit/menus/command_registry.h"

#include "common/system/manual.h"
#include "common/system/program_state.h"
#include "common/system/thread_rules.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/help_topic.h"
#include "toolkit/menus/running_command.h"

#include <QAction>
#include <QApplication>
#include <QEvent>
#include <QScopedValueRollback>
#include <QTimer>
#include <QToolBar>

#include <algorithm>
#include <chrono>

namespace {

constexpr std::chrono::milliseconds ToolBarUpdatePeriod{200};

class CommandAction : public QAction {
public:
    CommandAction(CommandId commandId, const CommandSet* set, QObject* parent)
        : QAction(parent), id(commandId), window(set), boundToWindow(set != nullptr)
    {
    }

    /// An action of a window that has closed must not fall through to another window.
    bool IsOrphan() const { return boundToWindow && !window; }

    const CommandId id;
    const QPointer<const CommandSet> window;
    const bool boundToWindow;
};

QString PlainCaption(QString caption)
{
    return caption.remove('&').remove("...");
}

/// An empty caption is the command's own.
void Present(QAction& action, const CommandInfo& info, const QString& ownCaption = {})
{
    const QString& caption = ownCaption.isEmpty() ? info.caption : ownCaption;
    action.setText(caption);
    if (action.icon().cacheKey() != info.icon.cacheKey())
        action.setIcon(info.icon);
    action.setToolTip(info.toolTip.isEmpty() ? PlainCaption(caption) : info.toolTip);
    action.setStatusTip(info.statusTip);
}

int TopicOfBar(const QWidget* widget)
{
    while (widget && !widget->property(HelpTopicProperty).isValid())
        widget = widget->parentWidget();
    return widget ? widget->property(HelpTopicProperty).toInt() : 0;
}

/// The window's function, else the application's.
template <class Function>
const Function* Route(const Function* (CommandSet::*find)(CommandId) const, CommandId id, const CommandSet* window,
                      const CommandSet& application)
{
    const Function* function = window ? (window->*find)(id) : nullptr;
    return function ? function : (application.*find)(id);
}

} // namespace

void CommandRegistry::Define(const CommandInfo& info, CommandHandler handler, CommandRule rule)
{
    m_infos[info.id] = info;
    if (info.menu) {
        const auto entry = std::ranges::find(m_menuEntries, info.id, &MenuEntry::id);
        if (entry == m_menuEntries.end())
            m_menuEntries.push_back({*info.menu, info.id});
        else
            entry->path = *info.menu;
    } else {
        std::erase_if(m_menuEntries, [&](const MenuEntry& entry) { return entry.id == info.id; });
    }
    if (handler)
        m_application.Handle(info.id, std::move(handler));
    if (rule)
        m_application.SetRule(info.id, std::move(rule));

    QAction* action = Action(info.id);
    Present(*action, info);
    action->setShortcuts(info.shortcuts);
}

void CommandRegistry::AddSeparator(const MenuPath& path)
{
    m_menuEntries.push_back({path, 0});
}

const CommandInfo* CommandRegistry::Find(CommandId id) const
{
    const auto found = m_infos.find(id);
    return found != m_infos.end() ? &found->second : nullptr;
}

void CommandRegistry::SetActiveSet(CommandSet* set)
{
    if (m_activeSet == set)
        return;
    m_activeSet = set;
    emit ActiveSetChanged();
}

CommandState CommandRegistry::State(CommandId id, const CommandSet* window) const
{
    if (!window)
        window = m_activeSet;
    const CommandRule* rule = Route(&CommandSet::FindRule, id, window, m_application);
    CommandState state = rule ? (*rule)() : CommandState(true);
    state.enabled = state.enabled && Route(&CommandSet::FindHandler, id, window, m_application) != nullptr;
    return state;
}

bool CommandRegistry::Execute(CommandId id, const CommandSet* window)
{
    AssertGuiThread();
    if (!window)
        window = m_activeSet;
    if (!State(id, window).enabled)
        return false;
    // A copy, because the handler may close the window that owns it.
    const CommandHandler handler = *Route(&CommandSet::FindHandler, id, window, m_application);
    std::optional<CommandId> running = id;
    if (window && window->FindHandler(id))
        running = window == m_activeSet ? std::optional(0) : std::nullopt; // else it is a docking bar's
    const QScopedValueRollback marked(m_running, running);
    handler();
    return true;
}

void CommandRegistry::OpenHelpOnRunning()
{
    const CommandInfo* running = Find(m_running.value_or(0));
    const QWidget* focus = m_mainWindow && !m_running ? m_mainWindow->focusWidget() : nullptr;
    const bool besideWindows = focus && !(TheMDIClient() && TheMDIClient()->isAncestorOf(focus)); // as in a docking bar
    if (running || besideWindows || CurrentHelpTopic() != 0 || !Execute(Cmd::Help))
        OpenManualAtTopic(running ? running->helpTopic : TopicOfBar(focus));
}

QAction* CommandRegistry::Action(CommandId id)
{
    QAction*& action = m_actions[id];
    if (!action) {
        action = NewAction(id, this, nullptr);
        if (m_mainWindow)
            m_mainWindow->addAction(action);
    }
    return action;
}

QAction* CommandRegistry::CreateAlias(CommandId id, const QString& caption, QObject* parent, const CommandSet* window)
{
    QAction* action = NewAction(id, parent, window);
    const auto present = [this, id, caption, action] {
        const CommandInfo* info = Find(id);
        Present(*action, info ? *info : CommandInfo{.id = id}, caption);
    };
    present();
    if (Find(id)) // The command may be defined anew, as those of the user's script buttons are.
        connect(Action(id), &QAction::changed, action, present);
    UpdateState(*action);
    return action;
}

CommandId CommandRegistry::IdOf(const QAction& action)
{
    const auto* command = dynamic_cast<const CommandAction*>(&action);
    return command ? command->id : 0;
}

QAction* CommandRegistry::NewAction(CommandId id, QObject* parent, const CommandSet* window)
{
    auto* action = new CommandAction(id, window, parent);
    action->setObjectName(QString::number(id));
    action->setMenuRole(QAction::NoRole);
    connect(action, &QAction::triggered, this, [this, action] {
        const RunningCommand running;
        const QPointer<QAction> survivor = action;
        if (!action->IsOrphan())
            Execute(action->id, action->window);
        // Triggering has flipped the check mark, whatever the handler did.
        if (survivor)
            UpdateState(*survivor);
    });
    return action;
}

void CommandRegistry::AttachTo(QWidget& mainWindow)
{
    m_mainWindow = &mainWindow;
    for (const auto& [id, action] : m_actions)
        mainWindow.addAction(action);
    mainWindow.installEventFilter(this);

    if (IsServiceMode()) // nobody sees its tool bars
        return;
    auto* timer = new QTimer(&mainWindow);
    connect(timer, &QTimer::timeout, this, &CommandRegistry::UpdateToolBarStates);
    timer->start(ToolBarUpdatePeriod);
}

void CommandRegistry::UpdateStates(const QList<QAction*>& actions)
{
    for (QAction* action : actions)
        UpdateState(*action);
}

void CommandRegistry::UpdateToolBarStates()
{
    if (!m_mainWindow)
        return;
    for (const QToolBar* bar : m_mainWindow->findChildren<QToolBar*>()) {
        if (bar->isVisible())
            UpdateStates(bar->actions());
    }
}

void CommandRegistry::UpdateState(QAction& action)
{
    const auto* command = dynamic_cast<CommandAction*>(&action);
    if (!command)
        return;
    const CommandState state = command->IsOrphan() ? CommandState(false) : State(command->id, command->window);
    action.setEnabled(state.enabled);
    action.setCheckable(state.checked.has_value());
    action.setChecked(state.checked.value_or(false));
}

bool CommandRegistry::eventFilter(QObject* /*watched*/, QEvent* event)
{
    // Comes just before a key is matched against the shortcuts, which skips actions that were last seen disabled.
    if (event->type() == QEvent::ShortcutOverride) {
        for (const auto& [id, action] : m_actions) {
            if (!action->shortcut().isEmpty())
                UpdateState(*action);
        }
    }
    return false;
}

CommandRegistry& TheCommandRegistry()
{
    static QPointer<CommandRegistry> registry;
    if (!registry) {
        registry = new CommandRegistry;
        registry->setParent(QCoreApplication::instance());
    }
    return *registry;
}
