#pragma once

#include "drivers/kit/recorder/listed_alarm_levels.h"

/// The alarm levels of a system, in its "SA" lines. The relay of a level stays as it is.
class DarwinAlarmLevels : public ListedAlarmLevels {
protected:
    QByteArray MakeListRequest(const DriverCall& call, int first, int last) override;
    std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) override;
    QString TypeText(const DeviceUpdateInfo& level) override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;

private:
    std::optional<int> ReadDecimals(const QString& channel) const;

    QByteArray m_relay; ///< Of the level that was read last.
};
