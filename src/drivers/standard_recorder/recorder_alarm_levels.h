#pragma once

#include "drivers/kit/recorder/listed_alarm_levels.h"

/// The alarm levels of a standard recorder, in its "SA" lines.
class YRecorderAlarmLevels : public ListedAlarmLevels {
protected:
    QByteArray MakeListRequest(const DriverCall& call, int first, int last) override;
    void End(const DriverCall& call) override;
    std::optional<int> DecimalsOf(const DriverCall& call, const QByteArray& line) const override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;
};
