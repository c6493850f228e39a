#include "drivers/universal/ui/ad_device_dialog.h"

#include "drivers/universal/ui/ad_cmd_dialog.h"
#include "drivers/universal/ui/texts.h"
#include "drivers/universal/universal_driver.h"

ADDeviceDialog::ADDeviceDialog(int deviceIndex) : StandardDeviceDialog(deviceIndex, [this] { ConfigureChannels(); })
{
    SetHelpContext(text::ADHelpTopic.id);
}

void ADDeviceDialog::ConfigureChannels()
{
    ADDeviceSettings settings = m_edited ? *m_edited : UniversalDriver::CopyOfSettings(device);
    if (!m_edited)
        settings.outputRows.clear();
    if (const std::optional<int> count = RunControlEditor(index, settings)) {
        m_edited = settings;
        FindControl<XEdit>(*this, IdChannels)->setText(QString::number(*count));
    }
}

MovedRows ADDeviceDialog::FindMovedRows() const
{
    if (!m_edited || m_edited->outputRows.size() != static_cast<std::size_t>(m_edited->outputCommands.size()))
        return {};
    // Channels are known by their names.
    return {{},
            FollowRows(UniversalDriver::CopyOfSettings(device).outputCommands, m_edited->outputCommands,
                       m_edited->outputRows),
            {}};
}

void ADDeviceDialog::StoreSettings()
{
    if (!m_edited)
        return;
    UniversalDriver::ChangeSettings(device, [this](ADDeviceSettings& settings) {
        if (!readOnly) {
            settings = *m_edited;
            return;
        }
        // The lines were not open to the user, and a script may have changed them meanwhile.
        settings.TakeWhileMeasured(*m_edited);
    });
}
