#include "drivers/pyro_spot/ui/pyro_spot_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "drivers/pyro_spot/pyro_spot_driver.h"
#include "drivers/pyro_spot/pyro_spot_registers.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"

namespace {

constexpr int NumberWidth = 8;

UiTexts ResponseTimeTexts()
{
    QStringList texts;
    for (const char* time : PyroSpotSettings::ResponseTimes)
        texts += time;
    return texts;
}

} // namespace

DialogPyroSpotDevice::DialogPyroSpotDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(PyroSpotDriver::SettingsOf(device))
{
    AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment,
                    {.kinds = {InterfaceKind::Rs232, InterfaceKind::Rs485, InterfaceKind::Ethernet},
                     .portEditable = true,
                     .converters = ConverterKind::Rs485,
                     .converterShown = true});

    const auto type =
        Body()
            .Group("Pyrometer type:")
            .Radios({}, m_settings.type, {{IdStandard, "Standard"}, {IdTwoColour, "DSR / DGR"}}, Qt::Horizontal);
    type.SetEnabled(!readOnly);
    Form values = Body().Group("Settings:");
    values.Number(IdEmissivity, "Emissivity:", m_settings.emissivity)
        .Range(PyroSpotSettings::LeastEmissivity, PyroSpotSettings::LargestEmissivity)
        .Width(NumberWidth)
        .SetEnabled(!readOnly);
    values.Choice(IdResponseTime, "Response time (T95%):", m_settings.responseTime, ResponseTimeTexts())
        .SetEnabled(!readOnly);
    values.Number(IdSootFactor, "Soot factor:", m_settings.sootFactor)
        .Range(PyroSpotSettings::LeastSootFactor, PyroSpotSettings::LargestSootFactor)
        .Width(NumberWidth)
        .EnabledIf([this, type] { return !readOnly && type->Index() == static_cast<int>(PyrometerType::TwoColour); });
    AddTestButton();
    AddButton(IdInfo, "Info", [this] { ShowInfo(); });
}

void DialogPyroSpotDevice::ShowInfo() const
{
    const std::optional<PyroSpotIdentity> identity = [this] {
        const WaitCursor waitCursor;
        const OpenedDevice opened(index);
        return opened ? ReadPyroSpotIdentity(index) : std::nullopt;
    }();
    if (!identity)
        return ServiceMessage(text::DeviceNotReady);
    ShowMessage(Format("%s: %s   %s: %s", text::Device, identity->name, text::SerialNumber, identity->serialNumber),
                PromptIcon::Information);
}

void DialogPyroSpotDevice::StoreSettings()
{
    // A measurement is reading the settings.
    if (readOnly)
        return;
    PyroSpotDriver::SettingsOf(device) = m_settings;
    device.channels = m_settings.ChannelCount();
}

void RegisterPyroSpotDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::PyroSpot},
                         [](const DriverCall& call) { return DialogPyroSpotDevice(call.index).DoModal() == IdOk; });
}
