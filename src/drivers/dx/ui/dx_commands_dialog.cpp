#include "drivers/dx/ui/dx_commands_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "drivers/dx/dx_models.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/table/device_table.h"

#include <QScopeGuard>

namespace {

std::vector<CommandButton> CommandsOf(int index)
{
    using Dialog = DialogDXCommands;
    return {
        {"Computation:", Dialog::IdComputationStart, "Start", "TL0", text::ComputationStart},
        {"Computation:", Dialog::IdComputationStop, "Stop", "TL1", text::ComputationStop},
        {"Computation:", Dialog::IdComputationRestart, "Restart", "TL2", text::ComputationRestart},
        {"Computation:", Dialog::IdClearDisplay, "Clear display", "TL3", text::ComputationClear},
        {"Alarm:", Dialog::IdAcknowledge, "Acknowledge", "AK0", text::RecorderAlarmAcknowledge},
        {"Recording:", Dialog::IdRecordingStart, "Start", "PS0", text::MemoryStart},
        {"Recording:", Dialog::IdRecordingStop, "Stop", "PS1", text::MemoryStop},
        {.group = "",
         .id = Dialog::IdBatchSettings,
         .caption = "Batch settings...",
         .action = [index] { DXEditBatchSettings(index); }},
    };
}

/// True unless the recorder accepted.
bool ReportFailure(const RecorderReply& reply)
{
    if (reply.IsAccepted())
        return false;
    if (reply.lines.isEmpty())
        ServiceMessage(text::CommandNotSent);
    else
        ShowMessage(FromCodePage(reply.FirstLine()));
    return true;
}

template <class Exchange>
RecorderReply WithWaitCursor(const Exchange& exchange)
{
    const WaitCursor waitCursor;
    return exchange();
}

} // namespace

DialogDXCommands::DialogDXCommands(int deviceIndex)
    : DeviceCommandsDialog("DX/MV device commands", deviceIndex, CommandsOf(deviceIndex))
{
}

void DialogDXCommands::SendCommand(const QByteArray& command, std::optional<Text> description)
{
    if (!LockRemoteDevice(index))
        return;
    DeviceCommandsDialog::SendCommand(command, description);
    UnlockRemoteDevice(index);
}

DialogDXBatchSettings::DialogDXBatchSettings(DXBatchSettings& settings, bool isPModel) : XDialog("Batch settings")
{
    constexpr int DialogWidth = 420;
    constexpr std::array Labels{"Application:", "Supervisor:", "Manager:"};
    constexpr std::array Ids{IdFirstHeader, IdSecondHeader, IdThirdHeader};
    const int headerLength = isPModel ? 64 : 16;
    const int nameLength = isPModel ? 32 : 16;
    const int highestLot = isPModel ? 99'999'999 : 9999;
    for (std::size_t header = 0; header < Ids.size(); ++header) {
        const QString label = isPModel ? Format("%s %d:", text::DXHeader, header + 1) : QString(Labels[header]);
        Body().Edit(Ids[header], label, settings.headers[header]).MaxLength(headerLength);
    }
    Body().Edit(IdBatch, "Batch:", settings.batch).MaxLength(nameLength);
    Body().Number(IdLot, "Lot number:", settings.lot).Range(0, highestLot);
    OkButton()->setText("Send");
    SetInitialSize(DialogWidth);
}

void DXEditBatchSettings(int index)
{
    const DeviceType type = GetDevice(index).type;
    if (IsDeviceInUse(index) && AskQuestion(Format(text::DeviceIsAcquiring, GetDeviceTypeName(type))) != REQ_CONFIRMED)
        return;
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    DXBatchSettings settings;
    if (ReportFailure(WithWaitCursor([&] { return ReadDXBatchSettings(index, settings); })) ||
        DialogDXBatchSettings(settings, IsDXP(type)).DoModal() != IdOk)
        return;
    if (!ReportFailure(WithWaitCursor([&] { return WriteDXBatchSettings(index, settings); })))
        ServiceMessage(text::CommandWasSent);
}
