#include "drivers/easybus/ui/eb_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "drivers/easybus/easybus_driver.h"
#include "drivers/easybus/easybus_logger.h"
#include "drivers/easybus/easybus_names.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QHeaderView>

namespace {

constexpr int NameColumnWidth = 120;
constexpr int ValueColumnWidth = 275;
constexpr QSize ListSize(410, 130);

/// What `talk` returns, or nothing when the device cannot be opened.
template <class Talk>
auto TalkTo(int index, const Talk& talk) -> decltype(talk())
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    return opened ? talk() : decltype(talk())();
}

} // namespace

DialogEBDevice::DialogEBDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(EasybusDriver::SettingsOf(device))
{
    m_settings.serialNumber = device.serial;
    AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment,
                    {.kinds = {InterfaceKind::Rs485, InterfaceKind::Ethernet},
                     .portEditable = true,
                     .converters = ConverterKind::Rs485,
                     .converterShown = true});

    Form information = Body().Group("Device information:");
    m_information = information.Add(IdInformation, new XListCtrl);
    m_information->setMinimumSize(ListSize);
    m_information->AddColumn("#", NameColumnWidth);
    m_information->AddColumn(LoadResourceText(text::Value), ValueColumnWidth);
    m_information->horizontalHeader()->setStretchLastSection(true);
    FillInformation();
    information.Button(IdChangeInterval, "Change sample rate...", [this] { ChangeInterval(); }).VisibleIf([this] {
        return m_settings.hasLogger;
    });
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogEBDevice::FillInformation()
{
    m_information->DeleteAllRowsAndData();
    const auto addRow = [this](const Text& name, const QString& value) {
        m_information->AddRow({LoadResourceText(name) + ':', value});
    };
    addRow(text::StationId, m_settings.idText);
    addRow(text::SerialNumber, m_settings.serialNumber);
    for (const EBChannelInfo& channel : m_settings.channels)
        addRow(text::Channel, Format("%s [%s]", EasybusTypeName(channel.type), EasybusUnitName(channel.unit)));
}

void DialogEBDevice::AutoDetect()
{
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const auto found = TalkTo(index, [this] { return ReadEasybusDeviceInfo(EasybusLink(index)); });
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    if (!AskReceiveDeviceConfiguration(index, !found->IsSameModule(m_settings)))
        return;
    m_settings = *found;
    FillInformation();
    UpdateRules();
}

void DialogEBDevice::ChangeInterval()
{
    if (const GapDownloader* const gaps = GapDownloader::Of(device.type); gaps && gaps->HasGaps(index))
        return ServiceMessage(text::AutomaticDownloadRunning);
    if (AskQuestion(text::DeviceBufferWillBeCleared) != REQ_CONFIRMED)
        return;
    const std::optional<int> interval = TalkTo(index, [this] { return ReadEasybusInterval(index); });
    if (!interval)
        return ServiceMessage(text::OperationFailed);
    const std::optional<QString> typed =
        ShowInputWindow({.caption = text::InputNewValue, .flags = XSI_NUMBER, .preset = QString::number(*interval)});
    if (!typed || typed->isEmpty())
        return;
    const int wanted = std::clamp(LeadingInt(*typed), LeastEasybusInterval, LongestEasybusInterval);
    if (!TalkTo(index, [&] { return ChangeEasybusInterval(index, wanted); }))
        ServiceMessage(text::OperationFailed);
}

void DialogEBDevice::StoreSettings()
{
    // A measurement is reading the settings.
    if (readOnly)
        return;
    EasybusDriver::SettingsOf(device) = m_settings;
    device.channels = m_settings.ActiveChannelCount();
    if (!m_settings.idText.isEmpty())
        device.serial = m_settings.serialNumber;
}

void RegisterEasybusDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::Easybus},
                         [](const DriverCall& call) { return DialogEBDevice(call.index).DoModal() == IdOk; });
}
