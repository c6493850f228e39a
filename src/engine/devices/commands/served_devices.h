#pragma once

/// Marks a device as served by a command on this thread while it lives.
class ServedDevice {
public:
    explicit ServedDevice(int index);
    ServedDevice(const ServedDevice&) = delete;
    ServedDevice& operator=(const ServedDevice&) = delete;
    ~ServedDevice();
};

/// Whether this thread is inside a command to the device. Its driver may have a dialog open, and refers to its
/// settings.
bool IsBeingServed(int index);
