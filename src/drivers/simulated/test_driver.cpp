#include "drivers/simulated/test_driver.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_value.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/scan_record.h"

#include <array>
#include <cmath>

namespace {

constexpr int InputCount = 8;
constexpr int RandomLimit = 32768;

enum class Signal {
    SawTooth = 0,
    Sine = 1,
    Cosine = 2,
    SlowCosine = 3,
    Ramp = 4,
    Walk = 8,
    Logarithm = 9
};

void MakeChannelTable(const DriverCall& call)
{
    DeviceChannelInfo model;
    model.unit = "V";
    MakeNumberedChannelTable(call, model);
}

std::array<bool, InputCount> InputStates(const TimeFields& now)
{
    const auto isEven = [](int number) { return number % 2 == 0; };
    return {now.second > 30, isEven(now.minute), isEven(now.minute / 5), isEven(now.minute / 10),
            now.minute < 30, isEven(now.hour),   isEven(now.hour / 2),   isEven(now.hour / 3)};
}

} // namespace

TestDriver::TestDriver() : Driver("TestDriver", {DeviceType::TESTDRV}) {}

DriverAnswer TestDriver::GetChannelNames(const DriverCall& call)
{
    WriteTrace(QString::number(call.device.channels), call.device.name);
    return PublishNumberedChannels(call);
}

DriverAnswer TestDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead)
        MakeChannelTable(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TestDriver::PrepareMeasurement(const DriverCall& call)
{
    // The open state alone does not tell: a project start sets it also for a device that it skipped as suspended.
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    m_startTime = GetLocalTimeSeconds();
    if (call.device.channelInfo.empty())
        MakeChannelTable(call);
    return OpenWithScanRecords(call);
}

DriverAnswer TestDriver::GetData(const DriverCall& call)
{
    if (call.device.pollStep == ScanDelivered)
        return DEV_STATUS_CONTINUE;
    const ScanRecord record = GetScanRecord(call.own, 0);
    if (record.empty())
        return DEV_STATUS_ERROR;
    // Not negative, though the clock was set back since the start: the logarithm would be no number.
    const double seconds = std::abs(call.device.requestTime - m_startTime);
    SetScanTime(record, call.device.requestTime);
    for (int channel = 0; channel < call.device.scanChannelCount; ++channel)
        SetScanValue(record, channel, ValueStatus::Valid,
                     static_cast<float>(Simulate(channel, seconds) * call.device.specifier));
    call.own.scanCount = 1;
    call.own.pollStep = ScanDelivered;
    return DEV_STATUS_DONE;
}

DriverAnswer TestDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer TestDriver::ListDigitalInputs(const DriverCall& call)
{
    for (int input = 0; input < InputCount; ++input)
        RegisterDigitalInput(MakeDigitalInput(call.index, input));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TestDriver::ReadDigitalInputs(const DriverCall& call)
{
    const auto states = InputStates(SplitTimeValue(GetLocalTimeSeconds()));
    for (DigitalInputInfo& input : DigitalInputList()) {
        if (input.deviceIndex == call.index)
            input.value = states.at(input.inputNumber);
    }
    return DEV_STATUS_CONTINUE;
}

double TestDriver::Simulate(int channel, double seconds)
{
    switch (static_cast<Signal>(channel)) {
    case Signal::SawTooth:
        return NextSawTooth();
    case Signal::Sine:
        return std::sin(seconds / 10) + 8;
    case Signal::Cosine:
        return std::cos(seconds / 10) + 5;
    case Signal::SlowCosine:
        return std::cos(seconds / 20) + 6;
    case Signal::Ramp:
        return std::fmod(seconds, 20) * 2 / 10;
    case Signal::Walk:
        return m_walkValue += Random() / 100000.0;
    case Signal::Logarithm:
        return std::log(std::fmod(seconds, 60) + 1);
    }
    return Random() / 30000.0 + 4;
}

float TestDriver::NextSawTooth()
{
    const int stepsPerUnit = m_sawPeriod / 10;
    auto value = static_cast<float>(std::fmod(m_sawAccumulator, m_sawPeriod) / stepsPerUnit);
    if (value < m_previousSawValue) {
        m_sawPeriod = Random() / 200 + ShortestSawPeriod;
        m_sawAccumulator = 0;
        value = 0;
    }
    m_previousSawValue = value;
    m_sawAccumulator += 3;
    return value;
}

int TestDriver::Random()
{
    return static_cast<int>(m_random() % RandomLimit);
}
