#pragma once

// What the device layer needs of the layers above it. Each is reached by `Connected<...>()`, from any thread.

#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_interface_data.h"

#include <QSet>
#include <QString>

#include <optional>

/// Serves the commands `DEV_CMD_FILE_OPEN` to `DEV_CMD_FILE_CLOSE_WRITE`.
class RecordedDataCommands {
public:
    virtual ~RecordedDataCommands() = default;

    /// The block has its project and the status `DEV_STATUS_CONTINUE`.
    virtual void Process(DeviceCommandBlock& block) { block.status = DEV_STATUS_NO_FILE; }
};

/// A look into one project; see `ProjectDeviceHooks`.
class DeviceProjectHooks {
public:
    virtual ~DeviceProjectHooks() = default;

    /// For a remote view, the state of the named output on its server; nothing for any other project.
    virtual std::optional<bool> RemoteDigitalOutputState(const CProject&, const QString& /*name*/)
    {
        return std::nullopt;
    }
};

/// The measurement engine and its running projects. Unconnected, nothing is being measured.
/// The I/O lists call it in the middle of an update, so it must not wait for a lock under which outputs are set.
class DeviceMeasurementHooks {
public:
    virtual ~DeviceMeasurementHooks() = default;

    /// Keeps the measurement off the device and its interface. True when the device is open (`OpenState::Open`).
    virtual bool SuspendOnline(int /*index*/) { return false; }
    virtual void ResumeDevice(int /*index*/) {}

    virtual bool IsAnyProjectRunning() { return false; }
    /// Lets every running project that has scan devices, and this device as its trigger device, take a scan.
    virtual void TriggerProjects(int /*index*/) {}
    /// Sets the bits of the digital outputs that any running project wants on; `wanted` has one for each output.
    virtual void AddWantedDigitalOutputs(BitBuffer& /*wanted*/) {}
    /// The names of the analog outputs to which channels or process screens of running projects refer.
    virtual QSet<QString> UsedAnalogOutputs() { return {}; }

    /// Before a suspended device is resumed: every running project that scans it checks its channels, prepares it,
    /// takes over its channel data and saves its configuration. When none scans it, the auto-run devices are
    /// initialised. False when a check fails.
    virtual bool PrepareResumedDevice(int /*index*/) { return true; }
    /// Adds the device message "suspended", stamped a second ahead; unless `always`, only while device messages are on.
    virtual void LogDeviceSuspended(int /*index*/, bool /*always*/) {}
    /// Adds the device message that it responds again.
    virtual void LogDeviceResumed(int /*index*/) {}
    /// Adds the message that an output could not be switched on, and counts as off now.
    virtual void LogOutputNotSwitchedOn(int /*index*/, const QString& /*name*/) {}
};

/// The process screens, which show digital outputs.
class DigitalOutputWatchers {
public:
    virtual ~DigitalOutputWatchers() = default;

    /// After every `SetDigitalOutputs`.
    virtual void DigitalOutputsUpdated() {}
};
