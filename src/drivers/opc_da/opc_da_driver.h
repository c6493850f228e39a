#pragma once

#include "common/connector.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/opc_da/opc_da_settings.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_targets.h"

#include <mutex>

class OPCConnection;

/// Makes an OPC DA server an instrument: every scan reads its items, and outputs write to others. A library outside the
/// program reaches the server.
class OPCDriver : public DriverWithSettings<OPCDeviceSettings>, public OpcReconnection {
public:
    OPCDriver() : DriverWithSettings("OPC", {DeviceType::OPC}) {}

    /// Does nothing for a device outside a measurement. Any thread.
    void OPCStartReconnect(int device) override;

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalInputs(const DriverCall& call) override;
    DriverAnswer ReadDigitalInputs(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;

private:
    /// Null outside a measurement.
    std::shared_ptr<OPCConnection> ConnectionOf(const DeviceInterfaceData& device);
    void DropConnection(const DriverCall& call);
    DeviceStatus Deliver(const DriverCall& call, OPCConnection& connection);

    /// Guards the connections in the devices' records, which other threads write outputs through.
    std::mutex m_connectionMutex;
    Connection<OpcReconnection> m_connection{*this};
};
