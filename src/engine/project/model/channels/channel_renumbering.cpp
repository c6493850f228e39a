#include "engine/project/model/channels/channel_renumbering.h"

#include "engine/project/model/project.h"

#include <QHash>

std::vector<int> ChannelIds(const CProject& project)
{
    std::vector<int> ids;
    for (const Channel& channel : project.channels)
        ids.push_back(channel.settings.uniqueId);
    return ids;
}

std::optional<ChannelRenumbering> FollowChannels(const std::vector<int>& idsBefore, const CProject& project)
{
    const std::vector<int> ids = ChannelIds(project);
    if (ids == idsBefore)
        return std::nullopt;
    QHash<int, int> numberOfId;
    for (int position = 0; position < std::ssize(ids); ++position)
        numberOfId.insert(ids[position], position + 1);
    std::vector<int> numbers;
    for (const int id : idsBefore)
        numbers.push_back(numberOfId.value(id));
    return [numbers = std::move(numbers)](int number) {
        return number >= 1 && number <= std::ssize(numbers) ? numbers[number - 1] : number;
    };
}
