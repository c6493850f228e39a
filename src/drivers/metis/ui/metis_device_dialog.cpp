#include "drivers/metis/ui/metis_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/metis/metis_driver.h"
#include "drivers/metis/metis_exchange.h"
#include "drivers/metis/texts.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"

namespace {

constexpr int NumberWidth = 6;

UiTexts ExpositionTexts()
{
    QStringList texts;
    for (const char* time : MetisSettings::ExpositionTimes)
        texts += time;
    return texts;
}

} // namespace

DialogMetisDevice::DialogMetisDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(MetisDriver::SettingsOf(device))
{
    AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment, {});
    const auto series =
        Body()
            .Group("Pyrometer type:")
            .Radios({}, m_settings.seriesKind,
                    {{IdOneColour, "MY-Series (one channel)"}, {IdTwoColours, "MF-Series (two channels)"}});
    series.SetEnabled(!readOnly);
    AddValues(Body().Group("Channels to read:"), series);

    Form values = Body().Group("Settings:");
    values.Number(IdEmissivity, "Emissivity:", m_settings.emissivityPercent)
        .Range(0, MetisSettings::FullEmissivity)
        .Width(NumberWidth)
        .Unit("%")
        .SetEnabled(!readOnly);
    values.Choice(IdExpositionTime, "Exposition time:", m_settings.expositionIndex, ExpositionTexts())
        .SetEnabled(!readOnly);
    AddTestButton();
    AddButton(IdInfo, "Info", [this] { ShowInfo(); });
}

void DialogMetisDevice::AddValues(Form form, const Field<RadioGroup>& series)
{
    auto& enabled = m_settings.channelEnabled;
    form.Check(IdTarget, "Target temperature", enabled[0]).SetEnabled(!readOnly);
    form.Check(IdDevice, "Device temperature", enabled[1]).SetEnabled(!readOnly);
    // Only a pyrometer with two colours has these.
    const auto hasTwoColours = [this, series] {
        return !readOnly && series->Index() == static_cast<int>(MetisSeries::TwoColours);
    };
    const std::array others{form.Check(IdK1, "K1", enabled[2]), form.Check(IdK2, "K2", enabled[3]),
                            form.Check(IdDensity, "Optical density", enabled[4])};
    for (const auto& check : others)
        check.EnabledIf(hasTwoColours);
    series.OnChange([others, hasTwoColours] {
        for (const auto& check : others) {
            if (!hasTwoColours())
                check->setChecked(false);
        }
    });
}

void DialogMetisDevice::ShowInfo() const
{
    const std::optional<MetisIdentity> identity = [this] {
        const WaitCursor waitCursor;
        return ReadMetisIdentity(index);
    }();
    if (!identity)
        return ServiceMessage(text::DeviceNotReady);
    ShowMessage(Format(text::MetisInformation, identity->type, identity->revision, identity->serialNumber),
                PromptIcon::Information);
}

void DialogMetisDevice::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    MetisDriver::SettingsOf(device) = m_settings;
    device.channels = static_cast<int>(m_settings.EnabledValues().size());
}

void RegisterMetisDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::Metis},
                         [](const DriverCall& call) { return DialogMetisDevice(call.index).DoModal() == IdOk; });
}
