#pragma once

#include "drivers/kit/driver.h"
#include "drivers/kit/output_jobs.h"
#include "drivers/modbus/modbus_exchange.h"
#include "drivers/modbus/modbus_settings.h"

// These wait for the device, which must be open.
void WriteModbusPresets(int deviceIndex, const ModbusSettings& settings);
enum class CoilSelection {
    All,
    AfterReconnection
};
void WriteModbusCoilList(int deviceIndex, const QString& list, CoilSelection selection = CoilSelection::All);

/// Writes a device's output jobs, frame by frame and without waiting. Measurement thread.
class ModbusOutputWriter {
public:
    OutputProgress Step(const DriverCall& call, const ModbusSettings& settings, DeviceOutputInfo& job);

private:
    OutputProgress SendNext(const DriverCall& call, const ModbusSettings& settings, DeviceOutputInfo& job);
    OutputProgress AwaitEcho(const DriverCall& call, const ModbusSettings& settings, DeviceOutputInfo& job);
    void Send(int deviceIndex);
    OutputProgress End(int deviceIndex, DeviceOutputInfo& job, OutputProgress progress);

    ModbusExchange m_exchange;
    std::array<std::uint8_t, ModbusExchange::MaxFrameSize> m_reply{};
    double m_sendTime = 0;
    int m_framePosition = 0; ///< of the job, where the frame in flight begins
    int m_timeouts = 0;
    double m_reconnectLimit = 0; ///< until which the job waits for a new connection
    bool m_refused = false;
};
