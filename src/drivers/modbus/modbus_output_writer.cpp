#include "drivers/modbus/modbus_output_writer.h"

#include "common/time/clock.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"

namespace {

constexpr int TimeoutsBeforeReconnection = 3;
constexpr double ReconnectWaitSeconds = 10;

} // namespace

OutputProgress ModbusOutputWriter::Step(const DriverCall& call, DeviceOutputInfo& job)
{
    if (call.device.EffectiveSuspendMode() == SuspendMode::Suspended)
        return End(call.index, job, OutputProgress::Failed);
    return job.awaitingAnswer ? AwaitEcho(call, job) : SendNext(call, job);
}

OutputProgress ModbusOutputWriter::SendNext(const DriverCall& call, DeviceOutputInfo& job)
{
    const int position = job.position;
    const std::optional<ModbusExchange> frame = m_nextFrame(job);
    if (!frame)
        return End(call.index, job, m_refused ? OutputProgress::Refused : OutputProgress::Finished);
    OpenResult selected = call.device.requestBusy != 0 ? OpenResult::Busy : SelectDevice(call.index);
    if (selected == OpenResult::NotPossible)
        selected = ReconnectDevice(call.index, true);
    if (selected != OpenResult::Ok) {
        job.position = position;
        const bool waits = selected == OpenResult::Busy || GetPerformanceSeconds() < m_reconnectLimit;
        return waits ? OutputProgress::Running : End(call.index, job, OutputProgress::Failed);
    }

    m_framePosition = position;
    m_exchange = *frame;
    Send(call.index);
    job.awaitingAnswer = true;
    return OutputProgress::Running;
}

void ModbusOutputWriter::Send(int deviceIndex)
{
    FlushDeviceInput(deviceIndex);
    WriteDeviceBytes(deviceIndex, m_exchange.Request(), true);
    TraceModbus(deviceIndex, "Modbus-Setoutputs", m_exchange.Request());
    SetDeviceReceiveBuffer(deviceIndex, std::span(m_reply).first(m_exchange.ReplyLength()));
    m_sendTime = GetPerformanceSeconds();
}

OutputProgress ModbusOutputWriter::AwaitEcho(const DriverCall& call, DeviceOutputInfo& job)
{
    using enum ModbusExchange::Verdict;
    const QByteArrayView received(m_reply.data(), std::max(PollDeviceReceiveBuffer(call.index), 0));
    const ModbusExchange::Verdict verdict = m_exchange.Judge(received);
    if (verdict == Answered || verdict == Refused) {
        if (verdict == Refused)
            TraceModbus(call.index, "Modbus write register error", received);
        // The other outputs of the job are still written; it fails at its end.
        m_refused |= verdict == Refused;
        m_timeouts = 0;
        job.awaitingAnswer = false;
        SetDeviceReceiveBuffer(call.index, {});
        DeselectDevice(call.index);
        return OutputProgress::Running;
    }
    if (verdict == Incomplete && GetPerformanceSeconds() - m_sendTime <= call.device.timeout &&
        IsNetDeviceConnected(call.index))
        return OutputProgress::Running;

    TraceModbus(call.index, "SetOutputs Timeout");
    if (++m_timeouts < TimeoutsBeforeReconnection) {
        Send(call.index);
        return OutputProgress::Running;
    }
    SetDeviceReceiveBuffer(call.index, {});
    DeselectDevice(call.index);
    ReconnectDevice(call.index);
    // A device that is never polled has no other chance to find its connection again.
    if (m_isPolled || m_timeouts > TimeoutsBeforeReconnection)
        return End(call.index, job, OutputProgress::Failed);
    m_reconnectLimit = GetPerformanceSeconds() + ReconnectWaitSeconds;
    job.position = m_framePosition;
    job.awaitingAnswer = false;
    return OutputProgress::Running;
}

OutputProgress ModbusOutputWriter::End(int deviceIndex, DeviceOutputInfo& job, OutputProgress progress)
{
    if (std::exchange(job.awaitingAnswer, false)) {
        SetDeviceReceiveBuffer(deviceIndex, {});
        DeselectDevice(deviceIndex);
    }
    m_timeouts = 0;
    m_reconnectLimit = 0;
    m_refused = false;
    return progress;
}
