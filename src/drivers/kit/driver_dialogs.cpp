#include "drivers/kit/driver_dialogs.h"

#include <map>

namespace {

std::map<std::pair<DeviceCommand, DeviceType>, DriverDialog> dialogs;

} // namespace

void RegisterDriverDialog(DeviceCommand command, const std::vector<DeviceType>& types, const DriverDialog& dialog)
{
    for (const DeviceType type : types)
        dialogs[{command, type}] = dialog;
}

DriverAnswer RunDriverDialog(const DriverCall& call)
{
    const auto entry = dialogs.find({call.block.code, call.device.type});
    if (entry == dialogs.end())
        return NotHandled;
    return entry->second(call) ? DEV_STATUS_CONTINUE : DEV_STATUS_CANCELLED;
}
