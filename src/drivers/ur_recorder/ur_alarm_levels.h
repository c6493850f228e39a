#pragma once

#include "drivers/kit/recorder/listed_alarm_levels.h"

/// The recorder's setup lists its levels.
class URAlarmLevels : public ListedAlarmLevels {
protected:
    std::optional<QByteArrayList> ReadList(const DriverCall& call) override;
    void End(const DriverCall& call) override;
    std::optional<int> DecimalsOf(const DriverCall& call, const QByteArray& range) const override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;
};
