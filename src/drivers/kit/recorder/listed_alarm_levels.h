#pragma once

#include "drivers/kit/recorder/alarm_levels.h"

/// For a recorder that lists the settings of a range of channels: they are read once, before the first level.
class ListedAlarmLevels : public AlarmLevelProtocol {
protected:
    /// For the channels from `first` to `last`, which count from 0. Its answer ends with "EN".
    virtual QByteArray MakeListRequest(const DriverCall& /*call*/, int /*first*/, int /*last*/) { return {}; }
    /// Asks for the list, unless a recorder hands it out otherwise. Nothing when it does not come whole.
    virtual std::optional<QByteArrayList> ReadList(const DriverCall& call);

    /// From the "SR" line of a channel, in capitals.
    virtual std::optional<int> DecimalsOf(const DriverCall& /*call*/, const QByteArray& range) const
    {
        return DecimalsOfUsualRange(range);
    }

    bool Begin(const DriverCall& call) override;
    std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) override;
    /// The recorder releases the port only after a moment.
    void End(const DriverCall& call) override;

    /// The first line of the list that begins so; empty when there is none.
    QByteArray FindLine(const QByteArray& start) const;
    /// Empty for a channel that the device does not have.
    static QString ChannelNameOf(const DriverCall& call, const DeviceUpdateInfo& level);

private:
    QByteArrayList m_settings;
};
