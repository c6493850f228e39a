#pragma once

#include "drivers/kit/ui/device_dialog.h"

/// The settings dialog of a driver with a few settings of its own. Its fields change `settings`, a copy, which OK
/// stores and "Test device" uses as typed. GUI thread.
template <class Driver>
class DriverSettingsDialog : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
    };

protected:
    explicit DriverSettingsDialog(int deviceIndex)
        : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
          settings(Driver::SettingsOf(device)), m_before(settings)
    {
        AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment, {});
        AddTestButton();
    }

    void StoreSettings() override { Store(settings); }
    void PrepareTest() override { Store(settings); }
    void OnCancel() override
    {
        Store(m_before);
        DeviceDialog::OnCancel();
    }

    std::remove_reference_t<decltype(Driver::SettingsOf(std::declval<const DriverState&>()))> settings;

private:
    void Store(const decltype(settings)& changed)
    {
        // A measurement is reading them.
        if (!readOnly && !IsDeviceInUse(index))
            Driver::SettingsOf(device) = changed;
    }

    const decltype(settings) m_before;
};
