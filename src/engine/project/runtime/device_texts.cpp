#include "engine/project/runtime/device_texts.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/batch_info.h"
#include "engine/project/model/project.h"
#include "engine/settings/messages/messages.h"

namespace {

struct ScanDeviceAnswers {
    std::vector<int> failed;
    bool anyServed = false; ///< some driver knows the command
};

ScanDeviceAnswers SendToScanDevices(CProject& project, const DeviceCommandBlock& command)
{
    ScanDeviceAnswers answers;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (entry.use != ScanDeviceUse::Channels || !IsConfiguredDevice(entry.deviceIndex))
            continue;
        DeviceCommandBlock block = command;
        block.deviceIndex = entry.deviceIndex;
        ProcessDeviceCommand(&project, block);
        answers.anyServed |= block.handled;
        if (block.status != DEV_STATUS_CONTINUE)
            answers.failed.push_back(entry.deviceIndex);
    }
    return answers;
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
    return !anyDue || SendToScanDevices(project, command).failed.empty();
}

void SwitchDeviceRecording(CProject& project, bool on)
{
    DeviceCommandBlock command(DEV_CMD_SET_RECORDING);
    command.parameter = on;
    for (const int device : SendToScanDevices(project, command).failed)
        AddDeviceMessage(MessageKind::DeviceSettingError, {}, device);
}

TextDelivery SendProjectText(CProject& project, const QString& text)
{
    DeviceCommandBlock command(DEV_CMD_SEND_PROJECT_TEXT);
    command.text = text;
    const ScanDeviceAnswers answers = SendToScanDevices(project, command);
    if (!answers.failed.empty())
        return TextDelivery::Refused;
    return answers.anyServed ? TextDelivery::Accepted : TextDelivery::NoTaker;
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
