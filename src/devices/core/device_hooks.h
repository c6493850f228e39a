#pragma once

// What the device layer needs of the layers above it. Each is reached by `Connected<...>()`, from any thread.

#include "devices/core/commands/device_command_block.h"
#include "devices/core/table/device_interface_data.h"

#include <QSet>
#include <QString>

#include <optional>
#include <vector>

/// Serves the commands `DEV_CMD_FILE_OPEN` to `DEV_CMD_FILE_CLOSE_WRITE`.
class RecordedDataCommands {
public:
    virtual ~RecordedDataCommands() = default;

    /// The block has its project and the status `DEV_STATUS_CONTINUE`.
    virtual void Process(DeviceCommandBlock& block) { block.status = DEV_STATUS_NO_FILE; }
};

/// A look into one project.
class DeviceProjectHooks {
public:
    virtual ~DeviceProjectHooks() = default;

    /// The driver of each entry of its scan-device table.
    virtual std::vector<int> ScanDriverIndexes(const CProject&) { return {}; }
    /// For a remote view, the state of the named output on its server; nothing for any other project.
    virtual std::optional<bool> RemoteDigitalOutputState(const CProject&, const QString& /*name*/)
    {
        return std::nullopt;
    }
};

/// The measurement engine and its running projects. Unconnected, nothing is being measured.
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
};

/// The other instance, when the program runs as a service with a desktop companion. Unconnected, there is none.
class DeviceServiceHooks {
public:
    struct Answer {
        int result = 0; ///< Above 0: done.
        int detail = 0; ///< Not 0: the service met a problem.
    };

    virtual ~DeviceServiceHooks() = default;

    /// This instance is the companion, and its connection to the service is open.
    virtual bool IsServiceConnectionOpen() { return false; }
    /// The application has not switched the lock requests off.
    virtual bool AreLockRequestsOn() { return true; }

    /// Sends a request on behalf of the logged-in user. Its answer comes from `TakeAnswer`.
    virtual void RequestSuspend(int /*index*/, SuspendMode) {}
    virtual void RequestLock(int /*index*/, bool /*lock*/) {}
    /// The answer to the last request, once it has come.
    virtual std::optional<Answer> TakeAnswer() { return std::nullopt; }

    /// Has the service, or its companions, reload the device configuration.
    virtual void DeviceConfigurationSaved() {}
};

/// Those who show digital outputs: process screens, remote clients and the web server.
class DigitalOutputWatchers {
public:
    virtual ~DigitalOutputWatchers() = default;

    /// After every `SetDigitalOutputs`. The web server cares only when `anySent`.
    virtual void DigitalOutputsUpdated(bool /*anySent*/) {}
};
