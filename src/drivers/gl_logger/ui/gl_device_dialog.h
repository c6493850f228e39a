#pragma once

#include "drivers/gl_logger/gl_settings.h"
#include "drivers/kit/ui/device_dialog.h"

/// The settings of a logger. GUI thread.
class DialogGLDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdUsbId = 3183,
        IdChannelCount = 3515,
        IdLockKeyboard = 4378,
        IdUserScalings = 4287,
        IdAutoDetect = 3590,
    };

    explicit DialogGLDevice(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnInterfaceEdited(InterfaceType before) override;

private:
    void AutoDetect();
    void EditScalings();

    GLDeviceInfo m_settings;
    int m_usbId;
    Field<XStatic> m_channelCount;
};

void RegisterGLDialogs();
