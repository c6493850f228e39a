#pragma once

#include "engine/hooks/remote_messages.h"

#include <QString>
#include <QUuid>

#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>

enum class AAMCommand : int {
    SuspendDevice = 1, ///< `value` is the `SuspendMode`; `text` may hold the user's ID and name, on two lines
    QueryDeviceInfo = 2,
    SuspendOnline = 3,
    SuspendConnection = 4, ///< a `value` of 0 resumes it
    ResumeOnline = 5,      ///< undoes a `SuspendOnline`, also one that still waits for its turn; not queued
    ReturnConnection = 6,  ///< resumes it only if it is suspended, for a client that has gone
};

/// What a remote client wants done with a device.
struct AAMCommandInfo {
    AAMCommand code = {};
    QString text = {};
    int device = 0;
    int value = 0;
    RemoteRequester requester = RemoteRequester::None; ///< who gets the result
    QUuid question = {};                               ///< of his, which the result names
};

/// The device commands of remote clients, which can take seconds or need repeating.
class DeviceCommandQueue {
public:
    /// Any thread.
    void Add(const AAMCommandInfo& command);
    /// Carries out the first command. One thread only.
    void HandleCommands();
    bool HasCommands();

private:
    std::optional<AAMCommandInfo> TakeFirst();
    void ResumeOnline(int device);
    void EndSuspending();
    void Execute(const AAMCommandInfo& command);
    void QueryInfo(int device);
    bool SuspendConnection(int device);
    void ResumeConnection(const AAMCommandInfo& command);

    std::mutex m_mutex;
    std::deque<AAMCommandInfo> m_commands;
    std::optional<int> m_suspending; ///< the device that a `SuspendOnline` is taking at this moment
    int m_resumesDue = 0;            ///< of that device, once it is taken

    // By device index.
    std::set<int> m_queryOnOpen;
    std::map<int, int> m_failedReopens;
    std::set<int> m_takenConnections;
};
