#include "drivers/ur_recorder/ur_poll.h"

#include "common/format.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/ur_recorder/ur_driver.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr double RecoveryPause = 5;
constexpr double FastInterval = 0.125;
constexpr double SlowInterval = 1;
/// From the time of a scan, and from the answer to a query.
constexpr double ScanClockTolerance = 5;
constexpr double ClockTolerance = 2;

std::endian OrderOf(QByteArrayView block)
{
    constexpr int FlagsOffset = 4;
    return RecorderBlockReader::OrderOf(block.size() > FlagsOffset ? block[FlagsOffset] : '\0');
}

} // namespace

URPoll::URPoll()
    : RecorderPoll({.timeoutRestarts = true,
                    .secondRetryLimit = true,
                    .recoveryPause = RecoveryPause,
                    .recoveryChecksSetup = true,
                    .asksForSetup = true})
{
}

bool URPoll::UR10000InitScanRate(const DriverCall& call)
{
    if (IsSerialDevice(call.index))
        AskRecorder(call.index, "CS1");
    AskRecorder(call.index, "BO 0");
    const RecorderReply reply = AskRecorder(call.index, "FR 125ms");
    m_scanInterval = reply.IsRefused() ? SlowInterval : FastInterval;
    return reply.IsRefused() ? AskRecorder(call.index, "FR 1s").IsAccepted() : reply.IsAccepted();
}

SteppedPoll::Request URPoll::MakeRequest(const DriverCall& call, int)
{
    const QString last = UR10000LastChannelName(call.device);
    call.own.deviceScanInterval = m_scanInterval;
    m_scans = CountScansInSpan(call.device.catchUpSpan, m_scanInterval, MostScans);
    m_command = call.device.catchUpSpan > 0 ? FormatBytes("FF GETNEW,01,%s,%d\r\n", last, m_scans)
                                            : FormatBytes("FD 1,01,%s\r\n", last);
    return {.bytes = m_command,
            .longestReply = static_cast<int>(RecorderScanReader::BlockSize(call.device.channelInfo, m_scans))};
}

SteppedPoll::Reply URPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    const std::endian order = OrderOf(received);
    // The recorder may have fewer scans than it was asked for.
    switch (RecorderScanReader::Judge(received, call.device.channelInfo, order, m_scans)) {
    case RecorderBlockState::Incomplete:
        return Reply::Incomplete;
    case RecorderBlockState::Complete:
        break;
    default:
        return Reply::Invalid;
    }
    RecorderScanReader scans(received, call.device.channelInfo, order);
    return StoreScans(call, scans);
}

void URPoll::ScanDone(const DriverCall& call)
{
    FollowScanClock(call, ScanClockTolerance, UR10000SetClock);
}

bool URPoll::Recover(const DriverCall& call, std::stop_token)
{
    return UR10000InitScanRate(call) && AskForSetup(call, 0) == SetupAnswer::Complete;
}

SetupAnswer URPoll::AskForSetup(const DriverCall& call, int)
{
    std::vector<DeviceChannelInfo> channels;
    if (ListURChannels(call, channels) == DEV_STATUS_ERROR)
        return SetupAnswer::None;
    KeepsChannelTable(call, channels);
    return SetupAnswer::Complete;
}

bool UR10000SetClock(const DriverCall& call, bool query, const std::stop_token&)
{
    if (query && IsRecorderClockOff(call.index, "SD?", ClockTolerance) != true)
        return false;
    return SendClock(call, ' ');
}
