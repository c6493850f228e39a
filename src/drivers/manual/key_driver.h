#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/manual/key_channels.h"
#include "engine/devices/table/device_types.h"

/// Manual entry: a device without a port, whose every poll delivers the values that were last put in.
class KeyDriver : public DriverWithSettings<KeyChannelList> {
public:
    KeyDriver() : DriverWithSettings("KeyDriver", {DeviceType::KEYDRV}) {}

    /// Makes the user's entries the device's channels, and hands a change to the audit trail. `shown` is what the user
    /// began with. GUI thread.
    static void StoreEditedChannels(int index, KeyChannels channels, const KeyChannels& shown = {});

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer TypeCommand(DeviceCommandBlock& block) override;
};
