#pragma once

#include "engine/project/change/channel_watch.h"
#include "engine/project/model/channels/channel_renumbering.h"

/// The channels of a printout that begins anew when a configuration replaces them. GUI thread.
class PrintedChannels : public ChannelWatch {
public:
    explicit PrintedChannels(const CProject& project)
        : ChannelWatch(project), m_project(project), m_ids(ChannelIds(project))
    {
    }

    /// Gives the chosen ones the numbers that they have now. False when none is left.
    template <class Number>
    bool Follow(std::vector<Number>& chosen) const
    {
        return FollowChosenChannels(chosen, m_ids, m_project);
    }

private:
    const CProject& m_project;
    const std::vector<int> m_ids;
};
