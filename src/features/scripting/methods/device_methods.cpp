#include "features/scripting/methods/methods.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/ports/port.h"
#include "engine/devices/table/item_texts.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/scripting/methods/device_parameter.h"
#include "features/scripting/script_devices.h"
#include "features/scripting/script_runner.h"
#include "platform/code_page.h"

namespace script {

namespace {

constexpr int LongestReply = 2000;
constexpr int MostBinaryBytes = 1 << 24;

bool IsClosed(ScriptDevice device)
{
    return device->openState == OpenState::Closed;
}

DeviceCommandBlock Send(ScriptDevice device, ::DeviceCommand code, const QString& text, int parameter = 0,
                        int second = 0, double value = 0)
{
    DeviceCommandBlock block(code, device.index);
    block.text = text;
    block.bytes = ToCodePage(text);
    block.parameter = parameter;
    block.secondParameter = second;
    block.value = value;
    ProcessDeviceCommand(nullptr, block);
    return block;
}

int GetDeviceID(const QString& typeName, int specifier)
{
    for (int index = 0; index < DeviceCount(); ++index) {
        const DeviceInterfaceData& device = GetDevice(index);
        if (device.specifier == specifier && GetDeviceTypeName(device.type).compare(typeName, Qt::CaseInsensitive) == 0)
            return index;
    }
    return NoDevice;
}

bool OpenDevice(ScriptDevice device)
{
    return device->openState == OpenState::Blocked || TheScriptDevices().Open(device.index) == OpenResult::Ok;
}

bool CloseDevice(ScriptDevice device)
{
    if (!IsClosed(device))
        TheScriptDevices().Close(device.index);
    return true;
}

bool StringToDevice(ScriptDevice device, const QString& text)
{
    if (IsClosed(device))
        return true;
    if (!TheScriptDevices().IsReady(device.index))
        return false;
    const DeviceCommandBlock block = Send(device, DEV_CMD_SCRIPT_SEND_STRING, text);
    return block.handled ? block.status == DEV_STATUS_CONTINUE : ::StringToDevice(device.index, ToCodePage(text));
}

QString StringFromDevice(ScriptDevice device)
{
    if (IsClosed(device) || !TheScriptDevices().IsReady(device.index))
        return {};
    if (const DeviceCommandBlock block = Send(device, DEV_CMD_SCRIPT_RECEIVE_STRING, {}, LongestReply); block.handled)
        return block.status == DEV_STATUS_CONTINUE ? FromCodePage(block.bytes) : QString();
    const WaitCursor cursor;
    return FromCodePage(::StringFromDevice(device.index, LongestReply).value_or(QByteArray()));
}

bool BinDataToDevice(ScriptDevice device, const QString& hex)
{
    if (IsClosed(device) || hex.isEmpty() || hex.size() % 2 != 0 || !TheScriptDevices().IsReady(device.index))
        return true;
    return WriteDeviceBytes(device.index, HexToBytes(hex.toLatin1()), true);
}

QString BinDataFromDevice(ScriptDevice device, int count)
{
    if (IsClosed(device) || count <= 0 || count > MostBinaryBytes || !TheScriptDevices().IsReady(device.index))
        return {};
    std::vector<std::uint8_t> bytes(count);
    ReadDeviceBytes(device.index, bytes);
    return BytesToHex(bytes);
}

bool SetDeviceTerminator(ScriptDevice device, int character, int)
{
    SetDevicePortParameter(device.index, static_cast<char>(character));
    return true;
}

QString GetDeviceComment(ScriptDevice device)
{
    return device->comment;
}

vbs::Value GetDeviceField(int)
{
    QStringList names;
    for (const DeviceInterfaceData& device : ConfiguredDevices())
        names += device.name;
    return ScriptArray(names);
}

int GetDeviceStatus(ScriptDevice device)
{
    constexpr int Idle = 0;
    constexpr int Suspended = 2;
    constexpr int Running = 3;
    SyncDeviceStatusFromService();
    return !IsDeviceInUse(device.index) ? Idle : IsDeviceSuspended(device.index) ? Suspended : Running;
}

bool SetDeviceStatus(ScriptDevice device, int run)
{
    return SuspendDevice(device.index, run ? SuspendMode::Running : SuspendMode::Skipped, {.save = true});
}

int UserCommand(ScriptDevice device, int value, const QString& text, int secondValue)
{
    const DeviceCommandBlock block = Send(device, DEV_CMD_USER_COMMAND, text, value, secondValue);
    return block.status == DEV_STATUS_CONTINUE ? block.parameter : -1;
}

template <::DeviceCommand Code>
bool TextCommand(ScriptDevice device, const QString& text, int value)
{
    Send(device, Code, text, value);
    return true;
}

bool DeviceConfiguration(ScriptDevice device, const QString& text, int value)
{
    if (!IsServiceClient())
        return TextCommand<DEV_CMD_DEVICE_CONFIGURATION>(device, text, value);
    // Only the service can set up the instrument that it measures with.
    SyncDeviceStatusFromService();
    return IsDeviceInUse(device.index) ? Connected<RemoteClient>().ZClientSendMessage(
                                             LocalServiceConnection, ConfigureDeviceMessage,
                                             {.value = device.index, .extra = value, .text = ToStoredText(text)})
                                       : TextCommand<DEV_CMD_DEVICE_CONFIGURATION>(device, text, value);
}

bool SetDeviceMarker(ScriptDevice device, const QString& text, int)
{
    return TextCommand<DEV_CMD_SET_MARKER>(device, text, 0);
}

bool WriteSetPoint(ScriptDevice device, int channel, double value, int)
{
    // Drivers cut the value off at their decimals.
    constexpr double Nudge = 1e-7;
    const DeviceCommandBlock block = Send(device, DEV_CMD_WRITE_SET_POINT, {}, IndexOf(channel), 0, value + Nudge);
    return block.handled && block.status == DEV_STATUS_CONTINUE;
}

const DeviceItemTexts* ItemsOf(ScriptDevice device)
{
    return dynamic_cast<const DeviceItemTexts*>(device->driverSettings.get());
}

QString DeviceGetString(ScriptDevice device, int channel, int)
{
    return ItemsOf(device) ? ItemsOf(device)->ItemText(IndexOf(channel)) : QString();
}

vbs::Value OPCGetTagField(ScriptDevice device, int)
{
    return ScriptArray(ItemsOf(device) ? ItemsOf(device)->ItemTags() : QStringList());
}

bool AddShadowDevice(CProject& project, ScriptDevice device, int use, int outputUse, int)
{
    constexpr int LastUse = static_cast<int>(ScanDeviceUse::Shadow);
    project.shadowDevices.push_back(
        {device.index, static_cast<ScanDeviceUse>(std::clamp(use, 0, LastUse)), outputUse != 0});
    return true;
}

QString DLLCommand(const QString& text)
{
    return Connected<PluginHooks>().DLLScriptCommand(ScriptRunner::Running().GetScriptProject().get(), text);
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(GetDeviceID),
    SCRIPT_METHOD_OR(OpenDevice, true),
    SCRIPT_METHOD_OR(CloseDevice, true),
    SCRIPT_METHOD_OR(StringToDevice, true),
    SCRIPT_METHOD(StringFromDevice),
    SCRIPT_METHOD_OR(BinDataToDevice, true),
    SCRIPT_METHOD(BinDataFromDevice),
    SCRIPT_METHOD(SetDeviceTerminator),
    SCRIPT_METHOD(GetDeviceComment),
    SCRIPT_METHOD(GetDeviceField),
    SCRIPT_METHOD_OR(GetDeviceStatus, -1),
    SCRIPT_METHOD(SetDeviceStatus),
    Method<UserCommand, -1>("DeviceCommand"),
    SCRIPT_METHOD(DeviceConfiguration),
    Method<TextCommand<DEV_CMD_SCALING>>("DeviceScaling"),
    SCRIPT_METHOD(SetDeviceMarker),
    SCRIPT_METHOD(WriteSetPoint),
    SCRIPT_METHOD(DeviceGetString),
    Method<DeviceGetString>("OPCGetString"),
    SCRIPT_METHOD(OPCGetTagField),
    SCRIPT_METHOD(AddShadowDevice),
    SCRIPT_METHOD(DLLCommand),
};

} // namespace

ScriptMethods DeviceMethods()
{
    return Methods;
}

} // namespace script
