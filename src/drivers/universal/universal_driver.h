#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/universal/ad_settings.h"
#include "engine/devices/table/device_types.h"

#include <functional>

/// "ALLDRV", for instruments without a driver of their own: it plays the commands that the user has written, or picks
/// values out of what a device says by itself.
class UniversalDriver : public DriverWithSettings<ADDeviceSettings> {
public:
    /// The `parameter` of a `DEV_CMD_USER_COMMAND` whose text is for `ADApplyScriptRequest`.
    static constexpr int ChangeLinesRequest = 100;

    UniversalDriver() : DriverWithSettings("ALLDRV", {DeviceType::ALLDRV}) {}

    // Unlike `SettingsOf`, these are safe while the device measures. It takes changes over with its next scan or
    // output. Any thread.
    static ADDeviceSettings CopyOfSettings(const DriverState& device);
    static void ChangeSettings(DeviceInterfaceData& device, const std::function<void(ADDeviceSettings&)>& change);

protected:
    DriverAnswer FreeDeviceData(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer WriteLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;

    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer KeepAlive(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer WriteOutputs(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
