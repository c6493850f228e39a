#include "drivers/pyro_spot/pyro_spot_driver.h"

#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/modbus/modbus_exchange.h"
#include "drivers/pyro_spot/pyro_spot_registers.h"
#include "engine/devices/connection/network_links.h"

namespace {

constexpr int NetworkPort = 502;
constexpr int DefaultUnit = 1;

struct RegisterBlock {
    int first;
    int count;
};

/// A standard pyrometer has the first two.
constexpr std::array Blocks{RegisterBlock{22, 2}, RegisterBlock{257, 2}, RegisterBlock{264, 8}, RegisterBlock{311, 1}};
constexpr int StandardBlocks = 2;

class PyroSpotPoll : public SteppedPoll {
public:
    explicit PyroSpotPoll(PyrometerType type)
        : m_blockCount(type == PyrometerType::TwoColour ? static_cast<int>(Blocks.size()) : StandardBlocks)
    {
    }

private:
    Request MakeRequest(const DriverCall& call, int number) override
    {
        const RegisterBlock& block = Blocks.at(number);
        m_exchange = ModbusExchange::Read(ModbusFraming::Of(call.index), 0,
                                          {ModbusFunction::ReadInputRegisters, block.first}, block.count);
        return {m_exchange.Request(), m_exchange.ReplyLength()};
    }

    Reply TakeReply(const DriverCall&, int number, QByteArrayView received, ScanRecord record) override
    {
        switch (m_exchange.Judge(received)) {
        case ModbusExchange::Verdict::Incomplete:
            return Reply::Incomplete;
        case ModbusExchange::Verdict::Refused:
        case ModbusExchange::Verdict::Malformed:
            return Reply::Invalid;
        case ModbusExchange::Verdict::Answered:
            break;
        }
        const RegisterBlock& block = Blocks.at(number);
        for (int position = 0; position < std::ssize(PyroSpotChannels); ++position) {
            const PyroSpotChannel& channel = PyroSpotChannels[position];
            if (channel.inputRegister >= block.first && channel.inputRegister < block.first + block.count)
                SetScanValue(record, position, ValueStatus::Valid,
                             DecodePyroSpotValue(channel, m_exchange.Data(received), block.first));
        }
        return number + 1 < m_blockCount ? Reply::Taken : Reply::TakenLast;
    }

    const int m_blockCount;
    ModbusExchange m_exchange;
};

std::span<const PyroSpotChannel> ChannelsOf(const DeviceInterfaceData& device)
{
    return std::span(PyroSpotChannels).first(std::clamp<int>(device.channels, 0, std::ssize(PyroSpotChannels)));
}

std::vector<DeviceChannelInfo> MakeChannelTable(const DeviceInterfaceData& device)
{
    std::vector<DeviceChannelInfo> table;
    for (const PyroSpotChannel& channel : ChannelsOf(device)) {
        const bool isTemperature = channel.unit == PyroSpotUnit::Celsius;
        table.push_back(MakeChannelInfo(channel.name, isTemperature ? "°C" : ""));
        table.back().decimals = isTemperature ? 1 : 2;
    }
    return table;
}

} // namespace

DriverAnswer PyroSpotDriver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    call.ChangeSettings().address = NetworkPort;
    call.ChangeSettings().secAddress = DefaultUnit;
    call.ChangeSettings().channels = StandardPyroSpotChannels;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer PyroSpotDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames.clear();
    for (const PyroSpotChannel& channel : ChannelsOf(call.device))
        call.own.channelNames += channel.name;
    call.own.suspendSupported = true;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PyroSpotDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] {
        const auto exchange =
            ModbusExchange::Read(ModbusFraming::Of(call.index), 0, {ModbusFunction::ReadInputRegisters, 0}, 1);
        const ModbusExchange::Verdict verdict = RunModbusExchange(call.index, exchange).verdict;
        // It is there, even if it has no such register.
        return verdict == ModbusExchange::Verdict::Answered || verdict == ModbusExchange::Verdict::Refused;
    });
}

DriverAnswer PyroSpotDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    call.own.channelInfo = MakeChannelTable(call.device);
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    if (const std::optional<PyroSpotIdentity> identity = ReadPyroSpotIdentity(call.index))
        call.ChangeSettings().serial = identity->serialNumber;
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<SteppedPoll> PyroSpotDriver::StartPoll(const DriverCall& call)
{
    const PyroSpotSettings& settings = SettingsOf(call.own);
    SendPyroSpotSettings(call.index, settings);
    return std::make_unique<PyroSpotPoll>(settings.type);
}
