#pragma once

#include "engine/acquisition/alarms/online_alarms.h"

#include <QStringList>

/// The current alarms of one active server connection, as last received.
struct ServerAlarmList {
    int connection = 0;
    QString serverName = {}; ///< the connection's name
    std::vector<AlarmMessageInfo> records = {};
};

struct ServerAlarmId {
    int connection = 0;
    QUuid projectGuid = {};
    int channelNumber = 0;
    int level = 0;
    int alarmId = 0;
};

/// What the online alarm window needs of the remote client. Unconnected, there are no servers. GUI thread only.
class ServerAlarms {
public:
    virtual ~ServerAlarms() = default;

    /// Moves on whenever a list or the set of connections changes.
    virtual std::uint64_t Version() { return 0; }
    virtual std::vector<ServerAlarmList> Lists() { return {}; }
    /// The remote views that are open.
    virtual std::vector<std::shared_ptr<CProject>> RemoteViews() { return {}; }

    virtual QStringList ZClientGetAckComments(int /*connection*/, const QUuid& /*projectGuid*/) { return {}; }
    /// False when a server could not be reached.
    virtual bool ZClientAckAlarm(const std::vector<ServerAlarmId>&, const QString& /*comment*/) { return false; }
    /// Has every server drop its acknowledged alarms that have gone.
    virtual void ZClientRemoveAckAlarms() {}
};
