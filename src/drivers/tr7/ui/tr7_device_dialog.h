#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/tr7/tr7_settings.h"

/// The settings of a TR7 logger. GUI thread.
class DialogTR7Device : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSerialNumber = 4030,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdChangeInterval = 3693,
        IdAutoDetect = 3590,
        IdChannels = 3515,
        IdSerialChannel = 4310,
    };

    explicit DialogTR7Device(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void ShowChannels();
    void TestLogger();
    void AutoDetect();
    void ChangeInterval();

    const QString m_oldSerialNumber;
    QString m_serialNumber;
    TR7DeviceInfo m_settings;
    Field<XStatic> m_channels;
};

void RegisterTR7Dialogs();
