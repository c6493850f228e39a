#include "engine/project/model/channels/channel_renumbering.h"

#include "engine/project/model/project.h"

#include <QHash>

#include <utility>

std::vector<int> ChannelIds(const CProject& project)
{
    std::vector<int> ids;
    ids.reserve(project.channels.Count());
    for (const Channel& channel : project.channels)
        ids.push_back(channel.settings.uniqueId);
    return ids;
}

std::optional<ChannelRenumbering> FollowChannels(const std::vector<int>& idsBefore, const CProject& project)
{
    const std::vector<int> ids = ChannelIds(project);
    if (ids == idsBefore)
        return std::nullopt;
    // A project file may have doubled ids. Channels that share one keep their order.
    QHash<int, int> numberOfId;
    numberOfId.reserve(std::ssize(ids));
    std::vector<int> nextOfSameId(ids.size() + 1);
    for (int number = static_cast<int>(ids.size()); number > 0; --number)
        nextOfSameId[number] = std::exchange(numberOfId[ids[number - 1]], number);
    std::vector<int> numbers;
    for (const int id : idsBefore) {
        const auto number = numberOfId.find(id);
        numbers.push_back(number == numberOfId.end() ? 0 : std::exchange(*number, nextOfSameId[*number]));
    }
    return [numbers = std::move(numbers)](int number) {
        return number >= 1 && number <= std::ssize(numbers) ? numbers[number - 1] : number;
    };
}

std::optional<ChannelRenumbering> EditedChannels::TakeRenumbering()
{
    return FollowChannels(std::exchange(m_ids, ChannelIds(m_project)), m_project);
}
