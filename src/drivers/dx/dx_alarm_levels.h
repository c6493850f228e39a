#pragma once

#include "drivers/dx/dx_settings.h"
#include "drivers/kit/recorder/queried_alarm_levels.h"

/// Recorders with an audit trail of their own record nothing while their levels change.
class DXAlarmLevels : public QueriedAlarmLevels {
protected:
    bool Begin(const DriverCall& call) override;
    void End(const DriverCall& call) override;
    bool IsComputed(const DriverCall& call, const QString& channel) const override;
    std::optional<int> DecimalsOf(const DriverCall& call, const QByteArray& range) const override;
    RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override;

private:
    /// The answer of the recorder until it is in the mode, and then an acceptance.
    RecorderReply EnsureEngineeringMode(const DriverCall& call);

    Flags<RecorderState> m_stopped;
    std::optional<RecorderReply> m_engineering;
};
