#pragma once

// Why the last exchange with any device failed, for messages. Ports, the device layer and drivers set it. Any thread.

#include <QString>

QString LastDeviceError();
void SetLastDeviceError(const QString& text);
void ClearLastDeviceError();

/// While it lives, the calling thread has an error of its own, which no other sees.
class OwnDeviceError {
public:
    OwnDeviceError();
    ~OwnDeviceError();
    OwnDeviceError(const OwnDeviceError&) = delete;
    OwnDeviceError& operator=(const OwnDeviceError&) = delete;
};
