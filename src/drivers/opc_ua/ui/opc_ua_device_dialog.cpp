#include "drivers/opc_ua/ui/opc_ua_device_dialog.h"

#include "drivers/opc/texts.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "drivers/opc_ua/ui/opc_ua_channel_dialog.h"
#include "drivers/opc_ua/ui/texts.h"
#include "engine/devices/table/device_types.h"
#include "workbench/texts.h"

namespace {

constexpr int DialogWidth = 520;

} // namespace

DialogOpcUADevice::DialogOpcUADevice(int deviceIndex, DeviceCommandBlock& command)
    : DeviceDialog(GetDeviceTypeName(DeviceType::OPCUA), deviceIndex), m_command(command),
      m_settings(OpcUADriver::SettingsOf(device)), m_oldAccess(m_settings.access)
{
    NumberRows(m_settings.writeChannels);
    SetHelpContext(text::TopicOpcUa.id);
    SetInitialSize(DialogWidth);
    AddGeneralSettings(Body().Group("General settings:"));
    AddSecuritySettings(Body().Group("Security settings:").EnabledIf([this] { return !readOnly; }));
    AddOptions(Body().Group("Options:"));
    AddTestButton();
}

void DialogOpcUADevice::AddGeneralSettings(Form form)
{
    Form switches = form.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(form, IdSpecifier);
    form.Edit(IdUrl, "Server URL:", m_settings.access.serverUrl).SetEnabled(!readOnly);
    AddCommentEdit(form, IdComment);
    m_channelCount = form.Display(IdChannelCount, "Channels:", QString::number(channels));
    form.Beside(m_channelCount)
        .Button(
            IdChannelConfiguration, "Channel configuration", [this] { OnChannelConfiguration(); }, Icon::Channel);
}

void DialogOpcUADevice::AddSecuritySettings(Form form)
{
    OPCUAServerAccess& access = m_settings.access;
    const auto method = form.Choice(IdLoginMethod, "Login method:", access.loginMethod,
                                    {"anonymous", "user name/password", "certificate"});
    const auto takesPassword = [method] {
        return method->currentIndex() == static_cast<int>(OPCUALoginMethod::UserName);
    };
    form.Edit(IdUserName, "User name:", access.userName).EnabledIf(takesPassword);
    form.Password(IdPassword, "Password:", access.password).EnabledIf(takesPassword);
}

void DialogOpcUADevice::AddOptions(Form form)
{
    AddSamplingButton(form.Beside(AddTimeoutEdit(form)));
}

void DialogOpcUADevice::OnChannelConfiguration()
{
    if (!SaveFields())
        return;
    OPCUAChannelDialog dialog(index, m_settings, readOnly);
    if (dialog.DoModal() != IdOk)
        return;
    m_settings = dialog.Settings();
    m_channelCount->setText(QString::number(m_settings.readChannels.size()));
}

void DialogOpcUADevice::PrepareTest()
{
    OpcUADriver::SettingsOf(device).access = m_settings.access;
}

MovedRows DialogOpcUADevice::FindMovedRows() const
{
    // Channels are known by their names.
    return {{},
            FollowRows(TagsOf(OpcUADriver::SettingsOf(device).writeChannels), TagsOf(m_settings.writeChannels),
                       FormerRowsOf(m_settings.writeChannels)),
            {}};
}

DeviceDialog::OutputTargets DialogOpcUADevice::FindOutputTargets() const
{
    const bool isSameServer = m_settings.access.serverUrl == m_oldAccess.serverUrl;
    return {TagsOf(OpcUADriver::SettingsOf(device).writeChannels),
            isSameServer ? TagsOf(m_settings.writeChannels) : QStringList()};
}

void DialogOpcUADevice::StoreSettings()
{
    StoreTimeout();
    if (readOnly)
        return;
    OPCUADeviceInfo& stored = OpcUADriver::SettingsOf(device);
    const bool isModified = TagsOf(stored.readChannels) != TagsOf(m_settings.readChannels) ||
                            TagsOf(stored.writeChannels) != TagsOf(m_settings.writeChannels) ||
                            stored.invalidData != m_settings.invalidData;
    if (m_command.logChanges && isModified)
        m_command.texts += LoadResourceText(text::ChannelConfigurationModified);
    stored = m_settings;
    device.channels = static_cast<int>(m_settings.ChannelNames().size());
}

void DialogOpcUADevice::OnCancel()
{
    if (!readOnly)
        OpcUADriver::SettingsOf(device).access = m_oldAccess;
    DeviceDialog::OnCancel();
}
