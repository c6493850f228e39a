#pragma once

#include "drivers/kit/ui/commands_dialog.h"
#include "drivers/kit/ui/device_dialog.h"
#include "drivers/xl100/xl_settings.h"

/// The settings of an XL100 logger. GUI thread.
class DialogXLDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdLogin = 3182,
        IdPassword = 3369,
        IdChannels = 3515,
        IdDetect = 3590,
    };

    explicit DialogXLDevice(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void ReadLoginControls();
    void Detect();

    const XLDeviceInfo m_oldSettings;
    QString m_userName;
    QString m_password;
};

/// The commands that the user sends to a logger. GUI thread.
class DialogXLCommands : public DeviceCommandsDialog {
public:
    enum : int {
        IdComputationStart = 3841,
        IdComputationStop = 3843,
        IdComputationRestart = 3845,
        IdClearDisplay = 3846,
        IdAcknowledge = 3849,
        IdRecordingStart = 3853,
        IdRecordingStop = 3855,
    };

    explicit DialogXLCommands(int deviceIndex);
};

void RegisterXLDialogs();
