#include "engine/devices/last_device_error.h"

#include <mutex>
#include <optional>

namespace {

std::mutex errorMutex;
QString errorText;

thread_local std::optional<QString> ownError;

} // namespace

QString LastDeviceError()
{
    if (ownError)
        return *ownError;
    const std::scoped_lock lock(errorMutex);
    return errorText;
}

void SetLastDeviceError(const QString& text)
{
    if (ownError) {
        ownError = text;
        return;
    }
    const std::scoped_lock lock(errorMutex);
    errorText = text;
}

void ClearLastDeviceError()
{
    SetLastDeviceError({});
}

OwnDeviceError::OwnDeviceError()
{
    ownError.emplace();
}

OwnDeviceError::~OwnDeviceError()
{
    ownError.reset();
}
