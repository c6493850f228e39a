#pragma once

// Talking to a device outside its poll: for a test, its information, a command, a setup or a download. Any thread but
// the measurement thread.

#include "common/painted_waits.h"
#include "engine/devices/commands/device_command.h"
#include "engine/devices/connection/device_connection.h"

#include <mutex>

class BusyWindow;

/// Raises the device's time-out to at least so many seconds while it lives.
class RaisedTimeout {
public:
    RaisedTimeout(int index, double leastSeconds);
    RaisedTimeout(const RaisedTimeout&) = delete;
    RaisedTimeout& operator=(const RaisedTimeout&) = delete;
    ~RaisedTimeout();

private:
    int m_index;
    double m_before;
};

/// Has the device open, selected and away from the measurement while it lives:
///
///     const OpenedDevice opened(call.index, 5);
///     if (!opened)
///         return opened.FailureStatus();
class OpenedDevice {
public:
    /// Waits for a port that another device holds and for the device's job: a minute, or until the window is cancelled.
    explicit OpenedDevice(int index, double leastTimeout = 0, BusyWindow* window = nullptr);
    OpenedDevice(const OpenedDevice&) = delete;
    OpenedDevice& operator=(const OpenedDevice&) = delete;
    ~OpenedDevice();

    explicit operator bool() const { return m_result == OpenResult::Ok; }
    /// `Busy` when the wait was given up.
    OpenResult Result() const { return m_result; }
    /// `DEV_STATUS_REFUSED` for a refused login, else `DEV_STATUS_ERROR`.
    DeviceStatus FailureStatus() const;

private:
    OpenResult TryToOpen();

    PaintedWaits m_waits;
    int m_index;
    std::unique_lock<std::recursive_timed_mutex> m_dialogue;
    OpenResult m_result = OpenResult::Busy;
    std::optional<RaisedTimeout> m_timeout;
};
