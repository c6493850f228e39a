#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/opc_da/opc_da_settings.h"
#include "engine/devices/commands/device_command_block.h"

/// The settings of an OPC DA device. GUI thread.
class OPCDeviceDialog : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2633,
        IdServerName = 3514,
        IdLocal = 3036,
        IdRemote = 3221,
        IdRemoteComputer = 2958,
        IdChannelCount = 3515,
        IdChannelConfiguration = 3017,
        IdRestartDelay = 4141,
        IdReconnect = 3217,
    };

    /// Notes what changed in `command`, if that asks for it.
    OPCDeviceDialog(int deviceIndex, DeviceCommandBlock& command);

protected:
    bool CheckInterface() override { return true; }
    void StoreSettings() override;
    MovedRows FindMovedRows() const override;
    OutputTargets FindOutputTargets() const override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddServerSettings(Form form);
    void AddOptions(Form form);
    void OnChannelConfiguration();
    void OnReconnect();

    DeviceCommandBlock& m_command;
    OPCDeviceSettings m_settings;
    const OPCServerAccess m_oldAccess;
    QString m_restartDelay;
    Field<XStatic> m_channelCount;
};
