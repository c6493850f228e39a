#include "drivers/xl100/xl_setup.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "drivers/kit/management/recorder_setups.h"
#include "drivers/kit/management/texts.h"
#include "drivers/xl100/texts.h"
#include "drivers/xl100/xl_channels.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/texts.h"

namespace {

/// Leaves it in the file for received setups: the basic settings and those of the channels, which the logger tells
/// apart.
TransferResult XLExportSetup(const DriverCall& call)
{
    QString refusal;
    const int channels = call.device.channels;
    TransferResult result = ReceiveSetupText(MakeXLRequest("FE 0", channels), call.index, false, &refusal);
    if (refusal.contains("E1 351"))
        ServiceMessage(text::NoSetupDuringLogging);
    const std::optional<QByteArray> channelSettings =
        result == TransferResult::Done ? ReadWholeFile(ReceivedSetupPath()) : std::nullopt;
    if (!channelSettings)
        return result == TransferResult::Cancelled ? result : TransferResult::Failed;
    result = ReceiveSetupText(MakeXLRequest("FE 2", channels), call.index);
    if (result != TransferResult::Done)
        return result;
    const std::optional<QByteArray> basicSettings = ReadWholeFile(ReceivedSetupPath());
    return basicSettings && WriteWholeFile(ReceivedSetupPath(), *basicSettings + *channelSettings)
               ? TransferResult::Done
               : TransferResult::Failed;
}

} // namespace

DeviceStatus ReceiveXLSetup(const DriverCall& call)
{
    call.block.status = ToDeviceStatus(XLExportSetup(call));
    UnlockRemoteDevice(call.index);
    AskDeviceSetupFileName(call.block, ReceivedSetupPath());
    return call.block.status;
}

DeviceStatus XLReadSetupItems(const DriverCall& call)
{
    const bool takesLocked = call.block.parameter != 0 && !call.device.lockedSetup.isEmpty();
    if (!takesLocked) {
        if (const TransferResult result = XLExportSetup(call); result != TransferResult::Done)
            return ToDeviceStatus(result);
    }
    const QString path = takesLocked ? call.device.lockedSetup : ReceivedSetupPath();
    const std::optional<QByteArray> setup = ReadWholeFile(path);
    if (!setup)
        return DEV_STATUS_EXCEPTION;
    if (const std::optional<QStringList> tags = FindSetupTags(*setup))
        call.own.setupItems = *tags;
    return DEV_STATUS_CONTINUE;
}

DeviceStatus XLRestoreSetup(const DriverCall& call)
{
    if (IsDeviceInUse(call.index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    const QString path = SelectDeviceSetupFile(call.index, text::SendSetup);
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    call.block.fileName = path;
    if (!CheckDeviceSetupFile(path, call.device.type) || !CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return DEV_STATUS_EXCEPTION;
    return ToDeviceStatus(SendSetupFileToDevice(path, call.index, {.agreed = true, .refresh = true}));
}
