#include "drivers/dl/dl_driver.h"

#include "common/busy.h"
#include "drivers/dl/dl_download.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/texts.h"

DriverAnswer DLDriver::GetChannelNames(const DriverCall& call)
{
    return PublishNumberedChannels(call);
}

DriverAnswer DLDriver::TestDevice(const DriverCall& call)
{
    constexpr int LongestIdentification = 80;
    if (call.device.interfaceType == InterfaceType::GPIB) {
        TestGpibDeviceCommand(call.block);
        return call.block.status;
    }
    const WaitCursor waitCursor;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    StringToDevice(call.index, "*IDN?\r\n");
    if (StringFromDevice(call.index, LongestIdentification))
        return DEV_STATUS_CONTINUE;
    SetLastDeviceError(LoadResourceText(text::TimeoutError));
    return DEV_STATUS_ERROR;
}

DriverAnswer DLDriver::OtherCommand(const DriverCall& call)
{
    return call.block.code == DEV_CMD_DOWNLOAD ? DriverAnswer(DownloadDLMemory(call)) : NotHandled;
}
