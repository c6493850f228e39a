#include "drivers/watch32/ui/watch32_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/texts.h"
#include "drivers/watch32/watch32_driver.h"
#include "drivers/watch32/watch32_station.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "workbench/dialogs/texts.h"

namespace {

constexpr int CredentialLength = 30;
constexpr int NarrowColumn = 50;
constexpr int TagColumnWidth = 180;
constexpr int UnitColumnWidth = 100;
constexpr int DecimalsColumnWidth = 40;
constexpr QSize ListSize(460, 170);

} // namespace

DialogWatch32Device::DialogWatch32Device(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_oldSettings(Watch32Driver::SettingsOf(device)), m_settings(m_oldSettings)
{
    Form top = Body().Row();
    Form common = top.Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    AddInterfaceButton(common, {.kinds = InterfaceKind::Ethernet});
    AddCommentEdit(common, IdComment);
    Form security = top.Group("Security:");
    security.Edit(IdLogin, "Login:", m_settings.user).MaxLength(CredentialLength).SetEnabled(!readOnly);
    security.Password(IdPassword, "Password:", m_settings.password).MaxLength(CredentialLength).SetEnabled(!readOnly);

    m_channels = Body().Add(IdChannels, new XListCtrl);
    m_channels->setMinimumSize(ListSize);
    m_channels->AddColumn("#", NarrowColumn, Qt::AlignHCenter);
    m_channels->AddColumn(LoadResourceText(text::ScalingNameColumn), NarrowColumn);
    m_channels->AddColumn(LoadResourceText(text::Tag), TagColumnWidth);
    m_channels->AddColumn(LoadResourceText(text::Unit), UnitColumnWidth);
    m_channels->AddColumn(LoadResourceText(text::Decimals), DecimalsColumnWidth);
    m_channels->setEnabled(!readOnly);
    FillChannelList();
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogWatch32Device::FillChannelList()
{
    static const QStringList choices = NumberTexts(0, Watch32Settings::MostDecimals);
    m_channels->DeleteAllRowsAndData();
    for (const Watch32ChannelInfo& channel : m_settings.channels) {
        const int row = m_channels->AddRow(
            {QString::number(m_channels->GetItemCount() + 1), channel.name, channel.tag, channel.unit});
        m_channels->SetCellCombo(row, DecimalsColumn, true, choices, static_cast<int>(choices.size()),
                                 channel.decimals);
    }
}

void DialogWatch32Device::TakeDecimals()
{
    for (int row = 0; row < std::ssize(m_settings.channels); ++row)
        m_settings.channels[row].decimals = m_channels->GetCellText(row, DecimalsColumn).toInt();
}

void DialogWatch32Device::PrepareTest()
{
    Watch32Settings& stored = Watch32Driver::SettingsOf(device);
    stored.user = m_settings.user;
    stored.password = m_settings.password;
}

void DialogWatch32Device::AutoDetect()
{
    if (!SaveFields())
        return;
    PrepareTest();
    const std::optional<Watch32Settings> found = [this] {
        const WaitCursor waitCursor;
        return ReadWatch32Configuration(index);
    }();
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    if (!AskReceiveDeviceConfiguration(index, !m_settings.HasSameNames(found->channels)))
        return;
    m_settings.channels = found->channels;
    FillChannelList();
}

void DialogWatch32Device::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    TakeDecimals();
    Watch32Driver::SettingsOf(device) = m_settings;
    device.channels = static_cast<int>(m_settings.channels.size());
}

void DialogWatch32Device::OnCancel()
{
    if (!readOnly)
        Watch32Driver::SettingsOf(device) = m_oldSettings;
    DeviceDialog::OnCancel();
}

void RegisterWatch32Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::WATCH32},
                         [](const DriverCall& call) { return DialogWatch32Device(call.index).DoModal() == IdOk; });
}
