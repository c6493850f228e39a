#pragma once

#include "engine/project/change/channel_watch.h"
#include "engine/project/model/channels/channel_renumbering.h"

/// Gives channels that were chosen by number, while the project had these ids, the numbers that they have now. False
/// when none is left. GUI thread.
template <class Number>
bool FollowChosenChannels(std::vector<Number>& chosen, const std::vector<int>& idsBefore, const CProject& project)
{
    const auto renumber = chosen.empty() ? std::nullopt : FollowChannels(idsBefore, project);
    if (!renumber)
        return true;
    for (Number& number : chosen)
        number = static_cast<Number>((*renumber)(static_cast<int>(number)));
    std::erase(chosen, Number{0});
    return !chosen.empty();
}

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
