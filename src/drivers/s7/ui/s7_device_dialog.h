#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/s7/s7_settings.h"

class QTabWidget;
class S7ListCtrl;

/// The settings of an S7 PLC, with the variables that are read and written. GUI thread.
class DialogS7Device : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdCpuType = 4028,
        IdCpuSlot = 4164,
        IdMpiAddress = 2752,
        IdBaudRate = 3797,
        IdProtocol = 3530,
        IdOwnAddress = 4177,
        IdTabs = 4079,
        IdReadList = 4049,
        IdWriteList = 2960,
        IdInsert = 3995,
        IdImport = 3901,
        IdDelete = 3279,
        IdLoad = 3355,
        IdSave = 3356,
        IdScript = 3223,
        IdBrowseScript = 4370,
    };

    explicit DialogS7Device(int deviceIndex);

protected:
    bool CheckInterface() override;
    void StoreSettings() override;
    MovedRows FindMovedRows() const override;
    OutputTargets FindOutputTargets() const override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddCommonSettings(Form form);
    void AddConnection(Form form);
    void AddLists(Form form);
    void AddListButtons(Form form);
    void AddTrigger(Form form);
    S7ListCtrl& VisibleList() const;
    bool IsOnNetwork() const;
    void ImportChannels();
    void LoadSetup();
    void SaveSetup();

    const S7DeviceInfo m_oldSettings;
    S7DeviceInfo m_settings;
    QTabWidget* m_tabs = nullptr;
    S7ListCtrl* m_readList = nullptr;
    S7ListCtrl* m_writeList = nullptr;
};
