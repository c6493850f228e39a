#include "drivers/mx_mw/mx/ui/mx_commands_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/mx/ui/texts.h"
#include "engine/devices/table/device_table.h"

#include <array>

namespace {

const std::vector<CommandButton>& CommandButtons()
{
    using Dialog = DialogMXCommands;
    static const std::vector<CommandButton> buttons{
        {"Computation:", Dialog::IdComputationStart, "Start", "EX0", text::ComputationStart},
        {"Computation:", Dialog::IdComputationStop, "Stop", "EX1", text::ComputationStop},
        {"Computation:", Dialog::IdComputationRestart, "Restart", "EX2", text::ComputationRestart},
        {"Computation:", Dialog::IdDataClear, "Data clear", "EX3", text::ComputationClear},
        {"Computation:", Dialog::IdRelease, "Release", "EX4"},
        {"Alarm:", Dialog::IdConfirm, "Confirm", "AK0", text::RecorderAlarmAcknowledge},
        {"Alarm:", Dialog::IdReset, "Reset", "AR0", text::RecorderAlarmReset},
        // An MX100 has no memory of this kind.
        {.group = "Memory:", .id = Dialog::IdMemoryStart, .caption = "Start", .enabled = false},
        {.group = "Memory:", .id = Dialog::IdMemoryStop, .caption = "Stop", .enabled = false},
        {.group = "Memory:", .id = Dialog::IdMemoryPause, .caption = "Pause", .enabled = false},
    };
    return buttons;
}

bool IsAccepted(int index, const QByteArray& command)
{
    constexpr int LongestReply = 81;
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    MXUnit& unit = MXUnit::Of(index);
    const QByteArray line = command + "\r\n";
    std::array<char, LongestReply> reply{};
    return opened && unit.Call(&ZelkMxFunctions::sendLine, line.constData()) &&
           unit.Call(&ZelkMxFunctions::receiveLine, reply.data(), LongestReply) &&
           QByteArrayView(reply.data(), reply.size()).startsWith("E0");
}

} // namespace

DialogMXCommands::DialogMXCommands(int deviceIndex)
    : DeviceCommandsDialog("Darwin device commands", deviceIndex, CommandButtons())
{
}

void DialogMXCommands::SendCommand(const QByteArray& command, std::optional<Text> description)
{
    if (IsDeviceInUse(index) &&
        AskQuestion(Format(text::DeviceIsAcquiring, GetDeviceTypeName(GetDevice(index).type))) != REQ_CONFIRMED)
        return;
    ReportUserCommand(index, command, description, IsAccepted(index, command));
}
