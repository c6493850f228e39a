#include "engine/project/model/channels/channel_list.h"

#include "common/system/ordered_work.h"
#include "common/system/program_state.h"

#include <algorithm>
#include <thread>

ChannelList::ChannelList() = default;
ChannelList::ChannelList(ChannelList&&) noexcept = default;

ChannelList& ChannelList::operator=(ChannelList&& other) noexcept
{
    ChannelList(std::move(other)).m_channels.swap(m_channels);
    return *this;
}

ChannelList::~ChannelList()
{
    if (Count() < ManyChannels || !IsUserInterfaceThread())
        return;
    try {
        std::thread([channels = std::move(m_channels)] {}).detach();
    } catch (const std::exception&) {
        // The computer has no more threads, so the windows wait until they are freed.
    }
}

ChannelList::ChannelList(const ChannelList& other) : m_channels(other.m_channels.size())
{
    // Many channels fill many megabytes, and fresh memory takes time.
    constexpr std::int64_t ChannelsPerPart = 250;
    const std::int64_t count = Count();
    const auto copyPart = [&](int, std::int64_t part, int) {
        const std::int64_t end = std::min(count, (part + 1) * ChannelsPerPart);
        for (std::int64_t position = part * ChannelsPerPart; position < end; ++position)
            m_channels[position] = std::make_unique<Channel>(*other.m_channels[position]);
    };
    OrderedWork((count + ChannelsPerPart - 1) / ChannelsPerPart, copyPart).Run([](auto...) { return true; });
}

ChannelList& ChannelList::operator=(const ChannelList& other)
{
    if (this != &other)
        *this = ChannelList(other);
    return *this;
}

Channel& ChannelList::Append(Channel channel)
{
    return Insert(Count(), std::move(channel));
}

Channel& ChannelList::Insert(int position, Channel channel)
{
    position = std::clamp(position, 0, Count());
    m_channels.insert(m_channels.begin() + position, std::make_unique<Channel>(std::move(channel)));
    RenumberFrom(position);
    return (*this)[position];
}

void ChannelList::Remove(int position, int count)
{
    if (position < 0 || position >= Count() || count <= 0)
        return;
    const auto first = m_channels.begin() + position;
    m_channels.erase(first, first + std::min(count, Count() - position));
    RenumberFrom(position);
}

void ChannelList::RenumberFrom(int position)
{
    for (; position < Count(); ++position)
        (*this)[position].number = position + 1;
}
