#pragma once

#include "engine/settings/users/user_records.h"

#include <QString>
#include <QUuid>

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

/// The alarms that a client's user has acknowledged in one go.
struct RemoteAcknowledgement {
    struct Alarm {
        QUuid projectGuid = {};
        int channelNumber = 0;
        int level = 0;
        int alarmId = 0;
    };

    QString userName = {};
    QString userId = {};
    QString comment = {};
    QString computer = {};
    std::vector<Alarm> alarms = {};
    LDAPUserInfo directoryUser = {}; ///< the user's groups, as the client states them
};

/// A change that a client has made to an alarm level of its view, or its wish to have the project saved.
struct ZServCommandInfo {
    /// The first five are also the byte before the value.
    enum class Code {
        Limit = 0,
        Delay = 1,
        LevelFlags = 2,
        Hysteresis = 3,
        ExtendedDelay = 4,
        SaveProject = 99,
    };
    static constexpr int NoSave = 0x1;
    static constexpr int NoPause = 0x2;

    Code code = Code::Limit;
    QUuid projectGuid = {};
    int channelNumber = 0;
    /// The unique ids of the channels by which the client counts, if they are known.
    std::shared_ptr<const std::vector<int>> loadedChannels = {};
    int level = 0;
    int options = 0; ///< for `SaveProject`, the `PathChange` bits
    int on = -1;     ///< negative leaves it, as for `type`
    int type = -1;
    QString value = {}; ///< for `SaveProject`, a new path or nothing
    QString userName = {};
    QString userId = {};
    LDAPUserInfo directoryUser = {}; ///< the user's groups, as the client states them
};

/// What clients ask of the alarms waits here for the GUI thread.
class AlarmWork {
public:
    /// Any thread. False when too much is waiting.
    bool AddAcknowledgement(RemoteAcknowledgement acknowledgement);
    bool AddCommand(ZServCommandInfo command);

    /// For the main tick: carries out one acknowledgement, and for a moment the commands.
    void RunNext();

private:
    template <class Entry>
    std::optional<Entry> TakeFirst(std::deque<Entry>& queue);

    std::mutex m_lock;
    std::deque<RemoteAcknowledgement> m_acknowledgements;
    std::deque<ZServCommandInfo> m_commands;
    bool m_running = false;
    double m_pausedUntil = 0;
};
