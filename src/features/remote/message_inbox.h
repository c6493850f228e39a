#pragma once

#include "engine/hooks/remote_messages.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>

/// A received message that somebody may be waiting for.
struct ZServMessageInfo {
    int code = 0;
    RemotePayload payload = {};
};

/// Keeps the newest of such messages until they are taken. Any thread.
class MessageInbox {
public:
    void ZServPostMessageInfo(ZServMessageInfo message)
    {
        message.payload.text.truncate(LongestText);
        message.payload.text.squeeze();
        const std::scoped_lock lock(m_lock);
        if (m_messages.size() >= MostMessages)
            m_messages.pop_front();
        m_messages.push_back(std::move(message));
    }

    /// The first of that code about that project or, with a null GUID, about any.
    std::optional<RemotePayload> ZServTakeMessageInfo(const QUuid& projectGuid, int code)
    {
        const std::scoped_lock lock(m_lock);
        const auto found = std::ranges::find_if(m_messages, [&](const ZServMessageInfo& message) {
            return message.code == code && (projectGuid.isNull() || message.payload.projectGuid == projectGuid);
        });
        if (found == m_messages.end())
            return std::nullopt;
        const RemotePayload payload = found->payload;
        m_messages.erase(found);
        return payload;
    }

private:
    static constexpr std::size_t MostMessages = 500;
    static constexpr qsizetype LongestText = 100'000;

    std::mutex m_lock;
    std::deque<ZServMessageInfo> m_messages;
};
