#pragma once

// Why the last exchange with any device failed, for messages. Ports, the device layer and drivers set it. Any thread.

#include <QString>

QString LastDeviceError();
void SetLastDeviceError(const QString& text);
void ClearLastDeviceError();
