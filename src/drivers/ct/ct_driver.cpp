#include "drivers/ct/ct_driver.h"

#include "common/time/clock.h"
#include "drivers/ct/ct_exchange.h"
#include "drivers/kit/recorder/recorder_exchange.h"

namespace {

/// In seconds. Between the bytes of an answer there is less.
constexpr double SilenceAfterAnswer = 0.03;

class CTPoll : public SteppedPoll {
public:
    explicit CTPoll(const CTDeviceSettings& settings) : SteppedPoll({.anonymousReplies = true})
    {
        for (int channel = 0; channel < std::ssize(settings.channelRead); ++channel) {
            if (settings.channelRead[channel])
                m_channels.push_back(channel);
        }
    }

private:
    Request MakeRequest(const DriverCall& call, int number) override
    {
        if (number == 0) {
            m_next = 0;
            m_isRepeated = false;
        }
        m_request = MakeCTRequest(call.device.secAddress, static_cast<CTCommand>(m_channels[m_next] + 1));
        m_bytes = 0;
        // One more shows that something else is talking.
        return {m_request, CTTemperatureSize + 1};
    }

    Reply TakeReply(const DriverCall&, int, QByteArrayView received, ScanRecord record) override
    {
        if (received.size() < CTTemperatureSize)
            return Reply::Incomplete;
        if (m_bytes > CTTemperatureSize)
            return Reply::Invalid;
        // Noise and half an answer make two bytes as well. What differs much from the last scan is asked for again.
        const int channel = m_channels[m_next];
        const char before = std::exchange(m_highBytes[channel], received.front()).value_or(received.front());
        m_isRepeated = before != received.front() && !m_isRepeated;
        if (m_isRepeated)
            return Reply::Taken;
        SetScanValue(record, channel, ValueStatus::Valid, DecodeCTTemperature(received));
        return ++m_next < std::ssize(m_channels) ? Reply::Taken : Reply::TakenLast;
    }

    /// An answer has neither an end nor a checksum. With a stray byte in front of it, its first two would be a value.
    QByteArrayView Collected(const DriverCall& call) override
    {
        const QByteArrayView received = SteppedPoll::Collected(call);
        const double now = GetPerformanceSeconds();
        if (received.size() != std::exchange(m_bytes, received.size()))
            m_lastByteTime = now;
        return now - m_lastByteTime >= SilenceAfterAnswer ? received : QByteArrayView();
    }

    std::vector<int> m_channels;
    int m_next = 0; ///< Of `m_channels`.
    std::array<std::optional<char>, CTChannelNames.size()> m_highBytes;
    bool m_isRepeated = false;
    QByteArray m_request;
    qsizetype m_bytes = 0; ///< That have arrived.
    double m_lastByteTime = 0;
};

} // namespace

DriverAnswer CTDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().interfaceType = InterfaceType::RS422A;
    call.ChangeSettings().channels = static_cast<int>(CTChannelNames.size());
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer CTDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = QStringList(CTChannelNames.begin(), CTChannelNames.end());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer CTDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] { return AskCTSerialNumber(call.index).has_value(); });
}

DriverAnswer CTDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const CTDeviceSettings& settings = SettingsOf(call.own);
    call.own.channelInfo.clear();
    for (std::size_t channel = 0; channel < CTChannelNames.size(); ++channel) {
        const bool isRead = settings.channelRead[channel];
        DeviceChannelInfo info = MakeChannelInfo(CTChannelNames[channel], isRead ? "°C" : "SKIP");
        info.used = isRead;
        info.decimals = 1;
        call.own.channelInfo.push_back(std::move(info));
    }
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<SteppedPoll> CTDriver::StartPoll(const DriverCall& call)
{
    return std::make_unique<CTPoll>(SettingsOf(call.own));
}

DriverAnswer CTDriver::GetData(const DriverCall& call)
{
    if (std::ranges::count(SettingsOf(call.own).channelRead, true) > 0)
        return PolledDriver::GetData(call);
    call.own.scanCount = 0;
    return DEV_STATUS_DONE;
}
