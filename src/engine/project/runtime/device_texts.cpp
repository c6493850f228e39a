#include "engine/project/runtime/device_texts.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/batch_info.h"
#include "engine/project/model/project.h"
#include "engine/settings/messages/messages.h"

namespace {

/// Returns those that failed.
std::vector<int> SendToScanDevices(CProject& project, const DeviceCommandBlock& command)
{
    std::vector<int> failed;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (entry.use != ScanDeviceUse::Channels || !IsConfiguredDevice(entry.deviceIndex))
            continue;
        DeviceCommandBlock block = command;
        block.deviceIndex = entry.deviceIndex;
        ProcessDeviceCommand(&project, block);
        if (block.status != DEV_STATUS_CONTINUE)
            failed.push_back(entry.deviceIndex);
    }
    return failed;
}

} // namespace

bool SendBatchTexts(CProject& project, const BatchInfo& batch)
{
    DeviceCommandBlock command(DEV_CMD_SET_BATCH_TEXT);
    bool anyDue = false;
    const auto addSlot = [&](const BatchTextInfo& entry, bool due) {
        command.texts.append(due ? entry.text : QString());
        anyDue = anyDue || due;
    };
    for (const BatchTextInfo& entry : batch.deviceTexts.identification)
        addSlot(entry, batch.deviceTexts.sendIdentification && entry.sendToDevices);
    for (const BatchTextInfo& entry : batch.deviceTexts.comments)
        addSlot(entry, entry.sendToDevices && !entry.sent && !entry.text.isEmpty());
    return !anyDue || SendToScanDevices(project, command).empty();
}

void SwitchDeviceRecording(CProject& project, bool on)
{
    DeviceCommandBlock command(DEV_CMD_SET_RECORDING);
    command.parameter = on;
    for (const int device : SendToScanDevices(project, command))
        AddDeviceMessage(MessageKind::DeviceSettingError, {}, device);
}

bool SendProjectText(CProject& project, const QString& text)
{
    DeviceCommandBlock command(DEV_CMD_SEND_PROJECT_TEXT);
    command.text = text;
    return SendToScanDevices(project, command).empty();
}

Channel* FindChannelByDeviceName(CProject& project, const QString& deviceName, const QString& inputName)
{
    for (Channel& channel : project.channels) {
        if (channel.settings.inputName == inputName && IsConfiguredDevice(channel.run.deviceIndex) &&
            GetDevice(channel.run.deviceIndex).name.compare(deviceName, Qt::CaseInsensitive) == 0)
            return &channel;
    }
    return nullptr;
}
