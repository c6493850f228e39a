#include "drivers/testo/testo_driver.h"

#include "common/format.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/start_messages.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/kit/texts.h"
#include "drivers/testo/testo_reply.h"
#include "engine/devices/connection/device_io.h"

#include <limits>

namespace {

constexpr char RequestBytes[] = "\x12\x00\x00\x00\x01\x01\x55\xD1\xB7";
constexpr QByteArrayView ValuesRequest(RequestBytes, sizeof RequestBytes - 1);
constexpr int LongestReply = 500;
constexpr int MostDecimals = 9;

class TestoPoll : public SteppedPoll {
    Request MakeRequest(const DriverCall&, int) override { return {ValuesRequest, LongestReply}; }

    Reply TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record) override
    {
        if (received.size() < TestoReply::HeadSize)
            return Reply::Incomplete;
        const std::optional<int> length = TestoReply::LengthOf(received);
        if (length && received.size() < *length)
            return Reply::Incomplete;
        const auto readings = length ? TestoReply::Read(received.first(*length)) : std::nullopt;
        if (!readings)
            return Reply::Invalid;
        const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
        bool isSame = true;
        for (int channel = -1; const TestoReading& reading : *readings) {
            // The unit can be switched at the instrument.
            if (++channel < std::ssize(table) && table[channel].unit != reading.unit) {
                isSame = false;
                continue;
            }
            const double value = reading.Value();
            const bool isValid = std::abs(value) <= std::numeric_limits<float>::max();
            SetScanValue(record, channel, isValid ? ValueStatus::Valid : ValueStatus::Overflow,
                         isValid ? static_cast<float>(value) : 0);
        }
        // A probe that is unplugged may come back, and leaves its channel to none of those that may have moved up.
        const bool isShort = readings->size() < table.size();
        for (std::size_t channel = readings->size(), end = table.size(); isShort && !isSame && channel-- > 0;) {
            const QString& unit = (*readings)[channel].unit;
            std::size_t place = end - 1;
            while (place > channel && table[place].unit != unit)
                --place;
            if (place != channel)
                SetScanValue(record, static_cast<int>(channel), ValueStatus::NoData, 0);
            // One whose unit was switched as well may be any.
            end = table[place].unit == unit ? place : end - 1;
        }
        // One reply may be garbled.
        const bool wasSame = std::exchange(m_isSame, isSame);
        KeepsSetup(call, isSame || wasSame || isShort);
        return Reply::TakenLast;
    }

    bool m_isSame = true; ///< The units of the last reply.
};

std::optional<std::vector<TestoReading>> ReadChannels(int index)
{
    DrainDeviceInput(index);
    WriteDeviceBytes(index, ValuesRequest, true);
    std::optional<QByteArray> reply = ReadDeviceExactly(index, TestoReply::HeadSize);
    const std::optional<int> length = reply ? TestoReply::LengthOf(*reply) : std::nullopt;
    const std::optional<QByteArray> rest =
        length ? ReadDeviceExactly(index, *length - TestoReply::HeadSize) : std::nullopt;
    return rest ? TestoReply::Read(*reply + *rest) : std::nullopt;
}

} // namespace

DriverAnswer TestoDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = 1;
    call.ChangeSettings().interfaceType = InterfaceType::COMPORT;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TestoDriver::GetChannelNames(const DriverCall& call)
{
    return PublishNumberedChannels(call);
}

DriverAnswer TestoDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] { return ReadChannels(call.index).has_value(); });
}

DriverAnswer TestoDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const auto readings = [&] {
        const OpenedDevice opened(call.index);
        return opened ? ReadChannels(call.index) : std::nullopt;
    }();
    if (!readings)
        return DEV_STATUS_ERROR;
    if (readings->empty()) {
        ReportStartProblem(call, Format(text::NoChannelsAvailable, call.device.name));
        return DEV_STATUS_EXCEPTION;
    }
    call.own.channelInfo.clear();
    for (const TestoReading& reading : *readings) {
        call.own.channelInfo.push_back(
            MakeChannelInfo(QString::number(call.device.channelInfo.size() + 1), reading.unit));
        call.own.channelInfo.back().decimals = std::clamp(-reading.exponent, 0, MostDecimals);
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TestoDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && call.device.driverRuntime)
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    call.own.driverRuntime = std::make_unique<TestoPoll>();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TestoDriver::GetData(const DriverCall& call)
{
    auto* const poll = dynamic_cast<TestoPoll*>(call.device.driverRuntime.get());
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer TestoDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}
