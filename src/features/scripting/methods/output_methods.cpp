#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "drivers/manual/key_channels.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/project/model/project.h"
#include "features/screens/button_actions.h"
#include "features/scripting/methods/device_parameter.h"
#include "features/scripting/script_runner.h"

namespace script {

namespace {

/// Beside a service only that switches the outputs. Null otherwise.
std::shared_ptr<CProject> ProjectOfService()
{
    const std::shared_ptr<CProject> project = ScriptRunner::Running().GetScriptProject();
    return IsServiceClient() && project && project->IsRemoteView() ? project : nullptr;
}

bool SetDigitalOutput(const QString& name, int flags)
{
    constexpr int On = 0x1;
    constexpr int Force = 0x2;
    const bool known = SwitchDigitalOutputByName(name, flags & On, flags & Force);
    const SWButtonAction action = flags & On ? SWButtonAction::SetOutputs : SWButtonAction::ClearOutputs;
    if (const std::shared_ptr<CProject> view = known ? ProjectOfService() : nullptr)
        RunButtonAction({static_cast<int>(action), {name}}, *view);
    return known;
}

bool GetDigitalOutputStatus(const QString& name)
{
    return IsDigitalOutputSet(name, ProjectOfService().get());
}

void UpdateDigitalOutputs()
{
    SetDigitalOutputs();
}

void UpdateDigitalOutputs2(int device, const QString& kind)
{
    constexpr int Everything = 0x1;
    if (device == AllDevices || IsConfiguredDevice(device))
        SetDigitalOutputs(device, LeadingInt(kind) & Everything ? OutputUpdate::All : OutputUpdate::Changes);
}

void SetDigitalOutputMode(const QString& name, int mode)
{
    const bool known = SetDigitalOutputBlocking(name, Flags<OutputBlocking>::FromRaw(mode));
    if (known && IsServiceClient())
        Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, OutputModeMessage,
                                                     {.value = mode, .text = ToStoredText(name)});
}

bool SetAnalogOutput(const QString& name, float value, int)
{
    const std::shared_ptr<CProject> view = FindAnalogOutput(name) < 0 ? nullptr : ProjectOfService();
    if (!view)
        return !name.isEmpty() && WriteAnalogOutputByName(name, value);
    RunButtonAction({static_cast<int>(SWButtonAction::SetAnalog), {name}, value}, *view);
    return true;
}

bool RequestTextWrite(int device, int item, const QString& text, int value)
{
    constexpr int Once = 0x1;
    for (AnalogOutputInfo& output : AnalogOutputList()) {
        if (output.deviceIndex != device || output.outputNumber != item || !output.takesText)
            continue;
        output.text = text;
        output.rawValue = value;
        output.textOnce = (value & Once) != 0;
        output.status = {};
        output.pending = true;
        return true;
    }
    return false;
}

bool OPCSetString(ScriptDevice device, int channel, const QString& text, int value)
{
    const bool isOpc = device->type == DeviceType::OPC || device->type == DeviceType::OPCUA;
    // The service takes no texts from here.
    if (!isOpc || ProjectOfService() || !RequestTextWrite(device.index, IndexOf(channel), text, value))
        return false;
    SendDeviceCommand(DEV_CMD_WRITE_OUTPUT_VALUE, device.index);
    return true;
}

/// Gives the value before; nothing for another device or channel.
std::optional<float> ExchangeManualValue(ScriptDevice device, int channel, float value)
{
    auto* channels = dynamic_cast<KeyChannelList*>(device->driverSettings.get());
    return channels && channel <= device->channels ? channels->ExchangeValue(IndexOf(channel), value) : std::nullopt;
}

void SaveIfAsked(int flags, bool hasChanged)
{
    constexpr int Save = 0x1;
    // The service learns of the value by the file.
    if (flags & Save || (hasChanged && IsServiceClient()))
        SaveCfgFile();
}

bool SetKeyDrvValue(ScriptDevice device, int channel, float value, int flags)
{
    const std::optional<float> before = ExchangeManualValue(device, channel, value);
    if (!before)
        return false;
    SaveIfAsked(flags, *before != value);
    return true;
}

bool SetKeyDrvValueAT(ScriptDevice device, int channel, float value, const QString& user, const QString& userId,
                      const QString& reason, int flags)
{
    const std::optional<float> before = ExchangeManualValue(device, channel, value);
    if (!before || *before == value)
        return false;
    SaveIfAsked(flags, true);
    TheAuditTrail().LogAction(AuditAction::ManualValueChanged, {},
                              {Format("%s %s: %g (%g)", device->name, text::Channel, value, *before),
                               reason.section('\n', 0, 0), user, userId});
    return true;
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(SetDigitalOutput),      SCRIPT_METHOD(GetDigitalOutputStatus), SCRIPT_METHOD(UpdateDigitalOutputs),
    SCRIPT_METHOD(UpdateDigitalOutputs2), SCRIPT_METHOD(SetDigitalOutputMode),   SCRIPT_METHOD(SetAnalogOutput),
    SCRIPT_METHOD(OPCSetString),          SCRIPT_METHOD(SetKeyDrvValue),         SCRIPT_METHOD(SetKeyDrvValueAT),
};

} // namespace

ScriptMethods OutputMethods()
{
    return Methods;
}

} // namespace script
