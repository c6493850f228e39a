#include "drivers/rms/ui/rms_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/rms/rms_driver.h"
#include "drivers/rms/rms_logger.h"
#include "drivers/rms/rms_reports.h"
#include "drivers/rms/ui/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/texts.h"
#include "engine/project/recording/texts.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QHeaderView>

namespace {

constexpr int NumberWidth = 8;
constexpr int LastPort = 65535;
constexpr QSize ListSize(420, 200);
constexpr int AddressWidth = 80;
constexpr int SerialWidth = 110;
constexpr int ChannelsWidth = 200;
constexpr int SearchSteps = 100;
constexpr int SearchPause = 20;

/// A number outside the limits becomes the nearest.
Bound<QString> LimitedNumber(int& value, int minimum, int maximum)
{
    return {
        [&value] { return QString::number(value); },
        [&value, minimum, maximum](const QString& typed) { value = ParseIntValue(typed, nullptr, minimum, maximum); }};
}

QStringList QuantityNames(const std::vector<int>& quantities)
{
    QStringList names;
    for (const int code : quantities)
        names += RMSQuantityName(code);
    return names;
}

} // namespace

DialogRMSDevice::DialogRMSDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(RMSDriver::SettingsOf(device)), m_serverPort(TheDeviceManagerSettings().rmsGatewayPort)
{
    AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment, {.portEditable = true});

    Form settings = Body().Group("Device settings:");
    settings
        .Edit(IdSampleInterval, "Samplerate [s]:",
              LimitedNumber(m_settings.sampleInterval, RMSDeviceSettings::LeastInterval,
                            RMSDeviceSettings::LongestInterval))
        .Width(NumberWidth);
    settings.Edit(IdServerPort, "Server port:", LimitedNumber(m_serverPort, 1, LastPort)).Width(NumberWidth);
    if (IsGateway()) {
        AddProbeList();
    } else {
        settings.Check(IdOnlineActive, "Online active", m_settings.onlineActive);
        m_channels = settings.Display(IdChannels, "Channels:");
        ShowChannels();
    }
    AddSamplingButton(settings);
    Body().Label("This device needs a bidirectional connection. See manual/devices!");
    AddTestButton();
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void DialogRMSDevice::AddProbeList()
{
    m_probes = Body().Add(IdProbes, new XListCtrl);
    m_probes->setMinimumSize(ListSize);
    m_probes->AddColumn(LoadResourceText(text::InterfaceAddress), AddressWidth);
    m_probes->AddColumn(LoadResourceText(text::SerialNumber), SerialWidth);
    m_probes->AddColumn(LoadResourceText(text::Channel), ChannelsWidth);
    m_probes->horizontalHeader()->setStretchLastSection(true);
    ShowProbes();
}

void DialogRMSDevice::ShowChannels()
{
    QString text;
    for (int number = 1; const QString& name : QuantityNames(m_settings.quantities))
        text += Format("%d: %s   ", number++, name);
    m_channels->setText(text);
}

void DialogRMSDevice::ShowProbes()
{
    m_probes->DeleteAllRowsAndData();
    for (const GWDeviceInfo& probe : m_settings.gatewayDevices) {
        const QString serial = probe.serialNumber != 0 ? QString::number(probe.serialNumber) : QString();
        const int row = m_probes->AddRow({probe.address, serial, QuantityNames(probe.quantities).join(", ")});
        m_probes->SetCellCheck(row, 0, 1);
        m_probes->EnableCellCheck(row, 0, !readOnly);
    }
}

/// A probe without its mark is measured no more. The gateway still knows it.
void DialogRMSDevice::TakeMarks()
{
    std::vector<GWDeviceInfo>& probes = m_settings.gatewayDevices;
    for (int row = m_probes->GetItemCount() - 1; row >= 0; --row) {
        if (!m_probes->IsCellChecked(row, 0))
            probes.erase(probes.begin() + row);
    }
}

void DialogRMSDevice::AutoDetect()
{
    if (!SaveFields() || !CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    if (IsGateway())
        DetectProbes();
    else
        DetectLogger();
}

void DialogRMSDevice::DetectLogger()
{
    const std::optional<RMSInformation> found = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index);
        return opened ? ReadRMSInformation(index) : std::nullopt;
    }();
    if (!found)
        return ServiceMessage(text::UnableToReadConfiguration);
    if (!AskReceiveDeviceConfiguration(index, found->quantities != m_settings.quantities))
        return;
    m_settings.quantities = found->quantities;
    m_settings.numberText = found->number;
    ShowChannels();
}

/// The gateway reports its probes in its own time, so the user ends the search.
void DialogRMSDevice::DetectProbes()
{
    std::vector<GWDeviceInfo> found;
    // Else the dialog could end during the search.
    setEnabled(false);
    {
        BusyWindow window(text::ScanningData, SearchSteps);
        for (int step = 0;; ++step) {
            found = TheRMSReports().ProbesOf(device.serial);
            const int position = std::abs(SearchSteps - step % (2 * SearchSteps));
            if (!window.Update(position, Format(text::DevicesFound, static_cast<int>(found.size()))))
                break;
            SleepMilliseconds(SearchPause);
        }
    }
    setEnabled(true);
    TakeMarks();
    std::vector<GWDeviceInfo> probes = m_settings.gatewayDevices;
    bool isDifferent = false;
    for (const GWDeviceInfo& probe : found) {
        const auto known = std::ranges::find(probes, probe.address, &GWDeviceInfo::address);
        isDifferent |= known == probes.end() || known->quantities != probe.quantities;
        if (known == probes.end())
            probes.push_back(probe);
        else
            known->quantities = probe.quantities;
    }
    if (AskReceiveDeviceConfiguration(index, isDifferent))
        m_settings.gatewayDevices = probes;
    ShowProbes();
}

void DialogRMSDevice::OnCancel()
{
    if (isEnabled())
        DeviceDialog::OnCancel();
}

void DialogRMSDevice::StoreSettings()
{
    if (m_probes)
        TakeMarks();
    RMSDeviceSettings& stored = RMSDriver::SettingsOf(device);
    const RMSDeviceSettings before = stored;
    const int portBefore = TheDeviceManagerSettings().rmsGatewayPort.exchange(m_serverPort);
    stored.sampleInterval = m_settings.sampleInterval;
    stored.onlineActive = m_settings.onlineActive;
    // A measurement is reading the rest.
    if (!readOnly) {
        stored = m_settings;
        device.channels = static_cast<int>(m_settings.Channels(device.type).size());
    }
    AuditChanges(before, portBefore);
}

void DialogRMSDevice::AuditChanges(const RMSDeviceSettings& before, int portBefore) const
{
    if (before.sampleInterval == m_settings.sampleInterval && before.onlineActive == m_settings.onlineActive &&
        portBefore == m_serverPort)
        return;
    const auto nameOf = [](bool on) { return LoadResourceText(on ? text::On : text::Off); };
    TheAuditTrail().LogProjectAction(
        AuditAction::DeviceSettingChanged, nullptr,
        {Format(text::RMSSettingsChanged, device.name, m_settings.sampleInterval, before.sampleInterval, m_serverPort,
                portBefore, nameOf(m_settings.onlineActive), nameOf(before.onlineActive))});
}

void RegisterRMSDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::RMSLOGL, DeviceType::RMSLOGR},
                         [](const DriverCall& call) { return DialogRMSDevice(call.index).DoModal() == IdOk; });
}
