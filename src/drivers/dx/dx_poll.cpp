#include "drivers/dx/dx_poll.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/dx/dx_clock.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_identification.h"
#include "drivers/dx/dx_scans.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "platform/clock.h"

#include <cmath>

namespace {

constexpr int RequestTraceCategory = 110;
constexpr double RecoveryPause = 5;
constexpr double ClockTolerance = 20;
constexpr double GapTimeout = 3;
constexpr int MostGapTransfers = 5;
constexpr int MostFailedFills = 3;
constexpr double MillisecondsInSecond = 1000;

/// The program's time may have been put back during a gap.
double UtcSeconds()
{
    return static_cast<double>(platform::Clock().UtcMilliseconds()) / MillisecondsInSecond;
}

/// Of the newest scans, the oldest first. The older models hand each scan out once.
QByteArray MakeScansCommand(const DeviceInterfaceData& device, int scans)
{
    return FormatBytes(IsLargeDX(device.type) ? "FF GET,1,%s,%d\r\n" : "FF GETNEW,1,%s,%d\r\n",
                       DXLastChannelName(device), scans);
}

/// How many scans the recorder keeps for a request.
int MostGapScans(const DXSettingsInfo& settings, DeviceType type)
{
    const bool isSmall = IsInFamilies(type, {DeviceType::DX100, DeviceType::DX1000});
    const bool hasFewInputs = settings.analogCount < (isSmall ? 5 : 9);
    if (IsLargeDX(type))
        return settings.extChannelCount != 0 ? 30 : hasFewInputs ? 1200 : 180;
    return hasFewInputs && !IsCX(type) ? 240 : 60;
}

} // namespace

DXPoll::DXPoll()
    : RecorderPoll(
          {.timeoutRestarts = true, .recoveryPause = RecoveryPause, .recoveryChecksSetup = true, .asksForSetup = true}),
      m_start(GetLocalTimeSeconds()), m_lastScan(GetPerformanceSeconds())
{
}

bool DXPoll::DXReadScanInterval(int index)
{
    AskRecorder(index, "BO 0");
    const RecorderReply reply = AskRecorder(index, "XV?");
    const QByteArray answer = reply.Data().value_or(QByteArray()).trimmed();
    const std::optional<double> interval = ParseScanInterval(answer);
    if (!interval)
        return reply.kind != RecorderReply::Kind::None;
    m_scanInterval = *interval;
    AskRecorder(index, "FR" + answer.split(',').front().trimmed().sliced(2));
    return true;
}

SteppedPoll::Request DXPoll::MakeRequest(const DriverCall& call, int)
{
    call.own.deviceScanInterval = m_scanInterval;
    const int scans = CountScansInSpan(call.device.catchUpSpan, m_scanInterval, MostScans);
    m_command = call.device.catchUpSpan > 0 ? MakeScansCommand(call.device, scans)
                                            : FormatBytes("FD 1,1,%s\r\n", DXLastChannelName(call.device));
    m_longestReply = DXScanReader::BlockSize(call.device, scans);
    if (IsTraceCategoryOn(RequestTraceCategory))
        TraceCategory(RequestTraceCategory, FromCodePage(m_command), call.device.name);
    return {.bytes = m_command, .longestReply = static_cast<int>(m_longestReply)};
}

SteppedPoll::Reply DXPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    if (const RecorderBlockState state = JudgeRecorderBlock(received, m_longestReply);
        state != RecorderBlockState::Complete)
        return state == RecorderBlockState::Incomplete ? Reply::Incomplete : Reply::Invalid;
    DXScanReader scans(received.first(RecorderBlockSize(received)), call.device);
    return StoreScans(call, scans);
}

void DXPoll::ScanDone(const DriverCall& call)
{
    m_failedFills = 0;
    m_lastScan = GetPerformanceSeconds();
    // A fast project may have gone on without the recorder since the recovery. The next poll waits for so short a job.
    if (HasMissedScans() && m_filledAt && m_lastScan - *m_filledAt > call.device.sampleInterval &&
        call.device.autoRun.openOnDemand == 0)
        StartDeviceJob(call.index,
                       [this](const DriverCall& job, const std::stop_token& stop) { return FillGap(job, stop); });
    else
        FollowScanClock(call, ClockTolerance, DXSetClock);
}

bool DXPoll::Recover(const DriverCall& call, std::stop_token stop)
{
    m_filledAt.reset();
    std::vector<DeviceChannelInfo> channels(call.device.channelInfo.size());
    if (!DXReadScanInterval(call.index) || ReadDXChannelTable(call, channels) == DEV_STATUS_ERROR ||
        !ReadDXLogScales(call, channels))
        return false;
    if (!KeepsWholeChannelTable(call, channels))
        return true;
    if (call.device.interfaceType != InterfaceType::ETHERNET || !IsGapFillingAfterReconnectOn() || FillGap(call, stop))
        return true;
    // Rather a gap than no more scans at all.
    return ++m_failedFills >= MostFailedFills;
}

SetupAnswer DXPoll::AskForSetup(const DriverCall& call, int question)
{
    // They may have been read again since the last question.
    std::vector<DeviceChannelInfo> channels = call.device.channelInfo;
    const int inputs = CountDXInputs(call, channels);
    if (question == 0) {
        std::vector<DeviceChannelInfo> listed(channels.size());
        if (ReadDXChannelTable(call, listed) == DEV_STATUS_ERROR)
            return SetupAnswer::None;
        KeepsChannelTable(call, listed);
    } else if (question <= inputs) {
        if (!ReadDXLogScale(call, question - 1, channels[question - 1]))
            return SetupAnswer::None;
        KeepsWholeChannelTable(call, channels);
    }
    return question < inputs ? SetupAnswer::Partial : SetupAnswer::Complete;
}

bool DXPoll::FillGap(const DriverCall& call, const std::stop_token& stop)
{
    QStringList names;
    for (const DeviceChannelInfo& channel : call.device.channelInfo)
        names += channel.name;
    GapScans gap(names);
    const RaisedTimeout timeout(call.index, GapTimeout);
    bool answers = true;
    const double lastData = LastDeliveryTime() > 0 ? LastDeliveryTime() : m_start;
    // The clock that is never put back stands while the computer sleeps.
    const double start = GetPerformanceSeconds();
    double covered = UtcSeconds() - (m_filledAt ? start - *m_filledAt
                                                : std::max(GetLocalTimeSeconds() - lastData, start - m_lastScan));
    // The polls wait meanwhile, so that a long transfer leaves a new gap behind it.
    for (int transfer = 0; transfer < MostGapTransfers && answers && !stop.stop_requested(); ++transfer) {
        const double now = UtcSeconds();
        if (transfer > 0 && now - covered < m_scanInterval / 2)
            break;
        m_filledAt = GetPerformanceSeconds();
        answers = FetchScans(call, {covered, now}, gap);
        covered = now;
    }
    if (!gap.Deliver(call.index, m_scanInterval))
        WriteLogLine(call.device.name + ": the scans that were missed could not be stored");
    return answers;
}

bool DXPoll::FetchScans(const DriverCall& call, TimeRange missed, GapScans& gap) const
{
    const int most = MostGapScans(DXDriver::SettingsOf(call.own), call.device.type);
    const int scans = CountScansInSpan(missed.last - missed.first + m_scanInterval, m_scanInterval, most);
    const QByteArray command = MakeScansCommand(call.device, scans);
    WriteTrace(FromCodePage(command), call.device.name);
    StringToDevice(call.index, command);
    bool refused = false;
    const std::optional<QByteArray> block =
        ReadRecorderBlock(call.index, DXScanReader::BlockSize(call.device, scans), &refused);
    if (!block)
        return refused;
    DXScanReader reader(*block, call.device);
    std::vector<ScanChannelInfo> cells(call.device.channelInfo.size());
    for (int age = reader.Fits() ? reader.Count() : 0; age-- > 0;) {
        reader.TakeTime();
        for (std::size_t channel = 0; channel < cells.size(); ++channel) {
            const DeviceScanValue value = reader.TakeEntry(call.device.channelInfo[channel]).value;
            cells[channel] = ScanChannelInfo::WithStatus(value.status, value.value);
        }
        // The recorder's clock may differ from the program's.
        const double time = missed.last - age * m_scanInterval;
        if (gap.Count() == 0 || time > missed.first + m_scanInterval / 2)
            gap.AddScan(UtcMillisecondsToTimeValue(std::llround(time * MillisecondsInSecond)), cells);
    }
    return reader.Fits();
}
