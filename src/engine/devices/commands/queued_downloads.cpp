#include "engine/devices/commands/queued_downloads.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_gaps.h"
#include "engine/devices/table/device_table.h"

QStringList ListQueuedDownloads()
{
    DeviceCommandBlock block(DEV_CMD_GET_DOWNLOAD_LIST);
    for (int index = 0; index < DeviceCount(); ++index) {
        block.deviceIndex = index;
        ProcessDeviceCommand(nullptr, block);
    }
    return block.texts + ListDeviceGaps();
}

void CancelDownload(int deviceIndex, int id)
{
    if (RemoveDeviceGapById(id) || !IsConfiguredDevice(deviceIndex))
        return;
    DeviceCommandBlock block(DEV_CMD_DOWNLOAD_FILES, deviceIndex);
    block.parameter = id;
    ProcessDeviceCommand(nullptr, block);
}
