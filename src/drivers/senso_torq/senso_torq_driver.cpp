#include "drivers/senso_torq/senso_torq_driver.h"

#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"

namespace {

constexpr char ValuesRequest[] = "$10FF3F*74\r\n";
constexpr int LongestReply = 250;
constexpr int QuantityCount = static_cast<int>(SensoTorqQuantities.size());

/// The device's channels are the first quantities.
int ChannelCountOf(const DeviceInterfaceData& device)
{
    return std::clamp(device.channels, 0, QuantityCount);
}

class SensoTorqPoll : public SteppedPoll {
public:
    explicit SensoTorqPoll(const SensoTorqSettings& settings)
        : SteppedPoll({.secondRetryLimit = true}), m_settings(settings)
    {
    }

private:
    Request MakeRequest(const DriverCall&, int) override { return {ValuesRequest, LongestReply}; }

    Reply TakeReply(const DriverCall&, int, QByteArrayView received, ScanRecord record) override
    {
        const qsizetype end = received.indexOf('\n');
        if (end < 0)
            return Reply::Incomplete;
        const std::optional<QByteArrayView> reply = CheckSensoTorqLine(received.first(end));
        if (!reply)
            return Reply::Invalid;
        for (int position = 0; position < QuantityCount; ++position) {
            const std::optional<float> value = FindSensoTorqValue(*reply, SensoTorqQuantities[position]);
            if (value && m_settings.isOn[position])
                SetScanValue(record, position, ValueStatus::Valid, *value);
        }
        return Reply::TakenLast;
    }

    const SensoTorqSettings m_settings;
};

void MakeChannelTable(const DriverCall& call)
{
    call.own.channelInfo.clear();
    for (const SensoTorqQuantity& quantity : std::span(SensoTorqQuantities).first(ChannelCountOf(call.device))) {
        call.own.channelInfo.push_back(MakeChannelInfo(quantity.name, quantity.unit));
        call.own.channelInfo.back().decimals = quantity.decimals;
    }
}

} // namespace

void SensoTorqSettings::Read(LocalLinesReader& reader)
{
    int count = 0;
    reader.TakeNumbers(count);
    for (int position = 0; position < std::min(count, QuantityCount); ++position)
        reader.TakeNumbers(isOn[position]);
}

void SensoTorqSettings::Write(LocalLinesWriter& writer) const
{
    writer.Raw(FormatBytes("%d,0,0,0,0,0\n", QuantityCount));
    for (const bool on : isOn)
        writer.Raw(FormatBytes("%d,0,0,0\n", on));
}

DriverAnswer SensoTorqDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().interfaceType = InterfaceType::COMPORT;
    call.ChangeSettings().address = 1;
    call.ChangeSettings().active = true;
    call.ChangeSettings().channels = QuantityCount;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer SensoTorqDriver::GetChannelNames(const DriverCall& call)
{
    const SensoTorqSettings& settings = SettingsOf(call.own);
    call.own.channelNames.clear();
    for (int position = 0; position < ChannelCountOf(call.device); ++position) {
        if (settings.isOn[position])
            call.own.channelNames += SensoTorqQuantities[position].name;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer SensoTorqDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] {
        StringToDevice(call.index, ValuesRequest);
        return StringFromDevice(call.index, LongestReply).has_value();
    });
}

DriverAnswer SensoTorqDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (!CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    MakeChannelTable(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer SensoTorqDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.channelInfo.empty())
        MakeChannelTable(call);
    return PolledDriver::PrepareMeasurement(call);
}

ScanRoom SensoTorqDriver::RoomForScans(const DriverCall& call) const
{
    return {.channels = ChannelCountOf(call.device)};
}

std::unique_ptr<SteppedPoll> SensoTorqDriver::StartPoll(const DriverCall& call)
{
    return std::make_unique<SensoTorqPoll>(SettingsOf(call.own));
}
