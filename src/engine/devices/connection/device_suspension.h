#pragma once

// Suspending a device ("no device access"), and reserving one that the service instance drives. Any thread but the
// measurement thread.

#include "engine/devices/table/device_interface_data.h"

struct SuspendOptions {
    bool save = false;      ///< Writes the device configuration file.
    bool log = false;       ///< Adds a device message.
    bool quietTest = false; ///< A failed test before a resume is not shown.
    /// For the audit trail, when it is not the logged-in user who acts.
    QString userId = {};
    QString userName = {};
};

/// Suspends a device or, with `SuspendMode::Running`, resumes it. A device in a measurement is tested and checked
/// first. True also when there was nothing to do; false when it stays as it was.
bool SuspendDevice(int index, SuspendMode mode, const SuspendOptions& options = {});

/// Asks the service instance to leave the device to this one. Without `force` only for a device in use. False, after a
/// message, when the service does not answer; true without a service.
bool LockRemoteDevice(int index, bool force = false);
void UnlockRemoteDevice(int index);
