#pragma once

#include "drivers/kit/ui/commands_dialog.h"
#include "drivers/kit/ui/device_dialog.h"
#include "drivers/ur_recorder/ur_settings.h"

/// The settings of a uR10000 or uR20000 recorder. GUI thread.
class DialogUR10000Device : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdLogin = 3182,
        IdPassword = 3369,
        IdChannels = 3515,
        IdMath = 2695,
        IdDetect = 3590,
    };

    explicit DialogUR10000Device(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void ReadControls();
    void Detect();

    const UR10000Settings m_oldSettings;
    UR10000Settings m_settings;
    bool m_math;
};

/// The commands that the user sends to a recorder. GUI thread.
class DialogUR10KCommands : public DeviceCommandsDialog {
public:
    enum : int {
        IdComputationStart = 3841,
        IdComputationStop = 3843,
        IdComputationRestart = 3845,
        IdAcknowledge = 3849,
        IdRecordingStart = 3853,
        IdRecordingStop = 3855,
    };

    explicit DialogUR10KCommands(int deviceIndex);
};

void RegisterURDialogs();
