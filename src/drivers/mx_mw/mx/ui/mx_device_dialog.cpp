#include "drivers/mx_mw/mx/ui/mx_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mx/mx_configuration.h"
#include "drivers/mx_mw/mx/mx_driver.h"
#include "drivers/mx_mw/mx/mx_setup_file.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/mx/ui/mx_address_dialog.h"
#include "drivers/mx_mw/mx/ui/mx_card_dialog.h"
#include "drivers/mx_mw/mx/ui/mx_commands_dialog.h"
#include "drivers/mx_mw/mx/ui/texts.h"
#include "drivers/mx_mw/ui/mx_setup_dialog.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"

DialogMXConfig::DialogMXConfig(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(MXDriver::SettingsOf(device))
{
    SetHelpContext(text::TopicMXMW.id);
    Form common = Body().Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddCommentEdit(common, IdComment);
    Form connection = common.Row("Interface:");
    AddInterfaceButton(connection, {.kinds = {InterfaceKind::Rs232, InterfaceKind::Rs485, InterfaceKind::Gpib,
                                              InterfaceKind::Ethernet, InterfaceKind::Usb}});
    connection.Button(IdProgramAddress, "Program ip address...", [this] { ProgramAddress(); })
        .SetEnabled(!readOnly)
        .VisibleIf([this] { return device.interfaceType == InterfaceType::ETHERNET; });
    using enum MXModuleKind;
    m_modules.emplace(
        Body().Group("Modules:"), m_settings,
        MXModulePanel::Rules{MXDeviceConfig::LeastSecondRate, {Universal4, DigitalInputs5V, DigitalInputs24V}},
        readOnly);

    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
    AddButton(IdReconstruct, "Reconstruct", [this] { Reconstruct(); }).SetEnabled(!readOnly);
    AddButton(IdCard, "Memory card...", [this] { EditMXCard(index); }).SetEnabled(!readOnly);
    AddTestButton();
    AddButton(IdInformation, "Info", [this] { ShowInformation(); });
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void DialogMXConfig::ProgramAddress()
{
    const std::optional<QString> address = ProgramMXAddress();
    if (!address)
        return;
    device.netAddress = *address;
    FindControl<XButton>(*this, IdInterface)->setText(FormatDeviceInterface(device));
}

void DialogMXConfig::AutoDetect()
{
    if (!SaveFields())
        return;
    const std::optional<MXDeviceConfig> fresh = ReadMXDeviceConfig(index, m_settings, TestReport::OnFailure);
    if (!fresh)
        return;
    const bool differs = !fresh->HasSameModules(m_settings) || !fresh->HasSameOutputs(m_settings);
    if (!AskReceiveDeviceConfiguration(index, differs))
        return;
    m_settings = *fresh;
    m_modules->Refresh();
}

void DialogMXConfig::Reconstruct()
{
    if (!IsStillFree(index))
        return;
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return;
    for (const int step : {2, 1})
        MXUnit::Of(index).Call(&ZelkMxFunctions::initSystem, step);
}

void DialogMXConfig::ShowInformation()
{
    if (const std::optional<MXDeviceConfig> fresh = ReadMXDeviceConfig(index, m_settings, TestReport::OnFailure))
        ShowMessage(Format(text::MXInformation, fresh->firmware, fresh->serialNumber,
                           LoadResourceText(fresh->hasDualSave ? text::Available : text::None)),
                    PromptIcon::Information);
}

void DialogMXConfig::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    MXDeviceConfig& stored = MXDriver::SettingsOf(device);
    // The card's dialog has stored those.
    m_settings.card = stored.card;
    stored = m_settings;
    device.channels = stored.InputChannelCount();
}

void RegisterMXDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::MX100}, [](const DriverCall& call) {
        call.block.texts.clear();
        return DialogMXConfig(call.index).DoModal() == IdOk;
    });
    RegisterDriverDialog(DEV_CMD_SEND_USER_COMMAND, {DeviceType::MX100},
                         [](const DriverCall& call) { return DialogMXCommands(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, {DeviceType::MX100},
                         [](const DriverCall& call) { return EditMXSetup(call, ReadMXSetupFile, WriteMXSetupFile); });
}
