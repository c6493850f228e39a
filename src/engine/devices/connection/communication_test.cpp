#include "engine/devices/connection/communication_test.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"
#include "platform/wait_turns.h"

namespace {

constexpr char StatusRequest[] = "\033S\r\n";
constexpr char ErrorRequest[] = "OE\r\n";
constexpr int StatusReplyLength = 6;
constexpr int ErrorReplyLength = 11;

bool FailWith(Text reason)
{
    SetLastDeviceError(LoadResourceText(reason));
    return false;
}

bool Probe(int index, const QByteArray& request, int replyLength, QByteArrayView replyStart)
{
    StringToDevice(index, request);
    const std::optional<QByteArray> reply = StringFromDevice(index, replyLength);
    if (!reply)
        return FailWith(text::TimeoutError);
    return reply->startsWith(replyStart) || FailWith(text::UnrecognizedDeviceReply);
}

bool ProbeSerial(int index)
{
    const DeviceType type = GetDevice(index).type;
    if (HasDeviceTrait(type, DeviceTrait::AnswersStatusProbe))
        return Probe(index, IsPowerMeterDevice(index) ? ErrorRequest : StatusRequest, StatusReplyLength, "ER");
    if (HasDeviceTrait(type, DeviceTrait::AnswersErrorProbe))
        return Probe(index, ErrorRequest, ErrorReplyLength, "ERROR");
    return true;
}

bool ProbeGpib(int index)
{
    XGpib* port = GetDeviceGpibPort(index);
    return (port && port->ReadStatusByte()) || FailWith(text::TimeoutError);
}

bool ProbeInterface(int index)
{
    if (IsSerialDevice(index))
        return ProbeSerial(index);
    if (GetInterfaceType(index) == InterfaceType::GPIB)
        return ProbeGpib(index);
    if (GetInterfaceType(index) == InterfaceType::ETHERNET && GetDeviceNetConnection(index))
        return Probe(index, StatusRequest, StatusReplyLength, "");
    return true;
}

DeviceStatus OpenAndProbe(int index, bool (*probe)(int))
{
    const OpenResult opened = OpenDeviceWait(index);
    if (opened == OpenResult::Busy)
        FailWith(text::TimeoutError);
    if (opened != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    const bool answered = probe(index);
    CloseDevice(index);
    return answered ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DeviceStatus TestOnce(int index, bool quiet)
{
    ClearLastDeviceError();
    DeviceCommandBlock block(DEV_CMD_TEST_DEVICE, index);
    block.quiet = quiet;
    ProcessDeviceCommand(nullptr, block);
    return block.handled ? block.status : OpenAndProbe(index, ProbeInterface);
}

/// Nobody polls a suspended device, and so nobody restores its connection.
bool HasLostConnection(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return device.suspendAtStart != SuspendMode::Running &&
           (device.openState == OpenState::Blocked ||
            (device.openState == OpenState::Open && !IsNetDeviceConnected(index)));
}

/// The measurement finds the device as it was, and reconnects it by its own rules.
DeviceStatus TestOnOwnConnection(int index, bool quiet)
{
    DeviceInterfaceData& device = GetDevice(index);
    const OpenState stateBefore = device.openState.exchange(OpenState::Closed);
    const DeviceStatus status = TestOnce(index, quiet);
    if (device.inUse)
        device.openState = stateBefore;
    return status;
}

bool TestWithRetries(int index, bool quiet)
{
    const WaitCursor waitCursor;
    const DeviceInterfaceData& device = GetDevice(index);
    const PaintedWaits waits(device.name + ": Testing device connection...");
    bool isConnectionLost = false;
    for (int retriesLeft = device.retries;;) {
        const DeviceStatus status = isConnectionLost ? TestOnOwnConnection(index, quiet) : TestOnce(index, quiet);
        if (status == DEV_STATUS_CONTINUE)
            return true;
        const bool onlyOnce = device.interfaceType == InterfaceType::ETHERNET && !WasPingMade();
        const bool isBrokenOff = waits.WasCancelled() || !platform::TakeWaitTurn();
        if (status == DEV_STATUS_REFUSED || isBrokenOff)
            return false;
        if (!isConnectionLost && HasLostConnection(index))
            isConnectionLost = true;
        else if (retriesLeft-- <= 0 || onlyOnce)
            return false;
    }
}

} // namespace

bool CheckDeviceCommunication(int index, TestReport report)
{
    const bool answered = TestWithRetries(index, report != TestReport::Always);
    if (report == TestReport::Always || (report == TestReport::OnFailure && !answered)) {
        ShowMessage(Format("%s:\n%s\n%s", GetDevice(index).name,
                           answered ? text::DeviceConnectionOk : text::TestConnectionFailed, LastDeviceError()),
                    answered ? PromptIcon::Information : PromptIcon::Error);
    }
    return answered;
}

void TestDeviceLinkCommand(DeviceCommandBlock& block)
{
    block.status = DEV_STATUS_CONTINUE;
    const InterfaceType type = GetInterfaceType(block.deviceIndex);
    if (type == InterfaceType::GPIB)
        TestGpibDeviceCommand(block);
    else if (type == InterfaceType::ETHERNET)
        PingDeviceCommand(block);
}

void PingDeviceCommand(DeviceCommandBlock& block)
{
    const DeviceInterfaceData& device = GetDevice(block.deviceIndex);
    block.status = Ping(device.netAddress, device.timeout, device.address) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

void TestGpibDeviceCommand(DeviceCommandBlock& block)
{
    block.status = OpenAndProbe(block.deviceIndex, ProbeGpib);
}
