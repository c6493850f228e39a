#pragma once

// Devices for tests: the program's simulated ones, and scripted ones that do what the test says.
//
//     TestDevices devices;
//     ScriptedDevice& meter = devices.AddScripted(2);
//     meter.SetValues({1.5f, 20});
//     meter.SetPoll(ScriptedPoll::Error);

#include "drivers/kit/driver.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/scan_record.h"

#include <deque>
#include <functional>
#include <map>
#include <mutex>

/// A type that no driver of the program serves.
inline constexpr DeviceType ScriptedDeviceType = DeviceType::ADC;

enum class ScriptedPoll {
    Deliver,
    NoData,
    Error,
    Hang, ///< Answers "busy", call after call.
    Throw,
};

/// Its channels are "1" to n, in "V". Any thread.
class ScriptedDevice {
public:
    /// Returns `NotHandled` to let the usual behaviour follow.
    using Handler = std::function<DriverAnswer(const DriverCall&)>;

    ScriptedDevice(int index, int channels) : m_index(index), m_values(channels, {ValueStatus::Valid, 0}) {}

    int Index() const { return m_index; }
    DeviceInterfaceData& Record() const { return GetDevice(m_index); }

    /// Of the first channels. All start as a valid 0.
    void SetValues(const std::vector<float>& values);
    void SetValue(int channel, float value, ValueStatus status = ValueStatus::Valid);
    /// What every poll does from now on.
    void SetPoll(ScriptedPoll poll);
    /// What the next calls do, before that.
    void QueuePolls(const std::vector<ScriptedPoll>& polls);
    /// Runs first for the command, on the sender's thread. It may block, throw, or fill the records itself.
    void On(DeviceCommand code, Handler handler);
    /// Gives the command a fixed status; `NotHandled` goes back to the usual behaviour.
    void Answer(DeviceCommand code, DriverAnswer answer);

    /// Offers "ADC - n: DI1", "ADC - n: DO1" and "ADC - n: AO1" and so on, and rebuilds the I/O lists. Outputs are
    /// written at once.
    void OfferIo(int digitalInputs, int digitalOutputs, int analogOutputs);
    /// Takes effect when the inputs are next read.
    void SetDigitalInput(int input, bool on);
    /// As last written.
    bool DigitalOutput(int output) const;
    std::optional<float> AnalogOutput(int output) const;

    /// Every command so far, in order.
    std::vector<DeviceCommand> Commands() const;
    int Count(DeviceCommand code) const;
    void ForgetCommands();

    /// For the driver.
    DriverAnswer Serve(const DriverCall& call);

private:
    DriverAnswer Behave(const DriverCall& call);
    DeviceStatus Poll(DeviceInterfaceData& device);
    void RegisterIo(DeviceCommand code) const;
    void ReadInputs() const;
    void Switch(const DigitalOutputGroup& group);
    void WritePendingValues();

    int m_index;
    mutable std::recursive_mutex m_mutex;
    std::vector<DeviceScanValue> m_values;
    ScriptedPoll m_poll = ScriptedPoll::Deliver;
    std::deque<ScriptedPoll> m_queuedPolls;
    std::map<DeviceCommand, Handler> m_handlers;
    std::vector<DeviceCommand> m_commands;
    std::vector<bool> m_inputs;
    std::vector<bool> m_outputs;
    std::vector<std::optional<float>> m_analogOutputs;
};

/// Registers the drivers, and empties the device table at both ends of its life. It must outlive the measurement.
class TestDevices {
public:
    TestDevices();
    TestDevices(const TestDevices&) = delete;
    TestDevices& operator=(const TestDevices&) = delete;
    ~TestDevices();

    /// An active device without a port, with the next specifier of its type. Returns its index.
    int Add(DeviceType type, int channels = 1);
    /// "TESTDRV - n".
    int AddSimulated(int channels = 10) { return Add(DeviceType::TESTDRV, channels); }
    /// "ADC - n", or a device of another type that the scripted driver serves all the same.
    ScriptedDevice& AddScripted(int channels = 1, DeviceType type = ScriptedDeviceType);
};

/// Starts a poll as the measurement thread does, and calls the driver until it is no longer busy.
DeviceStatus PollDevice(int index);
