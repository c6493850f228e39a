#pragma once

#include "engine/project/model/project.h"
#include "engine/project/model/state/view_state.h"

/// Tells long work whether a new configuration has replaced the channels, which it then knows by wrong positions. The
/// project is in use all the time. GUI thread.
class ChannelWatch {
public:
    explicit ChannelWatch(const CProject& project)
        : m_project(&project), m_replacedLists(project.views.retiredChannels.size())
    {
    }

    bool WereReplaced() const { return m_project->views.retiredChannels.size() != m_replacedLists; }

private:
    const CProject* m_project;
    std::size_t m_replacedLists;
};
