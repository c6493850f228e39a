#pragma once

#include "drivers/opc/ui/item_dialog.h"
#include "drivers/opc_da/opc_da_server.h"

/// Edits the items of an OPC DA device on a copy of its settings. GUI thread.
class OPCChannelDialog : public OPCItemDialog {
public:
    enum : int {
        IdRename = 3833,
    };

    OPCChannelDialog(int deviceIndex, const OPCDeviceSettings& settings, bool readOnly);

    /// After IdOk.
    const OPCDeviceSettings& Settings() const { return m_settings; }

protected:
    void TakeFromServer(int replacedRow) override;
    void AddManually() override;
    QByteArray FileLine(int row) const override;
    void InsertFileLines(QByteArrayView text, int position) override;

private:
    OPCItemListOf<OPCChannelInfo>& List() const;
    void RenameItem();
    /// The item IDs that the user picks from the server's address space.
    QStringList PickItems(const OPCBranch& root, bool isReplacing) const;

    const int m_deviceIndex;
    OPCDeviceSettings m_settings;
    std::unique_ptr<OPCServer> m_server; ///< From the first use until the dialog goes.
};
