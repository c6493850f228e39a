#pragma once

#include "drivers/kit/recorder/alarm_levels.h"
#include "drivers/mx_mw/mw/mw_settings.h"

/// Sends a project's alarm levels. The unit takes them only while it does not record.
class MWAlarmLevels : public AlarmLevelProtocol {
public:
    explicit MWAlarmLevels(MWDeviceConfig& settings) : m_settings(settings) {}

protected:
    bool Begin(const DriverCall& call) override;
    void End(const DriverCall& call) override;
    std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) override;
    QString TypeText(const DeviceUpdateInfo& level) override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;
    QString RefusalText(const RecorderReply& reply) override;

private:
    MWDeviceConfig& m_settings;
};
