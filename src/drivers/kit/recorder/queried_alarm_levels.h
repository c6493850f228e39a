#pragma once

#include "drivers/kit/recorder/alarm_levels.h"

/// For a recorder that tells the range of a channel and each of its levels when it is asked for it. The first level of
/// a channel can have a delay.
class QueriedAlarmLevels : public AlarmLevelProtocol {
protected:
    /// In commands. Empty for a channel that the device does not have.
    virtual QString ChannelOf(const DriverCall& call, const DeviceUpdateInfo& level) const;
    /// Whether its range is in an "SO" line, and not in an "SR" line.
    virtual bool IsComputed(const DriverCall& call, const QString& channel) const = 0;
    /// From an "SR" line in capitals.
    virtual std::optional<int> DecimalsOf(const DriverCall& /*call*/, const QByteArray& range) const
    {
        return DecimalsOfUsualRange(range);
    }

    std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) override;
    QString TypeText(const DeviceUpdateInfo& level) override;
    bool IsHeldAlready(const DeviceUpdateInfo& level, int decimals) override;
    QString RefusalText(const RecorderReply& reply) override;

    /// The command for a level. `rest` is what follows its limit.
    static QByteArray MakeSetting(const QString& channel, const DeviceUpdateInfo& level, int rawLimit,
                                  const QByteArray& rest = {});
    static bool HasDelay(const DeviceUpdateInfo& level);

    /// What the recorder holds for the level that was read last, from "ON" on; empty for one that is off.
    QByteArrayList heldFields;

private:
    /// An error is noted in the level.
    std::optional<QByteArray> Ask(int index, const QByteArray& query, DeviceUpdateInfo& level);
    std::optional<int> ReadDecimals(const DriverCall& call, const QString& channel, DeviceUpdateInfo& level);
};
