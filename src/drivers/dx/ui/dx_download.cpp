#include "drivers/dx/ui/dx_download.h"

#include "common/log/service_message.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_memory.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/memory_download.h"
#include "engine/devices/connection/communication_test.h"

bool DXDownloadMemory(const DriverCall& call)
{
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return false;
    if (!DXDriver::SettingsOf(call.own).administrator) {
        ServiceMessage(text::AdministratorLoginNeeded);
        return false;
    }
    DXMemory memory(call.index);
    const auto list = [&](BusyWindow& window) { return memory.CheckOutput() ? memory.List(window) : std::nullopt; };
    return DownloadMemoryFiles(
        call, list, [&](const MemoryFile& file, const QString& path) { return memory.DXReceiveFile(file, path); });
}
