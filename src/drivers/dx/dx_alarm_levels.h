#pragma once

#include "drivers/dx/dx_settings.h"
#include "drivers/kit/recorder/alarm_levels.h"

/// Recorders with an audit trail of their own record nothing while their levels change.
class DXAlarmLevels : public AlarmLevelProtocol {
protected:
    bool Begin(const DriverCall& call) override;
    void End(const DriverCall& call) override;
    std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) override;
    QString TypeText(const DeviceUpdateInfo& level) override;
    bool IsHeldAlready(const DeviceUpdateInfo& level, int decimals) override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;
    QString RefusalText(const RecorderReply& reply) override;

private:
    /// An error is noted in the level.
    std::optional<QByteArray> Ask(int index, const QByteArray& query, DeviceUpdateInfo& level);
    std::optional<int> ReadDecimals(const DriverCall& call, const QString& channel, DeviceUpdateInfo& level);
    /// The answer of the recorder until it is in the mode, and then an acceptance.
    RecorderReply EnsureEngineeringMode(const DriverCall& call);

    Flags<DXState> m_stopped;
    std::optional<RecorderReply> m_engineering;
};
