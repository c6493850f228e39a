#include "drivers/mqtt/ui/mqtt_device_dialog.h"

#include "drivers/mqtt/mqtt_driver.h"
#include "drivers/mqtt/ui/mqtt_channel_dialog.h"
#include "drivers/mqtt/ui/texts.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/files/file_selection.h"
#include "workbench/dialogs/texts.h"

namespace {

constexpr int DialogWidth = 520;

} // namespace

DialogMQTTDevice::DialogMQTTDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::MQTT), deviceIndex), m_settings(MQTTDriver::SettingsOf(device)),
      m_oldAccess(m_settings.access)
{
    SetHelpContext(text::TopicMqtt.id);
    SetInitialSize(DialogWidth);
    AddGeneralSettings(Body().Group("General settings:"));
    AddSecuritySettings(Body().Group("Security settings:").EnabledIf([this] { return !readOnly; }));
    AddOptions(Body().Group("Options:"));
    AddTestButton("Test server");
}

void DialogMQTTDevice::AddGeneralSettings(Form form)
{
    Form switches = form.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(form, IdSpecifier);
    form.Edit(IdUrl, "Server URL:", m_settings.access.brokerUrl).SetEnabled(!readOnly);
    AddCommentEdit(form, IdComment);
    m_channelCount = form.Display(IdChannelCount, "Channels:", QString::number(channels));
    form.Beside(m_channelCount)
        .Button(
            IdChannelConfiguration, "Channel configuration", [this] { OnChannelConfiguration(); }, Icon::Channel);
}

void DialogMQTTDevice::AddSecuritySettings(Form form)
{
    MQTTBrokerAccess& access = m_settings.access;
    form.Edit(IdUserName, "User name:", access.userName);
    form.Password(IdPassword, "Password:", access.password);
    const auto verify =
        form.Check(IdVerifyCertificate, "Verify the server's certificate and name (ssl://)", access.verifyCertificate);
    const auto caFile = form.Edit(IdCaFile, "CA file:", access.caFile).EnabledIf(verify);
    caFile->setPlaceholderText("The system's certificates");
    form.Beside(caFile).BrowseButton(IdBrowseCaFile, [caFile] {
        if (const QString path = SelectFile({}, "Certificates", "pem;crt"); !path.isEmpty())
            caFile->setText(path);
    });
}

void DialogMQTTDevice::AddOptions(Form form)
{
    AddTimeoutEdit(form);
}

void DialogMQTTDevice::OnChannelConfiguration()
{
    MQTTChannelDialog dialog(m_settings, readOnly);
    if (dialog.DoModal() != IdOk)
        return;
    m_settings.readChannels = dialog.ReadChannels();
    m_channelCount->setText(QString::number(m_settings.readChannels.size()));
}

void DialogMQTTDevice::PrepareTest()
{
    MQTTDriver::SettingsOf(device).access = m_settings.access;
}

void DialogMQTTDevice::StoreSettings()
{
    StoreTimeout();
    if (readOnly)
        return;
    MQTTDriver::SettingsOf(device) = m_settings;
    device.channels = static_cast<int>(m_settings.ChannelNames().size());
}

void DialogMQTTDevice::OnCancel()
{
    if (!readOnly)
        MQTTDriver::SettingsOf(device).access = m_oldAccess;
    DeviceDialog::OnCancel();
}
