#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/opc_ua/opc_ua_settings.h"
#include "engine/devices/commands/device_command_block.h"

/// The settings of an OPC UA device. GUI thread.
class DialogOpcUADevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdUrl = 2752,
        IdComment = 2633,
        IdChannelConfiguration = 3017,
        IdChannelCount = 3515,
        IdLoginMethod = 2786,
        IdUserName = 3182,
        IdPassword = 3369,
    };

    /// Notes what changed in `command`, if that asks for it.
    DialogOpcUADevice(int deviceIndex, DeviceCommandBlock& command);

protected:
    bool CheckInterface() override { return true; }
    void StoreSettings() override;
    MovedRows FindMovedRows() const override;
    OutputTargets FindOutputTargets() const override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddGeneralSettings(Form form);
    void AddSecuritySettings(Form form);
    void AddOptions(Form form);
    void OnChannelConfiguration();

    DeviceCommandBlock& m_command;
    OPCUADeviceInfo m_settings;
    const OPCUAServerAccess m_oldAccess;
    Field<XStatic> m_channelCount;
};
