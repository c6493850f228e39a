#include "toolkit/menus/command_set.h"

namespace {

template <class Function>
const Function* FindIn(const std::unordered_map<CommandId, Function>& functions, CommandId id)
{
    const auto found = functions.find(id);
    return found != functions.end() && found->second ? &found->second : nullptr;
}

} // namespace

void CommandSet::Handle(CommandId id, CommandHandler handler, CommandRule rule)
{
    m_handlers[id] = std::move(handler);
    if (rule)
        SetRule(id, std::move(rule));
}

void CommandSet::SetRule(CommandId id, CommandRule rule)
{
    m_rules[id] = std::move(rule);
}

const CommandHandler* CommandSet::FindHandler(CommandId id) const
{
    return FindIn(m_handlers, id);
}

const CommandRule* CommandSet::FindRule(CommandId id) const
{
    return FindIn(m_rules, id);
}
