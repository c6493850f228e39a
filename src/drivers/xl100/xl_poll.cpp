#include "drivers/xl100/xl_poll.h"

#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/xl100/xl_channels.h"
#include "drivers/xl100/xl_driver.h"

namespace {

constexpr double RecoveryPause = 5;
/// From the time of a scan, and from the answer to a query.
constexpr double ScanClockTolerance = 20;
constexpr double ClockTolerance = 4;
constexpr std::uint16_t NoValue = 0x8002;

class XLScanReader : public RecorderScanReader {
public:
    using RecorderScanReader::RecorderScanReader;

protected:
    Entry MakeEntry(const DeviceChannelInfo& channel, QByteArrayView, std::int32_t raw) const override
    {
        return {MakeValue(StatusOf(channel.kind, raw), raw / double{channel.factor})};
    }

private:
    static ValueStatus StatusOf(int kind, std::int32_t raw)
    {
        if (kind == RecorderValue32)
            return RecorderValueStatus32(static_cast<std::uint32_t>(raw));
        if (kind == XLPulse && raw < 0)
            return ValueStatus::Overflow;
        const auto bits = static_cast<std::uint16_t>(raw);
        return bits == NoValue ? ValueStatus::NoData : RecorderValueStatus16(bits);
    }
};

} // namespace

XLPoll::XLPoll()
    : RecorderPoll({.timeoutRestarts = true,
                    .secondRetryLimit = true,
                    .recoveryPause = RecoveryPause,
                    .recoveryChecksSetup = true,
                    .asksForSetup = true})
{
}

bool XLPoll::XLReadScanInterval(int index)
{
    AskRecorder(index, "BO 0");
    const RecorderReply reply = AskRecorder(index, "XV?");
    m_scanInterval = ParseScanInterval(reply.Data().value_or(QByteArray()).trimmed()).value_or(m_scanInterval);
    return reply.kind != RecorderReply::Kind::None;
}

SteppedPoll::Request XLPoll::MakeRequest(const DriverCall& call, int)
{
    call.own.deviceScanInterval = m_scanInterval;
    m_command = MakeXLRequest("FD 1", call.device.channels);
    return {.bytes = m_command,
            .longestReply = static_cast<int>(RecorderScanReader::BlockSize(call.device.channelInfo, 1))};
}

SteppedPoll::Reply XLPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    const RecorderChannelTable& table = call.device.channelInfo;
    const RecorderBlockState state = RecorderScanReader::Judge(received, table, std::endian::big, 1);
    if (state != RecorderBlockState::Complete)
        return state == RecorderBlockState::Incomplete ? Reply::Incomplete : Reply::Invalid;
    XLScanReader scan(received, table, std::endian::big);
    return StoreScans(call, scan);
}

void XLPoll::ScanDone(const DriverCall& call)
{
    FollowScanClock(call, ScanClockTolerance, XLSetClock);
}

bool XLPoll::Recover(const DriverCall& call, std::stop_token)
{
    const RaisedTimeout timeout(call.index, XLListTimeout);
    return XLReadScanInterval(call.index) && AskForSetup(call, 0) == SetupAnswer::Complete;
}

SetupAnswer XLPoll::AskForSetup(const DriverCall& call, int)
{
    std::vector<DeviceChannelInfo> channels;
    QStringList tags;
    if (ListXLChannels(call, channels, tags) == DEV_STATUS_ERROR)
        return SetupAnswer::None;
    KeepsChannelTable(call, channels);
    return SetupAnswer::Complete;
}

bool XLSetClock(const DriverCall& call, bool query, const std::stop_token&)
{
    if (!XLDriver::SettingsOf(call.own).administrator)
        return false;
    const std::optional<Flags<RecorderState>> running = ReadRecorderState(call.index);
    if (!running || running->Has(RecorderState::Recording))
        return false;
    if (query && IsRecorderClockOff(call.index, "SD?", ClockTolerance) != true)
        return false;
    return SendClock(call, ',');
}
