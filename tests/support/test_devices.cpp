#include "support/test_devices.h"

#include "common/time/clock.h"
#include "drivers/driver_list.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/output_jobs.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "support/instrument_threads.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <stdexcept>
#include <thread>

namespace {

std::array<std::unique_ptr<ScriptedDevice>, MaxDevices + 1> scripts;

void ScriptedDriverEntry(DeviceCommandBlock& block)
{
    if (block.code == DEV_CMD_INIT_DRIVER)
        return ClaimDeviceType(ScriptedDeviceType, block.parameter);
    if (block.deviceIndex < 0 || !scripts[block.deviceIndex])
        return;
    const DriverAnswer answer =
        scripts[block.deviceIndex]->Serve({block.deviceIndex, GetDevice(block.deviceIndex), block});
    block.handled = answer.has_value();
    block.status = answer.value_or(DEV_STATUS_CONTINUE);
}

void EmptyDeviceTable()
{
    SetDeviceCount(0);
    for (int index = 0; index <= MaxDevices; ++index) {
        if (const std::shared_ptr<Port> port = GetDevicePort(index))
            port->Close();
    }
    for (int index = 0; index <= MaxDevices; ++index) {
        GetDevice(index) = DeviceInterfaceData();
        scripts[index].reset();
    }
    InitDeviceIoLists();
}

} // namespace

void ScriptedDevice::SetValues(const std::vector<float>& values)
{
    const std::scoped_lock lock(m_mutex);
    for (int channel = 0; channel < std::ssize(values); ++channel)
        SetValue(channel, values[channel]);
}

void ScriptedDevice::SetValue(int channel, float value, ValueStatus status)
{
    const std::scoped_lock lock(m_mutex);
    m_values.at(channel) = {status, value};
}

void ScriptedDevice::SetPoll(ScriptedPoll poll)
{
    const std::scoped_lock lock(m_mutex);
    m_poll = poll;
}

void ScriptedDevice::QueuePolls(const std::vector<ScriptedPoll>& polls)
{
    const std::scoped_lock lock(m_mutex);
    m_queuedPolls.insert(m_queuedPolls.end(), polls.begin(), polls.end());
}

void ScriptedDevice::On(DeviceCommand code, Handler handler)
{
    const std::scoped_lock lock(m_mutex);
    m_handlers[code] = std::move(handler);
}

void ScriptedDevice::Answer(DeviceCommand code, DriverAnswer answer)
{
    On(code, [answer](const DriverCall&) { return answer; });
}

void ScriptedDevice::OfferIo(int digitalInputs, int digitalOutputs, int analogOutputs)
{
    {
        const std::scoped_lock lock(m_mutex);
        m_inputs.resize(digitalInputs);
        m_outputs.resize(digitalOutputs);
        m_analogOutputs.resize(analogOutputs);
    }
    InitDeviceIoLists();
}

void ScriptedDevice::SetDigitalInput(int input, bool on)
{
    const std::scoped_lock lock(m_mutex);
    m_inputs.at(input) = on;
}

bool ScriptedDevice::DigitalOutput(int output) const
{
    const std::scoped_lock lock(m_mutex);
    return m_outputs.at(output);
}

std::optional<float> ScriptedDevice::AnalogOutput(int output) const
{
    const std::scoped_lock lock(m_mutex);
    return m_analogOutputs.at(output);
}

std::vector<DeviceCommand> ScriptedDevice::Commands() const
{
    const std::scoped_lock lock(m_mutex);
    return m_commands;
}

int ScriptedDevice::Count(DeviceCommand code) const
{
    const std::scoped_lock lock(m_mutex);
    return static_cast<int>(std::ranges::count(m_commands, code));
}

void ScriptedDevice::ForgetCommands()
{
    const std::scoped_lock lock(m_mutex);
    m_commands.clear();
}

DriverAnswer ScriptedDevice::Serve(const DriverCall& call)
{
    std::unique_lock lock(m_mutex);
    m_commands.push_back(call.block.code);
    const Handler handler = m_handlers[call.block.code];
    lock.unlock();
    const DriverAnswer answer = handler ? handler(call) : NotHandled;
    return answer ? answer : Behave(call);
}

DriverAnswer ScriptedDevice::Behave(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_GET_DATA:
        return Poll(Record());
    case DEV_CMD_GET_CHANNEL_NAMES:
        Record().suspendSupported = true;
        return PublishNumberedChannels(call);
    case DEV_CMD_PREPARE_MEASUREMENT:
        return call.device.scanValues.empty() ? OpenWithScanRecords(call) : DEV_STATUS_CONTINUE;
    case DEV_CMD_END_MEASUREMENT:
        return CloseAndFreeScanRecords(call);
    case DEV_CMD_GET_DEVICE_INFO:
        if (!call.device.deviceInfoRead)
            MakeNumberedChannelTable(call, {.name = {}, .unit = "V", .description = {}});
        break;
    case DEV_CMD_GET_DI_NAMES:
    case DEV_CMD_GET_DO_NAMES:
    case DEV_CMD_GET_AO_NAMES:
        RegisterIo(call.block.code);
        break;
    case DEV_CMD_READ_DIGITAL_INPUTS:
        ReadInputs();
        break;
    case DEV_CMD_SET_DIGITAL_OUTPUTS:
        Switch(call.block.outputs);
        break;
    case DEV_CMD_WRITE_OUTPUT_VALUE:
        WritePendingValues();
        break;
    case DEV_CMD_WRITE_OUTPUTS:
        Record().measurementHold = OutputState::None;
        break;
    default:
        return NotHandled;
    }
    return DEV_STATUS_CONTINUE;
}

DeviceStatus ScriptedDevice::Poll(DeviceInterfaceData& device)
{
    const std::scoped_lock lock(m_mutex);
    ScriptedPoll poll = m_poll;
    if (!m_queuedPolls.empty()) {
        poll = m_queuedPolls.front();
        m_queuedPolls.pop_front();
    }
    switch (poll) {
    case ScriptedPoll::NoData:
        return DEV_STATUS_PENDING;
    case ScriptedPoll::Error:
        return DEV_STATUS_ERROR;
    case ScriptedPoll::Hang:
        return DEV_STATUS_BUSY;
    case ScriptedPoll::Throw:
        throw std::runtime_error("scripted failure");
    case ScriptedPoll::Deliver:
        break;
    }
    const ScanRecord record = GetScanRecord(device, 0);
    SetScanTime(record, device.requestTime);
    for (int channel = 0; channel < std::ssize(m_values); ++channel)
        SetScanValue(record, channel, m_values[channel].status, m_values[channel].value);
    device.scanCount = 1;
    return DEV_STATUS_DONE;
}

void ScriptedDevice::RegisterIo(DeviceCommand code) const
{
    for (int number = 0; code == DEV_CMD_GET_DI_NAMES && number < std::ssize(m_inputs); ++number)
        RegisterDigitalInput(MakeDigitalInput(m_index, number));
    for (int number = 0; code == DEV_CMD_GET_DO_NAMES && number < std::ssize(m_outputs); ++number)
        RegisterDigitalOutput(MakeDigitalOutput(m_index, number));
    for (int number = 0; code == DEV_CMD_GET_AO_NAMES && number < std::ssize(m_analogOutputs); ++number)
        AddAnalogOutput(MakeAnalogOutput(m_index, number, "AO" + QString::number(number + 1)));
}

void ScriptedDevice::ReadInputs() const
{
    const std::scoped_lock lock(m_mutex);
    for (DigitalInputInfo& input : DigitalInputList()) {
        if (input.deviceIndex == m_index)
            input.value = m_inputs.at(input.inputNumber);
    }
}

void ScriptedDevice::Switch(const DigitalOutputGroup& group)
{
    const std::scoped_lock lock(m_mutex);
    DeviceOutputInfo job;
    job.digital = group;
    for (; const std::optional<DigitalSwitch> change = CurrentDigitalSwitch(job); ++job.position)
        m_outputs.at(change->outputNumber) = change->on;
}

void ScriptedDevice::WritePendingValues()
{
    const std::scoped_lock lock(m_mutex);
    for (AnalogOutputInfo& output : AnalogOutputList()) {
        if (output.deviceIndex != m_index || !output.pending)
            continue;
        m_analogOutputs.at(output.outputNumber) = output.lastSentValue = output.value;
        output.pending = false;
        output.sent = true;
    }
}

TestDevices::TestDevices()
{
    if (!IsDeviceTypeServed(ScriptedDeviceType)) {
        RegisterAllDrivers();
        RegisterDriver({ScriptedDriverEntry, "Scripted"});
        InitAllDrivers();
    }
    EmptyDeviceTable();
}

TestDevices::~TestDevices()
{
    EmptyDeviceTable();
}

int TestDevices::Add(DeviceType type, int channels)
{
    const int index = DeviceCount();
    const auto ofSameType = std::ranges::count(ConfiguredDevices(), type, &DeviceInterfaceData::type);
    DeviceInterfaceData& device = GetDevice(index);
    SetDeviceIdentity(device, {type, static_cast<int>(ofSameType) + 1});
    device.active = true;
    device.interfaceType = InterfaceType::NOPORT;
    device.address = 1;
    device.secAddress = 1;
    device.channels = channels;
    SetDeviceCount(index + 1);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    SendDeviceCommand(DEV_CMD_GET_DI_NAMES, index);
    return index;
}

ScriptedDevice& TestDevices::AddScripted(int channels, DeviceType type)
{
    const int index = Add(type, channels);
    scripts[index] = std::make_unique<ScriptedDevice>(index, channels);
    GetDevice(index).driverIndex = GetDriverIndexOfType(ScriptedDeviceType);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    scripts[index]->ForgetCommands();
    return *scripts[index];
}

DeviceStatus PollDevice(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    device.pollStep = 0;
    device.retryCount = 0;
    device.errorDetail = PollError::NoReply;
    device.callStart = device.requestTime = GetLocalTimeSeconds();
    DeviceStatus status = SendDeviceCommand(DEV_CMD_GET_DATA, index);
    constexpr int StepsBeforeTimeOut = 100;
    for (int step = 0; status == DEV_STATUS_BUSY; status = SendDeviceCommand(DEV_CMD_GET_DATA, index)) {
        // When the instruments have long had their say, only a pause or a time-out is left.
        const bool mayLeap = ++step > StepsBeforeTimeOut && LetInstrumentsAnswer() && !IsDeviceJobRunning(index);
        SleepMilliseconds(mayLeap ? 10 : 1);
        // The test's clock must not run away from a peer that takes its real time.
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    return status;
}
