#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/wits/ui/wits_item_list_ctrl.h"

#include <QTimer>

class OpenedDevice;
class XTabCtrl;

/// The connection to a well-site system and the items that are exchanged, which a scan of the connection can find.
/// GUI thread.
class DialogWITSDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdServer = 4322,
        IdPort = 3866,
        IdClient = 4330,
        IdComment = 2720,
        IdTabs = 4329,
        IdItems = 4049,
        IdInsert = 3995,
        IdDelete = 3279,
        IdScan = 3665,
        IdDataTimeout = 4183,
    };

    explicit DialogWITSDevice(int deviceIndex);
    ~DialogWITSDevice() override;

protected:
    /// A server uses none of them.
    bool CheckInterface() override { return m_settings.mode == WITSMode::Server || DeviceDialog::CheckInterface(); }
    void StoreSettings() override;
    void OnCancel() override;

private:
    void AddConnection(Form form);
    void AddItems(Form form);
    std::vector<WITSItemInfo>& VisibleItems();
    bool IsReadListVisible() const;
    bool CanScan() const;

    void FillList();
    void InsertFromCatalogue();
    void DeleteMarked();
    /// Into the visible list, in the order of the codes. False when it is there already or unknown.
    bool AddItem(int code);

    void ToggleScan();
    bool StartScan();
    void StopScan();
    QByteArray ReceiveLines();
    void TakeScannedItems();

    WITSDeviceInfo m_settings;
    const std::vector<WITSItemInfo> m_catalogue;
    std::map<int, QString> m_scannedData;
    Field<RadioGroup> m_modes;
    XTabCtrl* m_tabs = nullptr;
    WITSItemListCtrl* m_list = nullptr;
    Field<XButton> m_scanButton;

    bool m_isScanning = false;
    std::unique_ptr<OpenedDevice> m_opened; ///< While a client scans.
    QTimer* m_timer;
};
