#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/rms/rms_settings.h"
#include "engine/devices/table/device_types.h"

class XListCtrl;

/// The settings of an RMS logger, or of a gateway with the probes that are measured. GUI thread.
class DialogRMSDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdSampleInterval = 3693,
        IdServerPort = 3866,
        IdOnlineActive = 2757,
        IdChannels = 2523,
        IdProbes = 4049,
        IdAutoDetect = 2749,
    };

    explicit DialogRMSDevice(int deviceIndex);

protected:
    void StoreSettings() override;
    void OnCancel() override;

private:
    bool IsGateway() const { return device.type == DeviceType::RMSLOGR; }
    void AddProbeList();
    void ShowChannels();
    void ShowProbes();
    void TakeMarks();
    void AutoDetect();
    void DetectLogger();
    void DetectProbes();
    void AuditChanges(const RMSDeviceSettings& before, int portBefore) const;

    RMSDeviceSettings m_settings;
    int m_serverPort;
    Field<XStatic> m_channels;
    XListCtrl* m_probes = nullptr;
};

void RegisterRMSDialogs();
