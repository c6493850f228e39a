#pragma once

#include "drivers/opc/ui/item_dialog.h"
#include "drivers/opc_ua/opc_ua_settings.h"

/// Edits the channels of an OPC UA device on a copy of its settings. GUI thread.
class OPCUAChannelDialog : public OPCItemDialog {
public:
    OPCUAChannelDialog(int deviceIndex, const OPCUADeviceInfo& settings, bool readOnly);

    /// After IdOk.
    const OPCUADeviceInfo& Settings() const { return m_settings; }

protected:
    void TakeFromServer(int replacedRow) override;
    void AddManually() override;
    QByteArray FileLine(int row) const override;
    void InsertFileLines(QByteArrayView text, int position) override;
    bool OnValidate() override;

private:
    OPCItemListOf<OPCUAChannelInfo>& List() const;

    const int m_deviceIndex;
    OPCUADeviceInfo m_settings;
};
