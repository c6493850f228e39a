#pragma once

#include "common/system/main_tick_rest.h"
#include "common/time/time_value.h"
#include "engine/hooks/remote_server.h"
#include "engine/settings/users/user_records.h"

#include <QUuid>

#include <atomic>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

/// What the server knows of one client. Any thread, where nothing else is said.
class ZServConnectionInfo {
public:
    ZServConnectionInfo(int clientId, bool onThisComputer, const QString& peerAddress = {})
        : id(clientId), isLocal(onThisComputer), address(peerAddress)
    {
    }

    RemoteRequester Requester() const { return static_cast<RemoteRequester>(id + 1); }

    /// Queues a frame for the connection's thread. A client that lets too much pile up is closed.
    bool Queue(const QByteArray& frame)
    {
        const std::scoped_lock lock(m_lock);
        if (m_queued.size() + frame.size() > MostQueuedBytes)
            closing = true;
        else
            m_queued += frame;
        return !closing;
    }

    QByteArray TakeQueued()
    {
        const std::scoped_lock lock(m_lock);
        return std::exchange(m_queued, {});
    }

    const int id;
    const bool isLocal;
    const QString address;
    std::atomic<int> maxScansPerPass = 100;
    std::atomic<int> updateInterval = 0; ///< seconds; 0 for every scan
    std::atomic<bool> alarmTransmission = false;
    std::atomic<bool> alarmListChanged = false;
    std::atomic<bool> outputsChanged = false;
    std::atomic<bool> serviceCompanion = false;
    std::atomic<bool> suspended = false; ///< it has asked for a pause of the pushed data
    std::atomic<bool> closing = false;
    /// Until when it waits for its next command, on the steady clock. A client that never says so waits for ever.
    std::atomic<double> waitsUntil = std::numeric_limits<double>::infinity();

    LDAPUserInfo directoryUser; ///< its user's groups, as it states them; its own thread, or while that waits

    // The devices that it has taken from the measurement, which get back there when it goes. Its own thread.
    std::multiset<int> suspendedDevices;
    std::set<int> lockedDevices;
    /// By project, the unique ids of the channels as it has loaded them. Its own thread, or while that waits.
    std::map<QUuid, std::shared_ptr<const std::vector<int>>> loadedChannels;
    std::map<QUuid, std::shared_ptr<ClientsProject>> projects; ///< GUI thread
    /// By project and `SharedFile`, or 0 for the configuration: what it has reserved, and when. GUI thread.
    std::map<std::pair<QUuid, int>, TimeValue> reservations;

private:
    const MainTickUse m_tickUse; // the tick carries out what clients ask for
    static constexpr qsizetype MostQueuedBytes = 16 << 20;

    std::mutex m_lock;
    QByteArray m_queued;
};
