#include "engine/devices/device_messages.h"

#include "common/format.h"
#include "common/prompts.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"

QString FormatDeviceNotReady(int deviceIndex)
{
    return Format("%s: %s", LoadResourceText(text::DeviceNotReady), GetDevice(deviceIndex).name);
}

void ShowDeviceNotConfiguredMessage(int deviceIndex)
{
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    ShowMessage(Format(text::DeviceNotConfigured, GetDeviceTypeName(device.type), device.specifier));
}

bool AskReceiveDeviceConfiguration(int deviceIndex, bool different)
{
    return AskReceiveConfiguration(GetDevice(deviceIndex).name, different);
}

bool AskReceiveConfiguration(const QString& name, bool different)
{
    if (different)
        return AskQuestion(Format(text::ReceiveDifferentConfiguration, name)) == REQ_CONFIRMED;
    ShowMessage(Format(text::ConfigurationsAreEqual, name), PromptIcon::Information);
    return false;
}
