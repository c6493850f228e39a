#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/opc_ua/opc_ua_session.h"
#include "engine/devices/table/device_types.h"

/// Makes an OPC UA server an instrument: every scan reads the values of its nodes, and outputs write to nodes.
class OpcUADriver : public DriverWithSettings<OPCUADeviceInfo> {
public:
    OpcUADriver() : DriverWithSettings("OPCUA", {DeviceType::OPCUA}) {}

    /// The device's own connection while it has one, else a new one that ends with its last holder. Waits for the
    /// server. Null after a failure, with the reason in `LastDeviceError`.
    static std::shared_ptr<opcua::Session> BorrowSession(const DeviceInterfaceData& device,
                                                         const OPCUAServerAccess& access);

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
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
    void DropSession(const DriverCall& call);
};
