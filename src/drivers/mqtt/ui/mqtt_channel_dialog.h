#pragma once

#include "drivers/mqtt/mqtt_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class MQTTReadListCtrl;

/// Edits a copy of the read channels of an MQTT device. GUI thread.
class MQTTChannelDialog : public XDialog {
public:
    enum : int {
        IdTabs = 4079,
        IdReadList = 4049,
        IdAdd = 3190,
        IdRemove = 3186,
        IdRemoveAll = 3178,
        IdImport = 3901,
        IdExport = 3196,
    };

    MQTTChannelDialog(const MQTTDeviceSettings& settings, bool readOnly);

    /// After IdOk.
    const MQTTChannels& ReadChannels() const { return m_settings.readChannels; }

protected:
    bool OnValidate() override;

private:
    void OnAddChannels();
    void OnImportChannels();
    void OnExportChannels();

    MQTTDeviceSettings m_settings;
    MQTTReadListCtrl* m_list;
};
