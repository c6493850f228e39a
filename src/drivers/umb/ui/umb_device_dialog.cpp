#include "drivers/umb/ui/umb_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/umb/ui/texts.h"
#include "drivers/umb/umb_discovery.h"
#include "drivers/umb/umb_driver.h"
#include "engine/acquisition/engine/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr QSize ListSize(480, 240);
constexpr int NumberWidth = 64;
constexpr int TagWidth = 250;
constexpr int UnitWidth = 80;

} // namespace

UMBChannelList::UMBChannelList()
{
    AddColumn("#", NumberWidth, Qt::AlignHCenter);
    AddColumn(LoadResourceText(text::Channel), NumberWidth);
    AddColumn(LoadResourceText(text::Tag), TagWidth);
    AddColumn(LoadResourceText(text::Unit), UnitWidth);
}

void UMBChannelList::Show(const std::vector<UMBChannelInfo>& channels)
{
    DeleteAllRowsAndData();
    for (const UMBChannelInfo& channel : channels) {
        const int row = AddNumberedRow();
        SetCellCheck(row, MarkColumn, channel.isPicked);
        SetCellText(row, MarkColumn + 1, QString::number(channel.number));
        SetCellText(row, MarkColumn + 2, channel.name);
        SetCellText(row, MarkColumn + 3, channel.unit);
    }
}

void UMBChannelList::TakeMarks(std::vector<UMBChannelInfo>& channels) const
{
    for (int row = 0; row < GetItemCount(); ++row)
        channels.at(row).isPicked = IsMarked(row);
}

bool UMBChannelList::OnColumnClick(int column)
{
    if (column == MarkColumn && !readOnly)
        AskForMarks();
    return false;
}

DialogUMBDevice::DialogUMBDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(DeviceType::UMB), deviceIndex), m_settings(UMBDriver::SettingsOf(device)),
      m_oldClass(m_settings.deviceClass), m_list(new UMBChannelList)
{
    Form common = Body().Group("Common settings:");
    Form switches = common.Row();
    AddActiveCheck(switches, IdActive);
    AddSuspendCheck(switches);
    AddSpecifierCombo(common, IdSpecifier);
    common
        .Choice(IdClass, "UMB type:", m_settings.deviceClass,
                {"Auto detect", "Road sensor", "Rain sensor", "Visibility sensor", "Active road sensor",
                 "Contactless road sensor", "Universal transmitters", "Weather station", "Wind sensor"})
        .SetEnabled(!readOnly);
    AddInterfaceButton(common, {.kinds = {InterfaceKind::Rs485, InterfaceKind::Ethernet},
                                .portEditable = true,
                                .converters = {{ConverterKind::Rs485}},
                                .converterShown = true});
    AddCommentEdit(common, IdComment);

    Body().Group("Measurement channels (set check boxes)").Add(IdList, m_list);
    m_list->setMinimumSize(ListSize);
    m_list->readOnly = readOnly;
    m_list->Show(m_settings.channels);
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogUMBDevice::PrepareTest()
{
    UMBDriver::SettingsOf(device).deviceClass = m_settings.deviceClass;
}

bool DialogUMBDevice::FindClass()
{
    if (m_settings.deviceClass != 0) {
        PrepareTest();
        return CheckDeviceCommunication(index, TestReport::OnFailure);
    }
    const bool wasCancelled = [this] {
        // One window for all classes, whose Cancel ends the search.
        const PaintedWaits waits(Format("%s: %s", device.name, text::TestingDeviceConnection));
        const WaitCursor waitCursor;
        for (int each = UMBDeviceSettings::LastClass; each > 0 && !waits.WasCancelled(); --each) {
            m_settings.deviceClass = each;
            PrepareTest();
            if (CheckDeviceCommunication(index))
                return false;
        }
        m_settings.deviceClass = 0;
        PrepareTest();
        return waits.WasCancelled();
    }();
    if (m_settings.deviceClass != 0)
        LoadFields();
    else if (!wasCancelled)
        ServiceMessageText(Format(text::NoUMBDevice, device.secAddress));
    return m_settings.deviceClass != 0;
}

void DialogUMBDevice::AutoDetect()
{
    if (!SaveFields() || !FindClass())
        return;
    const std::optional<UMBDeviceSettings> found = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index);
        return opened ? DiscoverUMBChannels(index, m_settings.deviceClass) : std::nullopt;
    }();
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    if (!AskReceiveDeviceConfiguration(index, !found->HasSameChannels(m_settings)))
        return;
    m_list->TakeMarks(m_settings.channels);
    m_settings.TakeChannels(*found);
    m_list->Show(m_settings.channels);
}

void DialogUMBDevice::StoreSettings()
{
    // A measurement is reading the settings.
    if (readOnly)
        return;
    m_list->TakeMarks(m_settings.channels);
    UMBDriver::SettingsOf(device) = m_settings;
    device.channels = static_cast<int>(m_settings.PickedChannels().size());
}

void DialogUMBDevice::OnCancel()
{
    if (!readOnly)
        UMBDriver::SettingsOf(device).deviceClass = m_oldClass;
    DeviceDialog::OnCancel();
}

void RegisterUMBDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::UMB},
                         [](const DriverCall& call) { return DialogUMBDevice(call.index).DoModal() == IdOk; });
}
