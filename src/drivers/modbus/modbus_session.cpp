#include "drivers/modbus/modbus_session.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>

namespace {

constexpr int FifoPeriodRegister = 255;
constexpr double MillisecondsPerSecond = 1000;
constexpr int LastFinalException = 3;
constexpr double BusyPause = 0.05;

const char* NameOfException(int code)
{
    switch (code) {
    case 1:
        return "illegal function";
    case 2:
        return "illegal data address";
    case 3:
        return "illegal data value";
    case 4:
        return "device failure";
    case 5:
    case 6:
        return "device busy";
    default:
        return "refused";
    }
}

} // namespace

ModbusSession::ModbusSession(int deviceIndex, const ModbusSettings& settings)
    : SteppedPoll({.numberedReplies = HasNumberedModbusReplies(deviceIndex), .setsUpConnection = true}),
      m_settings(settings), m_framing(ModbusFraming::Of(deviceIndex)),
      m_fifo(settings.useFifo && Startup()->deviceMode.Has(DeviceMode::ModbusFifoMode)),
      m_countsTransactions(!Startup()->deviceMode.Has(DeviceMode::ModbusTransactionIdZero)),
      m_blocks(MakeModbusBlocks(settings.readList, m_fifo ? MaxFifoSamples : 1)), m_refusals(m_blocks.size()),
      m_writer(!settings.readList.empty(),
               [=, this](DeviceOutputInfo& job) { return TakeModbusOutputFrame(deviceIndex, m_settings, job); }),
      m_history(deviceIndex, settings)
{
}

void ModbusSession::Begin(int deviceIndex)
{
    m_history.MarkDue();
    if (m_fifo)
        ModbusWriteRegister(deviceIndex, FifoPeriodRegister, qRound(m_settings.samplePeriod * MillisecondsPerSecond));
    WriteModbusPresets(deviceIndex, m_settings);
    WriteModbusCoilList(deviceIndex, m_settings, m_settings.coilsAtStart);
}

DeviceStatus ModbusSession::GetData(const DriverCall& call)
{
    if (call.device.requestBusy != 0)
        return DEV_STATUS_CONTINUE;
    if (call.device.pollStep == 0 && call.device.openState == OpenState::Open && m_history.IsReading())
        return DEV_STATUS_BUSY;
    if (m_blocks.empty()) {
        SetScanTime(GetScanRecord(call.own, 0), GetLocalTimeSeconds());
        call.own.scanCount = 1;
        return DEV_STATUS_DONE;
    }
    const DeviceStatus status = Step(call);
    if (status == DEV_STATUS_DONE) {
        call.own.scanCount = m_samples;
        for (int sample = 1; sample < m_samples; ++sample)
            SetScanTime(GetScanRecord(call.own, sample), call.device.requestTime);
    } else if (status == DEV_STATUS_ERROR) {
        Reconnected(call);
    }
    if (status != DEV_STATUS_BUSY)
        m_keepAlive.NoteAccess(call.own);
    return status;
}

void ModbusSession::Reconnected(const DriverCall&)
{
    m_coilsDue = true;
    m_history.MarkDue();
}

void ModbusSession::ReplyBrokeOff(const DriverCall& call, QByteArrayView received)
{
    TraceModbus(call.index, "Modbus partially received:", received);
}

double ModbusSession::Pause(const DriverCall&)
{
    return std::max(m_settings.waitMilliseconds / MillisecondsPerSecond, m_busySince ? BusyPause : 0);
}

SteppedPoll::Request ModbusSession::MakeRequest(const DriverCall& call, int number)
{
    TraceModbus(call.index, "Modbus start sending:");
    if (number == 0) {
        m_block = 0;
        m_busySince.reset();
    }
    if (number == 0 && m_fifo)
        m_samples = std::clamp(TruncateToInt(std::round(call.device.sampleInterval / m_settings.samplePeriod)), 1,
                               MaxFifoSamples);
    const ModbusBlock& block = m_blocks[m_block];
    m_exchange = ModbusExchange::Read(m_framing, m_countsTransactions ? ++m_transaction : 0, block.start,
                                      block.quantity * m_samples);
    TraceModbus(call.index, "Modbus sent:", m_exchange.Request());
    return {m_exchange.Request(), m_exchange.ReplyLength()};
}

SteppedPoll::Reply ModbusSession::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    using enum ModbusExchange::Verdict;
    const ModbusExchange::Verdict verdict = m_exchange.Judge(received);
    if (verdict == Incomplete)
        return Reply::Incomplete;
    TraceModbus(call.index, verdict == Malformed && m_framing.rtu ? "Modbus CRC error" : "Modbus received:", received);
    if (verdict == Malformed || (verdict == Refused && m_exchange.IsUnitAway(received)))
        return m_framing.rtu ? Reply::Invalid : Reply::Misfit;
    if (verdict == Refused && MayAnswerSoon(call, m_exchange.ExceptionCode(received)))
        return Reply::Taken; // and the same request again
    // Blocks that are refused one after another share one time-out.
    if (verdict == Answered)
        m_busySince.reset();
    m_refusals[m_block].isLasting = verdict == Refused;
    if (verdict == Refused)
        ReportRefusal(call, m_exchange.ExceptionCode(received));
    StoreBlock(call.own, m_blocks[m_block],
               verdict == Answered ? std::optional(m_exchange.Data(received)) : std::nullopt);
    if (++m_block < m_blocks.size())
        return Reply::Taken;
    // Only now that the device has answered: the writes wait, and must not hold
    // the other devices up in vain.
    if (std::exchange(m_coilsDue, false))
        WriteModbusCoilList(call.index, m_settings, m_settings.coilsAtStart, CoilSelection::AfterReconnection);
    return Reply::TakenLast;
}

/// A busy device is asked again until the time-out is over. One that was busy for so long in the last scan would cost
/// the others each scan.
bool ModbusSession::MayAnswerSoon(const DriverCall& call, int exceptionCode)
{
    if (exceptionCode <= LastFinalException || m_refusals[m_block].isLasting)
        return false;
    const double now = GetPerformanceSeconds();
    m_busySince = m_busySince.value_or(now);
    return now - *m_busySince < call.device.timeout;
}

/// Once, since a wrong address is refused at each scan.
void ModbusSession::ReportRefusal(const DriverCall& call, int exceptionCode)
{
    if (std::exchange(m_refusals[m_block].reportedException, exceptionCode) == exceptionCode)
        return;
    const ModbusBlock& block = m_blocks[m_block];
    const int first = m_settings.readList[block.firstEntry].address;
    const int last = first + block.quantity - 1;
    call.own.messageCode = static_cast<int>(MessageKind::DeviceReportsError);
    call.own.messageText =
        Format("Register %d: exception %d (%s)", first, exceptionCode, NameOfException(exceptionCode));
    if (last > first)
        call.own.messageText.replace(QString::number(first), Format("%d-%d", first, last));
}

void ModbusSession::StoreBlock(DeviceScans& device, const ModbusBlock& block, std::optional<QByteArrayView> data) const
{
    for (int sample = 0; sample < m_samples; ++sample) {
        // The FIFO gives its newest sample first.
        const ScanRecord record = GetScanRecord(device, m_samples - 1 - sample);
        int offset = 0;
        for (int channel = block.firstEntry; channel < block.firstEntry + block.entryCount; ++channel) {
            const ModbusChannelInfo& entry = m_settings.readList[channel];
            float value = 0;
            if (data && block.start.IsBit())
                value = static_cast<float>((*data)[offset / 8] >> offset % 8 & 1);
            else if (data)
                value = DecodeModbusValue(entry, data->sliced(2 * (sample * block.quantity + offset)),
                                          m_settings.swapWords);
            const bool valid = data && std::isfinite(value);
            SetScanValue(record, channel, valid ? ValueStatus::Valid : ValueStatus::NoData, valid ? value : 0);
            offset += entry.RegisterCount();
        }
    }
}

OutputProgress ModbusSession::WriteOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    if (!job.awaitingAnswer && m_history.IsReading())
        return OutputProgress::Running;
    m_keepAlive.NoteAccess(call.own);
    return m_writer.Step(call, job);
}

void ModbusSession::KeepAlive(const DriverCall& call)
{
    const ModbusKeepAlive::Event event = m_keepAlive.Step(call, !m_history.IsPending());
    if (event == ModbusKeepAlive::Event::Lost) {
        Reconnected(call);
    } else if (event == ModbusKeepAlive::Event::Reconnected) {
        m_history.MarkDue();
        // On this thread nobody may wait for the port; the next scan writes them
        // then.
        m_coilsDue = SelectDevice(call.index) != OpenResult::Ok;
        if (!m_coilsDue)
            WriteModbusCoilList(call.index, m_settings, m_settings.coilsAtStart, CoilSelection::AfterReconnection);
        DeselectDevice(call.index);
    }
}
