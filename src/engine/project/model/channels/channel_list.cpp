#include "engine/project/model/channels/channel_list.h"

#include <algorithm>

ChannelList::ChannelList() = default;
ChannelList::ChannelList(ChannelList&&) noexcept = default;
ChannelList& ChannelList::operator=(ChannelList&&) noexcept = default;
ChannelList::~ChannelList() = default;

ChannelList::ChannelList(const ChannelList& other)
{
    m_channels.reserve(other.m_channels.size());
    for (const Channel& channel : other)
        m_channels.push_back(std::make_unique<Channel>(channel));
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
