#include "drivers/t6000/t6000_driver.h"

#include "drivers/kit/device_channels.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/t6000/t6000_transmitter.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/messages/messages.h"

namespace {

constexpr double DefaultTimeout = 5;

class T6000Poll : public SteppedPoll {
public:
    T6000Poll() : SteppedPoll({.connectionPerRequest = true}) {}

private:
    Request MakeRequest(const DriverCall&, int) override
    {
        return {.bytes = T6000ChannelRequest, .longestReply = T6000Reply::LongestReply};
    }

    Reply TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record) override
    {
        const T6000Reply reply = T6000Reply::Parse(received);
        if (reply.state != T6000Reply::State::Complete)
            return reply.state == T6000Reply::State::Incomplete ? Reply::Incomplete : Reply::Invalid;
        const T6000Settings& settings = T6000Driver::SettingsOf(call.own);
        T6000Settings shown;
        for (const T6000Channel& channel : T6000ParseChannels(reply.body)) {
            const std::size_t number = shown.channels.size();
            shown.channels.push_back(channel.info);
            // Somebody may switch units and the view at the transmitter.
            if (number < settings.channels.size() && settings.channels[number] == channel.info)
                SetScanValue(record, static_cast<int>(number), channel.value ? ValueStatus::Valid : ValueStatus::Error,
                             channel.value.value_or(0));
        }
        const bool hasSameTypes = settings.HasSameTypes(shown);
        if (hasSameTypes)
            KeepsSetup(call, settings.channels == shown.channels);
        // The user has to choose, and the other channels go on.
        else if (m_hasSameTypes)
            AddDeviceMessage(MessageKind::DeviceConfigurationReadError, "the transmitter shows other channels",
                             call.index);
        m_hasSameTypes = hasSameTypes;
        return Reply::TakenLast;
    }

    bool m_hasSameTypes = true;
};

T6000Poll* PollOf(const DriverCall& call)
{
    return dynamic_cast<T6000Poll*>(call.device.driverRuntime.get());
}

} // namespace

const std::vector<DeviceType>& T6000Driver::Types()
{
    using enum DeviceType;
    static const std::vector<DeviceType> types{T6351, T6651, T6681};
    return types;
}

DriverAnswer T6000Driver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    call.ChangeSettings().channels = 0;
    call.ChangeSettings().timeout = DefaultTimeout;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer T6000Driver::GetChannelNames(const DriverCall& call)
{
    return PublishNumberedChannels(call);
}

DriverAnswer T6000Driver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] {
        return T6000HttpGet(call.index, T6000SerialRequest).value_or(QByteArray()).contains("serialnumber");
    });
}

DriverAnswer T6000Driver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const std::optional<T6000Settings> found = T6000ReadConfiguration(call.index);
    if (!found)
        return DEV_STATUS_ERROR;
    T6000Settings& settings = SettingsOf(call.own);
    settings.serial = found->serial;
    if (!settings.HasSameTypes(*found))
        return DEV_STATUS_CONFIG_DIFFERS;
    settings.channels = found->channels;
    call.own.channelInfo.clear();
    for (const T6000ChannelInfo& channel : settings.channels) {
        const auto number = static_cast<int>(call.device.channelInfo.size()) + 1;
        call.own.channelInfo.push_back(MakeChannelInfo(QString::number(number), channel.unit));
        call.own.channelInfo.back().decimals = 1;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer T6000Driver::PrepareMeasurement(const DriverCall& call)
{
    if (PollOf(call))
        return DEV_STATUS_CONTINUE;
    MakeScanRecords(call);
    call.own.driverRuntime = std::make_unique<T6000Poll>();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer T6000Driver::GetData(const DriverCall& call)
{
    T6000Poll* const poll = PollOf(call);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer T6000Driver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}
