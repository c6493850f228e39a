#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/mqtt/mqtt_reconnect_thread.h"
#include "drivers/mqtt/mqtt_settings.h"
#include "engine/devices/table/device_types.h"

/// Makes a broker look like an instrument: a poll delivers the latest value that arrived for each read channel.
/// Nothing is ever published; outputs are only acknowledged.
class MQTTDriver : public DriverWithSettings<MQTTDeviceSettings> {
public:
    MQTTDriver() : DriverWithSettings("MQTT", {DeviceType::MQTT}) {}

    /// Null while the device is neither open nor in a measurement.
    static MQTTSession* SessionOf(const DeviceInterfaceData& device);

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;

private:
    MQTTReconnectThread m_reconnectThread;
};
