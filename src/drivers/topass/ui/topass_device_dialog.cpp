#include "drivers/topass/ui/topass_device_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "drivers/topass/texts.h"
#include "drivers/topass/topass_driver.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/trees/x_tree_ctrl.h"

namespace {

constexpr QSize TreeSize(300, 240);

} // namespace

DialogToPassDevice::DialogToPassDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::TOPASS), deviceIndex), m_settings(ToPassDriver::SettingsOf(device))
{
    AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment, {});
    m_tree = Body().Group("ToPass-Devices:").Add(IdTree, new XTreeCtrl);
    m_tree->setHeaderHidden(true);
    m_tree->setMinimumSize(TreeSize);
    FillTree();
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect...", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogToPassDevice::FillTree()
{
    m_tree->DeleteAllTracked();
    for (const ToPassDeviceInfo& subDevice : m_settings.devices) {
        QTreeWidgetItem* const item = m_tree->InsertItemText(subDevice.name);
        XTreeCtrl::SetItemBold(item, true);
        for (const ToPassChannelInfo& channel : subDevice.channels)
            m_tree->InsertItemText(channel.name, item);
    }
}

void DialogToPassDevice::AutoDetect()
{
    const auto found = [this] {
        const WaitCursor waitCursor;
        return ToPassReadDeviceList(index);
    }();
    if (!found)
        return ServiceMessage(text::ToPassConnectionFailed);
    if (!AskReceiveDeviceConfiguration(index, *found != m_settings.devices))
        return;
    m_settings.devices = *found;
    FillTree();
}

void DialogToPassDevice::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    ToPassDriver::SettingsOf(device) = m_settings;
    device.channels = m_settings.ChannelCount();
}
