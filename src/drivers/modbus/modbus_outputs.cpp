#include "drivers/modbus/modbus_outputs.h"

#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/time/clock.h"
#include "drivers/modbus/modbus_values.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr int RepeatedCoilState = 2;
constexpr int TimeoutsBeforeReconnection = 3;
constexpr double ReconnectWaitSeconds = 10;

struct PendingValue {
    const ModbusChannelInfo* entry;
    float value;
};

/// Moves the job's position to its next value that can be written.
std::optional<PendingValue> CurrentValue(const ModbusSettings& settings, DeviceOutputInfo& job)
{
    for (;; ++job.position) {
        int number = -1;
        float value = 0;
        if (job.kind == DeviceOutputInfo::Kind::Digital) {
            const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job);
            if (!output)
                return std::nullopt;
            number = output->outputNumber;
            value = output->on;
        } else if (job.position >= std::ssize(job.analog)) {
            return std::nullopt;
        } else if (const AnalogOutputItem& item = job.analog[job.position]; item.status == ValueStatus::Valid) {
            number = item.outputNumber;
            value = item.value;
        }
        if (number < 0 || number >= std::ssize(settings.writeList))
            continue;
        const ModbusChannelInfo& entry = settings.writeList[number];
        if (entry.outputKind == ModbusOutputKind::Coil || entry.format <= ModbusFormat::INT32)
            return PendingValue{&entry, value};
    }
}

/// One coil, or as many values as lie in adjoining registers.
std::optional<ModbusExchange> TakeFrame(int deviceIndex, const ModbusSettings& settings, DeviceOutputInfo& job)
{
    std::optional<PendingValue> next = CurrentValue(settings, job);
    if (!next)
        return std::nullopt;
    const ModbusFraming framing = ModbusFraming::Of(deviceIndex);
    const int start = next->entry->address - 1;
    if (next->entry->outputKind == ModbusOutputKind::Coil) {
        ++job.position;
        return ModbusExchange::WriteCoil(framing, start, next->value != 0);
    }
    QByteArray run;
    const auto joins = [&](const ModbusChannelInfo& entry) {
        const qsizetype registers = run.size() / 2;
        return entry.outputKind != ModbusOutputKind::Coil && entry.address - 1 == start + registers &&
               registers + entry.RegisterCount() <= ModbusExchange::MaxWriteRegisters;
    };
    for (; next && joins(*next->entry); ++job.position, next = CurrentValue(settings, job))
        run += EncodeModbusValue(next->entry->format, next->value, settings.swapWords);
    const Flags<DeviceMode> mode = Startup()->deviceMode;
    return ModbusExchange::WriteRegisters(framing, !mode.Has(DeviceMode::ModbusTransactionIdZero), start, run,
                                          mode.Has(DeviceMode::ModbusAlwaysWriteOutputs));
}

} // namespace

void WriteModbusPresets(int deviceIndex, const ModbusSettings& settings)
{
    for (const ModbusChannelInfo& entry : settings.writeList) {
        bool isNumber = true;
        const auto value = static_cast<float>(ParseFloatValue(entry.preset, &isNumber));
        if (entry.preset.trimmed().isEmpty() || (!isNumber && value == 0))
            continue;
        const QByteArray registers = EncodeModbusValue(entry.format, value, settings.swapWords);
        if (entry.outputKind == ModbusOutputKind::Coil)
            ModbusWriteCoil(deviceIndex, entry.address, value != 0);
        else if (!registers.isEmpty())
            RunModbusExchange(deviceIndex, ModbusExchange::WriteRegisters(ModbusFraming::Of(deviceIndex), 0,
                                                                          entry.address - 1, registers));
    }
}

void WriteModbusCoilList(int deviceIndex, const QString& list, CoilSelection selection)
{
    for (const QByteArray& element : list.toLatin1().split(';')) {
        int coil = 0;
        int state = 1;
        NumberScanner(element).ReadList(',', coil, state);
        if (coil > 0 && (selection == CoilSelection::All || state == RepeatedCoilState))
            ModbusWriteCoil(deviceIndex, coil, state != 0);
    }
}

OutputProgress ModbusOutputWriter::Step(const DriverCall& call, const ModbusSettings& settings, DeviceOutputInfo& job)
{
    if (call.device.EffectiveSuspendMode() == SuspendMode::Suspended)
        return End(call.index, job, OutputProgress::Failed);
    return job.awaitingAnswer ? AwaitEcho(call, settings, job) : SendNext(call, settings, job);
}

OutputProgress ModbusOutputWriter::SendNext(const DriverCall& call, const ModbusSettings& settings,
                                            DeviceOutputInfo& job)
{
    if (!CurrentValue(settings, job))
        return End(call.index, job, m_refused ? OutputProgress::Failed : OutputProgress::Finished);
    OpenResult selected = call.device.requestBusy != 0 ? OpenResult::Busy : SelectDevice(call.index);
    if (selected == OpenResult::NotPossible)
        selected = ReconnectDevice(call.index, true);
    if (selected != OpenResult::Ok) {
        const bool waits = selected == OpenResult::Busy || GetPerformanceSeconds() < m_reconnectLimit;
        return waits ? OutputProgress::Running : End(call.index, job, OutputProgress::Failed);
    }

    m_framePosition = job.position;
    m_exchange = *TakeFrame(call.index, settings, job);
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

OutputProgress ModbusOutputWriter::AwaitEcho(const DriverCall& call, const ModbusSettings& settings,
                                             DeviceOutputInfo& job)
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
    if (!settings.readList.empty() || m_timeouts > TimeoutsBeforeReconnection)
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
