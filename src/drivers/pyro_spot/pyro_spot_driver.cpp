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

/// The first scan, and each after an interruption or a suspension, also sends the settings: the pyrometer may have been
/// off, set otherwise or replaced. That comes behind the first block, so that one which is silent costs no more time.
class PyroSpotPoll : public SteppedPoll {
public:
    explicit PyroSpotPoll(const PyroSpotSettings& settings)
        : m_settings(ListPyroSpotSettings(settings)),
          m_blockCount(settings.type == PyrometerType::TwoColour ? static_cast<int>(Blocks.size()) : StandardBlocks)
    {
    }

private:
    Request MakeRequest(const DriverCall& call, int number) override
    {
        if (number == 0) {
            const bool wasSuspended = call.device.lastStatus == DEV_STATUS_NOT_AVAILABLE;
            m_sentSettings = m_settingsDue || wasSuspended ? static_cast<int>(m_settings.size()) : 0;
        }
        const ModbusFraming framing = ModbusFraming::Of(call.index);
        if (IsSetting(number)) {
            const auto [holdingRegister, value] = m_settings[number - 1];
            const char data[] = {static_cast<char>(value >> 8), static_cast<char>(value)};
            m_exchange = ModbusExchange::WriteRegisters(framing, 0, holdingRegister, {data, sizeof data});
            return {.bytes = m_exchange.Request(), .longestReply = m_exchange.ReplyLength(), .canGoUnanswered = true};
        }
        const RegisterBlock& block = Blocks.at(BlockOf(number));
        m_exchange = ModbusExchange::Read(framing, 0, {ModbusFunction::ReadInputRegisters, block.first}, block.count);
        return {m_exchange.Request(), m_exchange.ReplyLength()};
    }

    Reply TakeReply(const DriverCall&, int number, QByteArrayView received, ScanRecord record) override
    {
        const ModbusExchange::Verdict verdict = m_exchange.Judge(received);
        // One that refuses a setting is measured all the same.
        if (IsSetting(number) && (received.isEmpty() || verdict == ModbusExchange::Verdict::Refused))
            return Reply::Taken;
        switch (verdict) {
        case ModbusExchange::Verdict::Incomplete:
            return Reply::Incomplete;
        case ModbusExchange::Verdict::Refused:
        case ModbusExchange::Verdict::Malformed:
            return Reply::Invalid;
        case ModbusExchange::Verdict::Answered:
            break;
        }
        if (IsSetting(number))
            return Reply::Taken;
        const RegisterBlock& block = Blocks.at(BlockOf(number));
        for (int position = 0; position < std::ssize(PyroSpotChannels); ++position) {
            const PyroSpotChannel& channel = PyroSpotChannels[position];
            if (channel.inputRegister >= block.first && channel.inputRegister < block.first + block.count)
                SetScanValue(record, position, ValueStatus::Valid,
                             DecodePyroSpotValue(channel, m_exchange.Data(received), block.first));
        }
        return BlockOf(number) + 1 < m_blockCount ? Reply::Taken : Reply::TakenLast;
    }

    void Reconnected(const DriverCall&) override { m_settingsDue = true; }
    void ScanFailed(const DriverCall&) override { m_settingsDue = true; }
    void ScanDone(const DriverCall&) override { m_settingsDue = false; }

    bool IsSetting(int number) const { return number > 0 && number <= m_sentSettings; }
    int BlockOf(int number) const { return number == 0 ? 0 : number - m_sentSettings; }

    const std::vector<PyroSpotSetting> m_settings;
    const int m_blockCount;
    bool m_settingsDue = true;
    int m_sentSettings = 0; ///< In this scan.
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
    return std::make_unique<PyroSpotPoll>(SettingsOf(call.own));
}
