#include "drivers/mx_mw/mx/mx_acquisition.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/mx_mw/mx/mx_clock.h"
#include "drivers/mx_mw/mx/mx_configuration.h"
#include "drivers/mx_mw/mx/mx_gap.h"
#include "engine/acquisition/manager/unattended_start.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/ports/network.h"

#include <cmath>

namespace {

constexpr int ErrorTraceCategory = 70;
constexpr double RoundingError = 1e-6;

/// How long polls wait for a job of somebody else. After that they end, or the project's other devices would lose
/// scans.
constexpr double JobGraceSeconds = 0.25;
constexpr double KeepAliveSeconds = 60;
constexpr int MostClockErrors = 5;

// Before the next attempt to connect, in seconds.
constexpr double PauseAfterPing = 10;
constexpr double PauseAfterFailure = 180;
constexpr double PauseWhileInUse = 240;
constexpr double ShortPauseWhileInUse = 30;
constexpr double PauseAfterSetup = 10;

bool IsMeasuring(int device)
{
    constexpr int FirstMeasuring = 3;
    constexpr int LastMeasuring = 4;
    ZelkMxStatus status{};
    const int result = MXUnit::Of(device).Result(&ZelkMxFunctions::getStatus, &status);
    if (result != 0)
        TraceCategory(ErrorTraceCategory, QString::number(result), "MX Error");
    return result == 0 && status.unit >= FirstMeasuring && status.unit <= LastMeasuring;
}

} // namespace

// The beginning

bool MXAcquisition::Begin(const DriverCall& call, const MXDeviceConfig& settings)
{
    constexpr double PauseSeconds = 0.1;
    constexpr double AttemptsPerSecond = 20;
    MXUnit& unit = MXUnit::Of(call.index);
    ZelkMxConfig config{};
    ZelkMxStatus status{};
    if (!unit.Call(&ZelkMxFunctions::getConfig, &config) || !unit.Call(&ZelkMxFunctions::getStatus, &status))
        return false;
    m_device = call.index;
    m_settings = &settings;
    m_scans = call.own;
    m_emptyValues = m_scans.scanValues;
    m_lastExchange = GetPerformanceSeconds();
    m_positions.fill(-1);
    for (int position = 0; const int channel : settings.InputChannels())
        m_positions[channel - 1] = position++;
    FindFifos(config, status);

    const auto hasData = [&unit](MXFifo& fifo) { return fifo.Update(unit) && fifo.last >= 0; };
    for (int attempt = 0; attempt <= AttemptsPerSecond * LongestInterval(); ++attempt) {
        if (!WaitUnlessPaused(PauseSeconds) || std::ranges::all_of(m_fifos, hasData))
            break;
    }
    return true;
}

/// Those that hold channels which are on. One that was in use goes on behind the scan delivered last.
void MXAcquisition::FindFifos(const ZelkMxConfig& config, const ZelkMxStatus& status)
{
    constexpr double MillisecondsPerSecond = 1000;
    std::array<MXFifo, ZELK_MX_FIFOS> fifos;
    for (const int channel : m_settings->InputChannels()) {
        const int fifo = config.modules[MXSlotOfChannel(channel)].fifo;
        if (config.channels[channel - 1].valid && fifo >= 0 && fifo < std::min(status.fifos, int{ZELK_MX_FIFOS}))
            fifos[fifo].channels.push_back(channel);
    }
    const std::vector<MXFifo> before = std::exchange(m_fifos, {});
    for (int index = 0; index < ZELK_MX_FIFOS; ++index) {
        MXFifo& fifo = fifos[index];
        fifo.index = index;
        fifo.interval = status.intervals[index] / MillisecondsPerSecond;
        if (fifo.channels.empty() || fifo.interval <= 0)
            continue;
        const auto same = std::ranges::find(before, index, &MXFifo::index);
        if (same != before.end() && same->interval == fifo.interval)
            fifo.delivered = same->delivered;
        m_fifos.push_back(std::move(fifo));
    }
}

double MXAcquisition::ShortestInterval() const
{
    constexpr double Longest = 60;
    double interval = Longest;
    for (const MXFifo& fifo : m_fifos)
        interval = std::min(interval, fifo.interval);
    return interval;
}

double MXAcquisition::LongestInterval() const
{
    double interval = 0;
    for (const MXFifo& fifo : m_fifos)
        interval = std::max(interval, fifo.interval);
    return interval;
}

void MXAcquisition::ForgetScans()
{
    for (MXFifo& fifo : m_fifos)
        fifo.delivered = -1;
}

// A poll

DeviceStatus MXAcquisition::Step(const DriverCall& call)
{
    switch (static_cast<Phase>(call.device.pollStep)) {
    case Phase::Start:
        return StartPoll(call);
    case Phase::AwaitScans:
        return AwaitScans(call);
    case Phase::AwaitOtherJob:
        return AwaitOtherJob(call);
    default:
        return DEV_STATUS_BUSY;
    }
}

DeviceStatus MXAcquisition::StartPoll(const DriverCall& call)
{
    if (IsDeviceJobRunning(call.index)) {
        if (m_activity != Activity::None)
            return Finish(call, DEV_STATUS_ERROR);
        return Enter(call, Phase::AwaitOtherJob, std::min<double>(JobGraceSeconds, call.device.sampleInterval / 2));
    }
    m_activity = Activity::None;
    m_mayHaveNewSetup |= call.device.lastStatus == DEV_STATUS_NOT_AVAILABLE;
    if (m_isLost) {
        if (GetPerformanceSeconds() >= m_nextAttempt &&
            StartDeviceJob(call.index,
                           [this](const DriverCall& job, const std::stop_token& stop) { return Reconnect(job, stop); }))
            m_activity = Activity::Reconnect;
        return Finish(call, DEV_STATUS_ERROR);
    }
    m_sampleInterval = call.device.sampleInterval;
    // The engine names it only when it has more than one scan to catch up with.
    m_span = std::max<double>(call.device.catchUpSpan, m_sampleInterval);
    m_advance = m_hasFailed ? 0 : m_span;
    m_pollTime = call.device.requestTime;
    m_outcome = Outcome::None;
    if (!StartDeviceJob(call.index, [this](const DriverCall& job, const std::stop_token& stop) {
            m_outcome = ReadScans(job, stop);
            if (m_outcome == Outcome::Lost) {
                MXUnit::Of(job.index).Disconnect();
                m_isLost = true;
                RetryAfter(0);
            }
            return m_outcome == Outcome::Read;
        }))
        return DEV_STATUS_BUSY;
    m_activity = Activity::Read;
    return Enter(call, Phase::AwaitScans, call.device.timeout);
}

DeviceStatus MXAcquisition::AwaitOtherJob(const DriverCall& call)
{
    if (!IsDeviceJobRunning(call.index))
        return StartPoll(call);
    return m_deadline.hasExpired() ? Finish(call, DEV_STATUS_PENDING) : DEV_STATUS_BUSY;
}

DeviceStatus MXAcquisition::AwaitScans(const DriverCall& call)
{
    if (IsDeviceJobRunning(call.index))
        return m_deadline.hasExpired() ? Finish(call, DEV_STATUS_ERROR) : DEV_STATUS_BUSY;
    m_activity = Activity::None;
    return m_outcome == Outcome::Read ? Deliver(call) : Finish(call, DEV_STATUS_ERROR);
}

DeviceStatus MXAcquisition::Deliver(const DriverCall& call)
{
    DeviceScans& scans = call.own;
    scans.scanValues.swap(m_scans.scanValues);
    scans.scanStatusValues.swap(m_scans.scanStatusValues);
    scans.scanCount = m_scans.scanCount;
    scans.deviceScanInterval = m_spacing;
    for (MXFifo& fifo : m_fifos)
        fifo.delivered = fifo.taken;
    m_lastExchange = GetPerformanceSeconds();
    Finish(call, DEV_STATUS_DONE);
    FollowClock(call);
    return DEV_STATUS_DONE;
}

DeviceStatus MXAcquisition::Enter(const DriverCall& call, Phase phase, double mostSeconds)
{
    constexpr double MillisecondsPerSecond = 1000;
    call.own.pollStep = static_cast<int>(phase);
    m_deadline.setRemainingTime(std::llround(mostSeconds * MillisecondsPerSecond));
    return DEV_STATUS_BUSY;
}

DeviceStatus MXAcquisition::Finish(const DriverCall& call, DeviceStatus status)
{
    call.own.pollStep = static_cast<int>(Phase::Finished);
    m_hasFailed = status != DEV_STATUS_DONE;
    if (m_hasFailed)
        call.own.scanCount = 0;
    return status;
}

void MXAcquisition::FollowClock(const DriverCall& call)
{
    if (m_fifos.empty() || !MXClockDiffers(m_fifos.front().unitTime, LongestInterval())) {
        m_clockErrors = 0;
        call.own.lastClockCheckTime = GetLocalTimeSeconds();
    } else if (m_clockErrors++ > MostClockErrors) {
        SetMXClockWhenDue(call);
    }
}

void MXAcquisition::KeepAlive(const DriverCall& call)
{
    if (m_activity != Activity::None || m_isLost || GetPerformanceSeconds() - m_lastExchange < KeepAliveSeconds)
        return;
    m_lastExchange = GetPerformanceSeconds();
    StartDeviceJob(call.index, [](const DriverCall& job, const std::stop_token&) {
        ZelkMxStatus status{};
        return MXUnit::Of(job.index).Call(&ZelkMxFunctions::getStatus, &status);
    });
}

// Reading

void MXAcquisition::PlanRecords(double span, double sampleInterval, double time)
{
    constexpr int NoLimit = std::numeric_limits<int>::max() / 2;
    m_spacing = ShortestInterval();
    // One scan needs the newest values only.
    const bool isOneScan = m_newestOnly || span <= sampleInterval * (1 + RoundingError);
    const int scans = isOneScan ? 1 : CountScansInSpan(span, m_spacing, NoLimit);
    const int scansPerRecord = (scans + MostRecords - 1) / MostRecords;
    m_spacing *= scansPerRecord;
    m_scans.scanCount = (scans + scansPerRecord - 1) / scansPerRecord;

    m_scans.scanValues = m_emptyValues;
    std::ranges::fill(m_scans.scanStatusValues, 0);
    for (int record = 0; record < m_scans.scanCount; ++record)
        SetScanTime(GetScanRecord(m_scans, record), time - (m_scans.scanCount - 1 - record) * m_spacing);
}

MXAcquisition::Outcome MXAcquisition::ReadScans(const DriverCall& call, const std::stop_token& stop)
{
    if (!IsMeasuring(m_device) || (m_mayHaveNewSetup && !KeepsSetup(call)))
        return Outcome::Lost;
    m_mayHaveNewSetup = false;
    PlanRecords(m_span, m_sampleInterval, m_pollTime);
    bool hasData = false;
    for (MXFifo& fifo : m_fifos) {
        std::int64_t end = -1;
        fifo.taken = fifo.delivered;
        if (!AwaitEndOfSpan(fifo, end, stop))
            return Outcome::Lost;
        if (end < 0)
            continue;
        if (!ReadFifo(fifo, end))
            return Outcome::Lost;
        hasData = true;
    }
    m_newestOnly = m_newestOnly && !hasData;
    return hasData ? Outcome::Read : Outcome::NothingYet;
}

/// Waits a moment for a scan that is due but not there yet.
bool MXAcquisition::AwaitEndOfSpan(MXFifo& fifo, std::int64_t& end, const std::stop_token& stop)
{
    constexpr int PauseMilliseconds = 2;
    constexpr double MostSeconds = 0.25;
    constexpr double MostScans = 2;
    const double patience = std::min(MostSeconds, MostScans * fifo.interval);
    MXUnit& unit = MXUnit::Of(m_device);
    const double start = GetPerformanceSeconds();
    do {
        if (!fifo.Update(unit))
            return false;
        end = fifo.last < 0 ? -1 : fifo.EndOfSpan(m_newestOnly ? 0 : m_advance);
        if (end >= 0 && end <= fifo.last)
            return true;
        SleepMilliseconds(PauseMilliseconds);
    } while (GetPerformanceSeconds() - start < patience && !stop.stop_requested());
    end = fifo.last;
    return true;
}

bool MXAcquisition::ReadFifo(MXFifo& fifo, std::int64_t end)
{
    const std::int64_t begin = std::max(fifo.first, ScanOfRecord(fifo, end, 0));
    if (!fifo.Read(MXUnit::Of(m_device), std::min(begin, end), end,
                   [&](const ZelkMxValue& value) { StoreValue(fifo, end, value); }))
        return false;
    fifo.taken = end;
    return true;
}

std::int64_t MXAcquisition::ScanOfRecord(const MXFifo& fifo, std::int64_t end, int record) const
{
    const double age = (m_scans.scanCount - 1 - record) * m_spacing;
    return end - static_cast<std::int64_t>(age / fifo.interval + RoundingError);
}

/// A slow FIFO's scan stands in all records up to its next.
void MXAcquisition::StoreValue(const MXFifo& fifo, std::int64_t end, const ZelkMxValue& value)
{
    const int position = MXIsChannelNumber(value.channel) ? m_positions[value.channel - 1] : -1;
    if (position < 0)
        return;
    const DeviceScanValue converted = ConvertMXDataValue(value);
    const double age = static_cast<double>(end - value.number) * fifo.interval;
    int record = m_scans.scanCount - 1 - static_cast<int>(age / m_spacing + RoundingError);
    for (; record >= 0 && ScanOfRecord(fifo, end, record) >= value.number; --record) {
        if (ScanOfRecord(fifo, end, record) != value.number)
            continue;
        SetScanValue(GetScanRecord(m_scans, record), position, converted.status, converted.value);
        const std::span alarmWords = GetScanStatusValues(m_scans, record);
        if (position < std::ssize(alarmWords))
            alarmWords[position] = GetMXAlarmWord(value);
    }
}

// After a lost connection

/// See `KeepsChannelTable`. Nothing when the unit does not answer.
std::optional<bool> MXAcquisition::KeepsSetup(const DriverCall& call)
{
    MXUnit& unit = MXUnit::Of(call.index);
    ZelkMxConfig config{};
    ZelkMxStatus status{};
    if (!unit.Call(&ZelkMxFunctions::getConfig, &config) || !unit.Call(&ZelkMxFunctions::getStatus, &status))
        return std::nullopt;
    FindFifos(config, status);
    return KeepsChannelTable(call, ListMXChannels(config, *m_settings));
}

void MXAcquisition::RetryAfter(double seconds)
{
    m_nextAttempt = GetPerformanceSeconds() + seconds;
}

bool MXAcquisition::Reconnect(const DriverCall& call, const std::stop_token& stop)
{
    constexpr double PingShareOfTimeout = 0.2;
    constexpr double ShortestPing = 0.2;
    if (!Ping(call.device.netAddress, std::max(call.device.timeout * PingShareOfTimeout, ShortestPing), MXUnit::Port)) {
        RetryAfter(PauseAfterPing);
        return false;
    }
    MXUnit& unit = MXUnit::Of(call.index);
    const int result = unit.Connect(call.device);
    if (result != 0) {
        const bool isInUse = result == ZELK_MX_IN_USE;
        if (isInUse)
            WriteTrace("MX error 6: " + call.device.netAddress);
        RetryAfter(!isInUse ? PauseAfterFailure : m_wasInUse ? ShortPauseWhileInUse : PauseWhileInUse);
        m_wasInUse = isInUse;
        return false;
    }
    m_wasInUse = false;
    const std::optional<bool> keepsSetup = InitDevice(call, *m_settings, false) ? KeepsSetup(call) : std::nullopt;
    if (!keepsSetup) {
        unit.Disconnect();
        RetryAfter(PauseAfterSetup);
        WriteTrace("MX-InitDevice Error");
        return false;
    }
    m_mayHaveNewSetup = false;
    if (*keepsSetup && IsGapFillingAfterReconnectOn())
        FillGap(call, stop);
    m_isLost = false;
    return true;
}

void MXAcquisition::FillGap(const DriverCall& call, const std::stop_token& stop)
{
    constexpr int MostPasses = 6;
    MXUnit& unit = MXUnit::Of(call.index);
    bool complete = true;
    // The unit goes on measuring while a long gap is read, which leaves a shorter one.
    for (int pass = 0; complete && pass < MostPasses && !stop.stop_requested(); ++pass) {
        const double start = GetPerformanceSeconds();
        MXGap gap(unit, m_fifos);
        for (MXFifo& fifo : m_fifos) {
            if (fifo.delivered >= 0)
                complete &= gap.Fetch(unit, fifo, stop);
        }
        complete &= gap.Deliver(call.index);
        if (GetPerformanceSeconds() - start < m_sampleInterval)
            break;
    }
    if (!complete)
        WriteLogLine(call.device.name + ": not all the scans that were missed could be fetched");
    m_newestOnly = true;
}
