#include "engine/devices/last_device_error.h"

#include <mutex>

namespace {

std::mutex errorMutex;
QString errorText;

} // namespace

QString LastDeviceError()
{
    const std::scoped_lock lock(errorMutex);
    return errorText;
}

void SetLastDeviceError(const QString& text)
{
    const std::scoped_lock lock(errorMutex);
    errorText = text;
}

void ClearLastDeviceError()
{
    SetLastDeviceError({});
}
