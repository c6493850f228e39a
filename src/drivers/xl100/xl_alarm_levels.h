#pragma once

#include "drivers/kit/recorder/queried_alarm_levels.h"

/// A level keeps the relay that the logger switches with it.
class XLAlarmLevels : public QueriedAlarmLevels {
protected:
    void End(const DriverCall& call) override;
    QString ChannelOf(const DriverCall& call, const DeviceUpdateInfo& level) const override;
    bool IsComputed(const DriverCall& call, const QString& channel) const override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;
};
