#include "app/features.h"

#include "app/commands/commands.h"

Features::Features()
{
    // One line for each subsystem: `RegisterName();` or `Keep(RegisterName());`.

    // Last: the commands that needed only a window kind or an interface of those above.
    HandleFeatureCommands();
}

Features::~Features()
{
    while (!m_kept.empty())
        m_kept.pop_back();
}
