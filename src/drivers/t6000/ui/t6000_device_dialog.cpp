#include "drivers/t6000/ui/t6000_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/texts.h"
#include "drivers/t6000/t6000_driver.h"
#include "drivers/t6000/t6000_transmitter.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "toolkit/lists/x_list_ctrl.h"

namespace {

constexpr int NumberColumnWidth = 40;
constexpr int TypeColumnWidth = 180;
constexpr int UnitColumnWidth = 70;
constexpr QSize ListSize(330, 170);

} // namespace

DialogTesto6000Device::DialogTesto6000Device(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(T6000Driver::SettingsOf(device))
{
    AddActiveCheck(Body(), IdActive);
    AddSpecifierCombo(Body(), IdSpecifier);
    AddCommentEdit(Body(), IdComment);
    AddInterfaceButton(Body(), {.kinds = InterfaceKind::Ethernet});
    m_channels = Body().Add(IdChannels, new XListCtrl);
    m_channels->setMinimumSize(ListSize);
    m_channels->AddColumn("#", NumberColumnWidth, Qt::AlignHCenter);
    m_channels->AddColumn(LoadResourceText(text::Tag), TypeColumnWidth);
    m_channels->AddColumn(LoadResourceText(text::Unit), UnitColumnWidth);
    FillChannelList();
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect...", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogTesto6000Device::FillChannelList()
{
    m_channels->DeleteAllRowsAndData();
    for (const T6000ChannelInfo& channel : m_settings.channels)
        m_channels->AddRow({QString::number(m_channels->GetItemCount() + 1), channel.type, channel.unit});
}

void DialogTesto6000Device::AutoDetect()
{
    if (!SaveFields() || !CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const std::optional<T6000Settings> found = [this] {
        const WaitCursor waitCursor;
        return T6000ReadConfiguration(index);
    }();
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    m_settings.serial = found->serial;
    if (!AskReceiveDeviceConfiguration(index, found->channels != m_settings.channels))
        return;
    m_settings.channels = found->channels;
    FillChannelList();
}

void DialogTesto6000Device::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    T6000Driver::SettingsOf(device) = m_settings;
    device.channels = static_cast<int>(m_settings.channels.size());
}

void RegisterT6000Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, T6000Driver::Types(),
                         [](const DriverCall& call) { return DialogTesto6000Device(call.index).DoModal() == IdOk; });
}
