#include "drivers/pms/pms_poll.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/downloads/downloaded_scans.h"

namespace {

constexpr double RecoveryPause = 5;

} // namespace

PMSPoll::PMSPoll(int index, const PMSDeviceInfo& settings)
    : SteppedPoll({.recoveryPause = RecoveryPause}), m_settings(settings), m_framing(ModbusFraming::Of(index))
{
}

SteppedPoll::Request PMSPoll::MakeRequest(const DriverCall&, int number)
{
    if (number == 0) {
        m_action = Action::ReadSample;
        m_releasedTime = 0;
    }
    if (m_action == Action::ReadSample)
        m_exchange = MakePMSSampleRequest(m_framing, m_settings.instrumentChannels);
    else if (m_action == Action::Release)
        m_exchange = ModbusExchange::WriteCoil(m_framing, static_cast<int>(PMSCoil::Release) - 1, false);
    else
        m_exchange = ModbusExchange::WriteCoil(m_framing, static_cast<int>(PMSCoil::Clear) - 1, true);
    return {.bytes = m_exchange.Request(), .longestReply = m_exchange.ReplyLength()};
}

SteppedPoll::Reply PMSPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    const ModbusExchange::Verdict verdict = m_exchange.Judge(received);
    if (verdict != ModbusExchange::Verdict::Answered)
        return verdict == ModbusExchange::Verdict::Incomplete ? Reply::Incomplete : Reply::Invalid;
    switch (m_action) {
    case Action::ReadSample:
        return TakeSample(call, PMSSample(m_exchange.Data(received)));
    case Action::Release:
        m_action = Action::ReadSample;
        return Reply::Taken;
    case Action::Clear:
        break;
    }
    return Reply::TakenLast;
}

SteppedPoll::Reply PMSPoll::TakeSample(const DriverCall& call, const PMSSample& sample)
{
    if (sample.Queued() == 0) {
        WriteTrace("*No samples", call.device.name);
        return Reply::TakenLast;
    }
    if (sample.Queued() > 1) {
        m_action = Action::Release;
        return HasQueueMoved(sample) ? Reply::Taken : Reply::Invalid;
    }
    if (IsLeftOver(sample)) {
        WriteTrace("Clear all", call.device.name);
        m_action = Action::Clear;
        return Reply::Taken;
    }
    StoreSample(call, sample);
    return Reply::TakenLast;
}

/// The instrument's first sample after it has stopped is still good.
void PMSPoll::StoreSample(const DriverCall& call, const PMSSample& sample)
{
    const bool isGood = sample.IsMeasuring() || m_hasMeasured;
    m_hasMeasured = sample.IsMeasuring();
    m_clockOffset = call.device.callStart - sample.Time();
    const std::optional<TimedRecord> record = AddRecord(call, sample.Time());
    if (!record)
        return;
    const auto cells = sample.Cells(m_settings.particleChannels, isGood ? ValueStatus::Valid : ValueStatus::NoData);
    for (int channel = 0; channel < std::ssize(cells); ++channel)
        SetScanValue(record->values, channel, cells[channel].Status(), cells[channel].value);
}

bool PMSPoll::HasQueueMoved(const PMSSample& sample)
{
    const bool isSame = sample.Time() == m_releasedTime && sample.Queued() >= m_releasedQueue;
    m_releasedTime = sample.Time();
    m_releasedQueue = sample.Queued();
    return !isSame;
}

bool PMSPoll::IsLeftOver(const PMSSample& sample)
{
    const TimeValue cleared = std::exchange(m_clearedTime, 0);
    if (!IsStale(sample, 0)) {
        m_clockDelay = 0;
    } else if (IsStale(sample, m_clockDelay)) {
        // What comes into a queue that was just cleared is new, whatever the instrument's clock shows.
        if (cleared == 0 || sample.Time() <= cleared) {
            m_clearedTime = sample.Time();
            return true;
        }
        m_clockDelay = GetLocalTimeSeconds() - sample.Time();
    }
    return false;
}

bool PMSPoll::IsStale(const PMSSample& sample, double clockOffset) const
{
    return GetLocalTimeSeconds() > sample.Time() + clockOffset + (sample.Queued() + 1) * double{m_settings.sampleRate};
}

bool PMSPoll::Recover(const DriverCall& call, std::stop_token stop)
{
    m_hasMeasured = false;
    m_clearedTime = 0; // What has come since may be as old as the outage.
    if (!PreparePMSInstrument(call.index, m_settings))
        return false;
    GapScans scans(MakePMSChannelNames(m_settings.particleChannels));
    const bool isComplete = CollectBacklog(call, stop, scans);
    // Whatever ended it: the instrument no longer has them.
    if (scans.Count() > 0)
        WriteTrace("PMS GF", call.device.name);
    if (!scans.Deliver(call.index, m_settings.sampleRate))
        WriteLogLine(call.device.name + ": the samples that were missed could not be stored");
    return isComplete;
}

/// Leaves the newest sample in the queue for the next poll.
bool PMSPoll::CollectBacklog(const DriverCall& call, const std::stop_token& stop, GapScans& scans)
{
    m_releasedTime = 0;
    while (!stop.stop_requested()) {
        const std::optional<QByteArray> registers = ReadPMSSample(call.index, m_settings.instrumentChannels);
        if (!registers)
            return false;
        const PMSSample sample(*registers);
        const bool isLast = sample.Queued() <= 1;
        if (sample.Queued() == 0 || (isLast && scans.Count() == 0))
            return true;
        if (sample.Time() < m_releasedTime || IsStale(sample, m_clockOffset)) {
            WriteTrace("Clear all", call.device.name);
            return WritePMSCoil(call.index, PMSCoil::Clear, true);
        }
        if (!isLast && !HasQueueMoved(sample))
            return false;
        const auto cells =
            sample.Cells(m_settings.particleChannels, sample.IsMeasuring() ? ValueStatus::Valid : ValueStatus::NoData);
        const TimeValue time = sample.Time() + m_clockOffset;
        scans.AddScan(time, cells);
        if (isLast) {
            // It also stands for the time until the next poll.
            for (TimeValue later = time + m_settings.sampleRate; later < GetLocalTimeSeconds() + m_settings.sampleRate;
                 later += m_settings.sampleRate)
                scans.AddScan(later, cells);
            return true;
        }
        if (!WritePMSCoil(call.index, PMSCoil::Release, false))
            return false;
    }
    return true;
}
