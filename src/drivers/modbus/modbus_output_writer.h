#pragma once

#include "drivers/kit/output_jobs.h"
#include "drivers/modbus/modbus_exchange.h"

/// Writes a device's output jobs, frame by frame and without waiting. Measurement thread.
class ModbusOutputWriter {
public:
    /// Takes the next frame out of a job and moves the job's position behind it. Nothing when all is written.
    using NextFrame = std::function<std::optional<ModbusExchange>(DeviceOutputInfo& job)>;

    /// A device that is not polled has no other chance to find its connection again, so its jobs wait for it.
    ModbusOutputWriter(bool isPolled, NextFrame nextFrame) : m_isPolled(isPolled), m_nextFrame(std::move(nextFrame)) {}

    OutputProgress Step(const DriverCall& call, DeviceOutputInfo& job);

private:
    OutputProgress SendNext(const DriverCall& call, DeviceOutputInfo& job);
    OutputProgress AwaitEcho(const DriverCall& call, DeviceOutputInfo& job);
    void Send(int deviceIndex);
    OutputProgress End(int deviceIndex, DeviceOutputInfo& job, OutputProgress progress);

    const bool m_isPolled;
    const NextFrame m_nextFrame;
    ModbusExchange m_exchange;
    std::array<std::uint8_t, ModbusExchange::MaxReplyLength> m_reply{};
    double m_sendTime = 0;
    int m_framePosition = 0; ///< of the job, where the frame in flight begins
    int m_timeouts = 0;
    double m_reconnectLimit = 0; ///< until which the job waits for a new connection
    bool m_refused = false;
};
