#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/mqtt/mqtt_settings.h"

/// The settings of an MQTT device. GUI thread.
class DialogMQTTDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdUrl = 2752,
        IdComment = 2633,
        IdChannelConfiguration = 3017,
        IdChannelCount = 3515,
        IdUserName = 3182,
        IdPassword = 3369,
        IdVerifyCertificate = 3370,
        IdCaFile = 3371,
        IdBrowseCaFile = 3372,
    };

    explicit DialogMQTTDevice(int deviceIndex);

protected:
    bool CheckInterface() override { return true; }
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddGeneralSettings(Form form);
    void AddSecuritySettings(Form form);
    void AddOptions(Form form);
    void OnChannelConfiguration();

    MQTTDeviceSettings m_settings;
    const MQTTBrokerAccess m_oldAccess;
    Field<XStatic> m_channelCount;
};
