#pragma once

#include "engine/project/model/channels/formula_references.h"

#include <optional>
#include <vector>

class CProject;

// For what names channels by number, and is to follow them when channels are inserted or removed.

/// The unique ids, by position.
std::vector<int> ChannelIds(const CProject& project);

/// Where the channels that had these ids, by position, are now; 0 for one that is gone. Nothing while all are in their
/// places.
std::optional<ChannelRenumbering> FollowChannels(const std::vector<int>& idsBefore, const CProject& project);

/// Others may insert or remove channels while a dialog edits what names some.
class EditedChannels {
public:
    explicit EditedChannels(const CProject& project) : m_project(project), m_ids(ChannelIds(project)) {}

    /// Where they have gone since the last call; nothing while all are in their places.
    std::optional<ChannelRenumbering> TakeRenumbering();

private:
    const CProject& m_project;
    std::vector<int> m_ids;
};

/// Gives channels that were chosen by number, while the project had these ids, the numbers that they have now. False
/// when none is left.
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
