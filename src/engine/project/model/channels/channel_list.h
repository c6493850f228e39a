#pragma once

#include "engine/project/model/channels/channel.h"

#include <cstddef>
#include <iterator>
#include <memory>
#include <vector>

/// Work on so many must not keep the windows waiting.
inline constexpr int ManyChannels = 1000;

/// The channels of a project, numbered 1, 2, 3 ... in list order. A channel keeps its address for as long as it is
/// in a list, also when the list is moved; copying the list copies the channels.
///
/// Changed on the GUI thread only, and in a running project only while the measurement thread is held off.
class ChannelList {
    using Storage = std::vector<std::unique_ptr<Channel>>;

    template <typename Value>
    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = Channel;
        using difference_type = std::ptrdiff_t;
        using pointer = Value*;
        using reference = Value&;

        Iterator() = default;
        explicit Iterator(Storage::const_iterator place) : m_place(place) {}

        Value& operator*() const { return **m_place; }
        Value* operator->() const { return m_place->get(); }
        Iterator& operator++()
        {
            ++m_place;
            return *this;
        }
        Iterator operator++(int) { return Iterator(m_place++); }
        bool operator==(const Iterator&) const = default;

    private:
        Storage::const_iterator m_place;
    };

public:
    ChannelList();
    ChannelList(const ChannelList& other);
    ChannelList(ChannelList&&) noexcept;
    ChannelList& operator=(const ChannelList& other);
    ChannelList& operator=(ChannelList&&) noexcept;
    ~ChannelList();

    int Count() const { return static_cast<int>(m_channels.size()); }
    bool IsEmpty() const { return m_channels.empty(); }

    /// By 0-based position, unchecked.
    Channel& operator[](int position) { return *m_channels[static_cast<std::size_t>(position)]; }
    const Channel& operator[](int position) const { return *m_channels[static_cast<std::size_t>(position)]; }

    /// By 1-based number; null when there is none.
    Channel* Find(int number) { return Has(number) ? &(*this)[number - 1] : nullptr; }
    const Channel* Find(int number) const { return Has(number) ? &(*this)[number - 1] : nullptr; }

    Channel& Append(Channel channel);
    /// These two renumber the channels that follow. References in formulas, groups and so on are the caller's job.
    Channel& Insert(int position, Channel channel);
    void Remove(int position, int count = 1);

    Iterator<Channel> begin() { return Iterator<Channel>(m_channels.begin()); }
    Iterator<Channel> end() { return Iterator<Channel>(m_channels.end()); }
    Iterator<const Channel> begin() const { return Iterator<const Channel>(m_channels.begin()); }
    Iterator<const Channel> end() const { return Iterator<const Channel>(m_channels.end()); }

private:
    bool Has(int number) const { return number >= 1 && number <= Count(); }
    void RenumberFrom(int position);

    Storage m_channels;
};
