#pragma once

#include "drivers/kit/recorder/alarm_levels.h"
#include "drivers/smart_dac/smart_dac_settings.h"

/// Brings the recorder's alarm levels in line with a project's.
class SmartDacAlarmLevels : public AlarmLevelProtocol {
public:
    explicit SmartDacAlarmLevels(const SmartDacDeviceInfo& settings) : m_channels(settings.Channels()) {}

private:
    bool Begin(const DriverCall& call) override;
    std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;
    QString RefusalText(const RecorderReply& reply) override;

    std::optional<QByteArrayList> Ask(DeviceUpdateInfo& level, const QByteArray& query);

    const std::vector<SmartDacChannel> m_channels;
    int m_device = 0;
};
